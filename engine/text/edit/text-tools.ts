import { isText } from '../../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { ChromePen, InputMode, PointerInput } from '../../core-interfaces.ts'
import type { DocNode } from '../../doc/node.ts'
import { PointerType } from '../../engine.ts'
import {
  addToAutoLayout,
  layerForClick,
  parentForNewLayer,
  pickTopmostLayer,
} from '../../input/pick-layers.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer, NodeChange, Vector } from '../../layer.ts'
import { contrastingFillAt } from '../default-fill.ts'
import { nearestPathParameter } from '../text-on-path.ts'
import { canCarryText, createTextOnPath } from '../text-path-commands.ts'
import { NEW_TEXT, TextEdit } from './text-edit.ts'

const SIZE = 16
const LINE = 20
/** Minimum length of a drag in screen pixels. Shorter movements count as a click. */
const MIN_DRAG_LENGTH = 3
/** Distance in screen pixels within which a press finds the outline of a shape. */
const OUTLINE_REACH = 8

/**
 * The text tool. Clicking on a text edits it; clicking elsewhere creates a new one. Dragging sets the width of the new
 * text.
 */
export class TextTool implements InputMode {
  readonly busy = false
  private press: PointerInput | null = null
  private at: PointerInput | null = null

  constructor(readonly it: EngineInstance) {}

  handlePointer(event: PointerInput): boolean {
    if (event.type === PointerType.DOWN) {
      const text = editableTextUnder(this.it, event)
      if (text) {
        const edit = new TextEdit(this.it, text, { x: 0, y: 0 })
        this.it.setMode(edit)
        this.it.setTool('MOVE')
        edit.handlePointer(event)
      } else this.press = this.at = event
      return true
    }
    if (!this.press) return false
    this.at = event
    if (event.type === PointerType.UP) this.create(this.press, event)
    this.it.redraw()
    return true
  }

  private create(from: PointerInput, to: PointerInput) {
    const { it } = this
    if (!it.page) return
    const width = Math.abs(to.x - from.x) > MIN_DRAG_LENGTH ? Math.abs(to.page.x - from.page.x) : 0
    const left = width ? Math.min(from.page.x, to.page.x) : from.page.x
    // After a click, the first line is centred on the pointer; after a drag, the text starts at the top of the drawn
    // box
    const top = width ? Math.min(from.page.y, to.page.y) : from.page.y - LINE / 2
    const round = it.view.snapToPixelGrid ? Math.round : (n: number) => n
    const fields: Partial<NodeChange> = {
      type: 'TEXT',
      name: 'Text',
      autoRename: true,
      textData: { characters: '' },
      textAutoResize: width ? 'HEIGHT' : 'WIDTH_AND_HEIGHT',
      fontName: { family: 'Inter', style: 'Regular', postscript: '' },
      fontSize: SIZE,
      fillPaints: contrastingFillAt(it, from.page),
      size: { x: round(width), y: LINE },
    }
    const node = it.write(NEW_TEXT, (write) => {
      const parent: DocNode = parentForNewLayer(it, from.page)
      const space = parent.type === 'CANVAS' ? null : invert(it.doc.pageMatrix(parent))
      const { x, y } = space ? transformPoint(space, left, top) : { x: left, y: top }
      const transform = { m00: 1, m01: 0, m02: round(x), m10: 0, m11: 1, m12: round(y) }
      const made = write.create(parent, { ...fields, transform })
      addToAutoLayout(it, write, made, from.page)
      return made
    })
    if (!it.view.keepToolSelected) it.setTool('MOVE')
    it.setMode(new TextEdit(it, node, { x: 0, y: 0 }, true))
  }

  handleKey() {
    return false
  }

  cursor() {
    return { kind: 'IBEAM' }
  }

  draw(pen: ChromePen) {
    if (!this.press || !this.at) return
    const { x, y } = this.press
    const [width, height] = [this.at.x - x, this.at.y - y]
    if (Math.abs(width) <= MIN_DRAG_LENGTH) return
    const box = { x: Math.min(x, x + width), y: Math.min(y, y + height) }
    pen.drawRect({ ...box, width: Math.abs(width), height: Math.abs(height) }, null, 'selection')
  }

  end() {
    this.press = null
  }
}

/** Returns the editable text under the pointer, at any depth, or null. */
function editableTextUnder(engine: EngineInstance, event: PointerInput): Layer | null {
  const picked = pickTopmostLayer(engine, event.page)
  const deepest = picked && (picked.chain.at(-1) ?? layerForClick(engine, picked))
  return deepest && canEditText(engine, deepest) ? deepest : null
}

export function canEditText(engine: EngineInstance, layer: Layer): boolean {
  const type = layer.get('type')
  if (!isText(type) || engine.readOnly) return false
  for (let up: Layer | null = layer; up; up = up.parent) if (up.get('locked')) return false
  return true
}

/**
 * The tool for text on a path. Pressing on a shape replaces it with a text along its outline, which starts at the
 * pressed point.
 */
export class TextPathTool implements InputMode {
  readonly busy = false

  constructor(readonly it: EngineInstance) {}

  handlePointer(event: PointerInput): boolean {
    if (event.type !== PointerType.DOWN) return false
    const { it } = this
    const { x, y } = event.page
    const shapeWithin = (at: Vector, reach?: number) => {
      const deepest = pickTopmostLayer(it, at, reach)?.chain.at(-1)
      const node = deepest && it.doc.node(deepest.id)
      return node && canCarryText(node) && !node.get('locked') ? node : null
    }
    let source = shapeWithin(event.page) ?? shapeWithin(event.page, OUTLINE_REACH)
    // Users often press slightly outside a filled shape, so also look around the point
    for (let i = 0; i < 8 && !source; i++) {
      const [way, reach] = [(i * Math.PI) / 4, OUTLINE_REACH / it.camera.zoom]
      source = shapeWithin({ x: x + reach * Math.cos(way), y: y + reach * Math.sin(way) })
    }
    if (!source) return true
    const at = transformPoint(invert(it.doc.pageMatrix(source)), x, y)
    const node = createTextOnPath(it, source, nearestPathParameter(source, at), true)
    if (!it.view.keepToolSelected) it.setTool('MOVE')
    it.setMode(new TextEdit(it, node, null))
    return true
  }

  handleKey() {
    return false
  }

  cursor() {
    return { kind: 'IBEAM' }
  }

  end() {}
}
