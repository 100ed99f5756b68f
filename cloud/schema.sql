-- Every table of the service. SQLite and PostgreSQL both take this text, so: BIGINT for all whole numbers
-- (times in ms since 1970, 0 and 1 for no and yes), TEXT (JSON where a comment says so), BYTEA.
-- Databases made earlier get what is new from engines/steps.mjs: each change here needs a step there.
-- No foreign keys: deleting is a job that can stop and go on. What belongs to a file goes in jobs/sweep.ts, what
-- belongs to a person in accounts/deletion.ts. Statements end with ";" at a line's end.

-- People -------------------------------------------------------------------------------------------------------

CREATE TABLE users (
  id TEXT PRIMARY KEY,
  email TEXT NOT NULL,               -- as written; compared in lower case
  provider TEXT NOT NULL,            -- google, saml, password, dev
  subject TEXT,                      -- the person's id at that provider
  name TEXT NOT NULL,
  picture TEXT NOT NULL DEFAULT '',
  work_role TEXT NOT NULL DEFAULT '',
  view_history BIGINT NOT NULL DEFAULT 1,
  prefs TEXT NOT NULL DEFAULT '{}',  -- JSON
  language TEXT NOT NULL DEFAULT '', -- of their application, for letters
  password TEXT,                     -- argon2id
  two_factor TEXT,                   -- sealed JSON: the authenticator's key and hashes of the recovery codes
  operator BIGINT NOT NULL DEFAULT 0,
  confirmed_at BIGINT,               -- the address was proven: only then invitations count
  created_at BIGINT NOT NULL,
  suspended_at BIGINT,
  suspended_reason TEXT
);
CREATE UNIQUE INDEX users_email ON users (lower(email));
CREATE UNIQUE INDEX users_subject ON users (provider, subject);

CREATE TABLE auth_sessions (
  hash TEXT PRIMARY KEY,             -- SHA-256 of the token
  id TEXT NOT NULL UNIQUE,           -- what lists show
  user_id TEXT NOT NULL,             -- a guest's has no row in users
  guest BIGINT NOT NULL DEFAULT 0,
  installation TEXT,
  client TEXT NOT NULL DEFAULT '',
  ip TEXT NOT NULL DEFAULT '',
  created_at BIGINT NOT NULL,
  active_at BIGINT NOT NULL,
  expires_at BIGINT NOT NULL,
  ended_at BIGINT                    -- its person logged out
);
CREATE INDEX auth_sessions_user ON auth_sessions (user_id);

CREATE TABLE codes (
  hash TEXT PRIMARY KEY,             -- SHA-256 of a code that counts once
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
  user_id TEXT NOT NULL,             -- who used it last; empty once that account is deleted
  seen_at BIGINT NOT NULL
);

-- Counting -----------------------------------------------------------------------------------------------------

CREATE TABLE counters (
  scope TEXT NOT NULL,               -- who or what is counted: an account, an address, a file
  kind TEXT NOT NULL,
  ends_at BIGINT NOT NULL,           -- the end of the window in which it is counted
  n BIGINT NOT NULL,
  PRIMARY KEY (scope, kind, ends_at)
);

CREATE TABLE quotas (
  user_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  most BIGINT NOT NULL,
  PRIMARY KEY (user_id, kind)
);

-- Raised whenever rights change. Whoever judged them earlier judges again before anything more is written.
CREATE TABLE revs (
  scope TEXT PRIMARY KEY,            -- file:KEY or user:ID
  n BIGINT NOT NULL
);

-- What those who run the service settled for all of it.
CREATE TABLE server_parts (
  part TEXT PRIMARY KEY,
  value TEXT NOT NULL                -- JSON
);

-- Files --------------------------------------------------------------------------------------------------------

CREATE TABLE files (
  key TEXT PRIMARY KEY,              -- kept for ever: a deleted file's key answers "gone"
  owner_id TEXT NOT NULL,
  family TEXT NOT NULL,              -- a file and its branches: they share the numbers of layers
  main_key TEXT,                     -- a branch's main file
  name TEXT NOT NULL,
  editor_type TEXT NOT NULL,
  link_access TEXT NOT NULL DEFAULT 'none',
  org_link_access TEXT NOT NULL DEFAULT 'none',
  proto_link_access TEXT NOT NULL DEFAULT 'none',
  proto_org_link_access TEXT NOT NULL DEFAULT 'none',
  link_expires_at BIGINT,
  link_password TEXT,                -- argon2id
  pass_version BIGINT NOT NULL DEFAULT 0, -- raised with each password, so that older passes end
  viewers_can_copy BIGINT NOT NULL DEFAULT 1,
  upload_installation TEXT,          -- who may fill the empty file
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  updated_by TEXT,
  trashed_at BIGINT,
  deleted_at BIGINT,
  org_id TEXT,                       -- whose file it is, if an organisation's
  folder_id TEXT,                    -- null among its owner's drafts
  left_by TEXT                       -- JSON: who had it among their drafts when they left the organisation
);
CREATE INDEX files_owner ON files (owner_id);
CREATE INDEX files_org ON files (org_id);
CREATE INDEX files_folder ON files (folder_id);
CREATE INDEX files_main ON files (main_key);

