/*
 * Builds the adapter through which one plugin run reaches the editor and, if present, the desktop
 * app. The domains are worked out once from the manifest and then govern both the windows' content
 * policy and `fetch`. `begin` announces the run to the desktop app and registers its stopper,
 * `ops` creates the functions that the plugin can call, and `onEnd` takes down what these two set
 * up. Without the desktop app, storage stays in memory and network requests are refused.
 */
import { IDENTITY_MATRIX, invert, transformPoint } from '../../../shared/geometry/matrix.ts'
import { t } from '../../../shared/i18n/index.ts'
import {
  createPluginWindowCsp,
  effectiveAllowedDomains,
  isUrlAllowed,
  urlNotAllowedMessage,
} from '../../../shared/plugins/allowed-domains.ts'
import type { PluginCalls, RunAccess } from '../../../shared/plugins/plugin-calls.ts'
import { currentTheme, dismissToast, showToast } from '../../design/index.ts'
import { WorkerVm } from '../../machine/worker-vm.ts'
import type { EditorController } from '../controller/controller.ts'
import { type PluginContext, refuse } from './host/context.ts'
import { ancestors, findHandle, isPage, readNode, requireNode } from './host/nodes.ts'
import { createDocumentOps } from './host/ops.ts'
import { POSITION_FIELDS, transformOnPage } from './host/property-accessors.ts'
import { forwardDocumentEvents } from './run/document-events.ts'
import { createNoticeOps } from './run/notices.ts'
import type { Ops, PluginRun, RunEnvironment, RunSpec } from './run/run.ts'
import { createMemoryStorage } from './run/storage.ts'
import { createWindowOps } from './windows/run-window.ts'
import type { PluginUiStore, Point } from './windows/ui-store.ts'

/** Returns the application's theme and its colours, for use in the windows of plugins. */
function pluginTheme() {
  const root = getComputedStyle(document.documentElement)
  const colors: Record<string, string> = {}
  // Walking the computed styles finds the colours by their prefix, so no list of names has to be
  // kept here. If a value's text is blank, the classic style declaration is asked instead.
  for (const [name, value] of document.documentElement.computedStyleMap())
    if (name.startsWith('--vuzir-color-')) colors[name] = String(value).trim() || root.getPropertyValue(name)
  return { dark: currentTheme().resolved === 'dark', colors }
}

/** Toasts with the last error of each plugin, by plugin id. They stay visible until the user closes them. */
const errorToasts = new Map<string, number>()

/** Shortens a plugin's message so that it fits on the screen. */
const truncateMessage = (text: string) => text.slice(0, 1000)

function createStorageOps(desktopCalls: PluginCalls | null, pluginId: string): Ops {
  if (!desktopCalls) return createMemoryStorage(pluginId)
  // Fixes the operation and leaves key and value optional, so that one function serves all four:
  // 'get' passes no value, and 'keys' passes neither.
  const call = (op: 'get' | 'set' | 'delete' | 'keys') => (key?: string, value?: unknown) =>
    desktopCalls.storage({ pluginId, op, key, value })
  return {
    'storage.get': call('get'),
    'storage.set': call('set'),
    'storage.delete': call('delete'),
    'storage.keys': call('keys'),
  }
}

/**
 * Connects one run of a plugin with the editor. Gives the plugin access to the document, windows, messages to the user,
 * storage and the network.
 */
