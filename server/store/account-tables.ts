import { table } from './table.ts';

// Instants are UTC text and days YYYY-MM-DD. Money is whole cents, booleans are 0 or 1, lists and records are JSON.
// A row id is never used again after a delete.

export const agencies = table('agencies', {
  id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
  name: 'TEXT NOT NULL',
  slug: 'TEXT NOT NULL UNIQUE',
  /** Names the agency's Fansly session partitions. */
  session_namespace: 'TEXT',
  selected_platforms: `TEXT NOT NULL DEFAULT '["fansly"]'`,
  onboarding_step: `TEXT NOT NULL DEFAULT 'platforms'`,
  onboarding_completed: 'INTEGER NOT NULL DEFAULT 0',
  onboarding_completed_at: 'TEXT',
  created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
});

export const users = table('users', {
  id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
  /** Always trimmed and in lower case. */
  email: 'TEXT NOT NULL UNIQUE',
  password_hash: 'TEXT NOT NULL',
  display_name: 'TEXT NOT NULL',
  created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  updated_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  preferred_language: `TEXT NOT NULL DEFAULT 'en'`,
  terms_version: 'TEXT',
  terms_accepted_at: 'TEXT',
  mfa_enabled: 'INTEGER NOT NULL DEFAULT 0',
  /** 1: the cloud account service knows the account, 0: it was made here and the cloud never heard of it. */
  in_cloud: 'INTEGER',
});

export const agencyMemberships = table(
  'agency_memberships',
  {
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    user_id: 'INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE',
    /** `owner` or `manager`. */
    role: `TEXT NOT NULL DEFAULT 'owner'`,
    /** `active` or `removed`; the row stays, so that a member can come back. */
    status: `TEXT NOT NULL DEFAULT 'active'`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    /** The last sign-in to this agency. */
    last_used_at: 'TEXT',
  },
  { constraints: ['PRIMARY KEY(agency_id, user_id)'], indexes: { idx_agency_memberships_user: '(user_id)' } },
);

export const userSessions = table(
  'user_sessions',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    user_id: 'INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    /** Tokens are stored only as their SHA-256. */
    token_hash: 'TEXT NOT NULL UNIQUE',
    expires_at: 'TEXT NOT NULL',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    last_seen_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    /** 1: the cloud account service gave out the session, 0: this service did. */
    from_cloud: 'INTEGER NOT NULL DEFAULT 0',
    /** `last_seen_at` as builds leave it that note what is changed. After an older one has run, the two differ. */
    noted_at: 'TEXT',
  },
  { indexes: { idx_user_sessions_user: '(user_id, agency_id)' } },
);

/** Marks that a user has seen the once-a-day report of a day. */
export const userDailyReports = table(
  'user_daily_reports',
  {
    user_id: 'INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    report_day: 'TEXT NOT NULL',
    shown_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  { constraints: ['PRIMARY KEY(user_id, agency_id, report_day)'] },
);

export const passwordResetTokens = table(
  'password_reset_tokens',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    user_id: 'INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE',
    token_hash: 'TEXT NOT NULL UNIQUE',
    expires_at: 'TEXT NOT NULL',
    used_at: 'TEXT',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  { indexes: { idx_password_reset_tokens_user: '(user_id)' } },
);

export const auditLogs = table(
  'audit_logs',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER REFERENCES agencies(id) ON DELETE SET NULL',
    user_id: 'INTEGER REFERENCES users(id) ON DELETE SET NULL',
    /** Dotted and lower case, such as `employee.invited`. */
    action: 'TEXT NOT NULL',
    metadata: `TEXT NOT NULL DEFAULT '{}'`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  { indexes: { idx_audit_logs_agency: '(agency_id, id)', idx_audit_logs_user: '(user_id)' } },
);

export const employeeInvitations = table(
  'employee_invitations',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    email: 'TEXT NOT NULL',
    display_name: 'TEXT',
    role: `TEXT NOT NULL DEFAULT 'manager'`,
    /** Creators to assign when the invitation is accepted. */
    creator_ids: `TEXT NOT NULL DEFAULT '[]'`,
    token_hash: 'TEXT NOT NULL UNIQUE',
    /** `pending`, `accepted` or `cancelled`; an expired one stays pending. */
    status: `TEXT NOT NULL DEFAULT 'pending'`,
    expires_at: 'TEXT NOT NULL',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    accepted_at: 'TEXT',
    email_delivery_status: `TEXT NOT NULL DEFAULT 'pending'`,
    email_delivery_error: 'TEXT',
  },
  { indexes: { idx_employee_invitations_agency: '(agency_id, id)' } },
);

export const emailOutbox = table(
  'email_outbox',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER REFERENCES agencies(id) ON DELETE SET NULL',
    type: 'TEXT NOT NULL',
    recipient: 'TEXT NOT NULL',
    subject: 'TEXT NOT NULL',
    /** Never the mail's text, which holds links that sign people in: always `[redacted:<type>]`. */
    body: 'TEXT NOT NULL',
    /** `queued`, `sent`, `outbox_only` or `failed`. */
    status: `TEXT NOT NULL DEFAULT 'queued'`,
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
    sent_at: 'TEXT',
    delivery_error: 'TEXT',
  },
  { indexes: { idx_email_outbox_agency: '(agency_id, id)' } },
);

