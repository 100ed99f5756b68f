import type { WebSocket } from 'ws'
import { t } from '../../shared/i18n/index.ts'
import type {
  BridgeStart,
  FrameState,
  Isolation,
  MessageFromBridge,
  MessageToBridge,
} from '../../shared/page-messages.ts'
import { SocketChannel } from '../../shared/socket-channel.ts'
import type { BrowserWindow } from './browser-window.ts'
import { Events } from './events.ts'
import type { PlatformCore } from './platform-core.ts'
import { memoryOfProcess } from './process-memory.ts'
import type { AppWindow, Rect, View, ViewEvents, ViewOptions } from './types.ts'

/**
 * A page counts as hung after this many checks without a response. The window then takes the keyboard focus from it, so
 * that the user can switch to another tab. Until then the page is only considered busy: it keeps the focus and receives
 * the user's key presses later.
 */
const HUNG_TICKS = 2
const TICK_MS = 4000
/** Hidden pages are checked only every fourth time, because each check wakes up three processes. */
const HIDDEN_CHECK_INTERVAL = 4
const MEMORY_PATIENCE_MS = 300

/** Titles of the pages' frames, which screen readers announce. */
const TITLES = { editor: 'Canvas', home: 'Home', tabbar: 'Tabs', welcome: 'Mirelo' } as const
const LETTER = { editor: 'e', home: 'h', tabbar: 't', welcome: 'w' } as const

export class BrowserView extends Events<ViewEvents> implements View {
  readonly id: string
  readonly role
  query: string
  state: View['state'] = 'loading'
  loaded = false
  destroyed = false
  #layer: PlatformCore
  #window: BrowserWindow
  #options: ViewOptions
  #line: SocketChannel | null = null
  /** Messages to the page that wait until it has loaded */
  #early: MessageToBridge[] = []
  /** Unique number of the page's current load. It changes with each reload, whereas host names are reused. */
  #load: number
  #place = { rect: { x: 0, y: 0, width: 0, height: 0 }, zoom: 1, shown: false, layer: 0 }
  #look: { background: string; dark: boolean }
  #isolation: Isolation = 'document'
  #missed = 0
  /** Functions to call when the page responds to a check */
  #heard: (() => void)[] = []
  #asked = false
  #store: { generation: number } | null = null
  /** The generation of the store process whose access token is in the page's HTML */
  #storeInDocument: number | undefined

