import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registerIpcHandlers } from '../ipc.ts'
import { runCommand } from '../menu/run-command.ts'
import { createFakePlatform, type FakePlatform, type FakeView } from '../platform/memory-platform.ts'
import { Shell } from '../shell.ts'
import { FLUSH_TIMEOUT_MS } from './flush.ts'
import { showTabListMenu, showTabMenu } from './menus.ts'
import type { TabWindow } from './needs.ts'
import { openFile, reopenLastClosedTab } from './open-tabs.ts'
import { MAX_SPARE_CRASHES, SPARE_DELAY_MS } from './spare-editor.ts'
import { DISCARD_AFTER_MS } from './unload-rules.ts'

const key = (letter: string) => letter.repeat(22)
const HOUR = 3_600_000

let folder: string
let memory: FakePlatform
let shell: Shell
const gone = new Set<string>()
let viewed: string[] = []
let uploads: { state: string }[] = []

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'tabs-'))
  gone.clear()
  viewed = []
  uploads = []
})
afterEach(() => {
  for (const { tabs } of shell.windows.controllers.values()) tabs.destroy()
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

async function start() {
  memory = createFakePlatform(folder, {
    'workspace.getFile': (fileKey: string) => {
      if (gone.has(fileKey)) throw Object.assign(new Error('gone'), { code: 'not-found' })
      return { fileKey, name: `File ${fileKey[0]}`, trashedAt: null, thumbnail: null, updatedAt: 5 }
    },
    'workspace.recordViewed': (fileKey: string) => void viewed.push(fileKey[0]!),
    'multiplayer.uploads': () => uploads,
    'store.shutdown': () => null,
  })
  shell = new Shell(memory)
  registerIpcHandlers(shell)
  shell.menu.install()
  shell.store.start((reason) => void shell.lifecycle.handleRepeatedStoreCrash(reason))
  await settle()
  const window = shell.windows.restoreSession()
  await settle()
  return window.tabs
}
const settle = () => vi.advanceTimersByTimeAsync(1)
const pageOf = (index: number, window: TabWindow = shell.windows.front!) =>
  window.tabs.loadedTabs.get(window.tabs.state.tabs[index]!.id)?.view as FakeView
const titles = (window = shell.windows.front!) => window.tabs.state.tabs.map((tab) => tab.title)

test('switching tabs shows one page, hides the previous one and lets it save', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  openFile(tabs, { fileKey: key('b'), title: 'B' })
  const [a, b] = [pageOf(0), pageOf(1)]
  expect([a.shown, b.shown]).toEqual([false, true])
  expect(a.heard('tab:visibility')).toEqual([{ visible: true }, { visible: false }])
  expect(a.heard('tab:flush')).toMatchObject([{ reason: 'hide' }])
  openFile(tabs, { fileKey: key('c'), background: true })
  expect([b.shown, pageOf(2)]).toEqual([true, undefined])
  await settle()
  expect(titles()[2]).toBe('File c')
  // leaving the front also records a view of the file
  tabs.dispatch({ type: 'activate', id: 'home', at: 1 })
  await settle()
  expect(viewed.join('')).toBe('aabb')
})

test('a file has one tab in the whole application', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const other = shell.windows.openNewWindow(tabs.ctl).tabs
  other.newTab()
  const waiting = other.state.tabs[0]!.id
  expect(openFile(other, { fileKey: key('a') }, 0, waiting)).toMatchObject({ existing: true })
  expect([other.state.tabs, tabs.front?.title]).toEqual([[], 'A'])
})

test('opening a file in a closed window creates no page', async () => {
  const { ctl } = await start()
  const other = shell.windows.openNewWindow(ctl)
  await other.win.destroy()
  openFile(other.tabs, { fileKey: key('a') })
  expect(memory.made.filter(({ window, destroyed }) => window === other.win && !destroyed)).toEqual([])
})

