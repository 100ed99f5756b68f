import type {
  Bridge,
  CommonBridge,
  EditorBridge,
  FlushReason,
  HomeBridge,
  Locale,
  MenuStatePatch,
  TabAttach,
  TabbarBridge,
  ThemeState,
  WelcomeBridge,
} from '../../shared/bridge.ts'
import type { EarlyInput } from '../../shared/early-input.ts'
import type { BridgeStart } from '../../shared/page-messages.ts'
import { createAgentMembers } from './agents.ts'
import { createCallMembers } from './calls.ts'
import { type Asset, exportAssets, registerFile } from './files.ts'
import type { MainConnection } from './main-connection.ts'
import {
  parseStartTheme,
  toOptionalText,
  toPlainAttach,
  toPlainMenu,
  toPlainMenuState,
  toText,
} from './plain-values.ts'
import type { PreviewOpener } from './preview-window.ts'
import { createSpellingMembers } from './spelling.ts'

export function buildBridge(
  start: BridgeStart,
  line: MainConnection,
  previews: PreviewOpener | null,
  early: EarlyInput | null,
): Bridge {
  // add members to this object instead of copying it: a copy would contain the current values of its getters
  const common = createCommonMembers(start, line)
  reportActivity(line)
  const calls = createCallMembers(start.calls, line)
  switch (start.role) {
    case 'editor':
      return deepFreeze(
        addMembers(common, createEditorMembers(common, line, previews!, early), calls) as EditorBridge,
      )
    case 'home':
      return deepFreeze(addMembers(common, createHomeMembers(common, line), calls) as HomeBridge)
    case 'tabbar':
      // the only unsaved text in the tab strip is the name of a tab group
      answerFlushRequests(line)
      return deepFreeze(addMembers(common, { role: 'tabbar' }, calls) as TabbarBridge)
    default:
      return deepFreeze(addMembers(common, { role: 'welcome' }, calls) as WelcomeBridge)
  }
}

/**
 * Adds a page's own members and its calls to the main process to the common ones. If a group contains both, the page's
 * own members take precedence.
 */
function addMembers(common: object, own: object, calls: Record<string, object>): object {
  const all = Object.assign(common, own) as Record<string, unknown>
  for (const [group, members] of Object.entries(calls)) all[group] = { ...members, ...(all[group] as object) }
  return all
}

function deepFreeze<T extends object>(value: T): T {
  for (const own of Object.values(value)) if (typeof own === 'object' && own !== null) deepFreeze(own)
  return Object.freeze(value)
}

function createCommonMembers(start: BridgeStart, line: MainConnection): CommonBridge {
  // a page may read theme and language long after it has loaded, when they may have changed
  let theme = parseStartTheme(start.theme)
  let locale: Locale = start.locale === 'tr' ? 'tr' : 'en'
  line.onPush('theme:changed', (next: ThemeState) => {
    theme = next
  })
  line.onPush('locale:changed', (next: Locale) => {
    locale = next
  })
  return {
    role: start.role,
    platform: start.platform,
    version: start.version,
    init: () => line.request('view:init'),
    ready: () => line.notify('view:ready'),
    get theme() {
      return theme
    },
    setTheme: (preference) => line.request<ThemeState>('theme:set', preference),
    setContrast: (on) => line.request('theme:contrast', on === true),
    setUnderlineLinks: (on) => line.request('theme:underline', on === true),
    onThemeChanged: (run) => line.onPush('theme:changed', run),
    get locale() {
      return locale
    },
    setLocale: (next) => line.request('locale:set', next === 'tr' ? 'tr' : 'en'),
    onLocaleChanged: (run) => line.onPush('locale:changed', run),
    onWindowState: (run) => line.onPush('window:state', run),
    onFullScreen: (run) =>
      line.onPush('window:state', (state: { fullScreen: boolean }) => run(state.fullScreen)),
    haptics: { tick: () => line.notify('haptics:tick') },
    menu: {
      popup: (template, at) =>
        line.request('menu:popup', {
          template: toPlainMenu(template),
          x: Number(at?.x) || 0,
          y: Number(at?.y) || 0,
        }),
    },
  }
}

/** Shortest time in ms between two reports that the user is active. */
const ACTIVITY_REPORT_MS = 10_000
/** Shortest time in ms between two reports that the user is typing. */
const TYPING_REPORT_MS = 500

/** Calls `tell` when one of the events occurs, but at most once in `every` ms. */
function reportOnEvents(events: readonly string[], every: number, tell: () => void): void {
  let toldAt = Number.NEGATIVE_INFINITY
  const heard = () => {
    if (performance.now() - toldAt < every) return
    toldAt = performance.now()
    tell()
  }
  for (const name of events) addEventListener(name, heard, { capture: true, passive: true })
}