CREATE TABLE family_numbers (
  family TEXT NOT NULL,
  ordinal BIGINT NOT NULL,
  installation TEXT NOT NULL,
  next BIGINT NOT NULL,              -- the first counter that nobody was given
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

-- People who have a file by its team, and may not open it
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

-- When a person last looked. Files that came to them by a link are listed as shared until it is switched off.
CREATE TABLE opened (
  file_key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (file_key, user_id)
);
CREATE INDEX opened_user ON opened (user_id);

CREATE TABLE file_activity (
  file_key TEXT NOT NULL,
  id BIGINT NOT NULL,                -- counts up in each file
  at BIGINT NOT NULL,
  kind TEXT NOT NULL,
  action TEXT NOT NULL,
  actor_id TEXT,
  detail TEXT,
  PRIMARY KEY (file_key, id)
);

-- Rooms --------------------------------------------------------------------------------------------------------

CREATE TABLE nodes (
  id TEXT PRIMARY KEY,               -- a process of the service
  address TEXT NOT NULL,
  alive_until BIGINT NOT NULL,
  key_name TEXT NOT NULL DEFAULT ''  -- of the master key that it has
);

CREATE TABLE rooms (
  key TEXT PRIMARY KEY,
  owner TEXT,
  epoch BIGINT NOT NULL DEFAULT 0,   -- raised with each owner: an older one writes nothing more
  head BIGINT NOT NULL DEFAULT 0,
  bytes BIGINT NOT NULL DEFAULT 0,   -- of the frames kept
  next_session BIGINT NOT NULL DEFAULT 1,
  key_name TEXT                      -- of the data key that its frames are encrypted with from now on
);

CREATE TABLE frames (
  room TEXT NOT NULL,
  seq BIGINT NOT NULL,
  session BIGINT NOT NULL,
  batch BIGINT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  schema_sha1 TEXT,
  bytes BYTEA NOT NULL,              -- the change's message
  key_name TEXT,                     -- of the data key that it is encrypted with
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
  editors TEXT NOT NULL DEFAULT '[]', -- JSON list of {id, name}
  by_user TEXT NOT NULL,
  at BIGINT NOT NULL,
  object TEXT,                       -- its folded snapshot, once an editor sent one
  size BIGINT NOT NULL DEFAULT 0
);
CREATE INDEX versions_room ON versions (room, seq);
CREATE INDEX versions_object ON versions (object);

CREATE TABLE schemas (
  sha1 TEXT PRIMARY KEY,
  bytes BYTEA NOT NULL
);

-- Branches -----------------------------------------------------------------------------------------------------
-- A branch is a file with a main_key. Its people are its main file's.
CREATE TABLE branches (
  key TEXT PRIMARY KEY,
  created_by TEXT NOT NULL,
  created_at BIGINT NOT NULL,
  status TEXT NOT NULL,              -- active, archived, merged
  base_seq BIGINT NOT NULL,          -- up to here it holds its main file's changes
  archived_at BIGINT,
  merged_at BIGINT,
  merged_by TEXT,
  merge_version TEXT,
  review TEXT                        -- JSON
);

-- The main file as a branch got it, at its start and with each update: older versions of it belong to older ones.
CREATE TABLE branch_bases (
  branch TEXT NOT NULL,
  seq BIGINT NOT NULL,
  object TEXT NOT NULL,
  size BIGINT NOT NULL,
  PRIMARY KEY (branch, seq)
);
CREATE INDEX branch_bases_object ON branch_bases (object);

-- Bytes --------------------------------------------------------------------------------------------------------

-- Each table whose column "object" points here stands in UNPOINTED of jobs/sweep.ts, or its bytes are cleared away.
CREATE TABLE objects (
  id TEXT PRIMARY KEY,
  sha256 TEXT NOT NULL,
  size BIGINT NOT NULL,
  at BIGINT NOT NULL,
  arriving_for TEXT,                 -- whose storage it takes while its bytes come in; null afterwards
  lost_at BIGINT                     -- when its bytes were found to be gone or damaged
);
CREATE INDEX objects_content ON objects (sha256, size);
CREATE INDEX objects_arriving ON objects (arriving_for) WHERE arriving_for IS NOT NULL;

-- Equal bytes are stored once, but a file has only what was sent to it.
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

-- Comments and the bell ----------------------------------------------------------------------------------------

CREATE TABLE comments (
  file_key TEXT NOT NULL,
  id TEXT NOT NULL,                  -- made by who writes it, so that sending it twice adds it once
  thread_id TEXT NOT NULL,           -- the id of the thread's first comment
  user_id TEXT NOT NULL,
  message TEXT NOT NULL,
  meta TEXT,                         -- JSON: the formatted text
  mentions TEXT NOT NULL,            -- JSON: ids and addresses
  created_at BIGINT NOT NULL,
  edited_at BIGINT,
  number BIGINT,                     -- this and what follows: of a thread's first comment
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
  at BIGINT NOT NULL,                -- 0: marked unread
  PRIMARY KEY (file_key, thread_id, user_id)
);

CREATE TABLE notifications (
  id TEXT PRIMARY KEY,
  user_id TEXT NOT NULL,             -- who reads it
  kind TEXT NOT NULL,
  count BIGINT NOT NULL DEFAULT 1,
  file_key TEXT,
  thread_id TEXT,
  actor_id TEXT,                     -- who did it last
  role TEXT,
  state TEXT,                        -- of a request: how it was answered
  text TEXT,
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  read_at BIGINT,
  letter_at BIGINT,                  -- when a letter tells of it, if nobody read it by then; null for none
  about TEXT                         -- what it counts, each between blanks; null where everything that happened counts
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
  kind TEXT NOT NULL,                -- link: of a layer, code: of a component
  id TEXT NOT NULL,                  -- code: the component's id and the label
  node_id TEXT NOT NULL,
  record TEXT NOT NULL,              -- JSON
  PRIMARY KEY (file_key, kind, id)
);

CREATE TABLE status_readers (
  file_key TEXT NOT NULL,
  user_id TEXT NOT NULL,
  viewed_at BIGINT,                  -- in Dev Mode
  notify BIGINT,                     -- 0: no, 1: yes, null: as long as they look at it
  PRIMARY KEY (file_key, user_id)
);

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
  icon TEXT,                        -- the image's SHA-1
  idle_ms BIGINT,                   -- its members are logged out after so long without anybody there
  gates TEXT,                       -- JSON: what people have to meet before they reach its files; null: nothing
  networks TEXT,                    -- JSON: ranges from which nobody else comes in; null: none
  place TEXT NOT NULL DEFAULT ''    -- what ids of its objects begin with: see engines/placed.ts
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
  idp TEXT,                         -- JSON: what the identity provider says of them
  offered TEXT,                     -- a guest's: the role that waits for their yes
  PRIMARY KEY (org_id, email)
);
CREATE INDEX org_people_user ON org_people (user_id);
CREATE INDEX org_people_email ON org_people (email);

