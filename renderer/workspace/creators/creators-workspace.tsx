/*
 * Renders the agency's creators as cards under a summary, a search and a status filter, and opens
 * the dialogs for adding, pausing and linking them. Filter, search and the open add or pause
 * dialog are local state, while the draft and the link flow come in as props. A submitted draft
 * goes straight to the link flow, whose target then decides whether the link dialog shows. Changes
 * made on a card go through the workspace, and a failure ends up in the page's notice.
 */
import { Button, NativeSelect, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { messageOf } from '../../shell/data/service.ts';
import { formatCents } from '../../shell/format.ts';
import { isOwner } from '../../shell/state/session.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPlus, IconSearch } from '../../shell/ui/icons.ts';
import { Notice } from '../../shell/ui/notice.tsx';
import { DesktopPage } from '../../shell/ui/page.tsx';
import { ScreenLoading } from '../../shell/ui/screen-loading.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import { AddCreatorDialog } from './add-creator-dialog.tsx';
import { CreatorCard } from './creator-card.tsx';
import { creatorTotals, filterCreators, type StatusFilter } from './creator-filter.ts';
import type { CreatorFormStore } from './creator-form.ts';
import styles from './creators-workspace.module.css';
import { LinkDialog } from './link/link-dialog.tsx';
import type { LinkFlow } from './link/link-flow.ts';
import { PauseDialog } from './pause-dialog.tsx';

/**
 * Both live outside the component, so a typed draft and a finish that is under way survive when
 * the page is unmounted.
 */
interface CreatorsWorkspaceProps {
  form: CreatorFormStore;
  link: LinkFlow;
}

/** The Fansly accounts that the agency runs, and how well each is connected. */
export default function CreatorsWorkspace({ form, link }: CreatorsWorkspaceProps) {
  const { navigation, workspace } = useAppWindow();
  const { kept: creators, status } = useCreators();
  // Adding is offered to owners only. Opening and connecting a creator are passed to each card
  // whatever the role, and the card gets this flag to decide on the rest.
  const mayEdit = isOwner(useAuth().agency);
  const { t, say } = useTexts();
  // Paused creators stay out of sight until the user picks another status.
  const [filter, setFilter] = useState<StatusFilter>('active');
  const [search, setSearch] = useState('');
  const [adding, setAdding] = useState(false);
  const [pausing, setPausing] = useState<CreatorWithStats | null>(null);
  const [error, setError] = useState('');
  // The flow's error outlives its target: when a finish fails after its dialog was closed, the
  // message is still there for this page to show.
  const { target, busy, error: linkError } = useStore(link.state);
  const shown = filterCreators(creators, filter, search);

  // Clears only the page's own error. The link flow resets its own when it opens a dialog or
  // starts a finish.
  const add = () => {
    setError('');
    setAdding(true);
  };
  // Handles its own failure, so callers needn't wait for it or catch anything. The patch goes to
  // the workspace as the card gave it, and this component keeps no copy of the creator to bring up
  // to date.
  async function update({ id }: CreatorWithStats, patch: Record<string, unknown>) {
    setError('');
    try {
      await workspace.updateCreator(id, patch);
    } catch (failure) {
      setError(messageOf(failure, say('Could not update creator', 'Kunde inte uppdatera modellen')));
    }
  }

  // While a link target is set, the notice is held back, since the link dialog shows the flow's
  // error itself. Both add buttons are disabled while a finish runs, which can go on after its
  // dialog has closed. The line for an empty list waits for the ready state, so that it doesn't
  // claim there are no creators while they are still loading.
  return (
    <DesktopPage
      title={t('creators')}
      subtitle={t('creatorSessionsSubtitle')}
      actions={
        mayEdit && (
          <Button leftSection={<IconPlus size={15} />} disabled={busy} onClick={add}>
            {t('addCreator')}
          </Button>
        )
      }
    >
      <Summary creators={creators} />
      {!target && <Notice tone="bad">{error || linkError}</Notice>}
      <div className={styles.controls}>
        <TextInput
          type="search"
          aria-label={t('searchCreators')}
          placeholder={say('Search name or Fansly handle', 'Sök namn eller Fansly-handle')}
          leftSection={<IconSearch size={15} />}
          value={search}
          onChange={({ currentTarget }) => setSearch(currentTarget.value)}
        />
        <NativeSelect
          aria-label={say('Filter creator status', 'Filtrera modellstatus')}
          data={[
            { value: 'active', label: say('Active', 'Aktiva') },
            { value: 'paused', label: say('Paused', 'Pausade') },
            { value: 'all', label: say('All', 'Alla') },
          ]}
          value={filter}
          onChange={({ currentTarget }) => setFilter(currentTarget.value as StatusFilter)}
        />
        <span role="status">
          {say('Showing', 'Visar')} {shown.length} {say('of', 'av')} {creators.length}{' '}
          {say('creators', 'modeller')}
        </span>
      </div>
      {status === 'loading' && <ScreenLoading />}
      {status === 'ready' && !shown.length && (
        <p className={styles.empty}>
          {creators.length
            ? say('No creators match your search.', 'Inga modeller matchar din sökning.')
            : mayEdit
              ? t('addFirstCreatorEmpty')
              : say('No creator is assigned to you yet.', 'Ingen modell är tilldelad dig ännu.')}
        </p>
      )}
      <div className={styles.cards}>
        {shown.map((creator) => (
          <CreatorCard
            key={creator.id}
            creator={creator}
            mayEdit={mayEdit}
            onOpen={() => navigation.openFansly(creator.id)}
            onConnect={() => void link.openLinkDialog(creator)}
            onPause={() => setPausing(creator)}
            onUpdate={(patch) => void update(creator, patch)}
          />
        ))}
        {mayEdit && (
          <button type="button" className={styles.add} disabled={busy} onClick={add}>
            <IconPlus size={20} aria-hidden="true" />
            {say('Connect a creator', 'Koppla ny modell')}
          </button>
        )}
      </div>
      {adding && (
        <AddCreatorDialog
          form={form}
          onSubmit={(draft) => {
            // The add dialog gives way to the link dialog. The creator isn't stored yet, and the
            // form store keeps the draft, so cancelling the sign-in loses nothing that was typed.
            setAdding(false);
            void link.openLinkDialog(draft);
          }}
          onClose={() => setAdding(false)}
        />
      )}
      {pausing && <PauseDialog creator={pausing} onClose={() => setPausing(null)} />}
      {target && <LinkDialog key={target.sessionId} link={link} target={target} />}
    </DesktopPage>
  );
}

/**
 * Gets the whole list and not the filtered one, so searching doesn't change the figures.
 */
function Summary({ creators }: { creators: readonly CreatorWithStats[] }) {
  const { say } = useTexts();
  const { active, connected, revenueCents } = creatorTotals(creators);
  // Connected sessions are set against active creators: with two active and one of them connected,
  // it reads "1/2". The const assertion keeps each row a pair of name and value, which the
  // destructuring below relies on.
  const metrics = [
    [say('Active creators', 'Aktiva modeller'), active],
    [say('Connected sessions', 'Kopplade sessioner'), `${connected}/${active}`],
    [say('Verified gross revenue', 'Verifierad bruttointäkt'), formatCents(revenueCents)],
  ] as const;
  return (
    <section className={styles.summary} aria-label={say('Creator overview', 'Modellöversikt')}>
      <h2>{say('Creator overview', 'Modellöversikt')}</h2>
      <dl>
        {metrics.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}
