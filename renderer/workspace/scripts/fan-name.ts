/** Puts the fan's name, else their handle, into a script's text. */
export const fillFanName = (body: string, fan: { name?: string; handle?: string } = {}): string =>
  body.replaceAll('{{name}}', () => fan.name || fan.handle || 'there');
