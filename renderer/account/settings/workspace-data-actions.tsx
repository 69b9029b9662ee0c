/*
 * Offers two actions on the whole workspace, downloading its data and deleting it, and reports
 * both through the section's shared outcome. One running value covers both, so neither button is
 * free while the other's request is under way. Deletion passes through a dialog whose form is held
 * here and sent as the request body; once the service accepts it, the session is logged out.
 */
import { useState } from 'react';
import { act, readObject, textOr } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useAuth } from '../../shell/window-context.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { DeletionDialog, emptyDeletion } from './deletion-dialog.tsx';
import { Row } from './section.tsx';
import styles from './workspace-data-actions.module.css';
import type { Outcome } from './use-outcome.ts';

/** The owner takes the workspace's data along, or ends the workspace. */
export function WorkspaceDataActions({ outcome }: { outcome: Outcome }) {
  const { say } = useTexts();
  const { service, session } = useAppWindow();
  const { agency } = useAuth();
  const [running, setRunning] = useState<'export' | 'delete' | null>(null);
  const [asking, setAsking] = useState(false);
  // Held outside the dialog, which is mounted only while asking is true, so closing it doesn't
  // discard the form.
  const [deletion, setDeletion] = useState(emptyDeletion);

  async function downloadExport() {
    setRunning('export');
    await outcome.run(say('The export could not be prepared.', 'Exporten kunde inte skapas.'), async () => {
      // The raw response is needed here: a good answer is read as a blob, a refused one as an
      // object with an error text. The status is therefore checked by hand, and the throw hands
      // the message to outcome.run.
      const response = await service.send('/api/privacy/export');
      if (!response.ok) {
        const { error } = await readObject(response);
        throw new Error(textOr(error, 'Could not prepare data export'));
      }
      // A missing or empty slug becomes workspace, so the slug acme gives dovra-acme-export.json
      // and none gives dovra-workspace-export.json.
      saveFile(await response.blob(), `dovra-${agency?.slug || 'workspace'}-export.json`);
      return say('Your secure data export was downloaded.', 'Din säkra dataexport har laddats ner.');
    });
    setRunning(null);
  }

  async function deleteWorkspace() {
    setRunning('delete');
    const fallback = say('The workspace could not be deleted.', 'Arbetsytan kunde inte raderas.');
    await outcome.run(fallback, async () => {
      const options = { method: 'POST', body: deletion } as const;
      // If this throws, the steps below are skipped: the dialog stays open with its form and shows
      // the error, and the user stays logged in.
      await act(service, '/api/privacy/delete-agency', options, 'Could not delete workspace');
      setAsking(false);
      setDeletion(emptyDeletion);
      await session.logout();
      return '';
    });
    setRunning(null);
  }

  return (
    <>
      <Row
        label={say('Your data and account', 'Din data och ditt konto')}
        text={
          <>
            {say(
              'Download a machine-readable copy of workspace data or start the protected permanent deletion process.',
              'Hämta en maskinläsbar kopia av workspace-datan eller starta den skyddade processen för permanent radering.',
            )}{' '}
            {say(
              'Security credentials, passwords and session keys are never part of the export.',
              'Säkerhetsuppgifter, lösenord och sessionsnycklar ingår aldrig i exporten.',
            )}
          </>
        }
      >
        <div className={styles.actions}>
          <WorkButton
            size="xs"
            variant="default"
            busy={running !== null}
            onClick={() => void downloadExport()}
          >
            {running === 'export'
              ? say('Preparing...', 'Förbereder...')
              : say('Download my data', 'Ladda ner min data')}
          </WorkButton>
          <WorkButton
            size="xs"
            variant="default"
            className={styles.danger}
            busy={running !== null}
            onClick={() => {
              // The dialog shows outcome.error, so a message left by a failed export would
              // otherwise appear in it as if the deletion had failed.
              outcome.clear();
              setAsking(true);
            }}
          >
            {say('Permanently delete workspace', 'Radera workspace permanent')}
          </WorkButton>
        </div>
      </Row>
      {asking && (
        <DeletionDialog
          slug={agency?.slug ?? ''}
          form={deletion}
          setForm={setDeletion}
          running={running !== null}
          error={outcome.error}
          onConfirm={() => void deleteWorkspace()}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
}

/**
 * Has the browser save a blob by clicking a temporary hidden link. The object address keeps the
 * blob in memory until it is revoked, so it is released at the end.
 */
function saveFile(content: Blob, name: string) {
  const address = URL.createObjectURL(content);
  const link = document.createElement('a');
  link.href = address;
  // With a download name the click saves the content instead of navigating to it.
  link.download = name;
  link.hidden = true;
  document.body.append(link);
  link.click();
  link.remove();
  URL.revokeObjectURL(address);
}
