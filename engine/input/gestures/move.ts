import { isMedia } from '../../../src/shared/design/paint.ts'
import {
  holdsDesigns,
  isFlow,
  isFrame,
  isShape,
  isSizedByContent,
} from '../../../src/shared/document/kinds.ts'
import { apply, invert, multiply, translation, union } from '../../../src/shared/geometry/matrix.ts'
import { sizingOf } from '../../../src/shared/geometry/sizing.ts'
import { canFill, chain, endEmptied, isPinned, layerBox, placesOf } from '../../doc/layers.ts'
import type { DocNode } from '../../doc/node.ts'
import { type DropSlot, hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { ChromePen, Gesture, PointerInput } from '../../kernel.ts'
import type { Box, Layer, Matrix, NodeChange, Vector } from '../../layer.ts'
import { isWrapped, resized, sizingNode } from '../../layout/slots.ts'
import { closesUp } from '../../layout/standing.ts'
import { inOrder } from '../../scene/scenes.ts'
import type { Write } from '../../steps/write.ts'
import { BoardDrag } from '../board.ts'
import { copyInFront, copyName, hasOwnName, lastCopies } from '../copies.ts'
import { dropTarget } from '../pick.ts'
import { Snapping } from '../snap.ts'

/** What a layer lies in. It may shrink when that leaves, so its first box counts while the pointer is in that. */
interface Home {
  node: DocNode
  box: Box
  isFitted: boolean
}

/** A slot's new content, and what its instance had before. */
interface Filled {
  content: DocNode
  instance: DocNode
  before: Partial<NodeChange>
}

interface Moved {
  source: DocNode
  transform: NodeChange['transform']
  /** Where its parent's layout had it at the press. */
  laid: Matrix
  /** On the page, at the press. */
  matrix: Matrix
  parent: DocNode
  index: number
  positioning: DocNode['rec']['stackPositioning']
  homes: readonly Home[]
}

/** Drags layers over the page and into other containers. */
export class Moving implements Gesture {
  readonly label = 'Move'
  readonly #write: Write
  readonly #moved: Moved[]
  readonly #sources: readonly DocNode[]
  readonly #box: Box
  /** The most that one of them is wide and high: rows and columns take them in one by one, however far apart they lie. */
  readonly #largest = { width: 0, height: 0 }
  readonly #snap: Snapping
  readonly #board: BoardDrag | null
  #copies: DocNode[] | null = null
  /** Where the copies lie among the layers at home. */
  #places: number[] | null = null
  #slot: { container: Layer; slot: DropSlot } | null = null
  /** An instance's slot that got a node of its own while the pointer is over it. */
  #filled: Filled | null = null
  /** Slots that got a node of their own for what is copied. */
  readonly #opened: Filled[] = []
  /** What takes the layers only when they are let go: before, it or the row around it would close up under the pointer. */
  #into: DocNode | null = null
  readonly #refused = new Map<DocNode, boolean>()
  /** All of them are containers. */
  readonly #framed: boolean
  readonly #photos: boolean
  /** Rows, columns and grids that the layers stand in. */
  readonly #flows = new Set<Layer>()
  readonly #parents: ReadonlySet<Layer>
  /** They show at a time of their design's timeline: they keep their parent and their place in it, and are copied at rest. */
  readonly #posed: boolean

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    refs: readonly string[],
    /** What a component put into a slot can be carried as well: copies of it stay there. */
    copying = false,
  ) {
    this.#write = it.steps.begin('gesture', 'Move')
    const given = copying ? this.#ownInSlots(it.layers(refs)) : it.layers(refs)
    const free = given.filter(
      (layer) => !isPinned(layer) && !layer.get('locked') && layer.parent,
    ) as DocNode[]
    // what lay in front stays in front wherever they go, whatever was selected first
    const layers = inOrder(it, free)
    let box: Box | null = null
    const homes = new Map<DocNode, readonly Home[]>()
    const places = placesOf(layers)
    this.#moved = layers.map((source, i) => {
      const own = layerBox(source)
      box = union(box, own)
      this.#largest.width = Math.max(this.#largest.width, own.width)
      this.#largest.height = Math.max(this.#largest.height, own.height)
      const parent = source.parent!
      let around = homes.get(parent)
      if (!around) homes.set(parent, (around = homesOf(it, parent)))
      return {
        source,
        transform: source.rec.transform,
        laid: source.laid.transform,
        matrix: it.doc.pageMatrix(source),
        parent,
        index: places[i]!,
        positioning: source.rec.stackPositioning,
        homes: around,
      }
    })
    this.#sources = layers
    this.#framed = layers.every((layer) => isFrame(layer.node))
    this.#photos = layers.every(isPhoto)
    this.#parents = new Set(homes.keys())
    const design = it.doc.pose?.design
    this.#posed = layers.some((layer) => layer !== design && chain(layer).some((up) => up === design))
    for (const { parent, positioning } of this.#moved)
      if (positioning !== 'ABSOLUTE' && isFlow(parent.get('stackMode'))) this.#flows.add(parent)
    this.#box = box ?? { x: 0, y: 0, width: 0, height: 0 }
    this.#snap = new Snapping(it, layers)
    this.#board = BoardDrag.of(it, this.#write, layers)
  }

  #ownInSlots(layers: readonly Layer[]): readonly Layer[] {
    const before = layers.map(filling)
    const own = hooks.ownInSlots(this.it, layers)
    for (const [i, layer] of own.entries()) {
      const content = layer !== layers[i] && chain(layer).find((up) => up.node.rec.isSlotContent)
      if (!content || this.#opened.some((each) => each.content === content)) continue
      this.#opened.push({ ...before[i]!, content: content as DocNode })
    }
    if (this.#opened.length) this.it.settle()
    return own
  }

  get cursor() {
    return { kind: this.#copies ? 'MOVE_DUPLICATE' : 'DEFAULT' }
  }

  move(p: PointerInput) {
    const { it } = this
    if (!this.#moved.length) return
    this.#setCopying(p.alt && !this.#posed)
    let dx = p.page.x - this.press.page.x
    let dy = p.page.y - this.press.page.y
    const straight = p.shift ? (Math.abs(dx) > Math.abs(dy) ? 'x' : 'y') : null
    if (straight === 'x') dy = 0
    if (straight === 'y') dx = 0
    const free = p.ctrl && !p.primary
    const snap = this.#snap.shift({ ...this.#box, x: this.#box.x + dx, y: this.#box.y + dy }, free, {
      x: straight === 'y' ? [] : [0, 0.5, 1],
      y: straight === 'x' ? [] : [0, 0.5, 1],
    })
    dx += snap.x
    dy += snap.y
    const nodes = this.carried
    const ids = new Set(nodes.map((node) => node.id))
    // a copy set down close to its original lies beside it, not in it
    if (this.#copies) for (const source of this.#sources) ids.add(source.id)
    this.#into = null
    // Space keeps the parent
    const target = it.input?.space || this.#board || this.#posed ? null : this.#target(p, ids)
    this.#slot = null
    this.#snap.aim(this.#into ?? target)
    const held = new Map<DocNode, Matrix>()
    it.doc.held = held
    it.doc.carried = new Set(nodes)
    let flowing: DocNode | null = null
    for (const [i, start] of this.#moved.entries()) {
      const { parent } = start
      const home = target ? homeAt(start, target, p.page) : parent
      const index = home === parent ? (this.#places?.[i] ?? start.index) : Number.POSITIVE_INFINITY
      const node = this.#nodeFor(i, home, index)
      if (node.parent !== home) this.#write.move(node, home, index)
      const isFree = start.positioning === 'ABSOLUTE'
      const flows = !this.#posed && !isFree && isFlow(home.get('stackMode'))
      // at home the flow keeps its place; anywhere else it gets one when it is dropped
      const stays = flows && home === parent && !this.#copies
      // it comes to the front until the end: both times it is written, and so painted anew
      if (flows && home === parent) held.set(node, start.laid)
      const positioning = flows && !stays ? 'ABSOLUTE' : start.positioning
      const space = home.type === 'CANVAS' ? null : invert(it.doc.pageMatrix(home))
      const onPage = multiply(translation(dx, dy), start.matrix)
      const fields: Partial<NodeChange> = { transform: space ? multiply(space, onPage) : onPage }
      if (node.rec.stackPositioning !== positioning) fields.stackPositioning = positioning
      this.#write.setShown(node, fields)
      if (flows || (this.#into && !isFree)) flowing ??= home
    }
    // once all have left their places: the last ones would fill the room of the first
    if (flowing) {
      it.settle()
      const container = this.#into ?? flowing
      const point = apply(invert(it.doc.pageMatrix(container)), p.page.x, p.page.y)
      const slot = hooks.dropSlot(container, point, nodes)
      if (slot) this.#slot = { container, slot }
    }
    if (this.#filled && !nodes.some((node) => node.parent === this.#filled!.content)) this.#leaveSlot()
    this.#board?.move(p.page)
    it.redraw()
  }

  #target(p: PointerInput, moving: ReadonlySet<string>): DocNode | null {
    const { it } = this
    // held since the press, Mod picked the layer
    const enters = p.primary && !this.press.primary
    const found = dropTarget(it, p.page, moving, true, enters ? undefined : this.#covers)
    const flow = chain(found).find((up) => this.#flows.has(up)) as DocNode | undefined
    // neighbours in a row change places with the layer, and take it in only with Mod
    if (flow && !enters) return flow
    if (found?.holder && this.carried.every((node) => canFill(node, found))) {
      const start = filling(found)
      if (this.#filled) {
        for (const node of this.carried) this.#write.move(node, it.page!, Number.POSITIVE_INFINITY)
        this.#leaveSlot()
      }
      const content = hooks.slotContent(it, found)
      if (content) {
        this.#filled = { ...start, content }
        return content
      }
    }
    const target = (found?.holder ? null : found) as DocNode | null
    if (!target) return null
    let refused = this.#refused.get(target)
    if (refused === undefined) {
      // copies of components show these
      this.#refused.set(target, (refused = hooks.barredFrom(this.#sources, target) !== null))
    }
    if (refused) return null
    // what only moves in its group doesn't go there
    const arrives = () => this.#moved.some((start) => homeAt(start, target, p.page) === target)
    if (target === flow || !(flow || (closesUp(target) && arrives()))) return target
    this.#into = target
    return flow ?? it.page
  }

  /**
   * A card dragged over other cards of a row goes between them, and a panel over its buttons not into one of those, nor
   * does a headline or a shape that would be cut off there. Slots take in all, and photos go in to be cropped.
   */
  readonly #covers = (layer: Layer): boolean => {
    const { parent, laid } = layer
    if (this.#photos || layer.holder || layer.node.rec.isSlotContent) return false
    // designs on a page or in a section take in layers of any size
    if (!parent || holdsDesigns(parent.node.type) || this.#parents.has(layer)) return false
    const { width, height } = isFlow(layer.get('stackMode')) ? this.#largest : this.#box
    const { x, y } = laid.size
    // a long line of text has no room in a button that is higher than it, while a column grows with what it takes in
    if (!this.#framed) return width + height > x + y && (width > x || layer.get('stackMode') !== 'VERTICAL')
    return isFlow(parent.get('stackMode')) ? width >= x && height >= y : width > x && height > y
  }

  /** A copied variant is a new one in its set and an instance outside. */
  #nodeFor(i: number, home: DocNode, index: number): DocNode {
    const node = this.carried[i]!
    const { source } = this.#moved[i]!
    if (!this.#copies || source.type !== 'SYMBOL' || !hooks.copyAs(source, home) === (node.type === 'SYMBOL'))
      return node
    const [copy] = this.#write.copy([source], home, index)
    this.#write.remove(node)
    this.#copies[i] = copy!
    this.it.select(this.#copies.map(({ key }) => key))
    return copy!
  }

  #leaveSlot() {
    const filled = this.#filled!
    this.#filled = null
    this.#empty(filled)
  }

  #empty({ content, instance, before }: Filled) {
    this.#write.remove(content)
    this.#write.set(instance, before)
  }

  get carried(): readonly DocNode[] {
    return this.#copies ?? this.#sources
  }

  /** With Alt the layers go back and copies move on; letting it go brings the layers again. */
  #setCopying(on: boolean) {
    if (on === (this.#copies !== null)) return
    const { it } = this
    if (on) {
      for (const { source, parent, index, matrix, positioning } of this.#moved) {
        if (source.parent !== parent) this.#write.move(source, parent, index)
        const space = parent.type === 'CANVAS' ? null : invert(it.doc.pageMatrix(parent))
        this.#write.set(source, {
          transform: space ? multiply(space, matrix) : matrix,
          stackPositioning: positioning,
        })
      }
      this.#copies = copyInFront(this.#write, this.#sources)
      this.#layIntoFlow(this.#copies)
      this.#places = placesOf(this.#copies)
      if (it.view.renameDuplicatedLayers)
        for (const copy of this.#copies)
          if (hasOwnName(copy)) this.#write.set(copy, { name: copyName(copy.rec.name) })
      it.select(this.#copies.map((node) => node.key))
    } else {
      this.#write.removeAll(this.#copies!)
      this.#copies = this.#places = null
      it.select(this.#moved.map(({ source }) => source.key))
    }
    this.#board?.carry(this.carried)
    this.#write.label = on ? 'Duplicate' : 'Move'
    it.settle()
    this.#snap.carry(this.carried)
  }

  /** Copies leave a flow as large as layers would that leave it themselves, not squeezed in beside those. */
  #layIntoFlow(copies: readonly DocNode[]) {
    const flowing = this.#moved.flatMap(({ source, parent, positioning }, i) =>
      positioning !== 'ABSOLUTE' && isFlow(parent.get('stackMode'))
        ? { source, positioning, copy: copies[i]! }
        : [],
    )
    if (!flowing.length) return
    for (const { source } of flowing) this.#write.set(source, { stackPositioning: 'ABSOLUTE' })
    this.it.settle()
    for (const { copy } of flowing) this.#write.set(copy, { stackPositioning: 'ABSOLUTE' })
    for (const { source, positioning } of flowing) this.#write.set(source, { stackPositioning: positioning })
  }

  cancel() {
    this.it.doc.held = this.it.doc.carried = null
  }

  release() {
    const nodes = this.carried
    if (this.#into) {
      this.#write.moveAll(nodes, this.#into, Number.POSITIVE_INFINITY)
      for (const [i, node] of nodes.entries())
        this.#write.set(node, { stackPositioning: this.#moved[i]!.positioning })
    }
    // the flow puts them in their places again
    else
      for (const { source, transform } of this.#moved)
        if (this.it.doc.held?.has(source)) this.it.doc.assign(source, { transform })
    this.it.doc.held = this.it.doc.carried = null
    this.#board?.release()
    if (this.#copies)
      lastCopies.set(this.it, {
        copies: nodes.map((node) => node.key),
        sources: this.#moved.map(({ source }) => source.key),
      })
    if (this.#slot) {
      const { container, slot } = this.#slot
      for (const [i, node] of nodes.entries())
        this.#write.set(node, { stackPositioning: this.#moved[i]!.positioning, ...slot.fields })
      this.#write.moveAll(nodes, container as DocNode, slot.index, { keepLocal: true })
    }
    this.#keepWidths()
    endEmptied(new Set(this.#moved.map(({ parent }) => parent)), (group) => this.#write.remove(group))
    // a slot whose copies went elsewhere follows its component as before
    if (this.#copies)
      for (const filled of this.#opened)
        if (!nodes.some((node) => chain(node).includes(filled.content))) this.#empty(filled)
  }

  /** What filled a row would get the room that is left beside others in wrapped ones: next to none. */
  #keepWidths() {
    for (const [i, node] of this.carried.entries()) {
      const { parent } = node
      if (!parent || parent === this.#moved[i]!.parent || !isWrapped(parent)) continue
      if (sizingOf(sizingNode(node), sizingNode(parent), 'x') === 'FILL')
        this.#write.setShown(node, resized(node, node.laid.size, { x: true, y: false }))
    }
  }

  draw(pen: ChromePen) {
    if (this.#into) pen.outline(this.it.doc.pageMatrix(this.#into), this.#into.laid.size, 'selection', 2)
    if (this.#board) return this.#board.draw(pen)
    const { line, box } = this.#slot?.slot ?? {}
    // where the container places the layers, lines to its edges and to others would only mislead
    if (!line && !box) return this.#snap.draw(pen)
    const m = this.it.doc.pageMatrix(this.#slot!.container)
    if (box) {
      const cell = multiply(m, translation(box.x, box.y))
      pen.outline(cell, { x: box.width, y: box.height }, 'selection', 2)
    }
    if (!line) return
    const a = apply(m, line.x1, line.y1)
    const b = apply(m, line.x2, line.y2)
    const from = this.it.toScreen(a.x, a.y)
    const to = this.it.toScreen(b.x, b.y)
    pen.line(from.x, from.y, to.x, to.y, 'selection', 2)
  }
}

const isPhoto = (layer: Layer) =>
  isShape(layer.node.type) &&
  layer.get('fillPaints').some((paint) => paint.visible !== false && isMedia(paint))

/** What an instance has that changes when one of its slots is filled. */
function filling(layer: Layer): Omit<Filled, 'content'> {
  const instance = chain(layer).find((up) => !up.holder) as DocNode
  const { componentPropAssignments, symbolData } = instance.rec
  return { instance, before: { componentPropAssignments, symbolData } }
}

function homesOf(it: EngineInstance, parent: DocNode): Home[] {
  const homes: Home[] = []
  for (let node = parent; node.parent && node.type !== 'CANVAS'; node = node.parent) {
    const isFitted = isSizedByContent(node)
    if (isFitted || isFlow(node.get('stackMode'))) homes.push({ node, box: layerBox(node), isFitted })
  }
  return homes
}

/** Where a layer goes that is dropped at a point: into `target`, unless it is in one of its homes still. */
function homeAt({ parent, homes }: Moved, target: DocNode, { x, y }: Vector): DocNode {
  for (const { node, box, isFitted } of homes) {
    if (x < box.x || y < box.y || x > box.x + box.width || y > box.y + box.height) continue
    // groups take nothing in, but keep their own
    if (isFitted ? node === parent : chain(node).includes(target)) return node
  }
  return target
}
