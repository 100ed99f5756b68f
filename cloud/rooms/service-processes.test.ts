/*
 * Registers a process in a temporary SQLite database beside two hand-written rows, then checks
 * which rooms it may take and that another master key is refused.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { openSqlite } from '../engines/sqlite.ts'
import { registerProcess } from './service-processes.ts'

it('takes over rooms from a process that crashed before the clock was set back', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-nodes-'))
  const db = await openSqlite(folder, await readFile(new URL('../schema.sql', import.meta.url), 'utf8'))
  const hour = 3_600_000
  const enter = (id: string, until: number) =>
    db.all('INSERT INTO nodes (id, address, alive_until) VALUES ($1, $2, $3)', [id, `${id}:1`, until])
  // `renew` accepts at most 20 seconds ahead (twice `DEAD_AFTER_MS`), so it deletes this row but
  // keeps the next, 9 seconds ahead.
  await enter('dead', Date.now() + hour)
  await enter('living', Date.now() + 9000)
  await db.all("INSERT INTO rooms (key, owner) VALUES ('a', 'dead'), ('b', 'living')")
  // `Object.assign` changes `db` itself, so the second registration below passes `reserve` too.
  const nodes = await registerProcess(
    Object.assign(db, { reserve: async () => true }),
    'own:1',
    'k',
    () => {},
  )
  expect([await nodes.otherRoomOwner('a'), await nodes.otherRoomOwner('b')]).toEqual([null, 'living:1'])
  // A process with another master key couldn't verify what the others have signed.
  await expect(registerProcess(db, 'odd:1', 'other', () => {})).rejects.toThrow('MIRELO_CLOUD_KEY')
  // Stops the timers first, as they would query the closed database.
  await nodes.stop()
  await db.close()
  await rm(folder, { recursive: true })
})
