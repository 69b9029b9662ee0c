/*
 * Draws three pieces of the playbook panel: a pair of readiness cards, the PPV list that can be
 * reordered, and the control for the agent's mode. Readiness gets a finished state snapshot and
 * ModeSwitch gets the mode from its caller, while PpvOrder subscribes to the desk's store itself.
 * They keep no state of their own: a click goes to the desk or to the window's navigation, and the
 * outcome comes back through props or the store. The desk's promises are dropped with `void`, so a
 * result isn't awaited or shown here.
 */
import { Button } from '@mantine/core';
import { useStore } from 'zustand';
import type { AgentMode } from '../../shared/agent.ts';
import { useTexts } from '../shell/texts/texts.tsx';
import { IconAlertTriangle, IconCheck, IconChevronDown, IconChevronUp } from '../shell/ui/icons.ts';
import { useAppWindow } from '../shell/window-context.tsx';
import type { Desk } from './desk/desk.ts';
import type { DeskState } from './desk/state.ts';
import styles from './playbook.module.css';

/** Whether the agent knows how to write, and has something to sell. */
export function Readiness({ state }: { state: DeskState }) {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  const { voice, ppv } = state.readiness;
  // Either part of the readiness may be absent. Its counts then read 0, and since `isReady`
  // compares with `=== true`, its card shows the warning mark.
  const [pinned, learned, scripts] = [
    voice?.pinnedExamples ?? 0,
    voice?.learnedExamples ?? 0,
    ppv?.readyScripts ?? 0,
  ];
  return (
    <div className={styles.readiness}>
      <ReadinessCard
        caption={say('Voice profile', 'Språkprofil')}
        isReady={voice?.ready === true}
        text={say(`${pinned} pinned examples`, `${pinned} egna exempel`)}
        note={say(`${learned} real replies learned`, `${learned} verkliga svar inlärda`)}
      />
      <ReadinessCard
        caption="PPV"
        isReady={ppv?.ready === true}
        text={ppv?.ready ? say(`${scripts} ready`, `${scripts} redo`) : say('No catalog', 'Ingen katalog')}
        note={say('Requires price + paid media', 'Kräver pris + betald media')}
      >
        {!ppv?.ready && (
          <Button size="xs" variant="default" onClick={() => navigation.show('scripts')}>
            {say('Create PPV', 'Skapa PPV')}
          </Button>
        )}
      </ReadinessCard>
    </div>
  );
}

/**
 * `data-ready` ends up in the DOM as "true" or "false" for the styles to select on. The mark is
 * hidden from screen readers, so `text` has to carry the state in words.
 */
function ReadinessCard(props: {
  caption: string;
  isReady: boolean;
  text: string;
  note: string;
  children?: React.ReactNode;
}) {
  // Has a capital letter because JSX takes a lower-case tag for a DOM element.
  const Mark = props.isReady ? IconCheck : IconAlertTriangle;
  return (
    <div data-ready={props.isReady}>
      <Mark size={18} stroke={1.7} aria-hidden="true" />
      <div>
        <small>{props.caption}</small>
        <strong>{props.text}</strong>
        <p>{props.note}</p>
      </div>
      {props.children}
    </div>
  );
}

/**
 * Shows the catalog in the order the store has it, and nothing when it is empty. A move names the
 * entry by id with a step of -1 or 1, so it doesn't depend on the index drawn here. The ends are
 * closed off: the first entry can't go up, nor the last one down.
 */
export function PpvOrder({ desk, isBusy }: { desk: Desk; isBusy: boolean }) {
  const { say } = useTexts();
  const { readiness } = useStore(desk.state);
  const catalog = readiness.ppv?.catalog ?? [];
  // Has to stay below the hooks, which React needs in the same number and order at each render.
  if (!catalog.length) return null;
  return (
    <div className={styles.order}>
      <h3>{say('PPV order', 'PPV-ordning')}</h3>
      <p>{say('Next unsold package first · max 2 media', 'Nästa osålda paket först · max 2 medier')}</p>
      <ol>
        {catalog.map((entry, index) => {
          // Goes with the "max 2 media" in the text above, so change both together. 5 original
          // media give 3 held back; 2 give 0 and 1 gives -1, and for those the note is left out.
          const heldBack = entry.originalPaidMediaCount - 2;
          // Prices are kept in cents: 1250 becomes $12.50.
          const price = `$${(entry.priceCents / 100).toFixed(2)}`;
          return (
            <li key={entry.id}>
              <i>{index + 1}</i>
              <div>
                <strong>{entry.title}</strong>
                <span>
                  {say(
                    `${price} · ${entry.paidMediaCount} media included`,
                    `${price} · ${entry.paidMediaCount} medier ingår`,
                  )}
                  {heldBack > 0 && say(` · ${heldBack} held back`, ` · ${heldBack} hålls tillbaka`)}
                </span>
              </div>
              <button
                type="button"
                aria-label={`${say('Move up', 'Flytta upp')}: ${entry.title}`}
                title={say('Move up', 'Flytta upp')}
                disabled={isBusy || index === 0}
                onClick={() => void desk.moveScript(entry.id, -1)}
              >
                <IconChevronUp size={16} />
              </button>
              <button
                type="button"
                aria-label={`${say('Move down', 'Flytta ned')}: ${entry.title}`}
                title={say('Move down', 'Flytta ned')}
                disabled={isBusy || index === catalog.length - 1}
                onClick={() => void desk.moveScript(entry.id, 1)}
              >
                <IconChevronDown size={16} />
              </button>
            </li>
          );
        })}
      </ol>
    </div>
  );
}

/**
 * Two buttons cover three modes. The second counts as pressed in both `auto` and `shadow` and
 * takes its label from the mode; pressing it asks for `auto` in either case, so `shadow` can be
 * shown here but not chosen.
 */
export function ModeSwitch({ desk, mode }: { desk: Desk; mode: AgentMode }) {
  const { say } = useTexts();
  // The Record type makes a new AgentMode fail to compile until it has a note.
  const notes: Record<AgentMode, string> = {
    shadow: say(
      'Ondi works continuously and prepares drafts. You approve every delivery.',
      'Ondi arbetar löpande och förbereder utkast. Du godkänner varje skickning.',
    ),
    auto: say(
      'Ondi only sends replies that pass the safety threshold. The rest wait here.',
      'Ondi skickar endast svar som klarar säkerhetsgränsen. Resten väntar här.',
    ),
    approval: say('Ondi works automatically, but you send.', 'Ondi arbetar automatiskt men du skickar.'),
  };
  return (
    <div className={styles.mode}>
      <div role="group" aria-label={say('Control mode', 'Kontrolläge')}>
        <button
          type="button"
          aria-pressed={mode === 'approval'}
          onClick={() => void desk.setMode('approval')}
        >
          {say('Approval', 'Godkänn')}
        </button>
        <button type="button" aria-pressed={mode !== 'approval'} onClick={() => void desk.setMode('auto')}>
          {mode === 'shadow' ? say('Shadow', 'Skuggläge') : 'Auto'}
        </button>
      </div>
      <p>{notes[mode]}</p>
    </div>
  );
}
