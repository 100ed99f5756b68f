-- All tables of the cloud service. This text must work in SQLite and in PostgreSQL, so use only these types:
-- BIGINT for whole numbers, including times (in ms since 1970) and booleans (0 and 1); TEXT; BYTEA for bytes.
-- Each change here also needs a migration in engines/migrations.mjs, for databases that exist already.
-- There are no foreign keys, because deleting runs in the background and can be interrupted. Add new tables to
-- jobs/clean-up.ts if their rows belong to a file, or to accounts/deletion.ts if they belong to a user.

-- People -------------------------------------------------------------------------------------------------------

CREATE TABLE users (
  id TEXT PRIMARY KEY,
  email TEXT NOT NULL,               -- as the user has written it; compared in lower case
  provider TEXT NOT NULL,            -- google, saml, password, dev
  subject TEXT,                      -- the user's ID at that provider
  name TEXT NOT NULL,
  picture TEXT NOT NULL DEFAULT '',
  work_role TEXT NOT NULL DEFAULT '',
  view_history BIGINT NOT NULL DEFAULT 1,
  prefs TEXT NOT NULL DEFAULT '{}',  -- JSON
  language TEXT NOT NULL DEFAULT '', -- of the user's application; emails use it too
  password TEXT,                     -- argon2id
  two_factor TEXT,                   -- encrypted JSON: the authenticator app's key, hashes of the recovery codes
  operator BIGINT NOT NULL DEFAULT 0,
  confirmed_at BIGINT,               -- when the email address was confirmed; invitations count only then
  created_at BIGINT NOT NULL,
  suspended_at BIGINT,
  suspended_reason TEXT
);
CREATE UNIQUE INDEX users_email ON users (lower(email));
CREATE UNIQUE INDEX users_subject ON users (provider, subject);

CREATE TABLE auth_sessions (
  hash TEXT PRIMARY KEY,             -- SHA-256 of the token
  id TEXT NOT NULL UNIQUE,           -- shown in the user's list of sessions
  user_id TEXT NOT NULL,             -- a guest has no row in users
  guest BIGINT NOT NULL DEFAULT 0,
  installation TEXT,
  client TEXT NOT NULL DEFAULT '',
  ip TEXT NOT NULL DEFAULT '',
  created_at BIGINT NOT NULL,
  active_at BIGINT NOT NULL,
  expires_at BIGINT NOT NULL,
  ended_at BIGINT                    -- when the user logged out
);
CREATE INDEX auth_sessions_user ON auth_sessions (user_id);

CREATE TABLE codes (
  hash TEXT PRIMARY KEY,             -- SHA-256 of a code that can be used once
  kind TEXT NOT NULL,                -- sign-in, second, confirm, reset, provider, saml, two-factor, render
  user_id TEXT,
  data TEXT NOT NULL DEFAULT '{}',   -- JSON
  expires_at BIGINT NOT NULL
);

CREATE TABLE api_tokens (
  hash TEXT PRIMARY KEY,
  id TEXT NOT NULL UNIQUE,
  user_id TEXT NOT NULL,
  description TEXT NOT NULL,
  scopes TEXT NOT NULL,              -- JSON list
  created_at BIGINT NOT NULL,
  expires_at BIGINT,
  last_used_at BIGINT
);
CREATE INDEX api_tokens_user ON api_tokens (user_id);

CREATE TABLE devices (
  installation TEXT PRIMARY KEY,
  ordinal BIGINT NOT NULL,
  user_id TEXT NOT NULL,             -- the last user; empty if that account was deleted
  seen_at BIGINT NOT NULL
);

-- Counting -----------------------------------------------------------------------------------------------------

-- Counts of attempts and of actions that are limited per day
CREATE TABLE counters (
  scope TEXT NOT NULL,               -- what is counted: an account, an IP address or a file
  kind TEXT NOT NULL,
  ends_at BIGINT NOT NULL,           -- end of the time window for which it counts
  n BIGINT NOT NULL,
  PRIMARY KEY (scope, kind, ends_at)
);

-- Quotas that an operator has changed for an account
CREATE TABLE quotas (
  user_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  most BIGINT NOT NULL,
  PRIMARY KEY (user_id, kind)
);

