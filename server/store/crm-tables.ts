import { table } from './table.ts';

// The agency's records: creators with their fans, messages, media, scripts and income. Writers of events, messages,
// media sales and revenue events insert with "ignore", so each source hash is recorded once.

export const creators = table(
  'creators',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    platform: `TEXT NOT NULL DEFAULT 'fansly'`,
    /** `handle:<handle>`, an id that the caller gave, or the placeholder's id. */
    platform_creator_id: 'TEXT NOT NULL',
    handle: 'TEXT',
    /** The id of her account at Fansly; nothing until she has been seen signed in there. */
    account_id: 'TEXT',
    display_name: 'TEXT',
    /** An image data URL that was uploaded here, or nothing. */
    avatar_url: 'TEXT',
    profile_url: 'TEXT',
    gender: `TEXT NOT NULL DEFAULT 'female'`,
    is_visible: 'INTEGER NOT NULL DEFAULT 1',
    /** `active`, `inactive` (paused), `removed` (archived) or `needs-context` (the placeholder). */
    status: `TEXT NOT NULL DEFAULT 'active'`,
    connection_status: `TEXT NOT NULL DEFAULT 'manual'`,
    connection_source: 'TEXT',
    last_sync_at: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    followers_count: 'INTEGER NOT NULL DEFAULT 0',
    /** The agency that uploaded the avatar; it is shown only there. */
    crm_avatar_agency_id: 'INTEGER',
    lifetime_revenue_cents: 'INTEGER NOT NULL DEFAULT 0',
    /** The same before Fansly's fee; nothing until Fansly has told it. */
    lifetime_gross_cents: 'INTEGER',
    lifetime_synced_at: 'TEXT',
  },
  { constraints: ['UNIQUE(agency_id, platform, platform_creator_id)'] },
);

export const tags = table(
  'tags',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    name: 'TEXT NOT NULL',
    color: `TEXT NOT NULL DEFAULT '#8b5cf6'`,
  },
  { constraints: ['UNIQUE(agency_id, name)'] },
);

export const scripts = table(
  'scripts',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    title: 'TEXT NOT NULL',
    category: 'TEXT NOT NULL',
    body: 'TEXT NOT NULL',
    price_cents: 'INTEGER NOT NULL DEFAULT 0',
    use_count: 'INTEGER NOT NULL DEFAULT 0',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    media_json: `TEXT NOT NULL DEFAULT '[]'`,
    /** Without one, every creator of the agency shares the script. */
    creator_id: 'INTEGER REFERENCES creators(id)',
    internal_notes: `TEXT NOT NULL DEFAULT ''`,
    tags: `TEXT NOT NULL DEFAULT '[]'`,
    vault_item_id: 'INTEGER REFERENCES vault_items(id)',
    preview_vault_item_id: 'INTEGER REFERENCES vault_items(id)',
    sale_count: 'INTEGER NOT NULL DEFAULT 0',
    revenue_cents: 'INTEGER NOT NULL DEFAULT 0',
  },
  {
    indexes: {
      idx_scripts_agency_created: '(agency_id, created_at DESC, id DESC)',
      idx_scripts_creator: '(creator_id)',
      idx_scripts_vault_item: '(vault_item_id)',
      idx_scripts_preview_vault_item: '(preview_vault_item_id)',
    },
    addedAs: { agency_id: 'INTEGER REFERENCES agencies(id) ON DELETE CASCADE' },
  },
);

/** Follower counts, one a day. */
export const creatorMetrics = table(
  'creator_metrics',
  {
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    day: 'TEXT NOT NULL',
    followers_count: 'INTEGER NOT NULL DEFAULT 0',
    captured_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['PRIMARY KEY(creator_id, day)'],
    indexes: { idx_creator_metrics_creator_day: '(creator_id, day)' },
  },
);

