import { useTexts } from '../texts/texts.tsx';
import { LoadFailure } from '../ui/load-failure.tsx';
import { useAppWindow } from '../window-context.tsx';

/** Stands in for a screen whose code the service didn't give out. The rest of the window works on. */
export function MissingScreen() {
  const { say } = useTexts();
  const { page } = useAppWindow().environment;
  return (
    <LoadFailure onRetry={async () => page.reload()}>
      {say('This screen could not be loaded.', 'Den här vyn kunde inte laddas.')}
    </LoadFailure>
  );
}
