// Runs the SQLite database in a worker thread, so that the service doesn't have to wait for the disk. This file is
// plain JavaScript, because a worker starts without the loader for TypeScript.
import { join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { migrations } from './migrations.mjs'

let write
let read
let lock

function open() {
  const { folder } = workerData
  lock = new Database(join(folder, 'cloud.lock'), { timeout: 0 })
  // Hold this lock until the process ends, even if it crashes.
  lock.pragma('journal_mode = MEMORY')
  lock.exec('BEGIN EXCLUSIVE')
  const path = join(folder, 'cloud.db')
  write = new Database(path)
  write.pragma('journal_mode = WAL')
  write.pragma('synchronous = FULL')
  const version = write.pragma('user_version', { simple: true })
  const newest = migrations.length + 1
  if (version > newest) throw new Error('The database was written by a newer service.')
  if (version < newest)
    write.transaction(() => {
      for (const sql of version === 0 ? [workerData.schema] : migrations.slice(version - 1))
        write.exec(withoutKnown(sql))
      write.pragma(`user_version = ${newest}`)
    })()
  read = new Database(path, { readonly: true })
}

/**
 * Removes `ADD COLUMN IF NOT EXISTS` for columns that exist already. PostgreSQL does this by itself, SQLite doesn't
 * support it.
 */
const withoutKnown = (sql) =>
  sql.replace(
    /(ALTER TABLE (\w+) ADD COLUMN) IF NOT EXISTS (\w+)([^;]*;?)/g,
    (_, add, table, column, rest) =>
      write.pragma(`table_info(${table})`).some(({ name }) => name === column)
        ? ''
        : `${add} ${column}${rest}`,
  )

const known = { read: new Map(), write: new Map() }

function run(on, sql, args) {
  // A full disk can make SQLite roll back a transaction by itself. The statements that follow mustn't be stored without
  // the previous ones.
  if (on === 'inside' && !write.inTransaction) throw new Error('The transaction was taken back')
  const statements = on === 'read' ? known.read : known.write
  let statement = statements.get(sql)
  if (!statement) {
    statement = (on === 'read' ? read : write).prepare(sql)
    if (statements.size > 2000) statements.clear()
    statements.set(sql, statement)
  }
  const values = {}
  args.forEach((value, i) => {
    values[i + 1] = typeof value === 'boolean' ? Number(value) : value
  })
  const given = args.length > 0 ? [values] : []
  if (statement.reader) return statement.all(...given)
  statement.run(...given)
  return []
}

const KINDS = {
  SQLITE_CONSTRAINT_UNIQUE: 'unique',
  SQLITE_CONSTRAINT_PRIMARYKEY: 'unique',
  SQLITE_FULL: 'full',
  SQLITE_BUSY: 'locked',
}

parentPort.on('message', ({ id, on, sql, args }) => {
  try {
    if (on === 'open') open()
    else if (on === 'close') for (const database of [read, write, lock]) database.close()
    else return parentPort.postMessage({ id, rows: run(on, sql, args) })
    parentPort.postMessage({ id })
  } catch (error) {
    parentPort.postMessage({ id, error: { kind: KINDS[error.code] ?? 'other', message: error.message } })
  }
})
