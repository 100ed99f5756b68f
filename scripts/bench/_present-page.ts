// Runs in the browser. Measures a prototype on a large page: its start, scrolling and transitions.
import { createEngine, type Engine } from '../../engine/index.ts'
import { BUTTONS, DETAILS, LIST } from './_prototype.ts'

/**
 * The fixed pointer positions further down, such as 700, 500, are given for a view of this size.
 */
const [WIDTH, HEIGHT] = [1400, 900]

async function createEngineOnCanvas() {
  const canvas = document.createElement('canvas')
  canvas.style.cssText = `width:${WIDTH}px;height:${HEIGHT}px`
  document.body.append(canvas)
  const engine = await createEngine(canvas, { wire: 'kiwi' })
  engine.setViewport(WIDTH, HEIGHT, 1, WIDTH, HEIGHT)
  return engine
}

const frame = () => new Promise<void>((done) => requestAnimationFrame(() => done()))
/**
 * Covers only the synchronous part of `work`. Whatever a callback leaves to a later task isn't
 * counted.
 */
const timeOf = (work: () => void) => {
  const start = performance.now()
  work()
  return performance.now() - start
}

/**
 * Times are in ms. None of the four values includes the first frame of a measurement.
 */
export interface FrameStats {
  median: number
  worst: number
  /** Number of layers that were painted after the first frame. */
  painted: number
  layouts: number
}

/** Draws frames and measures their time. `beforeFrame` changes something before each frame, such as the view. */
async function measureFrames(
  engine: Engine,
  count: number,
  beforeFrame?: (i: number) => void,
): Promise<FrameStats> {
  const times: number[] = []
  const total = (name: string) => engine.stats()[name] as number
  let [painted, layouts] = [0, 0]
  for (let i = 0; i < count; i++) {
    // The change and the drawing are timed together. The wait for the browser's next animation
    // frame stays outside, so the display's refresh rate doesn't enter the numbers.
    times.push(
      timeOf(() => {
        beforeFrame?.(i)
        engine.frameNow()
      }),
    )
    // The engine's counters are running totals, so their values after the first frame become the
    // baseline that is subtracted at the end.
    if (!i) [painted, layouts] = [total('layersPainted'), total('layouts')]
    await frame()
  }
  // Drops the first frame, like the counters above. For 60 frames this leaves 59 times, and the
  // median is at index 29. `count` must be at least 2, or no time is left.
  const sorted = times.slice(1).toSorted((a, b) => a - b)
  return {
    median: sorted[sorted.length >> 1]!,
    worst: sorted.at(-1)!,
    painted: total('layersPainted') - painted,
    layouts: total('layouts') - layouts,
  }
}

/** Returns the time that a prototype's arrows add to each frame while the page is moved, in ms. */
async function measureLinkArrows(): Promise<number> {
  const engine = await createEngineOnCanvas()
  engine.loadKiwi(new Uint8Array(await (await fetch('links.bin')).arrayBuffer()))
  engine.setCamera({ x: 20, y: 20, zoom: 0.95 })
  const pan = async (prototypeLinks: boolean) => {
    engine.setViewOptions({ prototypeLinks })
    engine.frameNow()
    await new Promise((done) => setTimeout(done, 400))
    return measureFrames(engine, 60, (i) => engine.setCamera({ x: 20 + i, y: 20, zoom: 0.95 }))
  }
  // Both runs pan over the same 60 positions and differ only in the option, so the difference of
  // their medians is the cost of the arrows. Noise can make it negative.
  const plain = await pan(false)
  const linked = await pan(true)
  engine.destroy()
  return linked.median - plain.median
}

// Names in a module aren't visible outside it, so the function is put on `window`, where a caller
// outside the module can reach it.
Object.assign(window, {
  async measure() {
    const bytes = new Uint8Array(await (await fetch('prototype.bin')).arrayBuffer())
    const editor = await createEngineOnCanvas()
    editor.loadKiwi(bytes)
    // draw another screen first: users have already looked at the page when they start the presentation
    editor.presentStart({ node: DETAILS })
    editor.frameNow()
    const start = timeOf(() => {
      editor.presentStart({ node: LIST })
      editor.frameNow()
    })
    editor.presentStop()
    const engine = await createEngineOnCanvas()
    engine.setPartial({ subset: true, screens: true })
    const page = editor.pages()[0]!.guid
    // The second engine takes the page from the editor's engine instead of decoding the bytes
    // again. The time includes this handover, the start and the first frame.
    const handed = timeOf(() => {
      engine.loadPageOf(editor, page)
      engine.presentStart({ page, node: LIST })
      engine.frameNow()
    })
    editor.setPaused(true)
    engine.presentSetOptions({ scale: 'ACTUAL' })
    // Finishes the outstanding work in steps, with an animation frame between them, before
    // scrolling is measured. Otherwise, that work could fall into the measured frames.
    while (engine.deriveNext(20)) await frame()
    engine.frameNow()
    await new Promise((done) => setTimeout(done, 400))
    const scroll = await measureFrames(engine, 120, () => void engine.presentWheel(700, 500, 0, 40, 0, 0))
    // The screen is 1000 wide and centred at its actual size, so it starts at x = 200. The push
    // button at 30 is then clicked at 230.
    const left = (WIDTH - 1000) / 2
    const go = async (x: number) => {
      engine.presentPointer(1, left + x, 30, 0, 0)
      engine.presentPointer(0, left + x, 30, 1, 0)
      engine.presentPointer(2, left + x, 30, 0, 0)
      // A transition takes 0.4 s. At 60 Hz, 20 frames take about 0.33 s, so they are measured
      // while it is still moving.
      const moving = await measureFrames(engine, 20)
      await new Promise((done) => setTimeout(done, 500))
      engine.frameNow()
      // Clicks the details screen, whose own interaction leads back without an animation. The next
      // call of `go` needs the list on the screen again to find its button.
      engine.presentPointer(0, 700, 600, 1, 0)
      engine.presentPointer(2, 700, 600, 0, 0)
      engine.frameNow()
      return moving
    }
    const push = await go(BUTTONS.push)
    const dissolve = await go(BUTTONS.dissolve)
    const smart = await go(BUTTONS.smart)
    // A single call may be too short for the timer, so 100 are timed together and the sum is
    // divided below.
    const state = timeOf(() => {
      for (let i = 0; i < 100; i++) engine.presentState({ peek: true })
    })
    const links = await measureLinkArrows()
    return {
      start,
      handed,
      scroll,
      push,
      dissolve,
      smart,
      state: state / 100,
      links,
      gfx: engine.gfxBackend,
    }
  },
})
