/**
 * Starts the real application with an invisible window, and controls it:
 *
 *   const app = await startApplication()
 *   const home = await app.frame('files')            // the page of a view, found by a part of its URL
 *   await app.window.screenshot({ path: '/tmp/...' })  // the whole window, with its tab bar and menus
 *   await app.answer('Close Anyway')                  // the button to press in the next dialog
 *   await app.command('file.new')                     // runs a command of the menu bar
 *   await app.stop()
 *
 * `restart()` starts the application again with the same user-data folder. To take a screenshot by hand:
 * `npx tsx e2e/take-screenshot.ts [locale] [theme]`.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Frame, type Page } from 'playwright-core'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'

export interface ApplicationOptions {
  /**
   * The user-data folder. Without one, a temporary folder is created. `stop` deletes it, but keeps folders that the test
   * has created.
   */
  userData?: string
  /** Settings to write before the application starts, for example `{ theme: 'dark', locale: 'tr' }`. */
  settings?: object
  env?: Record<string, string>
  args?: string[]
}

/** The user-data folders that `startApplication` has created. A restarted application uses the same folder. */
const temporaryFolders = new Set<string>()

export interface Application {
  readonly userData: string
  readonly process: ChildProcess
  readonly browser: Browser
  /** The page of the first window. It contains the frames of all views, the menus and the dialogs. */
  readonly window: Page
  /**
   * Connects to the window again. The driver loses its connection when a view crashes, although the window stays open.
   */
  reconnect(): Promise<void>
  /** Returns the pages of all windows, in the order in which they were opened. */
  windows(): Page[]
  /** Waits for the view whose URL contains this text, such as "files" or a file key. */
  frame(urlPart: string): Promise<Frame>
  /** Sets which buttons are pressed in the next message dialogs. Each answer is the label of a button. */
  answer(...answers: string[]): Promise<void>
  /** Sets the files that the next file dialogs return. An empty list cancels the dialog. */
  setChosenFiles(...files: string[][]): Promise<void>
  /** Returns all message dialogs so far, with the button that was pressed in each. */
  shownDialogs(): Promise<{ message: string; buttons: string[]; answer: string }[]>
  /** Returns the state of the main process: windows with their tabs and views, and the store process. */
  state(): Promise<any>
  /** Runs a command of the menu bar, such as "file.new". */
  command(id: string): Promise<void>
  /** Clicks the window's close button. */
  closeWindow(id: string): Promise<void>
  /** Returns everything that the application has written to its output so far. */
  output(): string
  /** Quits the application, or kills it as a crash would. Keeps the user-data folder. */
  end(how?: 'quit' | 'kill'): Promise<number | null>
  restart(options?: ApplicationOptions): Promise<Application>
  /** Quits the application and deletes its user-data folder, unless the test provided the folder. */
  stop(): Promise<void>
}

/**
 * How long tests wait for something that normally happens at once, in ms. The limit is high, because a busy machine may
 * need longer.
 */
export const WAIT_TIMEOUT_MS = 60_000

/**
 * Repeats `check` until it returns a truthy value, and returns this value. Throws an error with `description` after a
 * minute.
 */
export async function waitUntil<T>(
  description: string,
  check: () => T | Promise<T>,
): Promise<NonNullable<T>> {
  const end = Date.now() + WAIT_TIMEOUT_MS
  for (;;) {
    const found = await check()
    if (found) return found
    if (Date.now() > end) throw new Error(`Waited in vain for ${description}`)
    await new Promise((done) => setTimeout(done, 25))
  }
}

/**
 * Presses keys that close the current page. Doesn't wait for the driver, which may never get a response from a closed
 * page.
 */
export function pressKeysThatClose(window: Page, keys: string) {
  window.keyboard.press(keys).catch(() => {})
}

/**
 * Waits until mouse events reach a page that has just come to the front. They go to the previous page until the window
 * has drawn the new one.
 */
export async function waitUntilMouseReaches(app: Application, page: Frame): Promise<void> {
  const pointer = await page.evaluateHandle(() => {
    const start = performance.now()
    // Use an object instead of named functions. For named functions, the benchmarks' build inserts a helper that
    // doesn't exist in the page
    const seen = {
      came: false,
      handleEvent({ timeStamp }: Event) {
        // ignore events from before this call, because another page may have been in front since then
        if (timeStamp < start) return
        seen.came = true
        removeEventListener('pointermove', seen, true)
      },
    }
    addEventListener('pointermove', seen, true)
    return seen
  })
  let x = 600
  await waitUntil('the mouse in the page', async () => {
    // a page that was just hidden takes seconds to respond, so don't wait for it
    const moved = app.window.mouse.move(++x, 300).catch(() => {})
    await Promise.race([moved, new Promise((done) => setTimeout(done, 50))])
    return pointer.evaluate(({ came }) => came)
  })
}

