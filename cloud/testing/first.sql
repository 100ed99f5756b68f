-- The tables of the service's first version. A test updates them to the current tables with the migrations in
-- engines/migrations.mjs, as it happens to existing databases. So never change them.

-- People -------------------------------------------------------------------------------------------------------

CREATE TABLE users (
  id TEXT PRIMARY KEY,
  email TEXT NOT NULL,
  provider TEXT NOT NULL,
  subject TEXT,
  name TEXT NOT NULL,
  picture TEXT NOT NULL DEFAULT '',
  work_role TEXT NOT NULL DEFAULT '',
  view_history BIGINT NOT NULL DEFAULT 1,
  prefs TEXT NOT NULL DEFAULT '{}',
  password TEXT,
  two_factor TEXT,
  operator BIGINT NOT NULL DEFAULT 0,
  confirmed_at BIGINT,
  created_at BIGINT NOT NULL,
  suspended_at BIGINT,
  suspended_reason TEXT
);
CREATE UNIQUE INDEX users_email ON users (lower(email));
CREATE UNIQUE INDEX users_subject ON users (provider, subject);

CREATE TABLE auth_sessions (
  hash TEXT PRIMARY KEY,
  id TEXT NOT NULL UNIQUE,
  user_id TEXT NOT NULL,
  guest BIGINT NOT NULL DEFAULT 0,
  installation TEXT,
  client TEXT NOT NULL DEFAULT '',
  ip TEXT NOT NULL DEFAULT '',
  created_at BIGINT NOT NULL,
  active_at BIGINT NOT NULL,
  expires_at BIGINT NOT NULL
);
CREATE INDEX auth_sessions_user ON auth_sessions (user_id);

CREATE TABLE codes (
  hash TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  user_id TEXT,
  data TEXT NOT NULL DEFAULT '{}',
  expires_at BIGINT NOT NULL
);

CREATE TABLE api_tokens (
  hash TEXT PRIMARY KEY,
  id TEXT NOT NULL UNIQUE,
  user_id TEXT NOT NULL,
  description TEXT NOT NULL,
  scopes TEXT NOT NULL,
  created_at BIGINT NOT NULL,
  expires_at BIGINT,
  last_used_at BIGINT
);
CREATE INDEX api_tokens_user ON api_tokens (user_id);

CREATE TABLE devices (
  installation TEXT PRIMARY KEY,
  ordinal BIGINT NOT NULL,
  user_id TEXT NOT NULL,
  seen_at BIGINT NOT NULL
);

-- Counting -----------------------------------------------------------------------------------------------------

CREATE TABLE counters (
  scope TEXT NOT NULL,
  kind TEXT NOT NULL,
  ends_at BIGINT NOT NULL,
  n BIGINT NOT NULL,
  PRIMARY KEY (scope, kind, ends_at)
);

CREATE TABLE quotas (
  user_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  most BIGINT NOT NULL,
  PRIMARY KEY (user_id, kind)
);

-- Counters that increase whenever access rights change. If one has changed since the rights of a user were checked,
-- they are checked again before anything is stored.
CREATE TABLE revs (
  scope TEXT PRIMARY KEY,
  n BIGINT NOT NULL
);

-- Files --------------------------------------------------------------------------------------------------------

CREATE TABLE files (
  key TEXT PRIMARY KEY,
  owner_id TEXT NOT NULL,
  family TEXT NOT NULL,
  main_key TEXT,
  name TEXT NOT NULL,
  editor_type TEXT NOT NULL,
  link_access TEXT NOT NULL DEFAULT 'none',
  org_link_access TEXT NOT NULL DEFAULT 'none',
  proto_link_access TEXT NOT NULL DEFAULT 'none',
  proto_org_link_access TEXT NOT NULL DEFAULT 'none',
  link_expires_at BIGINT,
  link_password TEXT,
  pass_version BIGINT NOT NULL DEFAULT 0,
  viewers_can_copy BIGINT NOT NULL DEFAULT 1,
  upload_installation TEXT,
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  updated_by TEXT,
  trashed_at BIGINT,
  deleted_at BIGINT
);
CREATE INDEX files_owner ON files (owner_id);
CREATE INDEX files_main ON files (main_key);

