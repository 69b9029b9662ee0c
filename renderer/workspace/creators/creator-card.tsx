/*
 * Presents one creator with their state, figures and the actions open to the user. The card stores
 * nothing: it derives visibility, pause and readiness from the record and reports clicks through
 * callbacks, so its content changes when the parent passes a changed record. Texts come from the
 * dictionary through t, or as English and Swedish pairs through say.
 */
import { Button } from '@mantine/core';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { formatCents } from '../../shell/format.ts';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { CreatorAvatar } from './creator-avatar.tsx';
import styles from './creator-card.module.css';
import { isPaused } from './creator-filter.ts';

interface CreatorCardProps {
  creator: CreatorWithStats;
  /** Only owners hide and pause creators. */
  mayEdit: boolean;
  /** Leads to the creator's Fansly page. */
  onOpen: () => void;
  onConnect: () => void;
  /**
   * Called instead of onUpdate when a creator is to be paused, which leaves the steps to the
   * parent.
   */
  onPause: () => void;
  /**
   * Gets just the fields to change, such as isVisible: false.
   */
  onUpdate: (patch: Record<string, unknown>) => void;
}

/**
 * Hiding and pausing are separate: the first button flips the visibility alone, while activating a
 * paused creator sends status "active" and isVisible true together, so they come back visible even
 * if they were hidden before.
 */
export function CreatorCard({ creator, mayEdit, onOpen, onConnect, onPause, onUpdate }: CreatorCardProps) {
  const texts = useTexts();
  // The language also picks the format of the sync date: Swedish for "sv", the runtime's default
  // locale otherwise.
  const { t, say, language } = texts;
  // A missing or null is_visible counts as 1, so only 0 marks the card as hidden.
  const visible = (creator.is_visible ?? 1) !== 0;
  const paused = isPaused(creator);
  // Just "connected" earns the good badge; "stale" and other values get the warning.
  const ready = creator.connection_health === 'connected';
  // Labels the card and describes its buttons, so a screen reader can tell the same buttons on
  // several cards apart. It must be unique on the page, hence the creator's id.
  const nameId = `creator-${creator.id}`;
  // An empty display name falls through to the handle just as null does.
  const name = creator.display_name || creator.handle || say('Unnamed creator', 'Namnlös modell');
  return (
    <article className={styles.card} aria-labelledby={nameId} data-hidden={!visible} data-paused={paused}>
      <header>
        <CreatorAvatar creator={creator} size={44} />
        <div>
          <h3 id={nameId} title={name}>
            {name}
          </h3>
          <p>
            {creator.handle || say('No handle', 'Inget användarnamn')} · {genderText(creator.gender, texts)}
          </p>
        </div>
        <span className={styles.badge} data-tone={ready ? 'good' : 'warn'}>
          {ready ? say('Session ready', 'Session klar') : say('Needs attention', 'Behöver åtgärd')}
        </span>
      </header>
      <ul className={styles.figures}>
        <li>
          <b>{creator.employee_count || 0}</b>{' '}
          {creator.employee_count === 1 ? say('employee', 'personal') : t('employees').toLowerCase()}
        </li>
        <li>
          <b>{creator.fan_count || 0}</b>{' '}
          {creator.fan_count === 1 ? say('fan', 'följare') : say('fans', 'följare')}
        </li>
        <li>
          <b>{formatCents(creator.verified_revenue_cents)}</b>
        </li>
      </ul>
      <p className={styles.connection}>
        <span>{connectionText(creator, texts)}</span>
        {creator.last_sync_at
          ? `${say('Last synced', 'Senast synkad')} ${new Date(creator.last_sync_at).toLocaleString(language === 'sv' ? 'sv-SE' : undefined)}`
          : say('No sync recorded', 'Ingen synk registrerad')}
      </p>
      <footer>
        <Button size="xs" variant="light" aria-describedby={nameId} onClick={onOpen}>
          {say('Open workspace', 'Öppna arbetsyta')}
        </Button>
        <Button size="xs" variant="default" aria-describedby={nameId} onClick={onConnect}>
          {say('Manage connection', 'Hantera koppling')}
        </Button>
        {mayEdit && (
          <span className={styles.quiet}>
            <button type="button" aria-describedby={nameId} onClick={() => onUpdate({ isVisible: !visible })}>
              {t(visible ? 'hide' : 'show')}
            </button>
            <button
              type="button"
              aria-describedby={nameId}
              onClick={() => (paused ? onUpdate({ status: 'active', isVisible: true }) : onPause())}
            >
              {t(paused ? 'activate' : 'deactivate')}
            </button>
          </span>
        )}
      </footer>
    </article>
  );
}

function genderText(gender: string | null, { language }: Texts): string {
  // Outside Swedish the stored value is shown untranslated, with "Female" for null or an empty
  // string.
  if (language !== 'sv') return gender || 'Female';
  const swedish: Record<string, string> = { female: 'kvinna', male: 'man', transgender: 'transperson' };
  // "male" gives "man", a value not in the table is shown as it stands, and null or an empty
  // string gives "Kvinna".
  return swedish[gender ?? ''] ?? (gender || 'Kvinna');
}

function connectionText(creator: CreatorWithStats, { t, say }: Texts): string {
  // Tested first, so a paused creator reads as paused whatever the health of the connection.
  if (isPaused(creator)) return say('Paused', 'Pausad');
  if (creator.connection_health === 'connected') return t('connected');
  // Whatever is neither connected nor stale, a missing value included, is reported as needing a
  // link.
  return creator.connection_health === 'stale' ? say('Sync stale', 'Synk för gammal') : t('needsLink');
}
