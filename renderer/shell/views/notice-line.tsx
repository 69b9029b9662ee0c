/*
 * Shows at most one lasting notice, picked by urgency from several stores, beside a place for
 * passing ones. NoticeLine does the choosing and the small components below it mostly supply
 * words, so a new notice needs both a component and a rank in the chain. The passing side holds
 * the purchase toast, and its element is handed up through `placeRef` for the shell view to share.
 */
import type { Ref } from 'react';
import { useStore } from 'zustand';
import { type Apart, apartOf } from '../live/cloud-watch.ts';
import { useTexts } from '../texts/texts.tsx';
import { DesktopUpdatePanel } from '../updates/update-panel.tsx';
import { LoadFailure } from '../ui/load-failure.tsx';
import { useAppWindow, useCreators } from '../window-context.tsx';
import styles from './notice-line.module.css';
import { PurchaseToast } from './purchase-toast.tsx';
import { ServiceEnded } from './service-ended.tsx';
import { SessionNotice } from './session-notice.tsx';

/**
 * Where the window speaks up by itself. The line is always there, so that nothing that comes or goes in it ever moves
 * or covers what somebody is about to click. What needs the user stands on the left, what only passes on the right.
 */
export function NoticeLine({ placeRef }: { placeRef: Ref<HTMLDivElement> }) {
  const { cloud, notices, serviceEnd, workspace } = useAppWindow();
  const { say } = useTexts();
  const creators = useCreators();
  const { ended: hasEnded, diskFull, workAtRisk } = useStore(serviceEnd);
  const health = useStore(cloud.state, (state) => state.health);
  // Stays empty while the health isn't known; otherwise apartOf decides whether the work is cut
  // off from the cloud.
  const apart = health && apartOf(health);
  // Selects a boolean and not the list, so this line is drawn again only when it flips.
  // SessionNotice reads the sessions itself.
  const sessionsEnded = useStore(notices.state, ({ sessions }) => sessions.length > 0);
  // The first condition that holds wins and hides the rest: with a full disk and an ended session,
  // only DiskFull shows, and the session notice follows once there is space. The update banner
  // comes last and may itself draw nothing.
  return (
    <div className={styles.line}>
      <div className={styles.lasting}>
        {hasEnded ? (
          <ServiceEnded />
        ) : diskFull ? (
          <DiskFull />
        ) : workAtRisk ? (
          <WorkAtRisk />
        ) : creators.status === 'failed' ? (
          <div className={styles.failure}>
            <LoadFailure onRetry={() => workspace.loadCreators()}>
              {say('Your creators could not be loaded.', 'Modellerna kunde inte laddas.')}
            </LoadFailure>
          </div>
        ) : apart ? (
          <WorkspaceApart {...apart} />
        ) : health?.code === 'cloud_changes_waiting' ? (
          <ChangesWaiting />
        ) : sessionsEnded ? (
          <SessionNotice />
        ) : (
          <DesktopUpdatePanel noticeOnly />
        )}
      </div>
      <div ref={placeRef} className={styles.passing}>
        <PurchaseToast />
      </div>
    </div>
  );
}

interface LastingProps {
  title: string;
  text: string;
  /** Nothing for the user to do. */
  calm?: boolean;
}

/**
 * `calm` sets the role: `status` lets a screen reader finish what it is saying, while `alert`
 * interrupts. Notices are alerts unless they ask for calm.
 */
const Lasting = ({ title, text, calm = false }: LastingProps) => (
  <div className={styles.notice} role={calm ? 'status' : 'alert'} data-calm={calm}>
    <p>
      <strong>{title}</strong> {text}
    </p>
  </div>
);

function DiskFull() {
  const { say } = useTexts();
  return (
    <Lasting
      title={say('The disk of this computer is full.', 'Datorns disk är full.')}
      text={say(
        'Nothing new is saved until there is some space.',
        'Inget nytt sparas förrän det finns plats.',
      )}
    />
  );
}

/**
 * Ranks above ChangesWaiting, whose text promises that this computer keeps the work. In the other
 * order that promise could show while it doesn't hold.
 */
function WorkAtRisk() {
  const { say } = useTexts();
  return (
    <Lasting
      title={say(
        "This computer can't keep your latest work.",
        'Den här datorn kan inte behålla ditt senaste arbete.',
      )}
      text={say(
        'Leave Dovra open until it is in the cloud, and free some space on the disk.',
        'Låt Dovra vara öppet tills det är i molnet, och frigör plats på disken.',
      )}
    />
  );
}

/**
 * The one calm notice among these, since the user has nothing to do but wait for the connection.
 */
function ChangesWaiting() {
  const { say } = useTexts();
  return (
    <Lasting
      calm
      title={say(
        'Your latest work is still on its way to the cloud.',
        'Ditt senaste arbete är fortfarande på väg till molnet.',
      )}
      text={say(
        'It is safe on this computer, and your colleagues see it as soon as the connection allows.',
        'Det är säkert på den här datorn, och dina kollegor ser det så snart anslutningen tillåter.',
      )}
    />
  );
}

function WorkspaceApart({ inTheWay }: Apart) {
  const { say } = useTexts();
  // The advice depends on whether something else on this computer has to go to the cloud first.
  // Without `inTheWay`, logging out and in again is enough; with it, the text names what is in the
  // way and gives the order of the two logins.
  const text =
    inTheWay === undefined
      ? say(
          'Log out and in again, and it goes to the cloud.',
          'Logga ut och in igen, så sparas det i molnet.',
        )
      : say(
          `${inTheWay}, which is here too, isn't in the cloud yet. Log in to it with a cloud account, then to yours again.`,
          `${inTheWay}, som också finns här, är inte i molnet än. Logga in där med ett molnkonto och sedan i ditt igen.`,
        );
  return (
    <Lasting
      title={say(
        'Your latest work is only on this computer.',
        'Ditt senaste arbete finns bara på den här datorn.',
      )}
      text={text}
    />
  );
}
