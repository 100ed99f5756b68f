import type { Canvas, SkPicture } from 'canvaskit-wasm'
import { grown, multiply } from '../../src/shared/geometry/matrix.ts'
import { chain } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks, type Look } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { colorSpaceOf } from '../look/blend.ts'
import { copyShortages } from '../look/copies.ts'
import { setKit } from '../look/kit.ts'
import { drawBounds } from '../look/outlines.ts'
import { motifsJoined } from '../look/pattern.ts'
import type { PageScene } from '../scene/scene.ts'
import { sceneOf } from '../scene/scenes.ts'
import { Descent } from './descent.ts'
import { MediaFrames } from './media.ts'
import { MINIATURE_SCALE, Miniature, shownAs } from './miniature.ts'
import { fillingMemory, type PixelRoom } from './pixels.ts'
import { PlainBoxes } from './plain.ts'
import { barsUpTo, drawSpeck, type FillBox } from './specks.ts'

/** Containers with at most so many layers below them are recorded whole. */
const MOST_RECORDED = 256
/** Fewer layers than this are painted as quickly as they are replayed. */
const LEAST_RECORDED = 4
/** Containers with more layers are not looked through for something that isn't a plain box. */
const MOST_FILLED = 64
/** A recorded layer that changed is painted call by call until it rests. */
const REST_MS = 500
/** From this scale on positions need more digits than the drawing library keeps. */
const NEAR = 4

interface Chunk {
  picture: SkPicture | null
  rev: number
  changed: number
  /** The scale it was recorded at, when something in it depends on that. */
  scale: number
  /** Above the one scale and up to the other its texts are letters or mere bars, as they were recorded. */
  least: number
  most: number
  used: number
  /** It holds copies of pictures. */
  copies?: boolean
  /** It holds motifs that are joined for its scale. */
  joins?: boolean
  /** Something in it is filtered once painted: a shadow, a blur. */
  filters?: boolean
}

const unrecorded = (rev: number, changed: number, used: number): Chunk => ({
  picture: null,
  rev,
  changed,
  scale: 0,
  least: 0,
  most: Number.POSITIVE_INFINITY,
  used,
})

/**
 * Paints a page into any canvas: the visible canvas, its tiles, pictures. What rests is replayed from
 * recordings, what moves or is larger is painted call by call, and only where it meets the region.
 */
export class PagePainter {
  #chunks = new Map<Layer, Chunk>()
  /** How many chunks that changed a moment ago lie around what is being painted. */
  #changing = 0
  #left: { out: ReadonlySet<Layer>; around: ReadonlySet<Layer> } | null = null
  #shortages = 0
  /** Layers and pictures drawn since somebody last reset it. */
  drawn = 0
  /** Chunks recorded in its life. */
  recorded = 0
  /** Pictures in memory instead of textures. */
  raster = false

  readonly media = new MediaFrames()
  readonly #plain: PlainBoxes

  constructor(readonly it: EngineInstance) {
    setKit(it.kit)
    this.#plain = new PlainBoxes(it.kit)
  }

  get pictures(): number {
    return this.#chunks.size
  }

