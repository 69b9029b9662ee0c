/** Runs inside a Fansly page: types a text at the caret of the chat's message field. False without one. */
export function typeIntoComposer(text: string): boolean {
  const fields = [
    ...document.querySelectorAll<HTMLElement>(
      'textarea, [contenteditable]:not([contenteditable="false"]), [role="textbox"], input[type="text"], input:not([type])',
    ),
  ].filter((field) => {
    // The box is measured against the viewport, so a field scrolled wholly out of view is left
    // out, as is one 80 pixels wide or less.
    const { width, height, top, bottom } = field.getBoundingClientRect();
    const names = [field.getAttribute('placeholder'), field.getAttribute('aria-label')].join(' ');
    const isShown = width > 80 && height > 18 && bottom > 0 && top < window.innerHeight;
    return isShown && !/search|filter/i.test(names);
  });
  const bottomOf = (field: HTMLElement) => field.getBoundingClientRect().bottom;
  // A field that has the focus wins. Otherwise the lowest one does: with bottoms at 120 and 700,
  // the one at 700.
  const composer =
    fields.find((field) => field === document.activeElement) ??
    fields.sort((a, b) => bottomOf(b) - bottomOf(a))[0];
  if (!composer) return false;

  // execCommand works on the focused element, so this has to come before it.
  composer.focus();
  if (composer instanceof HTMLTextAreaElement || composer instanceof HTMLInputElement) {
    // Some input types report no selection; the text then goes at the end.
    const start = composer.selectionStart ?? composer.value.length;
    const end = composer.selectionEnd ?? composer.value.length;
    // setRangeText fires no event of its own, so the page would not hear of the change without the
    // input event below.
    composer.setRangeText(text, start, end, 'end');
    composer.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: text }));
  } else {
    // The command tells the page of the input itself.
    document.execCommand('insertText', false, text);
  }
  composer.dispatchEvent(new Event('change', { bubbles: true }));
  return true;
}
