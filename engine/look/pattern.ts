import type { Canvas, Shader, SkPicture } from 'canvaskit-wasm'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { sourceOf } from '../doc/sources.ts'
import type { Look } from '../hooks.ts'
import type { Box, Layer } from '../layer.ts'
import { drawnBounds } from './bounds.ts'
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
  const drawn = drawnBounds(source)
  const ink = [drawn.x, drawn.y, drawn.x + drawn.width, drawn.y + drawn.height]
  const motif = recorded(scratch, ink, (canvas) => {
    const { m02, m12, m00, m01, m10, m11 } = source.laid.transform
    // The tile shows the source in its own box, whatever its place and turn.
    const det = m00 * m11 - m01 * m10 || 1
    const [a, b, c, d] = [m11 / det, -m01 / det, -m10 / det, m00 / det]
    canvas.concat([a, b, -(a * m02 + b * m12), c, d, -(c * m02 + d * m12), 0, 0, 1])
    open.push(source)
    try {
      wholeLook(look).child(canvas, source)
    } finally {
      open.pop()
    }
  })
  const columns = tiling === 'VERTICAL_HEXAGONAL' ? 2 : 1
  const rows = tiling === 'HORIZONTAL_HEXAGONAL' ? 2 : 1
  const tile = [0, 0, cw * columns, ch * rows]
  const picture = recorded(scratch, tile, (canvas) => {
    for (const [x, y] of placesIn(tile, drawn, cw, ch, tiling)) {
      canvas.save()
      canvas.translate(x, y)
      canvas.drawPicture(motif)
      canvas.restore()
    }
  })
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

function recorded(scratch: Scratch, box: number[], draw: (canvas: Canvas) => void): SkPicture {
  const recorder = new (kit().PictureRecorder)()
  try {
    draw(recorder.beginRecording(box))
    return scratch.keep(recorder.finishRecordingAsPicture())
  } finally {
    recorder.delete()
  }
}

/** Neighbours on each side that are looked at: where more of them overlap, the nearest hide the others. */
const MOST_NEIGHBOURS = 8
/** What reaches less far into a tile can't be seen. */
const HAIR = 1e-3

/**
 * Where the source stands so that the tile shows all that reaches into it: lines, shadows and whatever else sticks out
 * of its neighbours' boxes. Always in the same order, or overlaps would change at the tile's edges.
 */
function* placesIn(
  [, , width, height]: number[],
  { x: left, y: top, width: w, height: h }: Box,
  cw: number,
  ch: number,
  tiling: string,
): Iterable<[number, number]> {
  const count = (reach: number, step: number) =>
    Math.max(0, Math.min(MOST_NEIGHBOURS, Math.ceil(reach / step)))
  for (let row = -count(top + h, ch); row <= 1 + count(-top, ch); row++) {
    for (let column = -count(left + w, cw); column <= 1 + count(-left, cw); column++) {
      // Every second row or column lies half a cell further.
      const x = column * cw + (tiling === 'HORIZONTAL_HEXAGONAL' && row & 1 ? cw / 2 : 0)
      const y = row * ch + (tiling === 'VERTICAL_HEXAGONAL' && column & 1 ? ch / 2 : 0)
      const isIn =
        x + left < width - HAIR && x + left + w > HAIR && y + top < height - HAIR && y + top + h > HAIR
      if (isIn) yield [x, y]
    }
  }
}
