import type {
  Bridge,
  CommonBridge,
  EditorBridge,
  FlushReason,
  HomeBridge,
  MenuStatePatch,
  TabAttach,
  TabbarBridge,
  ThemeState,
  WelcomeBridge,
} from '../../shared/bridge.ts'
import type { EarlyInput } from '../../shared/early-input.ts'
import { type Locale, parseLocale } from '../../shared/i18n/index.ts'
import type { BridgeStart } from '../../shared/page-messages.ts'
import { createAgentMembers } from './agents.ts'
import { createCallFunctions } from './calls.ts'
import { type Asset, exportAssets, registerFile } from './files.ts'
import type { MainConnection } from './main-connection.ts'
import {
  parseEncodedTheme,
  parseTabAttach,
  toOptionalText,
  toPlainMenu,
  toPlainMenuState,
  toText,
} from './plain-values.ts'
import type { PreviewOpener } from './preview-window.ts'
import { createSpellChecker } from './spelling.ts'

export function buildBridge(
  start: BridgeStart,
  connection: MainConnection,
  previews: PreviewOpener | null,
  earlyInput: EarlyInput | null,
): Bridge {
  // add members to this object instead of copying it: a copy would contain the current values of its getters
  const common = createCommonBridge(start, connection)
  startReportingActivity(connection)
  const calls = createCallFunctions(start.calls, connection)
  switch (start.role) {
    case 'editor':
      return deepFreeze(
        addMembers(
          common,
          createEditorMembers(common, connection, previews!, earlyInput),
          calls,
        ) as EditorBridge,
      )
    case 'home':
      return deepFreeze(addMembers(common, createHomeMembers(common, connection), calls) as HomeBridge)
    case 'tabbar':
      // the tab strip also has to save: the user may be typing the name of a tab group
      answerFlushRequests(connection)
      return deepFreeze(addMembers(common, { role: 'tabbar' }, calls) as TabbarBridge)
    default:
      return deepFreeze(addMembers(common, { role: 'welcome' }, calls) as WelcomeBridge)
  }
}

/**
 * Adds members to `common`, the members that all pages share: `roleMembers` for the page's role, and `calls` to the
 * main process. If a group occurs in both, `roleMembers` takes precedence.
 */
function addMembers(common: object, roleMembers: object, calls: Record<string, object>): object {
  const all = Object.assign(common, roleMembers) as Record<string, unknown>
  for (const [group, members] of Object.entries(calls)) all[group] = { ...members, ...(all[group] as object) }
  return all
}

function deepFreeze<T extends object>(value: T): T {
  for (const own of Object.values(value)) if (typeof own === 'object' && own !== null) deepFreeze(own)
  return Object.freeze(value)
}

