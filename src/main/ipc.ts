/** Every channel that pages may use. Each argument is checked here again, whatever the bridge script did. */

import { join } from 'node:path'
import type { MenuStatePatch, NativeMenuItem } from '../shared/bridge.ts'
import { MOST_FILES } from '../shared/export/paths.ts'
import { fileCalls } from '../shared/file-calls.ts'
import { t } from '../shared/i18n/index.ts'
import { navCalls } from '../shared/nav-calls.ts'
import { shortcutCalls } from '../shared/shortcuts/calls.ts'
import { sanitizeShortcutSettings } from '../shared/shortcuts/settings.ts'
import { isFileKey } from '../shared/store/index.ts'
import { updateCalls } from '../shared/updates.ts'
import { vuzirCalls } from '../shared/vuzir/calls.ts'
import { serveAccount } from './account/calls.ts'
import { serve, tell } from './calls.ts'
import { convertPdf } from './clipboard/convert.ts'
import { readVectorClipboard } from './clipboard/vector.ts'
import { linkTitle } from './link-title/link-title.ts'
import type { MenuItem, Role, View } from './platform/types.ts'
import type { Shell } from './shell.ts'
import { flushed } from './tabs/flush.ts'
import { newFile, openFile, openPrototype } from './tabs/opening.ts'
import {
  exportOneAsset,
  exportPreview,
  importFiles,
  planAssets,
  saveLocalCopy,
  writeAsset,
} from './transfer.ts'
import type { ViewInfo } from './views.ts'
import { serveTabs } from './windows/calls.ts'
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
  function needSender(name: string, view: View): Sender {
    const sender = senderOf(view)
    if (!sender) throw new Error(`${name}: not a view`)
    return sender
  }
  function request<R>(name: string, roles: Role[], run: (from: Sender, arg: Arguments) => R | Promise<R>) {
    channels.handle(name, roles, (view, arg) => run(needSender(name, view), record(arg)))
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

  /** A new-tab page becomes what it opens. */
  const replaced = ({ view, info, ctl }: Sender) =>
    info.role === 'home' && view !== ctl.tabs.home ? (info.tabId ?? undefined) : undefined
  serve(channels, navCalls, {
    openFile({ fileKey, background, ...given }, view) {
      const from = needSender('nav:openFile', view)
      if (!isFileKey(fileKey)) return refuse('nav:openFile', 'not a file key')
      const nodeId = str(given.nodeId, 64) ?? undefined
      const title = str(given.title, 300) ?? undefined
      return openFile(from.ctl.tabs, { fileKey, title, background, nodeId }, Date.now(), replaced(from))
    },
    newFile({ name, folderId, editorType }, view) {
      const from = needSender('nav:newFile', view)
      return newFile(from.ctl.tabs, {
        name: str(name, 300) ?? undefined,
        folderId: str(folderId, 100),
        editorType,
        replace: replaced(from),
      })
    },
    openPrototype({ fileKey, pageId, startNodeId, title }, view) {
      const { ctl } = needSender('nav:openPrototype', view)
      if (!isFileKey(fileKey)) return refuse('nav:openPrototype', 'not a file key')
      if (!isNodeId(pageId)) return refuse('nav:openPrototype', 'not a page')
      const start = isNodeId(startNodeId) ? { startNodeId } : {}
      return openPrototype(ctl.tabs, { fileKey, pageId, ...start, title: str(title, 300) ?? undefined })
    },
    goHome: ({ revealFileKey }, view) =>
      senderOf(view)?.ctl.tabs.goHome(isFileKey(revealFileKey) ? revealFileKey : undefined),
    openDeveloper: (_none, view) => senderOf(view)?.ctl.tabs.openDeveloper(),
  })

  request('clipboard:read-vector', ['editor'], () =>
    readVectorClipboard(shell.platform.clipboard, (pdf) =>
      convertPdf(join(shell.platform.app.paths.resources, 'artwork.js'), pdf),
    ),
  )

  registerFileChannels()
  registerTabChannels()
  const { windows, look, menu, settings, updater } = shell
  serveTabs(channels, { windows, look, popupMenu: (...at) => menu.popup(...at) })

  serve(channels, shortcutCalls, {
    get: () => settings.shortcuts(),
    set(patch) {
      const before = settings.shortcuts()
      const next = sanitizeShortcutSettings({ ...before, ...patch })
      settings.change({ shortcuts: next })
      if (JSON.stringify(next.bindings) !== JSON.stringify(before.bindings)) menu.refresh()
      tell(shell.platform.views(), shortcutCalls, 'onChanged', next)
      return next
    },
  })

  serve(channels, updateCalls, { get: () => updater.status(), restart: () => updater.restart() })
  updater.onChange((status) => tell(shell.platform.views(), updateCalls, 'onState', status))
  serve(channels, vuzirCalls, {
    status: () => shell.vuzir.status(),
    connect: ({ token }) => shell.vuzir.connect(token),
    disconnect: () => shell.vuzir.disconnect(),
    images: ({ fileKey, hashes, job }, view) =>
      shell.vuzir.images(fileKey, hashes, (done, total) =>
        tell([view], vuzirCalls, 'onProgress', { job, done, total }),
      ),
  })
  serveAccount(channels, shell.account)

  function registerFileChannels() {
    serve(channels, fileCalls, {
      import: ({ folderId, paths }, view) =>
        importFiles(shell, needSender('files:import', view).ctl.tabs, str(folderId, 100), paths),
      saveLocalCopy({ fileKey, partial }, view) {
        const { ctl } = needSender('files:saveLocalCopy', view)
        if (!isFileKey(fileKey)) return refuse('files:saveLocalCopy', 'not a file key')
        return saveLocalCopy(shell, ctl.tabs, fileKey, { partial })
      },
      exportPreview({ fileKey, snapshot, options }, view) {
        const name = 'files:exportPreview'
        const { ctl } = needSender(name, view)
        if (!isFileKey(fileKey)) return refuse(name, 'not a file key')
        if (snapshot.byteLength === 0 || snapshot.byteLength > MOST_SNAPSHOT_BYTES)
          return refuse(name, 'not a snapshot')
        const pageIds = Array.isArray(options.pageIds)
          ? options.pageIds.filter((id) => str(id, 64)).slice(0, 1000)
          : ('all' as const)
        const wanted = { pageIds, inspect: options.inspect !== false, export: options.export !== false }
        return exportPreview(shell, ctl.tabs, fileKey, snapshot, wanted)
      },
      revealDataFolder: () => shell.platform.system.openPath(shell.store.workspace),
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
    channels.handle('files:pathFor', CONTENT, (view, number) =>
      Number.isSafeInteger(number) ? shell.platform.pathOfFile(view, number as number) : '',
    )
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

    // only when its file went away
    notice('tab:close', ['editor'], ({ view, ctl }) => {
      const own = ctl.tabs.tab(ctl.tabs.tabOf(view) ?? '')
      return own && ctl.tabs.files.drop(own.fileKey)
    })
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
