// Runs in the browser. Draws one page with the engine or with another canvas library, to compare their speed.
import { measureLargePage, measureMemoryOfTenPages } from '../../e2e/large-page.ts'
import { createEngine, PointerType } from '../../engine/index.ts'
import {
  type CanvasBench,
  HEIGHT,
  measureCanvasOpening,
  type Times,
  WIDTH,
  wholePageView,
} from './_canvas-steps.ts'
import { INNER, MIDDLE, OUTER, shapeId } from './_mixed-page.ts'

/**
 * A timer gives the browser a turn for other work. An already resolved promise would continue
 * before that.
 */
const pause = () => new Promise<void>((done) => setTimeout(done, 0))

async function createEngineOnCanvas(gfx: 'auto' | 'webgl2' = 'auto') {
  const canvas = document.createElement('canvas')
  canvas.style.cssText = `width:${WIDTH}px;height:${HEIGHT}px`
  document.body.append(canvas)
  const engine = await createEngine(canvas, { wire: 'kiwi', gfx })
  engine.setViewport(WIDTH, HEIGHT, 1, WIDTH, HEIGHT)
  const close = () => {
    engine.destroy()
    canvas.remove()
  }
  return { engine, canvas, close }
}

async function createEngineBench(documentBytes: Uint8Array): Promise<CanvasBench> {
  const { engine, close } = await createEngineOnCanvas()
  // Draws at least one frame, then repeats while the engine reports unfinished work. If that is so
  // after two frames, this makes three frames with two pauses. A picture finished at once costs no
  // pause.
  const sharp = async () => {
    do {
      engine.frameNow()
      if (engine.stats().unfinished) await pause()
    } while (engine.stats().unfinished)
  }
  // Where the pointer went down, in canvas pixels. Step 0 of a drag sets it, and the later steps
  // and endDrag count from it.
  let at = { x: 0, y: 0 }
  return {
    async open() {
      engine.loadKiwi(documentBytes)
      engine.setCamera(wholePageView)
      await sharp()
    },
    look(view) {
      engine.setCamera(view)
      engine.frameNow()
    },
    whenSharp: sharp,
    drag(edge, step) {
      if (!step) {
        const ref = shapeId(MIDDLE, edge ? OUTER : INNER)
        engine.setSelection([ref])
        // Read anew at each step 0, because the drag before may have moved the shape.
        const box = engine.pageBox([ref])!
        const { x, y, zoom } = engine.getCamera()
        // Converts the shape's centre from page to canvas coordinates and starts 8 pixels left of
        // it. At zoom 1 with camera x 140, a centre at 500 gives 640 - 8 = 632.
        at = { x: (box.x + box.width / 2) * zoom + x - 8, y: (box.y + box.height / 2) * zoom + y }
        engine.pointer(PointerType.DOWN, at.x, at.y, 0, 1, 0, 0.5, 1, 0, 0)
      }
      // Step 0 already moves 6 pixels from the starting point, and step 15 moves 21. The release
      // in endDrag follows at 22.
      engine.pointer(PointerType.MOVE, at.x + 6 + step, at.y + (step % 2), 0, 1, 0, 0.5, 1, 0, 0)
      engine.frameNow()
    },
    endDrag: () => void engine.pointer(PointerType.UP, at.x + 22, at.y, 0, 0, 0, 0, 1, 0, 0),
    close,
  }
}

const bytesOf = async (name: string) => new Uint8Array(await (await fetch(name)).arrayBuffer())

/**
 * Set by begin and called by the window's use, which therefore fails if begin hasn't finished.
 */
let use: (() => Promise<Times>) | null = null
Object.assign(window, {
  async targets() {
    const { engine, close } = await createEngineOnCanvas()
    const large = await measureLargePage(engine, await bytesOf('screens.bin'))
    const pages = await measureMemoryOfTenPages(engine, await bytesOf('pages.bin'))
    close()
    return { large, pages }
  },
  async begin(name: 'engine' | 'konva' | 'pixi') {
    let bench: CanvasBench
    if (name === 'engine') bench = await createEngineBench(await bytesOf('document.bin'))
    else {
      // Imported on demand, so that a run of the engine doesn't load Konva and Pixi into the page
      // as well.
      const peers = await import('./_engine-peers.ts')
      bench = await (name === 'konva' ? peers.createKonvaBench() : peers.createPixiBench())
    }
    // The opening time isn't lost here: the kept function returns it together with the other
    // times.
    use = (await measureCanvasOpening(bench)).use
  },
  use: () => use!(),
})
