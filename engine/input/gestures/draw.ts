import { isAutoLayoutMode } from '../../../src/shared/document/layer-kinds.ts'
import { boxContains, invert, multiply, rotation, translation } from '../../../src/shared/geometry/matrix.ts'
import { NEW_LAYER_DEFAULTS, WHITE_FILL } from '../../../src/shared/look/new-layer-defaults.ts'
import { defaultAppearance, SECTION_FILL } from '../../commands/default-appearance.ts'
import { nextLayerName } from '../../commands/free-name.ts'
import type { ChromePen, Gesture, PointerInput } from '../../core-interfaces.ts'
import { boundingBoxOnPage } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineToolName } from '../../engine.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box, NodeChange, Vector } from '../../layer.ts'
import { collapsesWhenEntered } from '../../layout/position-fields.ts'
import type { Write } from '../../steps/write.ts'
import { contrastingFillAt } from '../../text/default-fill.ts'
import { lineFieldsWithEndCap } from '../../vector/path-styles.ts'
import { addToAutoLayout, parentForNewLayer } from '../pick-layers.ts'
import { Snapping } from '../snapping.ts'

interface DrawnLayer {
  name: string
  size: number
  fields: Partial<NodeChange>
}

const LINE_LOOK: Partial<NodeChange> = { strokeWeight: 1, strokeAlign: 'CENTER' }

/** The layers that the shape tools create, with the size that a click gives them. */
export const DRAWN_LAYERS: Partial<Record<EngineToolName, DrawnLayer>> = {
  FRAME: { name: 'Frame', size: 100, fields: { type: 'FRAME', fillPaints: [WHITE_FILL] } },
  SECTION: { name: 'Section', size: 400, fields: { type: 'SECTION', fillPaints: SECTION_FILL } },
  SLICE: { name: 'Slice', size: 100, fields: NEW_LAYER_DEFAULTS.SLICE },
  RECTANGLE: { name: 'Rectangle', size: 100, fields: NEW_LAYER_DEFAULTS.RECTANGLE },
  ELLIPSE: { name: 'Ellipse', size: 100, fields: NEW_LAYER_DEFAULTS.ELLIPSE },
  POLYGON: { name: 'Polygon', size: 100, fields: NEW_LAYER_DEFAULTS.POLYGON },
  STAR: { name: 'Star', size: 100, fields: NEW_LAYER_DEFAULTS.STAR },
  LINE: { name: 'Line', size: 100, fields: { type: 'LINE', ...LINE_LOOK } },
  ARROW: { name: 'Arrow', size: 100, fields: { type: 'LINE', ...LINE_LOOK } },
}