/** A fan's handle in the form in which handles are compared. Queries must use this very text to use its index. */
export const FAN_HANDLE_KEY = `LOWER(TRIM(handle, '@'))`;
/** The same for the display name, whose blanks count as one wherever there are several. */
export const FAN_NAME_KEY = `LOWER(TRIM(REPLACE(REPLACE(REPLACE(display_name, '  ', ' '), '  ', ' '), '  ', ' ')))`;

/** A customer of one creator. The same person is a separate fan for each creator. */
export const fans = table(
  'fans',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    platform: `TEXT NOT NULL DEFAULT 'fansly'`,
    platform_fan_id: 'TEXT NOT NULL',
    handle: 'TEXT',
    display_name: 'TEXT',
    avatar_url: 'TEXT',
    profile_url: 'TEXT',
    bio: 'TEXT',
    status: `TEXT NOT NULL DEFAULT 'active'`,
    total_spend_cents: 'INTEGER NOT NULL DEFAULT 0',
    /** When Fansly's ledger has told all of it; later sales come on top. */
    spend_told_at: 'TEXT',
    last_seen_at: 'TEXT',
    last_message_at: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    /** The Fansly chat with the fan. */
    platform_group_id: 'TEXT',
  },
  {
    constraints: ['UNIQUE(creator_id, platform, platform_fan_id)'],
    indexes: {
      idx_fans_creator_platform_handle: '(creator_id, platform, handle)',
      idx_fans_creator_handle_key: `(creator_id, ${FAN_HANDLE_KEY})`,
      idx_fans_creator_name_key: `(creator_id, ${FAN_NAME_KEY})`,
      idx_fans_creator_spend: '(creator_id, total_spend_cents DESC, updated_at DESC)',
      idx_fans_spend: '(total_spend_cents DESC, updated_at DESC, id)',
      idx_fans_creator_created: '(creator_id, created_at)',
    },
  },
);

/** Every handle ever seen for a fan. */
export const fanAliases = table(
  'fan_aliases',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    fan_id: 'INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE',
    handle: 'TEXT NOT NULL',
    seen_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['UNIQUE(fan_id, handle)'],
    indexes: {
      idx_fan_aliases_handle: '(handle, fan_id)',
      idx_fan_aliases_handle_key: `(${FAN_HANDLE_KEY}, fan_id)`,
    },
  },
);

export const fanTags = table(
  'fan_tags',
  {
    fan_id: 'INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE',
    tag_id: 'INTEGER NOT NULL REFERENCES tags(id) ON DELETE CASCADE',
  },
  { constraints: ['PRIMARY KEY(fan_id, tag_id)'], indexes: { idx_fan_tags_tag: '(tag_id)' } },
);

export const notes = table(
  'notes',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    fan_id: 'INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE',
    author_user_id: 'INTEGER',
    /** Each machine gives its accounts ids of its own. */
    author_email: 'TEXT',
    body: 'TEXT NOT NULL',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    /** A deleted note stays, and every reader skips it. */
    deleted_at: 'TEXT',
  },
  {
    indexes: {
      idx_notes_fan_created: '(fan_id, created_at DESC)',
      // Holds no row as a rule; the start-up step that fills the column reads it in place of the table.
      idx_notes_without_update: '(id) WHERE updated_at IS NULL',
    },
    addedAs: { updated_at: 'TEXT' },
  },
);

