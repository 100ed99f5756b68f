import type { Canvas, Paint as NativePaint, Shader, SkPicture } from 'canvaskit-wasm'
import { contains, grown, placedBox } from '../../src/shared/geometry/matrix.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { paintsChildren, paintsItself, placeWithin } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { sourceOf } from '../doc/sources.ts'
import type { Look } from '../hooks.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { nativeBlend } from './blend.ts'
import { drawnBounds } from './bounds.ts'
import { kit, type Scratch } from './kit.ts'
import { outline } from './outline.ts'
import { isShown, nativeMatrix } from './paints.ts'
import { wholeLook } from './whole.ts'

/** Layers whose pattern is being recorded: a pattern inside a pattern may go this deep. */
const DEPTH = 4
const open: DocNode[] = []

/** How a layer is repeated, in the space of the layer that is painted with it. */
export interface Repeat {
  source: DocNode
  /** All that it shows, beyond its box, too */
  drawn: Box
  /** From one to the next */
  step: Vector
  tiling: string
  /** The first one's place and size */
  corner: Vector
  scale: number
}

export function repeatOf(paint: Paint, layer: Layer): Repeat | null {
  const source = sourceOf(layer, paint.sourceNodeId)
  // parents that a colleague's change closed to a circle lie on no page, and have no end
  if (!source?.page || open.length >= DEPTH || open.includes(source)) return null
  const { x: tw, y: th } = source.laid.size
  const scale = paint.scale ?? 1
  if (!(tw > 0 && th > 0 && scale > 0)) return null
  const gap = paint.patternSpacing ?? { x: paint.spacing ?? 0, y: paint.spacing ?? 0 }
  const { x: w, y: h } = layer.laid.size
  const start = (align: string | undefined, room: number, side: number) =>
    align === 'CENTER' ? (room - side) / 2 : align === 'END' ? room - side : 0
  return {
    source,
    drawn: drawnBounds(source),
    step: { x: Math.max(tw * (1 + gap.x), 0.01), y: Math.max(th * (1 + gap.y), 0.01) },
    tiling: paint.patternTileType ?? 'RECTANGULAR',
    corner: {
      x: start(paint.horizontalAlignment, w, tw * scale),
      y: start(paint.verticalAlignment, h, th * scale),
    },
    scale,
  }
}

