/** The installed browser that shows the windows, driven over a pipe that no other program can reach. */
import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { prepareProfile } from './profile.ts'
import type { Off } from './types.ts'

// The protocol's answers are plain records that each caller knows.
export type Answer = any

export interface Browser {
  send(method: string, params?: object, session?: string): Promise<Answer>
  on(method: string, run: (params: Answer, session: string) => void): Off
  /** Resolves with the exit code, when the browser has ended for whatever reason. */
  readonly exited: Promise<number | null>
  /** It has answered on the pipe at least once. */
  readonly spoke: boolean
  end(): Promise<void>
  /** At once, before it has shown anything. */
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
  /** The first window's page. */
  address: string
  /** The size of the screen that there isn't, such as "1280x720", or null to show the windows. */
  headless: string | null
  /** Lets a test drive the pages; the browser writes the port into its profile folder. */
  debuggingPort: boolean
  hardwareAcceleration: boolean
  /** Settings that the profile gets where it has none of its own. */
  preferences: object
}

function flags(options: BrowserOptions): string[] {
  const list = [
    `--user-data-dir=${options.profile}`,
    '--remote-debugging-pipe',
    `--app=${options.address}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    // modules that are fetched in the background are parsed anew each time, whatever the code cache holds of them
    '--disable-features=Translate,BackgroundResourceFetch',
    // compiled scripts are kept from their first load on, not from their second
    '--blink-settings=v8CacheOptions=3',
    // A page at rest gives memory back, and loses what its optimised code relies on: its next steps take up to five
    // times as long. After eight seconds somebody is still looking at the same layers; after two minutes, seldom.
    // While the browser looks for what it can give back, steps are slower, too: it needn't begin in a small heap.
    '--js-flags=--memory-reducer-delay-ms=120000 --initial-old-space-size=320',
    // the first page needn't wait for one more process, and no byte of a document passes through it
    '--enable-features=NetworkServiceInProcess2',
    // what a browser starts for browsing costs time, and asks servers that nobody has named
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-component-extensions-with-background-pages',
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-sync',
    // windows that main opens have no click before them
    '--disable-popup-blocking',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-hang-monitor',
    '--disable-pinch',
    // pages go quiet by themselves when they are told that they are hidden
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // without a graphics card there would be no WebGL 2
    '--enable-unsafe-swiftshader',
  ]
  if (options.headless)
    list.push(
      '--headless=new',
      `--screen-info={${options.headless}}`,
      // nobody sits there to be heard either
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    )
  if (!options.hardwareAcceleration) list.push('--disable-gpu')
  // the browser refuses to start as root with its sandbox
  if (process.getuid?.() === 0) list.push('--no-sandbox', '--test-type')
  if (options.debuggingPort) list.push('--remote-debugging-port=0')
  return list
}

export function startBrowser(options: BrowserOptions): Browser {
  prepareProfile(options.profile, options.preferences)
  const child = spawn(options.path, flags(options), {
    // a key press in the terminal is for main, which saves first
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'ignore', process.env.QUORIX_LOG === 'debug' ? 'inherit' : 'ignore', 'pipe', 'pipe'],
  })
  return speak(child)
}

/** Messages are JSON texts ended by a zero byte: written to descriptor 3, read from descriptor 4. */
export function speak(child: ChildProcess): Browser {
  const input = child.stdio[3] as Writable
  const output = child.stdio[4] as Readable
  const waiting = new Map<number, { done: (value: Answer) => void; fail: (error: Error) => void }>()
  const listeners = new Map<string, Set<(params: Answer, session: string) => void>>()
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
  // a write to a browser that has just gone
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

  function take(message: Answer) {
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
