/**
 * Starts the real application without a window on any screen and drives it:
 *
 *   const app = await startApplication()
 *   const home = await app.frame('files')            // a view's page by a part of its address
 *   await app.window.screenshot({ path: '/tmp/...' })  // the whole window, strip and menus included
 *   await app.answer('Close Anyway')                  // the next question's answer, given in advance
 *   await app.command('file.new')                     // a command of the menu bar
 *   await app.stop()
 *
 * `restart()` starts it again on the same user-data folder. To look around by hand:
 * `npx tsx e2e/look.ts [locale] [theme]`.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Frame, type Page } from 'playwright-core'
import { out } from '../scripts/build.mjs'
import { findBrowser } from '../scripts/setup.mjs'

export interface ApplicationOptions {
  /** Kept afterwards when given; otherwise a fresh folder that goes with the application. */
  userData?: string
  /** Written before the first start, e.g. `{ theme: 'dark', locale: 'tr' }`. */
  settings?: object
  env?: Record<string, string>
  args?: string[]
}

export interface Application {
  readonly userData: string
  readonly process: ChildProcess
  readonly browser: Browser
  /** The first window's page: frames, menus and boxes. */
  readonly window: Page
  /** The driver gives a window up when one of its views crashes; the window itself goes on. */
  reconnect(): Promise<void>
  /** All windows in the order in which they were opened. */
  windows(): Page[]
  /** Waits for the view whose address has this text, such as "files" or a file's key. */
  frame(part: string): Promise<Frame>
  answer(...answers: string[]): Promise<void>
  /** What the next file dialogs answer; an empty list cancels. */
  chooseFiles(...files: string[][]): Promise<void>
  asked(): Promise<{ message: string; buttons: string[]; answer: string }[]>
  /** Windows with their tabs and views, and the store's process: a plain record to look into. */
  state(): Promise<any>
  command(id: string): Promise<void>
  /** Presses the window's close button. */
  closeWindow(id: string): Promise<void>
  /** Everything the application wrote so far. */
  output(): string
  /** Ends the process as a crash would, or quits; the user-data folder stays. */
  end(how?: 'quit' | 'kill'): Promise<number | null>
  restart(options?: ApplicationOptions): Promise<Application>
  /** Quits and removes the folder. */
  stop(): Promise<void>
}

/** What is there waits for nobody: only a fault takes so long, or a machine with much else to do. */
export const PATIENCE_MS = 60_000

export async function until<T>(what: string, look: () => T | Promise<T>): Promise<NonNullable<T>> {
  const end = Date.now() + PATIENCE_MS
  for (;;) {
    const found = await look()
    if (found) return found
    if (Date.now() > end) throw new Error(`Waited in vain for ${what}`)
    await new Promise((done) => setTimeout(done, 25))
  }
}

/** Presses keys that close the page they go to: the driver may wait for that page's answer for ever. */
export function pressClosing(window: Page, keys: string) {
  window.keyboard.press(keys).catch(() => {})
}

/** Waits for the mouse to reach a page that came forward: until the window has drawn it, it reaches the one before. */
export async function underMouse(app: Application, page: Frame): Promise<void> {
  const pointer = await page.evaluateHandle(() => {
    const start = performance.now()
    // benches run this too, whose build gives named functions a helper that the page hasn't
    const seen = {
      came: false,
      handleEvent({ timeStamp }: Event) {
        // one from before, when another page may have come between
        if (timeStamp < start) return
        seen.came = true
        removeEventListener('pointermove', seen, true)
      },
    }
    addEventListener('pointermove', seen, true)
    return seen
  })
  let x = 600
  await until('the mouse in the page', async () => {
    // a page that was just hidden takes seconds to answer
    const moved = app.window.mouse.move(++x, 300).catch(() => {})
    await Promise.race([moved, new Promise((done) => setTimeout(done, 50))])
    return pointer.evaluate(({ came }) => came)
  })
}

/**
 * Has a page work without a pause until the answer is called: however long somebody else takes meanwhile, it can't have
 * ended by itself. Nothing can be asked of the page in between.
 */
export async function work(app: Application, page: Frame): Promise<() => Promise<void>> {
  const hand = await app.window.context().newCDPSession(page)
  const working = page.evaluate(() => {
    for (;;);
  })
  // it is broken off
  const ended = working.catch(() => {})
  return async () => {
    await hand.send('Runtime.terminateExecution')
    await ended
    await hand.detach()
  }
}

/** Browser and store processes that work on the folder. */
export function processesOf(folder: string): string[] {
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
      // what lies on the tester's own clipboard must not join in
      DISPLAY: undefined,
      WAYLAND_DISPLAY: undefined,
      // nor do models that answer on this computer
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

  const port = await until('the browser', () => {
    if (child.exitCode !== null) throw new Error(`The application ended:\n${output}`)
    return existsSync(portFile) && Number(readFileSync(portFile, 'utf8').split('\n')[0])
  })
  // a driver that comes while a page loads waits for that page for ever
  await until('the first pages', async () => {
    const { windows, loading, welcome } = (await request({ do: 'state' })) as {
      windows: unknown[]
      loading: number
      welcome: boolean
    }
    return (windows.length > 0 || welcome) && loading === 0
  })
  const connect = async () => {
    const found = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    for (const context of found.contexts()) context.setDefaultTimeout(PATIENCE_MS)
    return found
  }
  /** The driver would accept a window's closing, which main holds back. */
  const firstWindow = async () => {
    const page = await until('the window', () => windows()[0])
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
      until(`a page of ${part}`, () =>
        windows()
          .flatMap((page) => page.frames())
          .find((frame) => frame.url().includes(part)),
      ),
    answer: (...answers) => request({ do: 'answer', answers }),
    chooseFiles: (...files) => request({ do: 'files', files }),
    asked: () => request({ do: 'asked' }),
    state: () => request({ do: 'state' }),
    command: (command) => request({ do: 'command', command }),
    closeWindow: (id) => request({ do: 'close', window: id }),
    output: () => output,
    async end(how = 'quit') {
      if (child.exitCode !== null || child.signalCode !== null) return child.exitCode
      if (how === 'kill') child.kill('SIGKILL')
      else await request({ do: 'quit' })
      const late = setTimeout(() => child.kill('SIGKILL'), PATIENCE_MS)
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
      if (!options.userData)
        rmSync(userData, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
    },
  }
  return application
}
