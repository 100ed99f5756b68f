// Runs in the browser: the same rectangles on the engine's canvas and on two libraries that people use to put
// many objects on one. Each step ends when its pixels can be read back.
import Konva from 'konva'
import { Application, Container, Sprite, Texture } from 'pixi.js'
import { playLargePage, playTenPages } from '../../e2e/large-page.ts'
import { createEngine, PointerType } from '../../engine/index.ts'

interface Rect {
  x: number
  y: number
  w: number
  h: number
  color: number
}

const WIDTH = 1280
const HEIGHT = 800

interface Bench {
  /** From the stored form in memory to the first whole picture. */
  open(): Promise<void>
  /** One frame with the view moved by some pixels. */
  pan(step: number): void
  /** Twice as near, until the picture is sharp. */
  zoom(): Promise<void>
  /** One frame of a dragged rectangle. */
  drag(step: number): void
  drop?(): void
  close(): void
}

const pause = () => new Promise<void>((done) => setTimeout(done, 0))

async function engineOnCanvas(gfx: 'auto' | 'webgl2' = 'auto') {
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

async function engineBench(bytes: Uint8Array): Promise<Bench> {
  const { engine, canvas, close } = await engineOnCanvas()
  const settled = () => readBack(canvas)
  const sharp = async () => {
    do {
      engine.frameNow()
      if (engine.stats().unfinished) await pause()
    } while (engine.stats().unfinished)
    settled()
  }
  let at = { x: 0, y: 0 }
  return {
    async open() {
      engine.loadKiwi(bytes)
      engine.command('ZOOM_TO_FIT')
      await sharp()
    },
    pan(step) {
      const { x, y, zoom } = engine.getCamera()
      engine.setCamera({ x: x + step, y, zoom })
      engine.frameNow()
      settled()
    },
    async zoom() {
      const { x, y, zoom } = engine.getCamera()
      engine.setCamera({ x: 2 * x - WIDTH / 2, y: 2 * y - HEIGHT / 2, zoom: 2 * zoom })
      await sharp()
    },
    drag(step) {
      if (!step) {
        const hit =
          engine.hitTest(WIDTH / 2, HEIGHT / 2)[0] ?? engine.hitTest(WIDTH / 2 + 4, HEIGHT / 2 + 4)[0]
        const box = engine.pageBox([hit])!
        const { x, y, zoom } = engine.getCamera()
        at = { x: (box.x + box.width / 2) * zoom + x, y: (box.y + box.height / 2) * zoom + y }
        engine.pointer(PointerType.DOWN, at.x, at.y, 0, 1, 0, 0.5, 1, 0, 0)
      }
      engine.pointer(PointerType.MOVE, at.x + 5 + step * 3, at.y + step, 0, 1, 0, 0.5, 1, 0, 0)
      engine.frameNow()
      settled()
    },
    drop: () => void engine.pointer(PointerType.UP, at.x, at.y, 0, 0, 0, 0, 1, 0, 0),
    close,
  }
}

function konvaBench(text: string): Bench {
  const box = document.createElement('div')
  document.body.append(box)
  const stage = new Konva.Stage({ container: box, width: WIDTH, height: HEIGHT })
  const layer = new Konva.Layer({ listening: false })
  stage.add(layer)
  const draw = () => {
    layer.draw()
    readBack(layer.getNativeCanvasElement())
  }
  return {
    async open() {
      const rects = JSON.parse(text) as Rect[]
      layer.add(
        ...rects.map(
          ({ x, y, w, h, color }) =>
            new Konva.Rect({ x, y, width: w, height: h, fill: hex(color), perfectDrawEnabled: false }),
        ),
      )
      const fit = fitOf(rects)
      layer.scale({ x: fit.zoom, y: fit.zoom })
      layer.position(fit)
      draw()
    },
    pan(step) {
      layer.x(layer.x() + step)
      draw()
    },
    async zoom() {
      layer.position({ x: 2 * layer.x() - WIDTH / 2, y: 2 * layer.y() - HEIGHT / 2 })
      layer.scale({ x: 2 * layer.scaleX(), y: 2 * layer.scaleY() })
      draw()
    },
    drag(step) {
      const rect = layer.children[layer.children.length >> 1]!
      rect.position({ x: rect.x() + step, y: rect.y() + 1 })
      draw()
    },
    close() {
      stage.destroy()
      box.remove()
    },
  }
}

async function pixiBench(text: string): Promise<Bench> {
  const app = new Application()
  await app.init({ width: WIDTH, height: HEIGHT, preference: 'webgl', autoStart: false, antialias: true })
  document.body.append(app.canvas)
  const world = new Container()
  app.stage.addChild(world)
  const draw = () => {
    app.render()
    readBack(app.canvas)
  }
  return {
    async open() {
      const rects = JSON.parse(text) as Rect[]
      for (const { x, y, w, h, color } of rects) {
        const sprite = new Sprite(Texture.WHITE)
        sprite.position.set(x, y)
        sprite.setSize(w, h)
        sprite.tint = color
        world.addChild(sprite)
      }
      const fit = fitOf(rects)
      world.scale.set(fit.zoom)
      world.position.set(fit.x, fit.y)
      draw()
    },
    pan(step) {
      world.x += step
      draw()
    },
    async zoom() {
      world.position.set(2 * world.x - WIDTH / 2, 2 * world.y - HEIGHT / 2)
      world.scale.set(2 * world.scale.x)
      draw()
    },
    drag(step) {
      const sprite = world.children[world.children.length >> 1]!
      sprite.position.set(sprite.x + step, sprite.y + 1)
      draw()
    },
    close() {
      app.destroy(true, { children: true })
    },
  }
}

const hex = (color: number) => `#${color.toString(16).padStart(6, '0')}`

function fitOf(rects: readonly Rect[]) {
  const right = Math.max(...rects.slice(-500).map(({ x, w }) => x + w))
  const bottom = Math.max(...rects.slice(-500).map(({ y, h }) => y + h))
  const zoom = Math.min((WIDTH - 96) / right, (HEIGHT - 96) / bottom)
  return { x: (WIDTH - right * zoom) / 2, y: (HEIGHT - bottom * zoom) / 2, zoom }
}

/** Waits until everything drawn so far is there. */
function readBack(canvas: HTMLCanvasElement) {
  const gl = canvas.getContext('webgl2') ?? canvas.getContext('webgl')
  if (gl) return gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4))
  canvas.getContext('2d')?.getImageData(0, 0, 1, 1)
}

