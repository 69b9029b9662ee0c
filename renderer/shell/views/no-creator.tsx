/*
 * Draws a page under the title of the view it stands in for, with a text that says whom to ask and
 * for what. It has no button, as only an owner can act; DesktopShellView takes it away once the
 * user has a working creator.
 */
import type { View } from '../screen-group.ts';
import { useTexts } from '../texts/texts.tsx';
import { DesktopPage } from '../ui/page.tsx';
import { Empty } from '../ui/panel.tsx';
import { useAuth } from '../window-context.tsx';

/** Stands in for the screens of a manager who has no creator to work with. */
export function NoCreator({ view }: { view: Pick<View, 'label'> }) {
  const { say } = useTexts();
  // The signed-in email goes into the text because it is the address that the owner has to invite.
  const { agency, user } = useAuth();
  return (
    <DesktopPage title={say(...view.label)}>
      <Empty>
        <strong>{say('No creator is assigned to you yet.', 'Ingen modell är tilldelad dig ännu.')}</strong>{' '}
        {say(
          `The owner of ${agency?.name} can help: under Employees, they invite ${user?.email} with the creators you are to work with. If you are listed there already, they first remove that entry. The creators then appear here by themselves.`,
          `Ägaren av ${agency?.name} kan hjälpa dig: under Personal bjuder de in ${user?.email} med de modeller du ska arbeta med. Står du redan där tar de först bort den raden. Modellerna visas sedan här av sig själva.`,
        )}
      </Empty>
    </DesktopPage>
  );
}
