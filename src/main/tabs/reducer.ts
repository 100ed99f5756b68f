/*
 * Computes a window's next tab state from the current state and one action, without changing the
 * state passed in. An action goes through `reduce` to a helper that makes the raw change; reopened
 * entries are then taken off the closed list and `normalizeTabs` repairs the order, groups and
 * split views. Helpers may therefore leave an arrangement that isn't valid yet, such as a pinned
 * tab behind unpinned ones. Returning the same object means that nothing changed, and it skips
 * both later steps, so a helper must build new objects and never edit existing ones.
 */
import {
  GROUP_COLORS,
  type GroupColor,
  HOME_TAB_ID,
  type TabKind,
  type TabStatus,
} from '../../shared/tabs.ts'
import {
  type ClosedTab,
  groupsOf,
  haveSameContent,
  MAX_CLOSED_TABS,
  MAX_GROUP_NAME,
  NEW_TAB_TITLE,
  newTabId,
  normalizeTabs,
  prototypeFieldsOf,
  type TabRecord,
  type TabsState,
} from './state.ts'

/**
 * Times come in with the action as `at`, so the reducer doesn't read the clock. `close` lists the
 * tabs as recently closed, while `detach` removes them without a trace in that list.
 */
export type TabAction =
  | {
      type: 'open'
      kind?: TabKind
      fileKey: string
      title?: string
      /**
       * The front tab stays as it is, and a new tab starts as `discarded`.
       */
      background?: boolean
      /** Id of a new-tab page that the opened tab replaces. */
      replace?: string
      pageId?: string
      startNodeId?: string
      /**
       * Stored as the tab's `viewedAt`, but only if the tab comes to the front.
       */
      at: number
    }
  | { type: 'activate'; id: string; at: number }
  | { type: 'status'; id: string; status: TabStatus }
  | { type: 'report'; id: string; report: { title?: string; status?: TabStatus } }
  | { type: 'retitle-file'; fileKey: string; title: string }
  | { type: 'close'; ids: string[] }
  | { type: 'detach'; ids: string[] }
  | { type: 'adopt'; tabs: TabRecord[]; at: number }
  | { type: 'drop-file'; fileKey: string }
  | { type: 'forget-closed'; fileKey: string }
  | { type: 'reopen'; at: number }
  | { type: 'pin'; id: string; pinned: boolean }
  /** `index` is the tab's new position among the window's tabs, starting at 0. Home isn't counted. */
  | { type: 'move'; id: string; index: number }
  | { type: 'group-add'; ids: string[]; groupId: string }
  | { type: 'group-remove'; ids: string[] }
  | { type: 'group-set'; groupId: string; color?: GroupColor; name?: string }
  | { type: 'ungroup'; groupId: string }
  | { type: 'split'; id: string; with: string }
  | { type: 'unsplit'; id: string }

/**
 * Applies an action and returns the next state. `normalizeTabs` then puts its tabs in a valid order. Returns the same
 * object if nothing changes.
 */
export function tabsReducer(state: TabsState, action: TabAction): TabsState {
  const next = reduce(state, action)
  return next === state ? state : normalizeTabs(forgetReopened(next))
}

/** Removes tabs that are open again from the list of recently closed tabs. */
function forgetReopened(state: TabsState): TabsState {
  // Closed entries have no tab id, so they are matched by content. This covers every way a tab can
  // come back, including `adopt`.
  const closed = state.closed.filter((entry) => !state.tabs.some((tab) => haveSameContent(tab, entry)))
  return closed.length === state.closed.length ? state : { ...state, closed }
}

