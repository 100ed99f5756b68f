export interface Point {
  x: number
  y: number
}
export interface PluginWindow {
  runId: string
  pluginId: string
  /** The plugin's. */
  name: string
  title: string
  /** Null until it's known where the document comes from. */
  src: { url: string } | { srcdoc: string } | null
  visible: boolean
  width: number
  height: number
  /** Of the top-left corner, in the editor's window; absent in the middle. */
  position?: Point
  /** Shown in Dev Mode's panel, not floating. */
  docked: boolean
}
export interface RunningToast {
  runId: string
  name: string
  state: 'running' | 'done'
}
export interface PluginUi {
  /** From back to front. */
  windows: readonly PluginWindow[]
  running: readonly RunningToast[]
}
export interface WindowHandlers {
  /** Resolves when the plugin has taken it. */
  message(data: unknown, origin: string): Promise<void>
  drop(data: Record<string, unknown>, at: Point): void
  close(): void
  stop(): void
  loaded(): void
}

/** A plugin that is done sooner shows nothing of its work, in ms. */
export const RUNNING_DELAY_MS = 500
export const RUNNING_DONE_MS = 1500

const without = <Of extends { runId: string }>(list: readonly Of[], runId: string) =>
  list.filter((each) => each.runId !== runId)

/** The windows and "running" toasts of all plugins in one editor, and the ways from them to their runs. */
export class PluginUiStore {
  readonly handlers = new Map<string, WindowHandlers>()
  /** Of toasts. */
  readonly stoppers = new Map<string, () => void>()
  /** Of loaded documents. */
  readonly frames = new Map<string, { post(message: unknown): void }>()
  /** Where each plugin's window was left. */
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
  /** It comes to the front. */
  putWindow(window: PluginWindow): void {
    this.set({ windows: [...without(this.snapshot.windows, window.runId), window] })
    // a window says itself that its plugin runs
    if (window.visible) this.setRunning(window.runId, window.name, false)
  }
  patchWindow(runId: string, patch: Partial<PluginWindow>): void {
    const window = this.window(runId)
    if (window) this.putWindow({ ...window, ...patch })
  }
  removeWindow(runId: string): void {
    this.frames.delete(runId)
    if (this.window(runId)) this.set({ windows: without(this.snapshot.windows, runId) })
  }

  /** `ended` says that the run is over, which a toast in sight tells for a moment. */
  setRunning(runId: string, name: string, on: boolean, ended = false): void {
    const shown = this.snapshot.running.find((each) => each.runId === runId)
    const put = (state: RunningToast['state']) =>
      this.set({ running: [...without(this.snapshot.running, runId), { runId, name, state }] })
    if (on) {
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
    const remove = () => this.set({ running: without(this.snapshot.running, runId) })
    if (!ended) return remove()
    put('done')
    setTimeout(remove, RUNNING_DONE_MS)
  }
}
