/**
 * Connects the parts of the platform. Contains the objects that these parts share: the browser, the server, the windows
 * and the views.
 */
import { randomBytes } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Isolation } from '../../shared/page-messages.ts'
import { type Browser, findBrowser, type ProtocolResult } from './browser.ts'
import { type Targets, trackTargets } from './browser-targets.ts'
import { type BrowserView, startHangChecks } from './browser-view.ts'
import { BrowserWindow } from './browser-window.ts'
import { BrowserChannels } from './channels.ts'
import { BrowserDialogs } from './dialogs.ts'
import { HtmlDocuments, previewDocument } from './html-documents.ts'
import type { Launch } from './launch.ts'
import { BrowserMenus } from './menus.ts'
import { openPageStorage, type PageStorage } from './page-storage.ts'
import { DOMAIN, urlOfHost } from './port.ts'
import { PreparedFrame } from './prepared-frame.ts'
import { openServer, type Server } from './server.ts'
import type { ForkedStore } from './store-process.ts'
import { DesktopSystem } from './system.ts'
import type { FramePage, Notice, WindowOptions } from './types.ts'

/**
 * How long to wait for the first message from a newly started browser. If there is none, the browser can't be
 * controlled and the application ends.
 */
const RESPONSE_TIMEOUT_MS = 30_000

export interface PlatformOptions {
  /** The folder of the built program, with the subfolders `pages` and `shell` */
  resources: string
  workspace: string
}

export class PlatformCore {
  readonly views = new Map<string, BrowserView>()
  readonly windows = new Map<string, BrowserWindow>()
  readonly menus = new BrowserMenus(this)
  readonly channels = new BrowserChannels()
  readonly dialogs = new BrowserDialogs(this)
  readonly blank = new PreparedFrame(this)
  readonly system: DesktopSystem
  readonly storage: PageStorage
  readonly documents: HtmlDocuments
  readonly paths
  browser: Browser | null = null
  targets: Targets | null = null
  readonly server: Server
  storeProcess: ForkedStore | null = null
  /** Files that the user is saving, by the number in their download URL */
  readonly downloads = new Map<number, { name: string; file: Promise<string> }>()
  /** The window that has the focus, or had it last */
  front: BrowserWindow | null = null
  /** Returns a third-party page, such as a plugin's window, by its ID */
  framePage: (id: string) => FramePage | null = () => null
  modelFile: (id: string, path: string) => Promise<string | null> = async () => null
  onActive: (active: boolean) => void = () => {}
  onBrowserGone: () => void = () => {}
  ending = false
  isolation: Isolation = 'document'
  #launch: Launch
  #numbers = 0
  #windowNumbers = 0
  #tokens = new Map<string, { name: string; use: 'main' | 'store' | 'host' }>()
  #starting: Promise<void> | null = null
  #timer: NodeJS.Timeout
  #active = false

