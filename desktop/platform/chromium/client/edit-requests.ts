/** Runs in every page: a right-click on a text field or on selected text asks for the menu to cut, copy and paste. */
import type { PageHost } from '../../../../shared/page-host.ts';
import type { EditRequest } from './host-protocol.ts';

declare const pageHost: PageHost;

/** Inputs that hold text; a button or a box to tick has nothing to cut. */
const isTextField = (element: Element): element is HTMLInputElement | HTMLTextAreaElement =>
  element.matches(
    'textarea, input:not([type]), input:is([type=text], [type=search], [type=email], [type=url])',
  ) || element.matches('input:is([type=tel], [type=password], [type=number])');

addEventListener(
  'contextmenu',
  (event) => {
    const [target] = event.composedPath();
    if (!event.isTrusted || !(target instanceof Element)) return;
    const field = isTextField(target) ? target : null;
    const editable = field ? !field.readOnly && !field.disabled : (target as HTMLElement).isContentEditable;
    const selected = field
      ? field.type !== 'password' && field.selectionStart !== field.selectionEnd
      : !getSelection()?.isCollapsed;
    if (!editable && !selected) return;
    pageHost.send('edit-menu', {
      x: event.clientX / innerWidth,
      y: event.clientY / innerHeight,
      commands: [
        ...(editable && selected ? (['cut'] as const) : []),
        ...(selected ? (['copy'] as const) : []),
        ...(editable ? (['paste'] as const) : []),
      ],
    } satisfies EditRequest);
  },
  { capture: true },
);
