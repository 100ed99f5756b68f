/*
 * Checks the rules behind the file browser's lists: which folders are visible, how files are
 * sorted, what a click, key or selection box selects, and which menu entries are enabled. Most
 * tests build small records with `folder` and `file`, call one function and compare ids, so they
 * need neither a store nor a DOM. Loading, debouncing and prefetching are tested with stubs and
 * with fake or very short timers. The tests share no records, but fake timers are global and have
 * to be restored.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FolderRecord, ListedFile } from '../../shared/store/index.ts'
import { branchSwitchMenu } from './branch-menu.ts'
import { FolderIndex } from './folders.ts'
import { computeCardGrid, itemIndicesInBox } from './grid.ts'
import { listItems, sortFiles, targetsOfItemIds } from './items.ts'
import { fileQueryFor, locationTitle, sortAfterHeaderClick } from './locations.ts'
import { itemMenu } from './menus.ts'
import { createPagePrefetcher } from './prefetch.ts'
import { EMPTY_SELECTION, itemIdAfterMoveKey, keyboardMoveStartId, selectionAfterClick } from './selection.ts'
import { debounceWithLimit, loadWorkspaceData } from './workspace-data.ts'

/**
 * The id is also the name, so expected ids show the order by name too. `more` is spread last and
 * overrides the defaults.
 */
const folder = (id: string, parentId: string | null = null, more: Partial<FolderRecord> = {}) =>
  ({
    id,
    name: id,
    parentId,
    color: 'none',
    createdAt: 1,
    updatedAt: 1,
    trashedAt: null,
    ...more,
  }) as FolderRecord
/**
 * All dates are equal by default, so a test that sorts by date must set the dates that should
 * differ.
 */
const file = (fileKey: string, more: Partial<ListedFile> = {}) =>
  ({
    fileKey,
    name: fileKey,
    editorType: 'design',
    folderId: null,
    createdAt: 1,
    updatedAt: 1,
    ...more,
  }) as ListedFile

test('a folder inside a deleted folder is hidden, and Trash lists only the outermost one', () => {
  // 'inside' isn't trashed itself but lies in a trashed folder, 'older' was trashed on its own
  // before its parent, and the parent of 'lost' isn't in the index.
  const index = new FolderIndex([
    folder('Page 10'),
    folder('Page 2'),
    folder('old', null, { trashedAt: 5 }),
    folder('inside', 'old'),
    folder('older', 'old', { trashedAt: 4 }),
    folder('lost', 'nowhere'),
    folder('Çizim', 'Page 2'),
  ])
  // Numbers in names are compared as numbers. Compared character by character, 'Page 10' would
  // come before 'Page 2'.
  expect(index.children(null).map(({ id }) => id)).toEqual(['Page 2', 'Page 10'])
  expect(['inside', 'lost', 'Çizim'].map((id) => index.isTrashedOrMissing(id))).toEqual([true, true, false])
  expect(index.topLevelTrashedFolders().map(({ id }) => id)).toEqual(['old'])
  // The search ignores outer spaces, case and diacritics, so ' cizi' finds 'Çizim'.
  expect(index.search(' cizi').map(({ id }) => id)).toEqual(['Çizim'])
  expect([index.search('inside'), index.search('  ')]).toEqual([[], []])
  // The set holds folders to leave out. Depth counts from 1 at the top level.
  expect(index.listInTreeOrder(new Set(['Page 10'])).map((row) => [row.folder.id, row.depth])).toEqual([
    ['Page 2', 1],
    ['Çizim', 2],
  ])
  // A subtree includes its own root and also subfolders that were trashed separately.
  expect([...index.subtreeIds('old')]).toEqual(['old', 'inside', 'older'])
})

test('folders that contain each other don’t cause an endless loop', () => {
  const index = new FolderIndex([folder('a', 'b'), folder('b', 'a')])
  // Following parents from 'a' gives b, a, b and so on without reaching null. The path is cut off
  // at 32 entries, while the subtree holds each of the two ids once.
  expect([index.isTrashedOrMissing('a'), index.path('a').length, index.subtreeIds('a').size]).toEqual([
    false,
    32,
    2,
  ])
})

test('files with equal dates and names have the same order in both sort directions', () => {
  const files = [file('b', { name: 'x' }), file('a', { name: 'x' }), file('c', { name: 'y', updatedAt: 9 })]
  const keys = (order: 'default' | 'reversed') =>
    sortFiles(files, 'last-modified', order).map(({ fileKey }) => fileKey)
  // 'a' and 'b' tie on date and name, so the file key decides. Reversing moves 'c' to the end but
  // keeps 'a' before 'b'; simply reversing the array would give c last only by luck of its date
  // and would swap the tied files.
  expect([keys('default'), keys('reversed')]).toEqual([
    ['c', 'a', 'b'],
    ['a', 'b', 'c'],
  ])
})

