import { isMedia } from '../../../src/shared/design/paint.ts'
import {
  canContainDesigns,
  isAutoLayoutMode,
  isFrame,
  isShape,
  isSizedByContent,
} from '../../../src/shared/document/layer-kinds.ts'
import {
  extendBox,
  invert,
  multiply,
  transformPoint,
  translation,
} from '../../../src/shared/geometry/matrix.ts'
import { sizingOf } from '../../../src/shared/geometry/sizing.ts'
import type { ChromePen, Gesture, PointerInput } from '../../core-interfaces.ts'
import {
  boundingBoxOnPage,
  canMoveIntoSlot,
  indexesInParents,
  isPositionedByComponent,
  removeEmptyParentGroups,
  withAncestors,
} from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { type DropSlot, hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box, Layer, Matrix, NodeChange, Vector } from '../../layer.ts'
import { fieldsForResize, isWrappingRow, sizingFieldsOf } from '../../layout/edit-in-layout.ts'
import { collapsesWhenEntered } from '../../layout/position-fields.ts'
import { sortByPaintOrder } from '../../scene/page-scenes.ts'
import type { Write } from '../../steps/write.ts'
import { BoardDrag } from '../board-drag.ts'
import { copyInFrontOfOriginals, hasOwnName, latestCopies, nameOfCopy } from '../latest-copies.ts'
import { dropContainerAt } from '../pick-layers.ts'
import { Snapping } from '../snapping.ts'

/**
 * A group or auto layout that contains a dragged layer when the drag begins. It can shrink when the layer is dragged
 * out. So the layer keeps belonging to it as long as the pointer is inside the original `box`.
 */
interface OriginalParent {
  node: DocNode
  box: Box
  /** Whether this is a group, which is always as large as its contents. */
  isFitted: boolean
}

/**
 * The slot content that an instance received during this drag, so that layers can be moved into the slot or copied out
 * of it. Before, the slot showed the component's content. `before` contains the old values of the instance's changed
 * fields, to restore them.
 */
interface OwnSlotContent {
  content: DocNode
  instance: DocNode
  before: Partial<NodeChange>
}

interface MovedLayer {
  source: DocNode
  transform: NodeChange['transform']
  /** The transform that the parent's layout gave the layer when the drag began. */
  laid: Matrix
  /** The transform from the layer to the page when the drag began. */
  matrix: Matrix
  parent: DocNode
  index: number
  positioning: DocNode['rec']['stackPositioning']
  homes: readonly OriginalParent[]
}

/** Drags layers over the page and into other containers. */
export class MoveLayers implements Gesture {
  readonly label = 'Move'
  readonly #write: Write
  readonly #moved: MovedLayer[]
  readonly #sources: readonly DocNode[]
  readonly #box: Box
  /**
   * The largest width and the largest height among the dragged layers. This is the space that they need in an auto
   * layout, which arranges them one after another.
   */
  readonly #largestSize = { width: 0, height: 0 }
  readonly #snap: Snapping
  readonly #board: BoardDrag | null
  #copies: DocNode[] | null = null
  /** The indexes of the copies in the original parents. */
  #places: number[] | null = null
  #dropPosition: { container: Layer; slot: DropSlot } | null = null
  /**
   * The slot under the pointer, if the instance received separate content for it so that the layers can be dropped into
   * the slot.
   */
  #slotUnderPointer: OwnSlotContent | null = null
  /** The slots that were given content of their own because layers in them are being copied. */
  readonly #copiedSlots: OwnSlotContent[] = []
  /**
   * The container to which the layers are only added at the end of the drag. If they were added earlier, this container
   * or the auto layout around it would change its size under the pointer.
   */
  #parentAfterDrag: DocNode | null = null
  readonly #refused = new Map<DocNode, boolean>()
  /** Whether all dragged layers are frames, components or instances. */
  readonly #areAllFrames: boolean
  /** Whether all dragged layers are shapes that are filled with an image or a video. */
  readonly #areAllPhotos: boolean
  /** The auto layouts that positioned the layers when the drag began. */
  readonly #originalAutoLayouts = new Set<Layer>()
  readonly #parents: ReadonlySet<Layer>
  /**
   * Whether the layers belong to a design that is shown at one time of its animation. They then keep their parent and
   * their order, and Alt doesn't copy them.
   */
  readonly #areAnimated: boolean