test('closing a window saves all pages at the same time, then asks one question after another', async () => {
  const tabs = await start()
  for (const letter of ['a', 'b', 'c']) openFile(tabs, { fileKey: key(letter), title: letter.toUpperCase() })
  pageOf(0).saving = () => 'never'
  pageOf(1).saving = (reason) => (reason === 'close' ? 'Disk full' : undefined)
  memory.answers = ['Close Tab', 'Cancel']
  const closing = tabs.ctl.requestClose()
  await settle()
  // Home and the tab strip save, too: the user may be typing a name there
  const asked = [pageOf(0), pageOf(1), pageOf(2), tabs.home as FakeView, tabs.ctl.tabbar as FakeView]
  expect(asked.map((page) => page.heard('tab:flush').at(-1))).toMatchObject(
    Array(5).fill({ reason: 'close' }),
  )
  expect(memory.asked).toEqual([])
  await vi.advanceTimersByTimeAsync(FLUSH_TIMEOUT_MS)
  await closing
  expect(memory.asked.map(({ message }) => message)).toEqual([
    '“A” isn’t responding.',
    'Your recent changes to “B” couldn’t be saved.',
  ])
  expect([tabs.ctl.closed, titles()]).toEqual([false, ['A', 'B', 'C']])
})

test('a page that is still exporting isn’t reported as unresponsive, and reloads in the same process', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const page = pageOf(0)
  const kill = vi.spyOn(page, 'kill')
  page.saving = (reason) => (reason === 'hide' ? undefined : 'works')
  void tabs.saver.saveAndReload(tabs.front!.id)
  await vi.advanceTimersByTimeAsync(FLUSH_TIMEOUT_MS)
  expect([page.loads, kill.mock.calls.length]).toEqual([2, 0])
  memory.answers = ['Close Tab']
  void tabs.saver.saveAndCloseTabs([tabs.front!.id])
  await vi.advanceTimersByTimeAsync(FLUSH_TIMEOUT_MS)
  expect(memory.asked.map(({ message }) => message)).toEqual(['“A” is still exporting or adding files.'])
  expect(titles()).toEqual([])
})

test('when a slow page has saved after all, the question about it is withdrawn and its tab closes', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const answers = ['never', undefined]
  pageOf(0).saving = () => answers.shift()
  void tabs.saver.saveAndCloseTabs([tabs.state.tabs[0]!.id])
  await vi.advanceTimersByTimeAsync(FLUSH_TIMEOUT_MS)
  expect([memory.asked.map(({ signal }) => signal?.aborted), titles()]).toEqual([[true], []])
})

test('repeating the shortcut closes one tab after another, until the user keeps one', async () => {
  const tabs = await start()
  for (const letter of ['a', 'b', 'c', 'd']) openFile(tabs, { fileKey: key(letter), title: letter })
  pageOf(1).saving = () => 'Disk full'
  memory.answers = ['Cancel']
  for (let press = 0; press < 4; press++) runCommand(shell, tabs, 'file.close-tab', 'menu')
  await vi.advanceTimersByTimeAsync(100)
  expect([titles(), tabs.front?.title, memory.asked.length]).toEqual([['a', 'b'], 'b', 1])
})

test('one "Cancel" stops quitting; otherwise the application exits and saves its session', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const other = shell.windows.openNewWindow(tabs.ctl).tabs
  openFile(other, { fileKey: key('b'), title: 'B' })
  const page = pageOf(0, other.ctl)
  page.saving = () => 'No'
  memory.answers = ['Cancel']
  expect(await shell.lifecycle.quit()).toBe(false)
  expect([memory.exited, memory.windows.some((window) => window.closed)]).toEqual([null, false])
  page.saving = () => undefined
  const quitting = shell.lifecycle.quit()
  await vi.advanceTimersByTimeAsync(5000)
  expect([await quitting, memory.exited]).toEqual([true, 0])
  const { windows } = JSON.parse(readFileSync(join(folder, 'session.json'), 'utf8'))
  expect(windows.map((window: { tabs: unknown[] }) => window.tabs.length)).toEqual([1, 1])
})

