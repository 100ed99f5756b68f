/*
 * Exercises the storage layer under a running service: transactions, upgrades of old tables, a
 * full disk, stored objects, signatures and the master key. One service is started on a temporary
 * folder and shared by the tests, so rows, faults and files that one test leaves are met by the
 * next. The order therefore matters: the first test expects an empty `revs`, and the last one
 * changes that table. Tests of upgrades and objects make folders of their own. An environment
 * variable switches from SQLite to PostgreSQL, and a few tests run with only one of them.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openVault } from '../secrets.ts'
import { ensureDatabaseForFolder, startTestCloud, type TestCloud } from '../testing/service.ts'
import type { Db } from './db.ts'
import { migrations } from './migrations.mjs'
import { openFolderStore } from './object-store.ts'
import { openPostgres } from './postgres.ts'
import { openSqlite } from './sqlite.ts'

let data: string
let cloud: TestCloud
beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'mirelo-engines-'))
  // an incomplete upload, as a killed service leaves it
  await mkdir(join(data, 'objects', 'new'), { recursive: true })
  // Written before the service starts, because a later test checks that the start itself removed
  // it.
  await writeFile(join(data, 'objects', 'new', 'half'), 'half')
  cloud = await startTestCloud({ data })
})
afterAll(async () => {
  await cloud.stop()
  await rm(data, { recursive: true, force: true })
})

/** Runs a test only if the database is in the data folder. */
const inFolder = it.skipIf(process.env.MIRELO_TEST_DATABASE)

/**
 * The first call for a scope stores 1 and each later one adds 1, so a lost update shows as a
 * number that is too low.
 */
const raise = 'INSERT INTO revs (scope, n) VALUES ($1, 1) ON CONFLICT (scope) DO UPDATE SET n = revs.n + 1'

