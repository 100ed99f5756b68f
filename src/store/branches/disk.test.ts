import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { encodeMessage, type NodeChange, parseGuid } from '../../shared/schema/index.ts'
import { LocalStore } from '../root.ts'
import type { BranchHost } from './host.ts'

const folder = mkdtempSync(join(tmpdir(), 'branches-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const open = (name: string) =>
  LocalStore.open({ workspaceDir: join(folder, name), gcDelayMs: null, log: () => {} })

const FRAME = parseGuid('5:1')
const edit = (store: LocalStore, fileKey: string, ...nodeChanges: NodeChange[]) =>
  store.documents.journal.appendSystem(
    fileKey,
    encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges }),
    { kind: 'remote' },
  )
const nameIn = async (store: LocalStore, fileKey: string) =>
  (await store.documents.snapshots.headTable(fileKey)).table.get('5:1')?.name

/** A main file whose frame was renamed on a branch. */
async function parted(name: string) {
  const store = await open(name)
  const { fileKey: main } = await store.api({}).workspace.createFile({ name: 'Main' })
  const parentIndex = { guid: parseGuid('0:1'), position: 'a' }
  await edit(store, main, { guid: FRAME, phase: 'CREATED', type: 'FRAME', name: 'Old', parentIndex })
  const { branchFileKey: branch } = await store.branches.create(main, 'Try')
  await edit(store, branch, { guid: FRAME, name: 'New' })
  return { store, main, branch }
}

/** From the given write on nothing reaches the disk, as if the process had been killed there. */
function dyingAt({ branches }: LocalStore, step: number) {
  const host = (branches as unknown as { host: BranchHost }).host as unknown as Record<string, unknown>
  const writes = [
    'addVersion',
    'appendSystem',
    'saveRecord',
    'patchMeta',
    'writeBase',
    'writeBaseFromVersion',
  ]
  let left = step
  for (const name of [...writes, 'createBranchFile', 'reserveSessionBlock', 'deleteBranchFile']) {
    const write = host[name] as (...args: unknown[]) => Promise<unknown>
    host[name] = async (...args: unknown[]) => {
      if (--left <= 0) throw new Error('killed')
      return write(...args)
    }
  }
}

const ended = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )

it('has the old state or the new one after a kill at any step of a merge, and undoes it after a restart', async () => {
  const outcomes = new Set<string>()
  for (let step = 1, done = false; !done; step++) {
    const name = `merge-${step}`
    const { store, main, branch } = await parted(name)
    const { previewId } = await store.branches.preview(branch, 'merge')
    dyingAt(store, step)
    done = await ended(store.branches.merge(branch, { previewId }))
    await store.shutdown()

    const again = await open(name)
    const isMerged = (await nameIn(again, main)) === 'New'
    const { status, preMergeVersionId } = await again.branches.get(branch)
    expect(status, `step ${step}`).toBe(isMerged ? 'merged' : 'active')
    if (isMerged) {
      await again.documents.versions.open(main, preMergeVersionId!)
      expect((await again.branches.undoMerge(branch)).status).toBe('active')
    }
    outcomes.add(status)
    await again.shutdown()
  }
  expect(outcomes).toEqual(new Set(['active', 'merged']))
}, 60_000)

it('loses nothing when an update or the making of a branch is cut short', async () => {
  for (let step = 1, done = false; !done; step++) {
    const name = `update-${step}`
    const { store, main, branch } = await parted(name)
    await edit(store, main, { guid: FRAME, opacity: 0.5 })
    const { previewId } = await store.branches.preview(branch, 'update')
    dyingAt(store, step)
    done = (await ended(store.branches.applyUpdate(branch, { previewId }))) && step > 1
    const made = await ended(store.branches.create(main, 'Other'))
    await store.shutdown()

    const again = await open(name)
    const listed = await again.branches.list(main, 'active')
    expect(listed.length, `step ${step}`).toBe(made ? 2 : 1)
    const hidden = [...again.ws.files.values()].filter((file) => file.branch)
    expect(hidden.length, `step ${step}`).toBe(listed.length)
    const next = await again.branches.preview(branch, 'merge')
    expect(next.conflicts, `step ${step}`).toEqual([])
    await again.branches.merge(branch, { previewId: next.previewId })
    const { table } = await again.documents.snapshots.headTable(main)
    expect(table.get('5:1')).toMatchObject({ name: 'New', opacity: 0.5 })
    await again.shutdown()
  }
}, 60_000)

it('gives branches session numbers that their main file never takes, also when its state is lost', async () => {
  const { store, main, branch } = await parted('numbers')
  const owner = {}
  const { files } = store.api(owner)
  const own = await files.open(branch, { mode: 'edit' })
  await store.shutdown()
  rmSync(join(folder, 'numbers', 'files', main, 'store.json'))
  const again = await open('numbers')
  const other = await again.api(owner).files.open(main, { mode: 'edit' })
  expect(other.sessionID).toBeGreaterThan(own.sessionID + 200)
  await again.shutdown()
})
