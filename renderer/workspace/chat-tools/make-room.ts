/**
 * Runs inside a Fansly page: the messages above the message field end a little higher, so that what floats there covers
 * none of them. `x` and `y` lie just above the field.
 */
export function makeRoom(x: number, y: number, room: number): void {
  let list = document.elementFromPoint(x, y);
  while (list && !(/auto|scroll/.test(getComputedStyle(list).overflowY) && list.clientHeight > 100)) {
    list = list.parentElement;
  }
  if (!(list instanceof HTMLElement) || list.style.paddingBottom === `${room}px`) return;
  const isAtEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 4;
  list.style.paddingBottom = `${room}px`;
  if (isAtEnd) list.scrollTop = list.scrollHeight;
}