-- Counters that increase whenever access rights change. If one has changed since the rights of a user were checked,
-- they are checked again before anything is stored.
CREATE TABLE revs (
  scope TEXT PRIMARY KEY,            -- file:KEY or user:ID
  n BIGINT NOT NULL
);

-- Settings of the whole service, which its operators can change
CREATE TABLE server_parts (
  part TEXT PRIMARY KEY,
  value TEXT NOT NULL                -- JSON
);

-- Files --------------------------------------------------------------------------------------------------------

CREATE TABLE files (
  key TEXT PRIMARY KEY,              -- kept forever: requests for a deleted file get the response "gone"
  owner_id TEXT NOT NULL,
  family TEXT NOT NULL,              -- shared by a file and its branches, which also share the IDs of layers
  main_key TEXT,                     -- the main file of a branch
  name TEXT NOT NULL,
  editor_type TEXT NOT NULL,
  link_access TEXT NOT NULL DEFAULT 'none',
  org_link_access TEXT NOT NULL DEFAULT 'none',
  proto_link_access TEXT NOT NULL DEFAULT 'none',
  proto_org_link_access TEXT NOT NULL DEFAULT 'none',
  link_expires_at BIGINT,
  link_password TEXT,                -- argon2id
  pass_version BIGINT NOT NULL DEFAULT 0, -- increases with each new password, which ends older passes
  viewers_can_copy BIGINT NOT NULL DEFAULT 1,
  upload_installation TEXT,          -- the device that may upload the first content
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  updated_by TEXT,
  trashed_at BIGINT,
  deleted_at BIGINT,
  org_id TEXT,                       -- the organisation to which the file belongs, if any
  folder_id TEXT,                    -- null for drafts
  left_by TEXT                       -- JSON: the user whose draft it was when leaving the organisation
);
CREATE INDEX files_owner ON files (owner_id);
CREATE INDEX files_org ON files (org_id);
CREATE INDEX files_folder ON files (folder_id);
CREATE INDEX files_main ON files (main_key);

-- Numbers of devices, with which the IDs of their layers begin in a file and its branches
CREATE TABLE family_numbers (
  family TEXT NOT NULL,
  ordinal BIGINT NOT NULL,
  installation TEXT NOT NULL,
  next BIGINT NOT NULL,              -- the next free counter for layer IDs
  PRIMARY KEY (family, ordinal)
);
CREATE UNIQUE INDEX family_numbers_installation ON family_numbers (family, installation);

CREATE TABLE members (
  file_key TEXT NOT NULL,
  email TEXT NOT NULL,               -- in lower case
  user_id TEXT,                      -- null while the invitation waits
  role TEXT NOT NULL,                -- editor, viewer
  created_at BIGINT NOT NULL,
  PRIMARY KEY (file_key, email)
);
CREATE INDEX members_user ON members (user_id);
CREATE INDEX members_email ON members (email);

-- Users who would have access to a file through its team, but were excluded from it
CREATE TABLE exclusions (
  file_key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  PRIMARY KEY (file_key, user_id)
);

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
  id BIGINT NOT NULL,                -- consecutive numbers for each file
  at BIGINT NOT NULL,
  kind TEXT NOT NULL,
  action TEXT NOT NULL,
  actor_id TEXT,
  detail TEXT,
  PRIMARY KEY (file_key, id)
);

-- Rooms --------------------------------------------------------------------------------------------------------

-- The running processes of the service
CREATE TABLE nodes (
  id TEXT PRIMARY KEY,
  address TEXT NOT NULL,
  alive_until BIGINT NOT NULL,
  key_name TEXT NOT NULL DEFAULT ''  -- identifies the process's master key
);

-- The live session of each file, which numbers and stores its changes
CREATE TABLE rooms (
  key TEXT PRIMARY KEY,
  owner TEXT,
  epoch BIGINT NOT NULL DEFAULT 0,   -- increases with each new owner, so that an older one can't write any more
  head BIGINT NOT NULL DEFAULT 0,    -- number of the last change
  bytes BIGINT NOT NULL DEFAULT 0,   -- size of the stored changes
  next_session BIGINT NOT NULL DEFAULT 1,
  key_name TEXT                      -- the data key with which new changes are encrypted
);

