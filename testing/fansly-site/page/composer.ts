/** Where a message is written: the field, the buttons beside it, the menu for media and what is attached already. */
import { control } from './control.ts';
import { h, icon } from './dom.ts';
import { messageField } from './field.ts';
import { type Overlay, overlay } from './overlay.ts';
import { type Choice, pickMedia } from './picker.ts';
import { priceControls } from './price.ts';
import { site } from './site.ts';
import { nothingStaged, send } from './staged.ts';
import { uploadDialog } from './upload-dialog.ts';

interface ComposerOptions {
  groupId: string;
  fanId: string;
  username: string;
  onSent: () => void;
}

/**
 * The state lives in `staged`, `menu` and `sending`, and the elements are redrawn from it: whoever
 * changes `staged` calls `showAttached`, which ends in `showSend`. The result is a list, since the
 * attachments may stand beside the row instead of in it.
 */
export function composer({ groupId, fanId, username, onSent }: ComposerOptions): HTMLElement[] {
  const { look } = site.state;
  let staged = nothingStaged();
  let menu: Overlay | null = null;
  let sending = false;

  // The arrow function puts off the lookup of `showSend`, a constant that is not initialised yet
  // at this point.
  const field = messageField(look.composer, `Message @${username}`, () => showSend());
  const attached = h('div', { style: { display: 'flex', gap: '8px', alignItems: 'center' } });
  const sendButton = h('button', { type: 'button', on: { click: () => void submit() } }, look.sendLabel);
  const problem = h('span', { style: { color: '#b00' } });

  // A preview alone is not enough to send; there must be text other than white space, or a medium.
  const showSend = () => (sendButton.disabled = sending || (!field.text.trim() && !staged.media.length));

  function showAttached() {
    const thumbnail = (choice: Choice, remove: () => void) =>
      h(
        'div',
        { style: { position: 'relative', width: '48px', height: '48px' } },
        h('img', { src: choice.url, alt: '', width: 48, height: 48 }),
        look.removable &&
          control(
            '×',
            remove,
            { position: 'absolute', top: '0', right: '0', width: '16px', padding: '0' },
            {
              'aria-label': 'Remove',
            },
          ),
      );
    // Compares by identity, so equal choices from separate picks are removed one by one. When the
    // last medium goes, the price and the preview go with it, since they belong to the media.
    const without = (choice: Choice) => () => {
      staged.media = staged.media.filter((other) => other !== choice);
      if (!staged.media.length) staged = nothingStaged();
      showAttached();
    };
    const dropPreview = () => {
      staged.preview = null;
      showAttached();
    };
    // With no media the length is 0, which `replaceChildren` would print as text; `|| ''` prevents
    // that.
    attached.replaceChildren(
      ...staged.media.map((choice) => thumbnail(choice, without(choice))),
      ...(staged.preview ? [thumbnail(staged.preview, dropPreview)] : []),
      (staged.media.length && priceControls(staged.priceCents, (price) => (staged.priceCents = price))) || '',
    );
    showSend();
  }

  // The chosen media are staged after the upload dialog is confirmed, not when they are picked.
  const attach = (choices: Choice[]) =>
    uploadDialog({
      priced: look.priceIn === 'upload',
      onUpload(priceCents) {
        staged.media.push(...choices);
        // The first price that is not zero stays: after 500, a further upload at 900 leaves 500. A
        // price of 0 gives way to the new one.
        staged.priceCents ||= priceCents;
        showAttached();
      },
    });
  // Takes the first choice and ignores the others, since a message has one preview at most.
  const attachPreview = ([choice]: Choice[]) =>
    uploadDialog({
      priced: false,
      onUpload() {
        staged.preview = choice ?? null;
        showAttached();
      },
    });

  function toggleMenu({ isTrusted }: MouseEvent) {
    // `isTrusted` is false for clicks that a script makes, so this look opens the menu for real
    // input alone.
    if (look.mediaMenuHears === 'users' && !isTrusted) return;
    if (menu?.open) return menu.close();
    // The menu closes before the work starts, so it does not lie over the dialog that follows.
    const entry = (label: string, work: () => void) =>
      control(label, () => (menu?.close(), work()), { display: 'block', padding: '8px', width: '100%' });
    const box = mediaButton.getBoundingClientRect();
    // `bottom` counts from the window's lower edge. With a window 800 high and a button at 740 it
    // is 66, which leaves 6 pixels between menu and button.
    const place = { left: `${box.left}px`, bottom: `${innerHeight - box.top + 6}px`, width: '150px' };
    menu = overlay(
      place,
      'menu',
      entry('From Vault', () => pickMedia(attach)),
      entry('Upload New', () => undefined),
      ...(staged.priceCents ? [entry('Add Preview', () => pickMedia(attachPreview))] : []),
    );
  }

  // While `sending` is set the button is disabled, and the Enter key obeys the same flag, so a
  // message cannot go out twice. After a failure the media stay staged and the error is shown.
  async function submit() {
    sending = true;
    showSend();
    try {
      // The text is read here, before the next line may empty the field.
      const sent = send({ groupId, fanId }, field.text, staged);
      if (look.emptied === 'pressed') field.clear();
      await sent;
      staged = nothingStaged();
      // This look keeps the text when sending fails; with `pressed` it is gone by then.
      if (look.emptied === 'accepted') field.clear();
      problem.textContent = '';
      onSent();
    } catch (error) {
      problem.textContent = (error as Error).message;
    }
    // Must come before `showAttached`, whose `showSend` would otherwise leave the button disabled.
    sending = false;
    showAttached();
  }

  field.element.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey) return;
    // Enter never adds a line, even when there is nothing to send; Shift+Enter does.
    event.preventDefault();
    if (!sendButton.disabled) void submit();
  });

  const small = { width: '36px', height: '36px', padding: '6px', boxSizing: 'border-box' } as const;
  const mediaButton = control(icon('M4 4h16v16H4zM4 16l5-5 4 4 3-3 4 4'), toggleMenu, small);
  const idle = (drawing: string) => control(icon(drawing), () => undefined, small);
  const others = [idle('M12 3v10M8 13a4 4 0 0 0 8 0M12 17v4'), idle('M4 8h16v8H4z')];
  showSend();
  const row = h(
    'div',
    { style: { padding: '10px', borderTop: '1px solid #ddd' } },
    look.attachedIn === 'composer' && attached,
    h(
      'div',
      { style: { display: 'flex', gap: '8px', alignItems: 'center' } },
      ...(look.mediaButton === 'first' ? [mediaButton, ...others] : [...others, mediaButton]),
      field.element,
      sendButton,
    ),
    problem,
  );
  return look.attachedIn === 'composer' ? [row] : [attached, row];
}
