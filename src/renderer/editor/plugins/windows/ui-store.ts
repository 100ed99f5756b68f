export interface Point {
  x: number
  y: number
}
export interface PluginWindow {
  runId: string
  pluginId: string
  /** Name of the plugin. */
  name: string
  title: string
  /** URL or content of the window's page. Null until it is ready. */
  src: { url: string } | { srcdoc: string } | null
  visible: boolean
  width: number
  height: number
  /** Position of the window's top left corner, in px within the editor's window. */
  position?: Point
  /** Whether the window is part of Dev Mode's panel instead of floating over the canvas. */
  docked: boolean
}
export interface RunningToast {
  runId: string
  name: string
  state: 'running' | 'done'
}
export interface PluginUi {
  /** The open windows from back to front. */
  windows: readonly PluginWindow[]
  running: readonly RunningToast[]
}
export interface WindowHandlers {
  /** Passes a message from the window's page to the plugin. Resolves when the plugin has handled it. */
  message(data: unknown, origin: string): Promise<void>
  drop(data: Record<string, unknown>, at: Point): void
  close(): void
  stop(): void
  loaded(): void
}

/** How long a plugin has to run before a toast shows that it is running, in ms. */
export const RUNNING_DELAY_MS = 500
/** How long the toast shows that the plugin has finished, in ms. */
export const RUNNING_DONE_MS = 1500

const withoutRun = <Of extends { runId: string }>(list: readonly Of[], runId: string) =>
  list.filter((each) => each.runId !== runId)

/**
 * The windows of all plugins in one editor, and the toasts that show which plugins are running. Also contains the
 * functions with which these windows and toasts reach the plugins.
 */
export class PluginUiStore {
  readonly handlers = new Map<string, WindowHandlers>()
  /** Functions that stop a plugin, by run id. The toasts call them. */
  readonly stoppers = new Map<string, () => void>()
  /** Frames whose page has loaded, by run id. */
  readonly frames = new Map<string, { post(message: unknown): void }>()
  /** Last position of each plugin's window, by plugin id. */
  readonly positions = new Map<string, Point>()
  private snapshot: PluginUi = { windows: [], running: [] }
  private readonly listeners = new Set<() => void>()
  private readonly pending = new Map<string, ReturnType<typeof setTimeout>>()

  get = (): PluginUi => this.snapshot
  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }
  private set(patch: Partial<PluginUi>) {
    this.snapshot = { ...this.snapshot, ...patch }
    for (const listener of this.listeners) listener()
  }

  window(runId: string): PluginWindow | undefined {
    return this.snapshot.windows.find((each) => each.runId === runId)
  }
  /** Adds or replaces a window and brings it to the front. */
  putWindow(window: PluginWindow): void {
    this.set({ windows: [...withoutRun(this.snapshot.windows, window.runId), window] })
    // hide the toast, because a visible window already shows that its plugin is running
    if (window.visible) this.setRunningToast(window.runId, window.name, false)
  }
  patchWindow(runId: string, patch: Partial<PluginWindow>): void {
    const window = this.window(runId)
    if (window) this.putWindow({ ...window, ...patch })
  }
  removeWindow(runId: string): void {
    this.frames.delete(runId)
    if (this.window(runId)) this.set({ windows: withoutRun(this.snapshot.windows, runId) })
  }

  /**
   * Shows or hides the toast for a running plugin. If `showsDone` is true, a visible toast first says for a moment that
   * the plugin has finished.
   */
  setRunningToast(runId: string, name: string, isRunning: boolean, showsDone = false): void {
    const shown = this.snapshot.running.find((each) => each.runId === runId)
    const put = (state: RunningToast['state']) =>
      this.set({ running: [...withoutRun(this.snapshot.running, runId), { runId, name, state }] })
    if (isRunning) {
      if (this.window(runId)?.visible) return
      if (shown?.state === 'running' || this.pending.has(runId)) return
      const show = () => {
        this.pending.delete(runId)
        put('running')
      }
      this.pending.set(runId, setTimeout(show, RUNNING_DELAY_MS))
      return
    }
    clearTimeout(this.pending.get(runId))
    this.pending.delete(runId)
    if (shown?.state !== 'running') return
    const remove = () => this.set({ running: withoutRun(this.snapshot.running, runId) })
    if (!showsDone) return remove()
    put('done')
    setTimeout(remove, RUNNING_DONE_MS)
  }
}
