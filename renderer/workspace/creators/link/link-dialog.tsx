/*
 * Shows the page in which a creator signs in, with the link flow's status and the buttons to
 * finish, cancel or change the account. It keeps no state of its own: page events go into the
 * flow, and what is drawn comes back from the flow's store.
 */
import { Button } from '@mantine/core';
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../../shell/ui/modal.tsx';
import { Notice } from '../../../shell/ui/notice.tsx';
import { WorkButton } from '../../../shell/ui/work-button.tsx';
import { useAppWindow } from '../../../shell/window-context.tsx';
import { FanslyRailLogo } from '../../pages/fansly-mark.tsx';
import { FanslyWebviewHost } from '../../pages/webview-host.tsx';
import styles from './link-dialog.module.css';
import type { LinkFlow, LinkTarget } from './link-flow.ts';
import { isLinkReady, linkStatus } from './link-ready.ts';

/** Shows Fansly's own page, in which the creator signs in. */
export function LinkDialog({ link, target }: { link: LinkFlow; target: LinkTarget }) {
  const { bridge } = useAppWindow().environment;
  const { t, say } = useTexts();
  const state = useStore(link.state);
  // Worked out anew from each state, so the finish button is disabled again when the page turns to
  // a login address.
  const ready = isLinkReady(state, bridge);

  // Another view may take the dialog's place, too.
  const { sessionId } = target;
  // Closes this opening when the dialog is unmounted. After a cancel or a finish the id is no
  // longer the open one, and the call does nothing. Storing a new creator replaces the target but
  // keeps its id, so the effect doesn't run again halfway through.
  useEffect(() => () => link.close(sessionId), [link, sessionId]);

  // The page is mounted only once the session is prepared, since a new creator's link session is
  // emptied first. Cancel stays enabled during a finish: it closes the dialog, but the finish goes
  // on.
  return (
    <DesktopModal
      title={`${t('linkAccountTitle')}: ${target.name || t('creator')}`}
      width="full"
      onClose={() => link.close(sessionId)}
    >
      <p className={styles.hint}>{t('linkAccountBody')}</p>
      <div className={styles.page}>
        {state.prepared ? (
          <FanslyWebviewHost
            active
            src={target.startPage}
            partition={target.partition}
            registerRef={(element) => link.registerPage(element)}
            onSnapshot={(message) => link.hear(message)}
            onNavigate={(address) => link.navigated(address)}
          />
        ) : (
          <div className={styles.preparing}>
            <FanslyRailLogo size={36} />
            {t('linkPreparingSession')}
          </div>
        )}
      </div>
      <Notice tone="bad">{state.error}</Notice>
      <ModalActions>
        <span className={styles.status} role="status" data-ready={ready}>
          {t(linkStatus(state, bridge))}
        </span>
        {state.refused && (
          <Button variant="default" disabled={state.busy} onClick={() => void link.signInAnew()}>
            {say('Sign in with another account', 'Logga in med ett annat konto')}
          </Button>
        )}
        <Button variant="default" onClick={() => link.close(sessionId)}>
          {t('cancel')}
        </Button>
        <WorkButton busy={state.busy} disabled={!ready} onClick={() => void link.completeCreatorLink()}>
          {t(state.busy ? 'saving' : 'doneAccountLinked')}
        </WorkButton>
      </ModalActions>
    </DesktopModal>
  );
}
