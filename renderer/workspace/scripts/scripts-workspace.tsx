/*
 * Draws the page on which the agency's scripts are browsed, added, edited and deleted. The list
 * lives in the store of the ScriptList that is passed in and the chosen creator in the navigation
 * store, while this component keeps just the state of its two dialogs. Saving and deleting both go
 * to the service first and then reload the list, instead of patching it locally.
 */
import { Button } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { ScriptRow } from '../../../shared/scripts.ts';
import { act } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPlus } from '../../shell/ui/icons.ts';
import { Question } from '../../shell/ui/modal.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { useAppWindow, useCreators } from '../../shell/window-context.tsx';
import { CreatorRail } from './creator-rail.tsx';
import { ScriptEditorModal } from './script-editor.tsx';
import type { ScriptPayload } from './script-form.ts';
import type { ScriptList } from './script-list.ts';
import { ScriptsBrowser } from './scripts-browser.tsx';
import styles from './scripts-workspace.module.css';

/** The agency's messages that are used again and again: for one creator, or for all. */
export default function ScriptsWorkspace({ scripts }: { scripts: ScriptList }) {
  const { navigation, service } = useAppWindow();
  const { visible: creators } = useCreators();
  const { t } = useTexts();
  const { value, status } = useStore(scripts.state);
  // It reaches the editor as a number. Where it gives none, or gives 0, the editor gets null as
  // its scopeId.
  const scope = useStore(navigation.state, ({ activeCreatorId }) => activeCreatorId);
  const [editing, setEditing] = useState(false);
  // Null stands for a new script, which is why `editing` says separately whether the editor is
  // open.
  const [edited, setEdited] = useState<ScriptRow | null>(null);
  // The row is kept whole while the question stands: the question shows its title, and the answer
  // needs its id.
  const [leaving, setLeaving] = useState<ScriptRow | null>(null);

  const edit = (script: ScriptRow | null) => {
    setEdited(script);
    setEditing(true);
  };

  // If the request is rejected, nothing below it runs, so the editor stays open.
  async function saveScript(payload: ScriptPayload) {
    const [method, path] = edited
      ? (['PATCH', `/api/scripts/${edited.id}`] as const)
      : (['POST', '/api/scripts'] as const);
    const stored = await act<ScriptRow>(service, path, { method, body: payload }, t('scriptSaveFailed'));
    // Should only the reload fail, saving once more must not store a second one.
    setEdited(stored);
    // Say a new script was stored under id 9 and this rejects: the editor stays open, and the next
    // save is a PATCH to /api/scripts/9.
    await scripts.reload();
    setEditing(false);
  }

  async function deleteScript({ id }: ScriptRow) {
    await act(service, `/api/scripts/${id}`, { method: 'DELETE' }, t('scriptDeleteFailed'));
    await scripts.reload();
  }

  return (
    <DesktopPage
      className={styles.page}
      title={t('scripts')}
      actions={
        <Button leftSection={<IconPlus size={15} />} onClick={() => edit(null)}>
          {t('addScript')}
        </Button>
      }
    >
      <div className={styles.columns}>
        <CreatorRail
          creators={creators}
          scope={scope}
          onChoose={(id) => navigation.selectCreator(id)}
          onReload={() => scripts.reload()}
        />
        <div className={styles.list}>
          <ScriptsBrowser
            scope={scope}
            scripts={value}
            status={status}
            onRetry={() => scripts.reload().catch(() => undefined)}
            onAdd={() => edit(null)}
            onEdit={edit}
            onDelete={setLeaving}
          />
        </div>
      </div>
      {editing && (
        <ScriptEditorModal
          script={edited}
          scopeId={Number(scope) || null}
          creators={creators}
          onSave={saveScript}
          onClose={() => setEditing(false)}
        />
      )}
      {leaving && (
        <Question
          title={t('scriptDeleteConfirm')}
          answer={t('scriptDelete')}
          onAnswer={() => deleteScript(leaving)}
          onClose={() => setLeaving(null)}
        >
          <b>{leaving.title}</b>
        </Question>
      )}
    </DesktopPage>
  );
}
