import type { Page } from '../environment.ts';
import type { ScreenGroup } from '../screen-group.ts';
import type { Texts } from '../texts/texts.tsx';
import type { Session } from './session.ts';

export interface AppQuestion {
  title: string;
  text: string;
  answer: string;
  onAnswer: () => void;
  /** The question has gone, whatever the answer. */
  onClosed?: () => void;
}

interface ReloadQuestion extends Pick<AppQuestion, 'title' | 'text' | 'onClosed'> {
  reload: () => void;
}

export interface Reload {
  /** Does it at once, or after a question when something typed would be lost. */
  reloadWhen(isUnsaved: boolean, what: ReloadQuestion): void;
  /** The user asks for a fresh page, as with F5. */
  hear(groups: readonly ScreenGroup[]): void;
  /** Who shows questions, until the function returned is called. */
  askWith(ask: (question: AppQuestion) => void): () => void;
}

interface Needs {
  page: Pick<Page, 'reload'>;
  session: Pick<Session, 'state' | 'isAtWork'>;
  texts: () => Texts;
  /** Whether an open dialog holds what nobody has saved. */
  hasOpenDraft: () => boolean;
}

export function createReload({ page, session, texts, hasOpenDraft }: Needs): Reload {
  let ask: ((question: AppQuestion) => void) | undefined;

  const reloadWhen: Reload['reloadWhen'] = (isUnsaved, { reload, ...question }) => {
    // Where nothing can be asked, such as after a fault, a fresh page is what helps.
    if (isUnsaved && ask) ask({ ...question, answer: texts().say('Reload', 'Ladda om'), onAnswer: reload });
    else {
      reload();
      question.onClosed?.();
    }
  };

  return {
    reloadWhen,
    hear(groups) {
      const { say } = texts();
      // What waits for its owner would be gone.
      if (session.state.getState().ended) return;
      if (groups.some((group) => group.takeReload?.())) return;
      const isAtWork = session.isAtWork();
      reloadWhen(isAtWork || hasOpenDraft() || groups.some((group) => group.hasUnsaved?.()), {
        title: say('Reload Dovra?', 'Ladda om Dovra?'),
        text: isAtWork
          ? say(
              'Messages are still being sent. They may not arrive, and what you did not save is lost.',
              'Meddelanden håller på att skickas. De kanske inte kommer fram, och det du inte sparade försvinner.',
            )
          : say('What you entered and did not save is lost.', 'Det du skrev men inte sparade försvinner.'),
        reload: () => page.reload(),
      });
    },
    askWith(next) {
      ask = next;
      return () => {
        if (ask === next) ask = undefined;
      };
    },
  };
}
