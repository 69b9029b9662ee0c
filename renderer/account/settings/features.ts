/*
 * Holds the title and explanation of each feature switch in two languages. The record is typed
 * over the keys of FeaturePreferences, so a preference added there does not compile until it has
 * texts here, and a misspelt key is refused. The order of the entries does not matter to the
 * settings page, which walks its own list of keys and looks the texts up.
 */
import type { FeaturePreferences } from '../../../shared/desktop-bridge.ts';

/**
 * The order is fixed, because readers spread a pair straight into say(english, swedish); swapping
 * the two would show each language to the wrong users. As a tuple of exactly two strings it can be
 * spread into those parameters, which a plain string array could not.
 */
type Pair = readonly [english: string, swedish: string];

/** The device's switches as the control center tells them. */
export const featureTexts: Record<keyof FeaturePreferences, { title: Pair; text: Pair }> = {
  fanEarningsPanel: {
    title: ['Customer earnings panel', 'Kundens intäktspanel'],
    text: [
      'Shows verified Fansly earnings and purchase history only while a real customer chat is open. The panel floats above Fansly and never changes the page width.',
      'Visar verifierad Fansly-intäkt och köphistorik endast när en riktig kundchatt är öppen. Panelen ligger ovanpå Fansly och ändrar aldrig sidans bredd.',
    ],
  },
  chatScriptsButton: {
    title: ['Chat scripts button', 'Scripts-knapp i chatten'],
    text: [
      'Shows the shortcut to your prepared scripts beside the message composer in an active Fansly chat.',
      'Visar genvägen till dina färdiga scripts bredvid meddelanderutan i en aktiv Fansly-chatt.',
    ],
  },
  chatEmojiButton: {
    title: ['Chat emoji button', 'Emoji-knapp i chatten'],
    text: [
      "Shows Dovra's quick emoji picker beside the message composer in an active Fansly chat.",
      'Visar Dovras snabba emoji-väljare bredvid meddelanderutan i en aktiv Fansly-chatt.',
    ],
  },
  dailyBriefAutoOpen: {
    title: ['Open daily brief automatically', 'Öppna daglig brief automatiskt'],
    text: [
      "Shows yesterday's verified summary at most once per report day after the workspace loads. Turn it off to always go straight to the dashboard.",
      'Visar gårdagens verifierade sammanfattning högst en gång per rapportdag efter att arbetsytan har laddats. Stäng av för att alltid gå direkt till dashboarden.',
    ],
  },
  diagnosticsTelemetry: {
    title: ['Share anonymous diagnostics', 'Dela anonym diagnostik'],
    text: [
      'Sends technical error codes and app version to Dovra so problems can be detected. Messages, email, customer data and sign-in credentials are never sent. Off by default.',
      'Skickar tekniska felkoder och appversion till Dovra så att problem kan upptäckas. Meddelanden, e-post, kunddata och inloggningsuppgifter skickas aldrig. Avstängt som standard.',
    ],
  },
};
