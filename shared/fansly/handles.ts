/** The handle in what somebody typed or pasted, without its "@"; empty when it can't be one of Fansly's. */
export function fanslyHandleIn(text: string): string {
  const typed = text.trim();
  const path = /^(?:https?:\/\/)?(?:www\.)?fansly\.com\/([^/?#]+)/i.exec(typed)?.[1];
  const handle = (path ?? typed).replace(/^@/, '');
  return /^[\w.-]{2,80}$/.test(handle) ? handle : '';
}

export const isSameHandle = (one: string | null, other: string | null): boolean => {
  const [a, b] = [one, other].map((text) => fanslyHandleIn(text ?? '').toLowerCase());
  return a !== '' && a === b;
};
