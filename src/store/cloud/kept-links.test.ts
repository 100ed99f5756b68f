/*
 * Runs a real store with its cloud part in a temporary folder and checks which links survive a
 * restart. Each test links a file, shuts the store down or sets its list back, and changes files
 * on disk in between. The variables `folder`, `store` and `cloud` are shared: every start replaces
 * the last two, so tests must read them anew afterwards and shut down before they start again.
 */
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { LocalStore } from '../root.ts'
import { newFileKey } from '../workspace/rules.ts'
import { connectCloud } from './connect.ts'

let folder: string
let store: LocalStore
let cloud: Awaited<ReturnType<typeof connectCloud>>
async function start() {
  store = await LocalStore.open({ workspaceDir: folder, gcDelayMs: null, log: () => {} })
  cloud = await connectCloud(store)
}
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'mirelo-links-'))
  await start()
})
afterEach(async () => {
  await store.shutdown()
  await rm(folder, { recursive: true })
})

const RIGHTS = { key: 'room', since: 7, acked: 0, uid: 'ada' } as const
const linkOf = (fileKey: string) => join(folder, 'files', fileKey, 'link.json')

async function linked(role: 'editor' | 'owner') {
  const { fileKey } = await store.api({}).workspace.createFile({ name: 'Plan' })
  await cloud.links.link(fileKey, { ...RIGHTS, role })
  return fileKey
}

/** Starts with the list of links as a backup has it that was made before the first link. */
async function startSetBack() {
  await store.shutdown()
  // The list goes together with its `.bak`, so that after the start a link can come back from a
  // `link.json`.
  for (const name of ['multiplayer.json', 'multiplayer.json.bak'])
    await rm(join(folder, name), { force: true })
  await start()
}

it('stores links of earlier builds with their files at the next start', async () => {
  const fileKey = await linked('editor')
  await store.shutdown()
  await rm(linkOf(fileKey))
  await start()
  // The start doesn't wait until missing `link.json` files are written, so the test polls for this
  // one before it takes the list away.
  await vi.waitFor(() => readFile(linkOf(fileKey)))
  await startSetBack()
  expect(cloud.links.record(fileKey)).toMatchObject({ ...RIGHTS, role: 'editor' })
})

it('saves other files’ links though one that ended can’t be removed from its file', async () => {
  const [left, other] = [await linked('editor'), await linked('editor')]
  await rm(linkOf(left))
  // A folder in the place of `link.json` makes its removal fail, while the list must still be
  // saved without this link.
  await mkdir(linkOf(left))
  await cloud.links.unlink(left)
  await store.shutdown()
  await start()
  expect(cloud.links.record(left)).toBeNull()
  expect(cloud.links.record(other)).not.toBeNull()
})

it('brings stored links up to date that are older than the list after a crash', async () => {
  const fileKey = await linked('editor')
  const early = await readFile(linkOf(fileKey))
  cloud.links.record(fileKey)!.since = 9
  await cloud.links.saveLinks()
  await store.shutdown()
  // Puts back the content with `since` 7 after the shutdown, which may itself have written 9. The
  // list has 9 and must win.
  await writeFile(linkOf(fileKey), early)
  await start()
  await vi.waitFor(async () => expect(JSON.parse(await readFile(linkOf(fileKey), 'utf8')).link.since).toBe(9))
})

it('links no file again that left its room', async () => {
  const fileKey = await linked('editor')
  await cloud.links.unlink(fileKey)
  await startSetBack()
  expect(cloud.links.record(fileKey)).toBeNull()
})

it('keeps the account of a folder that was copied by hand, but not its room', async () => {
  const [fileKey, copy] = [await linked('editor'), newFileKey()]
  await store.shutdown()
  // The copied `link.json` still names the original's file key, so the copy gets the account from
  // it, but no link.
  await cp(join(folder, 'files', fileKey), join(folder, 'files', copy), { recursive: true })
  await start()
  expect(cloud.links.localFileKeyOf('room')).toBe(fileKey)
  expect(cloud.links.record(copy)).toBeNull()
  expect(store.ws.getMeta(copy).cloud).toEqual({ uid: 'ada', key: null, pendingCreate: true })
})

it('gives a file back to its account that is set back to before their first log-in', async () => {
  // An owner's link on a file without a space, branch or draft state doesn't match the file's
  // record, so the start turns it into a pending draft of `ada`.
  const fileKey = await linked('owner')
  await startSetBack()
  expect(cloud.links.record(fileKey)).toBeNull()
  expect(store.ws.getMeta(fileKey).cloud).toEqual({ uid: 'ada', key: null, pendingCreate: true })
  // once: the account may be deleted later
  await expect(readFile(linkOf(fileKey))).rejects.toThrow('ENOENT')
})
