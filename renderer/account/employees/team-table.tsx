/*
 * Draws the given team rows as a table, with the person, their role and creators, a status and the
 * buttons that fit the row. Resending and removing are passed up to the caller. The only state is
 * whether a long list of creators is unfolded, which `Access` keeps for each row by itself.
 */
import { Button } from '@mantine/core';
import { useState } from 'react';
import type { TeamItem } from '../../../shared/accounts.ts';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import { assignedCreatorNames } from './team-rows.ts';
import styles from './team-table.module.css';

interface TeamTableProps {
  rows: TeamItem[];
  /**
   * Needed to turn the creator ids of an invitation into names.
   */
  creators: CreatorWithStats[];
  emptyText: string;
  onResend: (row: TeamItem) => Promise<void>;
  onRemove: (row: TeamItem) => void;
}

/**
 * `nameId` ties a row together: it is the React key, the id of the name and what the buttons point
 * to for screen readers. It joins kind and id, so member 4 and invitation 4 stay apart. Resend
 * depends on the kind and remove on the role, so an invited manager's row has both.
 */
export function TeamTable({ rows, creators, emptyText, onResend, onRemove }: TeamTableProps) {
  const { t, say } = useTexts();
  if (!rows.length) return <p className={styles.empty}>{emptyText}</p>;
  return (
    <table className={styles.table}>
      <thead>
        <tr>
          <th scope="col">{say('Name', 'Namn')}</th>
          <th scope="col">{t('role')}</th>
          <th scope="col">{t('status')}</th>
          <td />
        </tr>
      </thead>
      <tbody>
        {rows.map((row) => (
          <tr key={nameId(row)}>
            <td>
              <div className={styles.person}>
                <Initial text={row.display_name || row.email || '?'} />
                <span>
                  <strong id={nameId(row)}>{row.display_name || row.email}</strong>
                  <small>{row.email}</small>
                </span>
              </div>
            </td>
            <td>
              <span className={styles.role}>{row.role === 'manager' ? t('manager') : row.role}</span>
              <Access row={row} creators={creators} />
            </td>
            <td>
              <Status row={row} />
            </td>
            <td className={styles.actions}>
              {row.kind === 'invitation' && (
                <Button
                  size="xs"
                  variant="default"
                  aria-describedby={nameId(row)}
                  onClick={() => void onResend(row)}
                >
                  {t('resend')}
                </Button>
              )}
              {row.role !== 'owner' && (
                <Button
                  size="xs"
                  variant="default"
                  aria-describedby={nameId(row)}
                  onClick={() => onRemove(row)}
                >
                  {t('remove')}
                </Button>
              )}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** Also tells whom a row's buttons are about. */
const nameId = ({ kind, id }: TeamItem) => `${kind}-${id}`;

/** How many names a row shows at first. */
const namesShown = 3;

function Access({ row, creators }: { row: TeamItem; creators: CreatorWithStats[] }) {
  const { t, say } = useTexts();
  const [open, setOpen] = useState(false);
  // Empty when the row carries no ids, or none that match a given creator; then the row's own
  // count is told instead, if it is above zero.
  const names = assignedCreatorNames(row, creators);
  const count = row.assigned_creator_count;
  if (!names.length) {
    return (
      <small>{count > 0 ? `${count} ${t('creators').toLowerCase()}` : t('noCreatorAccessListed')}</small>
    );
  }
  // One more name takes no more room than saying so.
  const hidden = names.length - namesShown > 1 ? names.length - namesShown : 0;
  // With 4 names nothing is hidden and all show; with 5, three show and the button says 'and 2
  // more'. `slice(0, undefined)` gives the whole list.
  return (
    <small>
      {t('assignedTo')} {names.slice(0, open || !hidden ? undefined : namesShown).join(', ')}{' '}
      {hidden > 0 && (
        <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? say('Show fewer', 'Visa färre') : say(`and ${hidden} more`, `och ${hidden} till`)}
        </button>
      )}
    </small>
  );
}

function Status({ row }: { row: TeamItem }) {
  const { t, say } = useTexts();
  const failed = row.email_delivery_status === 'failed';
  // Active is tested first, so a failed mail does not give an active row the bad tone.
  const tone = row.status === 'active' ? 'good' : failed ? 'bad' : 'quiet';
  // Shown for invitation rows only; the others get the active text.
  const invitation = failed ? say('Email failed', 'Mejl misslyckades') : t('pendingInvite');
  return (
    <span className={styles.status} data-tone={tone}>
      {row.kind === 'invitation' ? invitation : t('activeEmployee')}
    </span>
  );
}
