import { createPluginFrameHtml } from '../../../../shared/plugins/plugin-frame-html.ts'
import { encodeValue, type NodeHandle } from '../../../machine/codec.ts'
import type { WindowOptions } from '../interface/vuzir.d.ts'
import type { Ops, PluginRun } from '../run/run.ts'
import { addContentSecurityPolicy, addThemeToPage, type PageTheme } from './plugin-page.ts'
import type { PluginUiStore, Point } from './ui-store.ts'

/** The parts of the editor that a plugin's window needs. Points called `view` are relative to the editor's window. */
export interface WindowSurroundings {
  ui: PluginUiStore
  view(): { width: number; height: number }
  toView(canvas: Point): Point
  toCanvas(view: Point): Point
  /** Returns the layer at a point, or the page if there is none, and the point in the layer's own coordinates. */
  nodeAt(view: Point): { node: NodeHandle; within: Point }
  theme(): PageTheme
  /** Content security policy for the plugin's page. It allows the domains in the plugin's manifest. */
  policy: string
  /**
   * Serves the plugin's page and returns its URL. If this function is missing or fails, the page's HTML is written into
   * the frame instead.
   */
  serve?(html: string): Promise<{ url: string }>
  closed?(): void
}

export interface WindowOwner {
  runId: string
  pluginId: string
  name: string
  docked: boolean
}

const WIDTH = 300
const HEIGHT = 200
export const TITLE_BAR = 40
/** Smallest distance between a plugin's window and the edge of the editor, in px. */
const MARGIN = 8
/** Maximum number of messages to keep until the plugin's page has loaded. */
const MAX_QUEUED_MESSAGES = 10_000
const MISSING_UI_HINT = 'Did you forget to create a UI by calling showUI?'

const isPoint = (value: unknown): value is Point => {
  const { x, y } = (value ?? {}) as Partial<Point>
  return Number.isFinite(x) && Number.isFinite(y)
}
const rounded = ({ x, y }: Point): Point => ({ x: Math.round(x), y: Math.round(y) })
const clampToWindow = (value: number, most: number) => Math.max(MARGIN, Math.min(value, most - MARGIN))

/** Returns the operations for the window that a plugin can open. `end` closes the window when the run is over. */
export function createWindowOps(
  run: Pick<PluginRun, 'queueVmCall' | 'dispatch' | 'close' | 'stop'>,
  owner: WindowOwner,
  surroundings: WindowSurroundings,
): { ops: Ops; end(): void } {
  const { runId, pluginId } = owner
  const { ui } = surroundings
  let asked = false
  let loaded = false
  let queue: unknown[] = []

  const side = (call: string, name: 'width' | 'height', value: unknown, usual: number): number => {
    if (value == null) return usual
    if (!Number.isInteger(value) || (value as number) < 0)
      throw new Error(`in ${call}: Expected "${name}" to be an integer greater than or equal to 0`)
    const most = surroundings.view()[name] - 2 * MARGIN - (name === 'height' ? TITLE_BAR : 0)
    return Math.max(0, Math.min(value as number, most))
  }
  const sizeFor = (call: string, width: unknown, height: unknown) => ({
    width: side(call, 'width', width, WIDTH),
    height: side(call, 'height', height, HEIGHT),
  })

  function placeFor(position: WindowOptions['position'], width: number, height: number): Point {
    if (position != null) {
      if (!isPoint(position))
        throw new Error('in showUI: Expected "position" to be {x, y} with finite numbers')
      return rounded(position.windowSpace === true ? position : surroundings.toView(position))
    }
    const view = surroundings.view()
    const whole = height + TITLE_BAR
    const left = ui.positions.get(pluginId)
    if (!left) return rounded({ x: (view.width - width) / 2, y: (view.height - whole) / 2 })
    return { x: clampToWindow(left.x, view.width - width), y: clampToWindow(left.y, view.height - whole) }
  }

  const end = () => {
    loaded = false
    queue = []
    if (!ui.window(runId)) return
    ui.removeWindow(runId)
    ui.handlers.delete(runId)
    surroundings.closed?.()
  }

  function open(html: string, options: WindowOptions) {
    if (asked) throw new Error('showUI can only be called once per plugin run')
    const size = sizeFor('showUI', options.width, options.height)
    const position = placeFor(options.position, size.width, size.height)
    asked = true
    const page = options.themeColors === true ? addThemeToPage(html, surroundings.theme()) : html
    const title = typeof options.title === 'string' ? options.title : owner.name
    ui.putWindow({ ...owner, ...size, position, title, src: null, visible: options.visible !== false })
    ui.handlers.set(runId, {
      message: async (message, origin) => {
        await run.queueVmCall('__uiMessage', encodeValue({ message, props: { origin } }))
      },
      drop(data, at) {
        const { x, y } = surroundings.toCanvas(at)
        const { items = [], files = [], dropMetadata } = data
        const { node, within } = surroundings.nodeAt(at)
        void run.dispatch('drop', { node, ...within, absoluteX: x, absoluteY: y, items, files, dropMetadata })
      },
      close: () => void run.close(),
      stop: () => run.stop(),
      loaded() {
        loaded = true
        for (const message of queue.splice(0)) ui.frames.get(runId)?.post(message)
      },
    })
    void fill(page)
  }

  async function fill(page: string) {
    const served = await surroundings.serve?.(page).catch(() => null)
    // this changes nothing if the window was closed while the page was being prepared
    ui.patchWindow(runId, {
      src: served
        ? { url: served.url }
        : { srcdoc: addContentSecurityPolicy(createPluginFrameHtml(page), surroundings.policy) },
    })
  }

  const ops: Ops = {
    'ui.open': (html: string, options?: WindowOptions) => open(String(html), options ?? {}),
    'ui.postMessage': (message: unknown) => {
      if (loaded) ui.frames.get(runId)?.post({ pluginMessage: message })
      else if (ui.window(runId)) {
        if (queue.length >= MAX_QUEUED_MESSAGES) throw new Error('in postMessage: The UI has not loaded yet')
        queue.push({ pluginMessage: message })
      }
    },
    'ui.show': () => ui.patchWindow(runId, { visible: true }),
    'ui.hide': () => ui.patchWindow(runId, { visible: false }),
    'ui.close': end,
    'ui.resize': (width: number, height: number) => ui.patchWindow(runId, sizeFor('resize', width, height)),
    'ui.reposition': (x: number, y: number) => {
      if (!ui.window(runId)) throw new Error(`No UI to reposition. ${MISSING_UI_HINT}`)
      if (!isPoint({ x, y })) throw new Error('in reposition: Expected x and y to be finite numbers')
      const position = rounded(surroundings.toView({ x, y }))
      ui.positions.set(pluginId, position)
      ui.patchWindow(runId, { position })
    },
    'ui.getPosition': () => {
      const window = ui.window(runId)
      if (!window) throw new Error(`Cannot get the UI position. ${MISSING_UI_HINT}`)
      const windowSpace = window.position ?? { x: 0, y: 0 }
      return { windowSpace, canvasSpace: surroundings.toCanvas(windowSpace) }
    },
  }
  return { ops, end }
}
