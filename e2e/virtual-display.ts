/**
 * Starts a virtual display, and uses it as a person would: through its image, the mouse and the keyboard. No browser
 * driver is connected. Drivers can hide faults, for example because they resume workers that have stopped.
 *
 *   const screen = await startVirtualDisplay()
 *   spawn('npm', ['start'], { env: { ...process.env, ...screen.env } })
 *   const button = await screen.waitToSee('the button', (picture) => picture.findColor('#0d74df'))
 *   await screen.click(button)
 *   await screen.stop()
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { waitUntil } from './application.ts'
import { encodeRgbPng } from './png.ts'

const WIDTH = 1440
const HEIGHT = 900
/** An area must look the same for this long, in ms, before it counts as steady. */
const STEADY_MS = 150

export interface Area {
  x: number
  y: number
  width: number
  height: number
}
type Point = Pick<Area, 'x' | 'y'> & Partial<Area>

/** Returns the centre of an area. For a point without a size, returns the point itself. */
const middle = ({ x, y, width = 0, height = 0 }: Point) => [x + (width >> 1), y + (height >> 1)] as const

/** The image on the screen at one moment. */
export class Screenshot {
  /** The blue, green and red value and an unused byte of each pixel. */
  readonly #pixels: Buffer

  constructor(pixels: Buffer) {
    this.#pixels = pixels
  }

  /** Returns the colour of a pixel, such as "#d9d9d9". */
  at(x: number, y: number): string {
    return `#${(this.#pixels.readUInt32LE((y * WIDTH + x) * 4) & 0xffffff).toString(16).padStart(6, '0')}`
  }

  /**
   * Returns the smallest area that contains all horizontal runs of a colour with at least `minRunLength` pixels.
   * Returns null if there are too few pixels.
   */
  findColor(hexColor: string, { x, y, width, height }: Area = WHOLE, minRunLength = 1): Area | null {
    const wanted = Number.parseInt(hexColor.slice(1), 16)
    let [count, left, top, right, bottom] = [0, WIDTH, HEIGHT, -1, -1]
    for (let row = y; row < Math.min(y + height, HEIGHT); row++) {
      let long = 0
      for (let column = x; column < Math.min(x + width, WIDTH); column++) {
        const same = (this.#pixels.readUInt32LE((row * WIDTH + column) * 4) & 0xffffff) === wanted
        long = same ? long + 1 : 0
        if (long < minRunLength) continue
        count++
        left = Math.min(left, column - long + 1)
        right = Math.max(right, column)
        top = Math.min(top, row)
        bottom = row
      }
    }
    return count < 24 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 }
  }

  toPng(): Buffer {
    const rows = Buffer.alloc(HEIGHT * (1 + WIDTH * 3))
    for (let y = 0; y < HEIGHT; y++)
      for (let x = 0; x < WIDTH; x++) {
        const from = (y * WIDTH + x) * 4
        const to = y * (1 + WIDTH * 3) + 1 + x * 3
        for (let part = 0; part < 3; part++) rows[to + part] = this.#pixels[from + 2 - part]!
      }
    return encodeRgbPng(WIDTH, HEIGHT, rows)
  }
}
const WHOLE: Area = { x: 0, y: 0, width: WIDTH, height: HEIGHT }

export interface VirtualDisplay {
  /** Environment variables for programs that should use this display. */
  readonly env: Record<string, string>
  look(): Screenshot
  /** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
  saveScreenshot(name: string): void
  /** Waits until `find` returns the same result for two images in a row, and returns it. */
  waitToSee<T>(what: string, find: (shot: Screenshot) => T): Promise<NonNullable<T>>
  /** Waits until the window with this title has the keyboard focus. */
  waitForWindow(title: string): Promise<void>
  click(at: Point, times?: number): Promise<void>
  drag(from: Point, to: Point): Promise<void>
  /** Presses keys by their X11 names, such as "ctrl+Return". */
  press(...keys: string[]): Promise<void>
  type(text: string): Promise<void>
  /** Puts data of a MIME type on the clipboard, such as an image as "image/png". */
  copy(type: string, content: Uint8Array): Promise<void>
  clipboardText(): Promise<string>
  stop(): void
}

/**
 * Starts an X server without a screen. Returns its process, and the environment variable for programs that should use
 * it.
 */
export async function startXvfb(...options: string[]) {
  // with -displayfd, Xvfb chooses a free display number and writes it to this descriptor
  const args = ['-displayfd', '1', '-nolisten', 'tcp', ...options]
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'pipe', 'ignore'] })
  const number = await new Promise<string>((done, fail) => {
    server.once('error', fail)
    server.once('exit', (code) => fail(new Error(`Xvfb ended with ${code}`)))
    server.stdout.once('data', (line) => done(String(line).trim()))
  })
  return { server, env: { DISPLAY: `:${number}` } }
}

/** The programs that must be installed to use a screen. */
export const REQUIRED_PROGRAMS = ['Xvfb', 'openbox', 'xdotool', 'xclip']

export async function startVirtualDisplay(): Promise<VirtualDisplay> {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-screen-'))
  // with -fbdir, Xvfb stores its image in a file
  const { server, env } = await startXvfb('-screen', '0', `${WIDTH}x${HEIGHT}x24`, '-fbdir', folder)
  const whole = { ...process.env, ...env }
  // a window manager gives dialogs the keyboard focus, and windows a title bar with buttons
  const manager = spawn('openbox', [], { stdio: 'ignore', env: whole })
  await once(manager, 'spawn')

  const run = async (program: string, ...args: string[]) =>
    (await promisify(execFile)(program, args, { env: whole })).stdout
  const hands = (...steps: (string | number)[]) => run('xdotool', ...steps.map(String))
  const look = () => {
    const file = readFileSync(join(folder, 'Xvfb_screen0'))
    // The image data comes after a header and a colour table. The header contains the header's length and the number of
    // colours, each of which takes 12 bytes
    const begin = file.readUInt32BE(0) + file.readUInt32BE(19 * 4) * 12
    return new Screenshot(file.subarray(begin))
  }
  const keep = (name: string) => {
    const shots = process.env.MIRELO_SHOTS
    if (!shots) return
    mkdirSync(shots, { recursive: true })
    writeFileSync(join(shots, `${name.replace(/\W+/g, '-')}.png`), look().toPng())
  }
  return {
    env,
    look,
    saveScreenshot: keep,
    async waitToSee(what, find) {
      let before = ''
      try {
        return await waitUntil(what, async () => {
          const found = find(look())
          const now = JSON.stringify(found)
          if (!found || now === before) return found
          // wait and look again, because a click could miss an element that is still moving
          before = now
          await new Promise((done) => setTimeout(done, STEADY_MS))
          return null
        })
      } finally {
        keep(what)
      }
    },
    async waitForWindow(title) {
      const front = () => hands('getwindowfocus', 'getwindowname').catch(() => '')
      try {
        await waitUntil(`the window ${title}`, async () => (await front()).trim() === title)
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
        // xclip leaves a process running that provides the clipboard's content
        const args = ['-selection', 'clipboard', '-in', '-target', type]
        const child = spawn('xclip', args, { env: whole, stdio: ['pipe', 'ignore', 'ignore'] })
        child.once('exit', () => done()).once('error', fail)
        child.stdin.end(content)
      }),
    clipboardText: () => run('xclip', '-selection', 'clipboard', '-out'),
    stop() {
      manager.kill()
      server.kill()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