/** Media of a creator's Fansly vault, one row for each album that lists it, and manually added items. */
export const vaultItems = table(
  'vault_items',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    title: 'TEXT NOT NULL',
    category: 'TEXT NOT NULL',
    /** Despite its name, the address of the medium's preview. */
    local_path: 'TEXT',
    fansly_media_id: 'TEXT',
    price_cents: 'INTEGER NOT NULL DEFAULT 0',
    tags: `TEXT NOT NULL DEFAULT ''`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    album_id: `TEXT NOT NULL DEFAULT ''`,
    account_media_id: `TEXT NOT NULL DEFAULT ''`,
    media_id: `TEXT NOT NULL DEFAULT ''`,
    custom_filename: `TEXT NOT NULL DEFAULT ''`,
    mimetype: `TEXT NOT NULL DEFAULT ''`,
    media_type: 'INTEGER',
    duration_seconds: 'INTEGER',
  },
  {
    indexes: {
      idx_vault_items_creator_media: '(creator_id, fansly_media_id, album_id)',
      idx_vault_items_creator_account_media: '(creator_id, account_media_id)',
      idx_vault_items_creator_content: '(creator_id, media_id)',
      idx_vault_items_creator_newest:
        '(creator_id, CAST(fansly_media_id AS INTEGER) DESC, created_at DESC, id DESC)',
    },
  },
);

/** Purchases, unlocks and tips, as they were reported. */
export const events = table(
  'events',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    fan_id: 'INTEGER REFERENCES fans(id) ON DELETE SET NULL',
    platform: `TEXT NOT NULL DEFAULT 'fansly'`,
    type: 'TEXT NOT NULL',
    amount_cents: 'INTEGER NOT NULL DEFAULT 0',
    currency: `TEXT NOT NULL DEFAULT 'USD'`,
    /** The vault item that was bought. */
    media_id: 'INTEGER REFERENCES vault_items(id) ON DELETE SET NULL',
    source_hash: 'TEXT',
    raw_text: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['UNIQUE(creator_id, platform, source_hash)'],
    indexes: {
      idx_events_fan_creator_created: '(fan_id, creator_id, created_at DESC)',
      idx_events_creator_created: '(creator_id, created_at DESC, amount_cents)',
      idx_events_media: '(media_id) WHERE media_id IS NOT NULL',
    },
  },
);

export const mediaSales = table(
  'media_sales',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    fan_id: 'INTEGER NOT NULL REFERENCES fans(id) ON DELETE CASCADE',
    vault_item_id: 'INTEGER REFERENCES vault_items(id) ON DELETE SET NULL',
    fansly_media_id: 'TEXT NOT NULL',
    amount_cents: 'INTEGER NOT NULL DEFAULT 0',
    currency: `TEXT NOT NULL DEFAULT 'USD'`,
    source_hash: 'TEXT',
    raw_text: 'TEXT',
    sold_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['UNIQUE(creator_id, fan_id, fansly_media_id, source_hash)'],
    indexes: {
      idx_media_sales_fan_creator_sold: '(fan_id, creator_id, sold_at DESC)',
      idx_media_sales_creator_sold: '(creator_id, sold_at)',
      idx_media_sales_vault_item: '(vault_item_id) WHERE vault_item_id IS NOT NULL',
    },
  },
);

/**
 * A message that a creator's voice can be learned from: the agent's own texts would only teach it itself. Queries must
 * use this very text to find the messages by index.
 */
export const OWN_VOICE = `direction = 'outbound' AND length(trim(body)) BETWEEN 2 AND 500
  AND lower(substr(COALESCE(source_hash, ''), 1, 4)) <> 'ondi'`;

export const messages = table(
  'messages',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    fan_id: 'INTEGER REFERENCES fans(id) ON DELETE CASCADE',
    /** `inbound` from the fan, `outbound` to the fan. */
    direction: 'TEXT NOT NULL',
    body: 'TEXT NOT NULL',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    source_hash: 'TEXT',
  },
  {
    constraints: ['UNIQUE(creator_id, fan_id, source_hash)'],
    indexes: {
      idx_messages_fan_created: '(fan_id, created_at DESC, id DESC)',
      idx_messages_creator_created: '(creator_id, created_at)',
      idx_messages_own_voice: `(creator_id, created_at) WHERE ${OWN_VOICE}`,
    },
  },
);