CREATE TABLE family_numbers (
  family TEXT NOT NULL,
  ordinal BIGINT NOT NULL,
  installation TEXT NOT NULL,
  next BIGINT NOT NULL,
  PRIMARY KEY (family, ordinal)
);
CREATE UNIQUE INDEX family_numbers_installation ON family_numbers (family, installation);

CREATE TABLE members (
  file_key TEXT NOT NULL,
  email TEXT NOT NULL,
  user_id TEXT,
  role TEXT NOT NULL,
  created_at BIGINT NOT NULL,
  PRIMARY KEY (file_key, email)
);
CREATE INDEX members_user ON members (user_id);
CREATE INDEX members_email ON members (email);

CREATE TABLE edit_requests (
  file_key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (file_key, user_id)
);

-- When a user has last viewed a file. Files that were opened by a link stay in the user's list of shared files until the
-- link is turned off.
CREATE TABLE opened (
  file_key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (file_key, user_id)
);
CREATE INDEX opened_user ON opened (user_id);

CREATE TABLE file_activity (
  file_key TEXT NOT NULL,
  id BIGINT NOT NULL,
  at BIGINT NOT NULL,
  kind TEXT NOT NULL,
  action TEXT NOT NULL,
  actor_id TEXT,
  detail TEXT,
  PRIMARY KEY (file_key, id)
);

-- Rooms --------------------------------------------------------------------------------------------------------

CREATE TABLE nodes (
  id TEXT PRIMARY KEY,
  address TEXT NOT NULL,
  alive_until BIGINT NOT NULL
);

CREATE TABLE rooms (
  key TEXT PRIMARY KEY,
  owner TEXT,
  epoch BIGINT NOT NULL DEFAULT 0,
  head BIGINT NOT NULL DEFAULT 0,
  next_session BIGINT NOT NULL DEFAULT 1
);

CREATE TABLE frames (
  room TEXT NOT NULL,
  seq BIGINT NOT NULL,
  session BIGINT NOT NULL,
  batch BIGINT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  schema_sha1 TEXT,
  bytes BYTEA NOT NULL,
  PRIMARY KEY (room, seq)
);

CREATE TABLE snapshots (
  room TEXT NOT NULL,
  seq BIGINT NOT NULL,
  object TEXT NOT NULL,
  sha1 TEXT NOT NULL,
  size BIGINT NOT NULL,
  by_user TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (room, seq)
);
CREATE INDEX snapshots_object ON snapshots (object);

CREATE TABLE versions (
  id TEXT PRIMARY KEY,
  room TEXT NOT NULL,
  seq BIGINT NOT NULL,
  kind TEXT NOT NULL,
  title TEXT,
  description TEXT,
  restored_from TEXT,
  library_version BIGINT,
  editors TEXT NOT NULL DEFAULT '[]',
  by_user TEXT NOT NULL,
  at BIGINT NOT NULL,
  object TEXT,
  size BIGINT NOT NULL DEFAULT 0
);
CREATE INDEX versions_room ON versions (room, seq);
CREATE INDEX versions_object ON versions (object);

CREATE TABLE schemas (
  sha1 TEXT PRIMARY KEY,
  bytes BYTEA NOT NULL
);

-- Bytes --------------------------------------------------------------------------------------------------------

CREATE TABLE objects (
  id TEXT PRIMARY KEY,
  sha256 TEXT NOT NULL,
  size BIGINT NOT NULL,
  at BIGINT NOT NULL
);
CREATE INDEX objects_content ON objects (sha256, size);

-- The images of each file. Identical ones share an object, but a file has only those that were uploaded for it.
CREATE TABLE file_blobs (
  file_key TEXT NOT NULL,
  sha1 TEXT NOT NULL,
  object TEXT NOT NULL,
  size BIGINT NOT NULL,
  PRIMARY KEY (file_key, sha1)
);
CREATE INDEX file_blobs_object ON file_blobs (object);

CREATE TABLE thumbnails (
  file_key TEXT PRIMARY KEY,
  bytes BYTEA NOT NULL,
  at BIGINT NOT NULL
);

CREATE TABLE uploads (
  id TEXT PRIMARY KEY,
  file_key TEXT NOT NULL,
  sha1 TEXT NOT NULL,
  size BIGINT NOT NULL,
  user_id TEXT NOT NULL,
  expires_at BIGINT NOT NULL
);
CREATE INDEX uploads_end ON uploads (expires_at);
