/** One creator on the site: the sign-in, the vault, the income, and how the pages look for them. */
import {
  type Account,
  type AccountMedium,
  type Album,
  type Bundle,
  type Earning,
  type EarningKind,
  type Medium,
  type Notification,
  type Offer,
  type PermissionFlag,
  earning,
  refundType,
} from './records.ts';
import type { World } from './world.ts';

/** What varies in the site's pages. Code that finds its way must do so in all of them. */
export interface Look {
  language: 'en' | 'sv';
  /** What the message field is made of. */
  composer: 'textarea' | 'editable' | 'shadow';
  /** Whether controls are real buttons or plain elements that listen for clicks. */
  controls: 'button' | 'div';
  /** Where the button for media stands among the three beside the message field. */
  mediaButton: 'first' | 'last';
  /** Which clicks open the media menu. */
  mediaMenuHears: 'any' | 'users';
  /** Where a price is entered: in the upload dialog, beside the message field, or in a dialog of permissions. */
  priceIn: 'upload' | 'composer' | 'permissions';
  /** Which clicks "Require Purchase" heeds. Unless it heeds all, the field for the price shows while it is off too. */
  purchaseHears: 'any' | 'users' | 'nobody';
  /** Whether the picker's tiles carry the media's ids. */
  tileIds: boolean;
  /** When the message field is emptied: once Fansly took the message, or already at the press of Send. */
  emptied: 'accepted' | 'pressed';
  /** How long menus, pickers and dialogs take to appear. */
  delayMs: number;
  /** Whether they stay when another page is opened below them. */
  overlaysStay: boolean;
  /** How long the chat before stays, with its composer, once the address names the next. */
  chatDelayMs: number;
  /** What the button beside the message field says. */
  sendLabel: 'Send' | 'Skicka' | 'Senden';
  /** Whether a preview becomes a part of the paid medium, or an attachment of its own beside it. */
  previewIn: 'medium' | 'message';
  /** Whether the chat's messages lie in the page or float over it. */
  messagesFloat: boolean;
  /** Where attached media show: in the composer's own box, or in one between the chat and the composer. */
  attachedIn: 'composer' | 'chat';
  /** Whether attached media have a button that takes them out again. */
  removable: boolean;
  /** Who asks the API: the page, with a service worker in between or not, or that worker alone. */
  asks: 'page' | 'page through worker' | 'worker';
  /** Whether the token says whose it is. */
  tokenTells: boolean;
  /** Lines that stand above the creator's own figures on the earnings page, such as news of other people. */
  earningsNews: string[];
}

export const plainLook: Look = {
  language: 'en',
  composer: 'textarea',
  controls: 'button',
  mediaButton: 'first',
  mediaMenuHears: 'any',
  priceIn: 'upload',
  purchaseHears: 'any',
  tileIds: true,
  emptied: 'accepted',
  delayMs: 30,
  overlaysStay: false,
  chatDelayMs: 0,
  sendLabel: 'Send',
  previewIn: 'medium',
  messagesFloat: false,
  attachedIn: 'composer',
  removable: true,
  asks: 'page',
  tokenTells: true,
  earningsNews: [],
};

const albumTypes = { all: 38000, posts: 1000, messages: 5000 };

export class Creator {
  readonly look: Look;
  readonly password = 'a long password';
  /** What the pages sign their API requests with. */
  readonly token: string;
  readonly deviceId: string;
  session = {
    /** Whether the site still accepts the sign-in. */
    alive: true,
    /** Whether a visit to `/home` brings an ended one back. */
    revivedByHome: false,
  };
  balanceCents = 10_000;
  rank = 12;
  onlineFans: Account[] = [];
  readonly albums: Album[];
  /** The vault's media and those made for messages, the oldest first. */
  readonly media: AccountMedium[] = [];
  readonly bundles: Bundle[] = [];
  readonly earnings: Earning[] = [];
  /** Whatever is asked for, one answer of the ledger holds no more. */
  earningsPerAnswer = 1_000;
  /** The newest first. */
  readonly notifications: Notification[] = [];