/** Draws a new layer from the point where the button was pressed to the pointer. */
export class DrawLayer implements Gesture {
  readonly label: string
  readonly cursor = { kind: 'CROSSHAIR' }
  readonly sizes = true
  readonly #write: Write
  readonly #node: DocNode
  #parent: DocNode
  /**
   * The container to which the layer is only added at the end of the drag. Set if the container is empty and hugs its
   * content, because it would then shrink under the pointer.
   */
  #parentAfterDrag: DocNode | null = null
  readonly #snap: Snapping
  /** The direction in which the layer was drawn when its parent was last determined. */
  #side = ''
  #from: Vector
  #last: Vector

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    readonly tool: EngineToolName,
  ) {
    const kind = DRAWN_LAYERS[tool]!
    this.label = `Add ${kind.name.toLowerCase()}`
    this.#write = it.steps.begin('gesture', this.label)
    this.#parent = this.#parentDuringDrag(parentForNewLayer(it, press.page))
    this.#snap = new Snapping(it, [], this.#parentAfterDrag ?? this.#parent)
    const snap = this.#snap.shift({ ...press.page, width: 0, height: 0 }, press.ctrl && !press.primary, {
      x: [0],
      y: [0],
    })
    this.#from = { x: press.page.x + snap.x, y: press.page.y + snap.y }
    this.#last = press.page
    const name = nextLayerName(it, kind.name)
    this.#node = this.#write.create(this.#parent, {
      ...kind.fields,
      ...(this.#isLine && { strokePaints: contrastingFillAt(it, press.page) }),
      ...defaultAppearance(it, kind.fields.type!),
      ...(tool === 'ARROW' ? lineFieldsWithEndCap(it.doc, 'ARROW') : {}),
      name,
      // auto layout only makes room for the layer when the drag ends
      ...(isAutoLayoutMode(this.#parent.get('stackMode')) && { stackPositioning: 'ABSOLUTE' }),
      size: { x: 0.01, y: this.#isLine ? 0 : 0.01 },
      transform: translation(this.#from.x, this.#from.y),
    })
    it.select([this.#node.key])
  }

  get #isLine() {
    return this.tool === 'LINE' || this.tool === 'ARROW'
  }

  move(p: PointerInput) {
    // while the space bar is held, the drag moves the layer
    if (this.it.input?.space) {
      this.#from = {
        x: this.#from.x + p.page.x - this.#last.x,
        y: this.#from.y + p.page.y - this.#last.y,
      }
    }
    this.#last = p.page
    const snap = this.#snap.shift({ ...p.page, width: 0, height: 0 }, p.ctrl && !p.primary, {
      x: [0],
      y: [0],
    })
    this.#resizeTo({ x: p.page.x + snap.x, y: p.page.y + snap.y }, p.shift, p.alt)
  }

  /**
   * Returns the layer's parent during the drag. This is the page if the container `place` would shrink under the
   * pointer, and otherwise the container itself.
   */
  #parentDuringDrag(place: DocNode): DocNode {
    this.#parentAfterDrag = collapsesWhenEntered(place) && !place.rec.isSlotContent ? place : null
    return this.#parentAfterDrag ? this.it.shownPage! : place
  }

  /**
   * Determines the layer's parent again when the direction of the drag has changed. If the drag began on the edge of a
   * frame, the layer only belongs to the frame if it is drawn inwards.
   */
  #findParent(x: number, y: number) {
    const side = `${x} ${y}`
    // a layer that is drawn into a slot stays there, as the slot would be shown as empty without it
    if (side === this.#side || (!x && !y) || this.#parent.rec.isSlotContent) return
    this.#side = side
    const { it } = this
    const off = 1 / it.camera.zoom
    const place = { x: this.#from.x + x * off, y: this.#from.y + y * off }
    const parent = this.#parentDuringDrag(parentForNewLayer(it, place, this.#node))
    if (parent === this.#parent) return
    this.#parent = parent
    this.#write.move(this.#node, parent, Number.POSITIVE_INFINITY)
    this.#write.set(this.#node, {
      stackPositioning: isAutoLayoutMode(parent.get('stackMode')) ? 'ABSOLUTE' : undefined,
    })
    this.#snap.setDraggedLayers([this.#node], this.#parentAfterDrag ?? parent)
  }

  #resizeTo(to: Vector, even: boolean, centred: boolean) {
    const from = this.#from
    let dx = to.x - from.x
    let dy = to.y - from.y
    if (!centred) this.#findParent(Math.sign(dx), Math.sign(dy))
    const space = this.#parent.type === 'CANVAS' ? null : invert(this.it.doc.pageMatrix(this.#parent))
    const place = (matrix: ReturnType<typeof translation>, size: Vector) =>
      this.#write.set(this.#node, { size, transform: space ? multiply(space, matrix) : matrix })
    if (this.#isLine) {
      let angle = Math.atan2(dy, dx)
      let length = Math.hypot(dx, dy)
      if (even) {
        const step = Math.PI / 4
        const turned = Math.round(angle / step) * step
        length *= Math.cos(angle - turned)
        angle = turned
      }
      const start = centred
        ? { x: from.x - Math.cos(angle) * length, y: from.y - Math.sin(angle) * length }
        : from
      place(multiply(translation(start.x, start.y), rotation(angle)), {
        x: centred ? length * 2 : length,
        y: 0,
      })
    } else {
      if (even) {
        const side = Math.max(Math.abs(dx), Math.abs(dy))
        dx = side * (dx < 0 ? -1 : 1)
        dy = side * (dy < 0 ? -1 : 1)
      }
      const x0 = centred ? from.x - dx : from.x
      const y0 = centred ? from.y - dy : from.y
      const size = {
        x: Math.max(0.01, Math.abs(from.x + dx - x0)),
        y: Math.max(0.01, Math.abs(from.y + dy - y0)),
      }
      place(translation(Math.min(x0, from.x + dx), Math.min(y0, from.y + dy)), size)
    }
    this.it.redraw()
  }

  /** Creates the layer in its default size, with one corner at the pointer. */
  drawAtDefaultSize() {
    const { size } = DRAWN_LAYERS[this.tool]!
    this.#resizeTo({ x: this.#from.x + size, y: this.#from.y + (this.#isLine ? 0 : size) }, false, false)
    this.finish()
  }

  finish() {
    const { it } = this
    if (this.#parentAfterDrag) {
      this.#parent = this.#parentAfterDrag
      this.#write.move(this.#node, this.#parentAfterDrag, Number.POSITIVE_INFINITY)
    }
    const { x, y, width, height } = boundingBoxOnPage(this.#node)
    const takesIn = this.tool === 'FRAME' || this.tool === 'SECTION'
    const middle = { x: x + width / 2, y: y + height / 2 }
    addToAutoLayout(it, this.#write, this.#node, middle, takesIn ? this.#surroundedLayers() : [])
    if (!it.view.keepToolSelected) it.setTool('MOVE')
  }

  /** Returns the layers that are completely inside the new frame. They become its children. */
  #surroundedLayers(): DocNode[] {
    const node = this.#node
    const box = boundingBoxOnPage(node)
    return this.#parent.nodes.filter(
      (other) => other !== node && !other.get('locked') && surrounds(box, boundingBoxOnPage(other)),
    )
  }

  draw(pen: ChromePen) {
    this.#snap.drawSnapGuides(pen)
  }
}

function surrounds(outer: Box, inner: Box): boolean {
  return boxContains(outer, inner) && inner.width * inner.height < outer.width * outer.height
}