function reduce(state: TabsState, action: TabAction): TabsState {
  switch (action.type) {
    case 'open':
      return openTab(state, action)
    case 'activate':
      return activateTab(state, action.id, action.at)
    case 'status':
      return setTabFields(state, [action.id], { status: action.status })
    case 'report': {
      const { title, status } = action.report
      // An empty title or status is skipped, so a report of `{ title: '', status: 'ready' }`
      // changes the status and keeps the old title.
      return setTabFields(state, [action.id], { ...(title ? { title } : {}), ...(status ? { status } : {}) })
    }
    case 'retitle-file': {
      // The kind isn't checked, so prototype tabs of the file get the new title as well.
      const ids = state.tabs
        .filter((tab) => tab.fileKey === action.fileKey && tab.fileKey !== '')
        .map((t) => t.id)
      return setTabFields(state, ids, { title: action.title })
    }
    case 'close':
      return removeTabs(state, action.ids, true)
    case 'detach':
      return removeTabs(state, action.ids, false)
    case 'adopt': {
      // Tabs are looked up by id, so two in one window must not share one. An adopted tab whose id
      // is taken gets a new one.
      const own = new Set(state.tabs.map((tab) => tab.id))
      // groups and split views stay behind in the other window
      const tabs = action.tabs.map(({ groupId, splitWith, ...tab }) =>
        own.has(tab.id) ? { ...tab, id: newTabId() } : tab,
      )
      // The last adopted tab comes to the front. An empty list changes nothing.
      const last = tabs.at(-1)
      return last ? activateTab({ ...state, tabs: [...state.tabs, ...tabs] }, last.id, action.at) : state
    }
    case 'drop-file': {
      const ids = state.tabs.filter((tab) => tab.fileKey === action.fileKey).map((tab) => tab.id)
      return forgetClosedFile(removeTabs(state, ids, false), action.fileKey)
    }
    case 'forget-closed':
      return forgetClosedFile(state, action.fileKey)
    case 'reopen': {
      // The list starts with the newest entry. The entry carries kind, file, title and prototype
      // fields but no id, so the reopened tab gets a new one.
      const [newest, ...closed] = state.closed
      return newest ? openTab({ ...state, closed }, { type: 'open', ...newest, at: action.at }) : state
    }
    case 'pin':
      // Unpinning removes the field instead of setting it to false.
      return updateTabs(state, [action.id], ({ pinned, ...tab }) =>
        action.pinned ? { ...tab, pinned: true } : tab,
      )
    case 'move':
      return moveTab(state, action.id, action.index)
    case 'group-add':
      return addToNewOrExistingGroup(state, action.ids, action.groupId)
    case 'group-remove':
      // both halves of a split view leave the group together
      return updateTabs(state, addSplitPartners(state, action.ids), ({ groupId, ...tab }) => tab)
    case 'group-set': {
      const groups = groupsOf(state).map((group) => {
        if (group.id !== action.groupId) return group
        // `??` replaces only a missing name, so an empty string clears the name of the group.
        const name = action.name?.slice(0, MAX_GROUP_NAME) ?? group.name
        const color = action.color ?? group.color
        // An unchanged group keeps its object, because the check below compares groups by
        // identity.
        return name === group.name && color === group.color ? group : { ...group, name, color }
      })
      return groups.some((group, i) => group !== groupsOf(state)[i]) ? { ...state, groups } : state
    }
    case 'ungroup': {
      // Only the tabs are changed here; `normalizeTabs` then removes the group left without
      // members.
      const ids = state.tabs.filter((tab) => tab.groupId === action.groupId).map((tab) => tab.id)
      return updateTabs(state, ids, ({ groupId, ...tab }) => tab)
    }
    case 'split':
      return createSplitView(state, action.id, action.with)
    case 'unsplit':
      return updateTabs(state, addSplitPartners(state, [action.id]), ({ splitWith, ...tab }) => tab)
  }
}

function updateTabs(state: TabsState, ids: string[], update: (tab: TabRecord) => TabRecord): TabsState {
  let changed = false
  const tabs = state.tabs.map((tab) => {
    if (!ids.includes(tab.id)) return tab
    const next = update(tab)
    // Compares the content as JSON so that setting a field to its present value counts as no
    // change. If no listed tab differs, the caller gets the same state back.
    if (JSON.stringify(next) === JSON.stringify(tab)) return tab
    changed = true
    return next
  })
  return changed ? { ...state, tabs } : state
}

const setTabFields = (state: TabsState, ids: string[], fields: Partial<TabRecord>) =>
  updateTabs(state, ids, (tab) => ({ ...tab, ...fields }))

/**
 * Extends the ids with the other halves of their split views: if `a` is split with `b`, `['a']`
 * becomes both. Unknown ids drop out, and the result follows the order of the tabs.
 */
const addSplitPartners = (state: TabsState, ids: string[]) =>
  state.tabs.filter((tab) => ids.includes(tab.id) || ids.includes(tab.splitWith ?? '')).map((tab) => tab.id)

