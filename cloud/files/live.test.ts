/*
 * Runs several computers against one test service and checks that what a user does on one of them
 * shows up on the others: layers, presence, names and the trash. The service is started once for
 * all tests, and each test creates its own user, which keeps them apart. A typical test creates a
 * draft on `here`, signs the same user in on both computers and then polls, since changes travel
 * in the background. Gates in `net.pass` and waits for `live` or a `pendingCount` of 0 fix the
 * order of events where it matters.
 */
import { cp, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // The computers stop before the service, so none of them is left running without it.
  for (const end of ends) await end()
  await cloud.stop()
})

/**
 * Given the folder that `quit` returned, or a copy of it, this starts a computer with that
 * existing workspace. The computer is also registered to be stopped after the last test.
 */
async function computer(folder?: string) {
  const made = await newComputer(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  return made
}

it('two computers receive each other’s changes to a file', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  // The file is looked up by name, because the test doesn't assume that both computers use the
  // same local key. Without polling, this relies on sign-in having listed the user's drafts by the
  // time it resolves.
  const copy = there.file('Plan')!
  await there.draw(copy.fileKey, 'Button')
  await expect.poll(() => here.layers(fileKey)).toEqual(['Card', 'Button'])
  await here.draw(fileKey, 'Badge')
  await expect.poll(() => there.layers(copy.fileKey)).toEqual(['Card', 'Button', 'Badge'])
})

it('a user who closes a file is no longer shown in it, although the file stays synchronised', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!.fileKey
  const { sessionID } = await there.api.files.open(copy, { mode: 'edit' })
  await expect.poll(() => there.links.connectionOf(copy)?.connection).toBe('live')
  await there.multiplayer.presence(copy, { page: '0:1' })
  // Without a connection this gives an empty list, so the polling below simply continues.
  const seen = () =>
    [...(here.links.connectionOf(fileKey)?.peers.values() ?? [])].map(({ presence }) => presence)
  await expect.poll(seen).toEqual([{ page: '0:1' }])
  await there.api.files.close(copy, sessionID)
  // The list still has one entry, because `there` stays connected to the file. Only its presence
  // is cleared; an empty list would mean that synchronisation had stopped too.
  await expect.poll(seen).toEqual([null])
})

it('a slow image doesn’t delay other changes', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!.fileKey
  await there.draw(copy, 'Button')
  // The executor of a promise runs at once, so `arrive` is the real resolver before the gate below
  // can need it.
  let arrive = () => {}
  const arrived = new Promise<void>((done) => {
    arrive = done
  })
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5000).fill(3))
  there.net.pass = async (url, answer) => {
    if (url.endsWith(sha1)) await arrived
    return answer
  }
  await here.draw(fileKey, 'Photo', sha1)
  // Drawn after the photo, so its arrival shows that later changes don't queue behind the image.
  // The check for the blob then confirms that the image was in fact still missing.
  await here.draw(fileKey, 'Stroke')
  await expect.poll(() => there.layers(copy)).toContain('Stroke')
  expect(await there.api.blobs.has([sha1])).toEqual([false])
  arrive()
  await expect.poll(() => there.api.blobs.has([sha1])).toEqual([true])
})

it('a copy of a draft contains the changes of other computers, or says how old it is', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  await here.draw(fileKey, 'Card')
  await expect.poll(() => here.links.connectionOf(fileKey)?.pendingCount).toBe(0)
  const plan = there.file('Plan')!.fileKey
  const copy = async () => {
    const { fileKey, seenAt } = await there.api.workspace.duplicateFile(plan)
    return { layers: (await there.layers(fileKey)).sort(), seenAt }
  }
  expect(await copy()).toEqual({ layers: ['Card'], seenAt: undefined })

  // the file is disconnected until its next attempt to connect
  there.links.disconnect(plan)
  // `there` is disconnected and doesn't receive this layer by itself. The copy below contains it
  // only if exporting or duplicating first fetches the current state.
  await here.draw(fileKey, 'Button')
  await expect.poll(() => here.links.connectionOf(fileKey)?.pendingCount).toBe(0)
  const path = join(await mkdtemp(join(tmpdir(), 'mirelo-copy-')), 'Plan.fig')
  expect(await there.api.files.exportLocalCopy(plan, path)).not.toHaveProperty('seenAt')
  expect((await copy()).layers).toEqual(['Button', 'Card'])

  // Without a session, the copy is made from what is already on the computer, so the result also
  // carries a time in `seenAt`. Both layers are there, since the steps above have fetched them.
  await there.setSession(null, ada.id)
  expect(await copy()).toEqual({ layers: ['Button', 'Card'], seenAt: expect.any(Number) })
})

