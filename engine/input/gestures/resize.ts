import { isAutoLayoutMode, isSizedByContent } from '../../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  invert,
  multiply,
  scaling,
  transformPoint,
  translation,
} from '../../../src/shared/geometry/matrix.ts'
import { convertToCroppedImage, isCroppable } from '../../../src/shared/look/image-placement.ts'
import type { Paint } from '../../../src/shared/schema/index.ts'
import type { ChromePen, Gesture, PointerInput } from '../../core-interfaces.ts'
import { isPositionedByComponent } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Matrix, NodeChange, Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { captureRecords, resizeGroup, resizeRotatedLayers, scaleLayer, stretchLayer } from '../scale.ts'
import { type ResizeHandle, type SelectionBox, selectionBox, sizeOnScreen } from '../selection-box.ts'
import { Snapping } from '../snapping.ts'

const MIN_SIZE = 0.01

/** Resizes or scales the selected layers by dragging a side or a corner of the box around them. */
export class ResizeLayers implements Gesture {
  readonly label: string
  readonly #write: Write
  readonly #snap: Snapping
  readonly #start
  readonly #matrices: Map<DocNode, Matrix>
  readonly #nodes: DocNode[]
  /**
   * Layers with keyframes for their scale. For these, the drag changes the scale at the current time and not the size.
   */
  #layersWithScaleKeyframes: ReadonlySet<DocNode> = new Set()
  /** The layers with images that can be cropped, with their fills and size when the drag began. */
  readonly #layersWithImages = new Map<DocNode, { fills: Paint[]; size: Vector }>()
  readonly cursor
  readonly sizes = true
  #cropping = false

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    public box: SelectionBox,
    readonly handle: ResizeHandle,
    readonly scaling = false,
  ) {
    this.label = scaling ? 'Scale' : 'Resize'
    this.#nodes = box.layers.filter(
      (layer) => !isPositionedByComponent(layer) && !layer.get('locked'),
    ) as DocNode[]
    this.#write = it.steps.begin('gesture', this.label)
    const { animation: pose } = it.doc
    if (pose?.shows) {
      this.#layersWithScaleKeyframes = new Set(
        scaling ? [] : this.#nodes.filter((node) => pose.resizingSetsScaleKeyframes(node)),
      )
      // Scaling a layer or resizing a group also changes the layers inside. The animation is paused for this, so that
      // their values without animation are changed.
      const isDeep = (node: DocNode) =>
        !this.#layersWithScaleKeyframes.has(node) && (scaling || isSizedByContent(node))
      if (this.#nodes.some(isDeep)) {
        pose.pauseDuringWrite(this.#write)
        this.box = selectionBox(it) ?? box
      }
    }
    this.#start = new Map<DocNode, Readonly<NodeChange>>()
    for (const node of this.#nodes) captureRecords(node, this.#start)
    for (const node of this.#nodes) {
      const { fillPaints: fills, styleIdForFill } = node.rec
      if (fills?.some(isCroppable) && !styleIdForFill)
        this.#layersWithImages.set(node, { fills, size: node.size })
    }
    this.#matrices = new Map(this.#nodes.map((node) => [node, it.doc.pageMatrix(node)]))
    this.#snap = new Snapping(it, box.layers)
    this.cursor = { kind: 'RESIZE', angle: resizeDirection(it, this.box, handle) }
  }

  move(p: PointerInput) {
    const { box, handle, it } = this
    const { size } = box
    // the pointer's positions in the coordinates of the box: when the button was pressed, and now
    const inverse = invert(box.matrix)
    const from = transformPoint(inverse, this.press.page.x, this.press.page.y)
    const upright = box.matrix.m01 === 0 && box.matrix.m10 === 0 && box.matrix.m00 > 0 && box.matrix.m11 > 0
    const to = transformPoint(inverse, p.page.x, p.page.y)
    let left = 0
    let top = 0
    let right = size.x
    let bottom = size.y
    const dx = to.x - from.x
    const dy = to.y - from.y
    if (handle.x < 0) left += dx
    if (handle.x > 0) right += dx
    if (handle.y < 0) top += dy
    if (handle.y > 0) bottom += dy
    if (upright && !(p.ctrl && !p.primary)) {
      const origin = transformPoint(box.matrix, 0, 0)
      const edgeX = handle.x < 0 ? left : right
      const edgeY = handle.y < 0 ? top : bottom
      const snap = this.#snap.shift(
        { x: origin.x + edgeX, y: origin.y + edgeY, width: 0, height: 0 },
        false,
        { x: handle.x ? [0] : [], y: handle.y ? [0] : [] },
      )
      if (handle.x < 0) left += snap.x
      if (handle.x > 0) right += snap.x
      if (handle.y < 0) top += snap.y
      if (handle.y > 0) bottom += snap.y
    }
    if (p.alt) {
      if (handle.x) {
        const grown = handle.x < 0 ? -left : right - size.x
        left = -grown
        right = size.x + grown
      }
      if (handle.y) {
        const grown = handle.y < 0 ? -top : bottom - size.y
        top = -grown
        bottom = size.y + grown
      }
    }
    const keep =
      this.scaling ||
      p.shift ||
      (this.#nodes.length === 1 && this.#nodes[0]!.get('proportionsConstrained') === true)
    if (keep && size.x > 0 && size.y > 0) {
      const kx = (right - left) / size.x
      const ky = (bottom - top) / size.y
      const k = !handle.x ? ky : !handle.y ? kx : Math.abs(kx) > Math.abs(ky) ? kx : ky
      const width = size.x * Math.abs(k) * Math.sign(kx || 1)
      const height = size.y * Math.abs(k) * Math.sign(ky || 1)
      const [edgeX, edgeY] = [handle.x < 0 ? left : right, handle.y < 0 ? top : bottom]
      ;[left, right] = resizedSideRange(handle.x, left, right, width, size.x, p.alt)
      ;[top, bottom] = resizedSideRange(handle.y, top, bottom, height, size.y, p.alt)
      if (upright && !this.scaling && it.view.snapToPixelGrid) {
        const { m02, m12 } = box.matrix
        ;[left, right] = [roundMovedSide(left, 0, m02), roundMovedSide(right, size.x, m02)]
        ;[top, bottom] = [roundMovedSide(top, 0, m12), roundMovedSide(bottom, size.y, m12)]
      }
      // keeping the proportions may have moved a side away from the line to which it snapped
      const away = (edge: number, now: number) => Math.abs(edge - now) * it.camera.zoom > 1
      this.#snap.hideLines(away(edgeX, handle.x < 0 ? left : right), away(edgeY, handle.y < 0 ? top : bottom))
    }
    const flip = it.view.flipWhileResizing
    let flipX = right < left
    let flipY = bottom < top
    if (flipX && !flip) {
      flipX = false
      if (handle.x < 0) left = right - MIN_SIZE
      else right = left + MIN_SIZE
    }
    if (flipY && !flip) {
      flipY = false
      if (handle.y < 0) top = bottom - MIN_SIZE
      else bottom = top + MIN_SIZE
    }
    this.#fitLayersInto(
      { x: Math.min(left, right), y: Math.min(top, bottom) },
      {
        x: Math.max(MIN_SIZE, Math.abs(right - left)),
        y: size.y === 0 ? 0 : Math.max(MIN_SIZE, Math.abs(bottom - top)),
      },
      flipX,
      flipY,
      p.primary,
    )
    it.redraw()
  }

  /** Moves and resizes the layers so that they fill a new box, which is given in the coordinates of the old one. */
  #fitLayersInto(at: Vector, size: Vector, flipX: boolean, flipY: boolean, crop: boolean) {
    const { box, it } = this
    this.#setCropping(crop)
    const sx = box.size.x ? size.x / box.size.x : 1
    const sy = box.size.y ? size.y / box.size.y : 1
    const inBox = (node: DocNode) => ({
      size: this.#start.get(node)!.size ?? { x: 0, y: 0 },
      m: multiply(invert(box.matrix), this.#matrices.get(node)!),
    })
    // whether the box changes its proportions without being flipped, and all selected layers can be resized
    const isPulled = !flipX && !flipY && Math.abs(sx - sy) > 1e-9 && this.#nodes.length === box.layers.length
    const together =
      isPulled && this.#nodes.length > 1
        ? resizeRotatedLayers(this.#nodes.map(inBox), box.size, size, this.handle)
        : null
    for (const [i, node] of this.#nodes.entries()) {
      const start = this.#start.get(node)!
      const parent = node.parent!
      const space = parent.type === 'CANVAS' ? null : invert(it.doc.pageMatrix(parent))
      const own = this.#matrices.get(node)!
      let onPage: Matrix
      let next: Vector
      if (this.#nodes.length === 1) {
        next = size
        const mirror = {
          m00: flipX ? -1 : 1,
          m01: 0,
          m02: at.x + (flipX ? size.x : 0),
          m10: 0,
          m11: flipY ? -1 : 1,
          m12: at.y + (flipY ? size.y : 0),
        }
        onPage = multiply(box.matrix, mirror)
      } else if (together) {
        next = together[i]!.size
        onPage = multiply(box.matrix, multiply(translation(at.x, at.y), together[i]!.transform))
      } else {
        // several layers: their positions are scaled with the box, and their sizes depending on their rotation
        const { size: old, m } = inBox(node)
        const put = stretchLayer(old, m, {
          m00: flipX ? -sx : sx,
          m01: 0,
          m02: at.x + (flipX ? size.x : 0),
          m10: 0,
          m11: flipY ? -sy : sy,
          m12: at.y + (flipY ? size.y : 0),
        })
        next = put.size
        onPage = multiply(box.matrix, put.transform)
      }
      const transform = space ? multiply(space, onPage) : onPage
      if (this.#layersWithScaleKeyframes.has(node)) {
        const grown = scaling(next.x / (start.size?.x || 1), next.y / (start.size?.y || 1) || 1)
        this.#write.setVisibleFields(node, { transform: multiply(transform, grown) })
      } else if (this.scaling) {
        scaleLayer(this.#write, node, this.#start, sx, this.#nodes.length > 1)
        this.#write.set(node, { transform })
      } else if (isSizedByContent(node)) {
        const [kx, ky] = [next.x / (start.size?.x || 1), next.y / (start.size?.y || 1)]
        const { x, y } = this.handle
        const isEven = Math.abs(kx - ky) < 1e-9
        resizeGroup(this.#write, node, this.#start, next, isEven ? { x: x || 1, y: y || 1 } : { x, y })
        this.#write.set(node, { transform, size: next }, true)
      } else {
        const axes = { x: next.x !== start.size?.x, y: next.y !== start.size?.y }
        // a section never resizes its children
        const stays = crop || node.type === 'SECTION'
        const moved = stays ? multiply(invert(own), onPage) : null
        const fills = this.#fillsAfterResize(node, crop ? moved : null, next)
        this.#write.setVisibleFields(
          node,
          { ...hooks.resizeFields(node, next, axes), ...fills, transform },
          { keepChildren: stays },
        )
        if (moved) this.#keepChildrenInPlace(node, invert(moved))
      }
    }
  }

  /**
   * Switches between resizing and cropping when Mod is pressed or released. Both start from the state at the beginning
   * of the drag, so this is restored first.
   */
  #setCropping(on: boolean) {
    if (on === this.#cropping) return
    this.#cropping = on
    for (const [node, { transform, size, symbolData }] of this.#start) {
      // the records include those of keyframes and animations, which have no position
      if (!transform) continue
      // this restores whether the instance's size follows its component
      const own = node.type === 'INSTANCE' && { symbolData }
      this.#write.setRecordedFields(
        node,
        { transform, size: node.animationState?.sizeWithoutAnimation ?? size, ...own },
        true,
      )
    }
  }

  /**
   * Keeps the children at their positions on the page while the sides around them move. Children in an auto layout are
   * positioned by it.
   */
  #keepChildrenInPlace(node: DocNode, back: Matrix) {
    if (node.type === 'INSTANCE') return
    for (const child of node.nodes) {
      const { transform } = this.#start.get(child) ?? {}
      if (
        transform &&
        (!isAutoLayoutMode(node.get('stackMode')) || child.get('stackPositioning') === 'ABSOLUTE')
      )
        this.#write.set(child, { transform: multiply(back, transform) })
    }
  }

  /**
   * Returns the fills of a resized layer. While the layer is cropped, its images stay where they were on the page.
   * `moved`: the transform from the layer's new coordinates to its old ones.
   */
  #fillsAfterResize(node: DocNode, moved: Matrix | null, size: Vector): Partial<NodeChange> | null {
    const start = this.#layersWithImages.get(node)
    if (!start) return null
    if (!moved) return node.rec.fillPaints === start.fills ? null : { fillPaints: start.fills }
    const box = multiply(moved, { ...IDENTITY_MATRIX, m00: size.x, m11: size.y })
    return {
      fillPaints: start.fills.map((paint) =>
        isCroppable(paint) ? convertToCroppedImage(paint, start.size, box) : paint,
      ),
    }
  }

  finish() {}

  draw(pen: ChromePen) {
    this.#snap.drawSnapGuides(pen)
  }
}

/**
 * Returns where a side of the box starts and ends after its length was set to `newLength`, to keep the proportions. The
 * end opposite the dragged handle stays in place. If `centred`, the middle stays in place instead.
 */
function resizedSideRange(
  handle: number,
  start: number,
  end: number,
  newLength: number,
  oldLength: number,
  centred: boolean,
): [number, number] {
  if (!handle || centred) {
    const middle = handle ? (start + end) / 2 : oldLength / 2
    return [middle - newLength / 2, middle + newLength / 2]
  }
  return handle < 0 ? [end - newLength, end] : [start, start + newLength]
}

/**
 * Rounds the position of a side to a whole pixel of the page, unless it hasn't moved. `origin` is the position of the
 * box on the page.
 */
const roundMovedSide = (edge: number, before: number, origin: number) =>
  edge === before ? edge : Math.round(edge + origin) - origin

/** Returns the direction in which a resize handle moves, in degrees. The cursor shows it. */
export function resizeDirection(it: EngineInstance, box: SelectionBox, { x, y }: ResizeHandle): number {
  const own = x && y ? (x === y ? 45 : -45) : x ? 0 : 90
  return own + sizeOnScreen(it, box).angle
}