-- The changes of each file
CREATE TABLE frames (
  room TEXT NOT NULL,
  seq BIGINT NOT NULL,
  session BIGINT NOT NULL,
  batch BIGINT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  schema_sha1 TEXT,
  bytes BYTEA NOT NULL,              -- the message with the change
  key_name TEXT,                     -- the data key with which the message is encrypted
  PRIMARY KEY (room, seq)
);

-- Whole documents, as they are after the change with the number `seq`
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
  editors TEXT NOT NULL DEFAULT '[]', -- JSON list of {id, name}
  by_user TEXT NOT NULL,
  at BIGINT NOT NULL,
  object TEXT,                       -- the version's document, once an editor has uploaded it
  size BIGINT NOT NULL DEFAULT 0
);
CREATE INDEX versions_room ON versions (room, seq);
CREATE INDEX versions_object ON versions (object);

-- Document schemas, with which the messages of older changes are decoded
CREATE TABLE schemas (
  sha1 TEXT PRIMARY KEY,
  bytes BYTEA NOT NULL
);

-- Branches -----------------------------------------------------------------------------------------------------
-- A branch also has a row in files, with a main_key. It has the same members as its main file.
CREATE TABLE branches (
  key TEXT PRIMARY KEY,
  created_by TEXT NOT NULL,
  created_at BIGINT NOT NULL,
  status TEXT NOT NULL,              -- active, archived, merged
  base_seq BIGINT NOT NULL,          -- the last change of its main file that it contains
  archived_at BIGINT,
  merged_at BIGINT,
  merged_by TEXT,
  merge_version TEXT,
  review TEXT                        -- JSON
);

-- The main file's document on which a branch is based, from its creation and from each update. Older versions of the
-- branch need the older ones.
CREATE TABLE branch_bases (
  branch TEXT NOT NULL,
  seq BIGINT NOT NULL,
  object TEXT NOT NULL,
  size BIGINT NOT NULL,
  PRIMARY KEY (branch, seq)
);
CREATE INDEX branch_bases_object ON branch_bases (object);

-- Bytes --------------------------------------------------------------------------------------------------------

-- Data in the object store. Tables whose column "object" refers to it must be listed in UNPOINTED in jobs/clean-up.ts.
-- Otherwise the data is deleted as unused.
CREATE TABLE objects (
  id TEXT PRIMARY KEY,
  sha256 TEXT NOT NULL,
  size BIGINT NOT NULL,
  at BIGINT NOT NULL,
  arriving_for TEXT,                 -- the user whose storage it takes during the upload; null afterwards
  lost_at BIGINT                     -- when the data was found to be missing or damaged
);
CREATE INDEX objects_content ON objects (sha256, size);
CREATE INDEX objects_arriving ON objects (arriving_for) WHERE arriving_for IS NOT NULL;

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

-- Comments and notifications ----------------------------------------------------------------------------------

CREATE TABLE comments (
  file_key TEXT NOT NULL,
  id TEXT NOT NULL,                  -- created by the client, so that a repeated request adds nothing
  thread_id TEXT NOT NULL,           -- ID of the thread's first comment
  user_id TEXT NOT NULL,
  message TEXT NOT NULL,
  meta TEXT,                         -- JSON: the formatted text
  mentions TEXT NOT NULL,            -- JSON: user IDs and email addresses
  created_at BIGINT NOT NULL,
  edited_at BIGINT,
  number BIGINT,                     -- this and the next columns: only for a thread's first comment
  anchor TEXT,                       -- JSON
  resolved_at BIGINT,
  resolved_by TEXT,
  PRIMARY KEY (file_key, id)
);
CREATE INDEX comments_thread ON comments (file_key, thread_id);
CREATE INDEX comments_user ON comments (user_id);

CREATE TABLE comment_reactions (
  file_key TEXT NOT NULL,
  comment_id TEXT NOT NULL,
  emoji TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (file_key, comment_id, emoji, user_id)
);