-- What nobody has to search by the row: workspaces, requests, user groups, policies, sign-in and the like.
CREATE TABLE org_parts (
  org_id TEXT NOT NULL,
  part TEXT NOT NULL,               -- a field of the rules' `OrgState`
  value TEXT NOT NULL,              -- JSON
  PRIMARY KEY (org_id, part)
);

-- What an organisation is found by before anybody is logged in; written with its parts.
CREATE TABLE org_names (
  kind TEXT NOT NULL,               -- domain: proven to be theirs; tenant: an identity provider of theirs
  name TEXT NOT NULL,
  org_id TEXT NOT NULL,
  PRIMARY KEY (kind, name)
);
CREATE INDEX org_names_org ON org_names (org_id);

-- Who is in a user group, by whose record in org_parts it is kept.
CREATE TABLE group_people (
  group_id TEXT NOT NULL,
  org_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- of somebody in org_people
  PRIMARY KEY (group_id, email)
);
CREATE INDEX group_people_email ON group_people (email);

-- Teams and folders that a user group is in
CREATE TABLE group_places (
  place_id TEXT NOT NULL,           -- a team or a folder
  group_id TEXT NOT NULL,
  role TEXT NOT NULL,               -- editor, viewer
  admin BIGINT NOT NULL DEFAULT 0,
  PRIMARY KEY (place_id, group_id)
);
CREATE INDEX group_places_group ON group_places (group_id);