  constructor(
    private readonly world: World,
    readonly account: Account,
    look: Partial<Look> = {},
  ) {
    this.look = { ...plainLook, ...look };
    const part = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');
    this.token = `${part({ alg: 'HS256', typ: 'JWT' })}.${part(this.look.tokenTells ? { sub: account.id } : { session: world.nextId() })}.c2lnbmF0dXJl`;
    this.deviceId = world.nextId();
    this.albums = Object.entries(albumTypes).map(([title, type]) => ({
      id: world.nextId(),
      title: title[0]!.toUpperCase() + title.slice(1),
      type,
      accountMediaIds: [],
    }));
  }

  get id(): string {
    return this.account.id;
  }

  get username(): string {
    return this.account.username;
  }

  /** The site forgets the sign-in; with `revivedByHome`, a visit to `/home` brings it back. */
  endSession({ revivedByHome = false } = {}): void {
    this.session = { alive: false, revivedByHome };
    this.world.changed();
  }

  /** Puts a file into the vault. */
  addMedium({ filename = '', mimetype = 'image/jpeg', album = 'All' } = {}): AccountMedium {
    const id = this.world.nextId();
    const name = filename || `IMG_${this.media.length + 1}.jpg`;
    const file: Medium = {
      id,
      mimetype,
      type: mimetype.startsWith('video/') ? 2 : 1,
      filename: name,
      variants: [
        {
          type: 1,
          mimetype: 'image/png',
          locations: [{ location: `https://cdn3.fansly.com/media/${id}/preview.png` }],
        },
      ],
    };
    const medium = this.offer(file, { customFilename: name });
    const albums = this.albums.filter(({ title }) => title === 'All' || title === album);
    for (const { accountMediaIds } of albums) accountMediaIds.push(medium.id);
    this.world.changed();
    return medium;
  }

  /** Takes a file out of the vault. What was sold of it stays. */
  deleteMedium({ id }: Pick<AccountMedium, 'id'>): void {
    this.media.splice(
      this.media.findIndex((medium) => medium.id === id),
      1,
    );
    for (const album of this.albums)
      album.accountMediaIds = album.accountMediaIds.filter((listed) => listed !== id);
    this.world.changed();
  }

  /** Offers a file once more, as for a priced message. */
  offer(media: Medium, fields: Partial<AccountMedium> = {}): AccountMedium {
    const medium: AccountMedium = {
      ...this.#offer(),
      mediaId: media.id,
      previewId: null,
      customFilename: '',
      media,
      preview: null,
      ...fields,
    };
    this.media.push(medium);
    return medium;
  }

  bundle(fields: Pick<Bundle, 'accountMediaIds'> & Partial<Bundle>): Bundle {
    const bundle: Bundle = {
      ...this.#offer(),
      ...fields,
    };
    this.bundles.push(bundle);
    return bundle;
  }

  /** Free, and bought by nobody. */
  #offer(): Offer {
    return {
      id: this.world.nextId(),
      accountId: this.id,
      createdAt: this.world.now(),
      price: 0,
      permissionFlags: 0,
      permissions: { permissionFlags: [] },
      whitelist: [],
      purchased: false,
    };
  }

  file(mediaId: string): Medium | undefined {
    return this.media.find((medium) => medium.mediaId === mediaId)?.media;
  }

  /** An entry of the ledger, now or `at` another time (milliseconds). */
  earn(kind: EarningKind, fan: Account, cents: number, at = this.world.now()): Earning {
    const entry = earning(at, kind, fan.id, cents);
    this.earnings.push(entry);
    this.world.changed();
    return entry;
  }

  /** Takes a sale back, now or `at` another time: a row of its own, which may count for more than the sale. */
  refund(sale: Earning, { at = this.world.now(), times = 1 } = {}): void {
    const [totalNet, totalGross] = [-sale.totalNet * times, -sale.totalGross * times];
    this.earnings.push({ ...sale, type: refundType, timestamp: at, totalNet, totalGross });
    this.world.changed();
  }
}

export const priced = (price: number): { permissionFlags: PermissionFlag[] } => ({
  permissionFlags: [{ type: 0, flags: 9, price, metadata: '{"1":"{}"}' }],
});
