/*
 * Checks the rules of the workspace model against a writer that saves nothing: Trash, input
 * checks, preferences, folder summaries, organisation files and accounts that share a device. Each
 * test builds its own model with `workspace()`, so no state passes between tests. Within a test
 * the steps change one model and build on each other, so their order matters. Results are read
 * from the model's records, the events it emits and the kinds of record that the writer was asked
 * to save.
 */
import { expect, test } from 'vitest'
import type { WorkspaceEvent } from '../../shared/store/index.ts'
import { HlcClock } from '../clock.ts'
import { listVisibleFolders, summariseFolders } from './listing.ts'
import { WorkspaceModel } from './model.ts'
import { collectItemsInTrash, createWorkspaceRepository, type FileOperations } from './repository.ts'
import { defaultPrefs, newFileRecord, newId, newWorkspaceRecord } from './rules.ts'

const FILE = 'a'.repeat(22)
const OTHER = 'b'.repeat(22)

async function workspace() {
  let now = 1000
  // Each reading is one later than the last, so the order of recently viewed files doesn't depend
  // on how fast the test runs.
  const clock = { now: () => now++ }
  const written: string[] = []
  const write = (kind: string) => async () => void written.push(kind)
  const ws = new WorkspaceModel({
    workspace: newWorkspaceRecord(0),
    prefs: defaultPrefs(),
    folders: [],
    files: [],
    clock,
    hlc: new HlcClock(1, clock),
    writer: {
      workspace: write('workspace'),
      prefs: write('prefs'),
      folder: write('folder'),
      removeFolder: write('removeFolder'),
      file: write('file'),
    },
  })
  const folder = (name: string, parentId: string | null = null) => ws.tree.create({ name, parentId }, newId())
  const work = await folder('Work')
  const inner = await folder('Inner', work.id)
  await ws.addFile(newFileRecord(FILE, 'Çizim Işığı', inner.id, 1))
  await ws.addFile(newFileRecord(OTHER, 'Other', null, 2))
  const events: WorkspaceEvent[] = []
  ws.events.on((event) => events.push(event))
  // Emptied in place, because the writer's functions push into this same array. The listener above
  // is also added after the setup, so tests see only their own saves and events.
  written.length = 0
  return { ws, work, inner, folder, events, written }
}

test('a folder in Trash hides its contents, and restored items never stay in a hidden folder', async () => {
  const { ws, work, inner, events } = await workspace()
  // FILE is in Inner, yet `viaFolder` names Work, the folder that was trashed. FILE's own
  // `trashedAt` stays null, as it is hidden only through its parent folders.
  expect(await ws.trash({ folders: [work.id] })).toEqual({ files: [{ fileKey: FILE, viaFolder: work.id }] })
  expect(events.map((event) => event.type)).toEqual(['folder.trashed', 'file.trashed'])
  expect(ws.listFiles({ in: 'folder', folderId: inner.id })).toEqual([])
  expect(ws.listFiles({ in: 'trash' })).toEqual([])
  // Work is still in Trash, so FILE would stay hidden in Inner. Restoring it therefore also clears
  // its folder.
  expect(await ws.restore({ files: [FILE] })).toEqual({ files: [FILE] })
  expect(ws.getMeta(FILE).folderId).toBeNull()

  await ws.moveFiles([FILE], null)
  await ws.restore({ folders: [work.id] })
  await ws.moveFiles([FILE], inner.id)
  // FILE gets its own `trashedAt` although its folders already hide it. Restoring Inner alone
  // therefore doesn't bring FILE back, and Inner moves to the top level because Work is still in
  // Trash.
  await ws.trash({ files: [FILE], folders: [inner.id, work.id] })
  await ws.restore({ folders: [inner.id] })
  expect(ws.getFolder(inner.id).parentId).toBeNull()
  expect(ws.isInTrash(ws.getMeta(FILE))).toBe(true)
})

