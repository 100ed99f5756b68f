import type { Canvas, SkPicture } from 'canvaskit-wasm'
import { expandBox, multiply } from '../../src/shared/geometry/matrix.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks, type PaintSettings } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { colorSpaceOf } from '../look/blend.ts'
import { countMemoryShortages } from '../look/image-copies.ts'
import { setKit } from '../look/kit.ts'
import { drawLayerBox } from '../look/outline-mode.ts'
import { countSeamlessCopies } from '../look/pattern.ts'
import type { PageScene } from '../scene/page-scene.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { MediaFrames } from './media-frames.ts'
import { createMemoryBoxFiller, type WritablePixels } from './memory-drawing.ts'
import { NestingDepth } from './nesting-depth.ts'
import { PlainBoxes } from './plain-boxes.ts'
import { equalLayerOf, MAX_SIMPLIFIED_SCALE, SimplifiedPainter } from './simplified-painter.ts'
import { drawAsBox, type FillBox, maxScaleForTextBar } from './tiny-layers.ts'

/** Containers with up to this many layers are painted once into a recording, which is then replayed. */
const MOST_RECORDED = 256
/** Containers with fewer layers aren't recorded: painting them is as quick as replaying a recording. */
const LEAST_RECORDED = 4
/**
 * Containers with more layers aren't checked for whether they consist only of plain boxes, because the check would take
 * too long.
 */
const MOST_FILLED = 64
/** Milliseconds that a container must stay unchanged before it is recorded again. Until then it is painted directly. */
const REST_MS = 500
/** Above this scale, positions need more precision than the drawing library's 32-bit numbers have. */
const NEAR = 4

/** A container's recorded drawing commands, which can be replayed quickly. */
interface Recording {
  picture: SkPicture | null
  rev: number
  changed: number
  /** The scale that the container was recorded at, or 0 if the recording suits all scales. */
  scale: number
  /**
   * The recording is valid for scales above `least` and up to `most`. At other scales, some texts must be drawn as
   * plain bars instead of characters, or the other way round.
   */
  least: number
  most: number
  used: number
  /** Whether the recording contains copies of images. */
  copies?: boolean
  /**
   * Whether the recording contains patterns whose copies were joined without gaps. At a much smaller scale, the gaps
   * would become visible.
   */
  joins?: boolean
  /** Whether the recording contains effects that are applied to painted content, such as shadows or blurs. */
  filters?: boolean
}

const newRecording = (rev: number, changed: number, used: number): Recording => ({
  picture: null,
  rev,
  changed,
  scale: 0,
  least: 0,
  most: Number.POSITIVE_INFINITY,
  used,
})

/**
 * Paints a page into any canvas: the visible one, a tile or an exported image. Unchanged containers are replayed from
 * recordings; changing or very large ones are painted directly, and only within the region.
 */
export class PagePainter {
  #recordings = new Map<Layer, Recording>()
  /**
   * How many ancestors of the layer that is being painted are painted directly instead of from a recording, usually
   * because they have changed recently. If there are any, the layer isn't recorded separately.
   */
  #changingAncestors = 0
  /**
   * The layers that `paintWithout` is leaving out (`out`), and their ancestors (`around`). The recordings of these
   * ancestors can't be used during the call, because they contain the layers.
   */
  #left: { out: ReadonlySet<Layer>; around: ReadonlySet<Layer> } | null = null
  #shortages = 0
  /** Number of layers and recordings drawn since the counter was last reset by the caller. */
  drawnCount = 0
  /** Total number of recordings made. */
  totalRecorded = 0
  /** Whether images must be in memory instead of on the graphics card. */
  raster = false

  readonly media = new MediaFrames()
  readonly #plain: PlainBoxes

  constructor(readonly it: EngineInstance) {
    setKit(it.kit)
    this.#plain = new PlainBoxes(it.kit)
  }

  get pictures(): number {
    return this.#recordings.size
  }