function activateTab(state: TabsState, id: string, timestamp: number): TabsState {
  // Home has no tab record, so the lookup below would reject it.
  if (id === HOME_TAB_ID) return state.active === HOME_TAB_ID ? state : { ...state, active: HOME_TAB_ID }
  if (!state.tabs.some((tab) => tab.id === id)) return state
  // The time is updated even if the tab is already in front, so activating it again with a later
  // time does give a new state.
  const seen = setTabFields(state, [id], { viewedAt: timestamp })
  return seen.active === id ? seen : { ...seen, active: id }
}

function openTab(state: TabsState, action: Extract<TabAction, { type: 'open' }>): TabsState {
  const { kind = 'file', fileKey, title, background, replace, pageId, startNodeId, at } = action
  // The same fields serve for the search and for the new record, so opening the same content later
  // finds this tab.
  const wanted = { kind, fileKey, ...prototypeFieldsOf({ kind, pageId, startNodeId }) }
  // a tab that opens in the background doesn't replace the new-tab page that the user is looking at
  const giving = background
    ? undefined
    : state.tabs.find((tab) => tab.id === replace && tab.kind === 'new-tab')
  const known = state.tabs.find((tab) => haveSameContent(tab, wanted))
  if (known) {
    // The new-tab page is removed first. If it was in front, that briefly selects a neighbour,
    // which `activateTab` then overrides.
    const left = giving ? removeTabs(state, [giving.id], false) : state
    return background ? left : activateTab(left, known.id, at)
  }
  const tab: TabRecord = {
    id: newTabId(),
    ...wanted,
    title: title ?? (kind === 'new-tab' ? NEW_TAB_TITLE : ''),
    // a tab in the background loads its page when it is first shown
    status: background ? 'discarded' : 'loading',
  }
  let tabs: TabRecord[]
  if (giving) {
    // The file takes over the page's group and pin. Without them, normalizing could move it away
    // from the spot where the page was.
    const { groupId, pinned } = giving
    const inPlace = { ...tab, ...(groupId ? { groupId } : {}), ...(pinned ? { pinned } : {}) }
    tabs = state.tabs.map((one) => (one === giving ? inPlace : one))
  } else {
    const front = state.tabs.findIndex((one) => one.id === state.active)
    // With tabs `a` and `b` and `a` in front, the new tab goes to index 1. From Home nothing is
    // found, so it goes to index 2, the end.
    const index = front === -1 ? state.tabs.length : front + 1
    tabs = state.tabs.toSpliced(index, 0, tab)
  }
  const next = { ...state, tabs }
  return background ? next : activateTab(next, tab.id, at)
}

function removeTabs(state: TabsState, ids: string[], addToHistory: boolean): TabsState {
  const leaving = state.tabs.filter((tab) => ids.includes(tab.id))
  if (leaving.length === 0) return state
  const tabs = state.tabs.filter((tab) => !leaving.includes(tab))
  // Entries keep only what is needed to open the content again; group, pin and split view are
  // lost. The list is later reversed, so closing `a` and `b` together puts `b`, the one further
  // right, first. It is a new array, so reversing it in place doesn't touch the state.
  const history: ClosedTab[] = addToHistory
    ? leaving
        .filter((tab) => tab.kind !== 'new-tab')
        .map((tab) => ({ kind: tab.kind, fileKey: tab.fileKey, title: tab.title, ...prototypeFieldsOf(tab) }))
    : []
  const next = {
    ...state,
    tabs,
    closed:
      history.length > 0 ? [...history.reverse(), ...state.closed].slice(0, MAX_CLOSED_TABS) : state.closed,
  }
  // Takes the old state, because the closed tab's position and neighbours are needed to choose.
  return leaving.some((tab) => tab.id === state.active)
    ? { ...next, active: findNextActiveTabId(state, leaving) }
    : next
}

/**
 * Returns the id of the tab to show after the front tab was closed. The first of these that exists:
 * - the other half of its split view
 * - the file that a closed prototype belongs to
 * - the next tab to the right
 * - the nearest tab to the left
 * - Home
 */
