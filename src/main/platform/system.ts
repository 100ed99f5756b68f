import { spawn } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { totalmem } from 'node:os'
import { dirname } from 'node:path'
import { Events } from './events.ts'
import type { System, SystemEvents } from './types.ts'

type Theme = { dark: boolean; contrast: boolean }

/** If the timer is late by this much, the device was asleep. In ms. */
const SLEEP_GAP_MS = 30_000
const TICK_MS = 10_000

export class DesktopSystem extends Events<SystemEvents> implements System {
  #file: string
  #theme: Theme
  #stop: (() => void)[] = []

  constructor(file: string) {
    super()
    this.#file = file
    this.#theme = readLastTheme(file)
    this.#watchSleep()
  }

  readonly memoryMb = totalmem() / 2 ** 20

  /**
   * The system's colour scheme and contrast. Until the first window reports them, these are the values from the last
   * run.
   */
  get theme(): Theme {
    return this.#theme
  }

  set theme(next: Theme) {
    if (next.dark === this.#theme.dark && next.contrast === this.#theme.contrast) return
    this.#theme = { dark: next.dark, contrast: next.contrast }
    try {
      mkdirSync(dirname(this.#file), { recursive: true })
      writeFileSync(this.#file, JSON.stringify(this.#theme))
    } catch {
      // Ignore the error. The next start then only shows the previous theme for a moment.
    }
    this.emit('theme', this.#theme)
  }

  #watchSleep() {
    let last = Date.now()
    const timer = setInterval(() => {
      const now = Date.now()
      if (now - last > TICK_MS + SLEEP_GAP_MS) this.emit('resume')
      last = now
    }, TICK_MS)
    timer.unref()
    this.#stop.push(() => clearInterval(timer))
    if (process.platform !== 'linux' || process.env.QUORIX_TEST === '1') return
    // `setpriv` ends this process together with the application, even if the application crashes.
    const monitor = spawn(
      'setpriv',
      ['--pdeathsig', 'TERM', 'gdbus', 'monitor', '--system', '--dest', 'org.freedesktop.login1'],
      { stdio: ['ignore', 'pipe', 'ignore'] },
    )
    monitor.on('error', () => {})
    monitor.stdout.on('data', (text: Buffer) => {
      if (/PrepareForSleep \(true/.test(String(text))) this.emit('suspend')
      if (/PrepareForSleep \(false/.test(String(text))) this.emit('resume')
      if (/Session\.Lock \(/.test(String(text))) this.emit('lock')
    })
    monitor.unref()
    this.#stop.push(() => monitor.kill())
  }

  openExternal(url: string) {
    if (/^(https?|mailto|tel):/i.test(url) && URL.canParse(url)) openWithDefaultProgram(new URL(url).href)
  }

  openPath(path: string) {
    openWithDefaultProgram(path)
  }

  async registerAsDefaultHandler() {
    if (process.platform !== 'linux') return
    const { registerAsDefaultProgram } = await import('./default-program.ts')
    await registerAsDefaultProgram([process.execPath, process.argv[1]!])
  }

  end() {
    for (const stop of this.#stop) stop()
  }
}

/**
 * Opens a URL or a file with the system's default program. It is passed as an argument and not as part of a command
 * line, so it can't contain commands.
 */
function openWithDefaultProgram(pathOrUrl: string) {
  const [program, ...args] =
    process.platform === 'darwin'
      ? ['open', pathOrUrl]
      : process.platform === 'win32'
        ? ['rundll32', 'url.dll,FileProtocolHandler', pathOrUrl]
        : ['xdg-open', pathOrUrl]
  const child = spawn(program!, args, { stdio: 'ignore', detached: true })
  child.on('error', (error) => console.warn(`[system] ${pathOrUrl} couldn't be opened:`, error.message))
  child.unref()
}

function readLastTheme(file: string): Theme {
  try {
    const saved = JSON.parse(readFileSync(file, 'utf8'))
    return { dark: saved.dark === true, contrast: saved.contrast === true }
  } catch {
    return { dark: false, contrast: false }
  }
}
