/*
 * Shows a modal tour while the navigation state has welcomePending set and the current view is not
 * one of the quiet ones. The outer component is the gate and the inner one builds the dialog.
 * firstCreatorRequired picks between two sets of three steps and also decides which buttons
 * appear. Each button calls navigation.closeWelcome, with a view name when the click should lead
 * somewhere.
 */
import { Button } from '@mantine/core';
import { IconSparkles } from '../ui/icons.ts';
import { useStore } from 'zustand';
import type { ViewId } from '../state/navigation.ts';
import { useTexts } from '../texts/texts.tsx';
import { BrandLogo } from '../ui/brand.tsx';
import { ModalActions } from '../ui/modal.tsx';
import { ModalFrame } from '../ui/modal-frame.tsx';
import { useAppWindow, useAuth } from '../window-context.tsx';
import styles from './welcome-tour.module.css';

/** Views in which a new owner is already where the tour would lead. */
const quietViews = new Set<ViewId>(['overview', 'creators', 'employees', 'settings']);

interface WelcomeTourProps {
  view: ViewId | undefined;
  /** Without a creator the tour asks for the first one before anything else. */
  firstCreatorRequired: boolean;
}

/**
 * The gate only hides the tour and does not clear the flag. With welcomePending true, "settings"
 * renders nothing, and a later move to "fansly" brings the tour up. An undefined view also renders
 * nothing.
 */
export function WelcomeTour({ view, firstCreatorRequired }: WelcomeTourProps) {
  const pending = useStore(useAppWindow().navigation.state, ({ welcomePending }) => welcomePending);
  if (!pending || !view || quietViews.has(view)) return null;
  return <Tour firstCreatorRequired={firstCreatorRequired} />;
}

function Tour({ firstCreatorRequired }: { firstCreatorRequired: boolean }) {
  const { t } = useTexts();
  const { navigation } = useAppWindow();
  const { agency } = useAuth();
  // "as const" keeps the text keys as literals in fixed pairs instead of widening them to string
  // arrays. The first key of a pair also serves as the React key below, so it must be unique
  // within its list.
  const steps = firstCreatorRequired
    ? ([
        ['createModelProfile', 'createModelProfileHint'],
        ['linkFanslySession', 'linkFanslySessionHint'],
        ['unlockLiveOps', 'unlockLiveOpsBody'],
      ] as const)
    : ([
        ['secureWorkspace', 'secureWorkspaceBody'],
        ['connectCreators', 'connectCreatorsBody'],
        ['workFromInbox', 'workFromInboxBody'],
      ] as const);
  return (
    // Only the buttons close it.
    <ModalFrame label="Welcome to Dovra" onLeave={() => undefined}>
      <div className={styles.tour}>
        {firstCreatorRequired ? <BrandLogo /> : <IconSparkles size={32} stroke={1.4} aria-hidden="true" />}
        <h2>
          {firstCreatorRequired
            ? t('firstCreatorTitle')
            : `${t('welcomeTitle')} ${agency?.name || 'Local Agency'}`}
        </h2>
        <p>{t(firstCreatorRequired ? 'firstCreatorBody' : 'welcomeBody')}</p>
        <ol>
          {steps.map(([title, text]) => (
            <li key={title}>
              <strong>{t(title)}</strong>
              <span>{t(text)}</span>
            </li>
          ))}
        </ol>
        <ModalActions>
          {!firstCreatorRequired && (
            <>
              <Button variant="subtle" onClick={() => navigation.closeWelcome()}>
                {t('skipTour')}
              </Button>
              <Button variant="default" onClick={() => navigation.closeWelcome('fansly')}>
                {t('openFansly')}
              </Button>
            </>
          )}
          <Button onClick={() => navigation.closeWelcome('creators')}>{t('addFirstCreator')}</Button>
        </ModalActions>
      </div>
    </ModalFrame>
  );
}
