import { useTexts } from '../texts/texts.tsx';
import { WindowCover } from '../ui/window-cover.tsx';
import AuthScreen from './auth-screen.tsx';

/**
 * The sign-in over a window whose session has ended in the middle of somebody's work. Nothing of that can be seen or
 * reached before they are back, and then it is as they left it.
 */
export default function EndedSession() {
  const { say } = useTexts();
  return (
    <WindowCover label={say('Sign in again', 'Logga in igen')} focusOn='[name="password"]'>
      <AuthScreen />
    </WindowCover>
  );
}
