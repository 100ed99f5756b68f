/** Context menus of the tab strip. They are native menus, because the strip's page isn't high enough to show them. */

import { tabCalls } from '../../shared/calls/tabs.ts'
import { t } from '../../shared/i18n/index.ts'
import { GROUP_COLOR_NAMES, GROUP_COLORS, HOME_TAB_ID } from '../../shared/tabs.ts'
import { sendEventToPages } from '../calls.ts'
import type { MenuItem } from '../platform/types.ts'
import { listRecentlyClosed, reopenClosedTab } from './open-tabs.ts'
import { findSplitPartner, groupsOf, isPageTab, newTabId, type TabGroup, type TabRecord } from './state.ts'
import { getDisplayTitle, type TabManager } from './tab-manager.ts'

/**
 * Builds the native menus for a single tab, a tab group and the list of tabs, and runs what the
 * user picks. Each exported function passes a builder to `showMenu`, which gives it a fresh
 * `MenuActions`, shows the resulting entries and calls the function stored under the picked id.
 * Entries describe the state at the moment the menu opens, but their functions run later, when
 * tabs may have changed. State changes go through `tabs.dispatch`, while closing and reloading
 * tabs goes through `tabs.saver`.
 */
const SEPARATOR: MenuItem = { type: 'separator' }
/**
 * An empty name counts as no name, so such a group is shown by its number, for example "Group 2".
 */
const groupLabel = (group: TabGroup) => group.name || t('Group {number}', { number: group.number })

/**
 * Whether a tab can be shown in a split view with the front tab. Both must be files or prototypes that are neither
 * pinned nor in a split view already.
 */
const canSplit = (tab: TabRecord, front: TabRecord | undefined) =>
  front !== undefined &&
  front !== tab &&
  [tab, front].every((one) => !one.pinned && !one.splitWith && !isPageTab(one))

/** Creates menu entries, and stores by entry id which function each one runs. */
class MenuActions {
  readonly actionsById = new Map<string, () => void>()
  /**
   * The id is the number of entries created so far: the first gets "0", the third "2". Ids stay
   * unique within a menu because entries are never removed. `options` is spread last, so an `id`
   * in it would replace the generated one and the lookup would miss the function.
   */
  createItem(label: string, onSelect: () => void, options: MenuItem = {}): MenuItem {
    const id = String(this.actionsById.size)
    this.actionsById.set(id, onSelect)
    return { id, label, ...options }
  }
}

/**
 * Shows a menu, and runs the function of the chosen entry. `x` and `y` are in CSS pixels of the tab strip, which may be
 * zoomed.
 */
async function showMenu(
  tabs: TabManager,
  buildItems: (actions: MenuActions) => MenuItem[],
  x: number,
  y: number,
) {
  const actions = new MenuActions()
  const items = buildItems(actions)
  // Builders return an empty list when the tab or group no longer exists. Nothing is shown then,
  // and the preview card stays as it is.
  if (items.length === 0) return
  tabs.ctl.preview.hide()
  const { zoom } = tabs.needs.look
  // Converts to the window's scaled pixels: 33 at a zoom of 1.5 gives 49.5, rounded to 50. A value
  // that isn't a number becomes 0.
  const at = [x, y].map((value) => Math.round((Number(value) || 0) * zoom)) as [number, number]
  const pick = await tabs.needs.platform.menus.popup(tabs.ctl.win, items, ...at)
  // A null pick runs nothing, and neither does an id without a stored function.
  if (pick !== null) actions.actionsById.get(pick)?.()
}

export const showTabMenu = (tabs: TabManager, tabId: string, x: number, y: number) =>
  showMenu(tabs, (actions) => createTabMenuItems(tabs, actions, tabId), x, y)

/**
 * The order of the checks matters: Home is handled before the lookup in the tab list, an unknown
 * id gives an empty menu, and page tabs get only Reload and Close. The remaining tabs get the full
 * menu.
 */
