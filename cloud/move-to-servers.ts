import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Db, DbError, placeholders, type Value } from './engines/db.ts'
import { type ObjectStore, openFolderStore } from './engines/object-store.ts'
import { openPostgres } from './engines/postgres.ts'
import { storedSize } from './engines/regional-store.ts'
import { openBucketStore } from './engines/s3.ts'
import { openSqlite } from './engines/sqlite.ts'
import { SettingError, type Settings } from './settings.ts'

/** Number of rows to read at once. It is low because a single row with a change can have a megabyte. */
const ROWS_AT_ONCE = 50
/** Tables that aren't copied: the list of running processes, and unfinished uploads, which clients start again. */
const SKIPPED_TABLES = ['nodes', 'uploads']

/**
 * Copies all data from the data folder to the database and the bucket that the settings name. The folder stays
 * unchanged. The database must be empty, and the service must not be running.
 */
export async function migrateToPostgresAndBucket({
  data,
  database,
  objects,
  printLine,
}: Settings): Promise<void> {
  if (!database || !objects)
    throw new SettingError('MIRELO_CLOUD_DATABASE and MIRELO_CLOUD_OBJECTS name where everything is to go.')
  const schema = await readFile(new URL('./schema.sql', import.meta.url), 'utf8')
  const from = await openSqlite(data, schema).catch((error) => {
    if (error instanceof DbError && error.kind === 'locked')
      throw new SettingError(
        `A service works on ${data}. End it first: what people do meanwhile would stay there.`,
      )
    throw error
  })
  try {
    const to = await openPostgres(database, schema)
    try {
      if (!(await to.reserve(true)))
        throw new SettingError('A service works on the database already. End it first.')
      if (
        (await to.all('SELECT id FROM users LIMIT 1')).length > 0 ||
        (await to.all('SELECT key FROM files LIMIT 1')).length > 0
      )
        throw new SettingError('The database isn’t empty: somebody’s files are there. Nothing was changed.')
      // Copy the objects first. If this is interrupted, the database still has no users, and the move can be started
      // again.
      const count = await copyObjects(
        from,
        openFolderStore(join(data, 'objects')),
        await openBucketStore(objects),
      )
      printLine(`${count} objects are in the bucket.`)
      const tables = await from.all<{ name: string }>(
        "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name",
      )
      const names = tables.map(({ name }) => name).filter((name) => !SKIPPED_TABLES.includes(name))
      await to.tx(async (t) => {
        for (const name of names) {
          await t.all(`DELETE FROM ${name}`)
          await copyTable(from, t, name)
        }
      })
      printLine(
        `${names.length} tables are in the database. The service can start there, with the same MIRELO_CLOUD_KEY: ${join(data, 'key')} holds it.`,
      )
    } finally {
      await to.close()
    }
  } finally {
    await from.close()
  }
}

async function copyTable(from: Db, to: Db, name: string) {
  for (let after = 0; ; ) {
    const rows = await from.all<Record<string, Value> & { place: number }>(
      `SELECT rowid AS place, * FROM ${name} WHERE rowid > $1 ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
      [after],
    )
    for (const { place, ...row } of rows) {
      const columns = Object.keys(row)
      await to.all(
        `INSERT INTO ${name} (${columns.join(', ')}) VALUES ${placeholders(columns.length)}`,
        Object.values(row),
      )
      after = place
    }
    if (rows.length < ROWS_AT_ONCE) return
  }
}

async function copyObjects(db: Db, sourceStore: ObjectStore, targetStore: ObjectStore): Promise<number> {
  let count = 0
  for (let after = ''; ; ) {
    const rows = await db.all<{ id: string; size: number }>(
      'SELECT id, size FROM objects WHERE id > $1 ORDER BY id LIMIT 1000',
      [after],
    )
    for (const { id, size } of rows) {
      after = id
      // Skip objects that are incomplete or missing in the folder, and objects that are already in the bucket.
      const stored = storedSize(id, size)
      if (!(await sourceStore.has(id, stored)) || (await targetStore.has(id, stored))) continue
      await targetStore.put(id, await sourceStore.get(id), stored)
      count++
    }
    if (rows.length < 1000) return count
  }
}