function createCommonBridge(start: BridgeStart, connection: MainConnection): CommonBridge {
  // keep theme and language up to date, because a page may read them long after it has loaded
  let theme = parseEncodedTheme(start.theme)
  let locale = parseLocale(start.locale)
  connection.onPush('theme:changed', (next: ThemeState) => {
    theme = next
  })
  connection.onPush('locale:changed', (next: Locale) => {
    locale = next
  })
  return {
    role: start.role,
    platform: start.platform,
    version: start.version,
    init: () => connection.request('view:init'),
    ready: () => connection.notify('view:ready'),
    get theme() {
      return theme
    },
    setTheme: (preference) => connection.request<ThemeState>('theme:set', preference),
    setContrast: (on) => connection.request('theme:contrast', on === true),
    setUnderlineLinks: (on) => connection.request('theme:underline', on === true),
    onThemeChanged: (run) => connection.onPush('theme:changed', run),
    get locale() {
      return locale
    },
    setLocale: (next) => connection.request('locale:set', parseLocale(next)),
    onLocaleChanged: (run) => connection.onPush('locale:changed', run),
    onWindowState: (run) => connection.onPush('window:state', run),
    onFullScreen: (run) =>
      connection.onPush('window:state', (state: { fullScreen: boolean }) => run(state.fullScreen)),
    haptics: { tick: () => connection.notify('haptics:tick') },
    menu: {
      popup: (template, at) =>
        connection.request('menu:popup', {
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

/** Calls `report` when one of the events occurs, but at most once in `minIntervalMs` ms. */
function reportOnEvents(events: readonly string[], minIntervalMs: number, report: () => void): void {
  let toldAt = Number.NEGATIVE_INFINITY
  const heard = () => {
    if (performance.now() - toldAt < minIntervalMs) return
    toldAt = performance.now()
    report()
  }
  for (const name of events) addEventListener(name, heard, { capture: true, passive: true })
}

function startReportingActivity(connection: MainConnection): void {
  // report activity, because users who are inactive for too long are logged out
  reportOnEvents(['pointerdown', 'keydown', 'wheel'], ACTIVITY_REPORT_MS, () =>
    connection.notify('account:input'),
  )
  // report typing: while the user types, files that agents open stay in the background
  reportOnEvents(['keydown'], TYPING_REPORT_MS, () => connection.notify('page:typing'))
}

/** Creates the members that the bridges of editors and Home have in common. */
function createEditorAndHomeMembers(common: CommonBridge, connection: MainConnection) {
  return {
    openExternal: (url: string) => connection.notify('shell:openExternal', { url: toText(url) }),
    files: {
      exportAssets: (list: Asset[]) => exportAssets(connection, list),
      pathFor: (file: File) => connection.request('files:pathFor', registerFile(file)),
    },
    menu: {
      ...common.menu,
      setState: createMenuStateReporter(connection),
      onCommand: (run: (command: never) => void) => connection.onPush('menu:command', run),
    },
  }
}

/**
 * Reports which menu commands are enabled or checked. Changes within 16 ms are sent as one message, because pages
 * report each change separately.
 */
function createMenuStateReporter(connection: MainConnection) {
  let batch: MenuStatePatch | null = null
  return (patch: MenuStatePatch) => {
    const clean = toPlainMenuState(patch)
    if (!batch) {
      batch = {}
      setTimeout(() => {
        connection.notify('menu:state', batch)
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
  connection: MainConnection,
  previews: PreviewOpener,
  earlyInput: EarlyInput | null,
) {
  const shared = createEditorAndHomeMembers(common, connection)
  return {
    ...shared,
    clipboard: { readVector: () => connection.request('clipboard:read-vector') },
    linkTitle: (url: string) => connection.request('link:title', { url: toText(url) }),
    agents: createAgentMembers(connection),
    tab: {
      onAttach: createAttachSubscriber(connection),
      report: (r: { title?: string; status?: string; error?: string }) =>
        connection.notify('tab:report', {
          title: toOptionalText(r.title),
          status: r.status,
          error: toOptionalText(r.error),
        }),
      onVisibility: (run: (value: never) => void) => connection.onPush('tab:visibility', run),
      onNavigate: (run: (value: never) => void) => connection.onPush('tab:navigate', run),
      openPreview: previews.open,
      previewAspect: (a: { ratio: number; extraHeight?: number } | null) => {
        const ratio = Number(a?.ratio)
        const valid = Number.isFinite(ratio) && ratio > 0
        const extraHeight = Math.max(0, Number(a?.extraHeight) || 0)
        connection.notify('tab:previewAspect', valid ? { ratio, extraHeight } : null)
      },
      onFlush: answerFlushRequests(connection),
      close: () => connection.notify('tab:close'),
      early: earlyInput,
    },
    spelling: createSpellChecker(common.locale),
  }
}

/**
 * Passes a tab to an editor page that was loaded in advance. If the page isn't listening yet, the last tab is kept
 * until it is.
 */
function createAttachSubscriber(connection: MainConnection) {
  let handler: ((attach: TabAttach) => void) | null = null
  let held: TabAttach | null = null
  connection.onPush('tab:attach', (value) => {
    const attach = parseTabAttach(value)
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

function answerFlushRequests(connection: MainConnection) {
  type Handler = (reason: FlushReason, works: () => void) => void | Promise<void>
  let handler: Handler | null = null
  connection.onPush('tab:flush', async ({ reqId, reason }: { reqId: number; reason: FlushReason }) => {
    try {
      // removing the focus from a field saves what the user has typed into it
      const staysOpen = reason === 'hide' || reason === 'copy'
      if (!staysOpen && document.activeElement instanceof HTMLElement) document.activeElement.blur()
      await handler?.(reason, () => connection.notify('tab:flushed', { reqId, works: true }))
      connection.notify('tab:flushed', { reqId, ok: true })
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      connection.notify('tab:flushed', { reqId, ok: false, error: message })
    }
  })
  return (run: Handler) => {
    handler = run
    return () => {
      if (handler === run) handler = null
    }
  }
}

function createHomeMembers(common: CommonBridge, connection: MainConnection) {
  const shared = createEditorAndHomeMembers(common, connection)
  return {
    ...shared,
    home: {
      onState: (run: (value: never) => void) => connection.onPush('home:state', run),
      onReveal: (run: (value: never) => void) => connection.onPush('home:reveal', run),
      onOpenShared: (run: (value: never) => void) => connection.onPush('home:openShared', run),
      onFlush: answerFlushRequests(connection),
    },
  }
}
