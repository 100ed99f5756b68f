import type { Canvas } from 'canvaskit-wasm'
import { boundsOf, moved, multiply, overlaps } from '../../src/shared/geometry/matrix.ts'
import type { Look } from '../hooks.ts'
import { DEFAULT_VIEW } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { followDemand } from '../look/demand.ts'
import type { Staged, StageFrame } from '../paint/canvas.ts'
import { Descent } from '../paint/descent.ts'
import { native } from '../paint/page.ts'
import type { Picture } from './moves.ts'
import { groundOf } from './report.ts'
import type { Run } from './run.ts'
import type { Shown } from './shown.ts'

/** Pictures are asked for by what was painted: where that lies on the page doesn't matter here. */
const EVERYWHERE: Box = { x: -1e9, y: -1e9, width: 2e9, height: 2e9 }

/** Draws a running prototype on the canvas of its engine. */
export class Stage implements Staged {
  constructor(readonly run: Run) {}

  end() {}

  /** What shows now, to stay while something else comes. */
  picture(): Picture | null {
    return null
  }

  draw(frame: StageFrame) {
    const { run } = this
    const { it, area } = run
    const { canvas } = frame
    const { ratio } = it.viewport
    const { r, g, b, a } = groundOf(run)
    canvas.clear(Float32Array.of(r * a, g * a, b * a, 1))
    canvas.save()
    const room = pixelBox(area.box, ratio)
    canvas.clipRect(ltrb(room), it.kit.ClipOp.Intersect, false)
    for (const shown of run.shown) this.#drawDesign(frame, canvas, shown, room)
    canvas.restore()
    followDemand(it, area.scale * ratio, EVERYWHERE)
  }

  #drawDesign(frame: StageFrame, canvas: Canvas, shown: Shown, room: Box) {
    const { it } = this.run
    const { ratio } = it.viewport
    const { node, outer, view, most } = shown
    const scale = shown.scale * ratio
    const [x, y] = [Math.round(shown.x * ratio), Math.round(shown.y * ratio)]
    const matrix: Matrix = {
      m00: scale,
      m01: 0,
      m02: x - Math.round(outer.x * scale),
      m10: 0,
      m11: scale,
      m12: y - Math.round(outer.y * scale),
    }
    canvas.save()
    // what scrolls ends at its edge; everything else may have a shadow
    if (most.x > 0 || most.y > 0) {
      const part = { x, y, width: Math.ceil(view.x * scale), height: Math.ceil(view.y * scale) }
      canvas.clipRect(ltrb(part), it.kit.ClipOp.Intersect, false)
    }
    canvas.concat(native(matrix))
    const look = this.#look(frame, shown, matrix, room)
    const shifts = this.run.shiftsOf(shown)
    frame.painter.play(canvas, node, look, shifts.isEmpty)
    canvas.restore()
  }

  /** Paints what lies in the room alone, and each layer where it is now. */
  #look({ painter }: StageFrame, shown: Shown, matrix: Matrix, room: Box): Look {
    const { run } = this
    const shifts = run.shiftsOf(shown)
    const around = new Set<Layer>()
    for (const layer of shifts.moving())
      for (let up: Layer | null = layer; up && !around.has(up); up = up.parent) around.add(up)
    const descent = new Descent()
    /** From the space in which a painter works to the canvas. */
    let space = matrix
    const place = (layer: Layer): Matrix => {
      const by = shifts.of(layer)
      return by ? moved(layer.laid.transform, by.x, by.y) : layer.laid.transform
    }
    const look: Look = {
      kit: run.it.kit,
      instance: run.it,
      scale: Math.abs(matrix.m00),
      raster: painter.raster,
      view: DEFAULT_VIEW,
      mediaFrame: (layer) => painter.media.imageOf(layer),
      place,
      child(into, layer) {
        const own = place(layer)
        const inside = multiply(space, own)
        const ink = drawnBounds(layer)
        if (!overlaps(room, boundsOf(inside, ink.x, ink.y, ink.width, ink.height))) return
        if (!descent.enter(layer)) return
        const outside = space
        space = inside
        into.save()
        into.concat(native(own))
        painter.play(into, layer, look, !around.has(layer))
        into.restore()
        space = outside
        for (const late of descent.leave()) {
          into.save()
          into.concat(native(late.matrix))
          look.child(into, late.layer)
          into.restore()
        }
      },
    }
    return look
  }
}

/** In whole device pixels. */
export function pixelBox({ x, y, width, height }: Box, ratio: number): Box {
  const [left, top] = [Math.round(x * ratio), Math.round(y * ratio)]
  return {
    x: left,
    y: top,
    width: Math.round((x + width) * ratio) - left,
    height: Math.round((y + height) * ratio) - top,
  }
}

export const ltrb = ({ x, y, width, height }: Box): number[] => [x, y, x + width, y + height]
