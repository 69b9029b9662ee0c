/*
 * Shows the team list and runs the invite, resend and removal flows against the workspace's
 * employee store. Rows come from that store and pass through `shownRows` with the search text and
 * the pending filter before they reach the table. The three flows share one notice, whose error
 * appears inside the invite dialog while that is open and otherwise on the page. The dialogs call
 * back here to do the work, and the outcome functions at the end turn the service's answer into a
 * notice.
 */
import { Button, TextInput } from '@mantine/core';
import { IconPlus, IconSearch } from '../../shell/ui/icons.ts';
import { useEffect, useState } from 'react';
import type { TeamItem } from '../../../shared/accounts.ts';
import { useStore } from 'zustand';
import { messageOf } from '../../shell/data/service.ts';
import type { InviteAnswer } from '../../shell/state/workspace.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { LoadFailure } from '../../shell/ui/load-failure.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { ScreenLoading } from '../../shell/ui/screen-loading.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import styles from './employees-workspace.module.css';
import { emptyInvite, InviteDialog } from './invite-dialog.tsx';
import { RemovalDialog } from './removal-dialog.tsx';
import { shownRows } from './team-rows.ts';
import { TeamTable } from './team-table.tsx';

/**
 * Spread first and then overridden, so setting one message wipes the other.
 */
const quiet = { success: '', error: '' };

/** The owner's team: who works here, who is invited, and to which creators. */
export default function EmployeesWorkspace() {
  const { workspace } = useAppWindow();
  const { agency } = useAuth();
  const { working: creators } = useCreators();
  const { value: employees, status } = useStore(workspace.employees.state);
  const texts = useTexts();
  const { t, say } = texts;
  const [pendingOnly, setPendingOnly] = useState(false);
  const [search, setSearch] = useState('');
  const [notice, setNotice] = useState(quiet);
  // Kept here rather than in the dialog, so closing it unsent keeps what was typed; a successful
  // invitation resets it.
  const [invite, setInvite] = useState(emptyInvite);
  const [inviting, setInviting] = useState(false);
  const [sending, setSending] = useState(false);
  // The row under question; null means no removal dialog.
  const [leaving, setLeaving] = useState<TeamItem | null>(null);

  // On their own machines people take up invitations at any time.
  useEffect(() => void workspace.refreshEmployees().catch(() => undefined), [workspace]);

  // Builds on the newest notice, because it runs after an await, when the `notice` of this render
  // may be old.
  const fail = (error: unknown, fallback: string) =>
    setNotice((shown) => ({ ...shown, error: messageOf(error, fallback) }));

  // The checks come before `setSending(true)`, so an early return leaves nothing to undo; from
  // then on `finally` frees the form on success and failure alike. The check for creators comes
  // first, as there is no access to choose without one.
  async function sendInvite() {
    if (sending) return;
    setNotice(quiet);
    if (!creators.length) return setNotice({ ...quiet, error: t('addCreatorBeforeInvite') });
    if (!invite.creatorIds.length) return setNotice({ ...quiet, error: t('chooseCreatorAccess') });
    setSending(true);
    try {
      const answer = await workspace.inviteEmployee(invite);
      setNotice(inviteOutcome(answer, texts));
      // Narrows the table to invitations, where the one that already exists can be found.
      if (answer.duplicate) setPendingOnly(true);
      setInvite(emptyInvite);
      setInviting(false);
      await workspace.refreshEmployees();
    } catch (error) {
      const sentence = messageOf(error, say('Could not invite employee', 'Kunde inte bjuda in personal'));
      const address = invite.email.trim().toLowerCase();
      // The owner is left out because the advice below is to remove the person, and the owner's
      // row has no remove button.
      const isMember = employees.some(
        ({ kind, role, email }) => kind === 'member' && role !== 'owner' && email === address,
      );
      const way = say(
        'To change whom they work with, remove them here and invite them again.',
        'Vill du ändra vilka modeller de arbetar med, ta bort dem här och bjud in dem igen.',
      );
      setNotice({ ...quiet, error: isMember ? `${sentence}. ${way}` : sentence });
    } finally {
      setSending(false);
    }
  }

  // The table calls this with `void`, so it must catch failures itself; a rejection would
  // otherwise go unhandled.
  async function resend({ id }: TeamItem) {
    setNotice(quiet);
    try {
      setNotice(resendOutcome(await workspace.resendInvite(id), texts));
    } catch (error) {
      fail(error, say('Could not resend invite', 'Kunde inte skicka inbjudan igen'));
    }
  }

  // Left to reject on failure: the promise goes to the removal dialog as `onConfirm`, and no
  // success message is set.
  async function remove(row: TeamItem) {
    await workspace.removeAccess(row);
    const success = t(row.kind === 'invitation' ? 'inviteCancelled' : 'employeeRemoved');
    setNotice({ ...quiet, success });
  }

  // Counts the whole team, so the number on the button does not change with the search or the
  // filter.
  const pendingCount = employees.filter(({ kind }) => kind === 'invitation').length;
  return (
    <DesktopPage
      title={t('employees')}
      subtitle={workspaceCount(creators.length, texts)}
      actions={
        <>
          <Button
            leftSection={<IconPlus size={15} />}
            disabled={!creators.length}
            onClick={() => {
              // An old page error would otherwise reappear inside the dialog, which shows the same
              // `notice.error`.
              setNotice(quiet);
              setInviting(true);
            }}
          >
            {t('addEmployee')}
          </Button>
          <Button
            variant={pendingOnly ? 'light' : 'default'}
            aria-pressed={pendingOnly}
            onClick={() => setPendingOnly(!pendingOnly)}
          >
            {t('invites')} {pendingCount}
          </Button>
        </>
      }
    >
      {!creators.length && (
        <div className={styles.gate}>
          <strong>{t('employeeGateTitle')}</strong>
          <p>{t('employeeGateBody')}</p>
        </div>
      )}
      <TextInput
        className={styles.search}
        type="search"
        aria-label={t('searchEmployees')}
        placeholder={t('searchEmployees')}
        leftSection={<IconSearch size={15} />}
        value={search}
        onChange={(event) => setSearch(event.currentTarget.value)}
      />
      <Notice tone="good">{notice.success}</Notice>
      {!inviting && <Notice tone="bad">{notice.error}</Notice>}
      {status === 'loading' && <ScreenLoading />}
      {status === 'failed' && (
        <LoadFailure onRetry={() => workspace.loadEmployees()}>
          {say('Your team could not be loaded.', 'Personalen kunde inte laddas.')}
        </LoadFailure>
      )}
      {status === 'ready' && (
        <TeamTable
          rows={shownRows(employees, creators, { pendingOnly, search })}
          creators={creators}
          emptyText={t(pendingOnly ? 'noPendingInvites' : 'noEmployeesYet')}
          onResend={resend}
          onRemove={(row) => {
            setNotice(quiet);
            setLeaving(row);
          }}
        />
      )}
      {inviting && (
        <InviteDialog
          form={invite}
          setForm={setInvite}
          creators={creators}
          agencyName={agency?.name}
          sending={sending}
          error={notice.error}
          onSubmit={() => void sendInvite()}
          onClose={() => setInviting(false)}
        />
      )}
      {leaving && (
        <RemovalDialog row={leaving} onConfirm={() => remove(leaving)} onClose={() => setLeaving(null)} />
      )}
    </DesktopPage>
  );
}

