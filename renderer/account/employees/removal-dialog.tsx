import { Button } from '@mantine/core';
import { useState } from 'react';
import type { TeamItem } from '../../../shared/accounts.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';

interface RemovalDialogProps {
  row: TeamItem;
  error: string;
  onConfirm: () => Promise<void>;
  onClose: () => void;
}

/** Asks before access ends. It stays open while that runs. */
export function RemovalDialog({ row, error, onConfirm, onClose }: RemovalDialogProps) {
  const { t, say } = useTexts();
  const [removing, setRemoving] = useState(false);
  const name = row.display_name || row.email;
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
            `${name} will be signed out immediately and lose access to every assigned creator. History and financial records are not deleted.`,
            `${name} loggas ut direkt och förlorar åtkomst till alla tilldelade modeller. Historik och ekonomiska poster raderas inte.`,
          ),
        ];

  async function confirm() {
    setRemoving(true);
    await onConfirm();
    setRemoving(false);
  }

  return (
    <DesktopModal title={title} onClose={() => !removing && onClose()}>
      <p>{text}</p>
      <Notice tone="bad">{error}</Notice>
      <ModalActions>
        <Button variant="default" disabled={removing} onClick={onClose}>
          {t('cancel')}
        </Button>
        <WorkButton color="danger" busy={removing} onClick={() => void confirm()}>
          {removing ? '…' : t('remove')}
        </WorkButton>
      </ModalActions>
    </DesktopModal>
  );
}
