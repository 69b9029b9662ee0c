/**
 * A page without a browser, whose elements lie where they say: `<textarea at="400 700 500 40">` (left, top, width,
 * height) in a viewport of 1280 × 800. Elements that say nothing have no box. For tests in happy-dom.
 */
import { onTestFinished, vi } from 'vitest';

export function layOutPage(html: string, path = '/messages/123456789012345678'): Document {
  vi.stubGlobal('innerWidth', 1_280);
  vi.stubGlobal('innerHeight', 800);
  const box = vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (
    this: Element,
  ) {
    const [left = 0, top = 0, width = 0, height = 0] = (this.getAttribute('at') ?? '').split(' ').map(Number);
    return new DOMRect(left, top, width, height);
  });
  onTestFinished(() => {
    box.mockRestore();
    vi.unstubAllGlobals();
  });
  window.history.replaceState(null, '', path);
  document.body.innerHTML = html;
  return document;
}
