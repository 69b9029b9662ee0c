/*
 * Shows a live countdown to a fixed moment and switches to an opening notice when that moment is
 * reached. One hook supplies the current time, and each tick re-renders the page, which derives
 * everything else from that single number. The countdown and the reasons to take part are shown
 * until then, and both disappear together at the opening. Time is read from the app window's clock
 * and not from Date directly, so the page follows whatever clock its environment provides.
 */
import { useEffect, useState } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import { IconChartAreaLine, IconTrophy, IconUsers } from '../../shell/ui/icons.ts';
import { countdownParts } from '../income/payouts.ts';
import { Panel } from '../../shell/ui/panel.tsx';
import styles from './leaderboard-countdown.module.css';

/** In the computer's own time. */
// eslint-disable-next-line no-restricted-syntax -- an hour for whoever waits in front of it, and no money
const opening = new Date(2026, 8, 1);

/** Counts down to the leaderboard, and says so once it opens. */
export default function LeaderboardCountdown() {
  const { say } = useTexts();
  const now = useSeconds();
  // Months count from zero in the Date constructor, so the 8 in opening means September, and the
  // moment is midnight at the start of the 1st. The comparison includes that exact millisecond,
  // matching the check that stops the timer in useSeconds.
  const isOpen = now >= opening.getTime();
  return (
    <DesktopPage title="Leaderboard" subtitle={say('Compete. Climb. Win.', 'Tävla. Klättra. Vinn.')}>
      <section
        className={styles.hero}
        data-open={isOpen}
        aria-label={say('Upcoming Fansly leaderboard', 'Kommande Fansly-leaderboard')}
      >
        <IconTrophy size={44} stroke={1.3} aria-hidden="true" />
        <small>{say('UPCOMING EVENT', 'KOMMANDE EVENT')}</small>
        {isOpen ? (
          <div role="status">
            <h2>{say('Leaderboard is opening', 'Leaderboard öppnar')}</h2>
            <p>{say('Preparing the live event.', 'Förbereder live-eventet.')}</p>
          </div>
        ) : (
          <Locked now={now} />
        )}
      </section>
      {!isOpen && <Reasons />}
    </DesktopPage>
  );
}

/** Ticks until the opening, then never again. */
function useSeconds(): number {
  const { clock } = useAppWindow().environment;
  // The initial value is passed as a function so that the clock is read on mount and not again on
  // each render.
  const [now, setNow] = useState(() => clock.millis());
  // Each run sets one timer for one second. When it fires, the new time changes now, which is a
  // dependency, and so the effect runs again and sets the next. The time is read afresh instead of
  // adding 1000, so late timers, for example after the computer has slept, do not make the
  // countdown drift. The cleanup cancels a pending timer on unmount or when the clock changes.
  useEffect(() => {
    // Past the opening no further timer is set, which ends the chain. A page first shown after the
    // opening never starts one.
    if (now >= opening.getTime()) return;
    const timer = clock.after(1000, () => setNow(clock.millis()));
    return () => timer.cancel();
  }, [clock, now]);
  return now;
}

/**
 * Rendered only while now lies before the opening, so there is always time left to split up.
 */
function Locked({ now }: { now: number }) {
  const { say } = useTexts();
  const { days, hours, minutes, seconds } = countdownParts(opening, now);
  // The unit text also serves as the React key, so the four labels must stay distinct in both
  // languages. Values are padded to two digits when drawn: 7 becomes "07", while 120 days stays
  // "120". The spoken label above them uses the unpadded numbers.
  const units = [
    [days, say('DAYS', 'DAGAR')],
    [hours, say('HOURS', 'TIMMAR')],
    [minutes, say('MINS', 'MIN')],
    [seconds, say('SECS', 'SEK')],
  ] as const;
  return (
    <>
      <h2>
        {say('Next Leaderboard ', 'Nästa leaderboard ')}
        <span>{say('opens in September 2026', 'öppnar i september 2026')}</span>
      </h2>
      <p>{say('The leaderboard is currently locked.', 'Leaderboard är låst just nu.')}</p>
      <p>
        {say('It will be unlocked when the next quarter begins.', 'Den öppnas när nästa kvartal börjar.')}
      </p>
      <small>{say('LEADERBOARD OPENS IN', 'LEADERBOARD ÖPPNAR OM')}</small>
      <div
        className={styles.countdown}
        role="timer"
        aria-live="polite"
        aria-label={say(
          `${days} days, ${hours} hours, ${minutes} minutes and ${seconds} seconds until the leaderboard opens`,
          `${days} dagar, ${hours} timmar, ${minutes} minuter och ${seconds} sekunder tills leaderboard öppnar`,
        )}
      >
        {units.map(([value, unit]) => (
          <span key={unit}>
            <b>{String(value).padStart(2, '0')}</b>
            <small>{unit}</small>
          </span>
        ))}
      </div>
      <p>{say('September 1, 2026 00:00', '1 september 2026 00:00')}</p>
    </>
  );
}

function Reasons() {
  const { say } = useTexts();
  // Built inside the component because say depends on the current language. Icon is capitalised so
  // that JSX treats it as a component and not as an HTML tag, and the title doubles as the React
  // key, so titles must differ.
  const reasons = [
    {
      Icon: IconTrophy,
      title: say('Win amazing prizes', 'Vinn fantastiska priser'),
      text: say(
        'Top creators will win exclusive rewards and bonuses.',
        'Topplaceringarna får exklusiva belöningar och bonusar.',
      ),
    },
    {
      Icon: IconChartAreaLine,
      title: say('Climb the ranks', 'Klättra i rankingen'),
      text: say('Increase your revenue and secure your position.', 'Öka intäkterna och säkra din placering.'),
    },
    {
      Icon: IconUsers,
      title: say('Compete with the best', 'Tävla mot de bästa'),
      text: say(
        'See how you rank against the top creators on Fansly.',
        'Se hur du rankas mot de främsta creators på Fansly.',
      ),
    },
  ];
  return (
    <>
      <div className={styles.reasons}>
        {reasons.map(({ Icon, title, text }) => (
          <Panel key={title}>
            <Icon size={20} stroke={1.6} aria-hidden="true" />
            <div>
              <b>{title}</b>
              <p>{text}</p>
            </div>
          </Panel>
        ))}
      </div>
      <p className={styles.tip}>
        <b>{say('Tip:', 'Tips:')}</b>{' '}
        {say(
          'Keep growing, engaging and creating content to be ready for the next leaderboard!',
          'Fortsätt växa, engagera och skapa innehåll så är du redo för nästa leaderboard!',
        )}
      </p>
    </>
  );
}
