import { Button } from '@mantine/core';
import type { TeamItem } from '../../../shared/accounts.ts';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import { assignedCreatorNames } from './team-rows.ts';
import styles from './team-table.module.css';

interface TeamTableProps {
  rows: TeamItem[];
  creators: CreatorWithStats[];
  emptyText: string;
  onResend: (row: TeamItem) => Promise<void>;
  onRemove: (row: TeamItem) => void;
}

export function TeamTable({ rows, creators, emptyText, onResend, onRemove }: TeamTableProps) {
  const texts = useTexts();
  const { t, say } = texts;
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
              <small>{accessText(row, creators, texts)}</small>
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

function accessText(row: TeamItem, creators: CreatorWithStats[], { t }: Texts) {
  const names = assignedCreatorNames(row, creators);
  if (names.length) return `${t('assignedTo')} ${names.join(', ')}`;
  const count = row.assigned_creator_count;
  return count > 0 ? `${count} ${t('creators').toLowerCase()}` : t('noCreatorAccessListed');
}

function Status({ row }: { row: TeamItem }) {
  const { t, say } = useTexts();
  const failed = row.email_delivery_status === 'failed';
  const tone = row.status === 'active' ? 'good' : failed ? 'bad' : 'quiet';
  const invitation = failed ? say('Email failed', 'Mejl misslyckades') : t('pendingInvite');
  return (
    <span className={styles.status} data-tone={tone}>
      {row.kind === 'invitation' ? invitation : t('activeEmployee')}
    </span>
  );
}
