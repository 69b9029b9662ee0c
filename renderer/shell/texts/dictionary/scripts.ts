import { texts } from './row.ts';

/** Scripts and the vault picker inside them. */
export const scriptsTexts = texts({
  // Scripts and vault picker
  addScript: ['Add script', 'Lägg till script'],
  editScript: ['Edit script', 'Redigera script'],
  scriptName: ['Name', 'Namn'],
  scriptMessage: ['Message', 'Meddelande'],
  scriptMessageOptionalPpv: [
    'Optional for priced PPV — Ondi writes fresh copy when sending',
    'Valfritt för prissatt PPV — Ondi skriver ny text när den skickas',
  ],
  scriptDynamicCopy: [
    'Ondi writes contextual copy when this PPV is sent',
    'Ondi skriver en kontextanpassad text när denna PPV skickas',
  ],
  scriptTags: ['Tags', 'Taggar'],
  scriptNotes: ['Notes', 'Anteckningar'],
  scriptStatistics: ['Statistics', 'Statistik'],
  scriptOperations: ['Operations', 'Åtgärder'],
  scriptSearchPlaceholder: ['Enter script name or text', 'Sök scriptnamn eller text'],
  scriptFilter: ['Filter', 'Filtrera'],
  scriptReset: ['Reset', 'Återställ'],
  scriptImport: ['Import', 'Importera'],
  scriptNoData: ['No scripts yet', 'Inga scripts ännu'],
  scriptNoDataBody: [
    'Create reusable sales messages, PPV templates and quick replies for your team.',
    'Skapa återanvändbara säljmeddelanden, PPV-mallar och snabbsvar för teamet.',
  ],
  scriptRequirePurchase: ['Require purchase', 'Kräv köp'],
  scriptIncreasePrice: ['Increase price', 'Höj pris'],
  scriptDecreasePrice: ['Decrease price', 'Sänk pris'],
  scriptLoadFailed: ['Could not load scripts', 'Kunde inte ladda scripts'],
  scriptSaveFailed: ['Could not save script', 'Kunde inte spara scriptet'],
  scriptDeleteFailed: ['Could not delete script', 'Kunde inte radera scriptet'],
  scriptMediaOptional: ['Media (optional)', 'Media (valfritt)'],
  scriptTagsOptional: ['Tags (optional)', 'Taggar (valfritt)'],
  scriptNotesOptional: ['Internal notes (optional)', 'Interna anteckningar (valfritt)'],
  scriptNotesPlaceholder: [
    'Notes about script for internal use',
    'Anteckningar om scriptet för internt bruk',
  ],
  scriptSelectMedia: ['Select', 'Välj'],
  scriptAddFreePreview: ['Add free preview', 'Lägg till gratis förhandsvisning'],
  scriptMediaVault: ['Media Vault', 'Mediavalv'],
  scriptAddMedias: ['Add medias', 'Lägg till media'],
  scriptMyAlbums: ['My Albums', 'Mina album'],
  scriptSave: ['Save', 'Spara'],
  scriptDelete: ['Delete', 'Radera'],
  scriptEdit: ['Edit', 'Redigera'],
  scriptFree: ['Free', 'Gratis'],
  scriptSent: ['sent', 'skickade'],
  scriptSales: ['sales', 'försäljningar'],
  scriptRevenue: ['revenue', 'intäkter'],
  scriptSearchChat: ['Search by script name or description', 'Sök på scriptnamn eller beskrivning'],
  scriptMoreScripts: ['More scripts', 'Fler scripts'],
  scriptMessagePreview: ['Message preview', 'Meddelandeförhandsvisning'],
  scriptSend: ['Send', 'Skicka'],
  scriptTotalRecords: ['Total', 'Totalt'],
  scriptRecords: ['records', 'poster'],
  scriptSelectOrCreateTag: ['Select or create a tag', 'Välj eller skapa en tagg'],
  scriptAddTag: ['Add tag', 'Lägg till tagg'],
  scriptEnterName: ['Enter name', 'Ange namn'],
  scriptTypeMessage: [
    'Write a fixed message, or leave blank for Ondi PPV copy...',
    'Skriv en fast text eller lämna tomt för Ondis PPV-text...',
  ],
  scriptDeleteConfirm: ['Delete this script?', 'Radera detta script?'],
  scriptImportSoon: ['Import is not available yet.', 'Import är inte tillgänglig ännu.'],
  scriptInserted: [
    'Message ready in Fansly chat. Press Send there.',
    'Meddelandet är redo i Fansly-chatten. Tryck Skicka där.',
  ],
  scriptTextSent: ['Message sent to Fansly chat.', 'Meddelandet är skickat till Fansly-chatten.'],
  scriptPpvSent: [
    'PPV ready in Fansly chat. Press Send there.',
    'PPV är redo i Fansly-chatten. Tryck Skicka där.',
  ],
  scriptPpvApiSent: [
    'Script sent to Fansly chat with media.',
    'Script skickat till Fansly-chatten med media.',
  ],
  scriptPpvPartial: [
    'Text is in chat. Attach media and set price manually in Fansly.',
    'Texten ligger i chatten. Bifoga media och sätt pris manuellt i Fansly.',
  ],
  scriptPpvStaging: [
    'Text added. Attaching media and price in Fansly...',
    'Text tillagd. Bifogar media och pris i Fansly...',
  ],
  scriptPpvFailed: [
    'Fansly did not confirm the media bundle, so nothing was marked as sent.',
    'Fansly bekräftade inte mediepaketet, så inget har markerats som skickat.',
  ],
  scriptCopiedFallback: [
    'Copied to clipboard. Paste into the Fansly chat and press Send.',
    'Kopierat till urklipp. Klistra in i Fansly-chatten och tryck Skicka.',
  ],
  scriptVaultPickerFailed: [
    'Could not open the Fansly Vault picker. Select the recipient chat and try the script again.',
    'Kunde inte öppna Fanslys mediavalv. Välj mottagarens chatt och försök skicka scriptet igen.',
  ],
  scriptMissingVaultMedia: [
    'This script has media that is no longer linked to your Fansly Vault. Edit the script, choose the media again from Vault, then try sending it.',
    'Det här scriptet har media som inte längre är kopplad till ditt Fansly-mediavalv. Redigera scriptet, välj median igen från valvet och försök sedan skicka det.',
  ],
  scriptSending: ['Sending to Fansly chat...', 'Skickar till Fansly-chatten...'],
  scriptSendFailed: [
    'Could not fill the Fansly chat. Try again.',
    'Kunde inte fylla i Fansly-chatten. Försök igen.',
  ],
  scriptNoComposer: [
    'Could not find the Fansly message box. Click inside the chat first, then try again.',
    'Kunde inte hitta meddelanderutan i Fansly. Klicka i chatten först och försök igen.',
  ],
  scriptMediaVideo: ['Video', 'Video'],
  scriptMediaImage: ['Image', 'Bild'],
  scriptVaultEmpty: [
    'No media found in this album. Open Fansly for this creator, log in, then click Sync vault.',
    'Ingen media i detta album. Öppna Fansly för modellen, logga in och klicka Synka vault.',
  ],
  scriptVaultLoadFailed: [
    'The cached media library could not be loaded. Try again or contact support.',
    'Det cachade mediebiblioteket kunde inte laddas. Försök igen eller kontakta support.',
  ],
  scriptVaultSyncFailed: [
    'Fansly media could not be synced. Check the creator session and try again.',
    'Fansly-media kunde inte synkas. Kontrollera modellens session och försök igen.',
  ],
  scriptVaultSyncUsingCache: [
    'Live refresh failed, but {count} saved media are ready to use. Select media below to continue.',
    'Live-uppdateringen misslyckades, men {count} sparade medier är redo att användas. Markera media nedan för att fortsätta.',
  ],
  scriptVaultIncomplete: [
    'Fansly did not give the whole vault. {count} media are ready to use; sync again for the rest.',
    'Fansly gav inte hela valvet. {count} medier är redo att användas; synka igen för resten.',
  ],
  scriptVaultSelectedCount: ['{count} selected', '{count} markerade'],
  scriptVaultSelectToContinue: [
    'Select at least one media item to continue.',
    'Markera minst ett media för att fortsätta.',
  ],
  scriptVaultNoCache: [
    'No cached media yet. Click Sync vault when the creator is signed in to Fansly.',
    'Ingen cachad media ännu. Klicka Synka vault när modellen är inloggad på Fansly.',
  ],
  scriptVaultLoginRequired: [
    'Fansly session not ready. Open the creator in Fansly and log in, then sync again.',
    'Fansly-sessionen är inte redo. Öppna modellen i Fansly, logga in och synka igen.',
  ],
  scriptVaultSelectHint: [
    'Pick an album and select media from your synced Fansly vault.',
    'Välj ett album och markera media från din synkade Fansly vault.',
  ],
  scriptVaultLoading: ['Syncing vault from Fansly...', 'Synkar vault från Fansly...'],
  scriptVaultSync: ['Sync vault', 'Synka vault'],
  scriptVaultLoadMore: ['Load more media', 'Ladda fler media'],
});
