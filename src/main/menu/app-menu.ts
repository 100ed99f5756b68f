/**
 * The application's menu bar. Changes to its items rebuild the whole bar. When another page comes to the front, only
 * the enabled and checked states of the items are updated.
 */
import type { KeyCombo } from '../../shared/bridge.ts'
import {
  findMenuCommand,
  INTERFACE_SCALE,
  MENU_LAYOUT,
  type MenuEntry,
  menuCommandIds,
  RECENTLY_CLOSED,
} from '../../shared/commands/menu.ts'
import { LOCALES, t } from '../../shared/i18n/index.ts'
import { comboToAccelerator } from '../../shared/shortcuts/accelerators.ts'
import { comboLabel } from '../../shared/shortcuts/combo-label.ts'
import { defaultCombosOf } from '../../shared/shortcuts/combos.ts'
import { getKeyCodeMap } from '../../shared/shortcuts/keyboard-layouts.ts'
import { HOME_TAB_ID } from '../../shared/tabs.ts'
import type { Updater } from '../help/updater.ts'
import type { MenuItem, View } from '../platform/types.ts'
import type { Settings } from '../settings/settings.ts'
import { listRecentlyClosed, reopenClosedTab } from '../tabs/open-tabs.ts'
import { getDisplayTitle, type TabManager } from '../tabs/tab-manager.ts'
import type { Views } from '../views.ts'
import { type CommandNeeds, runCommand } from './run-command.ts'

const MAC = process.platform === 'darwin'
const SEPARATOR: MenuItem = { type: 'separator' }

/** Returns the editor's default shortcuts for a command. */
const defaultKeyCombos = (commandId: string, keyboardLayout: string) =>
  defaultCombosOf(commandId, {
    mac: MAC,
    desktop: true,
    editor: 'design',
    layout: keyboardLayout,
    numbersForOpacity: true,
    oldOutlineShortcuts: false,
  }) ?? []

/**
 * Returns the text of a command's shortcut, with the characters that are printed on the keys of the given keyboard
 * layout.
 */
function shortcutText(layout: string, id: string, own: KeyCombo[] | undefined): string | undefined {
  const [first] = own ?? defaultKeyCombos(id, layout)
  return first && comboLabel(first, MAC, getKeyCodeMap(layout).label)
}

/**
 * Whether the menu handles a shortcut itself. Shortcuts without Cmd or Ctrl are only shown, because text fields must
 * receive these keys.
 */
const registersAccelerator = (accelerator: string) =>
  /(^|\+)(CmdOrCtrl|CommandOrControl|Cmd|Command|Ctrl|Control)\+/.test(accelerator)

/**
 * Returns a command's shortcut. The user's own choice has priority; an empty list means that the user has removed the
 * shortcut.
 */
function acceleratorFor(
  commandId: string,
  fallback: string | undefined,
  customCombos: KeyCombo[] | undefined,
) {
  if (customCombos) return customCombos.map(comboToAccelerator).find(Boolean)
  const [first] = defaultKeyCombos(commandId, 'generic')
  return (first && comboToAccelerator(first)) ?? fallback
}

const ROLES: Record<string, { label: string; accelerator?: string }> = {
  cut: { label: 'Cut', accelerator: 'CmdOrCtrl+X' },
  copy: { label: 'Copy', accelerator: 'CmdOrCtrl+C' },
  paste: { label: 'Paste', accelerator: 'CmdOrCtrl+V' },
  fullscreen: { label: 'Full screen', accelerator: MAC ? 'Ctrl+Cmd+F' : 'F11' },
  quit: { label: 'Quit', accelerator: 'CmdOrCtrl+Q' },
}

interface MenuNeeds extends CommandNeeds {
  settings: Settings
  views: Views
  updater: Updater
}

/** Commands that bring another page to the front. The user's input after such a shortcut is meant for that page. */
const SWITCHES_PAGE = /^(file\.(new|new-social|reopen-closed-tab)|window\..+)$/

/** The command that opens the settings. It isn't in `MENU_LAYOUT`; `#createMenuBar` adds it to the File menu. */
const SETTINGS = 'prefs.settings'

export class AppMenu {
  #needs: MenuNeeds
  #closedKey = ''
  #updateKey = ''
  /** The system's keyboard layout, or undefined if its keys show the same characters as a US keyboard. */
  #keyboard: string | undefined

