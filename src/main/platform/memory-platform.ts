/**
 * Implements the platform without a browser, for tests. Windows and pages are plain objects that respond as the test
 * specifies.
 */
import { tmpdir } from 'node:os'
import { BrowserChannels } from './channels.ts'
import { Events } from './events.ts'
import { createInMemoryKeyStore } from './key-store.ts'
import type {
  AppEvents,
  AppWindow,
  BoxOptions,
  MenuEvents,
  MenuItem,
  Notice,
  Platform,
  Rect,
  StoreEvents,
  StoreProcess,
  SystemEvents,
  View,
  ViewEvents,
  ViewOptions,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './types.ts'

class FakeWindow extends Events<WindowEvents> implements AppWindow {
  readonly id: string
  state: WindowState = { maximised: false, minimised: false, fullScreen: false, focused: false }
  closed = false
  content: { width: number; height: number }
  #bounds: Rect
  constructor(id: string, { bounds }: WindowOptions) {
    super()
    this.id = id
    this.content = { width: bounds.width, height: bounds.height }
    this.#bounds = { x: bounds.x ?? 0, y: bounds.y ?? 0, width: bounds.width, height: bounds.height }
  }
  bounds = async () => this.#bounds
  async setBounds(to: Rect) {
    this.#bounds = to
  }
  async setState(to: 'normal' | 'maximised' | 'minimised' | 'fullScreen') {
    this.become({
      maximised: to === 'maximised',
      minimised: to === 'minimised',
      fullScreen: to === 'fullScreen',
    })
  }
  become(changes: Partial<WindowState>) {
    this.state = { ...this.state, ...changes }
    this.emit('state', this.state)
  }
  focus() {
    this.become({ focused: true })
  }
  holdInputUntil() {}
  setTheme() {}
  async destroy() {
    if (this.closed) return
    this.closed = true
    this.emit('closed')
  }
}

export class FakeView extends Events<ViewEvents> implements View {
  readonly id: string
  readonly role
  readonly window: AppWindow
  query: string
  state: View['state'] = 'live'
  loaded = true
  destroyed = false
  shown = false
  loads = 1
  readonly pushed: { channel: string; value: never }[] = []
  /**
   * Simulates the page's response when it has to save its file. Undefined means success, "works" that it is still
   * saving, and "never" that it doesn't respond. Any other text is an error message.
   */
  saving: (reason: string) => string | undefined = () => undefined
  #answer: (view: View, answer: object) => void
  constructor(id: string, options: ViewOptions, answer: (view: View, answer: object) => void) {
    super()
    this.id = id
    this.role = options.role
    this.window = options.window
    this.query = options.query
    this.#answer = answer
  }
  push(channel: string, value: unknown) {
    this.pushed.push({ channel, value: value as never })
    if (channel !== 'tab:flush') return
    const { reqId, reason } = value as { reqId: number; reason: string }
    const error = this.saving(reason)
    if (error === 'works') this.#answer(this, { reqId, works: true })
    else if (error !== 'never') queueMicrotask(() => this.#answer(this, { reqId, ok: !error, error }))
  }
  /** Returns the values that were sent to the page on a channel. */
  heard = (channel: string) => this.pushed.filter((one) => one.channel === channel).map((one) => one.value)
  place({ shown }: { shown: boolean }) {
    this.shown = shown
  }
  setBackground() {}
  load(query: string) {
    this.query = query
    this.loads++
    this.state = 'live'
    this.emit('navigated')
  }
  reload() {
    this.load(this.query)
  }
  focus() {
    this.emit('focus')
  }
  runEditCommand() {}
  crash() {
    this.state = 'gone'
    this.emit('gone', { clean: false })
  }
  kill() {
    this.crash()
  }
  destroy() {
    if (this.destroyed) return
    this.destroyed = true
    this.emit('destroyed')
  }
  toggleDevTools() {}
  memoryMb = async () => 100
}

class FakeStore extends Events<StoreEvents> implements StoreProcess {
  readonly pid = 1
  readonly port
  #say: (value: unknown) => void = () => {}
  constructor(calls: Record<string, (...args: never[]) => unknown>) {
    super()
    this.port = {
      post: async (message: unknown) => {
        const { id, m, a } = message as { id: number; m: string; a: never[] }
        try {
          const call = calls[m]
          if (!call) throw Object.assign(new Error(m), { code: 'not-found' })
          this.#say({ t: 'res', id, ok: true, v: await call(...a) })
        } catch (error) {
          const { code = 'io', message: text } = error as Error & { code?: string }
          this.#say({ t: 'res', id, ok: false, e: { code, message: text } })
        }
      },
      listen: (run: (value: unknown) => void) => {
        this.#say = run
        run({ t: 'hello', role: 'main', generation: 1 })
        return () => {}
      },
      close() {},
    }
  }
  post(message: unknown) {
    const { type, generation } = message as { type: string; generation: number }
    if (type === 'init') queueMicrotask(() => this.emit('message', { type: 'ready', wid: 'w', generation }))
  }
  tell(topic: string, d: unknown) {
    this.#say({ t: 'evt', topic, d })
  }
  connect() {}
  kill() {
    this.emit('exit', null)
  }
}

export interface FakePlatform extends Platform {
  channels: BrowserChannels
  windows: FakeWindow[]
  made: FakeView[]
  stores: FakeStore[]
  asked: BoxOptions[]
  /**
   * Labels of the buttons to press in the next message boxes, in order. If the list is empty, a message box stays open
   * until the application closes it.
   */
  answers: string[]
  notices: (Notice & { press(): void })[]
  /** Labels of the items to choose in the next menus, in order */
  picks: string[]
  exited: number | null
}

export function createFakePlatform(
  userData: string,
  calls: Record<string, (...args: never[]) => unknown> = {},
): FakePlatform {
  const channels = new BrowserChannels()
  const app = Object.assign(new Events<AppEvents>(), {
    paths: { userData, downloads: userData, temp: tmpdir(), resources: userData },
    packaged: false,
    version: '1.0',
    language: 'en',
    toFront() {},
    leaving() {},
    relaunchOnExit() {},
    async exit(code: number) {
      memory.exited = code
      return undefined as never
    },
  })
  let bar: MenuItem[] = []
  const items: Record<string, string> = {}
  const all = (items: readonly MenuItem[]): MenuItem[] =>
    items.flatMap((one) => [one, ...all(one.submenu ?? [])])
  const menus = Object.assign(new Events<MenuEvents>(), {
    setBar(items: MenuItem[]) {
      bar = items
    },
    updateItem(id: string, to: { enabled?: boolean; checked?: boolean }) {
      Object.assign(all(bar).find((one) => one.id === id) ?? {}, to)
    },
    bar: () => bar,
    popup: async (_window: AppWindow, items: MenuItem[]) => {
      const label = memory.picks.shift()
      return all(items).find((one) => one.label === label && one.enabled !== false)?.id ?? null
    },
  })
  const answer = (view: View, value: object) => channels.handleNotification(view, 'tab:flushed', value)
  const memory: FakePlatform = {
    windows: [],
    made: [],
    stores: [],
    asked: [],
    answers: [],
    notices: [],
    picks: [],
    exited: null,
    app,
    channels,
    menus,
    dialogs: {
      showMessageBox(_window, options) {
        memory.asked.push(options)
        const label = memory.answers.shift()
        if (label !== undefined) return Promise.resolve(options.buttons.indexOf(label))
        return new Promise((done) => {
          options.signal?.addEventListener('abort', () => done(options.cancelId))
        })
      },
      open: async () => [],
      save: async () => null,
      folder: async () => null,
    },
    system: Object.assign(new Events<SystemEvents>(), {
      theme: { dark: false, contrast: false },
      memoryMb: 16_384,
      openExternal() {},
      openPath() {},
      registerAsDefaultHandler: async () => {},
    }),
    debug: {
      processes: async () => [],
      graphics: async () => null,
      startTrace: async () => {},
      stopTrace: async () => {},
      startNetworkLog: async () => {},
      stopNetworkLog: async () => {},
      versions: async () => ({}),
    },
    keys: createInMemoryKeyStore(),
    clipboard: { listTypes: async () => ({ types: [], read: async () => null }) },
    pageItems: {
      items: () => ({ ...items }),
      write(key, value) {
        if (value === null) delete items[key]
        else items[key] = value
      },
    },
    openWindow(options) {
      const window = new FakeWindow(String(memory.windows.length + 1), options)
      memory.windows.push(window)
      return window
    },
    makeView(options) {
      const view = new FakeView(`v${memory.made.length + 1}`, options, answer)
      memory.made.push(view)
      return view
    },
    views: () => memory.made.filter((view) => !view.destroyed),
    startStore() {
      const store = new FakeStore(calls)
      memory.stores.push(store)
      return store
    },
    frames: { serve() {}, address: (id) => `http://${id}.test/` },
    models: { serve() {} },
    unseen: {
      open: () => Promise.reject(new Error('There is no browser.')),
      stop: async () => {},
    },
    otherWindows: { permission: async () => 'unknown', list: async () => [], picture: async () => null },
    ports: [],
    pathOfFile: async () => '',
    whenShown: async () => {},
    notify: (notice, press) => void memory.notices.push({ ...notice, press }),
  }
  return memory
}
