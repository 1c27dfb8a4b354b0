// The service's tables. A change is a new entry at the end: entries that have run somewhere are never edited.
// Times are milliseconds since 1970. Tokens, codes, passwords and proofs are stored as hashes only.

export const MIGRATIONS: readonly string[] = [
  `
  CREATE TABLE user (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE,
    emailVerifiedAt INTEGER,
    passwordHash TEXT NOT NULL,
    displayName TEXT,
    department TEXT,
    signupOrigin TEXT NOT NULL CHECK (signupOrigin IN ('self', 'invite')),
    termsVersion TEXT,
    termsAcceptedAt INTEGER,
    createdAt INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE session (
    tokenHash TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES user ON DELETE CASCADE,
    createdAt INTEGER NOT NULL,
    lastUsedAt INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX sessionByUser ON session (userId);

  CREATE TABLE code (
    userId TEXT NOT NULL REFERENCES user ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK (kind IN ('verify', 'reset')),
    hash TEXT NOT NULL,
    expiresAt INTEGER NOT NULL,
    triesLeft INTEGER NOT NULL,
    PRIMARY KEY (userId, kind)
  ) STRICT;

  -- A personal organisation has the id of its user.
  CREATE TABLE org (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    personal INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE member (
    orgId TEXT NOT NULL REFERENCES org ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES user ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('owner', 'admin', 'member')),
    PRIMARY KEY (orgId, userId)
  ) STRICT;
  CREATE UNIQUE INDEX oneOwner ON member (orgId) WHERE role = 'owner';

  CREATE TABLE invite (
    id TEXT PRIMARY KEY,
    orgId TEXT NOT NULL REFERENCES org ON DELETE CASCADE,
    email TEXT NOT NULL,
    role TEXT NOT NULL CHECK (role IN ('admin', 'member')),
    invitedBy TEXT REFERENCES user ON DELETE SET NULL,
    createdAt INTEGER NOT NULL,
    expiresAt INTEGER NOT NULL,
    UNIQUE (email, orgId)
  ) STRICT;

  -- A removed library keeps its row, with releasedBy set, so that only that account can add it back.
  CREATE TABLE library (
    id TEXT PRIMARY KEY,
    orgId TEXT NOT NULL REFERENCES org,
    name TEXT NOT NULL,
    mode TEXT NOT NULL CHECK (mode IN ('open', 'managed')),
    proofHash TEXT,
    releasedBy TEXT REFERENCES user,
    storage TEXT
  ) STRICT;
  CREATE INDEX libraryByOrg ON library (orgId);

  CREATE TABLE libraryRole (
    libraryId TEXT NOT NULL REFERENCES library ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES user ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('reader', 'contributor', 'editor')),
    PRIMARY KEY (libraryId, userId)
  ) STRICT;

  CREATE TABLE libraryLink (
    libraryId TEXT NOT NULL REFERENCES library ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES user ON DELETE CASCADE,
    provedAt INTEGER,
    PRIMARY KEY (libraryId, userId)
  ) STRICT;

  -- Without a library, a setting holds for the whole organisation. The value is JSON.
  CREATE TABLE setting (
    orgId TEXT NOT NULL REFERENCES org ON DELETE CASCADE,
    libraryId TEXT REFERENCES library ON DELETE CASCADE,
    key TEXT NOT NULL,
    value TEXT NOT NULL,
    locked INTEGER NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX oneSetting ON setting (orgId, ifnull(libraryId, ''), key);

  CREATE TABLE boardRequest (
    id TEXT PRIMARY KEY,
    text TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('open', 'planned', 'in_progress', 'shipped')),
    published INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE vote (
    requestId TEXT NOT NULL REFERENCES boardRequest ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES user ON DELETE CASCADE,
    PRIMARY KEY (requestId, userId)
  ) STRICT;
  `,
  `
  -- What an organisation fixes for one member; it goes with the membership.
  CREATE TABLE memberSetting (
    orgId TEXT NOT NULL,
    userId TEXT NOT NULL,
    key TEXT NOT NULL,
    value TEXT NOT NULL,
    locked INTEGER NOT NULL,
    PRIMARY KEY (orgId, userId, key),
    FOREIGN KEY (orgId, userId) REFERENCES member ON DELETE CASCADE
  ) STRICT;
  CREATE INDEX memberByUser ON member (userId);
  CREATE INDEX linkByUser ON libraryLink (userId);

  -- Stays set when that library has become a team's.
  ALTER TABLE user ADD COLUMN hadPersonalLibrary INTEGER NOT NULL DEFAULT FALSE;
  `,
];