-- Tokens of identity providers and programs. Each counts while the organisation lists its id.
CREATE TABLE org_tokens (
  hash TEXT PRIMARY KEY,
  id TEXT NOT NULL,
  org_id TEXT NOT NULL,
  last_used_at BIGINT
);
CREATE INDEX org_tokens_org ON org_tokens (org_id);

-- Under which organisations' files are encrypted, each sealed by the master key
CREATE TABLE data_keys (
  name TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  sealed TEXT NOT NULL
);
CREATE INDEX data_keys_org ON data_keys (org_id);

-- Where an organisation's programs hear of its files
CREATE TABLE webhooks (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  event TEXT NOT NULL,              -- file_changed, version, library, comment
  url TEXT NOT NULL,
  secret TEXT NOT NULL,             -- sealed: signs what is sent
  created_at BIGINT NOT NULL,
  seen_at BIGINT NOT NULL,          -- what happened until then is told, or among its deliveries
  failed_at BIGINT,
  error TEXT
);
CREATE INDEX webhooks_org ON webhooks (org_id);

CREATE TABLE deliveries (
  id TEXT PRIMARY KEY,
  webhook_id TEXT NOT NULL,
  body TEXT NOT NULL,               -- JSON
  tries BIGINT NOT NULL DEFAULT 0,
  due_at BIGINT NOT NULL
);
CREATE INDEX deliveries_due ON deliveries (due_at);
CREATE INDEX deliveries_webhook ON deliveries (webhook_id);

-- What people spent on AI in an organisation
CREATE TABLE ai_days (
  user_id TEXT NOT NULL,
  org_id TEXT NOT NULL,
  day TEXT NOT NULL,                -- in UTC, as 2026-12-28
  editor_type TEXT NOT NULL,
  credits BIGINT NOT NULL,          -- in hundredths
  PRIMARY KEY (user_id, org_id, day, editor_type)
);
CREATE INDEX ai_days_org ON ai_days (org_id, day);

-- What identity providers call an organisation's people and groups
CREATE TABLE scim_links (
  tenant TEXT NOT NULL,
  id TEXT NOT NULL,
  kind TEXT NOT NULL,               -- user, group
  target TEXT NOT NULL,             -- a person's address; a group's kind and id, as in "workspace:ws1001"
  record TEXT NOT NULL,             -- JSON: what the provider says of them
  created_at BIGINT NOT NULL,
  updated_at BIGINT NOT NULL,
  PRIMARY KEY (tenant, id)
);
CREATE UNIQUE INDEX scim_links_target ON scim_links (tenant, kind, target);

CREATE TABLE policy_acks (
  policy_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (policy_id, user_id)
);

CREATE TABLE icons (
  owner TEXT NOT NULL,              -- an organisation or a team
  sha1 TEXT NOT NULL,
  bytes BYTEA NOT NULL,
  PRIMARY KEY (owner, sha1)
);

CREATE TABLE org_log (
  org_id TEXT NOT NULL,
  id BIGINT NOT NULL,               -- counts up in each organisation
  event TEXT NOT NULL,              -- JSON
  PRIMARY KEY (org_id, id)
);

CREATE TABLE teams (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  name TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  visibility TEXT NOT NULL,         -- visible, hidden
  org_access TEXT NOT NULL,         -- what every member of the organisation may: none, viewer, editor
  owner_id TEXT NOT NULL,           -- also among its members
  created_at BIGINT NOT NULL,
  deleted_at BIGINT,
  icon TEXT,
  workspace_id TEXT,
  workspace_access TEXT NOT NULL DEFAULT 'none' -- what people of its workspace may: none, viewer
);
CREATE INDEX teams_org ON teams (org_id);

CREATE TABLE team_members (
  team_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- of somebody in org_people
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
  parent_id TEXT,                   -- null at the top of its team
  name TEXT NOT NULL,
  access TEXT NOT NULL,             -- inherited; limited: only its own members
  created_at BIGINT NOT NULL,
  trashed_at BIGINT
);
CREATE INDEX folders_team ON folders (team_id);

CREATE TABLE folder_members (
  folder_id TEXT NOT NULL,
  email TEXT NOT NULL,              -- of somebody in org_people
  role TEXT NOT NULL,               -- editor, viewer
  PRIMARY KEY (folder_id, email)
);
CREATE INDEX folder_members_email ON folder_members (email);

-- Calls of programs on an organisation's files, and what people asked AI for there.
CREATE TABLE dev_log (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  at BIGINT NOT NULL,
  entry TEXT NOT NULL               -- JSON
);
CREATE INDEX dev_log_org ON dev_log (org_id, at);

