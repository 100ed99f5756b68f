/** Every channel that pages may use. Each argument is checked here again, whatever the bridge script did. */

import { join } from 'node:path'
import type { MenuStatePatch, NativeMenuItem, OpenedTab } from '../shared/bridge.ts'
import { MOST_FILES } from '../shared/export/paths.ts'
import { t } from '../shared/i18n/index.ts'
import { sanitizeShortcutSettings } from '../shared/shortcuts/settings.ts'
import { isFileKey } from '../shared/store/index.ts'
import { serveAccount } from './account/calls.ts'
import { convertPdf } from './clipboard/convert.ts'
import { readVectorClipboard } from './clipboard/vector.ts'
import { linkTitle } from './link-title/link-title.ts'
import type { MenuItem, Role, View } from './platform/types.ts'
import type { Shell } from './shell.ts'
import { flushed } from './tabs/flush.ts'
import { contextMenu, groupMenu, listMenu } from './tabs/menus.ts'
import { newFile, openFile, openPrototype, reopen } from './tabs/opening.ts'
import {
  exportOneAsset,
  exportPreview,
  importFiles,
  planAssets,
  saveLocalCopy,
  writeAsset,
} from './transfer.ts'
import type { ViewInfo } from './views.ts'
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
const WITH_TABS: Role[] = ['home', 'tabbar']

const record = (value: unknown): Arguments =>
  typeof value === 'object' && value !== null ? (value as Arguments) : {}

/** A text that is too long is refused whole, never cut. */
export const str = (value: unknown, most: number): string | null =>
  typeof value === 'string' && value.length >= 1 && value.length <= most ? value : null

const isNodeId = (value: unknown): value is string => typeof value === 'string' && /^\d+:\d+$/.test(value)

const MOST_ASSET_BYTES = 2 ** 32
const MOST_SNAPSHOT_BYTES = 2 ** 30

