/**
 * Defines the tables of the SQLite store, with frames kept in key order so that reading one file
 * by `seq` needs no sort.
 */
export const TABLES = `
  create table if not exists snapshots (file text primary key, seq integer, message blob);
  create table if not exists frames (
    file text, seq integer, session integer, batch integer, kind text, hlc text, wall real, message blob,
    primary key (file, seq)
  ) without rowid;
`
