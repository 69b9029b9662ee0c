/*
 * Asks for a last confirmation before an upload. The purchase option reports each change of price
 * into a local variable, and the Upload button closes the dialog and hands the latest value to the
 * caller.
 */
import { control } from './control.ts';
import { h } from './dom.ts';
import { overlay } from './overlay.ts';
import { purchaseOption } from './price.ts';

interface UploadOptions {
  /** Whether a price can be entered here. */
  priced: boolean;
  onUpload: (priceCents: number) => void;
}

/** The last step before media are attached. */
export function uploadDialog({ priced, onUpload }: UploadOptions): void {
  let priceCents = 0;
  // Built even when `priced` is false, but then left out of the dialog, so the price stays 0.
  const option = purchaseOption(
    { require: 'Require Purchase', field: 'Amount' },
    (price) => (priceCents = price),
  );
  const upload = control('Upload', () => {
    dialog.close();
    onUpload(priceCents);
  });
  const content = h(
    'div',
    { style: { padding: '20px' } },
    h('h3', {}, 'Upload Media'),
    priced && option,
    upload,
  );
  const dialog = overlay({ top: '25%', left: '42%', width: '320px' }, 'dialog', content);
}