CREATE TABLE comment_reads (
  file_key TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,                -- 0: marked as unread
  PRIMARY KEY (file_key, thread_id, user_id)
);

CREATE TABLE notifications (
  id TEXT PRIMARY KEY,
  user_id TEXT NOT NULL,             -- the recipient
  kind TEXT NOT NULL,
  count BIGINT NOT NULL DEFAULT 1,
  file_key TEXT,
  thread_id TEXT,
  actor_id TEXT,                     -- the user who caused the last event
  role TEXT,
  state TEXT,                        -- for a request: the answer
  text TEXT,
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  read_at BIGINT,
  letter_at BIGINT,                  -- when to send an email about it, unless it was read before; null for never
  about TEXT                         -- the designs that `count` counts, with spaces around each; null: it counts events
);
CREATE INDEX notifications_user ON notifications (user_id, updated_at);
CREATE INDEX notifications_letter ON notifications (letter_at);

CREATE TABLE notification_prefs (
  user_id TEXT PRIMARY KEY,
  prefs TEXT NOT NULL                -- JSON
);

-- Developers ------------------------------------------------------------------------------------------------------

CREATE TABLE hand_off (
  file_key TEXT NOT NULL,
  kind TEXT NOT NULL,                -- link: on a layer; code: of a component
  id TEXT NOT NULL,                  -- for code: the component's ID and the label
  node_id TEXT NOT NULL,
  record TEXT NOT NULL,              -- JSON
  PRIMARY KEY (file_key, kind, id)
);

-- Users who are notified when a design is ready for development
CREATE TABLE status_readers (
  file_key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  viewed_at BIGINT,                  -- last time in Dev Mode
  notify BIGINT,                     -- 0: no, 1: yes, null: as long as the user views the file
  PRIMARY KEY (file_key, user_id)
);

-- Users who may only play a file's prototype
CREATE TABLE prototype_members (
  file_key TEXT NOT NULL,
  email TEXT NOT NULL,               -- in lower case
  user_id TEXT,                      -- null while the invitation waits
  created_at BIGINT NOT NULL,
  PRIMARY KEY (file_key, email)
);
CREATE INDEX prototype_members_email ON prototype_members (email);

-- Organisations --------------------------------------------------------------------------------------------------

CREATE TABLE orgs (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  settings TEXT NOT NULL,           -- JSON
  created_by TEXT NOT NULL,
  created_at BIGINT NOT NULL,
  deleted_at BIGINT,
  icon TEXT,                        -- SHA-1 of the image
  idle_ms BIGINT,                   -- inactivity after which members are logged out
  gates TEXT,                       -- JSON: conditions for access to its files; null for none
  networks TEXT,                    -- JSON: IP ranges in which other accounts are blocked; null for none
  place TEXT NOT NULL DEFAULT ''    -- beginning of its objects' IDs, see engines/regional-store.ts
);
CREATE INDEX orgs_maker ON orgs (created_by);

CREATE TABLE org_people (
  org_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- in lower case
  user_id TEXT,                     -- null while the invitation waits
  role TEXT NOT NULL,               -- admin, member, guest
  seat TEXT NOT NULL,
  joined_at BIGINT NOT NULL,
  workspace_id TEXT,
  billing_group_id TEXT,
  expires_at BIGINT,                -- when a guest's access ends
  idp TEXT,                         -- JSON: data from the identity provider
  offered TEXT,                     -- for a guest: the offered role, until it is accepted
  PRIMARY KEY (org_id, email)
);
CREATE INDEX org_people_user ON org_people (user_id);
CREATE INDEX org_people_email ON org_people (email);

-- Data of an organisation that is always read as a whole: workspaces, requests, user groups, policies and others
CREATE TABLE org_parts (
  org_id TEXT NOT NULL,
  part TEXT NOT NULL,               -- a field of the rules' `OrgState`
  value TEXT NOT NULL,              -- JSON
  PRIMARY KEY (org_id, part)
);

-- Names by which an organisation is found before a user has signed in. They are updated together with org_parts.
CREATE TABLE org_names (
  kind TEXT NOT NULL,               -- domain: a verified domain; tenant: an identity provider
  name TEXT NOT NULL,
  org_id TEXT NOT NULL,
  PRIMARY KEY (kind, name)
);
CREATE INDEX org_names_org ON org_names (org_id);

