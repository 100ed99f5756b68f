import { spawn } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { totalmem } from 'node:os'
import { dirname } from 'node:path'
import { Events } from './events.ts'
import type { System, SystemEvents } from './types.ts'

type Theme = { dark: boolean; contrast: boolean }

/** A gap this long between two ticks means that the computer slept. */
const SLEPT_MS = 30_000
const TICK_MS = 10_000

export class DesktopSystem extends Events<SystemEvents> implements System {
  #file: string
  #theme: Theme
  #stop: (() => void)[] = []

  constructor(file: string) {
    super()
    this.#file = file
    this.#theme = lastTheme(file)
    this.#watchSleep()
  }

  readonly memoryMb = totalmem() / 2 ** 20

  /** What the system looked like last time, until the first window tells. */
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
      // the next start paints its first picture in the other theme
    }
    this.emit('theme', this.#theme)
  }

  #watchSleep() {
    let last = Date.now()
    const timer = setInterval(() => {
      const now = Date.now()
      if (now - last > TICK_MS + SLEPT_MS) this.emit('resume')
      last = now
    }, TICK_MS)
    timer.unref()
    this.#stop.push(() => clearInterval(timer))
    if (process.platform !== 'linux' || process.env.QUORIX_TEST === '1') return
    // it has to end with us, however we end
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
    if (/^(https?|mailto|tel):/i.test(url) && URL.canParse(url)) open(new URL(url).href)
  }

  openPath(path: string) {
    open(path)
  }

  async becomeHandler() {
    if (process.platform !== 'linux') return
    const { becomeHandler } = await import('./handler.ts')
    await becomeHandler([process.execPath, process.argv[1]!])
  }

  end() {
    for (const stop of this.#stop) stop()
  }
}

/** The address or path is one argument of a program, never part of a command line. */
function open(what: string) {
  const [program, ...args] =
    process.platform === 'darwin'
      ? ['open', what]
      : process.platform === 'win32'
        ? ['rundll32', 'url.dll,FileProtocolHandler', what]
        : ['xdg-open', what]
  const child = spawn(program!, args, { stdio: 'ignore', detached: true })
  child.on('error', (error) => console.warn(`[system] ${what} couldn't be opened:`, error.message))
  child.unref()
}

function lastTheme(file: string): Theme {
  try {
    const saved = JSON.parse(readFileSync(file, 'utf8'))
    return { dark: saved.dark === true, contrast: saved.contrast === true }
  } catch {
    return { dark: false, contrast: false }
  }
}
