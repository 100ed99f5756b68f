/*
 * Runs tab actions through the real reducer and checks the resulting tab order, front tab, groups
 * and recently closed list. Small helpers build a state from one-letter tabs, and a second helper
 * applies actions one after another, so a test reads as a short session in one window. Nothing is
 * mocked, and the times passed in are plain small numbers. Several tests compare with `toBe`
 * instead of `toEqual`, because returning the same object is how the reducer reports that nothing
 * changed.
 */
import { expect, test } from 'vitest'
import { HOME_TAB_ID } from '../../shared/tabs.ts'
import { type TabAction, tabsReducer } from './reducer.ts'
import { emptyTabs, normalizeTabs, type TabRecord, type TabsState } from './state.ts'

const group = (id: string, number = 1) => ({ id, number, name: '', color: 'blue' as const })
const tab = (id: string, more: Partial<TabRecord> = {}): TabRecord => ({
  id,
  kind: 'file',
  fileKey: `file-${id}`,
  title: id,
  status: 'ready',
  ...more,
})
const state = (tabs: TabRecord[], more: Partial<TabsState> = {}): TabsState => ({
  ...emptyTabs(),
  tabs,
  ...more,
})
/**
 * Joins the ids into one string so that an order can be compared at a glance. Tabs opened by the
 * reducer get generated ids, so tests about them compare `fileKey` instead.
 */
const ids = (s: TabsState) => s.tabs.map((t) => t.id).join('')
const run = (s: TabsState, ...actions: TabAction[]) => actions.reduce(tabsReducer, s)

test('puts pinned tabs first, keeps groups and split views together and removes empty groups', () => {
  // The input breaks several rules at once: pinned `c` sits in a group, the split halves `a` and
  // `d` are apart and in different groups, and `f` names `b` as its partner although `b` doesn't
  // name `f`.
  const mixed = state(
    [
      tab('a', { groupId: 'g', splitWith: 'd' }),
      tab('b'),
      tab('c', { pinned: true, groupId: 'g' }),
      tab('d', { groupId: 'h', splitWith: 'a' }),
      tab('e', { groupId: 'g' }),
      tab('f', { splitWith: 'b' }),
    ],
    { groups: [group('g'), group('h', 2)] },
  )
  const tidy = normalizeTabs(mixed)
  // Pinned `c` comes first, `a` pulls its other half `d` next to it, `e` follows as a member of
  // the same group, and `b` and `f` keep their order.
  expect(ids(tidy)).toBe('cadebf')
  // `c` loses its group because it is pinned, and `d` takes over group `g` from `a`.
  expect(tidy.tabs.map((t) => t.groupId)).toEqual([undefined, 'g', 'g', 'g', undefined, undefined])
  expect(tidy.tabs.at(-1)).not.toHaveProperty('splitWith')
  // `d` was the only member of `h`, so that group disappears.
  expect(tidy.groups).toEqual([group('g')])
  // Tidying a valid state must return the same object, not an equal copy.
  expect(normalizeTabs(tidy)).toBe(tidy)
})

test('pinning one half ends a split view', () => {
  const pinned = state([tab('a', { splitWith: 'b' }), tab('b', { splitWith: 'a', pinned: true })])
  expect(normalizeTabs(pinned).tabs.some((t) => t.splitWith)).toBe(false)
})

test('opens a file next to the front tab, or at the end from Home, and never twice', () => {
  let s = state([tab('a'), tab('b')], { active: 'a' })
  s = run(s, { type: 'open', fileKey: 'new', title: 'New', at: 5 })
  expect(s.tabs.map((t) => t.fileKey)).toEqual(['file-a', 'new', 'file-b'])
  expect(s.active).toBe(s.tabs[1]!.id)
  // Home has no entry in `tabs`, so there is no front tab to open next to and the file goes to the
  // end.
  expect(
    run(s, { type: 'activate', id: HOME_TAB_ID, at: 6 }, { type: 'open', fileKey: 'x', at: 7 }).tabs.at(-1)
      ?.fileKey,
  ).toBe('x')
  const again = run(s, { type: 'open', fileKey: 'file-b', background: true, at: 8 })
  expect(again).toBe(s)
  expect(run(s, { type: 'open', fileKey: 'file-b', at: 8 }).active).toBe('b')
})

test('a prototype with another page or start frame gets its own tab, and so does every new-tab page', () => {
  const proto = { type: 'open', kind: 'prototype', fileKey: 'f', pageId: '0:1', at: 1 } as const
  // The last two actions name the same page and start frame, so three actions make two tabs.
  const s = run(emptyTabs(), proto, { ...proto, startNodeId: '1:2' }, { ...proto, startNodeId: '1:2' })
  expect(s.tabs).toHaveLength(2)
  expect(run(s, { ...proto, pageId: '0:2' }).tabs).toHaveLength(3)
  const page = { type: 'open', kind: 'new-tab', fileKey: '', at: 1 } as const
  expect(run(emptyTabs(), page, page).tabs).toHaveLength(2)
})