  constructor(launch: Launch, { resources, workspace }: PlatformOptions) {
    const { userData } = launch.options
    this.#launch = launch
    this.system = new DesktopSystem(join(userData, 'system.json'))
    this.storage = openPageStorage(join(userData, 'pages.json'))
    this.documents = new HtmlDocuments(resources)
    this.paths = { userData, downloads: launch.downloads, temp: tmpdir(), resources }
    this.server = openServer(
      {
        pages: join(resources, 'pages'),
        shell: join(resources, 'shell'),
        workspace,
        document: (name, query, nonce) =>
          name === 'app'
            ? (this.#windowAt(query.get('w') ?? '')?.createHtml(nonce) ?? null)
            : (this.views.get(name)?.resetAndCreateHtml(nonce) ?? null),
        blank: () => this.documents.preparedFrameHtml(),
        preview: (name, nonce) => (this.views.get(name)?.role === 'editor' ? previewDocument(nonce) : null),
        frame: (id) => this.framePage(id),
        model: (id, path) => this.modelFile(id, path),
        isolation: () => this.isolation,
        download: (id) => this.downloads.get(id) ?? null,
        admit: (name, path, token) => this.#admitSocket(name, path, token),
      },
      launch.port,
    )
    this.#timer = startHangChecks(this.views)
  }

  address(name: string) {
    return urlOfHost(name, this.server.port)
  }

  /**
   * Returns the host name with the lowest free number for a new view. Names are reused, because the browser caches
   * compiled scripts separately for each host name.
   */
  findFreeHostName(prefix: string) {
    let number = 1
    while (this.views.has(`${prefix}${number}`) || this.blank.name === `${prefix}${number}`) number++
    return `${prefix}${number}`
  }

  /**
   * Isolates each window as a whole, for older browsers that can't isolate single views. Called when the first view has
   * detected this. Reloads all windows.
   */
  switchToWindowIsolation() {
    console.warn('[browser] an older browser: its views are isolated together with their windows')
    this.isolation = 'window'
    for (const window of this.windows.values()) window.reload()
  }

  /**
   * Connects to a browser that is starting. Call this after adding its first window to `windows`, because that window's
   * page waits for this connection.
   */
  #connectToBrowser(browser: Browser) {
    this.browser = browser
    const silent = setTimeout(() => {
      if (browser.spoke || this.browser !== browser) return
      console.error(`[browser] ${findBrowser()} can't be driven; an administrator's policy may forbid it.`)
      process.exit(1)
    }, RESPONSE_TIMEOUT_MS)
    silent.unref()
    void browser.exited.then(() => this.#browserEnded(browser))
    this.#starting = this.#setUpBrowser(browser)
    this.#starting.catch(() => {})
  }

  async #setUpBrowser(browser: Browser) {
    const cookie = {
      name: 'k',
      value: this.server.cookie,
      domain: `.${DOMAIN}`,
      path: '/',
      httpOnly: true,
      sameSite: 'Strict',
    }
    await browser.send('Storage.setCookies', { cookies: [cookie] })
    this.server.open()
    this.targets = await trackTargets(browser, {
      page: (target) => {
        // A page whose loading was stopped early has no URL. It belongs to the window that still waits for its page.
        const waiting = () => [...this.windows.values()].find((window) => !window.session && !window.closed)
        const window = target.url ? this.#windowOf(target.url) : waiting()
        window?.handleAttached(target)
      },
      pageClosed: (target) => this.#windowOf(target.url)?.handleClosed(),
      closeRequested: (target) => this.#windowOf(target.url)?.emit('closeRequest'),
      crashed: (target) => {
        if (target.type === 'page')
          return void browser.send('Page.reload', {}, target.session).catch(() => {})
        this.#viewOf(target.url)?.handleCrash()
      },
      frame: (target) => {
        if (this.#launch.options.pageLogs) browser.send('Runtime.enable', {}, target.session).catch(() => {})
      },
    })
    if (this.#launch.options.pageLogs) this.#reportConsoleMessages(browser)
    // Each call replaces the permissions of the previous one, so they are granted together.
    const permissions = [
      'clipboardReadWrite',
      'clipboardSanitizedWrite',
      'audioCapture',
      'localFonts',
      'notifications',
    ]
    await Promise.allSettled([
      browser.send('Browser.grantPermissions', { permissions }),
      browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
    ])
  }

  #windowAt(number: string) {
    return this.windows.get(number) ?? null
  }

  #windowOf(address: string) {
    if (!URL.canParse(address)) return null
    const url = new URL(address)
    return url.hostname === `app.${DOMAIN}` ? this.#windowAt(url.searchParams.get('w') ?? '') : null
  }