function createTabMenuItems(tabs: TabManager, actions: MenuActions, tabId: string): MenuItem[] {
  const copyLink: MenuItem = { label: t('Copy Link'), accelerator: 'CmdOrCtrl+L', enabled: false }
  if (tabId === HOME_TAB_ID) {
    return [copyLink, SEPARATOR, actions.createItem(t('Reload'), () => tabs.home.reload())]
  }
  const tab = tabs.tab(tabId)
  if (!tab) return []
  // A tab can be listed without having a loaded page. Reload and Rename File need that page, so
  // they are disabled without it.
  const loaded = tabs.loadedTabs.has(tabId)
  const reload = actions.createItem(t('Reload'), () => void tabs.saver.saveAndReload(tabId), {
    enabled: loaded,
  })
  const close = actions.createItem(t('Close'), () => void tabs.saver.saveAndCloseTabs([tabId]))
  if (isPageTab(tab)) return [reload, SEPARATOR, close]

  // This is a function so that the list is read when an entry is chosen. If the menu opens on b
  // among a, b and c, and d is added meanwhile, Close Other Tabs passes on a, c and d. Pinned tabs
  // are included.
  const ids = () => tabs.state.tabs.map((one) => one.id)
  // Collected first because all three parts can be empty; the separator after them is added only
  // if there is something to separate.
  const places = [
    ...createTabGroupItems(tabs, actions, tab),
    ...createMoveToWindowItems(tabs, actions, tab),
    ...createSplitViewItems(tabs, actions, tab),
  ]
  return [
    actions.createItem(tab.pinned ? t('Unpin') : t('Pin'), () =>
      tabs.dispatch({ type: 'pin', id: tabId, pinned: !tab.pinned }),
    ),
    copyLink,
    ...(tab.kind === 'file'
      ? [
          actions.createItem(t('Rename File'), () => startRenamingFile(tabs, tabId), {
            enabled: loaded && tab.status === 'ready',
          }),
        ]
      : []),
    reload,
    SEPARATOR,
    ...places,
    ...(places.length > 0 ? [SEPARATOR] : []),
    close,
    actions.createItem(
      t('Close Other Tabs'),
      () => void tabs.saver.saveAndCloseTabs(ids().filter((id) => id !== tabId)),
      {
        enabled: tabs.state.tabs.length > 1,
      },
    ),
    actions.createItem(t('Close All Tabs'), () => void tabs.saver.saveAndCloseTabs(ids())),
  ]
}

/** Brings a tab to the front, and puts the cursor into the file's name so that the user can change it. */
function startRenamingFile(tabs: TabManager, tabId: string) {
  // Has to be read before the dispatch below, which activates the tab and would hide whether it
  // was already in front.
  const shown = tabs.shownTabId === tabId
  tabs.dispatch({ type: 'activate', id: tabId, at: Date.now() })
  // Looked up after the activation. If the tab still has no loaded page, the rename command is
  // silently dropped.
  const view = tabs.loadedTabs.get(tabId)?.view
  const rename = () => view?.push('menu:command', { id: 'file.rename', source: 'menu' })
  if (shown) return rename()
  // wait until the page has the focus: if it received the focus later, the name field would lose it
  const off = view?.on('focus', () => {
    // Removes the listener after its first call; otherwise the page would start renaming again
    // each time it got the focus.
    off?.()
    rename()
  })
}

/**
 * Pinned tabs get no group entries, and a grouped tab can only be removed from its group. To
 * change groups, the user removes it first and then adds it to another.
 */
function createTabGroupItems(tabs: TabManager, actions: MenuActions, tab: TabRecord): MenuItem[] {
  if (tab.pinned) return []
  if (tab.groupId) {
    return [
      actions.createItem(t('Remove from Tab Group'), () =>
        tabs.dispatch({ type: 'group-remove', ids: [tab.id] }),
      ),
    ]
  }
  // Serves both new and existing groups: a new group is simply a fresh id that no group has yet,
  // created only when the entry is chosen.
  const add = (groupId: string) => tabs.dispatch({ type: 'group-add', ids: [tab.id], groupId })
  const groups = groupsOf(tabs.state)
  return [
    {
      label: t('Add to Tab Group'),
      submenu: [
        actions.createItem(t('New Tab Group'), () => add(newTabId())),
        ...(groups.length > 0 ? [SEPARATOR] : []),
        ...groups.map((group) => actions.createItem(groupLabel(group), () => add(group.id))),
      ],
    },
  ]
}

/**
 * A tab in a split view gets no entry here until it is separated from its partner. With no other
 * window open, a single entry replaces the submenu.
 */
function createMoveToWindowItems(tabs: TabManager, actions: MenuActions, tab: TabRecord): MenuItem[] {
  if (tab.splitWith) return []
  const others = [...tabs.needs.windows.controllers.values()].filter((window) => window !== tabs.ctl)
  if (others.length === 0) {
    return [actions.createItem(t('Move to New Window'), () => void tabs.moveToWindow(tab.id))]
  }
  return [
    {
      label: t('Move to Another Window'),
      submenu: [
        actions.createItem(t('New Window'), () => void tabs.moveToWindow(tab.id)),
        SEPARATOR,
        ...others.map((window) =>
          actions.createItem(window.tabs.windowLabel(), () => void tabs.moveToWindow(tab.id, window)),
        ),
      ],
    },
  ]
}