test('folders that are restored together stay nested, in whatever order they were selected', async () => {
  const { ws, work, inner } = await workspace()
  // Restored in this order, Inner would find Work still in Trash and lose its parent. `restore`
  // sorts outer folders first, which prevents that.
  const folders = [inner.id, work.id]
  await ws.trash({ folders })
  await ws.restore({ folders })
  expect(ws.getFolder(inner.id).parentId).toBe(work.id)
})

test('refused changes name the reason and save nothing', async () => {
  const { ws, work, inner, folder, written } = await workspace()
  const missing = 'c'.repeat(22)
  // Each attempt is a function, so it starts only when the loop reaches it. FILE is valid in the
  // selection with the missing key, but isn't trashed either, because all keys are looked up
  // before the first save.
  const refused: [() => Promise<unknown>, string][] = [
    [() => ws.setTeamName('x'.repeat(101)), 'a team name is at most 100 characters'],
    [() => folder('x'.repeat(513)), 'a folder name is at most 512 characters'],
    [() => folder('  '), "a folder name can't be empty"],
    [() => ws.tree.update(work.id, { parentId: inner.id }), "A folder can't be moved into itself"],
    [() => ws.tree.update(work.id, { color: 'plaid' }), 'bad folder color plaid'],
    [() => ws.trash({ files: [FILE, missing] }), 'No such file'],
    [async () => ws.collectItemsToDelete({ files: [FILE] }), 'Only items in Trash can be deleted forever'],
    [
      () => ws.setBrowsePrefs({ sorts: { nowhere: { key: 'alphabetical', order: 'default' } } }),
      'bad sort for nowhere',
    ],
    [() => ws.updateWorkspace({ defaultLibraries: ['x'] }), 'defaultLibraries must be file keys'],
  ]
  for (const [attempt, message] of refused) await expect(attempt()).rejects.toThrow(message)
  expect(written).toEqual([])
  // The limit applies after trimming: 102 characters with the spaces, 100 without.
  expect((await ws.setTeamName(` ${'x'.repeat(100)} `)).teamName).toHaveLength(100)
  let parent = inner.id
  // Work is level 1 and Inner level 2, so these eight folders fill levels 3 to 10.
  for (let depth = 3; depth <= 10; depth++) parent = (await folder(`${depth}`, parent)).id
  await expect(folder('11', parent)).rejects.toThrow('Folders can be nested 10 levels deep')
})

test('a deleted file leaves no star, recent entry or default library behind', async () => {
  const { ws, written, events } = await workspace()
  await ws.recordViewed(OTHER)
  await ws.recordViewed(FILE)
  await ws.setStarred({ fileKey: FILE }, true)
  expect(events).toEqual(Array(3).fill({ type: 'prefs.updated' }))
  written.length = 0
  // The file is already starred, so `setStarred` returns before it saves or emits anything.
  await ws.setStarred({ fileKey: FILE }, true)
  expect(written).toEqual([])
  expect(ws.listFiles({ in: 'recents' }).map((file) => file.fileKey)).toEqual([FILE, OTHER])
  expect(ws.listFiles({ in: 'search', text: ' cizim isi' })).toMatchObject([{ starred: true }])
  // Only the entry in Recents goes. The star and the time in `viewedAt` remain for
  // `removeFileRecord` to clear.
  await ws.removeFromRecents([FILE])
  expect(ws.listFiles({ in: 'recents' }).map((file) => file.fileKey)).toEqual([OTHER])
  await ws.updateWorkspace({ defaultLibraries: [FILE, FILE] })
  await ws.removeFileRecord(FILE)
  expect(ws.workspace.defaultLibraries).toEqual([])
  expect(ws.prefs).toMatchObject({ recents: [{ fileKey: OTHER }], starred: { files: [] } })
})