test('folders are listed before files, and a filter limits the list to one kind', () => {
  const listing = {
    folders: new FolderIndex([folder('a'), folder('b', 'a')]),
    location: { kind: 'folder', folderId: 'a' } as const,
    files: [file('one'), file('two', { editorType: 'buzz' })],
    counts: new Map([['b', 3]]),
    sort: 'alphabetical' as const,
  }
  const items = listItems(listing)
  expect(targetsOfItemIds(items.map(({ id }) => id))).toEqual({ files: ['one', 'two'], folders: ['b'] })
  // The first item has a file count, which shows that folder 'b' precedes the files. The 3 comes
  // from `counts`, looked up by folder id.
  expect(items[0]).toMatchObject({ fileCount: 3 })
  // The filter removes the design file and also the folder, because the array must match in
  // length.
  expect(listItems({ ...listing, filter: 'social' })).toMatchObject([{ file: { fileKey: 'two' } }])
  expect(fileQueryFor({ kind: 'search', text: '  ' })).toBeNull()
  expect(locationTitle({ kind: 'folder', folderId: 'gone' }, [])).toBe('Folder')
})

test('clicking the sorted column reverses the order, and clicking another one sorts by it', () => {
  const sort = { key: 'alphabetical', order: 'default' } as const
  expect(sortAfterHeaderClick('drafts', sort, 'name')).toEqual({ key: 'alphabetical', order: 'reversed' })
  expect(sortAfterHeaderClick('drafts', sort, 'date')).toEqual({ key: 'last-modified', order: 'default' })
  // In Trash the date column stands for 'date-trashed'. Any key other than 'alphabetical' counts
  // as the date column, so this click reverses the order instead of choosing a new key.
  expect(sortAfterHeaderClick('trash', { key: 'date-trashed', order: 'default' }, 'date')?.order).toBe(
    'reversed',
  )
})

test('Shift extends the selection from its anchor, with mouse clicks and with arrow keys', () => {
  const ids = ['a', 'b', 'c', 'd', 'e']
  const c = selectionAfterClick(EMPTY_SELECTION, ids, 'c')
  // An arrow key with Shift is treated as a Shift-click on the next item. The move starts at the
  // moving end of the selection, not at its anchor: after c to d, the next step down must start at
  // d to reach e.
  const step = (from: typeof c, key: 'ArrowDown' | 'ArrowUp') =>
    selectionAfterClick(from, ids, itemIdAfterMoveKey(ids, keyboardMoveStartId(from, true), key, 1)!, {
      shift: true,
    })
  expect(step(step(c, 'ArrowDown'), 'ArrowDown').ids).toEqual(['c', 'd', 'e'])
  expect(step(step(c, 'ArrowUp'), 'ArrowUp').ids).toEqual(['a', 'b', 'c'])
  // The range is rebuilt from the anchor at each step, so going back shrinks it.
  expect(step(step(c, 'ArrowDown'), 'ArrowUp').ids).toEqual(['c'])
  // Deselecting an item still makes it the anchor for a later Shift-click.
  expect(selectionAfterClick(c, ids, 'c', { meta: true })).toEqual({ ids: [], anchor: 'c' })
  // If the anchor is no longer in the list, a Shift-click acts like a plain click and 'a' is
  // dropped.
  expect(selectionAfterClick({ ids: ['a'], anchor: 'gone' }, ids, 'd', { shift: true })).toEqual({
    ids: ['d'],
    anchor: 'd',
  })
  // in a grid with four columns there is nothing below item 4, so the last item gets the focus
  expect(itemIdAfterMoveKey(['1', '2', '3', '4', '5'], '4', 'ArrowDown', 4)).toBe('5')
  expect([
    itemIdAfterMoveKey(ids, null, 'ArrowLeft', 1),
    itemIdAfterMoveKey(ids, null, 'ArrowRight', 1),
  ]).toEqual(['e', 'a'])
})

test('the menu of several items disables commands that don’t work for all of them', () => {
  // Separators are plain strings and are skipped. Only top-level entries are examined, so
  // 'color:none' below is the submenu's own entry.
  const disabled = (files: number, folders: number, more = {}) =>
    itemMenu({ location: { kind: 'drafts' }, files, folders, allStarred: false, ...more }).flatMap((entry) =>
      typeof entry === 'object' && 'id' in entry && entry.disabled ? [entry.id] : [],
    )
  // Two folders can still be starred, moved and trashed together; commands that need exactly one
  // item are disabled.
  expect(disabled(0, 2)).toEqual(['open', 'new-folder', 'rename', 'color:none'])
  expect(disabled(1, 1)).toEqual(['open', 'open-new-tab', 'copy-link', 'duplicate', 'rename'])
  expect(disabled(1, 0)).toEqual([])
  expect(disabled(1, 0, { viewOnly: true })).toEqual(['rename'])
})