export function createPluginEnvironment(
  ed: EditorController,
  desktopCalls: PluginCalls | null,
  ui: PluginUiStore,
  spec: RunSpec,
): RunEnvironment & { onEnd(run: PluginRun): void } {
  const { engine } = ed
  const { manifest, pluginId, name } = spec
  // A manifest that says nothing about the network gets 'none' as its list.
  const { allowedDomains = ['none'], devAllowedDomains } = manifest.networkAccess ?? {}
  // Copies the lists, so the receiver can't change the manifest through them. The development list
  // is left out, not sent as undefined, when the manifest has none.
  const access = (run: PluginRun): RunAccess => ({
    runId: run.id,
    allowedDomains: [...allowedDomains],
    ...(devAllowedDomains && { devAllowedDomains: [...devAllowedDomains] }),
    dev: spec.development,
  })
  const domains = effectiveAllowedDomains(allowedDomains, devAllowedDomains ?? [], spec.development)

  // Measured at every call because the canvas can move in the window while a plugin runs. Without
  // a canvas the corner is (0, 0).
  const corner = (): Point => {
    const box = ed.canvas?.getBoundingClientRect()
    return { x: box?.left ?? 0, y: box?.top ?? 0 }
  }
  // Takes a point in window pixels. With the canvas at (240, 40), the point (300, 100) reaches the
  // engine as (60, 60).
  const toCanvas = ({ x, y }: Point) => engine.screenToWorld(x - corner().x, y - corner().y)
  // The way back from the document to the window. At zoom 2, with a camera offset of 10 and the
  // canvas's left edge at 240, x = 50 becomes 50 * 2 + 10 + 240 = 350.
  const toView = ({ x, y }: Point) => {
    const { x: dx, y: dy, zoom } = engine.getCamera()
    return { x: x * zoom + dx + corner().x, y: y * zoom + dy + corner().y }
  }
  const contextOf = (run: PluginRun): PluginContext => ({
    ed,
    pluginId,
    manifest,
    editorType: spec.editorType,
    flags: run.flags,
    write: () => run.write(),
  })
  // The map belongs to the module, not to the run, so a new run can dismiss the toast that an
  // earlier run of the same plugin left behind.
  const dismissError = () => dismissToast(errorToasts.get(pluginId) ?? 0)
  const showError = (message: string) => {
    // replace the plugin's previous error
    dismissError()
    errorToasts.set(pluginId, showToast({ kind: 'error', message }))
  }
  // hide the last error when the plugin starts again
  dismissError()
  // Both are assigned in `ops` and used in `onEnd`, so `ops` has to be called before the run ends.
  let notices: ReturnType<typeof createNoticeOps>
  let window: ReturnType<typeof createWindowOps>

  return {
    engine,
    ...(spec.developerVm && { createVm: async (options) => WorkerVm.create(options) }),
    // Everything goes to the console. A toast appears as well if a plugin in development logs an
    // error that starts with text; it shows the first line, so 'Error: x' followed by a stack is
    // cut to 'Error: x'.
    log: (level, ...values) => {
      const write = level === 'error' ? console.error : level === 'warn' ? console.warn : console.log
      write(`[${name}]`, ...values)
      const [first] = values
      if (level !== 'error' || !spec.development || typeof first !== 'string') return
      showError(`${name}: ${truncateMessage(first.split('\n', 1)[0])}`)
    },
    // Ordinary messages bypass `errorToasts`, so they neither replace the plugin's last error nor
    // are dismissed with it.
    tell({ kind, text: whole }) {
      const text = truncateMessage(whole)
      if (kind === 'message') showToast({ message: text })
      else if (kind === 'too-long') showError(t('{name} took too long and was stopped', { name }))
      else showError(t('{name} failed: {error}', { name, error: text }))
    },
    ops(run) {
      const context = contextOf(run)
      notices = createNoticeOps(run)
      window = createWindowOps(
        run,
        { runId: run.id, pluginId, name, docked: spec.mode === 'inspect' },
        {
          ui,
          view: () => ({ width: innerWidth, height: innerHeight }),
          toView,
          toCanvas,
          nodeAt(view) {
            // Where the hit test finds nothing, the default makes the current page the target.
            const [top = engine.getSelection().pageId] = engine.hitTest(
              view.x - corner().x,
              view.y - corner().y,
            )
            const node = requireNode(context, top, POSITION_FIELDS)
            const { x, y } = toCanvas(view)
            // Inverting the node's transform on the page turns a canvas point into one inside the
            // node: for a node moved by (100, 50), the point (130, 70) becomes (30, 20). A page
            // needs no conversion.
            const own = isPage(node) ? IDENTITY_MATRIX : invert(transformOnPage(context, node))
            return { node: findHandle(context, top)!, within: transformPoint(own, x, y) }
          },
          theme: pluginTheme,
          policy: createPluginWindowCsp(domains),
          ...(desktopCalls && { serve: (html: string) => desktopCalls.openUi({ ...access(run), html }) }),
          closed: () => void desktopCalls?.closeUi({ runId: run.id }).catch(() => {}),
        },
      )
      // Where names coincide, a later spread wins over an earlier one.
      return {
        ...createDocumentOps(context),
        ...notices.ops,
        ...window.ops,
        ...createStorageOps(desktopCalls, pluginId),
        async fetch(url: string, init?: unknown) {
          // The address is checked before the desktop app is involved. As the function is async, a
          // refusal reaches the caller as a rejected promise.
          if (!isUrlAllowed(domains, url)) refuse(urlNotAllowedMessage(url))
          if (!desktopCalls) return refuse('Network access from plugin code needs the desktop app')
          // `url` comes after the response, so the requested address replaces one that the
          // response may contain.
          return { ...(await desktopCalls.fetch({ runId: run.id, url, init })), url }
        },
      }
    },
    follow(run) {
      const reader = contextOf(run)
      return forwardDocumentEvents(run, engine, {
        handleAt: (id) => findHandle(reader, id),
        pageOf(id) {
          // Climbs to the last ancestor, which counts only if it is a page. A node that can't be
          // read gives null.
          const node = readNode(reader, id, ['parentIndex'])
          const top = node && [node, ...ancestors(reader, node)].at(-1)
          return top && isPage(top) ? top.guid : null
        },
      })
    },
    async begin(run) {
      // A failed announcement is logged, and the run still gets its stopper.
      await desktopCalls?.beginRun(access(run)).catch((error: unknown) => {
        console.warn(`plugins:begin-run failed: ${error instanceof Error ? error.message : String(error)}`)
      })
      ui.stoppers.set(run.id, () => run.stop())
    },
    // don't show that the plugin is running if it generates code for Dev Mode, because such plugins work in the
    // background
    working: (run) => spec.mode !== 'codegen' && ui.setRunningToast(run.id, name, true),
    shows: (run) => ui.get().windows.some(({ runId }) => runId === run.id),
    onEnd(run) {
      notices.end()
      window.end()
      ui.setRunningToast(run.id, name, false, true)
      ui.stoppers.delete(run.id)
      void desktopCalls?.endRun({ runId: run.id }).catch(() => {})
    },
  }
}