function findNextActiveTabId(state: TabsState, closingTabs: TabRecord[]): string {
  const index = state.tabs.findIndex((tab) => tab.id === state.active)
  const front = state.tabs[index]
  const partner = state.tabs.filter((tab) => tab.id === front?.splitWith)
  const shown =
    front?.kind === 'prototype'
      ? state.tabs.filter((tab) => tab.kind === 'file' && tab.fileKey === front.fileKey)
      : []
  const after = state.tabs.slice(index + 1)
  const before = state.tabs.slice(0, index).reverse()
  // Skips tabs that close in the same action. With `a b c d`, `c` in front, and `c` and `d`
  // closing, `d` is passed over and `b` is shown.
  const next = [...partner, ...shown, ...after, ...before].find((tab) => !closingTabs.includes(tab))
  return next?.id ?? HOME_TAB_ID
}

function forgetClosedFile(state: TabsState, fileKey: string): TabsState {
  // Matches by file alone, so closed prototypes of the file are forgotten too.
  const closed = state.closed.filter((tab) => tab.fileKey !== fileKey)
  return closed.length === state.closed.length ? state : { ...state, closed }
}

/**
 * Moves a tab to another position. A tab dropped between two tabs of a group joins the group; a tab dragged out of its
 * group leaves it.
 */
function moveTab(state: TabsState, id: string, index: number): TabsState {
  const from = state.tabs.findIndex((tab) => tab.id === id)
  const tab = state.tabs[from]
  if (!tab || !Number.isInteger(index)) return state
  const rest = state.tabs.toSpliced(from, 1)
  // The index counts positions with the tab already taken out. With four tabs, an index of 9
  // becomes 3, the end.
  const to = Math.max(0, Math.min(index, rest.length))
  if (to === from) return state
  const [left, right] = [rest[to - 1], rest[to]]
  // Joining needs the same group on both sides, so a tab dropped at the edge of a group stays
  // outside.
  const joined = left?.groupId !== undefined && left.groupId === right?.groupId ? left.groupId : undefined
  // Staying needs only one neighbour from the tab's own group, so moving to the edge of that group
  // doesn't leave it.
  const stays = tab.groupId !== undefined && (left?.groupId === tab.groupId || right?.groupId === tab.groupId)
  const { groupId: _, ...plain } = tab
  const group = stays ? tab.groupId : joined
  const moved = group === undefined || tab.pinned ? plain : { ...plain, groupId: group }
  const tabs = rest.toSpliced(to, 0, moved)
  // if the tab is in a split view, move the other half with it
  const partner = tabs.find((one) => one.id === tab.splitWith)
  if (!partner) return { ...state, tabs }
  const others = tabs.filter((one) => one !== partner)
  const at = others.indexOf(moved)
  // Keeps the left half on the left. Only the moved tab was rebuilt, so its partner is still the
  // same object and can be found in the old list.
  const follows = state.tabs.indexOf(partner) > from
  return { ...state, tabs: others.toSpliced(follows ? at + 1 : at, 0, partner) }
}

function addToNewOrExistingGroup(state: TabsState, ids: string[], groupId: string): TabsState {
  const members = addSplitPartners(state, ids)
  // Without a known tab, no group is created.
  if (members.length === 0) return state
  const groups = groupsOf(state)
  if (groups.some((group) => group.id === groupId)) return setTabFields(state, members, { groupId })
  const taken = new Set(groups.map((group) => group.number))
  let number = 1
  // Takes the lowest free number: if 1 and 3 are in use, the new group gets 2 and the second
  // color. Colors repeat once the numbers exceed the palette.
  while (taken.has(number)) number++
  const color = GROUP_COLORS[(number - 1) % GROUP_COLORS.length]!
  const group = { id: groupId, number, name: '', color }
  return { ...setTabFields(state, members, { groupId }), groups: [...groups, group] }
}

function createSplitView(state: TabsState, id: string, otherId: string): TabsState {
  const both = [id, otherId].map((one) => state.tabs.find((tab) => tab.id === one))
  // Both tabs must exist, differ and be unpinned.
  if (id === otherId || both.some((tab) => !tab || tab.pinned)) return state
  // The link must be set on both tabs, since `normalizeTabs` drops one that isn't returned. That
  // also frees a former partner: if `d` was split with `c` and now joins `a`, the link left on `c`
  // is removed.
  const tabs = state.tabs.map((tab) => {
    if (tab.id === id) return { ...tab, splitWith: otherId }
    if (tab.id === otherId) return { ...tab, splitWith: id }
    return tab
  })
  return { ...state, tabs }
}