  /**
   * Paints the part of a page inside `region`, which `matrix` maps to the canvas. Starts at the layer with index `from`
   * in paint order and stops between two layers when the time `until` is reached. Returns the index to continue with,
   * or −1 when everything is painted. `room` is the canvas's own memory, if it can be written directly.
   */
  paint(
    canvas: Canvas,
    page: DocNode,
    region: Box,
    matrix: Matrix,
    from = 0,
    until = Number.POSITIVE_INFINITY,
    room: WritablePixels | null = null,
  ): number {
    const { it } = this
    const scene = pageSceneOf(it, page)
    const look = this.#look(scene, region, matrix)
    const { scale } = look
    const focus = it.focused
    const plain = this.#plain
    if (focus) {
      canvas.save()
      canvas.concat(toNativeMatrix(multiply(matrix, it.doc.pageMatrix(focus))))
      this.#layer(canvas, focus, focus.paintIndex, scene, look)
      canvas.restore()
      return -1
    }
    const { layers, end } = scene
    // when zoomed in, compute each layer's whole matrix in 64 bits: with nested 32-bit matrices, layers far from the
    // page's origin would shake
    const near = scale > NEAR
    canvas.save()
    try {
      const masked = page.nodes.some((layer) => layer.rec.mask)
      if (!near || masked) canvas.concat(toNativeMatrix(matrix))
      if (masked) {
        hooks.paintSiblings(canvas, page.children, look)
        return -1
      }
      const miniature = this.#simplifiedPainterFor(canvas, look, region, matrix, room)
      const lines = it.view.outlines || it.view.frameOutlines
      // dragged layers must be painted in front of their siblings, which only the normal painters do
      const inMemory = room && !near && !lines && !it.doc.draggedLayoutPositions?.size
      let quick = 0
      for (let i = from; i < layers.length; i = end[i]!) {
        if (!isVisibleIn(scene, i, region, scale)) continue
        const layer = layers[i]!
        if (this.#left?.out.has(layer)) continue
        const filled = inMemory && end[i]! - i <= MOST_FILLED ? plain.fill(room!, layer, matrix) : 0
        if (filled) {
          this.drawnCount += filled
          if (++quick % 1024 || performance.now() < until) continue
          return end[i]! < layers.length ? end[i]! : -1
        }
        if (i > from && performance.now() > until) return i
        if (miniature && !this.#left?.around.has(layer) && miniature.tryDraw(layer)) {
          this.drawnCount++
          continue
        }
        if (!near) {
          look.child(canvas, layer)
          continue
        }
        canvas.save()
        canvas.concat(toNativeMatrix(multiply(matrix, layer.transform)))
        this.#layer(canvas, layer, i, scene, look)
        canvas.restore()
      }
      return -1
    } finally {
      canvas.restore()
    }
  }

  /**
   * Draws top-level layers as plain boxes in their main colour until they are painted properly. Starts at the layer
   * with index `from` in paint order.
   */
  drawRoughBoxes(
    canvas: Canvas,
    page: DocNode,
    region: Box,
    matrix: Matrix,
    from: number,
    room: WritablePixels | null,
  ) {
    if (this.it.focused) return
    const scene = pageSceneOf(this.it, page)
    const lines = this.it.view.outlines
    canvas.save()
    canvas.concat(toNativeMatrix(matrix))
    const fill = this.#boxFillerFor(canvas, matrix, room)
    // Containers are mixed with grey, to represent the contents that aren't drawn yet. A white frame would otherwise
    // hardly be visible on the page.
    const fillHolding: FillBox = (box, { r, g, b, a }, opacity) =>
      fill(box, { r: mixWithGrey(r), g: mixWithGrey(g), b: mixWithGrey(b), a }, opacity)
    let count = 0
    for (let i = from; i < scene.layers.length && count < MOST_SKETCHED; i = scene.end[i]!) {
      if (!isVisibleIn(scene, i, region, matrix.m00)) continue
      const layer = scene.layers[i]!
      if (lines) drawLayerBox(canvas, layer)
      else if (scene.end[i]! === i + 1) drawAsBox(layer, fill)
      // skip containers without a fill: their border colour would cover everything inside
      else if (layer.get('fillPaints').length > 0) drawAsBox(layer, fillHolding, 1)
      count++
    }
    canvas.restore()
  }

  /** Returns the painter for simplified layers, or null if the page isn't zoomed out far enough for it. */
  #simplifiedPainterFor(
    canvas: Canvas,
    look: PaintSettings,
    region: Box,
    matrix: Matrix,
    room: WritablePixels | null,
  ) {
    const { scale, view } = look
    if (scale > MAX_SIMPLIFIED_SCALE || view.outlines || view.frameOutlines) return null
    // one pixel wider, so that boxes cut at the region's edge fully cover the pixels there
    return new SimplifiedPainter(
      canvas,
      look,
      this.#boxFillerFor(canvas, matrix, room),
      expandBox(region, 1 / scale),
    )
  }

