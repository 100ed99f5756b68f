/**
 * Registers everything that pages can request from the main process: the services' tables of calls, and the channels
 * that the bridge script in each page uses itself.
 */

import { join } from 'node:path'
import type { MenuStatePatch, NativeMenuItem } from '../shared/bridge.ts'
import { t } from '../shared/i18n/index.ts'
import type { Account } from './account/account.ts'
import { registerAccountCalls } from './account/calls.ts'
import { textUpTo } from './calls.ts'
import { convertPdfInWorker } from './clipboard/convert.ts'
import { readVectorClipboard } from './clipboard/vector.ts'
import { registerUpdateCalls, type Updater } from './help/updater.ts'
import { fetchLinkTitle } from './link-title/link-title.ts'
import type { AppMenu } from './menu/app-menu.ts'
import { registerShortcutCalls } from './menu/shortcuts.ts'
import type { MenuItem, Role, View } from './platform/types.ts'
import type { Appearance } from './settings/appearance.ts'
import type { Settings } from './settings/settings.ts'
import { handleFlushResponse } from './tabs/flush.ts'
import { type FileCallServices, registerFileCalls } from './transfer/calls.ts'
import type { ViewInfo, Views } from './views.ts'
import { registerVuzirCalls, type VuzirConnectionStore } from './vuzir-connection.ts'
import { registerNavigationCalls, registerTabCalls } from './windows/calls.ts'
import type { WindowController } from './windows/controller.ts'

type Arguments = Record<string, unknown>
interface Sender {
  view: View
  info: ViewInfo
  ctl: WindowController
}

const ALL: Role[] = ['editor', 'home', 'tabbar', 'welcome']
const CONTENT: Role[] = ['editor', 'home']
const STRIP: Role[] = ['tabbar']

/**
 * Lets handlers destructure their argument even if a page sends null or a plain value. The fields
 * stay unknown, so each handler has to check the ones it uses.
 */
const asRecord = (value: unknown): Arguments =>
  typeof value === 'object' && value !== null ? (value as Arguments) : {}

interface PageNeeds extends FileCallServices {
  views: Views
  look: Appearance
  settings: Settings
  menu: AppMenu
  updater: Updater
  account: Account
  vuzir: VuzirConnectionStore
}

