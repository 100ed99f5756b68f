-- Comments and the bell. These go into schema.sql, and as a step into engines/sqlite-worker.mjs, together with the routes.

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
  read_at BIGINT
);
CREATE INDEX notifications_user ON notifications (user_id, updated_at);
