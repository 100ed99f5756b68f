/**
 * Starts the installed browser that shows the application's windows. It is controlled over a pipe that no other program
 * can access.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { prepareBrowserProfile } from './profile.ts'
import type { Off } from './types.ts'

// A result from the browser's DevTools protocol. Each caller knows the fields of the method that it uses.
export type ProtocolResult = any

export interface Browser {
  send(method: string, params?: object, session?: string): Promise<ProtocolResult>
  on(method: string, run: (params: ProtocolResult, session: string) => void): Off
  /** Resolves when the browser has ended for any reason, with its exit code if there is one */
  readonly exited: Promise<number | null>
  /** Whether the browser has sent any message yet */
  readonly spoke: boolean
  end(): Promise<void>
  /** Ends the browser at once, without letting it close its windows */
  kill(): void
}

export function findBrowser(): string {
  const set = process.env.QUORIX_BROWSER || process.env.MIRELO_BROWSER
  if (set) return set
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  for (const name of ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser']) {
    for (const folder of folders) {
      try {
        accessSync(join(folder, name), constants.X_OK)
        return join(folder, name)
      } catch {}
    }
  }
  throw new Error('Mirelo shows its windows with an installed Chromium-family browser, and none was found.')
}

export interface BrowserOptions {
  path: string
  profile: string
  /** URL of the first window's page */
  address: string
  /** Size of the simulated screen, such as "1280x720", to run without visible windows. Null shows the windows. */
  headless: string | null
  /** Whether tests can control the pages. The browser then writes the port for this into its profile folder. */
  debuggingPort: boolean
  hardwareAcceleration: boolean
  /** Browser settings that are added to the profile if it doesn't contain them yet */
  preferences: object
}

function browserFlags(options: BrowserOptions): string[] {
  const list = [
    `--user-data-dir=${options.profile}`,
    '--remote-debugging-pipe',
    `--app=${options.address}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    // With BackgroundResourceFetch, the browser would ignore its cache of compiled scripts and parse them on every
    // load.
    '--disable-features=Translate,BackgroundResourceFetch',
    // Cache compiled scripts the first time they are loaded. The default is the second time.
    '--blink-settings=v8CacheOptions=3',
    // When a page is idle, the JavaScript engine frees memory and discards optimised code with it. The user's next
    // steps then take up to five times as long. Let the engine wait two minutes for this instead of eight seconds,
    // because users often continue after a short pause. The larger initial heap also keeps steps fast, because garbage
    // is collected less often.
    '--js-flags=--memory-reducer-delay-ms=120000 --initial-old-space-size=320',
    // Run the network service inside the browser's main process, so that the first page needn't wait for another
    // process.
    '--enable-features=NetworkServiceInProcess2',
    // Disable features for browsing the web. They slow down the start, and contact servers that the user hasn't chosen.
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-component-extensions-with-background-pages',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-sync',
    // The application opens windows without a click by the user, which the browser would block as pop-ups.
    '--disable-popup-blocking',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-hang-monitor',
    '--disable-pinch',
    // Don't slow down hidden pages. The application notifies them, and they reduce their work themselves.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // Provides WebGL 2 on devices without a graphics card.
    '--enable-unsafe-swiftshader',
  ]
  if (options.headless)
    list.push(
      '--headless=new',
      `--screen-info={${options.headless}}`,
      // Use a simulated microphone, and allow access to it without asking.
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    )
  if (!options.hardwareAcceleration) list.push('--disable-gpu')
  // The browser refuses to start as root with its sandbox.
  if (process.getuid?.() === 0) list.push('--no-sandbox', '--test-type')
  if (options.debuggingPort) list.push('--remote-debugging-port=0')
  return list
}

export function startBrowser(options: BrowserOptions): Browser {
  prepareBrowserProfile(options.profile, options.preferences)
  const child = spawn(options.path, browserFlags(options), {
    // A separate process group: Ctrl+C in the terminal then reaches only the main process, which saves all work before
    // it ends the browser.
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'ignore', process.env.QUORIX_LOG === 'debug' ? 'inherit' : 'ignore', 'pipe', 'pipe'],
  })
  return connectToBrowser(child)
}

/**
 * Connects to a browser process over its pipe. Messages are JSON texts that end with a zero byte. They are written to
 * file descriptor 3 and read from file descriptor 4.
 */
export function connectToBrowser(child: ChildProcess): Browser {
  const input = child.stdio[3] as Writable
  const output = child.stdio[4] as Readable
  const waiting = new Map<number, { done: (value: ProtocolResult) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, Set<(params: ProtocolResult, session: string) => void>>()
  let next = 0
  let spoke = false
  let ended = false
  let parts: Buffer[] = []

  const exited = new Promise<number | null>((resolve) => {
    const end = (code: number | null) => {
      ended = true
      for (const call of waiting.values()) call.fail(new Error('The browser has ended'))
      waiting.clear()
      resolve(code)
    }
    child.once('exit', end)
    child.once('error', () => end(null))
  })
  // Writing fails if the browser has just ended, which `exited` reports.
  input.on('error', () => {})
  output.on('error', () => {})

  output.on('data', (chunk: Buffer) => {
    let from = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      parts.push(chunk.subarray(from, end))
      const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString()
      parts = []
      from = end + 1
      take(JSON.parse(text))
    }
    if (from < chunk.length) parts.push(chunk.subarray(from))
  })

  function take(message: ProtocolResult) {
    spoke = true
    if (message.id === undefined) {
      for (const run of [...(listeners.get(message.method) ?? [])])
        run(message.params, message.sessionId ?? '')
      return
    }
    const call = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error) call?.fail(new Error(message.error.message))
    else call?.done(message.result)
  }

  const browser: Browser = {
    exited,
    get spoke() {
      return spoke
    },
    send(method, params = {}, session) {
      if (ended) return Promise.reject(new Error('The browser has ended'))
      const id = ++next
      input.write(`${JSON.stringify({ id, method, params, sessionId: session })}\0`)
      return new Promise((done, fail) => waiting.set(id, { done, fail }))
    },
    on(method, run) {
      let set = listeners.get(method)
      if (!set) listeners.set(method, (set = new Set()))
      set.add(run)
      return () => set.delete(run)
    },
    async end() {
      if (ended) return
      browser.send('Browser.close').catch(() => {})
      const late = setTimeout(() => child.kill('SIGKILL'), 3000)
      await exited
      clearTimeout(late)
    },
    kill() {
      child.kill('SIGKILL')
    },
  }
  return browser
}