test('quitting asks about unfinished uploads again after the user has cancelled for another reason', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  pageOf(0).saving = () => 'No'
  uploads = [{ state: 'uploading' }, { state: 'done' }]
  memory.answers = ['Cancel', 'Quit Anyway', 'Cancel', 'Cancel']
  for (let attempt = 0; attempt < 3; attempt++) expect(await shell.lifecycle.quit()).toBe(false)
  const unsaved = 'Your recent changes to “A” couldn’t be saved.'
  const uploading = 'Files are still uploading'
  expect(memory.asked.map(({ message }) => message)).toEqual([uploading, uploading, unsaved, uploading])
})

test('a store that keeps crashing is restarted if the user stays, even after cancelling a quit', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  pageOf(0).saving = () => 'No'
  memory.answers = ['Quit', 'Cancel']
  for (let crash = 0; crash < 4; crash++) {
    expect(memory.stores.length).toBe(crash + 1)
    memory.stores.at(-1)!.emit('message', { type: 'error', message: 'It is in use' })
    memory.stores.at(-1)!.kill()
    await settle()
  }
  await settle()
  expect(memory.asked[0]!.detail).toMatch(/may not be saved\.\n\nIt is in use$/)
  expect([memory.stores.length, shell.store.running, memory.answers]).toEqual([5, true, []])
})

test('a crash asks the user once; the question about a hung page is withdrawn when it responds again', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const page = pageOf(0)
  page.emit('hung')
  await settle()
  expect([tabs.front?.status, memory.asked.length]).toEqual(['unresponsive', 1])
  page.emit('back')
  expect([tabs.front?.status, memory.asked[0]!.signal?.aborted]).toEqual(['ready', true])
  memory.answers = ['Reload']
  page.crash()
  await settle()
  expect([tabs.front?.status, page.loads, memory.asked[1]!.message]).toEqual(['loading', 2, '“A” crashed.'])
  // a page that doesn't respond needs a new process to reload
  const kill = vi.spyOn(page, 'kill')
  page.saving = () => 'never'
  void tabs.saver.saveAndReload(tabs.front!.id)
  await vi.advanceTimersByTimeAsync(FLUSH_TIMEOUT_MS)
  expect([tabs.front?.status, page.loads, kill.mock.calls.length, memory.asked.length]).toEqual([
    'loading',
    3,
    1,
    2,
  ])
})

test('tabs that weren’t viewed for two days are unloaded, unless their changes can’t be saved', async () => {
  const tabs = await start()
  for (const letter of 'abcdefghi') openFile(tabs, { fileKey: key(letter), title: letter })
  pageOf(0).saving = () => 'No'
  await vi.advanceTimersByTimeAsync(DISCARD_AFTER_MS + HOUR)
  const status = () => tabs.state.tabs.map((tab) => (tab.status === 'discarded' ? '-' : tab.title)).join('')
  expect(status()).toBe('a----fghi')
  expect(tabs.freedMemory.get(tabs.state.tabs[1]!.id)).toBe(100)
  tabs.dispatch({ type: 'activate', id: tabs.state.tabs[1]!.id, at: Date.now() })
  expect([status(), tabs.freedMemory.size]).toEqual(['ab---fghi', 3])
})

test('unloaded tabs that the user only passes don’t continue loading', async () => {
  const tabs = await start()
  for (const letter of 'abcd') openFile(tabs, { fileKey: key(letter), title: letter, background: true })
  for (const [index, { id }] of tabs.state.tabs.entries()) {
    tabs.dispatch({ type: 'activate', id, at: Date.now() })
    // only the second page has finished loading, so it stays loaded in the background
    if (index !== 1) pageOf(index).state = 'loading'
  }
  expect(tabs.state.tabs.map(({ status }) => status)).toEqual([
    'discarded',
    'loading',
    'discarded',
    'loading',
  ])
  expect(memory.made.filter(({ role, destroyed }) => role === 'editor' && !destroyed).length).toBe(2)
})

