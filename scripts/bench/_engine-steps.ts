// What is done on each canvas, and how long it takes until a person sees it. Nothing reads pixels back: of a canvas that
// is read often, the browser keeps a copy in plain memory, which is another canvas than people have.
import { GROUP, groups, MIDDLE } from './_mixed-page.ts'

export const WIDTH = 1280
export const HEIGHT = 800

interface View {
  x: number
  y: number
  zoom: number
}

export interface Bench {
  /** From the stored form in memory to the first whole picture. */
  open(): Promise<void>
  /** One frame of another part of the page. */
  look(view: View): void
  /** Until that picture is as sharp as it gets. */
  sharp(): Promise<void>
  /** One frame of a dragged shape, from inside its group or from its edge; the first step takes it up. */
  drag(edge: boolean, step: number): void
  drop(): void
  close(): void
}

/** Code is compiled for speed only after some hundred frames, which a first gesture brings within seconds. */
const ROUNDS = 12

const last = groups.at(-1)!
const zoom = Math.min((WIDTH - 96) / (last.x + GROUP.w), (HEIGHT - 96) / (last.y + GROUP.h))
/** The whole page. */
export const fit: View = {
  x: (WIDTH - (last.x + GROUP.w) * zoom) / 2,
  y: (HEIGHT - (last.y + GROUP.h) * zoom) / 2,
  zoom,
}
const middle = groups[MIDDLE]!
/** One group and those around it, at 100 %. */
const near: View = {
  x: Math.round(WIDTH / 2 - middle.x - GROUP.w / 2),
  y: Math.round(HEIGHT / 2 - middle.y - GROUP.h / 2),
  zoom: 1,
}

/** The browser runs without a limit for its frames, so the next one begins as soon as this one is on its way. */
const nextFrame = () => new Promise<number>((done) => requestAnimationFrame(() => done(performance.now())))

export const STEPS = ['open', 'pan', 'zoom', 'drag', 'stretch'] as const
export type Times = Record<(typeof STEPS)[number], number>

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
const rest = () => new Promise((done) => setTimeout(done, 300))

async function timed(run: () => unknown): Promise<number> {
  const start = performance.now()
  await run()
  // the frame that takes it up, and the one after that
  await nextFrame()
  return (await nextFrame()) - start
}

/** Opens the page; the rest is measured once somebody has weighed it. */
export async function measure(bench: Bench): Promise<{ open: number; use(): Promise<Times> }> {
  const open = await timed(() => bench.open())
  const use = async () => {
    const frames = async (run: (i: number) => void, count = 31) => {
      const times: number[] = []
      let last = await nextFrame()
      for (let i = 0; i < count; i++) {
        run(i)
        const now = await nextFrame()
        times.push(now - last)
        last = now
      }
      // the first one takes things up
      return median(times.slice(1))
    }
    let pan = 0
    for (let round = 0; round < ROUNDS; round++)
      pan = await frames((i) => bench.look({ ...fit, x: fit.x + (i % 2 ? 7 : -6) }))
    // close behind the zoom that opening ended with, this one would be a step of the same gesture, sharp only at its end
    await rest()
    const [x, y] = [2 * fit.x - WIDTH / 2, 2 * fit.y - HEIGHT / 2]
    const zoom = await timed(async () => {
      bench.look({ x, y, zoom: 2 * fit.zoom })
      await bench.sharp()
    })
    await rest()
    bench.look(near)
    await bench.sharp()
    const drags: number[] = []
    for (let round = 0; round < ROUNDS; round++)
      for (const [i, edge] of [false, true].entries()) {
        drags[i] = await frames((step) => bench.drag(edge, step), 16)
        bench.drop()
        await bench.sharp()
      }
    bench.close()
    return { open, pan, zoom, drag: drags[0]!, stretch: drags[1]! }
  }
  return { open, use }
}
