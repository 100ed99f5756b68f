// Measures how long each canvas library takes until the user sees the result of an action, such as panning or dragging.
// Never reads pixels back, because the browser would then keep the canvas in ordinary memory, unlike for users.
import { GROUP, groups, MIDDLE } from './_mixed-page.ts'

export const WIDTH = 1280
export const HEIGHT = 800

interface View {
  x: number
  y: number
  zoom: number
}

export interface CanvasBench {
  /** Loads the document from memory and draws the first complete image. */
  open(): Promise<void>
  /** Draws one frame with this position and zoom of the page. */
  look(view: View): void
  /** Resolves when the page is drawn in full quality. During a zoom, it may be blurred. */
  whenSharp(): Promise<void>
  /**
   * Draws one frame while a shape is dragged. With `edge`, the shape is at the edge of its group, so that moving it
   * changes the group's size. Step 0 starts the drag.
   */
  drag(edge: boolean, step: number): void
  endDrag(): void
  close(): void
}

/**
 * How often each action is repeated. Browsers optimise code only after a few hundred frames. Users reach that within
 * seconds, so fewer rounds would give times that are too long.
 */
const ROUNDS = 12

const last = groups.at(-1)!
const zoom = Math.min((WIDTH - 96) / (last.x + GROUP.w), (HEIGHT - 96) / (last.y + GROUP.h))
/** Position and zoom that show the whole page. */
export const wholePageView: View = {
  x: (WIDTH - (last.x + GROUP.w) * zoom) / 2,
  y: (HEIGHT - (last.y + GROUP.h) * zoom) / 2,
  zoom,
}
const middle = groups[MIDDLE]!
/** Position and zoom that show one group and its neighbours at 100 %. */
const closeView: View = {
  x: Math.round(WIDTH / 2 - middle.x - GROUP.w / 2),
  y: Math.round(HEIGHT / 2 - middle.y - GROUP.h / 2),
  zoom: 1,
}

/**
 * Resolves when the next frame begins. The frame rate is unlimited in this benchmark, so that is as soon as the
 * previous frame is finished.
 */
const nextFrame = () => new Promise<number>((done) => requestAnimationFrame(() => done(performance.now())))

export const STEPS = ['open', 'pan', 'zoom', 'drag', 'stretch'] as const
export type Times = Record<(typeof STEPS)[number], number>

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!
const waitBetweenGestures = () => new Promise((done) => setTimeout(done, 300))

async function timeUntilVisible(run: () => unknown): Promise<number> {
  const start = performance.now()
  await run()
  // wait for the frame that draws the change, and for the one after it, which begins when the change is visible
  await nextFrame()
  return (await nextFrame()) - start
}

/**
 * Opens the page and measures how long that takes. Call the returned function `use` to measure the other actions. They
 * are separate, so that the caller can measure the memory in between.
 */
export async function measureCanvasOpening(
  bench: CanvasBench,
): Promise<{ open: number; use(): Promise<Times> }> {
  const open = await timeUntilVisible(() => bench.open())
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
      // leave out the first frame, which also prepares the movement
      return median(times.slice(1))
    }
    let pan = 0
    for (let round = 0; round < ROUNDS; round++)
      pan = await frames((i) => bench.look({ ...wholePageView, x: wholePageView.x + (i % 2 ? 7 : -6) }))
    // pause, so that the zoom starts a new gesture. Otherwise it would belong to the previous movement, and the image
    // would only become sharp when that gesture ends
    await waitBetweenGestures()
    const [x, y] = [2 * wholePageView.x - WIDTH / 2, 2 * wholePageView.y - HEIGHT / 2]
    const zoom = await timeUntilVisible(async () => {
      bench.look({ x, y, zoom: 2 * wholePageView.zoom })
      await bench.whenSharp()
    })
    await waitBetweenGestures()
    bench.look(closeView)
    await bench.whenSharp()
    const drags: number[] = []
    for (let round = 0; round < ROUNDS; round++)
      for (const [i, edge] of [false, true].entries()) {
        drags[i] = await frames((step) => bench.drag(edge, step), 16)
        bench.endDrag()
        await bench.whenSharp()
      }
    bench.close()
    return { open, pan, zoom, drag: drags[0]!, stretch: drags[1]! }
  }
  return { open, use }
}
