import type { Shader } from 'canvaskit-wasm'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { sourceOf } from '../doc/sources.ts'
import type { Look } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { kit, type Scratch } from './kit.ts'
import { nativeMatrix } from './paints.ts'
import { wholeLook } from './whole.ts'

/** Layers whose pattern is being recorded: a pattern inside a pattern may go this deep. */
const DEPTH = 4
const open: DocNode[] = []

/**
 * Another layer's picture, repeated; null when that layer is gone, or while it is being recorded itself. So whatever
 * shows itself does so once, whichever of several equal instances is painted for all.
 */
export function patternShader(paint: Paint, layer: Layer, look: Look, scratch: Scratch): Shader | null {
  const source = sourceOf(layer, paint.sourceNodeId)
  // parents that a colleague's change closed to a circle lie on no page, and have no end
  if (!source?.page || open.length >= DEPTH || open.includes(source)) return null
  // once that is laid out this is painted again, if the source looks different
  look.instance.open(source.page)
  const { x: tw, y: th } = source.laid.size
  const scale = paint.scale ?? 1
  if (!(tw > 0 && th > 0 && scale > 0)) return null
  const gap = paint.patternSpacing ?? { x: paint.spacing ?? 0, y: paint.spacing ?? 0 }
  const cw = Math.max(tw * (1 + gap.x), 0.01)
  const ch = Math.max(th * (1 + gap.y), 0.01)
  const tiling = paint.patternTileType ?? 'RECTANGULAR'
  const module = kit()
  const recorder = new module.PictureRecorder()
  const rows = tiling === 'HORIZONTAL_HEXAGONAL' ? 2 : 1
  const columns = tiling === 'VERTICAL_HEXAGONAL' ? 2 : 1
  const tile = [0, 0, cw * columns, ch * rows]
  const canvas = recorder.beginRecording(tile)
  const whole = wholeLook(look)
  open.push(source)
  try {
    const places: [number, number][] = [[0, 0]]
    // The second row lies half a cell further; what leaves the tile on one side comes in on the other.
    if (rows === 2) places.push([cw / 2, ch], [-cw / 2, ch])
    if (columns === 2) places.push([cw, ch / 2], [cw, -ch / 2])
    const { m02, m12, m00, m01, m10, m11 } = source.laid.transform
    for (const [x, y] of places) {
      canvas.save()
      canvas.translate(x, y)
      // The tile shows the source in its own box, whatever its place and turn.
      const det = m00 * m11 - m01 * m10 || 1
      const [a, b, c, d] = [m11 / det, -m01 / det, -m10 / det, m00 / det]
      canvas.concat([a, b, -(a * m02 + b * m12), c, d, -(c * m02 + d * m12), 0, 0, 1])
      whole.child(canvas, source)
      canvas.restore()
    }
  } finally {
    open.pop()
  }
  const picture = scratch.keep(recorder.finishRecordingAsPicture())
  recorder.delete()
  const { x: w, y: h } = layer.laid.size
  const start = (align: string | undefined, room: number, side: number) =>
    align === 'CENTER' ? (room - side) / 2 : align === 'END' ? room - side : 0
  const x = start(paint.horizontalAlignment, w, tw * scale)
  const y = start(paint.verticalAlignment, h, th * scale)
  return scratch.keep(
    picture.makeShader(
      module.TileMode.Repeat,
      module.TileMode.Repeat,
      module.FilterMode.Linear,
      nativeMatrix({ m00: scale, m01: 0, m02: x, m10: 0, m11: scale, m12: y }),
      tile,
    ),
  )
}
