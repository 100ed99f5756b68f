import { createActionOfKind } from '../../../src/shared/prototype/actions.ts'
import { liveInteractions, replaceLiveInteractions } from '../../../src/shared/prototype/interactions.ts'
import { isScreen } from '../../../src/shared/prototype/screens.ts'
import type { PrototypeAction, PrototypeInteraction } from '../../../src/shared/schema/index.ts'
import { curveBetweenBoxes, curveBetweenSides, drawArrows, screenBoxOf } from '../../chrome/arrow-curves.ts'
import type { CanvasPen } from '../../chrome/pen.ts'
import { changePrototypeLink } from '../../commands/prototype-links.ts'
import type { ChromePen, Gesture, LinkRef, PointerInput } from '../../core-interfaces.ts'
import { visibleKindOf, withAncestors } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer, Vector } from '../../layer.ts'
import type { Write } from '../../steps/write.ts'
import { pickTopmostLayer } from '../pick-layers.ts'

interface Target {
  node: DocNode
  /** Whether the target is another variant of the component set that contains the source layer. */
  variant: boolean
}

/**
 * Drags an arrow from a layer to the screen that a click on the layer opens in the prototype. Creates an interaction,
 * or changes the destination of an existing one.
 */
export class DragPrototypeLink implements Gesture {
  readonly label: string
  readonly #write: Write
  #target: Target | null = null
  #at: Vector

  constructor(
    readonly it: EngineInstance,
    readonly source: Layer,
    /** The existing arrow whose destination changes, or null for a new interaction. */
    readonly link: LinkRef | null,
    readonly side: { at: Vector; out: Vector },
  ) {
    this.label = link === null ? 'Add interaction' : 'Edit destination'
    this.#at = side.at
    this.#write = it.steps.begin('gesture', this.label)
  }

  move(p: PointerInput) {
    this.#at = p
    this.#target = linkTargetAt(this.it, this.source, p)
    this.it.redraw()
  }

  finish() {
    const { it, source, link } = this
    const target = this.#target
    if (link) {
      // if the arrow is dropped on nothing, its action no longer has a destination
      changePrototypeLink(this.#write, source, link, (action) => target && redirectAction(action, target))
      if (!target) it.link = null
      return
    }
    if (!target) return it.selectAsUser([source.id])
    const added: PrototypeInteraction = {
      id: it.doc.newGuid(),
      stateManagementVersion: 1,
      event: { interactionType: 'ON_CLICK' },
      actions: [createActionTo(target)],
    }
    const stored = source.get('prototypeInteractions')
    const next = replaceLiveInteractions(stored, [...liveInteractions(stored), added])
    this.#write.setVisibleFields(source, { prototypeInteractions: next ?? undefined })
    it.selectAsUser([source.id])
    it.emit({ type: 'PROTOTYPE_CONNECTED', refs: [source.id] })
  }

  draw(pen: ChromePen) {
    const { it, side, source } = this
    const target = this.#target?.node
    if (target) pen.drawBoxOutline(it.doc.pageMatrix(target), target.laid.size, 'prototypeNoodle', 2)
    const curve = target
      ? curveBetweenBoxes(screenBoxOf(it, source), screenBoxOf(it, target))
      : curveBetweenSides(side, { at: this.#at, out: { x: -side.out.x, y: -side.out.y } })
    drawArrows(pen as CanvasPen, [curve], 'prototypeNoodle')
  }
}

/**
 * Returns an action that opens the target screen or variant. `createActionOfKind` returns actions in the form that
 * pages use, where ids are text. No conversion is needed here, because the action that it returns contains no ids yet.
 */
function createActionTo({ node, variant }: Target): PrototypeAction {
  const action = createActionOfKind(variant ? 'CHANGE_TO' : 'NAVIGATE') as PrototypeAction
  return { ...action, transitionNodeID: node.guid }
}

function redirectAction(action: PrototypeAction, target: Target): PrototypeAction {
  const isVariant = action.navigationType === 'SWAP_STATE'
  if (isVariant !== target.variant) return createActionTo(target)
  // remove the link to another file, from which the layer was pasted
  const { connectionURL: _, ...rest } = action
  return { ...rest, transitionNodeID: target.node.guid }
}

const isVariant = (layer: Layer) => layer.parent?.get('isStateGroup') === true

/**
 * Returns the screen under the pointer. If the source is in a variant, another variant of the same set is possible as
 * well.
 */
function linkTargetAt(engine: EngineInstance, source: Layer, p: PointerInput): Target | null {
  const way = pickTopmostLayer(engine, p.page)?.chain ?? []
  const around = withAncestors(source)
  const own = around.find(isVariant)
  const variant = own && way.find((layer) => isVariant(layer) && layer.parent === own.parent && layer !== own)
  if (variant) return { node: variant.node, variant: true }
  const screen = way.find((layer) => isScreen(visibleKindOf(layer), layer.parent?.node.type))
  return screen && !around.includes(screen) ? { node: screen.node, variant: false } : null
}