test('lists the newest four files that are directly in a folder', async () => {
  const { ws, work, inner } = await workspace()
  const files = ['c', 'd', 'e', 'f', 'g'].map((letter) => letter.repeat(22))
  for (const [at, key] of files.entries()) await ws.addFile(newFileRecord(key, key, work.id, 10 + at))
  // This file has the highest time, 14, but no longer counts. That leaves f to c, with times 13 to
  // 10. FILE counts for Inner only, not for Work around it.
  await ws.trash({ files: ['g'.repeat(22)] })
  const newest = ['f', 'e', 'd', 'c'].map((letter) => ({ fileKey: letter.repeat(22), thumbnail: null }))
  expect(summariseFolders(ws)).toEqual({
    [work.id]: { count: 4, newest },
    [inner.id]: { count: 1, newest: [{ fileKey: FILE, thumbnail: null }] },
  })
  await ws.trash({ folders: [work.id] })
  expect(summariseFolders(ws)).toEqual({})
})

test('an organisation’s file can’t go to this device’s Trash, but can be restored from it', async () => {
  const { ws } = await workspace()
  await ws.trash({ files: [OTHER] })
  // `trashedAt` stays set, but `isInTrash` is false for a file with a space, so Recents can list
  // it.
  await ws.setFileSpace(OTHER, { orgId: 'org', key: 'room', teamId: 'team', projectId: null })
  await ws.recordViewed(OTHER)
  expect([ws.isInTrash(ws.getMeta(OTHER)), ws.listFiles({ in: 'recents' }).length]).toEqual([false, 1])
  // One organisation file refuses the whole selection before any change, so FILE isn't trashed.
  await expect(ws.trash({ files: [FILE, OTHER] })).rejects.toThrow('the trash of its organization')
  expect(ws.isInTrash(ws.getMeta(FILE))).toBe(false)
})

test('users of one device don’t see each other’s folders or delete each other’s files', async () => {
  const { ws, work, inner, folder } = await workspace()
  // `absent` defaults to null because `setAccounts` treats undefined differently: it would pick
  // ada, the only owner of files here, and show her folders even when signed out.
  const names = (account: string | null, absent: string | null = null) => {
    ws.setAccounts(account, absent)
    return listVisibleFolders(ws).map(({ name }) => name)
  }
  ws.account = 'ada'
  const plans = await folder('Plans')
  const secret = await folder('Secret', plans.id)
  const draft = { ...newFileRecord('c'.repeat(22), 'Draft', secret.id, 3), cloud: { uid: 'ada' } }
  await ws.addFile(draft)
  // items without an owner are visible to everyone
  expect(names('ben')).toEqual(['Work', 'Inner'])
  expect(names('ada')).toEqual(['Work', 'Inner', 'Plans', 'Secret'])
  expect(names(null)).toEqual(['Work', 'Inner'])
  expect(names(null, 'ada')).toEqual(['Work', 'Inner', 'Plans', 'Secret'])
  await ws.moveFiles([OTHER], plans.id)
  // Ben now sees Plans because it holds OTHER, which has no owner, while Secret stays hidden. This
  // call also leaves ben signed in for the steps below.
  expect(names('ben')).toEqual(['Work', 'Inner', 'Plans'])

  const calls = createWorkspaceRepository(ws, {} as FileOperations)
  const { fileKey } = draft
  for (const asking of [
    calls.getFile(fileKey),
    calls.renameFile(fileKey, 'Mine'),
    calls.moveFiles([fileKey], null),
    calls.trash({ files: [fileKey] }),
  ])
    await expect(asking).rejects.toMatchObject({ code: 'forbidden' })
  // `patchFile` doesn't check the owner, so it can put ada's draft into a folder that ben may
  // delete.
  await ws.patchFile(fileKey, { folderId: inner.id })
  await ws.trash({ folders: [work.id] })
  const doomed = ws.collectItemsToDelete({ folders: [work.id] })
  expect(doomed).toEqual({ files: [FILE], folders: [work.id, inner.id] })
  // Plans is now in Trash and visible to ben, but ada made it, so emptying Trash keeps it and
  // OTHER inside it.
  await ws.trash({ folders: [plans.id] })
  expect(collectItemsInTrash(ws)).toEqual(doomed)
  for (const id of [inner.id, work.id]) await ws.tree.deleteFolder(id)
  // The draft outlives both folders and ends up at the top level, outside Trash.
  expect(ws.getMeta(draft.fileKey)).toMatchObject({ folderId: null, trashedAt: null })
})
