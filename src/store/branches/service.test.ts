/*
 * Runs BranchService against an in-memory host whose clock, timers and write failures the tests
 * control. parted() supplies a branch and a main file that have both changed since they separated.
 * From there control goes through a preview, whose id and unresolved conflicts are passed to merge
 * or applyUpdate, and the tests then look at the host's documents and versions. The interruption
 * tests open a second service on the same host, so that it has to work from what was stored.
 */
import { expect, it } from 'vitest'
import { compareDocuments } from '../../shared/merge/index.ts'
import {
  cloneWithChanges,
  createRemovals,
  createTestDocument,
  id,
} from '../../shared/merge/test-documents.ts'
import type { BranchEvent } from '../../shared/store/index.ts'
import { removeBranchMarkers } from './marks.ts'
import { MemoryBranchHost } from './memory-host.ts'
import { findPublishedVersion } from './published-version.ts'
import { createBranchRepository } from './repository.ts'
import { BranchService } from './service.ts'

/**
 * The ids that the branch deletes together. The main file renames the first of them, 1:10, which
 * causes the conflict.
 */
const FRAME = ['1:10', '1:11', '1:12', '1:13', '1:14', '1:15'] as const
const kindsOf = (host: MemoryBranchHost, fileKey: string) =>
  host.file(fileKey).versions.map(({ kind }) => kind)

/** Creates a branch that deleted a frame and changed a button, while the same frame was renamed in the main file. */
async function parted() {
  // The listener is added before the branch is created, so events also holds what creation
  // reports. The two edits overlap in 1:10 alone; the branch's opacity change to 1:1 merges
  // without a choice.
  const host = new MemoryBranchHost()
  const mainKey = host.addFile(createTestDocument())
  const service = new BranchService(host)
  const events: BranchEvent[] = []
  service.onEvent((event) => events.push(event))
  const { branchFileKey: key } = await service.create(mainKey, ' Try ')
  host.edit(key, (table) =>
    cloneWithChanges(table, ...createRemovals(...FRAME), { guid: id('1:1'), opacity: 0.5 }),
  )
  host.edit(mainKey, (table) => cloneWithChanges(table, { guid: id('1:10'), name: 'Moved' }))
  return { host, service, mainKey, key, events }
}

it('merges a branch when every conflict is resolved, and again after undoing the merge', async () => {
  const { host, service, mainKey, key, events } = await parted()
  expect(await service.mainStatus(key)).toMatchObject({ changed: true })
  const { previewId, unresolved, conflicts } = await service.preview(key, 'merge')
  // The branch side is null because the node no longer exists there.
  expect(conflicts[0]).toMatchObject({ guid: '1:10', removedOn: 'branch', branch: null })
  await expect(service.merge(key, { previewId })).rejects.toMatchObject({
    code: 'invalid',
    detail: { unresolved },
  })

  const picks = { [unresolved[0]]: 'main' }
  // This edit touches a node outside the conflict, yet it makes the preview stale, because a
  // preview holds for the exact heads it was made from. The version list below shows that the
  // refused merge left no version behind.
  host.edit(mainKey, (table) => cloneWithChanges(table, { guid: id('1:20'), name: 'Later' }))
  const late = service.merge(key, { previewId, resolutions: picks })
  await expect(late).rejects.toMatchObject({ code: 'stale' })
  expect(kindsOf(host, mainKey)).toEqual(['branch'])

  // the user can view the result of both choices before merging
  const asked = await service.preview(key, 'merge')
  // Both documents come from one preview: choices passed to openSide apply to that call, so no new
  // preview is needed to compare them.
  const documents = ['main', 'branch'].map((side) =>
    service.openSide(asked.previewId, 'merged', { [unresolved[0]]: side }),
  )
  const [withMain, withBranch] = await Promise.all(documents)
  expect(withMain!.snapshot).not.toEqual(withBranch!.snapshot)
  // Here the choices are part of the preview itself, so openSide needs none to show the merged
  // document.
  const next = await service.preview(key, 'merge', picks)
  const mergedSide = service.openSide(next.previewId, 'merged')
  expect(await mergedSide).toMatchObject({
    mode: 'view',
    sessionID: 0,
    headSeq: 2,
    meta: { fileKey: mainKey },
  })
  // The blank title falls back to the branch's name, which was itself trimmed from " Try " at
  // creation.
  const { branch, version } = await service.merge(key, {
    previewId: next.previewId,
    resolutions: picks,
    title: ' ',
  })
  expect([version.title, branch.status, events.at(-1)!.type]).toEqual(['Try', 'merged', 'branch.merged'])
  // Both files get an autosave version ahead of the merge version, in that order.
  expect([kindsOf(host, mainKey), kindsOf(host, key)]).toEqual([
    ['branch', 'autosave', 'merge'],
    ['branch', 'autosave', 'merge'],
  ])
  const { table } = host.file(mainKey)
  // The name follows the choice for the main file, the opacity comes from the branch, and "Later"
  // is the main file's own edit, which the merge must keep.
  expect([table.get('1:10')!.name, table.get('1:1')!.opacity, table.get('1:20')!.name]).toEqual([
    'Moved',
    0.5,
    'Later',
  ])

  expect((await service.undoMerge(key)).status).toBe('active')
  // The picks are keyed by a conflict id from the very first preview, so this also shows that the
  // id stays the same across previews.
  const again = await service.preview(key, 'merge', picks)
  expect((await service.merge(key, { previewId: again.previewId, resolutions: picks })).branch.status).toBe(
    'merged',
  )
})