  constructor(layer: PlatformCore, options: ViewOptions) {
    super()
    this.#layer = layer
    this.#options = options
    this.#window = options.window as BrowserWindow
    this.#load = layer.number()
    this.role = options.role
    this.query = options.query
    this.id =
      (options.role === 'editor' && layer.blank.takeHostName(this.#window)) ||
      layer.findFreeHostName(LETTER[options.role])
    this.#look = { background: options.background, dark: options.facts().theme.split(':')[1] === 'dark' }
    layer.views.set(this.id, this)
    queueMicrotask(() => this.#show())
  }

  get window(): AppWindow {
    return this.#window
  }

  getFrameState(): FrameState {
    const { rect, zoom, shown, layer } = this.#place
    const { content } = this.#window
    return {
      id: this.id,
      load: this.#load,
      url: `${this.#layer.address(this.id)}?${this.query}`,
      ...rect,
      toRight: rect.x + rect.width === content.width,
      toBottom: rect.y + rect.height === content.height,
      zoom,
      // Hide a crashed page, because the browser would show an error page in its place.
      shown: shown && this.state !== 'gone',
      layer,
      ...this.#look,
      title: t(TITLES[this.role]),
      deaf: this.role === 'editor' && this.state === 'loading',
    }
  }

  #show() {
    if (!this.destroyed) this.#window.sendToHostPage({ t: 'frame', frame: this.getFrameState() })
  }

  place(placement: { rect: Rect; zoom: number; shown: boolean; layer: number }) {
    if (placement.shown !== this.#place.shown) this.send({ t: 'shown', on: placement.shown })
    this.#place = placement
    this.#show()
  }

  setBackground(background: string, dark: boolean) {
    this.#look = { background, dark }
    this.#show()
  }

  load(query: string) {
    if (this.destroyed) return
    this.query = query
    this.#load = this.#layer.number()
    this.#disconnect()
    this.#early = []
    this.state = 'loading'
    this.#show()
  }

  reload() {
    this.load(this.query)
  }

  /** Returns the page's HTML. It begins with the bridge script and the data that this script needs. */
  resetAndCreateHtml(nonce: string): string {
    this.#disconnect()
    this.state = 'loading'
    this.loaded = false
    this.#isolation = this.#layer.isolation
    this.emit('navigated')
    const start: BridgeStart = {
      token: this.#layer.issueToken(this.id, 'main'),
      role: this.role,
      platform: process.platform as BridgeStart['platform'],
      ...this.#options.facts(),
      storage: this.#layer.storage.snapshot(),
      keys: this.#layer.menus.keys,
      leaving: this.#layer.menus.leaving,
      shown: this.#place.shown,
      isolation: this.#isolation,
      ...(this.#store && { store: { ...this.#store, token: this.#layer.issueToken(this.id, 'store') } }),
      engineFiles: this.#layer.documents.engineFiles(this.query),
    }
    this.#storeInDocument = start.store?.generation
    return this.#layer.documents.viewHtml(nonce, start, this.query)
  }

  acceptSocket(socket: WebSocket) {
    this.#disconnect()
    const line = new SocketChannel(socket)
    this.#line = line
    this.#missed = 0
    this.#asked = false
    line.listen((value) => this.#take(line, value as MessageFromBridge))
    line.onClose(() => {
      if (this.#line === line) this.#disconnect()
    })
  }

  #disconnect() {
    this.#line?.close()
    this.#line = null
    for (const done of this.#heard.splice(0)) done()
  }

  #take(line: SocketChannel, message: MessageFromBridge) {
    // Ignore messages from a page that was loaded before the isolation mode changed, because it is about to be
    // reloaded.
    if (this.#line !== line || this.destroyed || this.#isolation !== this.#layer.isolation) return
    switch (message.t) {
      case 'hello': {
        if (!message.isolated && this.#isolation === 'document') return this.#layer.switchToWindowIsolation()
        this.state = 'live'
        this.#show()
        // These values may have changed since the HTML was created.
        this.sendKeys()
        this.send({ t: 'shown', on: this.#place.shown })
        for (const item of this.#layer.storage.since(message.change)) line.post({ t: 'item', ...item })
        for (const early of this.#early.splice(0)) line.post(early)
        if (this.#store && this.#store.generation !== this.#storeInDocument)
          this.connectStore(this.#store.generation)
        if (this.#window.focusedView === this) this.focus()
        return
      }
      case 'pong':
        for (const done of this.#heard.splice(0)) done()
        return this.#handleResponse()
      case 'whole':
        return void this.#window
          .whenInputReceived()
          .then(() => this.#window.turns.enqueue(() => this.send({ t: 'whole' })))
      case 'loaded':
        // A frame that was focused before its page had loaded loses the focus again. Focus it again only if that has
        // happened: characters that the user is typing could be lost.
        if (this.#window.focusedView === this && !message.focused) this.focus(true)
        this.loaded = true
        this.#layer.blank.prepareLater()
        return this.emit('loaded')
      case 'focus': {
        const { focusedView } = this.#window
        // A hidden page has taken the focus from the page in front, for example when Home selects a new file in its
        // list. Give it back.
        if (!this.#place.shown && focusedView && focusedView !== this) return focusedView.focus(true)
        this.#window.viewFocused(this)
        return this.emit('focus')
      }
      case 'blur':
        return this.#window.sendToHostPage({ t: 'state' })
      case 'storeLost':
        return this.#store && this.connectStore(this.#store.generation)
      case 'external':
        return this.emit('openExternal', message.url)
      case 'preview': {
        const url = `${this.#layer.address(this.id)}_preview`
        if (this.role !== 'editor') return
        return this.#window.sendToHostPage({
          t: 'preview',
          id: this.id,
          url,
          features: String(message.features),
        })
      }
      case 'key': {
        const { accelerator } = message
        return this.#window.turns.enqueue(() => {
          this.#layer.menus.runShortcut(accelerator, this)
          if (this.#layer.menus.leaving.includes(accelerator))
            this.#window.turns.enqueue(() => this.send({ t: 'left' }))
        })
      }
      case 'menukey':
        return this.#window.sendToHostPage({ t: 'menukey', key: message.key })
      case 'hands':
        return this.#window.turns.enqueue(() => this.#window.forwardInput(message.events, this), true)
      case 'store':
        return this.#layer.store(this, message)
      case 'note':
        if (message.channel === 'view:ready') this.emit('ready')
        return this.#layer.channels.handleNotification(this, message.channel, message.value)
      case 'call':
        void this.#layer.channels.call(this, message.channel, message.value).then(
          (value) => line.post({ t: 'answer', id: message.id, value } satisfies MessageToBridge),
          (error: Error & { code?: string }) =>
            line.post({
              t: 'refused',
              id: message.id,
              reason: error.message,
              code: error.code,
            } satisfies MessageToBridge),
        )
    }
  }

  send(message: MessageToBridge) {
    if (this.state === 'loading' && (message.t === 'push' || message.t === 'hands')) this.#early.push(message)
    else this.#line?.post(message)
  }

  sendKeys() {
    const { keys, leaving } = this.#layer.menus
    this.send({ t: 'keys', keys, leaving })
  }

  push(channel: string, value: unknown) {
    this.send({ t: 'push', channel, value })
  }

  connectStore(generation: number) {
    this.#store = { generation }
    if (this.#line)
      this.#line.post({ t: 'store', token: this.#layer.issueToken(this.id, 'store'), generation })
  }

  /**
   * Checks whether the page responds. Called every few seconds for all pages at the same moment, so that the processes
   * that they share wake up only once.
   */
  pingOrMarkHung(tick: number) {
    if (!this.#line || this.state === 'gone') return
    if (!this.#asked) {
      if (!this.#place.shown && tick % HIDDEN_CHECK_INTERVAL !== 0) return
      this.#asked = true
      return this.#line.post({ t: 'ping' } satisfies MessageToBridge)
    }
    if (++this.#missed !== HUNG_TICKS) return
    this.state = 'hung'
    if (this.#window.focusedView === this) this.#window.sendToHostPage({ t: 'take' })
    this.emit('hung')
  }

  #handleResponse() {
    this.#asked = false
    this.#missed = 0
    if (this.state !== 'hung') return
    this.state = 'live'
    // Emit this event before setting the focus. It closes the dialog about the hung page, which has the focus until
    // then.
    this.emit('back')
    if (this.#window.focusedView === this) this.focus()
  }

  handleCrash() {
    if (this.destroyed || this.state === 'gone') return
    this.#disconnect()
    this.state = 'gone'
    this.#show()
    this.emit('gone', { clean: false })
  }

  /**
   * Waits until all messages that the page has already sent have arrived, but at most `timeoutMs` ms. Resolves at once
   * if the page is hung.
   */
  waitForPingResponse(timeoutMs: number): Promise<void> {
    if (!this.#line || this.state === 'hung') return Promise.resolve()
    return new Promise((done) => {
      this.#heard.push(done)
      setTimeout(done, timeoutMs).unref()
      this.#line!.post({ t: 'ping' } satisfies MessageToBridge)
    })
  }

  focus(isRepeated = false) {
    const before = this.#window.focusedView
    if (before !== this) this.#window.leftView = before
    this.#window.focusedView = this
    // A frame whose page is hung or still loading would swallow the application's shortcuts. Focus the window instead.
    if (this.state === 'hung' || this.state === 'loading') return this.#window.sendToHostPage({ t: 'take' })
    this.#window.sendToHostPage({ t: 'focus', id: this.id, anew: isRepeated })
    this.send({ t: 'focus' })
  }

  #sendToBrowser(method: string, params: object = {}) {
    const target = this.#layer.targets?.frame(this.id)
    if (!target) return Promise.reject(new Error('The page is gone'))
    return this.#layer.browser!.send(method, params, target.session)
  }

  runEditCommand(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll' | 'delete') {
    // The page recognises undo and redo by these key names. Otherwise the browser would undo the last typing, even in a
    // field that isn't focused any more.
    const key = command === 'undo' ? 'Undo' : command === 'redo' ? 'Redo' : 'Unidentified'
    const press = { key, code: '', commands: [command] }
    this.#sendToBrowser('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press }).catch(() => {})
    this.#sendToBrowser('Input.dispatchKeyEvent', { type: 'keyUp', ...press, commands: [] }).catch(() => {})
  }

  kill() {
    this.#sendToBrowser('Page.crash').catch(() => {})
  }

  async getPageFilePath(fileNumber: number): Promise<string> {
    const { result } = await this.#sendToBrowser('Runtime.evaluate', {
      expression: `__fileNumbered(${fileNumber})`,
    })
    if (!result.objectId) return ''
    const { path } = await this.#sendToBrowser('DOM.getFileInfo', { objectId: result.objectId })
    return path
  }

  #devTools = ''

  async toggleDevTools() {
    const { browser, targets } = this.#layer
    const open = this.#devTools
    this.#devTools = ''
    // If the user has closed the developer tools manually, closing them fails and they are opened again below.
    if (open && (await browser!.send('Target.closeTarget', { targetId: open }).catch(() => null))) return
    const target = targets?.frame(this.id)
    if (!target) return
    const opened = await browser!.send('Target.openDevTools', { targetId: target.id }).catch(() => null)
    this.#devTools = opened?.targetId ?? ''
  }

  /**
   * Returns the memory use of the page's process in MB, or null if that takes longer than 300 ms. A busy page can't
   * respond, and the caller shouldn't have to wait for it.
   */
  memoryMb(): Promise<number | null> {
    const late = new Promise<null>((done) => setTimeout(done, MEMORY_PATIENCE_MS, null))
    return Promise.race([this.#residentMb().catch(() => null), late])
  }

  async #residentMb(): Promise<number | null> {
    await this.#sendToBrowser('Performance.enable', { timeDomain: 'timeTicks' })
    const [{ metrics }, { processInfo }] = await Promise.all([
      this.#sendToBrowser('Performance.getMetrics'),
      this.#layer.browser!.send('SystemInfo.getProcessInfo'),
    ])
    const time = metrics.find((m: { name: string }) => m.name === 'ProcessTime')?.value as number
    // The browser doesn't say which process belongs to the page. Find the one whose processor time is closest to the
    // time that the page reports.
    const renderers = processInfo.filter((p: { type: string }) => p.type === 'renderer')
    renderers.sort(
      (a: { cpuTime: number }, b: { cpuTime: number }) =>
        Math.abs(a.cpuTime - time) - Math.abs(b.cpuTime - time),
    )
    const memory = renderers.length > 0 ? memoryOfProcess(renderers[0].id) : null
    return memory && Math.round(memory.workingSetKB / 102.4) / 10
  }

  destroy() {
    if (this.destroyed) return
    this.destroyed = true
    this.#disconnect()
    this.#layer.views.delete(this.id)
    if (this.#window.focusedView === this) this.#window.focusedView = null
    this.#window.sendToHostPage({ t: 'remove', id: this.id })
    this.emit('destroyed')
  }
}

export function startHangChecks(views: Map<string, BrowserView>) {
  let turn = 0
  return setInterval(() => {
    turn++
    for (const view of views.values()) view.pingOrMarkHung(turn)
  }, TICK_MS)
}
