/** Every later reading of the chat takes its time for each character. */
const longestBody = 2000;

/** A message's text as it is stored. */
export const storedBody = (text: string): string => text.trim().slice(0, longestBody);
