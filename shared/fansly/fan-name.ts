/** Whether a fan may be greeted by it. Where a name is missing, pages and answers often give the handle. */
export const isRealName = (name: string, handle: string): boolean =>
  !/^(@|$)/.test(name) && name !== handle.replace(/^@/, '');