export function registerIpcHandlers(services: PageNeeds) {
  const { platform, views, windows, look } = services
  const { channels } = platform

  /** Returns the requesting view with its window, or null if the window has closed. */
  function senderOf(view: View): Sender | null {
    const info = views.infoOf(view)
    const ctl = info && windows.controllers.get(info.windowId)
    return info && ctl && !ctl.closed ? { view, info, ctl } : null
  }
  // For calls whose page waits for an answer: a sender without an open window gets an error that
  // names the channel.
  function needSender(name: string, view: View): Sender {
    const sender = senderOf(view)
    if (!sender) throw new Error(`${name}: not a view`)
    return sender
  }
  function request<R>(name: string, roles: Role[], run: (from: Sender, arg: Arguments) => R | Promise<R>) {
    channels.handle(name, roles, (view, arg) => run(needSender(name, view), asRecord(arg)))
  }
  function notice(name: string, roles: Role[], run: (from: Sender, arg: Arguments) => unknown) {
    // Nobody waits for a notice, so one that arrives after its window has closed is dropped
    // without an error.
    channels.listen(name, roles, (view, arg) => {
      const sender = senderOf(view)
      return sender ? run(sender, asRecord(arg)) : undefined
    })
  }
  channels.handle('view:init', ALL, (view) => {
    // An unknown view gets null for both fields instead of an error.
    const { tabId = null, fileKey = null } = views.infoOf(view) ?? {}
    return { tabId, fileKey }
  })
  channels.handle('theme:set', ALL, (_view, next) => look.setTheme(next))
  channels.handle('theme:contrast', ALL, (_view, on) => look.setHighContrast(on === true))
  channels.handle('theme:underline', ALL, (_view, on) => look.setUnderlineLinks(on === true))
  channels.handle('locale:set', ALL, (_view, next) => look.setLocale(next))
  // does nothing: haptic feedback exists only for trackpads on macOS
  channels.listen('haptics:tick', ALL, () => {})

  request('menu:popup', [...CONTENT, ...STRIP], ({ view, ctl }, { template, x, y }) => {
    const origin = positionOfView(ctl, view)
    // Pages send coordinates relative to their own view and without zoom, while the menu needs a
    // position in the window. With the view at 200, x = 50 and a zoom of 1.5, the menu opens at
    // 200 + 75 = 275. A value that isn't a finite number counts as 0.
    const at = (value: unknown, from: number) =>
      Math.round(from + (Number.isFinite(value) ? (value as number) : 0) * look.zoom)
    return platform.menus.popup(ctl.win, toMenuItems(template), at(x, origin.x), at(y, origin.y))
  })
  notice('page:selectionMenu', ALL, async ({ view, ctl }, { x, y, hasWords = true, isField = false }) => {
    const origin = positionOfView(ctl, view)
    const at = (value: unknown, from: number) => Math.round(from + (Number(value) || 0) * look.zoom)
    // A page that leaves out `hasWords` gets enabled commands, because the default is true; any
    // other value than true disables Cut and Copy. Paste and Select all don't depend on it.
    const enabled = hasWords === true
    const copy = { id: 'copy', label: t('Copy'), accelerator: 'CmdOrCtrl+C', enabled }
    const ofField: MenuItem[] = [
      { id: 'cut', label: t('Cut'), accelerator: 'CmdOrCtrl+X', enabled },
      copy,
      { id: 'paste', label: t('Paste'), accelerator: 'CmdOrCtrl+V' },
      { type: 'separator' },
      { id: 'selectAll', label: t('Select all'), accelerator: 'CmdOrCtrl+A' },
    ]
    const items = isField === true ? ofField : [copy]
    const pick = await platform.menus.popup(ctl.win, items, at(x, origin.x), at(y, origin.y))
    // Runs a command only for one of the four known ids, so closing the menu without a choice does
    // nothing.
    if (pick === 'cut' || pick === 'copy' || pick === 'paste' || pick === 'selectAll')
      view.runEditCommand(pick)
  })

  notice('page:typing', CONTENT, ({ ctl }) => {
    ctl.tabs.typedAt = Date.now()
  })
  notice('shell:openExternal', CONTENT, (_from, { url }) => {
    if (typeof url === 'string') platform.system.openExternal(url)
  })

  request('link:title', ['editor'], (_from, { url }) => fetchLinkTitle(url))

  request('clipboard:read-vector', ['editor'], () =>
    readVectorClipboard(platform.clipboard, (pdf) =>
      convertPdfInWorker(join(platform.app.paths.resources, 'artwork.js'), pdf),
    ),
  )

  registerFileCalls(services)
  registerTabChannels()
  registerNavigationCalls(channels, services)
  // Wrapped in a function so that `popup` is still called on the menu object and keeps its `this`.
  registerTabCalls(channels, { windows, look, popupMenu: (...at) => services.menu.popup(...at) })
  registerShortcutCalls(services)
  registerUpdateCalls(platform, services.updater)
  registerVuzirCalls(platform, services.vuzir)
  registerAccountCalls(channels, services.account)

  function registerTabChannels() {
    notice('menu:state', CONTENT, ({ view, ctl }, patch) =>
      ctl.tabs.updateMenuState(view, patch as MenuStatePatch),
    )
    // Cleans the report before the tab sees it: the title is limited to 300, an unknown status
    // becomes undefined, and an error of type string only sets `failed`, without its text being
    // passed on.
    notice('tab:report', ['editor'], ({ view, ctl }, { title, status, error }) =>
      ctl.tabs.handlePageReport(view, {
        title: textUpTo(title, 300) ?? undefined,
        status: status === 'ready' || status === 'loading' ? status : undefined,
        failed: typeof error === 'string',
      }),
    )
    // Registered without `notice`, which would drop the answer of a view whose window is already
    // closed. Here it reaches handleFlushResponse in that case too.
    channels.listen('tab:flushed', ['editor', 'home', 'tabbar'], (view, answer) =>
      handleFlushResponse(view, asRecord(answer)),
    )
    // does nothing: the browser can't fix a window's aspect ratio, so the preview page adds bars instead
    channels.listen('tab:previewAspect', ['editor'], () => {})

    // the page only sends this when its file was moved to the trash or deleted
    notice('tab:close', ['editor'], ({ view, ctl }) => {
      // The page doesn't say which file is gone. The key comes from the tab that the message was
      // sent from, so a page can only close tabs of its own file.
      const own = ctl.tabs.tab(ctl.tabs.tabIdOf(view) ?? '')
      return own && ctl.tabs.files.closeTabsOfDeletedFile(own.fileKey)
    })
  }
}

/**
 * Returns the view's top left corner within its window, to which menu positions are added. The tab
 * bar starts at the window's origin, a tab's view has the bounds of that tab, and any other view
 * fills the content area.
 */
function positionOfView(ctl: WindowController, view: View): { x: number; y: number } {
  if (view === ctl.tabbar) return { x: 0, y: 0 }
  const id = ctl.tabs.tabIdOf(view)
  const bounds = ctl.contentBounds()
  return id ? ctl.tabs.getTabBounds(id, bounds) : bounds
}

/**
 * Applies to each list separately, not to the whole menu; further items are cut off.
 */
const MAX_MENU_ITEMS = 200
/**
 * Levels count from 0, so items appear on levels 0 to 4, which makes five. A submenu below that
 * comes out empty.
 */
const MAX_MENU_LEVELS = 4

/**
 * Builds new items from the known fields only, so nothing else that a page puts into its template
 * reaches the platform's menu. Anything but an array gives an empty menu.
 */
function toMenuItems(template: unknown, level = 0): MenuItem[] {
  if (!Array.isArray(template) || level > MAX_MENU_LEVELS) return []
  return template.slice(0, MAX_MENU_ITEMS).map((given: NativeMenuItem): MenuItem => {
    if (given?.type === 'separator') return { type: 'separator' }
    // An array of children is enough to make a submenu, whatever the given type, so a checkbox
    // with children becomes one as well. The type "submenu" without an array gives an empty
    // submenu.
    const submenu = given?.type === 'submenu' || Array.isArray(given?.submenu)
    const accelerator = textUpTo(given?.accelerator, 64)
    const id = textUpTo(given?.id, 200)
    return {
      label: textUpTo(given?.label, 300) ?? '',
      type: submenu ? 'submenu' : given?.type === 'checkbox' ? 'checkbox' : 'normal',
      enabled: given?.enabled !== false,
      ...(id ? { id } : {}),
      ...(given?.type === 'checkbox' || given?.checked !== undefined
        ? { checked: given.checked === true }
        : {}),
      ...(accelerator ? { accelerator } : {}),
      ...(submenu ? { submenu: toMenuItems(given.submenu, level + 1) } : {}),
    }
  })
}
