/** Takes known secrets, and anything that looks like a token or a password in an address, out of a text. */
export function createRedactor(secrets: readonly string[]): (text: string) => string {
  const known = secrets.filter((secret) => secret.length >= 6);
  return (text) => {
    for (const secret of known) text = text.replaceAll(secret, '[redacted]');
    return text
      .replace(/\b(bearer\s+)[^\s"',;]+/gi, '$1[redacted]')
      .replace(/(crm_session=)[^\s"',;]+/gi, '$1[redacted]')
      .replace(/(:\/\/[^\s/:@]+:)[^\s/@]+@/g, '$1[redacted]@')
      .replace(/((?:token|secret|password|api_?key)=)[^\s&"']+/gi, '$1[redacted]');
  };
}
