/**
 * Lets the user move a window by its title bar. The engine can do that by itself (`app-region: drag`), but a right-click
 * there then opens the browser's menu, with its task manager.
 */
export function moveByTitleBar(bar: HTMLElement, toggleMaximized: () => void): void {
  const view = bar.ownerDocument.defaultView as Window;
  bar.classList.add('own');
  bar.onpointerdown = ({ button, pointerId, screenX, screenY }) => {
    if (button !== 0) return;
    const [left, top] = [view.screenX - screenX, view.screenY - screenY];
    bar.setPointerCapture(pointerId);
    bar.onpointermove = (event) => {
      if (event.screenX !== screenX || event.screenY !== screenY) {
        view.moveTo(left + event.screenX, top + event.screenY);
      }
    };
  };
  bar.onlostpointercapture = () => (bar.onpointermove = null);
  bar.ondblclick = toggleMaximized;
}
