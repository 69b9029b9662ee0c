/*
 * Confirms the pausing of a creator and, on yes, sets the status to inactive and hides the creator
 * in a single update.
 */
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Question } from '../../shell/ui/modal.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';

/** Asks before a creator leaves the Fansly workspace. */
export function PauseDialog({ creator, onClose }: { creator: CreatorWithStats; onClose: () => void }) {
  const { workspace } = useAppWindow();
  const { t, say } = useTexts();
  // An empty display name also falls through to the handle. The name is inserted by a function
  // because replace would otherwise interpret patterns such as "$&" in it.
  const name = creator.display_name || creator.handle || t('creator');
  return (
    <Question
      title={t('confirmDeactivateTitle')}
      answer={say('Pause creator', 'Pausa modellen')}
      answering={t('saving')}
      onAnswer={() => workspace.updateCreator(creator.id, { status: 'inactive', isVisible: false })}
      onClose={onClose}
    >
      {t('confirmDeactivateBody').replace('{name}', () => name)}
    </Question>
  );
}