test('when memory runs short, the least recently viewed tabs of all windows are saved and unloaded', async () => {
  const tabs = await start()
  Object.assign(memory.system, { memoryMb: 1500 })
  const other = shell.windows.openNewWindow(tabs.ctl).tabs
  const open = async (into: typeof tabs, letter: string) => {
    openFile(into, { fileKey: key(letter), title: letter })
    await vi.advanceTimersByTimeAsync(10)
  }
  await open(tabs, 'a')
  pageOf(0, tabs.ctl).saving = () => 'No'
  for (const letter of 'bc') await open(tabs, letter)
  for (const letter of 'def') await open(other, letter)
  const awake = () =>
    [tabs, other].map(({ state }) =>
      state.tabs.map((tab) => (tab.status === 'discarded' ? '-' : tab.title)).join(''),
    )
  expect(awake()).toEqual(['a-c', 'def'])
  for (const letter of 'gh') await open(other, letter)
  // a tab that its window shows is never unloaded
  expect(awake()).toEqual(['a-c', '--fgh'])
})

test('the spare editor takes the next opened file and is replaced, unless it keeps crashing', async () => {
  const tabs = await start()
  const home = tabs.home as FakeView
  home.emit('ready')
  const spares = () => memory.made.filter((view) => view.query === 'editor' && !view.destroyed)
  await vi.advanceTimersByTimeAsync(SPARE_DELAY_MS)
  const [spare] = spares()
  await shell.troubleshooting.applyGraphicsBackend(tabs.ctl.win, 'webgl2')
  expect(spare!.query).toBe('editor&gfx=webgl2')
  await shell.troubleshooting.applyGraphicsBackend(tabs.ctl.win, 'default')
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  expect(pageOf(0)).toBe(spare)
  expect(spare!.heard('tab:attach')).toMatchObject([{ fileKey: key('a'), mode: 'edit' }])
  for (let crash = 0; crash < MAX_SPARE_CRASHES; crash++) {
    await vi.advanceTimersByTimeAsync(SPARE_DELAY_MS)
    spares().at(-1)!.crash()
  }
  await vi.advanceTimersByTimeAsync(10 * SPARE_DELAY_MS)
  expect(spares()).toEqual([spare])
})

test('deleting a file closes its tab and removes it from the recently closed tabs', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  await tabs.saver.saveAndCloseTabs([tabs.state.tabs[0]!.id])
  openFile(tabs, { fileKey: key('b'), title: 'B' })
  memory.stores[0]!.tell('workspace', { type: 'file.renamed', fileKey: key('b'), name: 'New' })
  expect(titles()).toEqual(['New'])
  gone.add(key('a'))
  await reopenLastClosedTab(tabs)
  expect([titles(), tabs.state.closed]).toEqual([['New'], []])
  const trashed = { type: 'file.trashed', fileKey: key('b'), viaFolder: null }
  memory.stores[0]!.tell('workspace', trashed)
  await settle()
  // the file was restored before its page had saved
  expect(titles()).toEqual(['New'])
  gone.add(key('b'))
  memory.stores[0]!.tell('workspace', trashed)
  await settle()
  expect([titles(), tabs.state.closed]).toEqual([[], []])
})

test('reopening twice in quick succession reopens two closed tabs', async () => {
  const tabs = await start()
  const open = ['a', 'b', 'c'].map((letter) => openFile(tabs, { fileKey: key(letter), title: letter }).tabId)
  await tabs.saver.saveAndCloseTabs(open)
  await Promise.all([reopenLastClosedTab(tabs), reopenLastClosedTab(tabs)])
  expect(titles()).toEqual(['c', 'b'])
})