it('a draft that is moved to the trash on one computer disappears on the other at once', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  const old = await here.api.workspace.createFile({ name: 'Old' })
  await here.api.workspace.trash({ files: [old.fileKey] })
  const back: string[] = []
  // Collects a name if a file is restored on `here`. The list must stay empty while 'Old', which
  // was in the trash before the first sign-in, gets connected.
  here.store.ws.events.on((event) => event.type === 'file.restored' && back.push(event.file.name))
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  // files that were in the trash before stay there
  await expect.poll(() => here.links.connectionOf(old.fileKey)?.connection).toBe('live')
  expect([back, there.file('Old')?.trashedAt]).toEqual([[], expect.any(Number)])
  const copy = there.file('Plan')!.fileKey
  await there.api.files.open(copy, { mode: 'edit' })
  await expect.poll(() => there.links.connectionOf(copy)?.connection).toBe('live')
  const told: string[] = []
  there.store.ws.events.on(({ type }) => told.push(type))
  await here.api.workspace.trash({ files: [fileKey] })
  // this event closes the file's tab
  await expect.poll(() => told).toContain('file.trashed')
  await here.api.workspace.restore({ files: [fileKey] })
  await expect.poll(() => told).toContain('file.restored')
})

it('a draft is restored with its folder on every computer, unless it was in the trash before', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  await here.signIn(await ada.login())
  const { workspace } = here.api
  const folder = await workspace.createFolder({ name: 'Work' })
  const [kept, gone] = [
    await workspace.createFile({ name: 'Kept', folderId: folder.id }),
    await workspace.createFile({ name: 'Gone', folderId: folder.id }),
  ]
  await expect.poll(() => here.links.connectionOf(kept.fileKey)?.connection).toBe('live')
  await expect.poll(() => here.links.connectionOf(gone.fileKey)?.connection).toBe('live')
  await there.signIn(await ada.login())
  // A file that isn't listed counts as not trashed, so [true, true] also proves that `there` knows
  // both files.
  const isTrashed = () => ['Kept', 'Gone'].map((name) => !!there.file(name)?.trashedAt)
  // The order matters: 'Gone' is trashed by itself before its folder is, so restoring the folder
  // may bring back only 'Kept'.
  await workspace.trash({ files: [gone.fileKey] })
  await workspace.trash({ folders: [folder.id] })
  await there.cloud.refresh()
  await expect.poll(isTrashed).toEqual([true, true])
  await workspace.restore({ folders: [folder.id] })
  await Promise.all([here.cloud.refresh(), there.cloud.refresh()])
  await expect.poll(isTrashed).toEqual([false, true])
  const { ws } = here.store
  expect([kept, gone].map(({ fileKey }) => ws.isInTrash(ws.getMeta(fileKey)))).toEqual([false, true])
})

