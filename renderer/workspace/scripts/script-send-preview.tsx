/*
 * Shows a script's message, price and media once more and lets the user alter them for this one
 * fan. The fields begin with what is left of an unsent attempt, or else with the script itself.
 * Submitting checks text and price, settles the media roles for the final price and hands
 * everything to send. The changes live in this dialog's state and the script is passed on as it
 * was.
 */
import { Button, Textarea } from '@mantine/core';
import { useState } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import type { ScriptSendPreviewProps } from './chat-scripts.ts';
import { fillFanName } from './fan-name.ts';
import { MediaRow } from './media-row.tsx';
import { focusPriceField, ScriptPriceField } from './price-field.tsx';
import { listScriptMediaItems, normalizeScriptMediaRoles } from './script-media.ts';
import styles from './script-editor.module.css';

/** The last look at a script before it goes to the fan of the open chat. */
export default function ScriptSendPreview({ chat, script, unsent, send, ...props }: ScriptSendPreviewProps) {
  const { t, say } = useTexts();
  // Until something is typed it follows the fan's name, which the page may learn a moment later than the chat.
  const [typed, setBody] = useState<string | null>(unsent?.body ?? null);
  // Only null falls back to the script. A message the user has emptied is '' and stays empty.
  const body = typed ?? fillFanName(script.body, chat.fan);
  // An unsent price of 0 is kept, as ?? passes over null and undefined only.
  const [priceCents, setPriceCents] = useState<number | null>(
    unsent?.priceCents ?? (script.price_cents || 0),
  );
  const [media, setMedia] = useState(() => unsent?.media ?? listScriptMediaItems(script));
  const [sending, setSending] = useState(false);

  // Does nothing while a message is on its way, when the text is blank or when the price can't be
  // read, so callers need not check first.
  async function submit() {
    if (sending || !body.trim() || priceCents === null) return;
    setSending(true);
    try {
      // Roles are settled here and not in the state, because the price may change until the end.
      // Two previews at 500 cents go out as paid; the state still calls them previews, should the
      // price go back to 0.
      await send({ script, body, priceCents, media: normalizeScriptMediaRoles(media, priceCents) });
    } finally {
      // Runs after a failure too, so that the user can try again.
      setSending(false);
    }
  }

  // An empty name gives way to the handle. With neither, the line naming the fan is left out.
  const fan = chat.fan.name || chat.fan.handle;
  return (
    <DesktopModal
      title={t('scriptMessagePreview')}
      width="half"
      draft={[typed, priceCents, media]}
      busy={sending}
      onClose={() => props.onClose()}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          if (priceCents === null) focusPriceField(event.currentTarget);
          // May follow the focus call above, since submit returns by itself on a null price.
          void submit();
        }}
      >
        {fan && (
          <p className={styles.fan}>
            {say('To', 'Till')} <strong>{fan}</strong>
          </p>
        )}
        <Textarea
          data-autofocus
          label={t('scriptMessage')}
          rows={5}
          value={body}
          onChange={({ currentTarget }) => setBody(currentTarget.value)}
        />
        <fieldset className={styles.media}>
          <legend>{t('scriptMediaOptional')}</legend>
          <ScriptPriceField cents={priceCents} onChangeCents={setPriceCents} />
          <MediaRow media={media} onChange={setMedia} creatorId={chat.creatorId} />
        </fieldset>
        <ModalActions>
          <Button variant="default" disabled={sending} onClick={() => props.onClose()}>
            {t('cancel')}
          </Button>
          <WorkButton type="submit" busy={sending} disabled={!body.trim()}>
            {t(sending ? 'scriptSending' : 'scriptSend')}
          </WorkButton>
        </ModalActions>
      </form>
    </DesktopModal>
  );
}