test('recently closed tabs leave out files that are open again in any window', async () => {
  const tabs = await start()
  const open = (into: typeof tabs, letter: string) => openFile(into, { fileKey: key(letter), title: letter })
  await tabs.saver.saveAndCloseTabs(['a', 'b', 'c'].map((letter) => open(tabs, letter).tabId))
  await tabs.saver.saveAndCloseTabs([open(tabs, 'c').tabId])
  open(tabs, 'a')
  open(shell.windows.openNewWindow().tabs, 'b')
  const popup = vi.spyOn(memory.menus, 'popup')
  await showTabListMenu(tabs, 0, 0)
  const offered = popup.mock.lastCall![1].map((item) => item.label)
  expect(offered.slice(offered.indexOf('Recently closed tabs') + 1)).toEqual(['c'])
})

test('a new-tab page works again after a crash and a reload', async () => {
  const tabs = await start()
  tabs.newTab()
  memory.answers = ['Reload']
  pageOf(0).crash()
  await settle()
  pageOf(0).emit('loaded')
  expect([tabs.front?.status, tabs.loadedTabs.get(tabs.front!.id)?.crashed]).toEqual(['ready', false])
})

test.each([
  ['Reload', 5, false],
  ['Close window', 4, true],
])('Home and the tab strip reload three times, then the user decides: %s', async (answer, loads, closed) => {
  for (const part of ['home', 'strip']) {
    const tabs = await start()
    const page = (part === 'home' ? tabs.home : tabs.ctl.tabbar) as FakeView
    memory.answers = [answer]
    for (let crash = 0; crash < 4; crash++) {
      page.crash()
      await vi.advanceTimersByTimeAsync(1000)
    }
    expect([page.loads, tabs.ctl.closed, memory.answers]).toEqual([loads, closed, []])
  }
})

test('the menu bar shows the state of the front page’s commands', async () => {
  const tabs = await start()
  const item = (id: string) => {
    const all = shell.platform.menus.bar().flatMap((menu) => menu.submenu ?? [])
    return all.find((one) => one.id === id)
  }
  expect([item('edit.undo')?.enabled, item('file.export')?.enabled]).toEqual([true, false])
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const page = pageOf(0)
  memory.channels.handleNotification(page, 'menu:state', {
    enabled: {
      'file.export': true,
      'file.save-local-copy': true,
      unknown: true,
      'edit.undo': 'yes',
      'prefs.settings': true,
    },
    checked: { 'view.rulers': true },
  })
  expect([item('edit.undo')?.enabled, item('file.export')?.enabled, item('view.rulers')?.checked]).toEqual([
    false,
    true,
    true,
  ])
  expect(item('prefs.settings')?.enabled).toBe(true)
  const ids = ['file.export', 'file.save-local-copy']
  for (const id of ids) runCommand(shell, tabs, id, 'menu')
  expect(page.heard('menu:command')).toEqual(ids.map((id) => ({ id, source: 'menu' })))
  page.reload()
  tabs.applyMenu()
  expect(item('file.export')?.enabled).toBe(false)
})

test('context menus offer the commands that apply to a tab, and run them', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  openFile(tabs, { fileKey: key('b'), title: 'B' })
  const [a, b] = tabs.state.tabs
  const popup = vi.spyOn(memory.menus, 'popup')
  const offered = () => popup.mock.lastCall![1].map((item) => item.label ?? '-')
  await showTabMenu(tabs, 'home', 0, 0)
  expect(offered()).toEqual(['Copy Link', '-', 'Reload'])
  memory.picks = ['Open in Split Tab']
  await showTabMenu(tabs, a!.id, 0, 0)
  await showTabMenu(tabs, b!.id, 0, 0)
  expect(offered()).toContain('Separate Tabs')
  expect(offered().some((label) => label.startsWith('Move'))).toBe(false)
  memory.picks = ['A']
  await showTabListMenu(tabs, 0, 0)
  expect(tabs.front?.title).toBe('A')
})