it('commits a transaction completely or not at all, while others read the previous state', async () => {
  const { db } = cloud.service
  const count = async () => (await db.all<{ n: number }>('SELECT count(*) AS n FROM revs'))[0].n
  // The count goes through `db`, not `t`, while the transaction is open, so it must neither see
  // row `a` nor wait for the end: waiting would hang, as the transaction itself awaits the count.
  const failing = db.tx(async (t) => {
    await t.all(raise, ['a'])
    expect(await count()).toBe(0)
    await t.all(raise, ['b'])
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  await Promise.all(Array.from({ length: 20 }, () => db.tx((t) => t.all(raise, ['c']))))
  // The exact list proves two things: `a` and `b` were rolled back, and none of the 20 concurrent
  // additions overwrote another.
  expect(await db.all('SELECT * FROM revs')).toEqual([{ scope: 'c', n: 20 }])
})

inFolder('stores nothing of a transaction that a full disk has rolled back', async () => {
  const { db } = cloud.service
  // The ROLLBACK ends the transaction behind the back of `tx`, as the database does when the disk
  // is full. The second statement was sent without waiting, so it would otherwise run outside any
  // transaction and be stored on its own.
  const ended = db.tx((t) => Promise.all([t.all('ROLLBACK'), t.all(raise, ['d'])]))
  await expect(ended).rejects.toThrow('taken back')
  expect(await db.all("SELECT * FROM revs WHERE scope = 'd'")).toEqual([])
})

it('runs conflicting transactions one after another', async () => {
  const { db } = cloud.service
  const add = () =>
    db.tx(async (t) => {
      // The new row depends on what was read. Two transactions that both count 3 would both insert
      // `read-3`, so one has to run again and count 4. Twelve of them in a row use the numbers 0
      // to 11.
      const [{ n }] = await t.all<{ n: number }>("SELECT COUNT(*) AS n FROM revs WHERE scope LIKE 'read-%'")
      await t.all('INSERT INTO revs (scope, n) VALUES ($1, $2)', [`read-${n}`, n])
    })
  await Promise.all(Array.from({ length: 12 }, add))
  expect(await db.all("SELECT MAX(n) AS n FROM revs WHERE scope LIKE 'read-%'")).toEqual([{ n: 11 }])
  // After an error, the statements before it aren't stored either.
  const half = db.tx(async (t) => {
    await t.all(raise, ['half'])
    // `read-0` exists since the twelve transactions above, so this insert fails after `half` was
    // written.
    await t.all("INSERT INTO revs (scope, n) VALUES ('read-0', 0)")
  })
  await expect(half).rejects.toMatchObject({ kind: 'unique' })
  expect(await db.all("SELECT * FROM revs WHERE scope = 'half'")).toEqual([])
})

inFolder('lets only one process use a folder, and deletes incomplete objects', async () => {
  // Must run before another test stores an object in this folder. The list is empty only if the
  // `new` folder has gone along with its file.
  expect(await readdir(join(data, 'objects'))).toEqual([])
  await expect(startTestCloud({ data })).rejects.toThrow('Another service works on')
})

const [newestTables, firstTables] = await Promise.all(
  ['../schema.sql', '../testing/first.sql'].map((path) => readFile(new URL(path, import.meta.url), 'utf8')),
)

/**
 * Opening also upgrades: given the newest tables, a folder with an older database is brought up to
 * them.
 */
async function openTables(folder: string, tables: string): Promise<Db> {
  const servers = await ensureDatabaseForFolder(folder)
  return servers ? openPostgres(servers.database, tables) : openSqlite(folder, tables)
}

/** Returns all columns and indexes, as the database itself describes them. */
async function shapeOf(db: Db): Promise<string[]> {
  const rows = await db.all(
    process.env.MIRELO_TEST_DATABASE
      ? `SELECT table_name AS of, column_name AS name, data_type AS type, is_nullable AS empty,
           column_default AS first, collation_name AS words
         FROM information_schema.columns WHERE table_schema = 'public'
         UNION ALL SELECT tablename, indexname, indexdef, '', '', '' FROM pg_indexes WHERE schemaname = 'public'`
      : `SELECT m.name AS of, c.name, c.type, c."notnull" AS needed, c.dflt_value AS first, c.pk
         FROM sqlite_master m, pragma_table_info(m.name) c WHERE m.type = 'table'
         UNION ALL SELECT tbl_name, name, sql, '', '', '' FROM sqlite_master WHERE type = 'index'`,
  )
  // Only the values are compared, as text. Spaces are collapsed because the SQL of an index may be
  // laid out differently, and the rows are sorted because a migrated table can have its columns in
  // another order than a new one.
  return rows.map((row) => Object.values(row).join(' ').replace(/\s+/g, ' ')).sort()
}

// `made` is how many migrations run before the rows are inserted. With none, the upgrade has to
// add up the frames of `busy`: 2 × 100 = 200 bytes. With 25, the rows arrive after the step that
// sums them, so `bytes` stays 0.
it.each([
  { which: 'of the first version', made: 0, version: 1, bytes: 200 },
  { which: 'from when some tables had no migration', made: 25, version: 25, bytes: 0 },
])('updates a database $which to the current tables', async ({ made, version, bytes }) => {
  const [old, fresh] = await Promise.all(
    ['old', 'new'].map((name) => mkdtemp(join(tmpdir(), `mirelo-${name}-`))),
  )
  const before = await openTables(old, [firstTables, ...migrations.slice(0, made)].join(';\n'))
  await before.all("INSERT INTO rooms (key, head) VALUES ('busy', 2), ('empty', 0)")
  for (const seq of [1, 2])
    await before.all(
      "INSERT INTO frames (room, seq, session, batch, user_id, at, bytes) VALUES ('busy', $1, 1, 1, '', 0, $2)",
      [seq, new Uint8Array(100)],
    )
  await before.all(
    process.env.MIRELO_TEST_DATABASE
      ? `UPDATE schema_version SET n = ${version}`
      : `PRAGMA user_version = ${version}`,
  )
  await before.close()

  const [after, today] = await Promise.all([old, fresh].map((folder) => openTables(folder, newestTables)))
  expect(await shapeOf(after)).toEqual(await shapeOf(today))
  expect(await after.all('SELECT key, bytes FROM rooms ORDER BY key')).toEqual([
    { key: 'busy', bytes },
    { key: 'empty', bytes: 0 },
  ])
  await Promise.all([after.close(), today.close()])
  await Promise.all([old, fresh].map((folder) => rm(folder, { recursive: true })))
})

it('reports a full disk, continues to read, and writes again when there is space', async () => {
  await cloud.call(null, 'POST /dev/fault', { body: { full: true } })
  const name = 'n'.repeat(100)
  const statuses: number[] = []
  // The first writes may still find space, so accounts with long names are added until one is
  // refused. The limit of 60 lets the test fail instead of running forever.
  for (let i = 0; i < 60 && !statuses.includes(503); i++)
    statuses.push(
      (await cloud.call(null, 'POST /dev/token', { body: { email: `${i}@example.com`, name } })).status,
    )
  expect(statuses).toContain(503)
  expect((await cloud.call('owner', 'GET /me')).status).toBe(200)
  // This form is sent by a browser, so the refusal has to be a readable page with the same status.
  const signUp = await cloud.call(null, 'POST /auth/sign-up', {
    query: { port: '4321', state: 's', challenge: 'c'.repeat(43) },
    body: { email: 'late@example.com', password: 'correct horse', name },
  })
  expect([signUp.status, signUp.text]).toEqual([503, expect.stringContaining('no room left')])
  expect(signUp.headers.get('content-type')).toContain('text/html')
  // An empty body lifts the fault, which the following tests on the shared service need.
  await cloud.call(null, 'POST /dev/fault', { body: {} })
  expect((await cloud.call(null, 'POST /dev/token', { body: { email: 'after@example.com' } })).status).toBe(
    200,
  )
})

it('stores an object completely or not at all', async () => {
  const folder = join(data, 'tried')
  const objects = openFolderStore(folder)
  const bytes = async function* (...parts: string[]) {
    for (const part of parts) yield Buffer.from(part)
  }
  const read = async (id: string, range?: { start: number; end: number }) =>
    Buffer.concat(await (await objects.get(id, range)).toArray()).toString()
  await objects.put('one', bytes('abc', 'def'), 6)
  await objects.copy('one', 'two')
  await objects.drop('one')
  // The original is dropped first, so the copy must stand on its own. `end` is inclusive: 1 to 3
  // of `abcdef` is `bcd`.
  expect([await read('two'), await read('two', { start: 1, end: 3 })]).toEqual(['abcdef', 'bcd'])
  await expect(objects.get('one')).rejects.toThrow()
  // Six bytes arrive, so one announced size is too small and the other too large. Neither may
  // leave an object or a remnant in `new`.
  for (const size of [5, 7])
    await expect(objects.put('cut', bytes('abc', 'def'), size)).rejects.toThrow('announced')
  await expect(objects.get('cut')).rejects.toThrow()
  expect(await readdir(join(folder, 'new'))).toEqual([])

  // Part 2 arrives before part 1, yet the result is `ab`: parts are joined by number, not by
  // arrival.
  await objects.parts.put('up', 2, bytes('b'), 1)
  await objects.parts.put('up', 1, bytes('a'), 1)
  await objects.parts.join('up', 2, 'joined', 2)
  await objects.parts.drop('up')
  expect(await read('joined')).toBe('ab')
})

it('accepts only its own signatures, for the same purpose, until they expire', () => {
  const { vault } = cloud.service
  const text = vault.sign('pass', ['ada', 1], 1000)
  expect(vault.check('pass', text, 999)).toEqual(['ada', 1])
  const [body, signature] = text.split('.')
  // A changed body with a distant expiry, under the genuine signature of another body.
  const forged = `${Buffer.from(JSON.stringify([9e15, ['eve', 1]])).toString('base64url')}.${signature}`
  // In turn: expired exactly at its limit, another purpose, a forged body, no signature, and no
  // text.
  for (const [purpose, given, now] of [
    ['pass', text, 1000],
    ['peer', text, 999],
    ['pass', forged, 999],
    ['pass', body, 999],
    ['pass', '', 999],
  ] as const)
    expect(vault.check(purpose, given, now)).toBeNull()
  expect(vault.open(vault.encrypt('secret'))).toBe('secret')
  // Equal secrets must not be recognisable by their encrypted form.
  expect(vault.encrypt('secret')).not.toBe(vault.encrypt('secret'))
})

it('rejects an incomplete master key, with which anybody could forge signatures', async () => {
  const path = join(data, 'key')
  const key = await readFile(path, 'utf8')
  for (const damaged of ['', key.slice(1)]) {
    await writeFile(path, damaged)
    await expect(openVault(data, null)).rejects.toThrow('holds no key')
  }
  // A trailing line break, as editors add it, is tolerated. This also restores the key, and the
  // check below proves that it is still the one the running service signs with.
  await writeFile(path, `${key}\n`)
  const text = cloud.service.vault.sign('pass', 'ada', 1)
  expect((await openVault(data, null)).check('pass', text, 0)).toBe('ada')
})

it.skipIf(!process.env.MIRELO_TEST_DATABASE)(
  'continues to work while a newer version adds a column',
  async () => {
    const { db } = cloud.service
    const read = () => db.all("SELECT * FROM revs WHERE scope = 'none'")
    // more queries than there are connections, so that each connection has prepared the statement
    const often = () => Promise.all(Array.from({ length: 40 }, read))
    // PostgreSQL refuses a prepared `SELECT *` once the table has another column, so the second
    // round meets that error on connections that prepared it here.
    await often()
    await db.all('ALTER TABLE revs ADD COLUMN newer BIGINT')
    await often()
    // Inside a transaction, such an error would abort the whole transaction, not just the one
    // statement.
    expect(await db.tx((t) => t.all("SELECT * FROM revs WHERE scope = 'none'"))).toEqual([])
  },
)