/** The creators that a manager may see and work on. Owners need no rows. */
export const creatorEmployeeAssignments = table(
  'creator_employee_assignments',
  {
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    user_id: 'INTEGER NOT NULL REFERENCES users(id) ON DELETE CASCADE',
    created_at: 'TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP',
  },
  {
    constraints: ['PRIMARY KEY(creator_id, user_id)'],
    indexes: { idx_creator_employee_assignments_user: '(user_id, creator_id)' },
  },
);

/**
 * Who may work with which creator, as all machines of an agency know it: it travels with the workspace, so people are
 * named by e-mail address. What counts on this machine are the memberships, assignments and invitations beside it.
 */
export const creatorAccess = table(
  'creator_access',
  {
    creator_id: 'INTEGER NOT NULL REFERENCES creators(id) ON DELETE CASCADE',
    /** In lower case. */
    email: 'TEXT NOT NULL',
    display_name: 'TEXT',
    /** `invited`, `assigned`, `unassigned` (still a member) or `removed`. An ended one stays, so that it ends everywhere. */
    status: 'TEXT NOT NULL',
    /** Until when an invitation can be taken up. */
    expires_at: 'TEXT',
    /** Counts the changes. The later one holds, whatever the clocks of the machines say. */
    version: 'INTEGER NOT NULL DEFAULT 1',
  },
  { constraints: ['PRIMARY KEY(creator_id, email)'] },
);

/** The time zone whose days the workspace counts, on all machines alike. It travels with the workspace. */
export const workspaceCalendar = table('workspace_calendar', {
  agency_id: 'INTEGER NOT NULL PRIMARY KEY REFERENCES agencies(id) ON DELETE CASCADE',
  time_zone: 'TEXT NOT NULL',
  /** When a setting named the zone, in milliseconds: the last one holds. 0 for that of the first owner's computer. */
  named_at: 'INTEGER NOT NULL DEFAULT 0',
});

/** The latest save of each machine that the copy holds. A machine that ended before it got the answer finds it there. */
export const workspaceSaves = table(
  'workspace_saves',
  {
    agency_id: 'INTEGER NOT NULL REFERENCES agencies(id) ON DELETE CASCADE',
    /** One run of the service; later runs have later names. */
    saved_by: 'TEXT NOT NULL',
    number: 'INTEGER NOT NULL',
    /** The next common pause, the same in each row: by the cloud's clock, and after how much quiet it ends early. */
    pause_begins_at: 'INTEGER NOT NULL DEFAULT 0',
    pause_ends_by: 'INTEGER NOT NULL DEFAULT 0',
    pause_quiet_ms: 'INTEGER NOT NULL DEFAULT 0',
  },
  { constraints: ['PRIMARY KEY(agency_id, saved_by)'] },
);

/** The revision of its cloud copy that an agency's rows stand on. Beyond it they may hold changes of their own. */
export const cloudRevisions = table('cloud_revisions', {
  agency_id: 'INTEGER NOT NULL PRIMARY KEY REFERENCES agencies(id) ON DELETE CASCADE',
  revision: 'INTEGER NOT NULL',
  /** Whether the tables below know all of those changes. Rows that older builds have worked on begin without. */
  is_followed: 'INTEGER NOT NULL DEFAULT 0',
});

// What was changed here and isn't in the cloud yet. It has to outlast a restart, and goes when the cloud has it.

export const ownChanges = table(
  'own_changes',
  {
    agency_id: 'INTEGER NOT NULL',
    table_name: 'TEXT NOT NULL',
    row_id: 'INTEGER NOT NULL',
    /** The row as it was, as JSON; nothing for a new one. */
    before: 'TEXT',
    /** The number of the save that has taken it along; 0 for none. */
    is_sent: 'INTEGER NOT NULL DEFAULT 0',
    /** Nothing in it is worth an upload. */
    is_incidental: 'INTEGER NOT NULL DEFAULT 0',
  },
  { constraints: ['PRIMARY KEY(table_name, row_id, is_sent)'] },
);

export const ownBookings = table(
  'own_bookings',
  {
    id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
    agency_id: 'INTEGER NOT NULL',
    creator_id: 'INTEGER NOT NULL',
    name: 'TEXT NOT NULL',
    input: 'TEXT NOT NULL',
    event_id: 'INTEGER',
    is_sent: 'INTEGER NOT NULL DEFAULT 0',
  },
  { indexes: { idx_own_bookings_event: '(creator_id, name, event_id)' } },
);

/** Rows with higher ids than these were added here. */
export const ownFirstIds = table(
  'own_first_ids',
  {
    agency_id: 'INTEGER NOT NULL',
    table_name: 'TEXT NOT NULL',
    own: 'INTEGER NOT NULL DEFAULT 0',
    /** Where they begin once the save under way is taken. */
    saved: 'INTEGER NOT NULL DEFAULT 0',
  },
  { constraints: ['PRIMARY KEY(agency_id, table_name)'] },
);

/** Changes that still have to be made again on top of the copy that has just taken the workspace's place. */
export const ownChangesLeft = table('own_changes_left', {
  id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
  agency_id: 'INTEGER NOT NULL',
  change: 'TEXT NOT NULL',
});

export const accountTables = [
  agencies,
  users,
  agencyMemberships,
  userSessions,
  userDailyReports,
  passwordResetTokens,
  auditLogs,
  employeeInvitations,
  emailOutbox,
  creatorEmployeeAssignments,
  creatorAccess,
  workspaceCalendar,
  workspaceSaves,
  cloudRevisions,
  ownChanges,
  ownBookings,
  ownFirstIds,
  ownChangesLeft,
];