function createSplitViewItems(tabs: TabManager, actions: MenuActions, tab: TabRecord): MenuItem[] {
  // Checked before `canSplit`, which rejects tabs that are already split and would leave no way to
  // separate them.
  if (findSplitPartner(tabs.state, tab.id)) {
    return [actions.createItem(t('Separate Tabs'), () => tabs.dispatch({ type: 'unsplit', id: tab.id }))]
  }
  // The front tab is captured when the menu opens and remains the split target. A menu opened on
  // the front tab itself gets no entry, because `canSplit` refuses to pair a tab with itself.
  const { front } = tabs
  if (!front || !canSplit(tab, front)) return []
  return [
    actions.createItem(t('Open in Split Tab'), () =>
      tabs.dispatch({ type: 'split', id: front.id, with: tab.id }),
    ),
  ]
}

export const showGroupMenu = (tabs: TabManager, groupId: string, x: number, y: number) =>
  showMenu(
    tabs,
    (actions) => {
      // The group is looked up at opening time, so the checked color is the one it had then.
      const group = groupsOf(tabs.state).find(({ id }) => id === groupId)
      if (!group) return []
      // Evaluated only when Delete group is chosen, so tabs that joined the group while the menu
      // was open are closed too.
      const members = () => tabs.state.tabs.filter((tab) => tab.groupId === groupId).map((tab) => tab.id)
      return [
        actions.createItem(t('Edit group name'), () =>
          sendEventToPages([tabs.ctl.tabbar], tabCalls, 'onEditGroup', { groupId }),
        ),
        {
          label: t('Group color'),
          submenu: GROUP_COLORS.map((color) =>
            actions.createItem(
              t(GROUP_COLOR_NAMES[color]),
              () => tabs.dispatch({ type: 'group-set', groupId, color }),
              { type: 'radio', checked: group.color === color },
            ),
          ),
        },
        SEPARATOR,
        actions.createItem(t('Ungroup'), () => tabs.dispatch({ type: 'ungroup', groupId })),
        actions.createItem(t('Delete group'), () => void tabs.saver.saveAndCloseTabs(members())),
      ]
    },
    x,
    y,
  )

export const showTabListMenu = (tabs: TabManager, x: number, y: number) =>
  showMenu(tabs, (actions) => createTabListItems(tabs, actions), x, y)

function createTabListItems(tabs: TabManager, actions: MenuActions): MenuItem[] {
  const { tabs: own, active } = tabs.state
  const closed = listRecentlyClosed(tabs)
  if (own.length === 0 && tabs.state.closed.length === 0) {
    return [{ label: t('Your open tabs and recently closed tabs will appear here'), enabled: false }]
  }
  const items: MenuItem[] = []
  // Starts a section with a disabled entry as its title. The first section gets no separator, so
  // the menu never begins with one, whichever sections are left out.
  const heading = (label: string) => {
    if (items.length > 0) items.push(SEPARATOR)
    items.push({ label, enabled: false })
  }
  if (own.length > 0) heading(t('Tabs in this window'))
  for (const tab of own) {
    const show = () => tabs.dispatch({ type: 'activate', id: tab.id, at: Date.now() })
    items.push(
      actions.createItem(getDisplayTitle(tab), show, { type: 'checkbox', checked: tab.id === active }),
    )
  }
  ;[...tabs.needs.windows.controllers.values()].forEach((window, index) => {
    // Skipped windows still count in `index`. If this window is first, the second is empty and the
    // third has tabs, the heading for the third says window 3.
    if (window === tabs.ctl || window.tabs.state.tabs.length === 0) return
    heading(t('Tabs in window {windowIndex}', { windowIndex: index + 1 }))
    for (const tab of window.tabs.state.tabs) {
      // The call goes to the other window's own manager, since this window's state doesn't hold
      // that tab.
      items.push(actions.createItem(getDisplayTitle(tab), () => window.tabs.bringForward(tab.id)))
    }
  })
  if (closed.length > 0) heading(t('Recently closed tabs'))
  for (const tab of closed)
    items.push(actions.createItem(getDisplayTitle(tab), () => void reopenClosedTab(tabs, tab)))
  return items
}