test('a damaged session file restores its valid tabs', async () => {
  const tab = { id: 'abcdef012345', kind: 'file', fileKey: key('a'), title: 'A' }
  writeFileSync(
    join(folder, 'session.json'),
    JSON.stringify({
      version: 1,
      windows: [
        {
          id: 'main',
          bounds: { width: 10, height: 'x' },
          tabs: [
            tab,
            { ...tab, fileKey: key('b'), splitWith: tab.id, groupId: 'nobody' },
            { ...tab, title: 'twice' },
            { kind: 'file', fileKey: '../../etc' },
            'nonsense',
          ],
          activeTabId: 'nobody',
          closed: [{ kind: 'new-tab' }, { kind: 'file', fileKey: key('c'), title: 'C' }],
        },
        7,
      ],
    }),
  )
  const tabs = await start()
  expect(
    tabs.state.tabs.map(({ fileKey, status, splitWith, groupId }) => [fileKey, status, splitWith, groupId]),
  ).toEqual([
    [key('a'), 'discarded', undefined, undefined],
    [key('b'), 'discarded', undefined, undefined],
  ])
  expect(new Set(tabs.state.tabs.map((one) => one.id)).size).toBe(2)
  expect([tabs.state.active, tabs.state.closed.length]).toEqual(['home', 1])
})

test('the older file for a single window still restores its position and size', async () => {
  writeFileSync(join(folder, 'window.json'), '{"x":5,"y":6,"width":1000,"height":700,"maximized":true}')
  const tabs = await start()
  expect(tabs.ctl.bounds).toEqual({ x: 5, y: 6, width: 1000, height: 700 })
  expect(tabs.ctl.win.state.maximised).toBe(true)
  // the last window is restored as it was when it closed
  await tabs.ctl.requestClose()
  const { windows } = JSON.parse(readFileSync(join(folder, 'session.json'), 'utf8'))
  expect(windows).toMatchObject([{ id: 'main', maximized: true, bounds: { x: 5, width: 1000 } }])
})

test('invalid and forbidden calls from pages are rejected', async () => {
  const tabs = await start()
  openFile(tabs, { fileKey: key('a'), title: 'A' })
  const page = pageOf(0)
  const call = (view: FakeView, channel: string, value: unknown) => memory.channels.call(view, channel, value)
  const strip = tabs.ctl.tabbar as FakeView
  await expect(call(strip, 'nav:openFile', { fileKey: key('b') })).rejects.toThrow(
    'nav:openFile: role tabbar',
  )
  await expect(call(page, 'nav:openFile', { fileKey: '../x' })).rejects.toThrow('not a file key')
  await expect(call(page, 'nav:openPrototype', { fileKey: key('a'), pageId: '1:2:3' })).rejects.toThrow(
    'not a page',
  )
  const files = (list: unknown[]) => call(page, 'files:exportAssets', { files: list })
  await expect(files([])).rejects.toThrow('no files')
  await expect(files([{ name: 'a.png', bytes: [1] }])).rejects.toThrow('not a file')
  const huge = { name: 'a', size: 2 ** 32 }
  await expect(files([huge, huge])).rejects.toThrow('too large')
  // a page can write only the files that it announced, each of them once
  vi.spyOn(shell.files, 'folder').mockResolvedValue(folder)
  await files(['a.png', 'b.png'].map((name) => ({ name, size: 1 })))
  const write = (name: string, from = page) =>
    call(from, 'files:writeAsset', { path: join(folder, name), bytes: new Uint8Array(1) })
  await write('a.png')
  for (const refused of [
    () => write('a.png'),
    () => write('c.png'),
    () => write('b.png', tabs.home as FakeView),
  ])
    await expect(refused()).rejects.toThrow('not a file of an export')
  expect(await call(page, 'nav:openFile', { fileKey: key('b'), title: 'x'.repeat(301) })).toMatchObject({
    existing: false,
  })
  await settle()
  expect(titles()).toEqual(['A', 'File b'])
  // a comment's link opens a file, and the user opens the same file from Home before it has loaded
  const landed = vi.spyOn(tabs, 'land')
  await call(page, 'nav:openFile', { fileKey: key('c'), commentId: 'c_1' })
  await call(tabs.home as FakeView, 'nav:openFile', { fileKey: key('c') })
  expect(landed.mock.calls.map(([, place]) => place.commentId)).toEqual(['c_1'])
})
