import type { CanvasKit, Surface } from 'canvaskit-wasm'
import { type Drawn, engineOf } from '../look/fixture.ts'
import { PagePainter } from '../paint/page.ts'
import { hooks } from '../parts.ts'
import { playerOf } from './player.ts'
import { Stage } from './stage.ts'

/** A player without a canvas: it draws when it is asked, at one device pixel per CSS pixel. */
export function playing(kit: CanvasKit, layers: readonly Drawn[], width = 200, height = 200) {
  const it = engineOf(kit, layers)
  it.viewport = { width, height, ratio: 1, pixelWidth: width, pixelHeight: height }
  const player = playerOf(it)
  const painter = new PagePainter(it)
  painter.raster = true
  const surface = kit.MakeSurface(width, height) as Surface
  let stage: Stage | null = null
  return {
    it,
    player,
    calls: hooks.calls,
    /** The colours at some places, as "#rrggbb". */
    frame(...places: [x: number, y: number][]): string[] {
      it.settle()
      player.tick()
      if (player.run && stage?.run !== player.run) stage = new Stage(player.run)
      const canvas = surface.getCanvas()
      stage!.draw({ canvas, surface, surfaces: null as never, painter })
      const info = {
        width,
        height,
        alphaType: kit.AlphaType.Unpremul,
        colorType: kit.ColorType.RGBA_8888,
        colorSpace: kit.ColorSpace.SRGB,
      }
      const pixels = canvas.readPixels(0, 0, info) as Uint8Array
      return places.map(([x, y]) => {
        const at = (y * width + x) * 4
        return `#${[...pixels.slice(at, at + 3)].map((c) => c.toString(16).padStart(2, '0')).join('')}`
      })
    },
  }
}