export function registerIpc(shell: Shell) {
  const { channels } = shell.platform

  /** The sender with its window; a view whose window has gone is heard no more. */
  function senderOf(view: View): Sender | null {
    const info = shell.views.of(view)
    const ctl = info && shell.windows.controllers.get(info.windowId)
    return info && ctl && !ctl.closed ? { view, info, ctl } : null
  }
  function request<R>(name: string, roles: Role[], run: (from: Sender, arg: Arguments) => R | Promise<R>) {
    channels.handle(name, roles, (view, arg) => {
      const sender = senderOf(view)
      if (!sender) throw new Error(`${name}: not a view`)
      return run(sender, record(arg))
    })
  }
  function notice(name: string, roles: Role[], run: (from: Sender, arg: Arguments) => unknown) {
    channels.listen(name, roles, (view, arg) => {
      const sender = senderOf(view)
      return sender ? run(sender, record(arg)) : undefined
    })
  }
  const refuse = (name: string, reason: string): never => {
    throw new Error(`${name}: ${reason}`)
  }

  channels.handle('view:init', ALL, (view) => {
    const { tabId = null, fileKey = null } = shell.views.of(view) ?? {}
    return { tabId, fileKey }
  })
  channels.handle('theme:set', ALL, (_view, next) => shell.look.setTheme(next))
  channels.handle('theme:contrast', ALL, (_view, on) => shell.look.setContrast(on === true))
  channels.handle('theme:underline', ALL, (_view, on) => shell.look.setUnderlineLinks(on === true))
  channels.handle('locale:set', ALL, (_view, next) => shell.look.setLocale(next))
  // only macOS has trackpads that tick
  channels.listen('haptics:tick', ALL, () => {})

  request('menu:popup', [...CONTENT, ...STRIP], ({ view, ctl }, { template, x, y }) => {
    const origin = originOf(ctl, view)
    const at = (value: unknown, from: number) =>
      Math.round(from + (Number.isFinite(value) ? (value as number) : 0) * shell.look.zoom)
    return shell.platform.menus.popup(ctl.win, menuItems(template), at(x, origin.x), at(y, origin.y))
  })
  notice('page:selectionMenu', ALL, async ({ view, ctl }, { x, y }) => {
    const origin = originOf(ctl, view)
    const at = (value: unknown, from: number) => Math.round(from + (Number(value) || 0) * shell.look.zoom)
    const items = [{ id: 'copy', label: t('Copy'), accelerator: 'CmdOrCtrl+C' }]
    const pick = await shell.platform.menus.popup(ctl.win, items, at(x, origin.x), at(y, origin.y))
    if (pick === 'copy') view.edit('copy')
  })

  notice('shell:openExternal', CONTENT, (_from, { url }) => {
    if (typeof url === 'string') shell.platform.system.openExternal(url)
  })

  request('link:title', ['editor'], (_from, { url }) => linkTitle(url))

  request('nav:openFile', CONTENT, ({ view, info, ctl }, arg): OpenedTab => {
    const { fileKey } = arg
    if (!isFileKey(fileKey)) return refuse('nav:openFile', 'not a file key')
    const nodeId = str(arg.nodeId, 64) ?? undefined
    const title = str(arg.title, 300) ?? undefined
    const asks = { fileKey, title, background: arg.background === true, nodeId }
    const own = info.role === 'home' && view !== ctl.tabs.home ? (info.tabId ?? undefined) : undefined
    return openFile(ctl.tabs, asks, Date.now(), own)
  })
  request('nav:newFile', CONTENT, ({ view, info, ctl }, arg) =>
    newFile(ctl.tabs, {
      name: str(arg.name, 300) ?? undefined,
      folderId: str(arg.folderId, 100),
      editorType: arg.editorType === 'buzz' ? 'buzz' : undefined,
      replace: info.role === 'home' && view !== ctl.tabs.home ? (info.tabId ?? undefined) : undefined,
    }),
  )
  request('nav:openPrototype', ['editor'], ({ ctl }, arg) => {
    const { fileKey, pageId, startNodeId } = arg
    if (!isFileKey(fileKey)) return refuse('nav:openPrototype', 'not a file key')
    if (!isNodeId(pageId)) return refuse('nav:openPrototype', 'not a page')
    return openPrototype(ctl.tabs, {
      fileKey,
      pageId,
      ...(isNodeId(startNodeId) ? { startNodeId } : {}),
      title: str(arg.title, 300) ?? undefined,
    })
  })
  notice('nav:goHome', ['editor'], ({ ctl }, { revealFileKey }) =>
    ctl.tabs.goHome(isFileKey(revealFileKey) ? revealFileKey : undefined),
  )
  notice('nav:openDeveloper', ['home'], ({ ctl }) => ctl.tabs.openDeveloper())

  request('clipboard:read-vector', ['editor'], () =>
    readVectorClipboard(shell.platform.clipboard, (pdf) =>
      convertPdf(join(shell.platform.app.paths.resources, 'artwork.js'), pdf),
    ),
  )

  registerFileChannels()
  registerTabChannels()
  registerVuzirChannels()
  serveAccount(channels, shell.account)

  channels.handle('shortcuts:get', ['editor'], () => shortcuts())
  channels.handle('shortcuts:set', ['editor'], (_view, patch) => {
    const before = shortcuts()
    const given = record(patch)
    const next = sanitizeShortcutSettings(
      Object.fromEntries(Object.entries(before).map(([key, old]) => [key, key in given ? given[key] : old])),
    )
    shell.settings.change({ shortcuts: next })
    if (JSON.stringify(next.bindings) !== JSON.stringify(before.bindings)) shell.menu.refresh()
    shell.views.push('shortcuts:changed', next, 'editor')
    return next
  })
  const shortcuts = () => shell.settings.read().shortcuts ?? sanitizeShortcutSettings({})

  channels.handle('updates:get', STRIP, () => shell.updater.status())
  channels.listen('updates:restart', STRIP, () => shell.updater.restart())
  shell.updater.onChange((status) => shell.views.push('updates:state', status, 'tabbar'))

  function registerFileChannels() {
    request('files:import', CONTENT, ({ ctl }, { folderId, paths }) =>
      importFiles(shell, ctl.tabs, str(folderId, 100), Array.isArray(paths) ? paths : undefined),
    )
    request('files:saveLocalCopy', CONTENT, ({ ctl }, { fileKey, partial }) => {
      if (!isFileKey(fileKey)) return refuse('files:saveLocalCopy', 'not a file key')
      return saveLocalCopy(shell, ctl.tabs, fileKey, { partial: partial === true })
    })
    request('files:exportAssets', CONTENT, ({ view, ctl }, arg) => {
      const name = 'files:exportAssets'
      const files = Array.isArray(arg.files) ? arg.files : []
      if (files.length === 0) return refuse(name, 'no files')
      if (files.length > MOST_FILES) return refuse(name, 'too large')
      // a single file brings its bytes along, several only their sizes
      const single = files.length === 1
      let bytes = 0
      for (const file of files) {
        const size = single ? file?.bytes instanceof Uint8Array && file.bytes.byteLength : file?.size
        // anything else would become an empty file on the disk
        if (!str(file?.name, 2000) || !Number.isSafeInteger(size) || size < 0)
          return refuse(name, 'not a file')
        bytes += size
      }
      if (bytes > MOST_ASSET_BYTES) return refuse(name, 'too large')
      return single ? exportOneAsset(shell, ctl.win, files[0]) : planAssets(shell, view, files)
    })
    request('files:writeAsset', CONTENT, async ({ view }, { path, bytes }) => {
      const written = bytes instanceof Uint8Array && (await writeAsset(view, String(path), bytes))
      if (!written) refuse('files:writeAsset', 'not a file of an export')
    })
    request('files:exportPreview', CONTENT, ({ ctl }, { fileKey, snapshot, options }) => {
      const name = 'files:exportPreview'
      if (!isFileKey(fileKey)) return refuse(name, 'not a file key')
      const bytes = snapshot instanceof Uint8Array ? snapshot.byteLength : 0
      if (bytes === 0 || bytes > MOST_SNAPSHOT_BYTES) return refuse(name, 'not a snapshot')
      const given = record(options)
      const pageIds = Array.isArray(given.pageIds)
        ? given.pageIds.filter((id) => str(id, 64)).slice(0, 1000)
        : ('all' as const)
      const wanted = { pageIds, inspect: given.inspect !== false, export: given.export !== false }
      return exportPreview(shell, ctl.tabs, fileKey, snapshot as Uint8Array, wanted)
    })
    channels.handle('files:pathFor', CONTENT, (view, number) =>
      Number.isSafeInteger(number) ? shell.platform.pathOfFile(view, number as number) : '',
    )
    notice('files:revealDataFolder', CONTENT, () => shell.platform.system.openPath(shell.store.workspace))
  }

  function registerVuzirChannels() {
    const { vuzir } = shell
    channels.handle('vuzir:status', CONTENT, () => vuzir.status())
    request('vuzir:connect', CONTENT, (_from, { token }) => vuzir.connect(str(token, 2000) ?? ''))
    channels.handle('vuzir:disconnect', CONTENT, () => vuzir.disconnect())
    request('vuzir:images', ['editor'], ({ view }, { fileKey, hashes, job }) => {
      const given = Array.isArray(hashes) ? hashes : []
      const texts = given.filter((hash): hash is string => str(hash, 64) !== null)
      return vuzir.images(str(fileKey, 200) ?? '', texts, (done, total) => {
        if (!view.destroyed) view.push('vuzir:progress', { job, done, total })
      })
    })
  }

  function registerTabChannels() {
    notice('menu:state', CONTENT, ({ view, ctl }, patch) =>
      ctl.tabs.setMenuState(view, patch as MenuStatePatch),
    )
    notice('tab:report', ['editor'], ({ view, ctl }, { title, status }) =>
      ctl.tabs.report(view, {
        title: str(title, 300) ?? undefined,
        status: status === 'ready' || status === 'loading' ? status : undefined,
      }),
    )
    channels.listen('tab:flushed', ['editor'], (view, answer) => flushed(view, record(answer)))
    // the browser fixes no window's shape; the preview page letterboxes by itself
    channels.listen('tab:previewAspect', ['editor'], () => {})

    request('tabs:get', WITH_TABS, ({ ctl }) => ctl.tabs.snapshot())
    notice('tabs:activate', WITH_TABS, ({ ctl }, { tabId }) =>
      ctl.tabs.dispatch({ type: 'activate', id: String(tabId), at: Date.now() }),
    )
    notice('tabs:reopen', ['home'], ({ ctl }) => reopen(ctl.tabs))
    notice('tabs:close', ['editor', 'tabbar'], ({ view, info, ctl }, { tabId }) => {
      if (info.role !== 'editor') return ctl.tabs.keeping.close([String(tabId)])
      // an editor page closes its own tab only, and only when its file went away
      const own = ctl.tabs.tab(ctl.tabs.tabOf(view) ?? '')
      return own && ctl.tabs.files.drop(own.fileKey)
    })
    notice('tabs:move', STRIP, ({ ctl }, { tabId, index }) =>
      ctl.tabs.dispatch({ type: 'move', id: String(tabId), index: Number(index) - 1 }),
    )
    notice('tabs:newTab', STRIP, ({ ctl }) => ctl.tabs.newTab())
    notice('tabs:renameGroup', STRIP, ({ ctl }, { groupId, name }) => {
      if (typeof name !== 'string') return
      ctl.tabs.dispatch({ type: 'group-set', groupId: String(groupId), name: name.trim() })
    })
    notice('tabs:listMenu', STRIP, ({ ctl }, { x, y }) => listMenu(ctl.tabs, Number(x), Number(y)))
    notice('tabs:groupMenu', STRIP, ({ ctl }, { groupId, x, y }) =>
      groupMenu(ctl.tabs, String(groupId), Number(x), Number(y)),
    )
    notice('tabs:contextMenu', STRIP, ({ ctl }, { tabId, x, y }) =>
      contextMenu(ctl.tabs, String(tabId), Number(x), Number(y)),
    )
    notice('tabs:mainMenu', STRIP, ({ ctl }, { x, y }) => {
      const at = [x, y].map((value) => Math.round((Number(value) || 0) * shell.look.zoom)) as [number, number]
      return shell.menu.popup(ctl.tabs, ...at)
    })
    notice('tabs:hover', STRIP, ({ ctl }, { tabId, x, keyboard }) =>
      ctl.preview.hover(typeof tabId === 'string' && tabId ? tabId : null, Number(x) || 0, keyboard === true),
    )
  }
}