CREATE TABLE prompts (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  file_key TEXT NOT NULL,
  feature TEXT NOT NULL,            -- where it was typed
  text TEXT NOT NULL,
  at BIGINT NOT NULL
);
CREATE INDEX prompts_org ON prompts (org_id, at);

-- Shared with people of an organisation or a team. All faces of a file have its id.
CREATE TABLE fonts (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  team_id TEXT,                     -- null: the whole organisation has it
  family TEXT NOT NULL,
  faces TEXT NOT NULL,              -- JSON: its styles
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
  user_id TEXT NOT NULL,             -- who wrote it first
  file_key TEXT,                     -- its key in the cloud, where it is shared
  manifest TEXT,                     -- JSON; null until everything else is there
  expires_at BIGINT,
  updated_at BIGINT NOT NULL
);
CREATE INDEX previews_user ON previews (user_id);
CREATE INDEX previews_file ON previews (file_key);
CREATE INDEX previews_end ON previews (expires_at);

CREATE TABLE preview_files (
  preview_id TEXT NOT NULL,
  name TEXT NOT NULL,                -- "doc", or the hash of a picture
  object TEXT NOT NULL,
  size BIGINT NOT NULL,
  PRIMARY KEY (preview_id, name)
);
CREATE INDEX preview_files_object ON preview_files (object);

-- Private plugins --------------------------------------------------------------------------------------------

CREATE TABLE plugins (
  id TEXT PRIMARY KEY,
  org_id TEXT NOT NULL,
  user_id TEXT NOT NULL,             -- who published the current version
  version BIGINT NOT NULL DEFAULT 0, -- 0 until the first is committed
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
  object TEXT,                       -- null until it is here
  PRIMARY KEY (plugin_id, version, name)
);
CREATE INDEX plugin_parts_object ON plugin_parts (object);
-- Libraries -------------------------------------------------------------------------------------------------
-- A library has the key of the file that it is published from.

CREATE TABLE libraries (
  key TEXT PRIMARY KEY,
  status TEXT NOT NULL,              -- published, unpublished
  scope TEXT NOT NULL,               -- team: for files of its team; org: for all of the organisation's
  latest BIGINT NOT NULL,            -- its newest version
  first_at BIGINT NOT NULL,
  last_at BIGINT NOT NULL,
  counts TEXT NOT NULL,              -- JSON
  moved_in TEXT NOT NULL,            -- JSON: assets that came from other libraries
  collections TEXT NOT NULL          -- JSON: of variables, with their modes
);

CREATE TABLE library_versions (
  library_key TEXT NOT NULL,
  n BIGINT NOT NULL,
  at BIGINT NOT NULL,
  object TEXT NOT NULL,              -- JSON: the list of its assets
  size BIGINT NOT NULL,
  PRIMARY KEY (library_key, n)
);
CREATE INDEX library_versions_object ON library_versions (object);

-- Many small parts may share an object: each has a range of it.
CREATE TABLE library_parts (
  library_key TEXT NOT NULL,
  asset TEXT NOT NULL,               -- empty for a picture
  hash TEXT NOT NULL,                -- of the asset's state, or the picture's bytes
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
  added_by TEXT,                     -- null: every new file of its place has it
  PRIMARY KEY (file_key, library_key)
);
CREATE INDEX enabled_libraries_library ON enabled_libraries (library_key);

-- How libraries are used.
CREATE TABLE library_actions (
  library_key TEXT NOT NULL,
  day TEXT NOT NULL,                 -- in UTC, as 2026-12-28
  asset TEXT NOT NULL,
  type TEXT NOT NULL,                -- component, style, variable
  action TEXT NOT NULL,              -- insert, detach
  file_key TEXT NOT NULL,
  n BIGINT NOT NULL,
  PRIMARY KEY (library_key, day, asset, type, action, file_key)
);
CREATE INDEX library_actions_file ON library_actions (file_key);

-- Lists of actions that were counted: sent again, they aren't.
CREATE TABLE library_batches (
  user_id TEXT NOT NULL,
  id TEXT NOT NULL,
  at BIGINT NOT NULL,
  PRIMARY KEY (user_id, id)
);

-- What each file uses of libraries, as its newest list says.
CREATE TABLE library_usage (
  file_key TEXT NOT NULL,
  library_key TEXT NOT NULL,
  asset TEXT NOT NULL,               -- of a mode: its collection
  type TEXT NOT NULL,                -- component, style, variable, mode
  mode TEXT NOT NULL DEFAULT '',
  n BIGINT NOT NULL,                 -- layers
  PRIMARY KEY (file_key, library_key, type, asset, mode)
);
CREATE INDEX library_usage_library ON library_usage (library_key, type);
