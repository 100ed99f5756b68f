/*
 * Runs the file tools handler against a fake workspace whose methods return fixed objects, and
 * checks the JSON that an agent would get back. `run` sends one call through the handler and
 * parses the text of its answer, and `act` does the same for `file_action`. Depending on the
 * arguments of `run`, a call comes with an open file, with a chat's turn or with neither, which
 * decides who handles a branch and which file the agent's tools work on afterwards.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { textOfResult } from '../../shared/agents/tool-call.ts'
import type { WorkspaceRepository } from '../../shared/store/index.ts'
import { createFileToolsHandler } from './file-tools.ts'
import type { RunningTurn } from './running-turn.ts'

const file = (fileKey: string, more = {}) => ({
  fileKey,
  name: `File ${fileKey}`,
  folderId: null,
  updatedAt: 0,
  starred: false,
  trashedAt: null,
  editorType: 'design',
  ...more,
})
/**
 * Folder b is in the trash, so a normal listing has one folder and a listing of the trash has two.
 */
const folders = [
  { id: 'a', name: 'A', parentId: null, trashedAt: null },
  { id: 'b', name: 'B', parentId: 'a', trashedAt: 5 },
]
/**
 * The 700 files exceed the handler's limit of 500, so the list has to be cut.
 */
const workspace = {
  listFiles: vi.fn(async () => Array.from({ length: 700 }, (_, at) => file(String(at)))),
  listFolders: async () => folders,
  getFile: async (fileKey: string) => file(fileKey, fileKey === 'old' ? { trashedAt: 1 } : {}),
  createFile: async (given: object) => file('new', given),
  renameFile: async (fileKey: string, name: string) => file(fileKey, { name }),
  duplicateFile: async () => file('copy'),
  moveFiles: vi.fn(),
  setStarred: vi.fn(),
  createFolder: async (given: object) => ({ id: 'c', ...given }),
  updateFolder: async (id: string, { name }: { name: string }) => ({ id, name }),
  trash: vi.fn(),
  restore: vi.fn(),
}
const open = vi.fn()
const road = createFileToolsHandler({
  workspace: workspace as unknown as WorkspaceRepository,
  open,
  mayCopy: async (fileKey) => fileKey !== 'theirs',
})
// Clears the recorded calls but keeps the implementations, so `listFiles` still returns its files
// and call counts start at zero in each test.
beforeEach(() => vi.clearAllMocks())

/**
 * Null from the handler is passed on as null. Otherwise `session` holds the result's own `opened`
 * field, which is separate from the `opened` key that the open action writes into its text.
 */
async function run(
  name: string,
  args: object = {},
  fileKey: string | null = null,
  turn: object | null = null,
) {
  const signal = new AbortController().signal
  const result = await road({
    name,
    args: { ...args },
    fileKey,
    turn: turn as RunningTurn | null,
    turnId: null,
    client: '',
    signal,
  })
  return (
    result && { ...JSON.parse(textOfResult(result)), ...(result.opened ? { session: result.opened } : {}) }
  )
}
const act = (action: string, args: object = {}) => run('file_action', { action, ...args })

test('lists at most 500 files, and shows deleted folders only in the trash', async () => {
  // No such place exists, so the query falls back to the recent files.
  const list = await run('list_files', { in: 'everything' })
  expect(list).toMatchObject({ in: 'recents', folders: [{ folderId: 'a', name: 'A', parentId: null }] })
  expect(list.files).toHaveLength(500)
  // The time 0 becomes the first moment of 1970, and `trashed` is absent because `trashedAt` is
  // null.
  expect(list.files[0]).toEqual({
    fileKey: '0',
    name: 'File 0',
    folderId: null,
    updatedAt: '1970-01-01T00:00:00.000Z',
    starred: false,
  })
  expect((await run('list_files', { in: 'trash' })).folders[1]).toMatchObject({
    folderId: 'b',
    trashed: true,
  })
  await run('list_files', { in: 'search', text: 'x' })
  expect(workspace.listFiles).toHaveBeenLastCalledWith({ in: 'search', text: 'x' })
})