  constructor(
    readonly it: EngineInstance,
    readonly press: PointerInput,
    refs: readonly string[],
    /**
     * Whether the drag begins as a copy. Layers that a component put into a slot can then be dragged as well, as the
     * originals stay there.
     */
    copying = false,
  ) {
    this.#write = it.steps.begin('gesture', 'Move')
    const given = copying ? this.#prepareSlotLayers(it.layers(refs)) : it.layers(refs)
    const free = given.filter(
      (layer) => !isPositionedByComponent(layer) && !layer.get('locked') && layer.parent,
    ) as DocNode[]
    // layers keep their paint order wherever they are dropped, no matter in which order they were selected
    const layers = sortByPaintOrder(it, free)
    let box: Box | null = null
    const homes = new Map<DocNode, readonly OriginalParent[]>()
    const places = indexesInParents(layers)
    this.#moved = layers.map((source, i) => {
      const own = boundingBoxOnPage(source)
      box = extendBox(box, own)
      this.#largestSize.width = Math.max(this.#largestSize.width, own.width)
      this.#largestSize.height = Math.max(this.#largestSize.height, own.height)
      const parent = source.parent!
      let around = homes.get(parent)
      if (!around) homes.set(parent, (around = layoutAncestorsOf(it, parent)))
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
    this.#areAllFrames = layers.every((layer) => isFrame(layer.node))
    this.#areAllPhotos = layers.every(hasMediaFill)
    this.#parents = new Set(homes.keys())
    const design = it.doc.animation?.design
    this.#areAnimated = layers.some(
      (layer) => layer !== design && withAncestors(layer).some((up) => up === design),
    )
    for (const { parent, positioning } of this.#moved)
      if (positioning !== 'ABSOLUTE' && isAutoLayoutMode(parent.get('stackMode')))
        this.#originalAutoLayouts.add(parent)
    this.#box = box ?? { x: 0, y: 0, width: 0, height: 0 }
    this.#snap = new Snapping(it, layers)
    this.#board = BoardDrag.startIfAllPosts(it, this.#write, layers)
  }

