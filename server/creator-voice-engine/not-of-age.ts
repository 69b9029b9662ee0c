// Who isn't of age says so, or that they are too young, or counts the time until then. Grown-ups say much the same of
// other things: "not old enough to remember", "too young to retire", "two years until it's paid". So what follows has
// to be this place or next to nothing, and whoever it is said of is the fan.

export const not = "(?:not|cannot|ain'?t|won'?t|haven'?t|can'?t|inte|int|ej)";
const comingOf = '(?:of (?:legal )?age|legal age|myndig)';
const asGrownUp = '(?:legal|(?:an? )?(?:legal )?adult|(?:a )?grown ?up|vuxen|laglig)';
const oldEnough = '(?:old enough|gammal nog|tillräckligt gammal)';
const tooYoung = String.raw`(?:too?|2|för)\s+(?:young|ung)`;
const me = "(?:i'?m|i am|i|jag|ja)";
/** What is said of somebody or something else. */
const notOthers = String.raw`(?<!(?<!\p{L})(?:you|u|ur|your|he|she|they|it|that|this|is|are|du|ni|han|hon|de|det|den)(?:'?(?:s|re))?(?:\s+(?!${me}\s)\p{L}+){0,2}\s+)`;
const between = String.raw`\s+(?:[\p{L}']+\s+){0,3}?`;
const ends = String.raw`(?=\W{0,40}$|\s?[^\s\p{L}]|\s+(?!(?:to|att|of)\s)(?:\p{L}{1,3}|here|just|because|until|still|tills|ännu|förrän|lmao|babe|(?:ha){2,})(?!\p{L}))`;
const forThis = String.raw`\s+(?:for|för|4)\s+(?:this|that|it|u|you|ya|the|here|det|den|detta|sånt|dig|dej|fansly)(?!\p{L})`;
const toBeHere = String.raw`\s+(?:(?:for|för)\s+)?(?:to|2|att)\s+(?:(?:be|va|vara)\s+(?:here|on|in|\p{L}+ing|här|på|med)|have an?|ha konto|watch|see|buy|pay|su\p{L}+|sign|join|chat|talk|text|use|do|date|sext|titta|se|köpa|betala|chatta|prata|göra)(?!\p{L})`;
const ofAge = String.raw`(?:${comingOf}(?!\p{L})|${asGrownUp}${ends})`;
const soon = String.raw`(?:soon|next|tomorrow|snart|nästa|imorgon|(?:in|om)\s+(?:\p{N}+|\p{L}+(?: \p{L}+)?)\s+(?:day|week|month|year|yr|dag|veck|månad|år)\p{L}*|i\s+(?:sommar|höst|vinter|vår))`;
/** Grown-ups have married too young, or died. */
const amI = String.raw`(?:^\W{0,9}|[^\p{L}\s']\s?|(?<!\p{L})(?:i'?m|am|är|e|vara)(?:\s+(?!not|inte)\p{L}+){0,3}\s+)`;
/** That somebody isn't of age yet, without a number. */
export const notYetOfAge: readonly string[] = [
  `${notOthers}${not}${between}${ofAge}`,
  `${notOthers}(?:(?:${not}|if|om|am|är)${between}${oldEnough}|(?=${tooYoung})(?<=${amI})${tooYoung})(?:(?!\\s+(?:for|för)\\s)${ends}|${forThis}|${toBeHere})`,
  String.raw`(?:until|till?|before|when|once|tills|innan|när)(?:\s+${me}${between}(?:${ofAge}|${oldEnough}${ends})|\s+${ofAge})`,
  String.raw`${notOthers}(?:(?:almost|near|nearly|soon|finally|become|turn|snart|nästan|äntligen|blir?)\s+${ofAge}|(?:${comingOf}|${asGrownUp})\s+${soon}|${soon}${between}${ofAge})`,
  String.raw`${not}\s+allowed\s+(?:(?:to be|on|in)\s+)*here|(?:under|below)\s+(?:the\s+)?(?:legal\s+)?(?:age|åldersgränsen)`,
];
