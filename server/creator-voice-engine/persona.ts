import { patternMatcher } from './matcher.ts';

/** What the operator allows to be told about the creator. */
interface Persona {
  personaAge: string;
  personaLocation: string;
}

const asksAge = patternMatcher(['how old (?:are|r) (?:you|u)|(?:your|ur) age|hur gammal|din ålder'], 'word');
const asksPlace = patternMatcher(
  [
    'where (?:do|are|r|you|u|in)|(?:what|which) (?:city|country|town|state)|vart? bor|varifrån|var kommer du|vilken stad',
  ],
  'word',
);
const tellsAge = /(?<!\p{L})(?:i'?m|i am|jag är|jag e|ja e)\s+(\d\d)(?![\d%:.,])/iu;
const tellsPlace = patternMatcher(
  ["i live|i'?m from|i am from|i'?m based|jag bor|jag kommer från|jag är från"],
  'word',
);

/** Whether an answer would need a fact about the creator that nobody has given. None is ever invented. */
export function lacksFacts(questions: readonly string[], answer: string, persona: Persona): boolean {
  const [, toldAge = persona.personaAge] = tellsAge.exec(answer) ?? [];
  return (
    toldAge !== persona.personaAge ||
    (!persona.personaAge && questions.some(asksAge.test)) ||
    (!persona.personaLocation && (tellsPlace.test(answer) || questions.some(asksPlace.test)))
  );
}