-- Members of user groups. The groups themselves are in org_parts.
CREATE TABLE group_people (
  group_id TEXT NOT NULL,
  org_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- of a row in org_people
  PRIMARY KEY (group_id, email)
);
CREATE INDEX group_people_email ON group_people (email);

-- Access of user groups to teams and folders
CREATE TABLE group_places (
  place_id TEXT NOT NULL,           -- ID of a team or folder
  group_id TEXT NOT NULL,
  role TEXT NOT NULL,               -- editor, viewer
  admin BIGINT NOT NULL DEFAULT 0,
  PRIMARY KEY (place_id, group_id)
);
CREATE INDEX group_places_group ON group_places (group_id);

-- Tokens of identity providers and programs. A token is valid as long as the organisation's list contains its ID.
CREATE TABLE org_tokens (
  hash TEXT PRIMARY KEY,
  id TEXT NOT NULL,
  org_id TEXT NOT NULL,
  last_used_at BIGINT
);
CREATE INDEX org_tokens_org ON org_tokens (org_id);

-- Keys with which organisations' files are encrypted. They are encrypted with the master key.
CREATE TABLE data_keys (
  name TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  sealed TEXT NOT NULL
);
CREATE INDEX data_keys_org ON data_keys (org_id);

-- Webhooks, which notify an organisation's programs of events in its files
CREATE TABLE webhooks (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  event TEXT NOT NULL,              -- file_changed, version, library, comment
  url TEXT NOT NULL,
  secret TEXT NOT NULL,             -- encrypted; used to sign requests
  created_at BIGINT NOT NULL,
  seen_at BIGINT NOT NULL,          -- events until then were sent, or are in deliveries
  failed_at BIGINT,
  error TEXT
);
CREATE INDEX webhooks_org ON webhooks (org_id);

-- Webhook requests that haven't succeeded yet
CREATE TABLE deliveries (
  id TEXT PRIMARY KEY,
  webhook_id TEXT NOT NULL,
  body TEXT NOT NULL,               -- JSON
  tries BIGINT NOT NULL DEFAULT 0,
  due_at BIGINT NOT NULL
);
CREATE INDEX deliveries_due ON deliveries (due_at);
CREATE INDEX deliveries_webhook ON deliveries (webhook_id);

-- AI credits that users have spent in an organisation
CREATE TABLE ai_days (
  user_id TEXT NOT NULL,
  org_id TEXT NOT NULL,
  day TEXT NOT NULL,                -- in UTC, for example 2026-12-28
  editor_type TEXT NOT NULL,
  credits BIGINT NOT NULL,          -- in hundredths of a credit
  PRIMARY KEY (user_id, org_id, day, editor_type)
);
CREATE INDEX ai_days_org ON ai_days (org_id, day);

-- The IDs that identity providers use for an organisation's users and groups
CREATE TABLE scim_links (
  tenant TEXT NOT NULL,
  id TEXT NOT NULL,
  kind TEXT NOT NULL,               -- user, group
  target TEXT NOT NULL,             -- a user's email address; a group's kind and ID, such as "workspace:ws1001"
  record TEXT NOT NULL,             -- JSON: data from the provider
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  PRIMARY KEY (tenant, id)
);
CREATE UNIQUE INDEX scim_links_target ON scim_links (tenant, kind, target);

-- When users have accepted an organisation's policies
CREATE TABLE policy_acks (
  policy_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (policy_id, user_id)
);

CREATE TABLE icons (
  owner TEXT NOT NULL,              -- ID of an organisation or a team
  sha1 TEXT NOT NULL,
  bytes BYTEA NOT NULL,
  PRIMARY KEY (owner, sha1)
);

CREATE TABLE org_log (
  org_id TEXT NOT NULL,
  id BIGINT NOT NULL,               -- consecutive numbers for each organisation
  event TEXT NOT NULL,              -- JSON
  PRIMARY KEY (org_id, id)
);

