/**
 * Database migrations since the first version of schema.sql. `migrations[n]` updates a database from version n + 1 to
 * n + 2. Add new ones at the end, and never change an existing one, because databases have already run it. A test
 * checks that all of them together result in the tables of schema.sql.
 */
export const migrations = [
  `ALTER TABLE rooms ADD COLUMN bytes BIGINT NOT NULL DEFAULT 0;
   UPDATE rooms SET bytes = (SELECT COALESCE(SUM(length(f.bytes)), 0) FROM frames f WHERE f.room = rooms.key)`,
  `CREATE TABLE comments (
     file_key TEXT NOT NULL,
     id TEXT NOT NULL,
     thread_id TEXT NOT NULL,
     user_id TEXT NOT NULL,
     message TEXT NOT NULL,
     meta TEXT,
     mentions TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     edited_at BIGINT,
     number BIGINT,
     anchor TEXT,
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
     at BIGINT NOT NULL,
     PRIMARY KEY (file_key, thread_id, user_id)
   );
   CREATE TABLE notifications (
     id TEXT PRIMARY KEY,
     user_id TEXT NOT NULL,
     kind TEXT NOT NULL,
     count BIGINT NOT NULL DEFAULT 1,
     file_key TEXT,
     thread_id TEXT,
     actor_id TEXT,
     role TEXT,
     state TEXT,
     text TEXT,
     created_at BIGINT NOT NULL,
     updated_at BIGINT NOT NULL,
     read_at BIGINT
   );
   CREATE INDEX notifications_user ON notifications (user_id, updated_at);
   CREATE TABLE notification_prefs (
     user_id TEXT PRIMARY KEY,
     prefs TEXT NOT NULL
   );`,
  `CREATE TABLE orgs (
     id TEXT PRIMARY KEY,
     name TEXT NOT NULL,
     settings TEXT NOT NULL,
     created_by TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     deleted_at BIGINT
   );
   CREATE INDEX orgs_maker ON orgs (created_by);
   CREATE TABLE org_people (
     org_id TEXT NOT NULL,
     email TEXT NOT NULL,
     user_id TEXT,
     role TEXT NOT NULL,
     seat TEXT NOT NULL,
     joined_at BIGINT NOT NULL,
     PRIMARY KEY (org_id, email)
   );
   CREATE INDEX org_people_user ON org_people (user_id);
   CREATE INDEX org_people_email ON org_people (email);
   CREATE TABLE org_log (
     org_id TEXT NOT NULL,
     id BIGINT NOT NULL,
     event TEXT NOT NULL,
     PRIMARY KEY (org_id, id)
   );
   CREATE TABLE teams (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     name TEXT NOT NULL,
     description TEXT NOT NULL DEFAULT '',
     visibility TEXT NOT NULL,
     org_access TEXT NOT NULL,
     owner_id TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     deleted_at BIGINT
   );
   CREATE INDEX teams_org ON teams (org_id);
   CREATE TABLE team_members (
     team_id TEXT NOT NULL,
     email TEXT NOT NULL,
     role TEXT NOT NULL,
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
     parent_id TEXT,
     name TEXT NOT NULL,
     access TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     trashed_at BIGINT
   );
   CREATE INDEX folders_team ON folders (team_id);
   CREATE TABLE folder_members (
     folder_id TEXT NOT NULL,
     email TEXT NOT NULL,
     role TEXT NOT NULL,
     PRIMARY KEY (folder_id, email)
   );
   CREATE INDEX folder_members_email ON folder_members (email);`,
  `ALTER TABLE files ADD COLUMN org_id TEXT;
   ALTER TABLE files ADD COLUMN folder_id TEXT;
   CREATE INDEX files_org ON files (org_id);
   CREATE INDEX files_folder ON files (folder_id);`,
  `ALTER TABLE users ADD COLUMN language TEXT NOT NULL DEFAULT '';
   ALTER TABLE notifications ADD COLUMN letter_at BIGINT;
   CREATE INDEX notifications_letter ON notifications (letter_at);`,
  `CREATE TABLE branches (
     key TEXT PRIMARY KEY,
     created_by TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     status TEXT NOT NULL,
     base_seq BIGINT NOT NULL,
     archived_at BIGINT,
     merged_at BIGINT,
     merged_by TEXT,
     merge_version TEXT,
     review TEXT
   );
   CREATE TABLE branch_bases (
     branch TEXT NOT NULL,
     seq BIGINT NOT NULL,
     object TEXT NOT NULL,
     size BIGINT NOT NULL,
     PRIMARY KEY (branch, seq)
   );
   CREATE INDEX branch_bases_object ON branch_bases (object);`,
  `ALTER TABLE orgs ADD COLUMN icon TEXT;
   ALTER TABLE orgs ADD COLUMN idle_ms BIGINT;
   ALTER TABLE orgs ADD COLUMN gates TEXT;
   ALTER TABLE org_people ADD COLUMN workspace_id TEXT;
   ALTER TABLE org_people ADD COLUMN billing_group_id TEXT;
   ALTER TABLE org_people ADD COLUMN expires_at BIGINT;
   ALTER TABLE org_people ADD COLUMN idp TEXT;
   ALTER TABLE teams ADD COLUMN icon TEXT;
   ALTER TABLE teams ADD COLUMN workspace_id TEXT;
   ALTER TABLE teams ADD COLUMN workspace_access TEXT NOT NULL DEFAULT 'none';
   ALTER TABLE files ADD COLUMN left_by TEXT;
   CREATE TABLE org_parts (
     org_id TEXT NOT NULL,
     part TEXT NOT NULL,
     value TEXT NOT NULL,
     PRIMARY KEY (org_id, part)
   );
   CREATE TABLE policy_acks (
     policy_id TEXT NOT NULL,
     user_id TEXT NOT NULL,
     at BIGINT NOT NULL,
     PRIMARY KEY (policy_id, user_id)
   );
   CREATE TABLE icons (
     owner TEXT NOT NULL,
     sha1 TEXT NOT NULL,
     bytes BYTEA NOT NULL,
     PRIMARY KEY (owner, sha1)
   );`,
  `CREATE TABLE previews (
     id TEXT PRIMARY KEY,
     user_id TEXT NOT NULL,
     file_key TEXT,
     manifest TEXT,
     expires_at BIGINT,
     updated_at BIGINT NOT NULL
   );
   CREATE INDEX previews_user ON previews (user_id);
   CREATE INDEX previews_file ON previews (file_key);
   CREATE INDEX previews_end ON previews (expires_at);
   
   CREATE TABLE preview_files (
     preview_id TEXT NOT NULL,
     name TEXT NOT NULL,
     object TEXT NOT NULL,
     size BIGINT NOT NULL,
     PRIMARY KEY (preview_id, name)
   );
   CREATE INDEX preview_files_object ON preview_files (object);`,
  `CREATE TABLE exclusions (
     file_key TEXT NOT NULL,
     user_id TEXT NOT NULL,
     PRIMARY KEY (file_key, user_id)
   );`,
  `ALTER TABLE nodes ADD COLUMN key_name TEXT NOT NULL DEFAULT ''`,
  `CREATE TABLE plugins (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     user_id TEXT NOT NULL,
     version BIGINT NOT NULL DEFAULT 0,
     created_at BIGINT NOT NULL,
     updated_at BIGINT NOT NULL
   );
   CREATE INDEX plugins_org ON plugins (org_id);
   CREATE TABLE plugin_versions (
     plugin_id TEXT NOT NULL,
     version BIGINT NOT NULL,
     user_id TEXT NOT NULL,
     record TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     PRIMARY KEY (plugin_id, version)
   );
   CREATE TABLE plugin_parts (
     plugin_id TEXT NOT NULL,
     version BIGINT NOT NULL,
     name TEXT NOT NULL,
     sha1 TEXT NOT NULL,
     size BIGINT NOT NULL,
     object TEXT,
     PRIMARY KEY (plugin_id, version, name)
   );
   CREATE INDEX plugin_parts_object ON plugin_parts (object);`,
  `CREATE TABLE org_names (
     kind TEXT NOT NULL,
     name TEXT NOT NULL,
     org_id TEXT NOT NULL,
     PRIMARY KEY (kind, name)
   );
   CREATE INDEX org_names_org ON org_names (org_id);`,
  `CREATE TABLE group_people (
     group_id TEXT NOT NULL,
     org_id TEXT NOT NULL,
     email TEXT NOT NULL,
     PRIMARY KEY (group_id, email)
   );
   CREATE INDEX group_people_email ON group_people (email);
   CREATE TABLE group_places (
     place_id TEXT NOT NULL,
     group_id TEXT NOT NULL,
     role TEXT NOT NULL,
     admin BIGINT NOT NULL DEFAULT 0,
     PRIMARY KEY (place_id, group_id)
   );
   CREATE INDEX group_places_group ON group_places (group_id);`,
  `CREATE TABLE fonts (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     team_id TEXT,
     family TEXT NOT NULL,
     faces TEXT NOT NULL,
     sha1 TEXT NOT NULL,
     format TEXT NOT NULL,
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
   CREATE INDEX fonts_uploader ON fonts (uploaded_by);`,
  `CREATE TABLE libraries (
     key TEXT PRIMARY KEY,
     status TEXT NOT NULL,
     scope TEXT NOT NULL,
     latest BIGINT NOT NULL,
     first_at BIGINT NOT NULL,
     last_at BIGINT NOT NULL,
     counts TEXT NOT NULL,
     moved_in TEXT NOT NULL,
     collections TEXT NOT NULL
   );
   CREATE TABLE library_versions (
     library_key TEXT NOT NULL,
     n BIGINT NOT NULL,
     at BIGINT NOT NULL,
     object TEXT NOT NULL,
     size BIGINT NOT NULL,
     PRIMARY KEY (library_key, n)
   );
   CREATE INDEX library_versions_object ON library_versions (object);
   CREATE TABLE library_parts (
     library_key TEXT NOT NULL,
     asset TEXT NOT NULL,
     hash TEXT NOT NULL,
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
     added_by TEXT,
     PRIMARY KEY (file_key, library_key)
   );
   CREATE INDEX enabled_libraries_library ON enabled_libraries (library_key);`,
  `CREATE TABLE org_tokens (
     hash TEXT PRIMARY KEY,
     id TEXT NOT NULL,
     org_id TEXT NOT NULL,
     last_used_at BIGINT
   );
   CREATE INDEX org_tokens_org ON org_tokens (org_id);
   CREATE TABLE scim_links (
     tenant TEXT NOT NULL,
     id TEXT NOT NULL,
     kind TEXT NOT NULL,
     target TEXT NOT NULL,
     record TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     updated_at BIGINT NOT NULL,
     PRIMARY KEY (tenant, id)
   );
   CREATE UNIQUE INDEX scim_links_target ON scim_links (tenant, kind, target);`,
  `CREATE TABLE library_actions (
     library_key TEXT NOT NULL,
     day TEXT NOT NULL,
     asset TEXT NOT NULL,
     type TEXT NOT NULL,
     action TEXT NOT NULL,
     file_key TEXT NOT NULL,
     n BIGINT NOT NULL,
     PRIMARY KEY (library_key, day, asset, type, action, file_key)
   );
   CREATE INDEX library_actions_file ON library_actions (file_key);
   CREATE TABLE library_batches (
     user_id TEXT NOT NULL,
     id TEXT NOT NULL,
     at BIGINT NOT NULL,
     PRIMARY KEY (user_id, id)
   );
   CREATE TABLE library_usage (
     file_key TEXT NOT NULL,
     library_key TEXT NOT NULL,
     asset TEXT NOT NULL,
     type TEXT NOT NULL,
     mode TEXT NOT NULL DEFAULT '',
     n BIGINT NOT NULL,
     PRIMARY KEY (file_key, library_key, type, asset, mode)
   );
   CREATE INDEX library_usage_library ON library_usage (library_key, type);`,
  'ALTER TABLE orgs ADD COLUMN networks TEXT',
  `CREATE TABLE dev_log (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     at BIGINT NOT NULL,
     entry TEXT NOT NULL
   );
   CREATE INDEX dev_log_org ON dev_log (org_id, at);
   CREATE TABLE prompts (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     user_id TEXT NOT NULL,
     file_key TEXT NOT NULL,
     feature TEXT NOT NULL,
     text TEXT NOT NULL,
     at BIGINT NOT NULL
   );
   CREATE INDEX prompts_org ON prompts (org_id, at);`,
  'CREATE TABLE server_parts (part TEXT PRIMARY KEY, value TEXT NOT NULL)',
  `CREATE TABLE webhooks (
     id TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     event TEXT NOT NULL,
     url TEXT NOT NULL,
     secret TEXT NOT NULL,
     created_at BIGINT NOT NULL,
     seen_at BIGINT NOT NULL,
     failed_at BIGINT,
     error TEXT
   );
   CREATE INDEX webhooks_org ON webhooks (org_id);
   CREATE TABLE deliveries (
     id TEXT PRIMARY KEY,
     webhook_id TEXT NOT NULL,
     body TEXT NOT NULL,
     tries BIGINT NOT NULL DEFAULT 0,
     due_at BIGINT NOT NULL
   );
   CREATE INDEX deliveries_due ON deliveries (due_at);
   CREATE INDEX deliveries_webhook ON deliveries (webhook_id);
   CREATE TABLE ai_days (
     user_id TEXT NOT NULL,
     org_id TEXT NOT NULL,
     day TEXT NOT NULL,
     editor_type TEXT NOT NULL,
     credits BIGINT NOT NULL,
     PRIMARY KEY (user_id, org_id, day, editor_type)
   );
   CREATE INDEX ai_days_org ON ai_days (org_id, day);`,
  `ALTER TABLE orgs ADD COLUMN place TEXT NOT NULL DEFAULT '';
   ALTER TABLE frames ADD COLUMN key_name TEXT;
   ALTER TABLE rooms ADD COLUMN key_name TEXT;
   CREATE TABLE data_keys (
     name TEXT PRIMARY KEY,
     org_id TEXT NOT NULL,
     sealed TEXT NOT NULL
   );
   CREATE INDEX data_keys_org ON data_keys (org_id);`,
  'ALTER TABLE org_people ADD COLUMN offered TEXT',
  `ALTER TABLE objects ADD COLUMN arriving_for TEXT;
   CREATE INDEX objects_arriving ON objects (arriving_for) WHERE arriving_for IS NOT NULL;
   CREATE INDEX plugin_versions_user ON plugin_versions (user_id);`,
  // At first, these changes had no migration. Databases that were created at that time contain them already.
  `ALTER TABLE objects ADD COLUMN IF NOT EXISTS lost_at BIGINT;
   CREATE TABLE IF NOT EXISTS hand_off (
     file_key TEXT NOT NULL,
     kind TEXT NOT NULL,
     id TEXT NOT NULL,
     node_id TEXT NOT NULL,
     record TEXT NOT NULL,
     PRIMARY KEY (file_key, kind, id)
   );
   CREATE TABLE IF NOT EXISTS status_readers (
     file_key TEXT NOT NULL,
     user_id TEXT NOT NULL,
     viewed_at BIGINT,
     notify BIGINT,
     PRIMARY KEY (file_key, user_id)
   );
   CREATE TABLE IF NOT EXISTS prototype_members (
     file_key TEXT NOT NULL,
     email TEXT NOT NULL,
     user_id TEXT,
     created_at BIGINT NOT NULL,
     PRIMARY KEY (file_key, email)
   );
   CREATE INDEX IF NOT EXISTS prototype_members_email ON prototype_members (email);`,
  'ALTER TABLE notifications ADD COLUMN about TEXT',
  'ALTER TABLE auth_sessions ADD COLUMN ended_at BIGINT',
]