/**
 * Blocks a page with an endless loop until the returned function is called. During this time, the page can't respond to
 * anything.
 */
export async function blockMainThread(app: Application, page: Frame): Promise<() => Promise<void>> {
  const hand = await app.window.context().newCDPSession(page)
  const working = page.evaluate(() => {
    for (;;);
  })
  // ending the loop makes the evaluation fail, which is expected
  const ended = working.catch(() => {})
  return async () => {
    await hand.send('Runtime.terminateExecution')
    await ended
    await hand.detach()
  }
}

/** Returns the command lines of the browser and store processes that use this user-data folder. */
export function findCommandLinesUsing(folder: string): string[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
        return line.includes(folder) ? [line] : []
      } catch {
        return []
      }
    })
}

export async function startApplication(options: ApplicationOptions = {}): Promise<Application> {
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'mirelo-'))
  if (!options.userData) temporaryFolders.add(userData)
  if (options.settings) {
    mkdirSync(userData, { recursive: true })
    writeFileSync(join(userData, 'settings.json'), JSON.stringify(options.settings))
  }
  const portFile = join(userData, 'browser/DevToolsActivePort')
  rmSync(portFile, { force: true })
  const child = fork(join(out, 'main.js'), options.args ?? [], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    execArgv: [],
    env: {
      ...process.env,
      MIRELO_BROWSER: findBrowser() ?? undefined,
      MIRELO_HEADLESS: '1',
      QUORIX_TEST: '1',
      // without a display, the content of the developer's own clipboard can't affect the tests
      DISPLAY: undefined,
      WAYLAND_DISPLAY: undefined,
      // don't look for model servers that run on this device
      QUORIX_TEST_OLLAMA: '1',
      QUORIX_USER_DATA: userData,
      ...options.env,
    },
  })
  let output = ''
  for (const stream of [child.stdout!, child.stderr!]) stream.on('data', (part) => (output += part))
  const exited = new Promise<number | null>((done) => child.once('exit', done))

  let requests = 0
  const request = <T>(message: object): Promise<T> =>
    new Promise((done, fail) => {
      const id = ++requests
      const listen = (answer: { id: number; value: T }) => {
        if (answer.id !== id) return
        child.off('message', listen)
        done(answer.value)
      }
      child.on('message', listen)
      child.send({ id, ...message }, (error) => error && fail(error))
    })

  const port = await waitUntil('the browser', () => {
    if (child.exitCode !== null) throw new Error(`The application ended:\n${output}`)
    return existsSync(portFile) && Number(readFileSync(portFile, 'utf8').split('\n')[0])
  })
  // a driver that connects while a page is loading waits for that page forever
  await waitUntil('the first pages', async () => {
    const { windows, loading, welcome } = (await request({ do: 'state' })) as {
      windows: unknown[]
      loading: number
      welcome: boolean
    }
    return (windows.length > 0 || welcome) && loading === 0
  })
  const connect = async () => {
    const found = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    for (const context of found.contexts()) context.setDefaultTimeout(WAIT_TIMEOUT_MS)
    return found
  }
  /**
   * Returns the page of the first window. Its empty `dialog` handler keeps the window open: without a handler, the
   * driver would confirm every request to close it, although the main process wants to wait.
   */
  const firstWindow = async () => {
    const page = await waitUntil('the window', () => windows()[0])
    page.on('dialog', () => {})
    return page
  }
  let browser = await connect()
  const windows = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => page.url().includes('//app.'))
  let window = await firstWindow()

  const application: Application = {
    userData,
    process: child,
    get browser() {
      return browser
    },
    get window() {
      return window
    },
    async reconnect() {
      await browser.close()
      browser = await connect()
      window = await firstWindow()
    },
    windows,
    frame: (part) =>
      waitUntil(`a page of ${part}`, () =>
        windows()
          .flatMap((page) => page.frames())
          .find((frame) => frame.url().includes(part)),
      ),
    answer: (...answers) => request({ do: 'answer', answers }),
    setChosenFiles: (...files) => request({ do: 'files', files }),
    shownDialogs: () => request({ do: 'asked' }),
    state: () => request({ do: 'state' }),
    command: (command) => request({ do: 'command', command }),
    closeWindow: (id) => request({ do: 'close', window: id }),
    output: () => output,
    async end(how = 'quit') {
      if (child.exitCode !== null || child.signalCode !== null) return child.exitCode
      if (how === 'kill') child.kill('SIGKILL')
      else await request({ do: 'quit' })
      const late = setTimeout(() => child.kill('SIGKILL'), WAIT_TIMEOUT_MS)
      const code = await exited
      clearTimeout(late)
      await browser.close().catch(() => {})
      return code
    },
    async restart(again = {}) {
      await application.end()
      return startApplication({ ...options, ...again, userData, settings: again.settings })
    },
    async stop() {
      await application.end()
      if (temporaryFolders.has(userData))
        rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
    },
  }
  return application
}