function originOf(ctl: WindowController, view: View): { x: number; y: number } {
  if (view === ctl.tabbar) return { x: 0, y: 0 }
  const id = ctl.tabs.tabOf(view)
  const bounds = ctl.contentBounds()
  return id ? ctl.tabs.slot(id, bounds) : bounds
}

const MOST_ITEMS = 200
const MOST_LEVELS = 4

function menuItems(template: unknown, level = 0): MenuItem[] {
  if (!Array.isArray(template) || level > MOST_LEVELS) return []
  return template.slice(0, MOST_ITEMS).map((given: NativeMenuItem): MenuItem => {
    if (given?.type === 'separator') return { type: 'separator' }
    const submenu = given?.type === 'submenu' || Array.isArray(given?.submenu)
    const accelerator = str(given?.accelerator, 64)
    const id = str(given?.id, 200)
    return {
      label: str(given?.label, 300) ?? '',
      type: submenu ? 'submenu' : given?.type === 'checkbox' ? 'checkbox' : 'normal',
      enabled: given?.enabled !== false,
      ...(id ? { id } : {}),
      ...(given?.type === 'checkbox' || given?.checked !== undefined
        ? { checked: given.checked === true }
        : {}),
      ...(accelerator ? { accelerator } : {}),
      ...(submenu ? { submenu: menuItems(given.submenu, level + 1) } : {}),
    }
  })
}