test('a new-tab page is replaced by the opened file, or closed if the file already has a tab', () => {
  const s = state([tab('a'), tab('n', { kind: 'new-tab', fileKey: '' }), tab('b')], { active: 'n' })
  const taken = run(s, { type: 'open', fileKey: 'x', replace: 'n', at: 1 })
  expect(taken.tabs.map((t) => t.fileKey)).toEqual(['file-a', 'x', 'file-b'])
  // `file-b` already has a tab, so `n` is removed without being listed as recently closed.
  const known = run(s, { type: 'open', fileKey: 'file-b', replace: 'n', at: 1 })
  expect([ids(known), known.active, known.closed]).toEqual(['ab', 'b', []])
})

test('closing a tab shows the next one, and lists files but no new-tab pages as recently closed', () => {
  const s = state([tab('a'), tab('n', { kind: 'new-tab', fileKey: '' }), tab('b')], { active: 'n' })
  const closed = run(s, { type: 'close', ids: ['n'] })
  expect([closed.active, closed.closed]).toEqual(['b', []])
  const next = run(closed, { type: 'close', ids: ['b'] })
  expect([next.active, next.closed[0]?.fileKey]).toEqual(['a', 'file-b'])
  const back = run(next, { type: 'reopen', at: 9 })
  expect([back.tabs.at(-1)?.fileKey, back.closed]).toEqual(['file-b', []])
  // Dropping a file removes its open tab too, again without adding it to the closed list.
  expect(run(back, { type: 'drop-file', fileKey: 'file-a' }).closed).toEqual([])
})

test('closing a prototype shows the tab of its file', () => {
  const shows = tab('p', { kind: 'prototype', fileKey: 'file-a' })
  const s = state([tab('a'), shows, tab('b')], { active: 'p' })
  // The neighbour on the right is `b`, but the file's own tab `a` goes first. In the next check
  // `a` closes as well, which leaves `b`.
  expect(run(s, { type: 'close', ids: ['p'] }).active).toBe('a')
  expect(run(s, { type: 'close', ids: ['a', 'p'] }).active).toBe('b')
})

test('a dragged tab joins the group around it, leaves its old group and takes its split partner along', () => {
  const s = state([tab('a', { groupId: 'g' }), tab('b', { groupId: 'g' }), tab('c'), tab('d')], {
    groups: [group('g')],
  })
  const joined = run(s, { type: 'move', id: 'd', index: 1 })
  expect([ids(joined), joined.tabs[1]?.groupId]).toEqual(['adbc', 'g'])
  // With `a` taken out, index 3 is the end of `b`, `c`, `d`. No neighbour there belongs to `g`, so
  // `a` leaves the group.
  const left = run(s, { type: 'move', id: 'a', index: 3 })
  expect([ids(left), left.tabs.at(-1)?.groupId]).toEqual(['bcda', undefined])
  const pair = run(s, { type: 'split', id: 'd', with: 'c' }, { type: 'move', id: 'c', index: 0 })
  expect(ids(pair)).toBe('cdab')
})

test.each<TabAction>([
  { type: 'activate', id: 'nobody', at: 1 },
  { type: 'status', id: 'a', status: 'ready' },
  { type: 'close', ids: ['nobody'] },
  { type: 'move', id: 'a', index: 0 },
  { type: 'split', id: 'a', with: 'a' },
  { type: 'ungroup', groupId: 'nobody' },
  { type: 'forget-closed', fileKey: 'x' },
  { type: 'reopen', at: 1 },
])('returns the same state when $type changes nothing', (action) => {
  // Neither tab has a group, a partner or a closed entry, so each action in the table finds
  // nothing to change.
  const s = state([tab('a'), tab('b')])
  expect(tabsReducer(s, action)).toBe(s)
})

test('a tab moved from another window stays pinned, but leaves its group and split view', () => {
  const moved = tab('c', { pinned: true, groupId: 'g', splitWith: 'x' })
  const s = run(state([tab('a'), tab('b')]), { type: 'adopt', tabs: [moved], at: 5 })
  // The adopted tab is appended and activated first; being pinned then moves it to the front.
  expect([ids(s), s.active]).toEqual(['cab', 'c'])
  expect(s.tabs[0]).toEqual({ ...tab('c'), pinned: true, viewedAt: 5 })
})