  /**
   * `region` is what of the page is needed; `matrix` leads from the page to the canvas. It begins at a place of the
   * paint order, stops between layers when the time is up, and answers where; −1 when all is painted. `room` is the
   * canvas's own memory, if it can be written.
   */
  paint(
    canvas: Canvas,
    page: DocNode,
    region: Box,
    matrix: Matrix,
    from = 0,
    until = Number.POSITIVE_INFINITY,
    room: PixelRoom | null = null,
  ): number {
    const { it } = this
    const scene = sceneOf(it, page)
    const look = this.#look(scene, region, matrix)
    const { scale } = look
    const focus = it.focused
    const plain = this.#plain
    if (focus) {
      canvas.save()
      canvas.concat(native(multiply(matrix, it.doc.pageMatrix(focus))))
      this.#layer(canvas, focus, focus.at, scene, look)
      canvas.restore()
      return -1
    }
    const { layers, end } = scene
    // whole matrices in doubles: chained ones shake far from the page's middle
    const near = scale > NEAR
    canvas.save()
    try {
      const masked = page.nodes.some((layer) => layer.rec.mask)
      if (!near || masked) canvas.concat(native(matrix))
      if (masked) {
        hooks.paintSiblings(canvas, page.children, look)
        return -1
      }
      const miniature = this.#miniature(canvas, look, region, matrix, room)
      const lines = it.view.outlines || it.view.frameOutlines
      // the painters know what lies in front while it is dragged
      const inMemory = room && !near && !lines && !it.doc.held?.size
      let quick = 0
      for (let i = from; i < layers.length; i = end[i]!) {
        if (!meets(scene, i, region, scale)) continue
        const layer = layers[i]!
        if (this.#left?.out.has(layer)) continue
        const filled = inMemory && end[i]! - i <= MOST_FILLED ? plain.fill(room!, layer, matrix) : 0
        if (filled) {
          this.drawn += filled
          if (++quick % 1024 || performance.now() < until) continue
          return end[i]! < layers.length ? end[i]! : -1
        }
        if (i > from && performance.now() > until) return i
        if (miniature && !this.#left?.around.has(layer) && miniature.draw(layer)) {
          this.drawn++
          continue
        }
        if (!near) {
          look.child(canvas, layer)
          continue
        }
        canvas.save()
        canvas.concat(native(multiply(matrix, layer.transform)))
        this.#layer(canvas, layer, i, scene, look)
        canvas.restore()
      }
      return -1
    } finally {
      canvas.restore()
    }
  }

  /** Top layers from a place of the paint order on as mere boxes in their colours, until they are painted. */
  sketch(canvas: Canvas, page: DocNode, region: Box, matrix: Matrix, from: number, room: PixelRoom | null) {
    if (this.it.focused) return
    const scene = sceneOf(this.it, page)
    const lines = this.it.view.outlines
    canvas.save()
    canvas.concat(native(matrix))
    const fill = this.#filling(canvas, matrix, room)
    // what lies in a frame greys it; a white one would hardly show on its page otherwise
    const fillHolding: FillBox = (box, { r, g, b, a }, opacity) =>
      fill(box, { r: greyed(r), g: greyed(g), b: greyed(b), a }, opacity)
    let count = 0
    for (let i = from; i < scene.layers.length && count < MOST_SKETCHED; i = scene.end[i]!) {
      if (!meets(scene, i, region, matrix.m00)) continue
      const layer = scene.layers[i]!
      if (lines) drawBounds(canvas, layer)
      else if (scene.end[i]! === i + 1) drawSpeck(layer, fill)
      // its edge's colour would lie over all that a set of components holds
      else if (layer.get('fillPaints').length > 0) drawSpeck(layer, fillHolding, 1)
      count++
    }
    canvas.restore()
  }

  /** Null when the page isn't seen from far. */
  #miniature(canvas: Canvas, look: Look, region: Box, matrix: Matrix, room: PixelRoom | null) {
    const { scale, view } = look
    if (scale > MINIATURE_SCALE || view.outlines || view.frameOutlines) return null
    // a pixel wider: a box that is cut at the region's edge would cover less of the pixel there
    return new Miniature(canvas, look, this.#filling(canvas, matrix, room), grown(region, 1 / scale))
  }

  #filling(canvas: Canvas, matrix: Matrix, room: PixelRoom | null): FillBox {
    const draw = this.#plain.filling(canvas)
    if (!room) return draw
    const write = fillingMemory(room, matrix)
    return (box, color, opacity, mode) => (mode ? draw : write)(box, color, opacity, mode)
  }

  /** The same for some of the page's layers, without what lies around them; `from` counts in their list. */
  paintAlone(
    canvas: Canvas,
    page: DocNode,
    layers: readonly DocNode[],
    region: Box,
    matrix: Matrix,
    from: number,
    until: number,
  ): number {
    const look = this.#look(sceneOf(this.it, page), region, matrix)
    const miniature = this.#miniature(canvas, look, region, matrix, null)
    for (let i = from; i < layers.length; i++) {
      if (i > from && performance.now() > until) return i
      const layer = layers[i]!
      if (layer.page !== page || !layer.get('visible')) continue
      canvas.save()
      canvas.concat(
        native(layer.parent === page ? matrix : multiply(matrix, this.it.doc.pageMatrix(layer.parent!))),
      )
      if (layer.parent === page && miniature?.draw(layer)) this.drawn++
      else look.child(canvas, layer)
      canvas.restore()
    }
    return -1
  }

  /** Leaves layers out of what is painted meanwhile. */
  without<T>(layers: readonly DocNode[], paint: () => T): T {
    const around = new Set(layers.map((layer) => layer.parent))
    this.#left = { out: new Set(layers), around: new Set([...around].flatMap((layer) => chain(layer))) }
    try {
      return paint()
    } finally {
      this.#left = null
    }
  }

