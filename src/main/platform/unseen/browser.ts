import { spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, connectToBrowser, findBrowser } from '../browser.ts'
import type { InvisibleBrowser, InvisiblePage, InvisiblePageOptions } from '../types.ts'
import { openPage } from './page.ts'

/**
 * How long an idle browser is kept. It uses 340 MB with two pages, but starting it again takes a second, and the next
 * page often follows soon.
 */
const IDLE_MS = 60_000
/** Proxy for the browser's own requests, for example to its manufacturer. No server listens there, so they all fail. */
const DEAD_PROXY = '127.0.0.1:9'

const browserFlags = (profile: string): string[] => [
  ...['--headless=new', '--remote-debugging-pipe', `--user-data-dir=${profile}`, 'about:blank'],
  ...[
    '--no-first-run',
    '--no-default-browser-check',
    '--mute-audio',
    '--disable-extensions',
    '--disable-sync',
  ],
  ...['--disable-background-networking', '--disable-component-update', '--disable-default-apps'],
  ...['--disable-quic', `--proxy-server=${DEAD_PROXY}`, '--proxy-bypass-list=<-loopback>'],
  // The browser must not resolve host names itself. The proxy does that when it checks a request.
  '--host-resolver-rules=MAP * ~NOTFOUND , EXCLUDE 127.0.0.1',
  // WebRTC connections would bypass the proxy.
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--enable-unsafe-swiftshader',
  // The browser refuses to start as root with its sandbox.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
]

interface Running {
  browser: Browser
  /** Resolves when the browser has ended and its profile has been deleted */
  gone: Promise<void>
}

/**
 * Runs a second, invisible browser. Its temporary profile is deleted afterwards, with everything that the pages have
 * stored in it.
 */
export class HeadlessBrowser implements InvisibleBrowser {
  #running: Promise<Running> | null = null
  #pages = 0
  #idle: NodeJS.Timeout | undefined

  async open(options: InvisiblePageOptions): Promise<InvisiblePage> {
    clearTimeout(this.#idle)
    this.#pages++
    let isOpen = true
    const left = () => {
      if (!isOpen) return
      isOpen = false
      if (--this.#pages === 0) this.#idle = setTimeout(() => void this.stop(), IDLE_MS).unref()
    }
    try {
      const { browser } = await (this.#running ??= this.#start())
      const page = await openPage(browser, options)
      return {
        ...page,
        async close() {
          left()
          await page.close()
        },
      }
    } catch (error) {
      left()
      throw error
    }
  }

  async #start(): Promise<Running> {
    const profile = await mkdtemp(join(tmpdir(), 'mirelo-unseen-'))
    const child = spawn(findBrowser(), browserFlags(profile), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    })
    const browser = connectToBrowser(child)
    const running = this.#running
    const gone = browser.exited.then(() => {
      if (this.#running === running) this.#running = null
      return rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
    })
    await browser.send('Target.setDiscoverTargets', { discover: true })
    return { browser, gone }
  }

  async stop(): Promise<void> {
    clearTimeout(this.#idle)
    const running = this.#running
    this.#running = null
    const found = await running?.catch(() => null)
    await found?.browser.end()
    await found?.gone
  }
}
