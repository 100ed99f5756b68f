/*
 * Checks how a store removes, reloads and replaces the local document of a file while its metadata
 * and versions stay. Each test opens a store on a temporary folder or in a page, draws frames
 * through edit sessions, takes a snapshot with `headSnapshot`, and feeds it back through `fill`.
 * The store's closing step goes into the shared `ends` list, which is emptied after each test. The
 * first test runs against both stores, the other two against the one on disk.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { decodeMessage, encodeMessage, type NodeChange } from '../../shared/schema/index.ts'
import type { StoreRepositories } from '../../shared/store/index.ts'
import { StoreInPage } from '../page/store.ts'
import { LocalStore } from '../root.ts'
import type { DraftsHost } from './drafts-host.ts'

/**
 * `splice(0)` empties the list as it hands out the closing steps, so a later test doesn't close a
 * store twice.
 */
const ends: (() => unknown)[] = []
afterEach(async () => {
  for (const end of ends.splice(0)) await end()
})

/**
 * `fill` is separate because `DraftsHost` has no function that stores a received document.
 */
interface Place {
  api: StoreRepositories
  host: DraftsHost
  fill(fileKey: string, snapshot: Uint8Array): Promise<void>
}

const places: [string, () => Promise<Place>][] = [
  [
    'on disk',
    async () => {
      const workspaceDir = mkdtempSync(join(tmpdir(), 'hosts-'))
      const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
      // The store shuts down before its folder is deleted from under it.
      ends.push(async () => {
        await store.shutdown()
        rmSync(workspaceDir, { recursive: true })
      })
      const fill = (fileKey: string, snapshot: Uint8Array) => store.hosts.saveCloudDocument(fileKey, snapshot)
      return { api: store.api({}), host: store.hosts.createPersonalDraftsHost(), fill }
    },
  ],
  [
    'in a page',
    async () => {
      const store = await StoreInPage.open()
      ends.push(() => store.dispose())
      const fill = (fileKey: string, snapshot: Uint8Array) => store.hosts.saveCloudDocument(fileKey, snapshot)
      return { api: store.api({}), host: store.hosts.createPersonalDraftsHost(), fill }
    },
  ],
]

test.each(places)(
  'a cloud draft %s can be removed and loaded again, and never uses a session number twice',
  async (_place, open) => {
    const { api, host, fill } = await open()
    const { workspace, files, blobs } = api
    // Different fill bytes give the two images different hashes, so they count as two blobs of
    // 3000 bytes.
    const [own, shared] = await Promise.all([1, 2].map((n) => blobs.put(new Uint8Array(3000).fill(n))))
    const draw = async (fileKey: string, images: string[]) => {
      const { sessionID } = await files.open(fileKey, { mode: 'edit' })
      const node: NodeChange = {
        guid: { sessionID, localID: 1 },
        phase: 'CREATED',
        type: 'FRAME',
        fillPaints: images.map((id) => ({ type: 'IMAGE', image: { hash: Buffer.from(id, 'hex') } })),
      }
      const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: [node] })
      await files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
      return sessionID
    }
    const { fileKey } = await workspace.createFile({ name: 'Draft' })
    const other = await workspace.createFile({ name: 'Other' })
    // This file keeps referring to the shared image after the draft's document is gone.
    await draw(other.fileKey, [shared!.sha1])
    const first = await draw(fileKey, [own!.sha1, shared!.sha1])
    // `draw` leaves its session open here, and an open file must refuse removal.
    await expect(host.removeDocument(fileKey)).rejects.toThrow('The file is open')
    await files.close(fileKey, first)
    // An edit session without changes leaves no trace in the document.
    const idle = (await files.open(fileKey, { mode: 'edit' })).sessionID
    await files.close(fileKey, idle)

    // The images alone make 3000 + 3000 = 6000 bytes, and the document's own bytes come on top.
    expect(await host.documentSize(fileKey)).toBeGreaterThan(6000)
    // The snapshot has to be taken first, because it is built from the local document.
    const snapshot = await host.headSnapshot(fileKey)
    await host.removeDocument(fileKey)
    expect(host.getMeta(fileKey)?.name).toBe('Draft')
    expect(await blobs.has([shared!.sha1])).toEqual([true])

    await expect(fill(fileKey, new Uint8Array([9, 9]))).rejects.toMatchObject({ code: 'corrupt' })
    await fill(fileKey, snapshot)
    const again = await files.open(fileKey, { mode: 'edit' })
    // The snapshot can't tell that `idle` was used. If `first` were 5 and `idle` 6, the snapshot
    // alone would give 5 + 1 = 6 again. On disk, `saveCloudDocument` therefore also takes the
    // `nextLocal` kept in `sessions.json` into account.
    expect(again.sessionID).toBeGreaterThan(idle)
  },
)

test('versions from before a file was shared are kept when its document is replaced', async () => {
  const { api, host, fill } = await places[0]![1]()
  const { fileKey } = await api.workspace.createFile({ name: 'Plan' })
  const version = await api.files.createVersion(fileKey, { title: 'First idea' })
  const snapshot = await host.headSnapshot(fileKey)
  await host.removeDocument(fileKey)
  await fill(fileKey, snapshot)
  expect((await api.files.listVersions(fileKey)).map(({ id }) => id)).toContain(version.id)
  // Opening the version shows that its content survived too, not just its entry in the list.
  await api.files.openVersion(fileKey, version.id)
})

test('a document is replaced only once the new one is saved, and later changes get higher numbers', async () => {
  const { api, host, fill } = await places[0]![1]()
  const { workspace, files } = api
  const [plan, other] = await Promise.all(['Plan', 'Other'].map((name) => workspace.createFile({ name })))
  const draw = async (fileKey: string, name: string) => {
    const { sessionID } = await files.open(fileKey, { mode: 'edit' })
    const nodeChanges: NodeChange[] = [
      { guid: { sessionID, localID: 1 }, phase: 'CREATED', type: 'FRAME', name },
    ]
    const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
    const { seq } = await files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
    await files.close(fileKey, sessionID)
    return seq
  }
  // Frames named "Thumbnail" are left out, so the result lists the names given by `draw`.
  const frames = async () =>
    (decodeMessage(await host.headSnapshot(plan!.fileKey)).nodeChanges ?? []).flatMap(({ type, name }) =>
      type === 'FRAME' && name !== 'Thumbnail' ? [name] : [],
    )
  const sent = await draw(plan!.fileKey, 'Old')
  await draw(other!.fileKey, 'New')
  // The bytes are parsed before the stored document is touched, so the old frame must still be
  // there.
  await expect(fill(plan!.fileKey, new Uint8Array([9, 9]))).rejects.toMatchObject({ code: 'corrupt' })
  expect(await frames()).toEqual(['Old'])
  await fill(plan!.fileKey, await host.headSnapshot(other!.fileKey))
  expect(await frames()).toEqual(['New'])
  // If `sent` is 4, the later change must get at least 6. Listeners skip numbers they have already
  // passed, so numbering must not start over.
  expect(await draw(plan!.fileKey, 'Later')).toBeGreaterThan(sent + 1)
  // Both frames have `localID` 1, so they stay apart only if the later session gets a new number.
  expect(await frames()).toEqual(['New', 'Later'])
})
