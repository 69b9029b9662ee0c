/*
 * Words the confirmation question for one team row and leaves the asking to `Question`. Confirming
 * runs the caller's `onConfirm`; nothing is removed here.
 */
import type { TeamItem } from '../../../shared/accounts.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Question } from '../../shell/ui/modal.tsx';

interface RemovalDialogProps {
  row: TeamItem;
  /**
   * A promise, so that whoever awaits it can follow how the removal ends.
   */
  onConfirm: () => Promise<void>;
  onClose: () => void;
}

/** Asks before access ends. */
export function RemovalDialog({ row, onConfirm, onClose }: RemovalDialogProps) {
  const { t, say } = useTexts();
  // An empty or missing name gives way to the address.
  const name = row.display_name || row.email;
  // Both branches give the title first and the text second. An invitation is told by its address,
  // since it is the link sent there that ends; a member is told by `name`.
  const [title, text] =
    row.kind === 'invitation'
      ? [
          say('Cancel invitation', 'Avbryt inbjudan'),
          say(
            `The invitation link for ${row.email} will become invalid immediately.`,
            `Inbjudningslänken för ${row.email} blir omedelbart ogiltig.`,
          ),
        ]
      : [
          say('Remove employee access', 'Ta bort personalåtkomst'),
          say(
            `${name} will be signed out immediately and lose access to every assigned creator. History and financial records are not deleted. Dovra also erases the creators’ Fansly sign-ins from ${name}’s computer, the next time it is online there. To be certain, end the creators’ other sessions in their settings at Fansly.`,
            `${name} loggas ut direkt och förlorar åtkomst till alla tilldelade modeller. Historik och ekonomiska poster raderas inte. Dovra raderar också modellernas Fansly-inloggningar från ${name}s dator nästa gång den är online. För att vara säker, avsluta modellernas övriga sessioner i deras inställningar på Fansly.`,
          ),
        ];

  return (
    <Question title={title} answer={t('remove')} answering="…" onAnswer={onConfirm} onClose={onClose}>
      {text}
    </Question>
  );
}