const NOTE = 'Opened; your tools now work on it.'
// In the move row, the number 1 is dropped, the single `fileKey` is added after the list, and the
// empty `folderId` stands for the drafts. In the star row, `folderId` is enough without a
// `fileKey`.
test.each<[string, object, object]>([
  ['open', { fileKey: 'k' }, { opened: 'k', name: 'File k', note: NOTE, session: 'k' }],
  ['rename', { fileKey: 'k', name: ' New ' }, { renamed: { fileKey: 'k', name: 'New' } }],
  ['duplicate', { fileKey: 'k' }, { duplicated: { fileKey: 'copy', name: 'File copy' } }],
  ['move', { fileKeys: ['a', 1], fileKey: 'b', folderId: '' }, { moved: ['a', 'b'], to: 'Drafts' }],
  ['star', { fileKey: 'k', folderId: 'a' }, { starred: true }],
  ['create_folder', { name: 'C', color: 'red' }, { created: { folderId: 'c', name: 'C', parentId: null } }],
  ['rename_folder', { folderId: 'a', name: 'Z' }, { renamed: { folderId: 'a', name: 'Z' } }],
  ['restore', { folderIds: ['a'] }, { restored: { files: [], folders: ['a'] } }],
])('file_action %s with %j', async (action, args, answer) => expect(await act(action, args)).toEqual(answer))

// The name "constructor" exists on every plain object, so this row shows that actions are found
// only among the listed ones.
test.each<[string, object, string]>([
  ['open', {}, 'fileKey'],
  ['open', { fileKey: 'old' }, 'in the trash'],
  ['move', { folderId: 'a' }, 'fileKeys: which files to move'],
  ['trash', {}, 'fileKeys or folderIds: what to move'],
  ['constructor', {}, 'file_action constructor needs a design file open (branch works on the open file)'],
])('file_action %s with %j says what is missing', async (action, args, reason) => {
  await expect(act(action, args)).rejects.toThrow(reason)
  expect(open).not.toHaveBeenCalled()
})

test('opens a new file on request, and leaves branches to the file’s page', async () => {
  expect(await run('create_file', { kind: 'social', open: true })).toEqual({
    created: { fileKey: 'new', name: 'File new', folderId: null, kind: 'social' },
    note: NOTE,
    session: 'new',
  })
  expect(open).toHaveBeenCalledOnce()
  // Only the boolean true opens the new file, not a text such as "yes".
  expect(await run('create_file', { open: 'yes' })).not.toHaveProperty('note')
  // With a file open, null leaves the branch to that file's page. The next call gets null because
  // the tool isn't one of the handler's.
  expect(await run('file_action', { action: 'branch' }, 'k')).toBeNull()
  expect(await run('get_selection')).toBeNull()
})

test('doesn’t duplicate a file whose owner forbids copying', async () => {
  await expect(act('duplicate', { fileKey: 'theirs' })).rejects.toThrow("doesn't let viewers copy it")
  expect(await act('duplicate', { fileKey: 'own' })).toMatchObject({ duplicated: { fileKey: 'copy' } })
})

test('an agent in a chat keeps working on the chat’s file, and is told so', async () => {
  const chat = (name: string, args: object) => run(name, args, 'own', { fileKey: 'own' })
  const made = await chat('create_file', { open: true })
  expect(made).toMatchObject({ created: { fileKey: 'new' }, note: expect.stringContaining('its own file') })
  // The tab is opened, but without `session` the agent's tools stay on the chat's file.
  expect(made.session).toBeUndefined()
  expect((await chat('file_action', { action: 'open', fileKey: 'k' })).note).toBe(made.note)
  // Both calls above did open their file, although the chat stays on its own.
  expect(open).toHaveBeenCalledTimes(2)
  expect((await chat('file_action', { action: 'open', fileKey: 'own' })).note).toContain(
    'your tools work on it',
  )
})
