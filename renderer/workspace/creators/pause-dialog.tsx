import { Button } from '@mantine/core';
import { useState } from 'react';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { messageOf } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';

/** Asks before a creator leaves the Fansly workspace. */
export function PauseDialog({ creator, onClose }: { creator: CreatorWithStats; onClose: () => void }) {
  const { workspace } = useAppWindow();
  const { t, say } = useTexts();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const name = creator.display_name || creator.handle || t('creator');

  async function pauseCreator() {
    setBusy(true);
    setError('');
    try {
      await workspace.updateCreator(creator.id, { status: 'inactive', isVisible: false });
      onClose();
    } catch (failure) {
      setError(messageOf(failure, t('deactivate')));
      setBusy(false);
    }
  }

  return (
    <DesktopModal title={t('confirmDeactivateTitle')} onClose={onClose}>
      <p>{t('confirmDeactivateBody').replace('{name}', () => name)}</p>
      <Notice tone="bad">{error}</Notice>
      <ModalActions>
        <Button variant="default" onClick={onClose}>
          {t('cancel')}
        </Button>
        <WorkButton color="danger" busy={busy} onClick={() => void pauseCreator()}>
          {busy ? t('saving') : say('Pause creator', 'Pausa modellen')}
        </WorkButton>
      </ModalActions>
    </DesktopModal>
  );
}
