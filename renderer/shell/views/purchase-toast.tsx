/*
 * Shows the purchase held in the notices store as a button that leads to its creator in Fansly.
 * How long it stays is up to the store; here only a click hides it.
 */
import { useStore } from 'zustand';
import { formatCents } from '../format.ts';
import { useTexts } from '../texts/texts.tsx';
import { useAppWindow } from '../window-context.tsx';
import styles from './purchase-toast.module.css';

export function PurchaseToast() {
  const { say } = useTexts();
  const { navigation, notices } = useAppWindow();
  const purchase = useStore(notices.state, (state) => state.purchase);
  // The status element is there without a purchase too, because screen readers announce what
  // changes inside a live region that already exists.
  return (
    <div role="status">
      {purchase && (
        <button
          type="button"
          className={styles.toast}
          aria-label={say('Open Fansly purchase', 'Öppna Fansly-köpet')}
          onClick={() => {
            // `purchase` is the one this render drew, so the click opens the creator the user saw.
            navigation.openFansly(purchase.creatorId);
            notices.hidePurchase();
          }}
        >
          <small>
            {purchase.kind === 'tip'
              ? say('TIP RECEIVED', 'DRICKS MOTTAGEN')
              : say('NEW PURCHASE', 'NYTT KÖP')}
          </small>
          <strong>{formatCents(purchase.amountCents, purchase.currency)}</strong>
          <span>{purchase.rawText || `${purchase.buyer} ${say('has paid', 'har betalat')}`}</span>
        </button>
      )}
    </div>
  );
}
