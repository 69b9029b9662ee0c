/*
 * Lays a message over the stage when the session notices say that the creator in front is signed
 * in to a wrong account. It names the account found and, where known, whose it is, and offers to
 * sign in anew through the desk's pages. It keeps no flag of its own for being shown: the notices
 * decide, so it stays until they no longer list that session as wrong.
 */
import { Button } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import { messageOf } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { useAppWindow, useCreators } from '../../shell/window-context.tsx';
import { StageMessage } from '../pages/stage-message.tsx';
import { useDesk, useFront } from './use-desk.ts';

/** Covers a page that is signed in to another account than the creator's: what is written there would go to its fans. */
export function WrongAccount() {
  const { say, t } = useTexts();
  const { navigation, notices } = useAppWindow();
  const { pages } = useDesk();
  const { creatorId } = useFront();
  const [failure, setFailure] = useState('');
  const creator = useCreators().kept.find(({ id }) => id === creatorId);
  // Gives the session object itself, or undefined when there is none for this creator with that
  // status, and then nothing is drawn.
  const trouble = useStore(notices.state, ({ sessions }) =>
    sessions.find((session) => session.creatorId === creatorId && session.status === 'wrong_account'),
  );
  if (!trouble) return null;
  const name = creator?.display_name || creator?.handle || trouble.creatorName;
  // The account may be absent, which leaves both empty. Without an owner the text speaks of an
  // account she isn't linked with, and the way to link it under Creators is offered as well. With
  // an owner that offer is left out, as the account is already another creator's.
  const { handle = '', owner = '' } = trouble.account ?? {};
  const others = handle || say('another account', 'ett annat konto');

  // The old failure is cleared first, so that a second try doesn't show the message of the first.
  // Errors are caught here because the button drops the promise, and they would otherwise go
  // unhandled.
  async function signInAnew() {
    setFailure('');
    try {
      await pages.signInAnew(creatorId);
    } catch (error) {
      setFailure(messageOf(error, say('Could not sign out of Fansly', 'Kunde inte logga ut från Fansly')));
    }
  }
  return (
    <StageMessage>
      <h2>{say('Wrong account', 'Fel konto')}</h2>
      <p>
        {owner
          ? say(
              `${name}’s page is signed in to ${others}, which is ${owner}’s account.`,
              `${name}s sida är inloggad på ${others}, som är ${owner}s konto.`,
            )
          : say(
              `${name}’s page is signed in to ${others}, which isn’t the account she is linked with.`,
              `${name}s sida är inloggad på ${others}, som inte är kontot hon är kopplad till.`,
            )}{' '}
        {say(
          'Nothing is read or sent here until her own account is signed in',
          'Inget läses eller skickas här förrän hennes eget konto är inloggat',
        )}
        {creator?.handle ? `: ${creator.handle}.` : '.'}
      </p>
      <Notice tone="bad">{failure}</Notice>
      <Button onClick={() => void signInAnew()}>
        {say('Sign in with another account', 'Logga in med ett annat konto')}
      </Button>
      {!owner && (
        <>
          <p>
            {say(
              `If ${others} is ${name}’s account, link it under Creators with “Manage connection”.`,
              `Om ${others} är ${name}s konto, koppla det under Modeller med ”Hantera koppling”.`,
            )}
          </p>
          <Button variant="default" onClick={() => navigation.show('creators')}>
            {t('creators')}
          </Button>
        </>
      )}
    </StageMessage>
  );
}
