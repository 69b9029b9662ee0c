/** What the main window and the pop-ups have around their pages: a title bar, a place and a colour. */

const style = `
  html, body { height: 100%; margin: 0; }
  /* Marked, the pages would lie under a veil. */
  body { display: flex; flex-direction: column; overflow: hidden; user-select: none; }
  dialog :is(p, input) { user-select: text; }
  header { display: none; flex: none; box-sizing: border-box; height: 32px; padding: 0 140px 0 12px; overflow: hidden;
    color: #aab2c2; font: 13px/32px system-ui, sans-serif; white-space: nowrap; text-overflow: ellipsis;
    app-region: drag; }
  header.own { app-region: no-drag; }
  @media (display-mode: unframed) { header { display: block; } }
  main { flex: 1; min-height: 0; overflow: auto; scrollbar-color: #3a4356 transparent; }
  #stage { position: relative; height: 100%; overflow: hidden; }
  controlledframe { position: absolute; left: 0; top: 0; border: 0; }
  /* Invisible by other means, such as its visibility, a page stops painting and is slow to take clicks. */
  controlledframe.hidden, controlledframe.embedded { opacity: 0; pointer-events: none; }
  controlledframe.embedded { z-index: 1; }
  controlledframe.embedded.shown { opacity: 1; pointer-events: auto; }
  controlledframe.app { z-index: 2; width: 100%; height: 100%; }
  controlledframe.popup { width: 100%; height: 100%; }
`;

/**
 * Gives a window its title bar and answers the place for its pages. The browser's own bar, which older browsers show in
 * its stead, has a menu that offers to uninstall the app: that would erase every session.
 */
export function furnish(owner: Document): HTMLElement {
  const sheet = new (owner.defaultView as Window & typeof globalThis).CSSStyleSheet();
  sheet.replaceSync(style);
  owner.adoptedStyleSheets = [sheet];
  const main = owner.createElement('main');
  const place = owner.createElement('div');
  place.id = 'stage';
  main.append(place);
  owner.body.replaceChildren(owner.createElement('header'), main);
  return place;
}

export function entitle(owner: Document, title: string) {
  owner.title = title;
  const bar = owner.querySelector('header');
  if (bar) bar.textContent = title;
}

export function paint(owner: Document, color: string) {
  owner.documentElement.style.background = color;
  // The window's buttons choose their own colour by this.
  owner.head.append(Object.assign(owner.createElement('meta'), { name: 'theme-color', content: color }));
}
