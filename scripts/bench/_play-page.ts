// Runs in the browser. Animates 500 rectangles with the engine's timeline, and with two other canvas libraries.
import Konva from 'konva'
import { Application, Graphics } from 'pixi.js'
import { createEngine } from '../../engine/index.ts'
import { HEIGHT, WIDTH } from './_canvas-steps.ts'

/** Waits until the canvas is completely drawn. Reading a pixel has this effect. */
function waitForGpu(canvas: HTMLCanvasElement) {
  // A canvas keeps the type of its first context, and asking for another type returns null. The
  // chain therefore finds the context that the library already created, and ends at 2D for Konva.
  // `readPixels` into an array can't return before the drawing commands are finished.
  const gl = canvas.getContext('webgl2') ?? canvas.getContext('webgl')
  if (gl) return gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4))
  canvas.getContext('2d')?.getImageData(0, 0, 1, 1)
}

const COUNT = 500
const FRAMES = 60
const SIZE = { width: 24, height: 16 }
const DISTANCE = 200
/**
 * Starts at 1:10, which leaves 1:1 free for the frame that contains the rectangles.
 */
const ids = Array.from({ length: COUNT }, (_, i) => `1:${i + 10}`)
/**
 * Fills 20 rows of 25, so all three libraries start from the same places: number 27 is at x 100, y
 * 56, and the last one, 499, at x 980, y 704.
 */
const placeOf = (i: number) => ({ x: 20 + (i % 25) * 40, y: 20 + Math.floor(i / 25) * 36 })

/**
 * Draws one frame of the animation and waits until it is finished. `share` is the point in time: 0 is the start of the
 * animation, 1 its end.
 */
type DrawAnimationAt = (share: number) => void

async function createEngineAnimation(): Promise<DrawAnimationAt> {
  const canvas = document.createElement('canvas')
  canvas.style.cssText = `width:${WIDTH}px;height:${HEIGHT}px`
  document.body.append(canvas)
  const own = await createEngine(canvas, { gfx: 'auto' })
  own.setViewport(WIDTH, HEIGHT, 1, WIDTH, HEIGHT)
  const solid = (r: number, g: number, b: number) => [{ type: 'SOLID', color: { r, g, b, a: 1 } }]
  const at = ({ x, y }: { x: number; y: number }) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
  // `more` is spread last, so it can replace the defaults, such as the type and transform of the
  // page.
  const layer = (guid: string, parent: string, position: string, more: object) => ({
    guid,
    phase: 'CREATED',
    type: 'ROUNDED_RECTANGLE',
    name: guid,
    parentIndex: { guid: parent, position },
    transform: at({ x: 0, y: 0 }),
    ...more,
  })
  // Parents come before their children. The rectangles' two-character positions sort in the order
  // of `ids`: the second character runs through 90 values before the first one moves on.
  const nodeChanges = [
    { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT', name: 'Document' },
    layer('0:1', '0:0', '!', { type: 'CANVAS', transform: undefined }),
    layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: WIDTH, y: HEIGHT }, fillPaints: solid(1, 1, 1) }),
    ...ids.map((id, i) =>
      layer(id, '1:1', String.fromCharCode(33 + Math.floor(i / 90), 34 + (i % 90)), {
        size: { x: SIZE.width, y: SIZE.height },
        transform: at(placeOf(i)),
        fillPaints: solid(0.2, 0.4, 1),
      }),
    ),
  ]
  own.load({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges } as never)
  own.setCamera({ x: 0, y: 0, zoom: 1 })
  // Two linear keyframes move every rectangle by `DISTANCE` in total. At share 0.5 the time is
  // 500,000, and each one is 100 to the right of its start.
  for (const [timeUs, value] of [
    [0, 0],
    [1_000_000, DISTANCE],
  ])
    own.runMotionCommand('MOTION_ADD_KEYFRAME', {
      nodes: ids,
      field: 'TRANSLATION_X',
      timeUs,
      value,
      easing: 'LINEAR',
    })
  return (share) => {
    own.setMotion({ on: true, root: '1:1', timeUs: share * 1_000_000, autoKeyframe: false })
    own.frameNow()
    waitForGpu(canvas)
  }
}

async function createKonvaAnimation(): Promise<DrawAnimationAt> {
  const box = document.createElement('div')
  document.body.append(box)
  const stage = new Konva.Stage({ container: box, width: WIDTH, height: HEIGHT })
  // Without listening, Konva doesn't draw its hidden canvas for hit detection, so only the visible
  // drawing is timed.
  const layer = new Konva.Layer({ listening: false })
  stage.add(layer)
  const all = ids.map(
    (_, i) => new Konva.Rect({ ...placeOf(i), ...SIZE, fill: '#3366ff', perfectDrawEnabled: false }),
  )
  layer.add(...all)
  return (share) => {
    // Computes the position from the starting place, not from the last frame, so the animation can
    // jump back to 0 without adding up errors.
    for (const [i, one] of all.entries()) one.x(placeOf(i).x + share * DISTANCE)
    layer.draw()
    waitForGpu(layer.getNativeCanvasElement())
  }
}

async function createPixiAnimation(): Promise<DrawAnimationAt> {
  const app = new Application()
  // With `autoStart` off, frames are drawn only by the `render` call below. WebGL is requested
  // because `waitForGpu` can't read from a WebGPU canvas.
  await app.init({ width: WIDTH, height: HEIGHT, preference: 'webgl', autoStart: false, antialias: true })
  document.body.append(app.canvas)
  const all = ids.map((_, i) => {
    // The shape is built once around its own origin, and frames change only its position, so its
    // geometry isn't rebuilt.
    const one = new Graphics().rect(0, 0, SIZE.width, SIZE.height).fill('#3366ff')
    one.position.copyFrom(placeOf(i))
    app.stage.addChild(one)
    return one
  })
  return (share) => {
    for (const [i, one] of all.entries()) one.position.x = placeOf(i).x + share * DISTANCE
    app.render()
    waitForGpu(app.canvas)
  }
}

/** Returns the median time for a frame of the animation, in ms. */
async function measureMedianFrameTime(createAnimation: () => Promise<DrawAnimationAt>): Promise<number> {
  const show = await createAnimation()
  const times: number[] = []
  for (let i = 0; i < 2 * FRAMES; i++) {
    const start = performance.now()
    // Plays the animation twice: frames 15 and 75 both show share 0.25. The share ends at 59/60
    // and never reaches 1.
    show((i % FRAMES) / FRAMES)
    times.push(performance.now() - start)
    // Lets the browser run other tasks between frames, outside the measured time.
    await new Promise((done) => setTimeout(done, 0))
  }
  // leave out the first second, which also includes preparations
  return times.slice(FRAMES).sort((a, b) => a - b)[FRAMES >> 1]!
}

// The three awaits run one after another, so the libraries never compete for the processor or the
// graphics card while they are timed.
Object.assign(window, {
  play: async () => ({
    own: await measureMedianFrameTime(createEngineAnimation),
    konva: await measureMedianFrameTime(createKonvaAnimation),
    pixi: await measureMedianFrameTime(createPixiAnimation),
  }),
})