  /** Recordings that hold pictures go when memory for those ran short. */
  renewCopies() {
    if (this.#shortages === copyShortages()) return
    this.#shortages = copyShortages()
    this.dropWhere((layer) => !!this.#chunks.get(layer)?.copies)
  }

  #look(scene: PageScene, region: Box, matrix: Matrix): Look {
    const { it } = this
    this.renewCopies()
    const plain = this.#plain
    plain.space = colorSpaceOf(scene.page)
    const scale = Math.sqrt(Math.abs(matrix.m00 * matrix.m11 - matrix.m01 * matrix.m10))
    const lines = it.view.outlines || it.view.frameOutlines
    const descent = new Descent()
    const left = this.#left
    const look: Look = {
      kit: it.kit,
      instance: it,
      scale,
      isFar: scale < 1,
      raster: this.raster,
      view: it.view,
      mediaFrame: (layer) => this.media.imageOf(layer),
      ...(left && { isAway: (layer) => left.out.has(layer) }),
      child: (into, layer) => {
        if (this.#left?.out.has(layer)) return
        const at = scene.layers[(layer as DocNode).at] === layer ? (layer as DocNode).at : -1
        if (at >= 0) scene.reveal(at)
        if (at >= 0 && !meets(scene, at, region, scale)) return
        if (!lines && (plain.draw(into, layer) || plain.drawFar(into, layer, scale))) {
          this.drawn++
          return
        }
        if (it.view.outlines && plain.drawFarLines(into, layer, scale)) {
          this.drawn++
          return
        }
        if (!descent.enter(layer)) return
        into.save()
        into.concat(native(layer.laid.transform))
        this.#layer(into, layer, at, scene, look)
        into.restore()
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

  /** Paints one layer of a prototype, in its own space; `rests`: nothing in it lies or looks other than it was laid out. */
  play(canvas: Canvas, layer: Layer, look: Look, rests: boolean) {
    const shown = rests ? shownAs(layer) : layer
    const chunk = rests && (shown !== layer || isChunk(layer))
    if (chunk && !this.#changing) {
      const picture = this.#recorded(shown, look)
      if (picture) {
        canvas.drawPicture(picture)
        this.drawn++
        return
      }
    }
    this.#paint(canvas, layer, shown, look, chunk)
  }

  #layer(canvas: Canvas, layer: Layer, at: number, scene: PageScene, look: Look) {
    const count = at >= 0 ? scene.end[at]! - at : 1
    const shown = shownAs(layer)
    const chunk = shown !== layer || (at >= 0 && count >= LEAST_RECORDED && count <= MOST_RECORDED)
    // what lies in a chunk is recorded with it, once that rests
    if (chunk && !this.#changing && !this.#left?.around.has(layer)) {
      const picture = this.#recorded(shown, look)
      if (picture) {
        canvas.drawPicture(picture)
        this.drawn++
        return
      }
    }
    this.#paint(canvas, layer, shown, look, chunk)
  }

  #paint(canvas: Canvas, layer: Layer, shown: Layer, look: Look, chunk: boolean) {
    if (chunk) this.#changing++
    this.drawn++
    try {
      hooks.paint(canvas, shown, look)
    } catch (error) {
      if (!failed.has(layer)) console.error(`[engine] ${layer.id} can't be drawn`, error)
      failed.add(layer)
    }
    if (chunk) this.#changing--
  }

  #recorded(layer: Layer, look: Look): SkPicture | null {
    const now = performance.now()
    const rev = (layer as Partial<DocNode>).look ?? layer.rev
    let chunk = this.#chunks.get(layer)
    if (!chunk) this.#chunks.set(layer, (chunk = unrecorded(rev, Number.NEGATIVE_INFINITY, now)))
    chunk.used = now
    if (chunk.rev !== rev) {
      chunk.picture?.delete()
      chunk.picture = null
      chunk.rev = rev
      chunk.changed = now
    }
    const smaller = chunk.joins ? 1.5 : 3
    // outlines are as wide at any scale
    const lines = look.view.outlines || look.view.frameOutlines
    const [least, most] = lines ? [1, 1] : [1 / smaller, 1.5]
    const old = chunk.scale && (look.scale > chunk.scale * most || look.scale < chunk.scale * least)
    const reads = look.scale > chunk.least && look.scale <= chunk.most
    if (chunk.picture && !old && reads) return chunk.picture
    if (now - chunk.changed < REST_MS) return null
    return this.#record(layer, look, chunk)
  }

  #record(layer: Layer, look: Look, chunk: Chunk): SkPicture | null {
    const { it } = this
    chunk.picture?.delete()
    chunk.picture = null
    chunk.least = 0
    chunk.most = Number.POSITIVE_INFINITY
    const isBounded = !chunk.filters
    let scaled = false
    const joined = motifsJoined()
    this.recorded++
    const recorder = new it.kit.PictureRecorder()
    // by its own bounds the library passes over what lies elsewhere, but loses shadows of turned layers
    const canvas = recorder.beginRecording(EVERYWHERE, isBounded)
    const recording: Look = {
      kit: it.kit,
      instance: it,
      view: look.view,
      isFar: look.isFar,
      mediaFrame: look.mediaFrame,
      get raster() {
        chunk.copies = true
        return look.raster
      },
      get scale() {
        scaled = true
        return look.scale
      },
      // whoever filters what it paints asks for it
      get whole() {
        chunk.filters = true
        return undefined
      },
      child: (into, child) => {
        if (child.get('type') === 'TEXT') {
          const bars = barsUpTo(child)
          if (look.scale > bars) chunk.least = Math.max(chunk.least, bars)
          else chunk.most = Math.min(chunk.most, bars)
        }
        if (look.view.outlines && look.scale < 1 && this.#plain.drawFarLines(into, child, recording.scale))
          return
        if (look.view.outlines || look.view.frameOutlines) return paintChild(into, child, recording)
        if (this.#plain.draw(into, child)) return
        // left out or not, details make it a recording for this scale only
        if (look.scale < 1 && this.#plain.drawFar(into, child, recording.scale)) return
        into.save()
        into.concat(native(child.laid.transform))
        hooks.paint(into, shownAs(child), recording)
        into.restore()
      },
    }
    try {
      hooks.paint(canvas, layer, recording)
      chunk.picture = recorder.finishRecordingAsPicture()
      chunk.scale = scaled ? look.scale : 0
      chunk.joins = motifsJoined() > joined
    } catch {
      recorder.finishRecordingAsPicture().delete()
      chunk.changed = Number.POSITIVE_INFINITY
    } finally {
      recorder.delete()
    }
    return isBounded && chunk.filters && chunk.picture ? this.#record(layer, look, chunk) : chunk.picture
  }

  /** New containers count as just changed: recording one would set all its texts, in view or not. */
  came(nodes: Iterable<DocNode>) {
    const now = performance.now()
    for (const node of nodes)
      if (node.page && !node.packed && node.nodes.length && !this.#chunks.has(node))
        this.#chunks.set(node, unrecorded(node.look, now, now))
  }

  /** Forgets some recordings; `used` is when one was last replayed. */
  dropWhere(goes: (layer: Layer, used: number) => boolean) {
    for (const [layer, { used }] of this.#chunks) if (goes(layer, used)) this.drop([layer])
  }

  /** Forgets layers that left. */
  drop(layers: Iterable<Layer>) {
    for (const layer of layers) {
      this.#chunks.get(layer)?.picture?.delete()
      this.#chunks.delete(layer)
    }
  }

  destroy() {
    this.clear()
    this.#plain.destroy()
  }

  clear() {
    for (const { picture } of this.#chunks.values()) picture?.delete()
    this.#chunks.clear()
  }
}

function paintChild(canvas: Canvas, layer: Layer, look: Look) {
  canvas.save()
  canvas.concat(native(layer.laid.transform))
  hooks.paint(canvas, layer, look)
  canvas.restore()
}

const failed = new WeakSet<Layer>()
const MOST_SKETCHED = 2000
const greyed = (channel: number) => channel * 0.8 + 0.1

const EVERYWHERE = [-1e7, -1e7, 1e7, 1e7]

/** Whether a layer is worth a recording: it holds a few others, and not too many. */
function isChunk(layer: Layer): boolean {
  const known = sizes.get(layer)
  if (known?.rev === layer.rev) return known.isChunk
  let count = 0
  const visit = ({ children }: Layer) => {
    count += children.length
    for (const child of children) if (count <= MOST_RECORDED) visit(child)
  }
  visit(layer)
  const isChunk = count >= LEAST_RECORDED && count <= MOST_RECORDED
  sizes.set(layer, { rev: layer.rev, isChunk })
  return isChunk
}
const sizes = new WeakMap<Layer, { rev: number; isChunk: boolean }>()

/** Whether a layer's ink meets the region and is large enough to leave a trace. */
function meets(scene: PageScene, i: number, region: Box, scale: number): boolean {
  const b = scene.boxes
  const at = i * 4
  const left = b[at]!
  const top = b[at + 1]!
  const right = b[at + 2]!
  const bottom = b[at + 3]!
  if (!(left <= region.x + region.width && right >= region.x)) return false
  if (!(top <= region.y + region.height && bottom >= region.y)) return false
  return (right - left) * scale >= 0.5 || (bottom - top) * scale >= 0.5
}

/** From the page to a canvas whose corner lies at a page point. */
export const placed = (scale: number, { x, y }: Box): Matrix => ({
  m00: scale,
  m01: 0,
  m02: -x * scale,
  m10: 0,
  m11: scale,
  m12: -y * scale,
})

const rows = new Float32Array(9)
rows[8] = 1

/** One array for all: the library copies it at once. */
export function native(m: Matrix): Float32Array {
  rows[0] = m.m00
  rows[1] = m.m01
  rows[2] = m.m02
  rows[3] = m.m10
  rows[4] = m.m11
  rows[5] = m.m12
  return rows
}
