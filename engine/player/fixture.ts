import type { CanvasKit, Surface } from 'canvaskit-wasm'
import type { PrototypeAction, PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { type EngineCalls, PointerType } from '../engine.ts'
import { EngineInstance } from '../instance.ts'
import { createTestEngine, type Drawn } from '../look/fixture.ts'
import { PagePainter } from '../paint/page-painter.ts'
import { MemorySurfaces } from '../paint/surfaces.ts'
import { hooks } from '../parts.ts'
import { playerOf } from './player.ts'
import { PrototypeStage } from './stage.ts'

export const guid = (localID: number) => ({ sessionID: 1, localID })

/** Creates an interaction from a trigger and its actions, as it is stored in documents. */
export const createInteraction = (
  event: PrototypeInteraction['event'] | NonNullable<PrototypeInteraction['event']>['interactionType'],
  ...actions: PrototypeAction[]
): PrototypeInteraction => ({
  id: guid(900_000 + ++interactions),
  event: typeof event === 'string' ? { interactionType: event } : event,
  actions,
})
let interactions = 0

export const createNavigationAction = (
  targetId: number,
  navigationType: PrototypeAction['navigationType'] = 'NAVIGATE',
  overrides: PrototypeAction = {},
): PrototypeAction => ({
  connectionType: 'INTERNAL_NODE',
  navigationType,
  transitionNodeID: guid(targetId),
  ...overrides,
})

/** Returns the engine's calls in the form in which web pages use them. */
export const bindEngineCalls = (engine: EngineInstance) =>
  Object.fromEntries(
    Object.entries(hooks.calls).map(([name, call]) => [
      name,
      (...args: never[]) => (call as (...args: unknown[]) => unknown)(engine, ...args),
    ]),
  ) as unknown as EngineCalls

/** Creates a player with a simulated clock that draws into memory, at one device pixel per CSS pixel. */
export function startTestPlayer(
  kit: CanvasKit,
  layersOrEngine: readonly Drawn[] | EngineInstance,
  width = 200,
  height = 200,
) {
  const it = layersOrEngine instanceof EngineInstance ? layersOrEngine : createTestEngine(kit, layersOrEngine)
  it.viewport = { width, height, ratio: 1, pixelWidth: width, pixelHeight: height }
  const player = playerOf(it)
  let time = 1000
  player.now = () => time
  const painter = new PagePainter(it)
  painter.raster = true
  // draw into memory, as on computers without a graphics card, where frames repaint only changed areas
  const surfaces = new MemorySurfaces(kit, { getContext: () => null } as never, false)
  const surface = surfaces.createScreenSurface(width, height)!
  let stage: PrototypeStage | null = null
  const point = (type: number, x: number, y: number) => hooks.calls.presentPointer!(it, type as 0, x, y, 1, 0)
  const draw = () => {
    it.updateDerivedState()
    player.tick()
    if (!player.run) return
    if (stage?.run !== player.run) {
      stage?.end()
      const own = new PrototypeStage(player.run)
      player.run.sceneTransition.createSceneImage = (of) => own.captureScene(of)
      stage = own
    }
    stage.draw({ canvas: surface.getCanvas(), surface, surfaces, painter })
  }
  const read = (from: Surface): Uint8Array => {
    const info = {
      width,
      height,
      alphaType: kit.AlphaType.Unpremul,
      colorType: kit.ColorType.RGBA_8888,
      colorSpace: kit.ColorSpace.SRGB,
    }
    return from.getCanvas().readPixels(0, 0, info) as Uint8Array
  }
  const pixels = () => {
    draw()
    return read(surface)
  }
  return {
    it,
    player,
    get run() {
      return player.run!
    },
    get state() {
      return hooks.calls.presentState!(it, { peek: true })!
    },
    move: (x: number, y: number) => point(PointerType.MOVE, x, y),
    down: (x: number, y: number) => point(PointerType.DOWN, x, y),
    up: (x: number, y: number) => point(PointerType.UP, x, y),
    click(x: number, y: number) {
      point(PointerType.MOVE, x, y)
      point(PointerType.DOWN, x, y)
      point(PointerType.UP, x, y)
    },
    key(code: number, modifiers = 0) {
      const used = hooks.calls.presentKey!(it, 'down', code, modifiers)
      hooks.calls.presentKey!(it, 'up', code, modifiers)
      return used
    },
    wheel: (x: number, y: number, dy: number, dx = 0) => hooks.calls.presentWheel!(it, x, y, dx, dy, 0, 0),
    /** Draws frames for `ms` milliseconds, one every `frame` milliseconds. */
    wait(ms: number, frame = 16) {
      for (const end = time + ms; time < end; ) {
        time = Math.min(end, time + frame)
        draw()
      }
    },
    /** Draws a frame and returns the colours at some points, as "#rrggbb". */
    frame(...places: [x: number, y: number][]): string[] {
      const shown = pixels()
      return places.map(([x, y]) => {
        const at = (y * width + x) * 4
        return `#${[...shown.slice(at, at + 3)].map((c) => c.toString(16).padStart(2, '0')).join('')}`
      })
    },
    pixels,
    /** Releases the memory of the drawing library. */
    end() {
      player.stop()
      stage?.end()
      painter.destroy()
      surfaces.release(surface)
    },
    /**
     * Returns the canvas's pixels after a full repaint. Tests compare them with the result of repainting only the
     * changed areas.
     */
    painted() {
      const whole = kit.MakeSurface(width, height)!
      new PrototypeStage(player.run!).draw({
        canvas: whole.getCanvas(),
        surface: whole,
        surfaces: null,
        painter,
      })
      const seen = read(whole)
      whole.dispose()
      return seen
    },
  }
}
