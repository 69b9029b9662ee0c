// Why a draft waits for a person, a line each. The service stores the English sentences beside the model's own; the
// window says them in its language.

const sentences = {
  stillOpen: ['Still open: {}', 'Fortfarande öppet: {}'],
  earlierAnswer: [
    'An earlier answer in this chat was left to a person.',
    'Ett tidigare svar i chatten lämnades till en människa.',
  ],
  ageMentioned: [
    'This chat mentions an age under 18. Read it before anyone writes back.',
    'I chatten nämns en ålder under 18. Läs den innan någon svarar.',
  ],
  complaint: ['The fan complains.', 'Kunden klagar.'],
  identity: ['The fan asks who writes to them.', 'Kunden frågar vem som skriver.'],
  despair: ['The fan sounds desperate.', 'Kunden låter förtvivlad.'],
  refusal: ['The fan has said no.', 'Kunden har sagt nej.'],
  personaUnknown: [
    'This is about the creator’s age or home, which the playbook doesn’t tell.',
    'Det gäller modellens ålder eller hemort, som inte står i spelreglerna.',
  ],
  otherPrice: ['The text says “{}”, but the fan pays {}.', 'I texten står ”{}”, men kunden betalar {}.'],
  unsure: ['Ondi is {} sure; the playbook asks for {}.', 'Ondi är {} säker; spelreglerna kräver {}.'],
  noOffer: [
    'An offer was due here, but none may be made now.',
    'Här passade ett erbjudande, men inget får ges just nu.',
  ],
  unsaid: ['Ondi leaves this to a person.', 'Ondi lämnar det här till en människa.'],
  poorReply: ['Rated as a poor reply.', 'Bedömt som ett dåligt svar.'],
  repetition: ['The creator has just said nearly the same.', 'Modellen har just sagt nästan samma sak.'],
  emptyBody: ['There is no text to send.', 'Det finns ingen text att skicka.'],
  identityClaim: [
    'The text speaks of being a person or a machine.',
    'Texten handlar om att vara människa eller maskin.',
  ],
  ageInText: ['The text speaks of an age under 18.', 'Texten nämner en ålder under 18.'],
  machineTalk: ['The text sounds like a machine or a template.', 'Texten låter som en maskin eller en mall.'],
  offPlatform: [
    'The text names contacts, links or payments outside Fansly.',
    'Texten nämner kontakter, länkar eller betalningar utanför Fansly.',
  ],
  meeting: ['The text speaks of meeting.', 'Texten handlar om att träffas.'],
  forbiddenPhrase: [
    'The text holds a phrase that the playbook forbids.',
    'Texten innehåller en fras som spelreglerna förbjuder.',
  ],
} satisfies Record<string, readonly [english: string, swedish: string]>;

/**
 * Each value takes the first `{}` that is still there, so values go in by position: "$15" and
 * "$20" make `otherPrice` say “$15” first and $20 second. The replacement is a function because
 * `replace` would read signs such as `$&` in a plain string as patterns, and values may hold
 * prices.
 */
const fill = (sentence: string, values: readonly string[]): string =>
  values.reduce((text, value) => text.replace('{}', () => value), sentence);

/**
 * Gives the English sentence alone. `inSwedish` later finds the Swedish one by this very wording,
 * so lines stored before a sentence is reworded no longer match and stay English.
 */
export const holdReason = (name: keyof typeof sentences, ...values: string[]): string =>
  fill(sentences[name][0], values);

/** The lines in Swedish, as far as they are these. */
export const holdReasonsInSwedish = (lines: string): string => lines.split('\n').map(inSwedish).join('\n');

/**
 * Works backwards from a finished line: each English sentence becomes a pattern, and what stood in
 * its gaps is put into the Swedish one. Both languages therefore need their gaps in the same
 * order.
 */
function inSwedish(line: string): string {
  for (const [english, swedish] of Object.values(sentences)) {
    // Only full stops and question marks are escaped. A sentence with another sign that patterns
    // treat specially, such as a bracket, needs it added here.
    const pattern = english.split('{}').map((part) => part.replaceAll(/[.?]/g, String.raw`\$&`));
    const found = new RegExp(`^${pattern.join('(.*)')}$`).exec(line);
    // What was filled in may be a reason itself: "Still open: The fan complains." becomes
    // "Fortfarande öppet: Kunden klagar." This ends, as a captured part is always shorter than its
    // line.
    if (found) return fill(swedish, found.slice(1).map(inSwedish));
  }
  // Sentences of the model's own match nothing and stay as they are.
  return line;
}