it('a draft that is restored on another computer leaves its folder in the trash', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { workspace, files } = here.api
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  const folder = await workspace.createFolder({ name: 'Work' })
  const { fileKey } = await workspace.createFile({ name: 'Plan', folderId: folder.id })
  await expect.poll(() => here.links.connectionOf(fileKey)?.connection).toBe('live')
  await workspace.trash({ folders: [folder.id] })
  await there.cloud.refresh()
  await there.api.workspace.restore({ files: [there.file('Plan')!.fileKey] })
  // The folder stays in the trash, so the restored file has to leave it. Once its folder is null,
  // it can be opened again.
  await expect.poll(() => here.file('Plan')!.folderId).toBeNull()
  expect((await files.open(fileKey, { mode: 'edit' })).sessionID).toBeGreaterThan(0)
  expect(here.store.ws.isFolderTrashed(folder.id)).toBe(true)

  // created offline, and moved to the trash with its folder before the service knew the file
  here.net.isDown = true
  const other = await workspace.createFolder({ name: 'Other' })
  await workspace.createFile({ name: 'Gone', folderId: other.id })
  await workspace.trash({ folders: [other.id] })
  here.net.isDown = false
  await here.drafts.sync()
  await there.cloud.refresh()
  await expect.poll(() => there.file('Gone')?.trashedAt).toEqual(expect.any(Number))
  // On `here` the file has no time of its own, because it is in the trash through its folder. On
  // `there` the same state appears as a time on the file itself.
  expect(here.file('Gone')).toMatchObject({ trashedAt: null, folderId: other.id })
})

it('a new draft keeps a name that it gets before the service has responded', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  await here.signIn(await ada.login())
  let answer = () => {}
  const answered = new Promise<void>((done) => {
    answer = done
  })
  // Resolves when a reply from `/me/drafts` is being held back. The rename below therefore happens
  // while the computer still waits, and the late reply mustn't bring back 'Untitled'.
  const asked = new Promise<void>((told) => {
    here.net.pass = async (url, reply) => {
      if (!url.endsWith('/me/drafts')) return reply
      told()
      await answered
      return reply
    }
  })
  const { fileKey } = await here.api.workspace.createFile({ name: 'Untitled' })
  await asked
  await here.api.workspace.renameFile(fileKey, 'Plan')
  answer()
  await expect.poll(() => here.links.connectionOf(fileKey)?.connection).toBe('live')
  await here.cloud.refresh()
  await there.signIn(await ada.login())
  expect([here.file('Plan')?.fileKey, there.file('Plan')?.name]).toEqual([fileKey, 'Plan'])
})

it('copying a workspace to another computer, or restoring its backup, overwrites no layers', async () => {
  // This computer isn't registered in `ends`, because the test itself stops it with `quit`.
  const [ada, first] = [await createTestUser(cloud), await newComputer(cloud.service.origin, { live: true })]
  const { fileKey } = await first.api.workspace.createFile({ name: 'Plan' })
  await first.draw(fileKey, 'Card')
  await first.signIn(await ada.login())
  await expect.poll(() => first.links.connectionOf(fileKey)?.connection).toBe('live')
  await first.draw(fileKey, 'Live')
  await expect.poll(() => first.links.connectionOf(fileKey)?.pendingCount).toBe(0)
  const folder = await first.quit()
  const copied = async () => {
    const copy = await mkdtemp(join(tmpdir(), 'mirelo-copied-'))
    await cp(folder, copy, { recursive: true })
    return copy
  }
  // Both copies are taken before a computer starts again from this state. All three therefore
  // begin alike, and would give new layers the same IDs if nothing kept them apart.
  const [copy, backup] = [await copied(), await copied()]

  const [here, there] = [await computer(folder), await computer(copy)]
  await here.signIn(await ada.login())
  const drawn = ['Card', 'Live']
  // Adds five layers and notes their names in `drawn`, the list that the computers must end up
  // with. It has 2 names at first, 12 after `here` and `there`, and 17 after `restored`.
  const draw = async (on: typeof here, who: string) => {
    for (const n of [1, 2, 3, 4, 5]) {
      await on.draw(fileKey, `${who} ${n}`)
      drawn.push(`${who} ${n}`)
    }
  }
  await draw(here, 'here')
  // without a connection, the service can't assign IDs to this computer's layers
  await draw(there, 'there')
  await there.signIn(await ada.login())
  // If two layers had the same ID, one would replace the other and a name would be missing. Both
  // sides are sorted, because the order of merged layers isn't tested.
  const have = (on: typeof here) =>
    expect.poll(async () => (await on.layers(fileKey)).sort()).toEqual(drawn.sort())
  await have(here)
  await have(there)

  const restored = await computer(backup)
  await restored.signIn(await ada.login())
  await draw(restored, 'restored')
  for (const on of [here, there, restored]) await have(on)
})