/** Income per creator, day and currency. */
export const dailyStats = table(
  'daily_stats',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    day: 'TEXT NOT NULL',
    currency: `TEXT NOT NULL DEFAULT 'USD'`,
    total_cents: 'INTEGER NOT NULL DEFAULT 0',
    subscription_cents: 'INTEGER NOT NULL DEFAULT 0',
    media_cents: 'INTEGER NOT NULL DEFAULT 0',
    tip_cents: 'INTEGER NOT NULL DEFAULT 0',
    live_cents: 'INTEGER NOT NULL DEFAULT 0',
    locked_text_cents: 'INTEGER NOT NULL DEFAULT 0',
    adjusted_cents: 'INTEGER NOT NULL DEFAULT 0',
    /** What Fansly's total has beyond the cents, in thousandths of a dollar. */
    remainder: 'INTEGER NOT NULL DEFAULT 0',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['UNIQUE(creator_id, day, currency)'],
    indexes: {
      idx_daily_stats_creator_day_currency: '(creator_id, day, currency)',
      // The few rows that may hold a whole month's total, for the clean-up at every start.
      idx_daily_stats_month_anchor: `(creator_id, day) WHERE substr(day, 9, 2) = '01' AND total_cents > 0
        AND subscription_cents = 0 AND media_cents = 0 AND tip_cents = 0
        AND live_cents = 0 AND locked_text_cents = 0 AND adjusted_cents = 0`,
    },
  },
);

/**
 * The time of which Fansly has told a creator's whole income. It goes wherever the creator's days go: without it a sale
 * that is read later would lift a day above Fansly's total.
 */
export const revenueCoverage = table('revenue_coverage', {
  creator_id: 'INTEGER NOT NULL PRIMARY KEY REFERENCES creators(id) ON DELETE CASCADE',
  /** The newest of the periods, for older builds. */
  from_day: 'TEXT NOT NULL',
  until: 'TEXT NOT NULL',
  /**
   * All of them, the oldest first, as JSON. Older builds leave it empty: they took a page of Fansly's list for the whole
   * of it, so what they claim counts for nothing.
   */
  periods: 'TEXT',
});

/**
 * The hash under which a verified purchase was first seen live, kept with the purchase's details. Queries must use
 * this very text to find their row by index.
 */
export const LIVE_SOURCE_HASH = `CASE WHEN json_valid(raw_payload) THEN raw_payload ->> '$.liveSourceHash' END`;

/** What older builds stored of a purchase may hold pictures. Queries must use this very text to find it by index. */
export const HAS_PICTURES = `instr(raw_payload, '"data:') > 0`;

/** The revenue ledger: one row for each item of income, unique by its hash across all creators. */
export const revenueEvents = table(
  'revenue_events',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    fan_id: 'INTEGER REFERENCES fans(id) ON DELETE SET NULL',
    platform: `TEXT NOT NULL DEFAULT 'fansly'`,
    /** `subscription`, `media`, `tip`, `live`, `locked_text` or `other`. */
    event_type: 'TEXT NOT NULL',
    amount_cents: 'INTEGER NOT NULL DEFAULT 0',
    currency: `TEXT NOT NULL DEFAULT 'USD'`,
    source_hash: 'TEXT NOT NULL UNIQUE',
    raw_payload: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    indexes: {
      idx_revenue_events_creator_day: '(creator_id, created_at)',
      idx_revenue_events_fan: '(fan_id, created_at DESC) WHERE fan_id IS NOT NULL',
      // Holds no row as a rule; the start-up step that removes the pictures reads it in place of the table.
      idx_revenue_events_pictures: `(id) WHERE ${HAS_PICTURES}`,
      idx_revenue_events_live_hash: `(creator_id, ${LIVE_SOURCE_HASH}) WHERE ${LIVE_SOURCE_HASH} IS NOT NULL`,
    },
    addedAs: { event_type: `TEXT NOT NULL DEFAULT 'event'` },
  },
);