CREATE TABLE teams (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  visibility TEXT NOT NULL,         -- visible, hidden
  org_access TEXT NOT NULL,         -- access of all members of the organisation: none, viewer, editor
  owner_id TEXT NOT NULL,           -- the owner is also in team_members
  created_at BIGINT NOT NULL,
  deleted_at BIGINT,
  icon TEXT,
  workspace_id TEXT,
  workspace_access TEXT NOT NULL DEFAULT 'none' -- access of its workspace: none, viewer
);
CREATE INDEX teams_org ON teams (org_id);

CREATE TABLE team_members (
  team_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- of a row in org_people
  role TEXT NOT NULL,               -- editor, viewer
  admin BIGINT NOT NULL DEFAULT 0,
  PRIMARY KEY (team_id, email)
);
CREATE INDEX team_members_email ON team_members (email);

CREATE TABLE team_requests (
  team_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (team_id, user_id)
);

CREATE TABLE folders (
  id TEXT PRIMARY KEY,
  team_id TEXT NOT NULL,
  parent_id TEXT,                   -- null for a folder at the top level of its team
  name TEXT NOT NULL,
  access TEXT NOT NULL,             -- inherited: from its parent; limited: only its own members
  created_at BIGINT NOT NULL,
  trashed_at BIGINT
);
CREATE INDEX folders_team ON folders (team_id);

CREATE TABLE folder_members (
  folder_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- of a row in org_people
  role TEXT NOT NULL,               -- editor, viewer
  PRIMARY KEY (folder_id, email)
);
CREATE INDEX folder_members_email ON folder_members (email);

-- Requests by programs for an organisation's files
CREATE TABLE dev_log (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  entry TEXT NOT NULL               -- JSON
);
CREATE INDEX dev_log_org ON dev_log (org_id, at);

-- Prompts that users have sent to AI in an organisation's files
CREATE TABLE prompts (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  file_key TEXT NOT NULL,
  feature TEXT NOT NULL,            -- the feature in which it was entered
  text TEXT NOT NULL,
  at BIGINT NOT NULL
);
CREATE INDEX prompts_org ON prompts (org_id, at);

-- Fonts that an organisation or a team shares. All styles in a font file have the same ID.
CREATE TABLE fonts (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  team_id TEXT,                     -- null: shared with the whole organisation
  family TEXT NOT NULL,
  faces TEXT NOT NULL,              -- JSON: the font's styles
  sha1 TEXT NOT NULL,
  format TEXT NOT NULL,             -- ttf, otf
  object TEXT NOT NULL,
  size BIGINT NOT NULL,
  file_name TEXT NOT NULL,
  uploaded_at BIGINT NOT NULL,
  uploaded_by TEXT NOT NULL
);
CREATE INDEX fonts_org ON fonts (org_id);
CREATE INDEX fonts_team ON fonts (team_id);
CREATE INDEX fonts_sha1 ON fonts (sha1);
CREATE INDEX fonts_object ON fonts (object);
CREATE INDEX fonts_uploader ON fonts (uploaded_by);

-- Previews --------------------------------------------------------------------------------------------------

CREATE TABLE previews (
  id TEXT PRIMARY KEY,
  user_id TEXT NOT NULL,             -- the user who has created it
  file_key TEXT,                     -- the file's key, if it is in the cloud
  manifest TEXT,                     -- JSON; null until all files are uploaded
  expires_at BIGINT,
  updated_at BIGINT NOT NULL
);
CREATE INDEX previews_user ON previews (user_id);
CREATE INDEX previews_file ON previews (file_key);
CREATE INDEX previews_end ON previews (expires_at);

CREATE TABLE preview_files (
  preview_id TEXT NOT NULL,
  name TEXT NOT NULL,                -- "doc", or the hash of an image
  object TEXT NOT NULL,
  size BIGINT NOT NULL,
  PRIMARY KEY (preview_id, name)
);
CREATE INDEX preview_files_object ON preview_files (object);

-- Private plugins --------------------------------------------------------------------------------------------

CREATE TABLE plugins (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  user_id TEXT NOT NULL,             -- the user who has published the current version
  version BIGINT NOT NULL DEFAULT 0, -- 0 until the first one is published
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL
);
CREATE INDEX plugins_org ON plugins (org_id);

