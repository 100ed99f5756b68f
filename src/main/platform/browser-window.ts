import type { WebSocket } from 'ws'
import type { UserInputEvent } from '../../shared/early-input.ts'
import type {
  FrameState,
  HostStart,
  HostState,
  MessageFromHost,
  MessageToHost,
} from '../../shared/page-messages.ts'
import { SocketChannel } from '../../shared/socket-channel.ts'
import type { BrowserView } from './browser-view.ts'
import { Events } from './events.ts'
import { InputQueue } from './input-queue.ts'
import type { PlatformCore } from './platform-core.ts'
import type { AppWindow, Rect, WindowEvents, WindowOptions, WindowState } from './types.ts'
import { fitsWithFrame, fitToScreen, insetByWindowFrame } from './window-placement.ts'

const STATES = { normal: 'normal', maximised: 'maximized', minimised: 'minimized', fullScreen: 'fullscreen' }
/** How long to wait for a window's page before requesting it again, in ms. */
const PAGE_PATIENCE_MS = 8000
/** How long to wait for the last input from a page that the user has left, in ms. That page may be busy saving. */
const LEFT_PATIENCE_MS = 1500
/**
 * How long the window's size must stay unchanged before it is read, in ms. A window that is too small is then enlarged,
 * but not while the user is still dragging its edge.
 */
const SETTLED_MS = 200

const toBrowserBounds = ({ x, y, width, height }: Rect) => ({ left: x, top: y, width, height })