  #prepareSlotLayers(layers: readonly Layer[]): readonly Layer[] {
    const before = layers.map(captureInstanceState)
    const own = hooks.copySlotLayersForEditing(this.it, layers)
    for (const [i, layer] of own.entries()) {
      const content = layer !== layers[i] && withAncestors(layer).find((up) => up.node.rec.isSlotContent)
      if (!content || this.#copiedSlots.some((each) => each.content === content)) continue
      this.#copiedSlots.push({ ...before[i]!, content: content as DocNode })
    }
    if (this.#copiedSlots.length) this.it.updateDerivedState()
    return own
  }

  get cursor() {
    return { kind: this.#copies ? 'MOVE_DUPLICATE' : 'DEFAULT' }
  }

  move(p: PointerInput) {
    const { it } = this
    if (!this.#moved.length) return
    this.#setCopying(p.alt && !this.#areAnimated)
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
    // The originals can't be drop targets. A copy that is dropped onto its original is placed next to it, not inside
    // it.
    if (this.#copies) for (const source of this.#sources) ids.add(source.id)
    this.#parentAfterDrag = null
    // while the space bar is held, layers keep their parent
    const target = it.input?.space || this.#board || this.#areAnimated ? null : this.#target(p, ids)
    this.#dropPosition = null
    this.#snap.setTargetContainer(this.#parentAfterDrag ?? target)
    const held = new Map<DocNode, Matrix>()
    it.doc.draggedLayoutPositions = held
    it.doc.draggedLayers = new Set(nodes)
    let flowing: DocNode | null = null
    for (const [i, start] of this.#moved.entries()) {
      const { parent } = start
      const home = target ? parentForDrop(start, target, p.page) : parent
      const index = home === parent ? (this.#places?.[i] ?? start.index) : Number.POSITIVE_INFINITY
      const node = this.#draggedNodeFor(i, home, index)
      if (node.parent !== home) this.#write.move(node, home, index)
      const isFree = start.positioning === 'ABSOLUTE'
      const flows = !this.#areAnimated && !isFree && isAutoLayoutMode(home.get('stackMode'))
      // in its original parent, a layer stays part of the auto layout; elsewhere it becomes part of one when it is
      // dropped
      const stays = flows && home === parent && !this.#copies
      // Layers in `held` are painted in front of their siblings until the drag ends. This one is
      // written both now and at the end, so it is also repainted both times.
      if (flows && home === parent) held.set(node, start.laid)
      const positioning = flows && !stays ? 'ABSOLUTE' : start.positioning
      const space = home.type === 'CANVAS' ? null : invert(it.doc.pageMatrix(home))
      const onPage = multiply(translation(dx, dy), start.matrix)
      const fields: Partial<NodeChange> = { transform: space ? multiply(space, onPage) : onPage }
      if (node.rec.stackPositioning !== positioning) fields.stackPositioning = positioning
      this.#write.setVisibleFields(node, fields)
      if (flows || (this.#parentAfterDrag && !isFree)) flowing ??= home
    }
    // This has to wait until all layers have left their old positions. Otherwise the last ones would move up into the
    // space of the first.
    if (flowing) {
      it.updateDerivedState()
      const container = this.#parentAfterDrag ?? flowing
      const point = transformPoint(invert(it.doc.pageMatrix(container)), p.page.x, p.page.y)
      const slot = hooks.findDropPosition(container, point, nodes)
      if (slot) this.#dropPosition = { container, slot }
    }
    if (this.#slotUnderPointer && !nodes.some((node) => node.parent === this.#slotUnderPointer!.content))
      this.#restoreSlotUnderPointer()
    this.#board?.move(p.page)
    it.redraw()
  }

  #target(p: PointerInput, moving: ReadonlySet<string>): DocNode | null {
    const { it } = this
    // Mod moves layers into other containers, unless it was held from the start: then it was used to select a nested
    // layer
    const enters = p.primary && !this.press.primary
    const found = dropContainerAt(it, p.page, moving, true, enters ? undefined : this.#isTooSmallFor)
    const flow = withAncestors(found).find((up) => this.#originalAutoLayouts.has(up)) as DocNode | undefined
    // A layer that is dragged within its auto layout changes places with its neighbours. It is only dropped into a
    // neighbour if Mod is pressed.
    if (flow && !enters) return flow
    if (found?.containingInstance && this.carried.every((node) => canMoveIntoSlot(node, found))) {
      const start = captureInstanceState(found)
      if (this.#slotUnderPointer) {
        for (const node of this.carried) this.#write.move(node, it.page!, Number.POSITIVE_INFINITY)
        this.#restoreSlotUnderPointer()
      }
      const content = hooks.getOrCreateSlotContent(it, found)
      if (content) {
        this.#slotUnderPointer = { ...start, content }
        return content
      }
    }
    const target = (found?.containingInstance ? null : found) as DocNode | null
    if (!target) return null
    let refused = this.#refused.get(target)
    if (refused === undefined) {
      // checked for the originals, not their copies: a copied component becomes an instance, and no component may
      // contain an instance of itself
      this.#refused.set(target, (refused = hooks.nestingProblem(this.#sources, target) !== null))
    }
    if (refused) return null
    // a layer that only moves within its group isn't added to the container under the pointer
    const arrives = () => this.#moved.some((start) => parentForDrop(start, target, p.page) === target)
    if (target === flow || !(flow || (collapsesWhenEntered(target) && arrives()))) return target
    this.#parentAfterDrag = target
    return flow ?? it.page
  }

  /**
   * Whether a container is too small for the dragged layers, so that they aren't dropped into it. For example, a card
   * is dropped between the other cards of a row, and a headline not into a button that would cut it off. Slots accept
   * all layers, and photos can be dropped anywhere to be cropped.
   */
  readonly #isTooSmallFor = (layer: Layer): boolean => {
    const { parent, laid } = layer
    if (this.#areAllPhotos || layer.containingInstance || layer.node.rec.isSlotContent) return false
    // designs that are directly on a page or in a section accept layers of any size
    if (!parent || canContainDesigns(parent.node.type) || this.#parents.has(layer)) return false
    const { width, height } = isAutoLayoutMode(layer.get('stackMode')) ? this.#largestSize : this.#box
    const { x, y } = laid.size
    // a long line of text doesn't fit into a button that is higher than the text, but a column grows with its contents
    if (!this.#areAllFrames)
      return width + height > x + y && (width > x || layer.get('stackMode') !== 'VERTICAL')
    return isAutoLayoutMode(parent.get('stackMode')) ? width >= x && height >= y : width > x && height > y
  }

  /**
   * Returns the node that is dragged for a layer. This can be a new copy if a variant is being copied: inside its
   * component set the copy must be another variant, and elsewhere an instance.
   */
  #draggedNodeFor(i: number, home: DocNode, index: number): DocNode {
    const node = this.carried[i]!
    const { source } = this.#moved[i]!
    if (
      !this.#copies ||
      source.type !== 'SYMBOL' ||
      !hooks.instanceFieldsForCopy(source, home) === (node.type === 'SYMBOL')
    )
      return node
    const [copy] = this.#write.copy([source], home, index)
    this.#write.remove(node)
    this.#copies[i] = copy!
    this.it.select(this.#copies.map(({ key }) => key))
    return copy!
  }

  #restoreSlotUnderPointer() {
    const filled = this.#slotUnderPointer!
    this.#slotUnderPointer = null
    this.#empty(filled)
  }

  #empty({ content, instance, before }: OwnSlotContent) {
    this.#write.remove(content)
    this.#write.set(instance, before)
  }

  get carried(): readonly DocNode[] {
    return this.#copies ?? this.#sources
  }

  /**
   * Switches between moving and copying. With Alt, the layers return to their old positions and copies are dragged
   * instead. Without Alt, the copies are removed.
   */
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
      this.#copies = copyInFrontOfOriginals(this.#write, this.#sources)
      this.#sizeCopiesOutsideLayout(this.#copies)
      this.#places = indexesInParents(this.#copies)
      if (it.view.renameDuplicatedLayers)
        for (const copy of this.#copies)
          if (hasOwnName(copy)) this.#write.set(copy, { name: nameOfCopy(copy.rec.name) })
      it.select(this.#copies.map((node) => node.key))
    } else {
      this.#write.removeAll(this.#copies!)
      this.#copies = this.#places = null
      it.select(this.#moved.map(({ source }) => source.key))
    }
    this.#board?.setDraggedPosts(this.carried)
    this.#write.label = on ? 'Duplicate' : 'Move'
    it.updateDerivedState()
    this.#snap.setDraggedLayers(this.carried)
  }

  /**
   * Gives copies the size that the originals have outside their auto layout. The copies were created next to the
   * originals, where the layout would squeeze them.
   */
  #sizeCopiesOutsideLayout(copies: readonly DocNode[]) {
    const flowing = this.#moved.flatMap(({ source, parent, positioning }, i) =>
      positioning !== 'ABSOLUTE' && isAutoLayoutMode(parent.get('stackMode'))
        ? { source, positioning, copy: copies[i]! }
        : [],
    )
    if (!flowing.length) return
    for (const { source } of flowing) this.#write.set(source, { stackPositioning: 'ABSOLUTE' })
    this.it.updateDerivedState()
    for (const { copy } of flowing) this.#write.set(copy, { stackPositioning: 'ABSOLUTE' })
    for (const { source, positioning } of flowing) this.#write.set(source, { stackPositioning: positioning })
  }

  cancel() {
    this.it.doc.draggedLayoutPositions = this.it.doc.draggedLayers = null
  }

  finish() {
    const nodes = this.carried
    if (this.#parentAfterDrag) {
      this.#write.moveNodes(nodes, this.#parentAfterDrag, Number.POSITIVE_INFINITY)
      for (const [i, node] of nodes.entries())
        this.#write.set(node, { stackPositioning: this.#moved[i]!.positioning })
    }
    // the auto layout positions these layers again, so restore what their records said
    else
      for (const { source, transform } of this.#moved)
        if (this.it.doc.draggedLayoutPositions?.has(source)) this.it.doc.setFields(source, { transform })
    this.it.doc.draggedLayoutPositions = this.it.doc.draggedLayers = null
    this.#board?.dropPosts()
    if (this.#copies)
      latestCopies.set(this.it, {
        copies: nodes.map((node) => node.key),
        sources: this.#moved.map(({ source }) => source.key),
      })
    if (this.#dropPosition) {
      const { container, slot } = this.#dropPosition
      for (const [i, node] of nodes.entries())
        this.#write.set(node, { stackPositioning: this.#moved[i]!.positioning, ...slot.fields })
      this.#write.moveNodes(nodes, container as DocNode, slot.index, { keepLocal: true })
    }
    this.#keepFilledWidths()
    removeEmptyParentGroups(new Set(this.#moved.map(({ parent }) => parent)), (group) =>
      this.#write.remove(group),
    )
    // if no copy was dropped into the slot, it shows the content from its component again
    if (this.#copies)
      for (const filled of this.#copiedSlots)
        if (!nodes.some((node) => withAncestors(node).includes(filled.content))) this.#empty(filled)
  }

  /**
   * Keeps the width of layers that filled their row. In a wrapped row they would only get the width that is left next
   * to other layers, which can be almost none.
   */
  #keepFilledWidths() {
    for (const [i, node] of this.carried.entries()) {
      const { parent } = node
      if (!parent || parent === this.#moved[i]!.parent || !isWrappingRow(parent)) continue
      if (sizingOf(sizingFieldsOf(node), sizingFieldsOf(parent), 'x') === 'FILL')
        this.#write.setVisibleFields(node, fieldsForResize(node, node.laid.size, { x: true, y: false }))
    }
  }

  draw(pen: ChromePen) {
    if (this.#parentAfterDrag)
      pen.drawBoxOutline(
        this.it.doc.pageMatrix(this.#parentAfterDrag),
        this.#parentAfterDrag.laid.size,
        'selection',
        2,
      )
    if (this.#board) return this.#board.drawFreeCells(pen)
    const { line, box } = this.#dropPosition?.slot ?? {}
    // while an auto layout determines the position, lines to its edges and to other layers would be misleading
    if (!line && !box) return this.#snap.drawSnapGuides(pen)
    const m = this.it.doc.pageMatrix(this.#dropPosition!.container)
    if (box) {
      const cell = multiply(m, translation(box.x, box.y))
      pen.drawBoxOutline(cell, { x: box.width, y: box.height }, 'selection', 2)
    }
    if (!line) return
    const a = transformPoint(m, line.x1, line.y1)
    const b = transformPoint(m, line.x2, line.y2)
    const from = this.it.toScreen(a.x, a.y)
    const to = this.it.toScreen(b.x, b.y)
    pen.drawLine(from.x, from.y, to.x, to.y, 'selection', 2)
  }
}

const hasMediaFill = (layer: Layer) =>
  isShape(layer.node.type) &&
  layer.get('fillPaints').some((paint) => paint.visible !== false && isMedia(paint))

/**
 * Returns the instance that contains a slot, and the instance's fields that change when it gets separate content for
 * the slot.
 */
function captureInstanceState(layer: Layer): Omit<OwnSlotContent, 'content'> {
  const instance = withAncestors(layer).find((up) => !up.containingInstance) as DocNode
  const { componentPropAssignments, symbolData } = instance.rec
  return { instance, before: { componentPropAssignments, symbolData } }
}

function layoutAncestorsOf(engine: EngineInstance, parent: DocNode): OriginalParent[] {
  const homes: OriginalParent[] = []
  for (let node = parent; node.parent && node.type !== 'CANVAS'; node = node.parent) {
    const isFitted = isSizedByContent(node)
    if (isFitted || isAutoLayoutMode(node.get('stackMode')))
      homes.push({ node, box: boundingBoxOnPage(node), isFitted })
  }
  return homes
}

/**
 * Returns the parent for a layer that is dropped at a point: `target`, unless the point is still in one of the layer's
 * original parents.
 */
function parentForDrop({ parent, homes }: MovedLayer, target: DocNode, { x, y }: Vector): DocNode {
  for (const { node, box, isFitted } of homes) {
    if (x < box.x || y < box.y || x > box.x + box.width || y > box.y + box.height) continue
    // a layer that is dropped in its group stays in the group, but a group doesn't accept other layers
    if (isFitted ? node === parent : withAncestors(node).includes(target)) return node
  }
  return target
}