/**
 * Only the English noun bends: 1 gives 'workspace', while 0 and 2 give 'workspaces'.
 */
function workspaceCount(count: number, { say }: Texts) {
  const noun = count === 1 ? 'workspace' : 'workspaces';
  return say(`${count} creator ${noun} available.`, `${count} modell-workspace tillgängliga.`);
}

/**
 * The order of the cases matters. A failed delivery comes first, so a duplicate whose mail failed
 * is told as an error; a duplicate comes next, whatever else its delivery says. Then 'outbox_only'
 * and 'sent' have their own texts, and a remaining value reads as queued.
 */
function inviteOutcome({ duplicate, emailDelivery }: InviteAnswer, { t, say }: Texts) {
  if (emailDelivery === 'failed') {
    const error = say(
      'The invitation was saved, but email delivery failed. Open Pending invites and retry delivery.',
      'Inbjudan sparades men mejlet kunde inte levereras. Öppna Väntande inbjudningar och försök skicka igen.',
    );
    return { ...quiet, error };
  }
  if (duplicate) return { ...quiet, success: t('inviteAlreadyExists') };
  if (emailDelivery === 'outbox_only') return { ...quiet, success: t('inviteOutbox') };
  const success =
    emailDelivery === 'sent' ? say('Invitation delivered.', 'Inbjudan levererades.') : t('inviteQueued');
  return { ...quiet, success };
}

/**
 * Ignores `duplicate` and singles out 'failed' and 'outbox_only'; 'sent' and the rest share one
 * text.
 */
function resendOutcome({ emailDelivery }: InviteAnswer, { t, say }: Texts) {
  if (emailDelivery === 'failed') {
    const error = say(
      'Email delivery failed. The previously valid link was not replaced.',
      'Mejlet kunde inte levereras. Den tidigare giltiga länken har inte ersatts.',
    );
    return { ...quiet, error };
  }
  return { ...quiet, success: t(emailDelivery === 'outbox_only' ? 'inviteResentOutbox' : 'inviteResent') };
}
