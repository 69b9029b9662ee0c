/** What came this shortly before an answer may have crossed it. The agent lets a message rest longer than that. */
const crossingMs = 15_000;

/** The fan's messages that nobody can have answered yet, of a chat that is given oldest first. */
export function unansweredMessages<Message extends { direction: string }>(
  messages: readonly Message[],
  timeOf: (message: Message) => number,
): Message[] {
  const isFans = ({ direction }: Message) => direction !== 'outbound' && direction !== 'creator';
  const answer = messages.findLastIndex((message) => !isFans(message));
  const since = answer < 0 ? -Infinity : timeOf(messages[answer]!) - crossingMs;
  return messages.filter((message, index) => isFans(message) && (index > answer || timeOf(message) > since));
}
