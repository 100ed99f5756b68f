/*
 * Runs one long scenario on real folders: Ada and Ben share a file, the service is stopped and
 * backed up, Ben draws once more, and then the backup replaces the newer data. Eve joins the
 * restored service and draws before Ada and Ben return with their old workspaces. The test then
 * compares what each of them sees. `service` points to whichever instance runs at the moment, and
 * clean-up functions collect in `ends`.
 */
import { cp, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import pg from 'pg'
import { afterEach, expect, it, vi } from 'vitest'
import { createTestDevice } from '../../src/store/cloud/test-device.ts'
import { type RunningService, startService } from '../start.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud } from '../testing/service.ts'
import { findFreePort } from '../testing/service-process.ts'

// Tests a service that was restored from a backup. It doesn't know the changes that were made after the backup, and
// uses their numbers again for new ones.

const ends: (() => Promise<unknown>)[] = []
// Runs in reverse order, so that devices end before the service stops and the folder is removed
// last. `splice(0)` empties the list, so no function runs twice.
afterEach(async () => {
  for (const end of ends.splice(0).toReversed()) await end()
})
/**
 * Repeats a check until it no longer throws, because changes reach other devices with a delay.
 */
const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check)

/** Copies the database on its server, if the service uses one. Its backup is a second database there. */
async function copyDatabase(address: string | null, from: string, to: string) {
  if (!address) return
  const name = new URL(address).pathname.slice(1)
  // Connects to the `postgres` database, since PostgreSQL can't drop or copy a database through a
  // connection to that same database.
  const admin = new pg.Client({ connectionString: String(new URL('/postgres', address)) })
  await admin.connect()
  await admin.query(`DROP DATABASE IF EXISTS ${name}${to} WITH (FORCE)`)
  // PostgreSQL refuses to copy a database that others are connected to. The service must therefore
  // be stopped before this function is called.
  await admin.query(`CREATE DATABASE ${name}${to} TEMPLATE ${name}${from}`)
  await admin.end()
}

it('gives clients the restored state, and keeps their later work in copies', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-restored-'))
  ends.push(() => rm(folder, { recursive: true, force: true }))
  const [data, backup] = [join(folder, 'data'), join(folder, 'backup')]
  const cloud = await startTestCloud({ data, port: await findFreePort() })
  const { origin, settings } = cloud.service
  let service: RunningService = cloud.service as RunningService
  ends.push(() => service.stop())

  const people = {
    ada: await createTestUser(cloud),
    ben: await createTestUser(cloud),
    eve: await createTestUser(cloud),
  }
  // Eve logs in now although she joins last: her account and token must be part of the backup to
  // be known afterwards.
  const tokens = {
    ada: await people.ada.login(),
    ben: await people.ben.login(),
    eve: await people.eve.login(),
  }
  const at = async (
    who: keyof typeof people,
    workspace?: string,
    first?: (made: Awaited<ReturnType<typeof createTestDevice>>) => unknown,
  ) => {
    const made = await createTestDevice(origin, { live: true, folder: workspace })
    ends.push(() => made.end().catch(() => {}))
    // Runs before signing in, so a device can change its files while it has no session.
    await first?.(made)
    await made.signIn(tokens[who])
    return made
  }
  const ada = await at('ada')
  const { fileKey } = await ada.api.workspace.createFile({ name: 'Plan' })
  await soon(() => expect(ada.links.connectionOf(fileKey)?.connection).toBe('live'))
  await ada.multiplayer.setLinkAccess(fileKey, 'editor')
  const { key } = ada.links.record(fileKey)!
  const ben = await at('ben')
  const { fileKey: bens } = await ben.multiplayer.openShared(key)
  await ada.draw(fileKey, 'Before')
  await soon(async () => expect(await ben.layers(bens)).toEqual(['Before']))

  await service.stop()
  await cp(data, backup, { recursive: true })
  await copyDatabase(settings.database, '', '_backup')
  service = await startService(settings)
  for (const { links } of [ada, ben]) links.reconnectOfflineFiles()
  await soon(() => expect(ben.links.connectionOf(bens)?.connection).toBe('live'))
  const numbers = [ben.links.connectionOf(bens)!.sessionID]
  await ben.draw(bens, 'Ben’s')
  await soon(async () => expect(await ada.layers(fileKey)).toEqual(['Before', 'Ben’s']))
  // Quitting returns the workspace folders, which later devices open again. Ben's layer is in
  // both, but not in the backup.
  const folders = [await ada.quit(), await ben.quit()]

  await service.stop()
  // Removes the newer data first, so that no file written after the backup remains among the
  // restored ones.
  await rm(data, { recursive: true })
  // in reality, restoring a service takes longer than two seconds: as many clients joined, and each got the next number
  await new Promise((done) => setTimeout(done, 2000))
  await cp(backup, data, { recursive: true })
  await copyDatabase(settings.database, '_backup', '')
  service = await startService(settings)
  const eve = await at('eve')
  const { fileKey: eves } = await eve.multiplayer.openShared(key)
  await soon(() => expect(eve.links.connectionOf(eves)?.connection).toBe('live'))
  numbers.push(eve.links.connectionOf(eves)!.sessionID)
  expect(numbers[1]).toBeGreaterThan(numbers[0]!)
  // Ben made one change after the backup and Eve makes two, so the restored service ends up with
  // more changes than Ada and Ben have seen, but different ones.
  for (const name of ['Eve’s', 'Eve’s too']) await eve.draw(eves, name)
  await soon(async () => expect(await eve.links.hasUnsentChanges(eves)).toBe(false))

  for (const [i, who] of (['ada', 'ben'] as const).entries()) {
    const again = await at(who, folders[i], (made) => made.draw([fileKey, bens][i]!, 'Not sent'))
    await soon(async () => {
      // The shared key now leads to a fresh local file, while the old content, including the
      // unsent layer, is found under the new name.
      const fresh = again.links.localFileKeyOf(key)!
      expect(again.store.ws.files.get(fresh)?.name).toBe('Plan')
      expect(await again.layers(fresh)).toEqual(['Before', 'Eve’s', 'Eve’s too'])
      const own = again.file('Plan (your copy)')
      expect(own && (await again.layers(own.fileKey))).toEqual(['Before', 'Ben’s', 'Not sent'])
    })
  }
  expect(await eve.layers(eves)).toEqual(['Before', 'Eve’s', 'Eve’s too'])
})