/** How far the Revenue Lab has read a creator's message history. */
export const revenueLabScans = table('revenue_lab_scans', {
  creator_id: 'INTEGER NOT NULL PRIMARY KEY REFERENCES creators(id) ON DELETE CASCADE',
  next_group_offset: 'INTEGER NOT NULL DEFAULT 0',
  groups_scanned: 'INTEGER NOT NULL DEFAULT 0',
  history_complete: 'INTEGER NOT NULL DEFAULT 0',
  last_scanned_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
});

/** Priced messages prepared for or sent to a fan, to which purchases are attributed. */
export const ppvOffers = table(
  'ppv_offers',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    fan_id: 'INTEGER REFERENCES fans(id) ON DELETE SET NULL',
    script_id: 'INTEGER REFERENCES scripts(id) ON DELETE SET NULL',
    script_title: 'TEXT NOT NULL',
    script_body: `TEXT NOT NULL DEFAULT ''`,
    price_cents: 'INTEGER NOT NULL DEFAULT 0',
    currency: `TEXT NOT NULL DEFAULT 'USD'`,
    /** `prepared` (staged, not yet seen as sent), `sent` or `purchased`. */
    status: `TEXT NOT NULL DEFAULT 'prepared'`,
    delivery_source: `TEXT NOT NULL DEFAULT 'composer'`,
    attribution_confidence: 'TEXT',
    purchase_event_id: 'INTEGER REFERENCES events(id) ON DELETE SET NULL',
    purchase_amount_cents: 'INTEGER NOT NULL DEFAULT 0',
    sent_at: 'TEXT',
    purchased_at: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    /** Fansly's numbers of what the message carried, as JSON; none where nobody has told them. */
    attachment_ids: `TEXT NOT NULL DEFAULT '[]'`,
  },
  {
    indexes: {
      idx_ppv_offers_fan_creator_status: '(fan_id, creator_id, status, sent_at DESC)',
      idx_ppv_offers_agency_sent: '(agency_id, sent_at DESC)',
      idx_ppv_offers_creator_sent: '(creator_id, sent_at)',
      idx_ppv_offers_script: '(script_id)',
      idx_ppv_offers_purchase_event: '(purchase_event_id) WHERE purchase_event_id IS NOT NULL',
    },
  },
);

export const ppvOfferMedia = table(
  'ppv_offer_media',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    offer_id: 'INTEGER NOT NULL REFERENCES ppv_offers(id) ON DELETE CASCADE',
    vault_item_id: 'INTEGER REFERENCES vault_items(id) ON DELETE SET NULL',
    fansly_media_id: 'TEXT',
    media_title: `TEXT NOT NULL DEFAULT ''`,
    /** `paid` or `preview`. */
    role: `TEXT NOT NULL DEFAULT 'paid'`,
    position: 'INTEGER NOT NULL DEFAULT 0',
  },
  {
    indexes: {
      idx_ppv_offer_media_offer: '(offer_id, position)',
      idx_ppv_offer_media_vault_item: '(vault_item_id) WHERE vault_item_id IS NOT NULL',
    },
  },
);

export const revenueGoals = table(
  'revenue_goals',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    /** Without one, the goal is the whole agency's. */
    creator_id: 'INTEGER REFERENCES creators(id) ON DELETE CASCADE',
    target_cents: 'INTEGER NOT NULL CHECK(target_cents > 0)',
    currency: `TEXT NOT NULL DEFAULT 'USD'`,
    start_day: 'TEXT NOT NULL',
    target_day: 'TEXT NOT NULL',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['CHECK(target_day >= start_day)'],
    indexes: { idx_revenue_goals_scope: '(agency_id, creator_id, updated_at DESC)' },
  },
);

export const crmTables = [
  creators,
  tags,
  scripts,
  creatorMetrics,
  fans,
  fanAliases,
  fanTags,
  notes,
  vaultItems,
  events,
  mediaSales,
  messages,
  dailyStats,
  revenueCoverage,
  revenueEvents,
  revenueLabScans,
  ppvOffers,
  ppvOfferMedia,
  revenueGoals,
];