it('updates a branch from the main file, which later merges are compared with', async () => {
  const { host, service, mainKey, key } = await parted()
  const { previewId, unresolved } = await service.preview(key, 'update')
  const resolutions = { [unresolved[0]]: 'branch' }
  // A preview is bound to its direction: one made for an update can't be used to merge.
  await expect(service.merge(key, { previewId, resolutions })).rejects.toMatchObject({ code: 'stale' })
  await service.applyUpdate(key, { previewId, resolutions })
  expect(await service.mainStatus(key)).toMatchObject({ changed: false })
  const next = await service.preview(key, 'merge')
  // The deletion was settled during the update. As the base has moved to the updated main state,
  // the old rename no longer counts as a change and the conflict doesn't return.
  expect(next.conflicts).toEqual([])
  await service.merge(key, { previewId: next.previewId })
  // Markers are removed before comparing, since they record updates and merges rather than
  // content. The tables are cloned first so that the host's own files keep their markers.
  const [main, branch] = [mainKey, key].map((fileKey) => host.file(fileKey).table.clone())
  for (const table of [main, branch]) removeBranchMarkers(table)
  expect(compareDocuments(main, branch).deltas.size).toBe(0)
})

it('is either merged or unchanged wherever a merge is interrupted', async () => {
  const outcomes = new Set<string>()
  // Each round starts from fresh files and moves the failure one write further into the merge. The
  // loop ends with the first round in which the merge succeeds.
  for (let step = 1, done = false; !done; step++) {
    const { host, service, mainKey, key } = await parted()
    const { previewId, unresolved } = await service.preview(key, 'merge')
    // Keeps the table from before the merge. The comparison below works because a merge gives the
    // file a new table instead of changing this one.
    const before = host.file(mainKey).table
    host.firstFailingWrite = host.writes + step
    const resolutions = { [unresolved[0]]: 'branch' }
    done = await service.merge(key, { previewId, resolutions }).then(
      () => true,
      () => false,
    )
    host.firstFailingWrite = Number.POSITIVE_INFINITY
    const reopened = new BranchService(host)
    // Whether the merge happened is judged by the main file's content, not by the branch's record.
    // The reopened service must then report a matching status.
    const isMerged = compareDocuments(before, host.file(mainKey).table).deltas.size > 0
    expect((await reopened.get(key)).status, `step ${step}`).toBe(isMerged ? 'merged' : 'active')
    // Either outcome must leave a usable branch: a completed merge can be undone, and an
    // unfinished one can be previewed again.
    if (isMerged) await reopened.undoMerge(key)
    else await reopened.preview(key, 'merge')
    const { status } = await reopened.get(key)
    expect(status, `step ${step}`).toBe('active')
    outcomes.add(isMerged ? 'new' : 'old')
  }
  // The last, uninterrupted round accounts for "new". "old" requires an interruption that left the
  // main file unchanged.
  expect(outcomes).toEqual(new Set(['old', 'new']))
})

