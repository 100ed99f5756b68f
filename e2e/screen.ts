/**
 * A display with somebody before it: they see pictures, move the mouse and press keys, and no driver is attached to
 * anything. What a driver does on the way, such as letting halted workers run, hides faults from it.
 *
 *   const screen = await startScreen()
 *   spawn('npm', ['start'], { env: { ...process.env, ...screen.env } })
 *   const button = await screen.sees('the button', (picture) => picture.find('#0d74df'))
 *   await screen.click(button)
 *   await screen.stop()
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { until } from './application.ts'
import { pngOf } from './png.ts'

const WIDTH = 1440
const HEIGHT = 900
/** What stays for this long stands still. */
const STEADY_MS = 150

export interface Area {
  x: number
  y: number
  width: number
  height: number
}
type Point = Pick<Area, 'x' | 'y'> & Partial<Area>

/** The middle of an area; a point is its own. */
const middle = ({ x, y, width = 0, height = 0 }: Point) => [x + (width >> 1), y + (height >> 1)] as const

/** What the screen shows at one moment. */
export class Shot {
  /** Blue, green, red and a spare byte of each pixel. */
  readonly #pixels: Buffer

  constructor(pixels: Buffer) {
    this.#pixels = pixels
  }

  /** Such as "#d9d9d9". */
  at(x: number, y: number): string {
    return `#${(this.#pixels.readUInt32LE((y * WIDTH + x) * 4) & 0xffffff).toString(16).padStart(6, '0')}`
  }

  /** The smallest area that holds every stretch of a colour, at least so many pixels long; null without a few. */
  find(color: string, { x, y, width, height }: Area = WHOLE, stretch = 1): Area | null {
    const wanted = Number.parseInt(color.slice(1), 16)
    let [count, left, top, right, bottom] = [0, WIDTH, HEIGHT, -1, -1]
    for (let row = y; row < Math.min(y + height, HEIGHT); row++) {
      let long = 0
      for (let column = x; column < Math.min(x + width, WIDTH); column++) {
        const same = (this.#pixels.readUInt32LE((row * WIDTH + column) * 4) & 0xffffff) === wanted
        long = same ? long + 1 : 0
        if (long < stretch) continue
        count++
        left = Math.min(left, column - long + 1)
        right = Math.max(right, column)
        top = Math.min(top, row)
        bottom = row
      }
    }
    return count < 24 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 }
  }

  png(): Buffer {
    const rows = Buffer.alloc(HEIGHT * (1 + WIDTH * 3))
    for (let y = 0; y < HEIGHT; y++)
      for (let x = 0; x < WIDTH; x++) {
        const from = (y * WIDTH + x) * 4
        const to = y * (1 + WIDTH * 3) + 1 + x * 3
        for (let part = 0; part < 3; part++) rows[to + part] = this.#pixels[from + 2 - part]!
      }
    return pngOf(WIDTH, HEIGHT, rows)
  }
}
const WHOLE: Area = { x: 0, y: 0, width: WIDTH, height: HEIGHT }

export interface Screen {
  /** For the programs that are to show on it. */
  readonly env: Record<string, string>
  look(): Shot
  /** With `MIRELO_SHOTS` naming a folder, what the screen shows is kept there to be looked at. */
  keep(name: string): void
  /** Waits until `find` answers the same for two pictures in a row. */
  sees<T>(what: string, find: (shot: Shot) => T): Promise<NonNullable<T>>
  /** Waits for the window with this title to have the keyboard. */
  window(title: string): Promise<void>
  click(at: Point, times?: number): Promise<void>
  drag(from: Point, to: Point): Promise<void>
  /** Keys in the display's names, such as "ctrl+Return". */
  press(...keys: string[]): Promise<void>
  type(text: string): Promise<void>
  /** Puts something on the clipboard, such as a picture as "image/png". */
  copy(type: string, content: Uint8Array): Promise<void>
  /** The clipboard's text. */
  copied(): Promise<string>
  stop(): void
}

/** The programs that a screen starts. */
export const SCREEN_TOOLS = ['Xvfb', 'openbox', 'xdotool', 'xclip']

export async function startScreen(): Promise<Screen> {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-screen-'))
  const started: ChildProcess[] = []
  const start = (program: string, args: string[], env = process.env) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], env })
    started.push(child)
    return child
  }
  // it chooses a free number and tells it, and keeps its picture in a file
  const size = `${WIDTH}x${HEIGHT}x24`
  const options = ['-displayfd', '1', '-nolisten', 'tcp', '-screen', '0', size, '-fbdir', folder]
  const display = start('Xvfb', options)
  const number = await new Promise<string>((done, fail) => {
    display.once('error', fail)
    display.stdout!.once('data', (line) => done(String(line).trim()))
  })
  const env = { DISPLAY: `:${number}` }
  const whole = { ...process.env, ...env }
  // dialogs get the keyboard, and windows a title bar with buttons
  await new Promise<void>((done, fail) => {
    start('openbox', [], whole).once('spawn', done).once('error', fail)
  })

  const run = async (program: string, ...args: string[]) =>
    (await promisify(execFile)(program, args, { env: whole })).stdout
  const hands = (...steps: (string | number)[]) => run('xdotool', ...steps.map(String))
  const look = () => {
    const file = readFileSync(join(folder, 'Xvfb_screen0'))
    // its header names its own length and the number of colours that follow, of twelve bytes each
    const begin = file.readUInt32BE(0) + file.readUInt32BE(19 * 4) * 12
    return new Shot(file.subarray(begin))
  }
  const keep = (name: string) => {
    const shots = process.env.MIRELO_SHOTS
    if (!shots) return
    mkdirSync(shots, { recursive: true })
    writeFileSync(join(shots, `${name.replace(/\W+/g, '-')}.png`), look().png())
  }
  return {
    env,
    look,
    keep,
    async sees(what, find) {
      let before = ''
      try {
        return await until(what, async () => {
          const found = find(look())
          const now = JSON.stringify(found)
          if (!found || now === before) return found
          // where something still moves is no place to click on
          before = now
          await new Promise((done) => setTimeout(done, STEADY_MS))
          return null
        })
      } finally {
        keep(what)
      }
    },
    async window(title) {
      const front = () => hands('getwindowfocus', 'getwindowname').catch(() => '')
      try {
        await until(`the window ${title}`, async () => (await front()).trim() === title)
      } finally {
        keep(title)
      }
    },
    async click(at, times = 1) {
      await hands('mousemove', ...middle(at), 'click', '--repeat', times, '--delay', 60, 1)
    },
    async drag(from, to) {
      const [[x, y], [endX, endY]] = [middle(from), middle(to)]
      const steps = [0.25, 0.5, 0.75, 1].flatMap((part) => [
        'mousemove',
        Math.round(x + (endX - x) * part),
        Math.round(y + (endY - y) * part),
        'sleep',
        0.02,
      ])
      await hands('mousemove', x, y, 'mousedown', 1, ...steps, 'mouseup', 1)
    },
    async press(...keys) {
      await hands('key', '--delay', 40, ...keys)
    },
    async type(text) {
      await hands('type', '--delay', 20, text)
    },
    copy: (type, content) =>
      new Promise((done, fail) => {
        // one of its processes stays to hand the content over
        const args = ['-selection', 'clipboard', '-in', '-target', type]
        const child = spawn('xclip', args, { env: whole, stdio: ['pipe', 'ignore', 'ignore'] })
        child.once('exit', () => done()).once('error', fail)
        child.stdin.end(content)
      }),
    copied: () => run('xclip', '-selection', 'clipboard', '-out'),
    stop() {
      for (const child of started.reverse()) child.kill()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