  #boxFillerFor(canvas: Canvas, matrix: Matrix, room: WritablePixels | null): FillBox {
    const draw = this.#plain.boxFillerFor(canvas)
    if (!room) return draw
    const write = createMemoryBoxFiller(room, matrix)
    return (box, color, opacity, mode) => (mode ? draw : write)(box, color, opacity, mode)
  }

  /** Like `paint`, but paints only the given layers, without their parents. `from` is an index in `layers`. */
  paintOnly(
    canvas: Canvas,
    page: DocNode,
    layers: readonly DocNode[],
    region: Box,
    matrix: Matrix,
    from: number,
    until: number,
  ): number {
    const look = this.#look(pageSceneOf(this.it, page), region, matrix)
    const miniature = this.#simplifiedPainterFor(canvas, look, region, matrix, null)
    for (let i = from; i < layers.length; i++) {
      if (i > from && performance.now() > until) return i
      const layer = layers[i]!
      if (layer.page !== page || !layer.get('visible')) continue
      canvas.save()
      canvas.concat(
        toNativeMatrix(
          layer.parent === page ? matrix : multiply(matrix, this.it.doc.pageMatrix(layer.parent!)),
        ),
      )
      if (layer.parent === page && miniature?.tryDraw(layer)) this.drawnCount++
      else look.child(canvas, layer)
      canvas.restore()
    }
    return -1
  }

  /** Calls `paint` while the given layers are left out of everything that is painted. */
  paintWithout<T>(layers: readonly DocNode[], paint: () => T): T {
    const around = new Set(layers.map((layer) => layer.parent))
    this.#left = {
      out: new Set(layers),
      around: new Set([...around].flatMap((layer) => withAncestors(layer))),
    }
    try {
      return paint()
    } finally {
      this.#left = null
    }
  }

  /** Drops recordings that contain images if image copies had to be released because memory ran short. */
  dropRecordingsOnMemoryShortage() {
    if (this.#shortages === countMemoryShortages()) return
    this.#shortages = countMemoryShortages()
    this.dropRecordingsWhere((layer) => !!this.#recordings.get(layer)?.copies)
  }

  #look(scene: PageScene, region: Box, matrix: Matrix): PaintSettings {
    const { it } = this
    this.dropRecordingsOnMemoryShortage()
    const plain = this.#plain
    plain.space = colorSpaceOf(scene.page)
    const scale = Math.sqrt(Math.abs(matrix.m00 * matrix.m11 - matrix.m01 * matrix.m10))
    const lines = it.view.outlines || it.view.frameOutlines
    const descent = new NestingDepth()
    const left = this.#left
    const look: PaintSettings = {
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
        const at = scene.layers[(layer as DocNode).paintIndex] === layer ? (layer as DocNode).paintIndex : -1
        if (at >= 0) scene.ensureMeasured(at)
        if (at >= 0 && !isVisibleIn(scene, at, region, scale)) return
        if (!lines && (plain.drawIfPlain(into, layer) || plain.drawIfTiny(into, layer, scale))) {
          this.drawnCount++
          return
        }
        if (it.view.outlines && plain.drawTinyOutline(into, layer, scale)) {
          this.drawnCount++
          return
        }
        if (!descent.enterOrPostpone(layer)) return
        into.save()
        into.concat(toNativeMatrix(layer.laid.transform))
        this.#layer(into, layer, at, scene, look)
        into.restore()
        for (const late of descent.leaveLayer()) {
          into.save()
          into.concat(toNativeMatrix(late.matrix))
          look.child(into, late.layer)
          into.restore()
        }
      },
    }
    return look
  }

  /**
   * Paints one layer of a running prototype, in the layer's own coordinates. `isUnchanged` says that neither the layer
   * nor anything inside it is animated or scrolled, so that a recording can be used.
   */
  paintPrototypeLayer(canvas: Canvas, layer: Layer, look: PaintSettings, isUnchanged: boolean) {
    const shown = isUnchanged ? equalLayerOf(layer) : layer
    const chunk = isUnchanged && (shown !== layer || isWorthRecording(layer))
    if (chunk && !this.#changingAncestors) {
      const picture = this.#recordingOf(shown, look)
      if (picture) {
        canvas.drawPicture(picture)
        this.drawnCount++
        return
      }
    }
    this.#paint(canvas, layer, shown, look, chunk)
  }

  #layer(canvas: Canvas, layer: Layer, at: number, scene: PageScene, look: PaintSettings) {
    const count = at >= 0 ? scene.end[at]! - at : 1
    const shown = equalLayerOf(layer)
    const chunk = shown !== layer || (at >= 0 && count >= LEAST_RECORDED && count <= MOST_RECORDED)
    // layers inside a container are recorded together with it, once it stops changing
    if (chunk && !this.#changingAncestors && !this.#left?.around.has(layer)) {
      const picture = this.#recordingOf(shown, look)
      if (picture) {
        canvas.drawPicture(picture)
        this.drawnCount++
        return
      }
    }
    this.#paint(canvas, layer, shown, look, chunk)
  }

  #paint(canvas: Canvas, layer: Layer, shown: Layer, look: PaintSettings, chunk: boolean) {
    if (chunk) this.#changingAncestors++
    this.drawnCount++
    try {
      hooks.paint(canvas, shown, look)
    } catch (error) {
      if (!failed.has(layer)) console.error(`[engine] ${layer.id} can't be drawn`, error)
      failed.add(layer)
    }
    if (chunk) this.#changingAncestors--
  }

  #recordingOf(layer: Layer, look: PaintSettings): SkPicture | null {
    const now = performance.now()
    const rev = (layer as Partial<DocNode>).appearanceVersion ?? layer.rev
    let chunk = this.#recordings.get(layer)
    if (!chunk) this.#recordings.set(layer, (chunk = newRecording(rev, Number.NEGATIVE_INFINITY, now)))
    chunk.used = now
    if (chunk.rev !== rev) {
      chunk.picture?.delete()
      chunk.picture = null
      chunk.rev = rev
      chunk.changed = now
    }
    const smaller = chunk.joins ? 1.5 : 3
    // outlines have the same width at every scale, so they are recorded for exactly one
    const lines = look.view.outlines || look.view.frameOutlines
    const [least, most] = lines ? [1, 1] : [1 / smaller, 1.5]
    const old = chunk.scale && (look.scale > chunk.scale * most || look.scale < chunk.scale * least)
    const reads = look.scale > chunk.least && look.scale <= chunk.most
    if (chunk.picture && !old && reads) return chunk.picture
    if (now - chunk.changed < REST_MS) return null
    return this.#record(layer, look, chunk)
  }

  #record(layer: Layer, look: PaintSettings, chunk: Recording): SkPicture | null {
    const { it } = this
    chunk.picture?.delete()
    chunk.picture = null
    chunk.least = 0
    chunk.most = Number.POSITIVE_INFINITY
    const isBounded = !chunk.filters
    let scaled = false
    const joined = countSeamlessCopies()
    this.totalRecorded++
    const recorder = new it.kit.PictureRecorder()
    // With bounds, the library skips invisible parts when it replays the recording. But it would also skip the shadows
    // of rotated layers.
    const canvas = recorder.beginRecording(EVERYWHERE, isBounded)
    const recording: PaintSettings = {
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
      // only painters of filters, such as blurs, read this property, so reading it reveals that the recording contains
      // filters
      get whole() {
        chunk.filters = true
        return undefined
      },
      child: (into, child) => {
        if (child.get('type') === 'TEXT') {
          const bars = maxScaleForTextBar(child)
          if (look.scale > bars) chunk.least = Math.max(chunk.least, bars)
          else chunk.most = Math.min(chunk.most, bars)
        }
        if (look.view.outlines && look.scale < 1 && this.#plain.drawTinyOutline(into, child, recording.scale))
          return
        if (look.view.outlines || look.view.frameOutlines) return paintChild(into, child, recording)
        if (this.#plain.drawIfPlain(into, child)) return
        // Tiny layers are simplified, so the recording can't be used at very different scales. Reading
        // `recording.scale` makes a note of that.
        if (look.scale < 1 && this.#plain.drawIfTiny(into, child, recording.scale)) return
        into.save()
        into.concat(toNativeMatrix(child.laid.transform))
        hooks.paint(into, equalLayerOf(child), recording)
        into.restore()
      },
    }
    try {
      hooks.paint(canvas, layer, recording)
      chunk.picture = recorder.finishRecordingAsPicture()
      chunk.scale = scaled ? look.scale : 0
      chunk.joins = countSeamlessCopies() > joined
    } catch {
      recorder.finishRecordingAsPicture().delete()
      chunk.changed = Number.POSITIVE_INFINITY
    } finally {
      recorder.delete()
    }
    return isBounded && chunk.filters && chunk.picture ? this.#record(layer, look, chunk) : chunk.picture
  }

  /**
   * Marks new containers as just changed, so that they aren't recorded yet. Recording lays out all texts inside, even
   * those out of view.
   */
  markAsJustChanged(nodes: Iterable<DocNode>) {
    const now = performance.now()
    for (const node of nodes)
      if (node.page && !node.isUnopened && node.nodes.length && !this.#recordings.has(node))
        this.#recordings.set(node, newRecording(node.appearanceVersion, now, now))
  }

  /** Drops recordings that match a condition. `used` is when a recording was last replayed. */
  dropRecordingsWhere(shouldDrop: (layer: Layer, used: number) => boolean) {
    for (const [layer, { used }] of this.#recordings)
      if (shouldDrop(layer, used)) this.dropRecordings([layer])
  }

  dropRecordings(layers: Iterable<Layer>) {
    for (const layer of layers) {
      this.#recordings.get(layer)?.picture?.delete()
      this.#recordings.delete(layer)
    }
  }

  destroy() {
    this.dropAllRecordings()
    this.#plain.destroy()
  }

  dropAllRecordings() {
    for (const { picture } of this.#recordings.values()) picture?.delete()
    this.#recordings.clear()
  }
}

function paintChild(canvas: Canvas, layer: Layer, look: PaintSettings) {
  canvas.save()
  canvas.concat(toNativeMatrix(layer.laid.transform))
  hooks.paint(canvas, layer, look)
  canvas.restore()
}

const failed = new WeakSet<Layer>()
const MOST_SKETCHED = 2000
const mixWithGrey = (channel: number) => channel * 0.8 + 0.1

const EVERYWHERE = [-1e7, -1e7, 1e7, 1e7]

/** Whether a layer contains enough layers to be worth a recording, but not too many. */
function isWorthRecording(layer: Layer): boolean {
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

/** Whether a layer overlaps the region and is large enough to be visible at this scale. */
function isVisibleIn(scene: PageScene, layerIndex: number, region: Box, scale: number): boolean {
  const b = scene.boxes
  const at = layerIndex * 4
  const left = b[at]!
  const top = b[at + 1]!
  const right = b[at + 2]!
  const bottom = b[at + 3]!
  if (!(left <= region.x + region.width && right >= region.x)) return false
  if (!(top <= region.y + region.height && bottom >= region.y)) return false
  return (right - left) * scale >= 0.5 || (bottom - top) * scale >= 0.5
}

/** Returns the matrix from the page to a canvas whose upper left corner shows the given point of the page. */
export const pageToCanvasMatrix = (scale: number, { x, y }: Box): Matrix => ({
  m00: scale,
  m01: 0,
  m02: -x * scale,
  m10: 0,
  m11: scale,
  m12: -y * scale,
})

const rows = new Float32Array(9)
rows[8] = 1

/** Converts a matrix for the drawing library. Reuses one array, because the library copies it immediately. */
export function toNativeMatrix(m: Matrix): Float32Array {
  rows[0] = m.m00
  rows[1] = m.m01
  rows[2] = m.m02
  rows[3] = m.m10
  rows[4] = m.m11
  rows[5] = m.m12
  return rows
}