it('leaves no hidden file behind when a branch can’t be created', async () => {
  for (let step = 1, done = false; !done; step++) {
    const host = new MemoryBranchHost()
    const mainKey = host.addFile(createTestDocument())
    host.firstFailingWrite = step
    done = await new BranchService(host).create(mainKey, 'Try').then(
      () => true,
      () => false,
    )
    host.firstFailingWrite = Number.POSITIVE_INFINITY
    const reopened = new BranchService(host)
    const known = (await reopened.list(mainKey, 'active')).map(({ branchFileKey }) => branchFileKey)
    // Files marked as branches must match the listed ones: both lists are empty after a failed
    // creation, or both hold the new branch.
    const hidden = host.allFileRecords().filter(({ branch }) => branch)
    expect(
      hidden.map(({ fileKey }) => fileKey),
      `step ${step}`,
    ).toEqual(known)
  }
})

it('creates no branch of a branch or of a file in Trash', async () => {
  const { host, service, mainKey, key } = await parted()
  await expect(service.create(key, 'x')).rejects.toThrow("can't have branches")
  host.file(mainKey).meta.trashedAt = 1
  await expect(service.create(mainKey, 'x')).rejects.toMatchObject({ code: 'trashed' })
  await expect(service.list(mainKey, 'all')).rejects.toThrow('bad tab all')
  expect(await service.reserveNextSessionBlock(key)).toEqual({ start: 257, end: 513 })
})

it('turns branches into separate files when their main file is deleted', async () => {
  const { host, service, mainKey, key } = await parted()
  service.handleWorkspaceEvent({ type: 'file.deleted', fileKey: mainKey })
  // Checked without awaiting anything, so the event handler has to clear the mark before it
  // returns.
  expect(host.file(key).meta.branch).toBeNull()
  await expect(service.get(key)).rejects.toMatchObject({ code: 'not-found' })
})

it('ignores the old record of a branch that became a separate file', async () => {
  const { host, service, mainKey, key } = await parted()
  expect((await service.list(mainKey, 'active')).length).toBe(1)
  // Clears the mark through the host, so the service isn't told. The branch was listed just
  // before, which shows that the file's own mark decides and a leftover record isn't enough.
  await host.patchMeta(key, { branch: null })
  await expect(service.get(key)).rejects.toMatchObject({ code: 'not-found' })
  expect(await service.list(mainKey, 'active')).toEqual([])
})

it('reports changes to the main file at once, then once per second with the latest number', async () => {
  const { host, service, mainKey, events } = await parted()
  // Events of other types carry no mainHeadSeq and are left out.
  const notices = () => events.flatMap((event) => ('mainHeadSeq' in event ? [event.mainHeadSeq] : []))
  const change = { fileKey: mainKey, kind: 'edit', message: new Uint8Array() } as const
  for (let seq = 5; seq < 15; seq++) service.handleFileChange({ ...change, seq })
  // Change 5 is reported at once. Changes 6 to 14 share a single timer, due 1000 ms later, which
  // then reports just the latest number, 14.
  expect([notices(), host.timers.map(({ at }) => at)]).toEqual([[5], [host.time + 1000]])
  host.time += 1000
  // Moving the host's clock doesn't start timers, so the test runs this one itself.
  host.timers[0].run()
  expect(notices()).toEqual([5, 14])
})

it('gives pages exactly the methods of its interface', async () => {
  const { service, mainKey, key } = await parted()
  // list is called detached from its object, which works because the wrapper calls the method on
  // the service. A name outside the interface stays undefined.
  const { list, nothing } = createBranchRepository(service) as ReturnType<typeof createBranchRepository> & {
    nothing?: unknown
  }
  expect([await list(mainKey, 'yours'), nothing]).toMatchObject([[{ branchFileKey: key }], undefined])
})

it('finds the last published version that contains an asset in a given state', async () => {
  const assetsOf = async (version: number) => {
    if (version === 300) throw new Error('unreadable')
    return [{ key: 'a', version: version > 250 ? 'new' : version > 50 ? 'old' : 'first' }]
  }
  const find = (hash: string) => findPublishedVersion({ latestVersion: 300, assetsOf }, 'a', hash)
  // Version 300 throws and is skipped, so "new" is found at 299, and "old" ends at 250. The search
  // stops at 300 - 200 + 1 = 101, so "first", which ends at version 50, gives null.
  expect([await find('new'), await find('old'), await find('first')]).toEqual([299, 250, null])
})