  constructor(needs: MenuNeeds) {
    this.#needs = needs
    const { look, windows, troubleshooting } = needs
    look.changes.on((what) => (what === 'theme' ? this.#updateThemeItems() : this.rebuild()))
    troubleshooting.changes.on(() => this.rebuild())
    windows.lastClosed.on(() => this.rebuild())
    windows.menuChanges.on((what) => {
      if (what === 'history') this.#closedTabsChanged()
      else if (windows.front) this.#updateItemStates(windows.front.tabs)
    })
    needs.platform.menus.on('command', ({ id, accelerator, focused }) =>
      this.run(id, accelerator ? 'accelerator' : 'menu', focused),
    )
  }

  install() {
    this.#updateKey = this.#updateItemKey()
    this.rebuild()
    this.#needs.updater.onChange(() => {
      const key = this.#updateItemKey()
      if (key === this.#updateKey) return
      this.#updateKey = key
      this.rebuild()
    })
  }

  setKeyboardLayout(layout: string | undefined) {
    if (layout === this.#keyboard) return
    this.#keyboard = layout
    this.rebuild()
  }

  rebuild() {
    this.#needs.platform.menus.setBar(this.#createMenuBar())
    const front = this.#needs.windows.front
    if (front) this.#updateItemStates(front.tabs)
  }

  run(itemId: string, source: 'menu' | 'accelerator', focused: View | null) {
    const { windows, views, platform, updater, lifecycle } = this.#needs
    // A shortcut applies to the window in which it was pressed, even if another window has come to the front since.
    const own = focused && windows.controllers.get(views.infoOf(focused)?.windowId ?? '')
    const { tabs, win } = own ?? windows.front ?? {}
    if (itemId === 'role.quit') return void lifecycle.quit()
    if (itemId === 'role.fullscreen')
      return void win?.setState(win.state.fullScreen ? 'normal' : 'fullScreen')
    if (itemId === 'app.check-for-updates') return updater.check(true)
    if (itemId === 'app.restart-to-update') return updater.restartToUpdate()
    if (itemId.startsWith('role.')) return focused?.runEditCommand(itemId.slice(5) as 'cut')
    const closed = /^closed\.(\d+)$/.exec(itemId)
    const entry = closed && listRecentlyClosed(tabs)[Number(closed[1])]
    if (tabs && entry) return void reopenClosedTab(tabs, entry)
    if (!tabs || !findMenuCommand(itemId)) return
    runCommand(this.#needs, tabs, itemId, source, focused)
    // The click has toggled the checkbox. Set it to the state that the page reports.
    if (findMenuCommand(itemId)!.kind)
      platform.menus.updateItem(itemId, { checked: this.#checked(tabs, itemId) })
  }

  #createItem(id: string, more: MenuItem = {}): MenuItem {
    const entry = findMenuCommand(id)!
    const { bindings, layout, layoutPicked } = this.#needs.settings.shortcuts()
    const accelerator = acceleratorFor(id, entry.accelerator, bindings[id])
    const keyboard = layoutPicked ? layout : this.#keyboard
    const keys = keyboard && shortcutText(keyboard, id, bindings[id])
    const recording = id === 'app.performance-log' && this.#needs.troubleshooting.tracing
    const n = /^window\.tab-(\d)$/.exec(id)?.[1]
    return {
      id,
      label: recording ? t('Stop Performance Logging…') : t(entry.label, n ? { n } : undefined),
      type: entry.kind ?? 'normal',
      ...(accelerator ? { accelerator, registered: registersAccelerator(accelerator) } : {}),
      ...(SWITCHES_PAGE.test(id) ? { leaves: true } : {}),
      ...(keys ? { keys } : {}),
      ...(entry.hidden ? { visible: false } : {}),
      enabled: entry.scope === 'app' || entry.scope === 'shell',
      ...(entry.kind ? { checked: this.#isAppItemChecked(id) } : {}),
      ...more,
    }
  }

  #isAppItemChecked(id: string): boolean {
    const { look, settings } = this.#needs
    if (id.startsWith('app.theme-')) return id === `app.theme-${look.theme().preference}`
    if (id.startsWith('app.language-')) return id === `app.language-${look.locale()}`
    if (id.startsWith('app.graphics-backend-'))
      return id === `app.graphics-backend-${look.resolveGraphicsBackend()}`
    return id === 'app.disable-hardware-acceleration' && settings.read().disableHardwareAcceleration === true
  }

  #entries(list: MenuEntry[]): MenuItem[] {
    return list.map((entry): MenuItem => {
      if (entry === '-') return SEPARATOR
      if (typeof entry === 'string') return this.#createItem(entry)
      if ('role' in entry) return this.#role(entry.role)
      const label = t(entry.submenu)
      if (entry.submenu === RECENTLY_CLOSED) return this.#createClosedTabsMenu(label)
      const items = this.#entries(entry.items)
      if (entry.submenu !== INTERFACE_SCALE) return { label, type: 'submenu', submenu: items }
      const current = {
        id: 'app.interface-scale-current',
        label: `${this.#needs.look.scale}%`,
        enabled: false,
      }
      return { label, type: 'submenu', submenu: [current, ...items] }
    })
  }

  #role(role: string): MenuItem {
    const { label, accelerator } = ROLES[role]!
    // The focused page handles the keys for cut, copy and paste itself. The menu only shows them.
    const registered = role === 'quit' || role === 'fullscreen'
    return { id: `role.${role}`, label: t(label), accelerator, registered }
  }

  #createClosedTabsMenu(label: string): MenuItem {
    const closed = listRecentlyClosed(this.#needs.windows.front?.tabs)
    this.#closedKey = JSON.stringify(closed)
    const items = closed.map((tab, index) => ({ id: `closed.${index}`, label: getDisplayTitle(tab) }))
    const submenu = items.length > 0 ? items : [{ label, enabled: false }]
    return { label, type: 'submenu', enabled: items.length > 0, submenu }
  }

  /** Rebuilds the menu if its list of recently closed tabs has changed. */
  #closedTabsChanged() {
    const closed = listRecentlyClosed(this.#needs.windows.front?.tabs)
    if (JSON.stringify(closed) !== this.#closedKey) this.rebuild()
  }

  #updateItemKey(): string {
    const { enabled, state } = this.#needs.updater.status()
    return enabled ? (state.kind === 'ready' ? 'ready' : 'check') : 'off'
  }

  #createMenuBar(): MenuItem[] {
    const themes = ['light', 'dark', 'system'].map((name) => this.#createItem(`app.theme-${name}`))
    const theme: MenuItem = { label: t('Theme'), type: 'submenu', submenu: themes }
    const languages = LOCALES.map(({ id }) => this.#createItem(`app.language-${id}`))
    const language: MenuItem = { label: t('Language'), type: 'submenu', submenu: languages }
    const update: MenuItem[] = {
      ready: [{ id: 'app.restart-to-update', label: t('Restart to Update') }],
      check: [{ id: 'app.check-for-updates', label: t('Check for Updates…') }],
      off: [],
    }[this.#updateItemKey()]!
    return Object.entries(MENU_LAYOUT).map(([label, list]): MenuItem => {
      const submenu = this.#entries(list)
      if (label === 'File')
        submenu.push(SEPARATOR, theme, language, this.#createItem(SETTINGS), SEPARATOR, this.#role('quit'))
      if (label === 'Help' && update.length > 0) submenu.push(SEPARATOR, ...update)
      return { label: t(label), type: 'submenu', submenu }
    })
  }

  #updateThemeItems() {
    const { preference } = this.#needs.look.theme()
    for (const name of ['light', 'dark', 'system']) {
      this.#needs.platform.menus.updateItem(`app.theme-${name}`, { checked: name === preference })
    }
  }

  isCommandEnabled(tabs: TabManager, commandId: string): boolean {
    const entry = findMenuCommand(commandId)
    if (!entry || entry.scope === 'app') return entry !== undefined
    const { state, front } = tabs
    if (entry.scope === 'shell') {
      if (commandId === 'file.close-tab') return front !== undefined || state.tabs.length === 0
      return commandId !== 'file.reopen-closed-tab' || state.closed.length > 0
    }
    if (entry.scope === 'view' && !front && (commandId === 'edit.undo' || commandId === 'edit.redo'))
      return true
    if (front && commandId === 'file.save-local-copy') return true
    if (entry.scope === 'editor' && !front) return false
    return tabs.menuStates.get(front?.id ?? HOME_TAB_ID)?.enabled[commandId] === true
  }

  #checked(tabs: TabManager, id: string): boolean {
    if (findMenuCommand(id)?.scope === 'app') return this.#isAppItemChecked(id)
    return tabs.menuStates.get(tabs.front?.id ?? HOME_TAB_ID)?.checked[id] === true
  }

  /** Updates the enabled and checked states of all items for the page in front. */
  #updateItemStates(tabs: TabManager) {
    for (const id of [...menuCommandIds(), SETTINGS]) {
      const kind = findMenuCommand(id)?.kind
      this.#needs.platform.menus.updateItem(id, {
        enabled: this.isCommandEnabled(tabs, id),
        ...(kind ? { checked: this.#checked(tabs, id) } : {}),
      })
    }
  }

  /**
   * Shows the whole menu at a position in the window, for systems without a menu bar. Runs the command that the user
   * chooses.
   */
  async popup(tabs: TabManager, x: number, y: number) {
    const { menus } = this.#needs.platform
    const focused = tabs.frontView
    const pick = await menus.popup(tabs.ctl.win, [...menus.bar()], x, y)
    if (pick) this.run(pick, 'menu', focused)
  }
}