CREATE TABLE plugin_versions (
  plugin_id TEXT NOT NULL,
  version BIGINT NOT NULL,
  user_id TEXT NOT NULL,
  record TEXT NOT NULL,              -- JSON: kind, name, description, manifest
  created_at BIGINT NOT NULL,
  PRIMARY KEY (plugin_id, version)
);
CREATE INDEX plugin_versions_user ON plugin_versions (user_id);

CREATE TABLE plugin_parts (
  plugin_id TEXT NOT NULL,
  version BIGINT NOT NULL,
  name TEXT NOT NULL,                -- "code", "ui", "ui:key"
  sha1 TEXT NOT NULL,
  size BIGINT NOT NULL,
  object TEXT,                       -- null until it is uploaded
  PRIMARY KEY (plugin_id, version, name)
);
CREATE INDEX plugin_parts_object ON plugin_parts (object);

-- Libraries -------------------------------------------------------------------------------------------------
-- A library has the same key as the file from which it is published.

CREATE TABLE libraries (
  key TEXT PRIMARY KEY,
  status TEXT NOT NULL,              -- published, unpublished
  scope TEXT NOT NULL,               -- team: for the files of its team; org: for all files of its organisation
  latest BIGINT NOT NULL,            -- number of the newest version
  first_at BIGINT NOT NULL,
  last_at BIGINT NOT NULL,
  counts TEXT NOT NULL,              -- JSON
  moved_in TEXT NOT NULL,            -- JSON: assets that were moved here from other libraries
  collections TEXT NOT NULL          -- JSON: collections of variables, with their modes
);

CREATE TABLE library_versions (
  library_key TEXT NOT NULL,
  n BIGINT NOT NULL,
  at BIGINT NOT NULL,
  object TEXT NOT NULL,              -- a JSON list of the version's assets
  size BIGINT NOT NULL,
  PRIMARY KEY (library_key, n)
);
CREATE INDEX library_versions_object ON library_versions (object);

-- The content of assets, and their images. Many small parts can share an object, of which each has a range.
CREATE TABLE library_parts (
  library_key TEXT NOT NULL,
  asset TEXT NOT NULL,               -- empty for an image
  hash TEXT NOT NULL,                -- of the asset's state, or of the image
  object TEXT NOT NULL,
  start BIGINT NOT NULL,
  size BIGINT NOT NULL,
  PRIMARY KEY (library_key, asset, hash)
);
CREATE INDEX library_parts_object ON library_parts (object);

CREATE TABLE enabled_libraries (
  file_key TEXT NOT NULL,
  library_key TEXT NOT NULL,
  at BIGINT NOT NULL,
  added_by TEXT,                     -- null: all new files of that team or organisation have it
  PRIMARY KEY (file_key, library_key)
);
CREATE INDEX enabled_libraries_library ON enabled_libraries (library_key);

-- How often the assets of libraries were inserted or detached
CREATE TABLE library_actions (
  library_key TEXT NOT NULL,
  day TEXT NOT NULL,                 -- in UTC, for example 2026-12-28
  asset TEXT NOT NULL,
  type TEXT NOT NULL,                -- component, style, variable
  action TEXT NOT NULL,              -- insert, detach
  file_key TEXT NOT NULL,
  n BIGINT NOT NULL,
  PRIMARY KEY (library_key, day, asset, type, action, file_key)
);
CREATE INDEX library_actions_file ON library_actions (file_key);

-- Lists of such actions that were received, so that a repeated request isn't counted again
CREATE TABLE library_batches (
  user_id TEXT NOT NULL,
  id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (user_id, id)
);

-- The assets of libraries that each file uses
CREATE TABLE library_usage (
  file_key TEXT NOT NULL,
  library_key TEXT NOT NULL,
  asset TEXT NOT NULL,               -- for a mode: its collection
  type TEXT NOT NULL,                -- component, style, variable, mode
  mode TEXT NOT NULL DEFAULT '',
  n BIGINT NOT NULL,                 -- number of layers
  PRIMARY KEY (file_key, library_key, type, asset, mode)
);
CREATE INDEX library_usage_library ON library_usage (library_key, type);