function reportActivity(line: MainConnection): void {
  // users who are inactive for too long are logged out
  reportOnEvents(['pointerdown', 'keydown', 'wheel'], ACTIVITY_REPORT_MS, () => line.notify('account:input'))
  // files that agents open stay in the background while the user is typing
  reportOnEvents(['keydown'], TYPING_REPORT_MS, () => line.notify('page:typing'))
}

/** Creates the members that the bridges of editors and Home have in common. */
function createContentMembers(common: CommonBridge, line: MainConnection) {
  return {
    openExternal: (url: string) => line.notify('shell:openExternal', { url: toText(url) }),
    files: {
      exportAssets: (list: Asset[]) => exportAssets(line, list),
      pathFor: (file: File) => line.request('files:pathFor', registerFile(file)),
    },
    menu: {
      ...common.menu,
      setState: createMenuStateReporter(line),
      onCommand: (run: (command: never) => void) => line.onPush('menu:command', run),
    },
  }
}

/**
 * Reports which menu commands are enabled or checked. Changes within 16 ms are sent as one message, because pages
 * report each change separately.
 */
function createMenuStateReporter(line: MainConnection) {
  let batch: MenuStatePatch | null = null
  return (patch: MenuStatePatch) => {
    const clean = toPlainMenuState(patch)
    if (!batch) {
      batch = {}
      setTimeout(() => {
        line.notify('menu:state', batch)
        batch = null
      }, 16)
    }
    for (const map of ['enabled', 'checked'] as const) {
      if (clean[map]) batch[map] = { ...batch[map], ...clean[map] }
    }
  }
}

function createEditorMembers(
  common: CommonBridge,
  line: MainConnection,
  previews: PreviewOpener,
  early: EarlyInput | null,
) {
  const shared = createContentMembers(common, line)
  return {
    ...shared,
    clipboard: { readVector: () => line.request('clipboard:read-vector') },
    linkTitle: (url: string) => line.request('link:title', { url: toText(url) }),
    agents: createAgentMembers(line),
    tab: {
      onAttach: queueAttach(line),
      report: (r: { title?: string; status?: string; error?: string }) =>
        line.notify('tab:report', {
          title: toOptionalText(r.title),
          status: r.status,
          error: toOptionalText(r.error),
        }),
      onVisibility: (run: (value: never) => void) => line.onPush('tab:visibility', run),
      onNavigate: (run: (value: never) => void) => line.onPush('tab:navigate', run),
      openPreview: previews.open,
      previewAspect: (a: { ratio: number; extraHeight?: number } | null) => {
        const ratio = Number(a?.ratio)
        const valid = Number.isFinite(ratio) && ratio > 0
        const extraHeight = Math.max(0, Number(a?.extraHeight) || 0)
        line.notify('tab:previewAspect', valid ? { ratio, extraHeight } : null)
      },
      onFlush: answerFlushRequests(line),
      close: () => line.notify('tab:close'),
      early,
    },
    spelling: createSpellingMembers(common.locale),
  }
}

/**
 * Passes a tab to an editor page that was loaded in advance. If the page isn't listening yet, the last tab is kept
 * until it is.
 */
function queueAttach(line: MainConnection) {
  let handler: ((attach: TabAttach) => void) | null = null
  let held: TabAttach | null = null
  line.onPush('tab:attach', (value) => {
    const attach = toPlainAttach(value)
    if (!attach) return
    if (handler) handler(attach)
    else held = attach
  })
  return (run: (attach: TabAttach) => void) => {
    handler = run
    const waiting = held
    held = null
    if (waiting) run(waiting)
    return () => {
      if (handler === run) handler = null
    }
  }
}

function answerFlushRequests(line: MainConnection) {
  type Handler = (reason: FlushReason, works: () => void) => void | Promise<void>
  let handler: Handler | null = null
  line.onPush('tab:flush', async ({ reqId, reason }: { reqId: number; reason: FlushReason }) => {
    try {
      // removing the focus from a field saves what the user has typed into it
      const staysOpen = reason === 'hide' || reason === 'copy'
      if (!staysOpen && document.activeElement instanceof HTMLElement) document.activeElement.blur()
      await handler?.(reason, () => line.notify('tab:flushed', { reqId, works: true }))
      line.notify('tab:flushed', { reqId, ok: true })
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      line.notify('tab:flushed', { reqId, ok: false, error: message })
    }
  })
  return (run: Handler) => {
    handler = run
    return () => {
      if (handler === run) handler = null
    }
  }
}

function createHomeMembers(common: CommonBridge, line: MainConnection) {
  const shared = createContentMembers(common, line)
  return {
    ...shared,
    home: {
      onState: (run: (value: never) => void) => line.onPush('home:state', run),
      onReveal: (run: (value: never) => void) => line.onPush('home:reveal', run),
      onOpenShared: (run: (value: never) => void) => line.onPush('home:openShared', run),
      onFlush: answerFlushRequests(line),
    },
  }
}