export class BrowserWindow extends Events<WindowEvents> implements AppWindow {
  readonly id: string
  state: WindowState = { maximised: false, minimised: false, fullScreen: false, focused: false }
  content: { width: number; height: number }
  closed = false
  /** Whether the application has asked the browser to close the window */
  closing = false
  /** The view that has the keyboard focus, or had it last */
  focusedView: BrowserView | null = null
  /** The view that had the focus before `focusedView` */
  leftView: BrowserView | null = null
  readonly turns = new InputQueue()
  /** The DevTools session that controls the window; null until the browser shows it */
  session: string | null = null
  #layer: PlatformCore
  #options: WindowOptions
  #look: { dark: boolean; background: string }
  #line: SocketChannel | null = null
  #target: string | null = null
  #shown: () => void = () => {}
  readonly #isShown = new Promise<void>((done) => {
    this.#shown = done
  })
  /** Open menus and message boxes. If the host page is reloaded, it shows them again. */
  readonly #questions = new Map<number, { show: MessageToHost; answer: (message: MessageFromHost) => void }>()
  #settled: NodeJS.Timeout | undefined
  #greeted = false
  #placed = false
  /**
   * IDs of the views whose frames are in the host page's HTML. If a view is closed before the host page can receive
   * messages, its frame is removed afterwards.
   */
  #given: string[] = []
  /** Whether the host page must be reloaded. It may not have received the message to do so yet. */
  #outdated = false

  constructor(layer: PlatformCore, id: string, options: WindowOptions) {
    super()
    this.#layer = layer
    this.id = id
    this.#options = options
    this.#look = { dark: options.dark ?? false, background: options.background }
    this.content = { width: options.bounds.width, height: options.bounds.height }
  }

  reload() {
    this.#outdated = true
    this.sendToHostPage({ t: 'reload' })
  }

  createHtml(nonce: string): string {
    this.#outdated = false
    const frames = this.#frames()
    this.#given = frames.map(({ id }) => id)
    const start: HostStart = {
      token: this.#layer.issueToken(this.id, 'host'),
      title: this.#options.title ?? 'Mirelo',
      ...this.#look,
      keys: this.#layer.menus.keys,
      frames,
    }
    return this.#layer.documents.windowHtml(nonce, start)
  }

  /**
   * Returns the frames of the window's views, the largest visible one first. The browser gives its spare process to the
   * first frame, and the largest view has the most to load.
   */
  #frames() {
    const seen = (frame: FrameState) => (frame.shown ? frame.width * frame.height : 0)
    return [...this.#layer.views.values()]
      .filter((view) => view.window === this)
      .map((view) => view.getFrameState())
      .sort((a, b) => seen(b) - seen(a))
  }

  acceptSocket(socket: WebSocket) {
    this.#line?.close()
    const line = new SocketChannel(socket)
    this.#line = line
    line.listen((value) => {
      if (this.#line === line) this.#take(value as MessageFromHost)
    })
    line.onClose(() => {
      if (this.#line === line) this.#line = null
    })
  }

  sendToHostPage(message: MessageToHost) {
    this.#line?.post(message)
  }

  #take(message: MessageFromHost) {
    switch (message.t) {
      case 'hello':
        if (this.#outdated) return this.reload()
        this.sendToHostPage({ t: 'theme', ...this.#look })
        this.sendToHostPage({ t: 'keys', keys: this.#layer.menus.keys })
        for (const id of this.#given)
          if (this.#layer.views.get(id)?.window !== this) this.sendToHostPage({ t: 'remove', id })
        for (const frame of this.#frames()) this.sendToHostPage({ t: 'frame', frame })
        for (const question of this.#questions.values()) this.sendToHostPage(question.show)
        this.#layer.system.theme = message.system
        this.#updateState(message.state)
        this.#simulateGesture()
        this.#greeted = true
        return this.#maybeShown()
      case 'state':
        return this.#updateState(message.state)
      case 'system':
        this.#layer.system.theme = message.system
        return
      case 'key':
        return this.turns.enqueue(() => this.#layer.menus.runShortcut(message.accelerator, this.focusedView))
      case 'hands':
        return this.turns.enqueue(() => this.forwardInput(message.events, null), true)
      default: {
        const question = this.#questions.get(message.id)
        question?.answer(message)
      }
    }
  }

  holdInputUntil(pageOpened: Promise<unknown>) {
    const view = this.focusedView
    view?.send({ t: 'leaving' })
    this.turns.holdInputForPage(pageOpened)
    this.turns.enqueue(() => view?.send({ t: 'left' }))
  }

  /**
   * Waits until all input has arrived that the user made in the previously focused page, but at most
   * `LEFT_PATIENCE_MS`.
   */
  async whenInputReceived() {
    await this.leftView?.waitForPingResponse(LEFT_PATIENCE_MS)
  }

  /**
   * Passes the user's input on to the editor in front. The input was received by the window itself or by a page that
   * the user had already left, so pointer positions are converted to the editor's coordinates.
   */
  forwardInput(events: UserInputEvent[], from: BrowserView | null) {
    const to = this.focusedView
    if (to?.role !== 'editor') return
    const [was, is] = [from?.getFrameState() ?? { x: 0, y: 0, zoom: 1 }, to.getFrameState()]
    const moved = (event: UserInputEvent): UserInputEvent => {
      const { clientX, clientY } = event.init
      if (typeof clientX !== 'number' || typeof clientY !== 'number') return event
      const x = (clientX * was.zoom + was.x - is.x) / is.zoom
      const y = (clientY * was.zoom + was.y - is.y) / is.zoom
      return {
        ...event,
        init: { ...event.init, clientX: x, clientY: y },
        ...(event.between && { between: event.between.map(moved) }),
      }
    }
    to.send({ t: 'hands', events: events.map(moved) })
  }

  /** Shows a menu or dialog. `onAnswer` is called with each message from it, until the returned function is called. */
  ask(
    shownMessage: MessageToHost & { id: number },
    onAnswer: (message: MessageFromHost) => void,
  ): () => void {
    this.#questions.set(shownMessage.id, { show: shownMessage, answer: onAnswer })
    this.sendToHostPage(shownMessage)
    return () => this.#questions.delete(shownMessage.id)
  }

  updateQuestion(shownMessage: MessageToHost & { id: number }) {
    const question = this.#questions.get(shownMessage.id)
    if (question) question.show = shownMessage
    this.sendToHostPage(shownMessage)
  }

  /** Called when the browser shows the window's page, which can be controlled from then on. */
  handleAttached(target: { id: string; session: string }) {
    this.#target = target.id
    this.session = target.session
    this.#simulateGesture()
    this.#reloadUnlessLoaded(PAGE_PATIENCE_MS)
    void this.#setInitialBounds()
      .catch(() => {})
      .then(() => {
        this.#placed = true
        this.#maybeShown()
      })
  }

  /**
   * Requests the window's page again if it hasn't loaded in time. The user may have pressed Escape, which stops loading
   * for good. The time limit doubles with each attempt, for slow devices.
   */
  #reloadUnlessLoaded(patience: number) {
    const timer = setTimeout(() => {
      const { browser } = this.#layer
      if (this.#greeted || this.closed || !browser) return
      const url = `${this.#layer.address('app')}?w=${this.id}`
      browser.send('Page.navigate', { url }, this.session!).catch(() => {})
      this.#reloadUnlessLoaded(patience * 2)
    }, patience)
    timer.unref()
  }

  async #setInitialBounds() {
    const { bounds } = this.#options
    const { send } = this.#layer.browser!
    const { windowId, bounds: now } = await send('Browser.getWindowForTarget', { targetId: this.#target })
    const wanted = { ...bounds, x: bounds.x ?? now.left, y: bounds.y ?? now.top }
    const { screen, others } = await this.#screen()
    if (bounds.x === undefined && !fitsWithFrame(wanted, screen)) {
      // The window doesn't fit on the screen, so maximise it. Setting the screen's size wouldn't work, because the
      // browser doesn't know the height of the title bar.
      await send('Browser.setWindowBounds', { windowId, bounds: toBrowserBounds(insetByWindowFrame(screen)) })
      this.state = { ...this.state, maximised: true }
      await send('Browser.setWindowBounds', { windowId, bounds: { windowState: STATES.maximised } })
      return
    }
    const fitted = fitToScreen(wanted, screen, { placed: bounds.x !== undefined, others })
    await send('Browser.setWindowBounds', { windowId, bounds: toBrowserBounds(fitted) })
    // The size of the title bar and borders is only known once the window is visible. Check then whether the window is
    // still on the screen.
    setTimeout(() => void this.#keepOnScreen().catch(() => {}), 2 * SETTLED_MS)
  }

  /** Returns the area of the window's screen without the task bar, and whether there are more screens. */
  async #screen(): Promise<{ screen: Rect; others: boolean }> {
    const expression =
      '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight, screen.isExtended]'
    const asked = { expression, returnByValue: true }
    const { result } = await this.#layer.browser!.send('Runtime.evaluate', asked, this.session!)
    const [x, y, width, height, others] = result.value as [
      number,
      number,
      number,
      number,
      boolean | undefined,
    ]
    return { screen: { x, y, width, height }, others: others === true }
  }

  async #keepOnScreen() {
    const { bounds } = await this.#browserWindow()
    if (bounds.windowState !== 'normal') return
    const now = { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height }
    const { screen, others } = await this.#screen()
    const fitted = fitToScreen(now, screen, { placed: this.#options.bounds.x !== undefined, others })
    if (
      fitted.x !== now.x ||
      fitted.y !== now.y ||
      fitted.width !== now.width ||
      fitted.height !== now.height
    )
      await this.setBounds(fitted)
  }

  #maybeShown() {
    if (this.#greeted && this.#placed) this.#shown()
  }

  /**
   * Simulates a click in the page. The browser ignores the `beforeunload` handler of a page without any user input, and
   * would close the window without asking.
   */
  #simulateGesture() {
    if (!this.session) return
    this.#layer
      .browser!.send('Runtime.evaluate', { expression: '1', userGesture: true }, this.session)
      .catch(() => {})
  }

  whenShown() {
    return this.#isShown
  }

  async #browserWindow() {
    await this.#isShown
    return this.#layer.browser!.send('Browser.getWindowForTarget', { targetId: this.#target })
  }

  async #setBounds(bounds: object) {
    const { windowId } = await this.#browserWindow()
    await this.#layer.browser!.send('Browser.setWindowBounds', { windowId, bounds })
  }

  async bounds(): Promise<Rect> {
    const { bounds } = await this.#browserWindow()
    return { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height }
  }

  async setBounds(to: Rect) {
    await this.#setBounds(toBrowserBounds(to))
  }

  async setState(to: 'normal' | 'maximised' | 'minimised' | 'fullScreen') {
    await this.#setBounds({ windowState: STATES[to] })
    await this.#readState()
  }

  /**
   * Updates the window's state when a view gets the focus. Asking the host page would take too long, because the user's
   * first key press may follow immediately.
   */
  viewFocused(view: BrowserView) {
    this.focusedView = view
    this.#updateState({ ...this.content, fullScreen: this.state.fullScreen, focused: true })
  }

  #updateState(host: HostState) {
    const resized = host.width !== this.content.width || host.height !== this.content.height
    this.content = { width: host.width, height: host.height }
    const changed = host.focused !== this.state.focused || host.fullScreen !== this.state.fullScreen
    this.state = { ...this.state, focused: host.focused, fullScreen: host.fullScreen }
    if (host.focused) this.#layer.front = this
    if (resized) this.emit('resize', { x: 0, y: 0, ...this.content })
    if (changed) {
      this.emit('state', this.state)
      this.#layer.updateActiveState()
    }
    clearTimeout(this.#settled)
    this.#settled = setTimeout(() => void this.#readState().catch(() => {}), SETTLED_MS)
  }

  async #readState() {
    const { bounds, windowId } = await this.#browserWindow()
    const next = {
      ...this.state,
      maximised: bounds.windowState === 'maximized',
      minimised: bounds.windowState === 'minimized',
    }
    const changed = next.maximised !== this.state.maximised || next.minimised !== this.state.minimised
    this.state = next
    if (changed) this.emit('state', next)
    const { minimum } = this.#options
    if (!minimum || bounds.windowState !== 'normal') return
    if (bounds.width >= minimum.width && bounds.height >= minimum.height) return
    // On a small screen with a large scale, the available space may be less than the minimum size.
    const most = insetByWindowFrame((await this.#screen()).screen)
    const size = {
      width: Math.max(bounds.width, Math.min(minimum.width, most.width)),
      height: Math.max(bounds.height, Math.min(minimum.height, most.height)),
    }
    if (size.width === bounds.width && size.height === bounds.height) return
    await this.#layer.browser!.send('Browser.setWindowBounds', { windowId, bounds: size })
  }

  focus() {
    this.#layer.front = this
    const { browser } = this.#layer
    const bring = async () => {
      if (this.state.minimised) await this.setState('normal')
      await browser!.send('Page.bringToFront', {}, this.session!)
    }
    bring().catch(() => {})
  }

  setTheme(dark: boolean, background: string) {
    this.#look = { dark, background }
    this.sendToHostPage({ t: 'theme', dark, background })
  }

  async destroy() {
    if (this.closed) return
    this.closing = true
    const gone = new Promise<void>((done) => this.on('closed', () => done()))
    await this.#isShown
    this.#layer
      .browser!.send('Target.closeTarget', { targetId: this.#target })
      .catch(() => this.handleClosed())
    await gone
  }

  /** Cleans up after the browser has closed the window, for whatever reason. */
  handleClosed() {
    if (this.closed) return
    this.closed = true
    clearTimeout(this.#settled)
    this.#line?.close()
    this.#line = null
    this.#shown()
    for (const view of [...this.#layer.views.values()]) if (view.window === this) view.destroy()
    for (const question of this.#questions.values()) {
      question.answer({ t: 'picked', id: -1, pick: null })
    }
    this.#questions.clear()
    this.#layer.handleWindowClosed(this)
    this.emit('closed')
  }
}
