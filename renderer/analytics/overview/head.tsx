import { Button } from '@mantine/core';
import { useStore } from 'zustand';
import type { SyncState } from '../../shell/state/creator-sync.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import type { DashboardData } from '../data/dashboard-data.ts';
import { IconRefresh } from '../../shell/ui/icons.ts';
import { DateField } from '../../shell/ui/fields.tsx';
import styles from './head.module.css';

/** "Good morning, Siv! 👋" by the clock on the wall. */
export function useGreeting(): string {
  const { say } = useTexts();
  const { user } = useAuth();
  // eslint-disable-next-line no-restricted-syntax -- whoever is greeted goes by the clock beside them
  const hour = new Date(useAppWindow().environment.clock.millis()).getHours();
  const greeting =
    hour < 12
      ? say('Good morning', 'God morgon')
      : hour < 18
        ? say('Good afternoon', 'God eftermiddag')
        : say('Good evening', 'God kväll');
  const name = (user?.displayName || user?.email || '').trim().split(/\s+/)[0]!;
  return `${greeting}, ${!name || name.includes('@') ? say('team', 'teamet') : name}! 👋`;
}

const syncLabels: Record<SyncState, readonly [english: string, swedish: string]> = {
  idle: ['Sync now', 'Synka nu'],
  syncing: ['Syncing...', 'Synkar...'],
  done: ['Synced', 'Synkad'],
  login: ['Sign in to Fansly', 'Logga in på Fansly'],
  busy: ['Sync in progress', 'Synk pågår'],
  issue: ['Try again', 'Försök igen'],
};

interface OverviewActionsProps {
  data: DashboardData;
  scope: string;
  day: string;
  onDay: (day: string) => void;
}

export function OverviewActions({ data, scope, day, onDay }: OverviewActionsProps) {
  const { say } = useTexts();
  const { environment, notices, sync } = useAppWindow();
  const { sync: state, isRequested } = useStore(sync.state);
  const { working } = useCreators();
  const canSync = Boolean(environment.bridge.requestCreatorSync) && working.length > 0;
  const isSyncing = state === 'syncing';
  const sessions = useStore(notices.state, (known) => known.sessions);
  const isOthersLogin =
    state === 'login' && scope !== 'all' && !sessions.some(({ creatorId }) => String(creatorId) === scope);
  // A round in the background gives way to the user, so the button stays theirs.
  const label = (isSyncing && !isRequested) || isOthersLogin ? 'idle' : state;
  const syncNow = async () => {
    await sync.request(scope === 'all' ? undefined : Number(scope));
    await data.refreshHistory();
  };
  return (
    <>
      <Button
        size="xs"
        variant="default"
        className={styles.sync}
        disabled={!canSync || isRequested}
        title={
          canSync
            ? isRequested
              ? say('Sync is already running', 'Synk pågår redan')
              : say('Sync Fansly data now', 'Synka Fansly-data nu')
            : say(
                'Sync requires the desktop app and an active creator',
                'Synk kräver desktopappen och en aktiv modell',
              )
        }
        leftSection={<IconRefresh size={14} className={isSyncing ? styles.turning : ''} aria-hidden="true" />}
        onClick={() => void syncNow()}
      >
        {say(...syncLabels[label])}
      </Button>
      <DateField
        label={say('Dashboard date in local timezone', 'Dashboarddatum i lokal tidszon')}
        hideLabel
        value={day}
        onChange={onDay}
      />
    </>
  );
}