  #viewOf(address: string) {
    return URL.canParse(address) ? this.views.get(new URL(address).hostname.split('.')[0]!) : undefined
  }

  /** Reports warnings and errors of the pages, for the log of a test run. */
  #reportConsoleMessages(browser: Browser) {
    const tell = (session: string, level: string, text: string) =>
      this.#viewOf(this.targets?.targetOfSession(session)?.url ?? '')?.emit('console', { level, text })
    browser.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }, session) => {
      if (type !== 'warning' && type !== 'error') return
      const text = args.map((one: ProtocolResult) => one.value ?? one.description ?? one.type).join(' ')
      const [at] = stackTrace?.callFrames ?? []
      tell(session, type, at ? `${text} (${at.url}:${at.lineNumber + 1})` : text)
    })
    browser.on('Runtime.exceptionThrown', ({ exceptionDetails: details }, session) => {
      const text = details.exception?.description ?? details.text
      tell(session, 'error', `${text} (${details.url}:${details.lineNumber + 1})`)
    })
  }

  #browserEnded(browser: Browser) {
    if (this.browser !== browser) return
    this.browser = null
    this.targets = null
    if (!browser.spoke && !this.ending) {
      console.error(
        this.#launch.freeDiskSpace()
          ? '[browser] The disk is full. If Mirelo shows no window now, delete something and start it again.'
          : `[browser] ${findBrowser()} ended before it showed a window. MIRELO_BROWSER names another one.`,
      )
    }
    const last = [...this.windows.values()]
    // The browser also exits when the application closes the last window. If any window wasn't being closed, the
    // browser has crashed.
    if (!this.ending && last.some((window) => !window.closing)) this.onBrowserGone()
    for (const window of last) window.handleClosed()
  }

  openWindow(options: WindowOptions): BrowserWindow {
    const id = String(++this.#windowNumbers)
    const window = new BrowserWindow(this, id, options)
    this.windows.set(id, window)
    this.front ??= window
    const first = id === '1' ? this.#launch.firstBrowser : null
    if (!this.browser) this.#connectToBrowser(first ?? this.#launch.startBrowser(id))
    else this.#openAnother(window, options).catch(() => window.handleClosed())
    return window
  }

  /**
   * Opens another window through a script in an existing one. If the browser opened the window directly, it would have
   * tabs and an address bar.
   */
  async #openAnother(window: BrowserWindow, { bounds }: WindowOptions) {
    await this.#starting
    const opener = [...this.windows.values()].find((other) => other !== window && !other.closed)
    await opener?.whenShown()
    const place = bounds.x === undefined ? '' : `left=${bounds.x},top=${bounds.y},`
    const features = `popup=yes,noopener,${place}width=${bounds.width},height=${bounds.height}`
    const address = `${this.address('app')}?w=${window.id}`
    const expression = `window.open(${JSON.stringify(address)}, '_blank', ${JSON.stringify(features)}), 0`
    await this.browser!.send('Runtime.evaluate', { expression, userGesture: true }, opener?.session ?? '')
  }

  handleWindowClosed(window: BrowserWindow) {
    this.windows.delete(window.id)
    if (this.front === window) this.front = this.anyWindow()
    this.blank.handleWindowClosed(window)
    this.updateActiveState()
  }

  anyWindow(): BrowserWindow | null {
    const open = [...this.windows.values()].filter((window) => !window.closed)
    return open.find((window) => window === this.front) ?? open[0] ?? null
  }

  /** Shows a desktop notification through the page of any window. Without a window, no notification is shown. */
  notify({ title, body }: Notice, onClick: () => void) {
    const id = this.number()
    const end = this.anyWindow()?.ask({ t: 'notice', id, title, body }, (message) => {
      end?.()
      if (message.t === 'picked' && message.pick !== null) onClick()
    })
  }

  updateActiveState() {
    const active = [...this.windows.values()].some((window) => window.state.focused)
    if (active === this.#active) return
    this.#active = active
    this.onActive(active)
  }

  number() {
    return ++this.#numbers
  }

  issueToken(ownerId: string, use: 'main' | 'store' | 'host'): string {
    for (const [token, own] of this.#tokens) {
      if (own.name === ownerId && own.use === use) this.#tokens.delete(token)
    }
    const token = randomBytes(18).toString('hex')
    this.#tokens.set(token, { name: ownerId, use })
    return token
  }

  #admitSocket(name: string, path: string, token: string) {
    const use = this.#tokens.get(token)
    if (!use || path !== `/_${use.use}`) return null
    if (use.use === 'host') {
      const window = name === 'app' ? this.#windowAt(use.name) : null
      if (!window) return null
      this.#tokens.delete(token)
      return { socket: window.acceptSocket.bind(window) }
    }
    const view = use.name === name ? this.views.get(name) : undefined
    if (!view) return null
    this.#tokens.delete(token)
    if (use.use === 'main') return { socket: view.acceptSocket.bind(view) }
    const store = this.storeProcess
    return store && { give: store.passConnection.bind(store, view) }
  }

  store(sender: BrowserView, { key, value, number }: { key: string; value: string | null; number: number }) {
    this.write(key, value, sender)
    sender.send({ t: 'stored', key, number })
  }

  items(): Readonly<Record<string, string>> {
    return this.storage.snapshot().items
  }

  write(key: string, value: string | null, sender?: BrowserView) {
    this.storage.write(key, value)
    for (const view of this.views.values()) if (view !== sender) view.send({ t: 'item', key, value })
  }

  async end() {
    this.ending = true
    clearInterval(this.#timer)
    this.blank.end()
    this.system.end()
    await Promise.allSettled([this.browser?.end(), this.storage.flush()])
    this.server.close()
  }
}