test('if a folder’s files can’t be loaded, all folders and their file counts still are', async () => {
  const repo = {
    getWorkspace: async () => ({ teamName: 'We' }),
    getPrefs: async () => ({}),
    listFolders: async () => [folder('a'), folder('b', null, { trashedAt: 1 })],
    listFiles: async (query: { in: string }) => {
      if (query.in === 'folder') throw new Error('No such folder')
      return []
    },
    folderContents: async () => ({ a: { count: 2, newest: [{ fileKey: 'x', thumbnail: null }] } }),
  }
  // The stub has only the methods needed here, and `as never` lets it pass as the full store type.
  const data = await loadWorkspaceData(repo as never, { kind: 'folder', folderId: 'gone' })
  expect(data).toMatchObject({ ready: true, error: 'No such folder', files: [] })
  // The counts come from `folderContents`, so the failed `listFiles` call doesn't affect them.
  expect([...data.counts]).toEqual([['a', 2]])
})

test('a burst of events causes one reload, and endless events can’t delay it forever', () => {
  vi.useFakeTimers()
  // This also runs if an assertion fails. Otherwise the real waits in the prefetch test below
  // would never end.
  onTestFinished(() => void vi.useRealTimers())
  let runs = 0
  const events = debounceWithLimit(() => runs++, 30, 100)
  for (let n = 0; n < 10; n++) events.call()
  vi.advanceTimersByTime(80)
  expect(runs).toBe(1)
  // With an event every 5 ms, the 30 ms pause never occurs. Only the 100 ms limit can trigger
  // runs, and 400 ms leave room for at least two more.
  for (let ms = 0; ms < 400; ms += 5) {
    events.call()
    vi.advanceTimersByTime(5)
  }
  events.cancel()
  expect(runs).toBeGreaterThan(2)
})

test('cards stay close to their standard width at every window size', () => {
  for (const width of [500, 613, 1040, 1440, 2320, 3000]) {
    const { columns, cardWidth } = computeCardGrid(width)
    expect(cardWidth).toBeGreaterThan(200)
    expect(cardWidth).toBeLessThan(440)
    // The cards and the 32 px gaps must fit into the width minus 64 px. At 500 px that is 436 px,
    // so two cards can be at most (436 − 32) / 2 = 202 px wide, just above the lower bound.
    expect(columns * cardWidth + (columns - 1) * 32).toBeLessThanOrEqual(width - 64)
  }
})

test('a page is loaded in advance when the pointer rests on its card, with one request at a time', async () => {
  let answer = () => {}
  // Each request stays open until the test calls `answer`, which resolves the latest one.
  const page = () => new Promise<void>((done) => (answer = done))
  const prefetcher = createPagePrefetcher({ teams: { page } }, 5)
  const team = { kind: 'team', teamId: 'a' } as const
  const rest = () => new Promise((done) => setTimeout(done, 20))
  // Leaving before the 5 ms delay is over cancels the request, and a project has no loader in this
  // stub, so nothing is sent.
  prefetcher.intent(team)
  prefetcher.leave(team)
  prefetcher.intent({ kind: 'project', projectId: 'a' })
  await rest()
  expect(prefetcher.sent).toBe(0)
  // The second round sends nothing, because the first request is still unanswered.
  for (const sent of [1, 1]) {
    prefetcher.intent(team)
    await rest()
    expect(prefetcher.sent).toBe(sent)
  }
  answer()
  await rest()
  prefetcher.intent(team)
  await rest()
  expect(prefetcher.sent).toBe(2)
})

test('a selection box selects the items that it touches, and nothing in a gap between them', () => {
  // Columns cover x 10–30, 40–60 and 70–90, and rows cover y 0–40, 50–90 and 100–140. The third
  // row holds only item 6.
  const grid = { columns: 3, step: 30, width: 20, left: 10, top: 0, rowHeight: 50, height: 40 }
  const caught = (left: number, top: number, right: number, bottom: number) =>
    itemIndicesInBox(grid, 7, { left, top, right, bottom })
  // The box reaches x 45 and y 60, so it touches the first two columns of the first two rows.
  expect(caught(0, 0, 45, 60)).toEqual([0, 1, 3, 4])
  expect(caught(32, 5, 38, 30)).toEqual([])
  expect(caught(0, 42, 200, 48)).toEqual([])
  expect(caught(0, 0, 500, 500)).toEqual([0, 1, 2, 3, 4, 5, 6])
})

test('the branch menu lists the active branches, newest first', () => {
  const row = (name: string, createdAt: number, more = {}) => ({
    name,
    createdAt,
    status: 'active',
    branchFileKey: name,
    branchKey: 'cloud',
    ...more,
  })
  // 'merged' has the latest date but must not appear, since only active branches are listed.
  const rows = [row('old', 1), row('new', 2, { branchFileKey: '' }), row('merged', 3, { status: 'merged' })]
  // Any entry without an id becomes '-', so a '-' in the expected lists isn't necessarily a
  // separator.
  const ids = (entries: ReturnType<typeof branchSwitchMenu>) =>
    entries.map((entry) => (typeof entry === 'object' && 'id' in entry ? entry.id : '-'))
  const own = ['-', 'create', 'see-all']
  expect(ids(branchSwitchMenu(rows, { canManage: false }))).toEqual([
    'main',
    '-',
    '-',
    'branch:cloud',
    'branch:old',
    ...own,
  ])
  expect(ids(branchSwitchMenu([], { canManage: true }))).toEqual(['main', ...own])
})
