import { beforeEach, expect, test, vi } from 'vitest'
import { currentToast, dismissToast } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { FileBrowserModel } from './browser.ts'
import { moveItems, runCommand, runMenuCommand, trashOrDeleteSelected } from './commands.ts'
import { FolderIndex } from './folders.ts'
import { handleFileListKey } from './shortcuts.ts'
import { EMPTY_WORKSPACE } from './workspace-data.ts'

vi.stubGlobal('requestAnimationFrame', () => 0)

const calls: unknown[][] = []
const workspace = new Proxy({} as Record<string, (...args: unknown[]) => Promise<unknown>>, {
  get:
    (_, method: string) =>
    async (...args: unknown[]) => {
      calls.push([method, ...args])
      if (method === 'getFile')
        return FILES[args[0] as keyof typeof FILES] ?? Promise.reject(new Error('gone'))
      return {}
    },
})
const FILES = {
  branch: { fileKey: 'branch', folderId: null, trashedAt: null, branch: { mainFileKey: 'main' } },
  main: { fileKey: 'main', folderId: 'work', trashedAt: null },
  old: { fileKey: 'old', folderId: 'work', trashedAt: 5 },
}
const folder = (id: string, parentId: string | null = null) => ({
  id,
  name: id,
  parentId,
  color: 'none',
  createdAt: 1,
  updatedAt: 1,
  trashedAt: null,
  _clk: {},
})

let browser: FileBrowserModel
beforeEach(() => {
  calls.length = 0
  for (let toast = currentToast(); toast; toast = currentToast()) dismissToast(toast.id)
  browser = new FileBrowserModel({ workspace } as unknown as FilesBackend)
})

test('typing a search adds one entry to the history, and clearing it goes back', () => {
  browser.goToLocation({ kind: 'drafts' })
  browser.goToLocation({ kind: 'trash' })
  browser.navigateHistory(-1)
  browser.searchFor('a')
  browser.searchFor('ab')
  expect(browser.state.history.map(({ kind }) => kind)).toEqual(['recents', 'drafts', 'search'])
  expect(browser.location).toEqual({ kind: 'search', text: 'ab' })
  browser.searchFor(' ')
  expect(browser.location).toEqual({ kind: 'drafts' })
})

test('revealing a file selects it in its folder or in Trash, and selects the main file of a branch', async () => {
  for (const [key, place, id] of [
    ['branch', { kind: 'folder', folderId: 'work' }, 'file:main'],
    ['old', { kind: 'trash' }, 'file:old'],
  ] as const) {
    await browser.revealFile(key)
    expect(browser.location).toEqual(place)
    expect(browser.state.selection).toEqual({ ids: [id], anchor: id })
  }
  await browser.revealFile('nothing')
  expect(browser.location).toEqual({ kind: 'trash' })
})

test('the Delete key in Trash asks for confirmation, and the sidebar’s menus still work while Trash is open', async () => {
  browser.shown.location = { kind: 'trash' }
  browser.shown.ids = ['file:old']
  browser.select(['file:old', 'file:elsewhere'])
  await trashOrDeleteSelected(browser)
  expect(calls).toEqual([])
  expect(browser.state.dialog).toEqual({ kind: 'delete-forever', targets: { files: ['old'], folders: [] } })
  const targets = { files: [], folders: ['work'] }
  await runCommand(browser, 'trash', targets)
  expect(calls).toEqual([['trash', targets]])
  await runCommand(browser, 'open', targets)
  expect(browser.location).toEqual({ kind: 'folder', folderId: 'work' })
})

test('moving skips items that are already in the folder, and Undo returns each item to its former folder', async () => {
  browser.shown.index = new FolderIndex([folder('work'), folder('inner', 'work'), folder('top')])
  const files = [
    { fileKey: 'a', folderId: 'work' },
    { fileKey: 'b', folderId: 'inner' },
    { fileKey: 'c', folderId: 'top' },
  ]
  browser.shown.live.data = { ...EMPTY_WORKSPACE, files: files as never }
  const targets = { files: ['a', 'b', 'c'], folders: ['inner', 'top'] }
  expect(await moveItems(browser, targets, 'top')).toBe(true)
  expect(calls).toEqual([
    ['moveFiles', ['a', 'b'], 'top'],
    ['updateFolder', 'inner', { parentId: 'top' }],
  ])
  calls.length = 0
  expect(currentToast()?.message).toBe('Moved to top')
  currentToast()?.action?.onAction()
  await vi.waitFor(() => expect(calls).toHaveLength(3))
  expect(calls).toEqual([
    ['moveFiles', ['a'], 'work'],
    ['moveFiles', ['b'], 'inner'],
    ['updateFolder', 'inner', { parentId: 'work' }],
  ])
  calls.length = 0
  expect(await moveItems(browser, { files: ['c'], folders: [] }, 'top')).toBe(false)
  expect(calls).toEqual([])
})

test('the Rename command of the menu bar works only if a single item is selected', async () => {
  browser.shown.ids = ['file:a', 'file:b']
  browser.select(['file:a', 'file:b'])
  await runMenuCommand(browser, 'file.rename')
  expect(browser.state.renaming).toBeNull()
  browser.select(['file:a'])
  await runMenuCommand(browser, 'file.rename')
  expect(browser.state.renaming).toBe('file:a')
})

test('keys pressed in the sidebar don’t rename or delete the files selected in the list', async () => {
  const Target = class {
    constructor(readonly place: string) {}
    closest = (selector: string) => (selector.includes(this.place) ? this : null)
  }
  vi.stubGlobal('Element', Target)
  browser.shown.ids = ['file:a']
  browser.select(['file:a'])
  const press = (key: string, place: string) =>
    handleFileListKey(browser, {
      key,
      target: new Target(place),
      preventDefault() {},
    } as unknown as KeyboardEvent)
  press('Delete', '.home-sidebar')
  press('F2', '.home-sidebar')
  expect([calls, browser.state.renaming]).toEqual([[], null])
  press('Delete', '.home-content')
  expect(calls).toEqual([['trash', { files: ['a'], folders: [] }]])
})