export interface Times {
  open: number
  pan: number
  zoom: number
  drag: number
}

const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!

async function measure(bench: Bench): Promise<Times> {
  const timed = async (run: () => unknown) => {
    const start = performance.now()
    await run()
    return performance.now() - start
  }
  const open = await timed(() => bench.open())
  const frames = async (run: (i: number) => void, count: number) => {
    const times: number[] = []
    for (let i = 0; i < count; i++) times.push(await timed(() => run(i)))
    return median(times)
  }
  const pan = await frames((i) => bench.pan(i % 2 ? 7 : -6), 21)
  const drag = await frames((i) => bench.drag(i), 21)
  bench.drop?.()
  // close behind the zoom that opening ended with, this one would be a step of the same gesture, sharp only at its end
  await new Promise((done) => setTimeout(done, 300))
  const zoom = await timed(() => bench.zoom())
  bench.close()
  return { open, pan, zoom, drag }
}

async function run(bytes: Uint8Array, text: string) {
  const rounds: Record<'engine' | 'konva' | 'pixi', Times[]> = { engine: [], konva: [], pixi: [] }
  for (let round = 0; round < 3; round++) {
    rounds.engine.push(await measure(await engineBench(bytes)))
    rounds.konva.push(await measure(konvaBench(text)))
    rounds.pixi.push(await measure(await pixiBench(text)))
  }
  const best = (times: Times[]): Times => ({
    open: median(times.map(({ open }) => open)),
    pan: median(times.map(({ pan }) => pan)),
    zoom: median(times.map(({ zoom }) => zoom)),
    drag: median(times.map(({ drag }) => drag)),
  })
  return { engine: best(rounds.engine), konva: best(rounds.konva), pixi: best(rounds.pixi) }
}

const bytesOf = async (name: string) => new Uint8Array(await (await fetch(name)).arrayBuffer())

Object.assign(window, {
  async targets() {
    const { engine, close } = await engineOnCanvas()
    const large = await playLargePage(engine, await bytesOf('screens.bin'))
    const pages = await playTenPages(engine, await bytesOf('pages.bin'))
    close()
    return { large, pages }
  },
  async run() {
    const [document, rects] = await Promise.all([fetch('document.bin'), fetch('rects.json')])
    return run(new Uint8Array(await document.arrayBuffer()), await rects.text())
  },
})
