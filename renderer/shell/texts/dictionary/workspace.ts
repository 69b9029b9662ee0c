import { texts } from './row.ts';

/** Creators and the embedded Fansly pages. */
export const workspaceTexts = texts({
  // Creators page and Fansly link
  addCreator: ['Add a creator', 'Lägg till modell'],
  confirmDeactivateTitle: ['Deactivate creator?', 'Avaktivera modell?'],
  confirmDeactivateBody: [
    'Are you sure you want to deactivate {name}? The creator will be hidden from the Fansly panel until you activate it again.',
    'Är du säker på att du vill avaktivera {name}? Modellen döljs från Fansly-panelen tills du aktiverar den igen.',
  ],
  confirmDeactivateAction: ['Yes, deactivate', 'Ja, avaktivera'],
  needsLink: ['Needs link', 'Behöver kopplas'],
  needsFanslyLink: ['Needs Fansly link', 'Behöver Fansly-koppling'],
  waitingForFansly: ['Waiting for Fansly', 'Väntar på Fansly'],
  noCreatorSelected: ['No creator selected', 'Ingen modell vald'],
  searchCreators: ['Search creators', 'Sök modeller'],
  creatorSessionsSubtitle: [
    'Separate persistent Fansly sessions per model.',
    'Separata persistenta Fansly-sessioner per modell.',
  ],
  addFirstCreatorEmpty: [
    'Add your first creator to open a persistent Fansly session.',
    'Lägg till första modellen för att öppna en persistent Fansly-session.',
  ],
  addCreatorTitle: ['Add creator', 'Lägg till modell'],
  uploadProfileImage: ['Upload profile image', 'Ladda upp profilbild'],
  creatorName: ['Creator name', 'Modellnamn'],
  fanslyHandle: ['Fansly handle', 'Fansly-handle'],
  gender: ['Gender', 'Kön'],
  female: ['Female', 'Kvinna'],
  male: ['Male', 'Man'],
  transgender: ['Transgender', 'Transgender'],
  visibleInFansly: ['Visible in Fansly tab', 'Synlig i Fansly-fliken'],
  assignedEmployees: ['Assigned employees', 'Tilldelad personal'],
  assignedEmployeesHint: [
    'Owners always keep access. Assign managers here.',
    'Ägaren har alltid åtkomst. Tilldela ansvariga här.',
  ],
  noEmployeesYetCreator: [
    'No employees yet. Add employees later from the Employees tab.',
    'Ingen personal ännu. Lägg till personal senare i Personal-fliken.',
  ],
  linkAccountTitle: ['Link account', 'Koppla konto'],
  linkAccountBody: [
    'Log in to the real Fansly page in the desktop WebView. The finish button unlocks only after a logged-in Fansly session is detected.',
    'Logga in på riktiga Fansly-sidan i desktop-WebView. Slutför-knappen låses upp först när en inloggad Fansly-session har hittats.',
  ],
  linkReady: [
    'Fansly session detected. You can finish linking this creator.',
    'Fansly-session hittad. Du kan slutföra kopplingen.',
  ],
  linkWaitingDesktop: [
    'Waiting for a logged-in Fansly session in this WebView.',
    'Väntar på en inloggad Fansly-session i denna WebView.',
  ],
  linkWaitingLogin: [
    'Log in to Fansly in the WebView above to continue.',
    'Logga in på Fansly i WebView ovan för att fortsätta.',
  ],
  linkPreparingSession: ['Preparing a fresh Fansly login session…', 'Förbereder en ny Fansly-inloggning…'],
  linkRequiresDesktop: [
    'Open the desktop app to link a real Fansly session.',
    'Öppna desktop-appen för att koppla en riktig Fansly-session.',
  ],
  linkRequiresLoginError: [
    'Log in to Fansly in the page above first, then finish linking.',
    'Logga in på Fansly på sidan ovan först och slutför sedan kopplingen.',
  ],
  doneAccountLinked: ['Done, account is linked', 'Klart, kontot är kopplat'],
  desktopWebviewRequired: ['Open the desktop app', 'Öppna skrivbordsappen'],
  desktopWebviewRequiredBody: [
    'Fansly pages are shown in the Dovra desktop app, where each creator stays signed in.',
    'Fansly-sidor visas i Dovras skrivbordsapp, där varje modell förblir inloggad.',
  ],

  // Fansly workspace, online fans and emoji
  visibleCount: ['visible', 'synliga'],
  unread: ['unread', 'olästa'],
  unreadMessage: ['unread message', 'oläst meddelande'],
  unreadMessages: ['unread messages', 'olästa meddelanden'],
  noUnreadMessagesDetected: ['No unread messages detected', 'Inga olästa meddelanden hittades'],
  onlineFans: ['Online Fans', 'Onlineföljare'],
  onlineNow: ['Online', 'Online'],
  fanslySections: ['Fansly sections', 'Fansly-sektioner'],
  onlineFansEmpty: [
    "Dovra can see {count} people online from Fansly's live counter. Open Fansly's Online Fans list in the workspace to load their names here too.",
    'Dovra ser {count} personer online via Fanslys liveräknare. Öppna Fanslys lista Online Fans i arbetsytan så hämtas även deras namn hit.',
  ],
  liveStatusUnavailable: ['Live status unavailable', 'Live-status saknas'],
  onlineLive: ['online · live', 'online · live'],
  noVisibleCreatorsMatch: [
    'No visible creators match your search.',
    'Inga synliga modeller matchar sökningen.',
  ],
  noVisibleCreatorSession: ['No visible creator session', 'Ingen synlig modellsession'],
  noVisibleCreatorSessionBody: [
    'Add a creator, keep it visible, then link the Fansly account to open its persistent browser session here.',
    'Lägg till en modell, håll den synlig och koppla Fansly-kontot för att öppna en persistent browser-session här.',
  ],
  openSession: ['Open session', 'Öppna session'],
  searchEmojis: ['Search emojis', 'Sök emojis'],
  emojis: ['Emojis', 'Emojis'],
  recent: ['Recent', 'Senaste'],
  searchResults: ['Search results', 'Sökresultat'],
  noRecentEmojisYet: ['No recent emojis yet.', 'Inga senaste emojis ännu.'],
});