/** What is repeated, in its own box, whatever its place and turn. */
function motifOf({ source, drawn }: Repeat, look: Look, scratch: Scratch): SkPicture {
  // once that is laid out this is painted again, if the source looks different
  if (source.page) look.instance.open(source.page)
  const ink = [drawn.x, drawn.y, drawn.x + drawn.width, drawn.y + drawn.height]
  return recorded(scratch, ink, (canvas) => {
    const { m02, m12, m00, m01, m10, m11 } = source.laid.transform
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
}

/** The part that repeats seamlessly, from the first one's corner. */
const tileOf = ({ step, tiling }: Repeat): Box => ({
  x: 0,
  y: 0,
  width: step.x * (tiling === 'VERTICAL_HEXAGONAL' ? 2 : 1),
  height: step.y * (tiling === 'HORIZONTAL_HEXAGONAL' ? 2 : 1),
})

/**
 * Another layer's picture, repeated; null when that layer is gone, or while it is being recorded itself. So whatever
 * shows itself does so once, whichever of several equal instances is painted for all.
 */
export function patternShader(paint: Paint, layer: Layer, look: Look, scratch: Scratch): Shader | null {
  const repeat = repeatOf(paint, layer)
  if (!repeat) return null
  const { scale, corner } = repeat
  const motif = motifOf(repeat, look, scratch)
  const tile = tileOf(repeat)
  const bounds = [0, 0, tile.width, tile.height]
  const picture = recorded(scratch, bounds, (canvas) => drawMotifs(canvas, motif, repeat, tile, look))
  const module = kit()
  return scratch.keep(
    picture.makeShader(
      module.TileMode.Repeat,
      module.TileMode.Repeat,
      module.FilterMode.Linear,
      nativeMatrix({ m00: scale, m01: 0, m02: corner.x, m10: 0, m11: scale, m12: corner.y }),
      bounds,
    ),
  )
}

/** Pixels of a tile that the drawing module keeps sharp in a shader; it blurs larger ones. */
const MOST_TILE = 2048 * 2048
/** A recording is shown up to this much nearer before it is made anew. */
const NEARER = 1.5
const MOST_MOTIFS = 2000

let joined = 0
/** Rises when motifs are joined for a scale: seen from further away than `NEARER`, the ground shows between them. */
export const motifsJoined = (): number => joined

/**
 * Paints with a pattern whose tiles are too large for a shader: `draw` says where, and its motifs are laid there one by
 * one. False when a shader does.
 */
export function paintMotifs(
  canvas: Canvas,
  paint: Paint,
  alpha: number,
  layer: Layer,
  look: Look,
  scratch: Scratch,
  draw: (pen: NativePaint) => void,
): boolean {
  // letters on their way take their part of the pattern with them
  if (paint.type !== 'PATTERN' || !isShown(paint) || layer.posed?.elements) return false
  const repeat = repeatOf(paint, layer)
  if (!repeat) return false
  const { scale, corner } = repeat
  const tile = tileOf(repeat)
  const near = look.scale * scale * (look.leaves ? 1 : NEARER)
  if (tile.width * tile.height * near * near <= MOST_TILE) return false
  const { x, y, width, height } = drawnBounds(layer)
  const room = {
    x: (x - corner.x) / scale,
    y: (y - corner.y) / scale,
    width: width / scale,
    height: height / scale,
  }
  if ((room.width / repeat.step.x + 2) * (room.height / repeat.step.y + 2) > MOST_MOTIFS) return false
  const module = kit()
  const pen = scratch.keep(new module.Paint())
  pen.setAntiAlias(true)
  const whole = scratch.keep(new module.Paint())
  whole.setAlphaf((paint.opacity ?? 1) * alpha)
  whole.setBlendMode(nativeBlend(paint.blendMode))
  const inside = scratch.keep(new module.Paint())
  inside.setBlendMode(module.BlendMode.SrcIn)
  const motif = motifOf(repeat, look, scratch)
  canvas.saveLayer(whole)
  draw(pen)
  canvas.saveLayer(inside)
  canvas.translate(corner.x, corner.y)
  canvas.scale(scale, scale)
  drawMotifs(canvas, motif, repeat, room, look)
  canvas.restore()
  canvas.restore()
  return true
}

/** Whether something fills a layer to all of its edges. */
export function fillsBox(layer: Layer): boolean {
  const { box, round } = outline(layer)
  if (box && !round && paintsItself(layer) && layer.get('fillPaints').some(isShown)) return true
  const own = { x: 0, y: 0, width: layer.laid.size.x, height: layer.laid.size.y }
  return (
    paintsChildren(layer) &&
    layer.children.some((child) => {
      const place = placeWithin(child)
      const isAround = place.m01 === 0 && contains(grown(placedBox(place, child.laid.size), HAIR), own)
      return isAround && child.get('visible') && fillsBox(child)
    })
  )
}

/**
 * Motifs that lie edge to edge would let the ground through where each covers a part of the same pixels. So each keeps to
 * its own pixels there, and its rim is filled with what lies just inside of it. Dots that only touch would grow together.
 */
function drawMotifs(canvas: Canvas, motif: SkPicture, repeat: Repeat, room: Box, look: Look): void {
  const { source, drawn, step, scale } = repeat
  // half a pixel is enough; a recording is also shown smaller
  const rim = (look.leaves ? 0.5 : 0.75) / (look.scale * scale)
  const places = [...placesIn(room, repeat)]
  /** Parts of a side: from, to, and how far its content is moved */
  const parts = (side: number, by: number, from: number, ink: number): [number, number, number][] => {
    const joins =
      places.length > 1 &&
      Math.abs(by - side) < HAIR &&
      Math.abs(from) < HAIR &&
      Math.abs(ink - side) < HAIR &&
      side > 2 * rim &&
      fillsBox(source)
    if (!joins) return [[from - rim, from + ink + rim, 0]]
    joined++
    return [
      [0, rim, -rim],
      [rim, by - rim, 0],
      [by - rim, by, rim],
    ]
  }
  const { x: width, y: height } = source.laid.size
  const columns = parts(width, step.x, drawn.x, drawn.width)
  const rows = parts(height, step.y, drawn.y, drawn.height)
  const [reachX, reachY] = [drawn.x - rim, drawn.y - rim]
  for (const [x, y] of places) {
    // of a large repeat seen from near, most lie elsewhere
    const [left, top] = [x + reachX, y + reachY]
    if (canvas.quickReject([left, top, left + drawn.width + 2 * rim, top + drawn.height + 2 * rim])) continue
    for (const [top, bottom, down] of rows) {
      for (const [left, right, across] of columns) {
        canvas.save()
        // where one ends the next begins, to the last digit: no pixel belongs to both
        canvas.clipRect([x + left, y + top, x + right, y + bottom], kit().ClipOp.Intersect, false)
        canvas.translate(x + across, y + down)
        canvas.drawPicture(motif)
        canvas.restore()
      }
    }
  }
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

/** So many that overlap in a place are looked at on each side: further ones are hidden. */
const MOST_NEIGHBOURS = 8
/** What reaches less far into a box can't be seen. */
export const HAIR = 1e-3

/**
 * Where motifs stand that reach into a box with all that sticks out of them: lines, shadows and more. Always in the same
 * order, or overlaps would change at a tile's edges.
 */
export function* placesIn(box: Box, { drawn, step, tiling }: Repeat): Iterable<[number, number]> {
  const span = (from: number, side: number, ink: number, inkSide: number, by: number) => {
    const reach = (beyond: number) => Math.max(0, Math.min(MOST_NEIGHBOURS, Math.ceil(beyond / by)))
    return [Math.floor(from / by) - reach(ink + inkSide), Math.ceil((from + side) / by) + reach(-ink)]
  }
  const [top, bottom] = span(box.y, box.height, drawn.y, drawn.height, step.y)
  const [left, right] = span(box.x, box.width, drawn.x, drawn.width, step.x)
  for (let row = top; row <= bottom; row++) {
    for (let column = left; column <= right; column++) {
      // Every second row or column lies half a step further.
      const x = column * step.x + (tiling === 'HORIZONTAL_HEXAGONAL' && row & 1 ? step.x / 2 : 0)
      const y = row * step.y + (tiling === 'VERTICAL_HEXAGONAL' && column & 1 ? step.y / 2 : 0)
      const [fromX, fromY] = [x + drawn.x - box.x, y + drawn.y - box.y]
      const isIn =
        fromX < box.width - HAIR &&
        fromX + drawn.width > HAIR &&
        fromY < box.height - HAIR &&
        fromY + drawn.height > HAIR
      if (isIn) yield [x, y]
    }
  }
}
