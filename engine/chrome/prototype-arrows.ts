import { t } from '../../src/shared/i18n/index.ts'
import { flattenActions } from '../../src/shared/prototype/actions.ts'
import { liveInteractions, triggerShortLabel } from '../../src/shared/prototype/interactions.ts'
import type { EnginePrototypeInteraction, PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { interactionRef, sameInteraction } from '../commands/prototype-links.ts'
import { findLayerByPath } from '../components/inner-layer.ts'
import { isInheritedInteraction } from '../components/write-overrides.ts'
import type { InteractionRef, LinkRef, PointerInput, Press } from '../core-interfaces.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { DragPrototypeLink } from '../input/gestures/prototype-link.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import {
  type Curve,
  curveBetweenBoxes,
  drawArrows,
  isNearCurve,
  pointOn,
  type SideAnchor,
  screenBoxOf,
  sideAnchorsOf,
} from './arrow-curves.ts'
import { createIcon, drawIcon, ICON_RADIUS, type InteractionIcon } from './interaction-icons.ts'
import type { CanvasPen } from './pen.ts'

/**
 * Draws the arrows of a prototype over the page while its interactions are being edited, and handles clicks on them.
 */

interface Arrow {
  layer: Layer
  ref: LinkRef
  interaction: PrototypeInteraction
  curve: Curve
  color: 'prototypeNoodle' | 'prototypeNoodleChangeTo'
}

const HANDLE = 5
/**
 * The label of a prototype's start frame, in CSS pixels. `above`: its distance from the frame, which leaves room for
 * the frame's name.
 */
const FLOW_LABEL = { height: 18, pad: 7, most: 160, above: 42 }
/** How close to a handle a press must be, in CSS pixels. */
const HANDLE_DISTANCE = 8
/** Length of the end of an arrow that can be dragged to another destination, in CSS pixels. */
const DRAGGABLE_END = 12
/**
 * Minimum size on the canvas for a layer to have handles on all sides, in CSS pixels. A smaller layer only has a single
 * handle next to it while it is selected.
 */
const MIN_SIDE_FOR_HANDLES = 16
const SINGLE_HANDLE_DISTANCE = 16

const showsLinks = (it: EngineInstance) => it.view.prototypeLinks && !it.player && !it.mode

// ---------------------------------------------------------------- layers with interactions

const known = new WeakMap<DocNode, { rev: number; sources: readonly Layer[] }>()
const NONE: readonly Layer[] = []

/**
 * Returns the layers below a node, and the node itself, that have interactions or are the start of a prototype. Only
 * searches layers that changed since the last call.
 */
function layersWithInteractions(node: DocNode): readonly Layer[] {
  // don't decode a large file that was just opened
  if (!node.mayHaveTraits(Trait.PROTOTYPED) && node.isUnopened && !node.mayHideTraits(Trait.PROTOTYPED))
    return NONE
  const { prototypeInteractions, prototypeStartingPoint, symbolData } = node.rec
  const own = prototypeInteractions?.length || prototypeStartingPoint ? [node] : NONE
  const isInstance = node.type === 'INSTANCE'
  const changes = isInstance && symbolData?.symbolOverrides?.length
  if (!changes && node.nodes.length === 0) return own
  const before = known.get(node)
  if (before?.rev === node.rev) return before.sources
  const sources: Layer[] = [...own]
  // the arrows of a component's layers are drawn at the component, so for an instance, add only the layers whose
  // interactions it overrides
  if (isInstance) for (const each of overriddenInteractionsIn(node)) sources.push(each)
  // the stored children of an instance are the layers that fill its slots
  for (const child of node.nodes) for (const each of layersWithInteractions(child)) sources.push(each)
  known.set(node, { rev: node.rev, sources })
  return sources
}

const overriddenInteractionsIn = (instance: DocNode): Layer[] =>
  (instance.rec.symbolData?.symbolOverrides ?? []).flatMap(({ prototypeInteractions, guidPath }) =>
    prototypeInteractions?.length ? (findLayerByPath(instance, guidPath?.guids) ?? []) : [],
  )

/** Returns the arrows on the canvas, and icons for the interactions that have none. */
function visibleArrowsAndIcons(engine: EngineInstance): { links: Arrow[]; signs: InteractionIcon[] } {
  const page = engine.shownPage
  const found: Arrow[] = []
  const signs: InteractionIcon[] = []
  for (const layer of page ? layersWithInteractions(page) : NONE) {
    if (layer.node.page !== page && !layer.containingInstance) continue
    let place: Box | null = null
    let unled = 0
    const interactions = liveInteractions(layer.get('prototypeInteractions'))
    for (const [index, interaction] of interactions.entries()) {
      if (isInheritedInteraction(layer, interaction)) continue
      const actions = flattenActions(interaction.actions)
      let isDrawn = false
      for (const [action, { transitionNodeID, navigationType }] of actions.entries()) {
        const target = transitionNodeID && engine.doc.node(guidKey(transitionNodeID))
        if (!target || target.page !== page || target === layer) continue
        isDrawn = true
        place ??= screenBoxOf(engine, layer)
        const curve = curveBetweenBoxes(place, screenBoxOf(engine, target))
        if (!isCurveVisible(engine, curve)) continue
        const color = navigationType === 'SWAP_STATE' ? 'prototypeNoodleChangeTo' : 'prototypeNoodle'
        const ref = { ...interactionRef(layer, index), action, actions: actions.length }
        found.push({ layer, ref, interaction, curve, color })
      }
      if (isDrawn) continue
      place ??= screenBoxOf(engine, layer)
      // the icon would cover a layer this small
      if (Math.min(place.width, place.height) < ICON_RADIUS) continue
      const sign = createIcon(layer, interactionRef(layer, index), actions[0], place, unled++)
      if (isOnCanvas(engine, sign.at)) signs.push(sign)
    }
  }
  return { links: found, signs }
}

const isOnCanvas = ({ viewport }: EngineInstance, { x, y }: Vector) =>
  x >= -ICON_RADIUS &&
  y >= -ICON_RADIUS &&
  x <= viewport.width + ICON_RADIUS &&
  y <= viewport.height + ICON_RADIUS

function isCurveVisible({ viewport }: EngineInstance, curve: Curve): boolean {
  const xs = curve.map(({ x }) => x)
  const ys = curve.map(({ y }) => y)
  const isWide = Math.max(...xs) >= 0 && Math.min(...xs) <= viewport.width
  return isWide && Math.max(...ys) >= 0 && Math.min(...ys) <= viewport.height
}

// ---------------------------------------------------------------- drawing and clicks

/** Returns the layers that show handles for new interactions: the one under the pointer, and the selected one. */
function layersWithLinkHandles(engine: EngineInstance): Layer[] {
  if (engine.readOnly || engine.tool !== 'MOVE') return []
  const refs = [
    ...(engine.hover ? [engine.hover] : []),
    ...(engine.shownSelection.length === 1 ? engine.shownSelection : []),
  ]
  return engine.layers([...new Set(refs)]).filter((layer) => layer.node.type !== 'SECTION')
}

const linkHandles = (engine: EngineInstance) =>
  layersWithLinkHandles(engine).flatMap((layer) => {
    const box = screenBoxOf(engine, layer)
    if (Math.min(box.width, box.height) >= MIN_SIDE_FOR_HANDLES)
      return sideAnchorsOf(box).map((side) => ({ ...side, layer, stem: 0 }))
    if (!engine.shownSelection.includes(layer.id)) return []
    const [{ at, out }] = sideAnchorsOf(box) as [SideAnchor]
    return [{ at: { x: at.x + SINGLE_HANDLE_DISTANCE, y: at.y }, out, layer, stem: SINGLE_HANDLE_DISTANCE }]
  })

/**
 * Maximum number of arrows that are antialiased in every frame if the CPU renders the canvas. If there are more, they
 * only get smooth edges once the view has been still for `REST_MS`.
 */
const MAX_SMOOTH_ARROWS = 40
const REST_MS = 150
const frames = new WeakMap<EngineInstance, { at: number; smooth: boolean }>()

function shouldAntialiasArrows({ instance: engine, room }: CanvasPen, arrowCount: number): boolean {
  const at = performance.now()
  const last = frames.get(engine)
  const smooth = !room || arrowCount <= MAX_SMOOTH_ARROWS || !last || at - last.at >= REST_MS
  frames.set(engine, { at, smooth })
  return smooth
}

export function linksNextFrame(it: EngineInstance): number | null {
  const last = frames.get(it)
  return last && !last.smooth && showsLinks(it) ? Math.max(0, REST_MS - (performance.now() - last.at)) : null
}

/**
 * Whether an arrow is highlighted. If an interaction is open in the panel, all of its arrows are highlighted. If the
 * user has clicked an arrow, only this arrow is highlighted.
 */
const isHighlighted = ({ link }: EngineInstance, ref: LinkRef) =>
  sameInteraction(link, ref) && !(link && 'action' in link && link.action !== ref.action)

export function drawPrototypeLinks(pen: CanvasPen) {
  const it = pen.instance
  if (!showsLinks(it)) return
  const quiet: Curve[] = []
  const strong: Record<Arrow['color'], Curve[]> = { prototypeNoodle: [], prototypeNoodleChangeTo: [] }
  const open: Curve[] = []
  const labelled: Arrow[] = []
  const refs = it.shownSelection
  const { links: all, signs } = visibleArrowsAndIcons(it)
  for (const link of all) {
    const { layer, ref, curve, color } = link
    if (refs.includes(layer.id)) labelled.push(link)
    if (isHighlighted(it, ref)) open.push(curve)
    else if (!refs.length || refs.includes(layer.id)) strong[color].push(curve)
    else quiet.push(curve)
  }
  const smooth = shouldAntialiasArrows(pen, all.length)
  drawArrows(pen, quiet, 'prototypeNoodleQuiet', 2, smooth)
  drawArrows(pen, strong.prototypeNoodle, 'prototypeNoodle', 2, smooth)
  drawArrows(pen, strong.prototypeNoodleChangeTo, 'prototypeNoodleChangeTo', 2, smooth)
  drawArrows(pen, open, 'prototypeNoodle', 3)
  for (const sign of signs) {
    const isQuiet = refs.length > 0 && !refs.includes(sign.layer.id)
    drawIcon(
      pen,
      sign,
      isQuiet ? 'prototypeNoodleQuiet' : 'prototypeNoodle',
      sameInteraction(it.link, sign.ref),
    )
  }
  drawFlowNames(pen)
  if (it.input?.gesture) return
  for (const { interaction, curve } of labelled) {
    const { x, y } = pointOn(curve, 0.5)
    // the cast is safe: interactions in schema and engine form differ only in the type of their ids
    const text = t(triggerShortLabel(interaction as EnginePrototypeInteraction))
    drawFlowLabel(pen, text, x - (pen.measure(text) + 2 * FLOW_LABEL.pad) / 2, y - FLOW_LABEL.height / 2)
  }
  for (const { at, stem } of linkHandles(it)) {
    if (stem) pen.drawLine(at.x - stem, at.y, at.x, at.y, 'prototypeNoodle')
    pen.drawCircle(at.x, at.y, HANDLE, 'handleFill', 'prototypeNoodle')
  }
}

/** Draws the names of prototype flows above the names of their start frames. */
function drawFlowNames(pen: CanvasPen) {
  const it = pen.instance
  const page = it.shownPage
  for (const layer of page ? layersWithInteractions(page) : NONE) {
    const name = layer.containingInstance ? undefined : layer.get('prototypeStartingPoint')?.name
    if (!name) continue
    const { x, y, width, height } = screenBoxOf(it, layer)
    if (x > it.viewport.width || x + width < 0 || y - FLOW_LABEL.above > it.viewport.height || y + height < 0)
      continue
    drawFlowLabel(pen, name, x, y - FLOW_LABEL.above)
  }
}

function drawFlowLabel(pen: CanvasPen, name: string, x: number, y: number) {
  const text = pen.truncateToWidth(name, FLOW_LABEL.most)
  const width = pen.measure(text) + 2 * FLOW_LABEL.pad
  pen.drawRect({ x, y, width, height: FLOW_LABEL.height }, 'prototypeNoodle', null, FLOW_LABEL.height / 2)
  pen.drawText(text, x + FLOW_LABEL.pad, Math.round(y) + 13, 'prototypeLabelText')
}

const handleAt = (it: EngineInstance, { x, y }: PointerInput) =>
  linkHandles(it).find(({ at }) => Math.hypot(at.x - x, at.y - y) <= HANDLE_DISTANCE)

function findArrowAndIconAt(engine: EngineInstance, p: PointerInput) {
  const { links: all, signs } = visibleArrowsAndIcons(engine)
  return {
    sign: signs.findLast(({ at }) => Math.hypot(at.x - p.x, at.y - p.y) <= ICON_RADIUS),
    link: all.findLast(({ curve }) => isNearCurve(curve, p)),
  }
}

export function cursorOverLinks(p: PointerInput, engine: EngineInstance) {
  if (!showsLinks(engine)) return null
  const { sign, link } = findArrowAndIconAt(engine, p)
  return sign || link || handleAt(engine, p) ? { kind: 'DEFAULT' } : null
}

/** Selects a layer and opens one of its interactions in the panel, next to this position on the canvas. */
function selectInteraction(
  engine: EngineInstance,
  layer: Layer,
  ref: InteractionRef,
  { x, y }: Vector,
  labelSize = 0,
) {
  engine.selectAsUser([layer.id])
  engine.link = ref
  engine.emit({
    type: 'PROTOTYPE_CONNECTION_SELECTED',
    node: layer.id,
    index: ref.index,
    label: { x: x - labelSize / 2, y: y - labelSize / 2, width: labelSize, height: labelSize },
  })
}

/**
 * Handles a press on the arrows and handles of a prototype:
 * - dragging a handle creates an interaction
 * - clicking an arrow selects its interaction
 * - dragging the end of an arrow changes its destination
 */
export function linkPressHandlers(p: PointerInput, engine: EngineInstance): Press | null {
  if (!showsLinks(engine) || engine.tool !== 'MOVE') return null
  const mayWrite = !engine.readOnly && engine.steps.open === null
  const { sign, link } = findArrowAndIconAt(engine, p)
  const isEnd = !!link && Math.hypot(link.curve[3].x - p.x, link.curve[3].y - p.y) <= DRAGGABLE_END
  const handle = mayWrite ? handleAt(engine, p) : null
  // an arrow may end where its destination has a handle; the press then goes to the arrow, unless the destination is
  // selected
  if (handle && !(isEnd && !engine.shownSelection.includes(handle.layer.id)))
    return {
      drag: () => new DragPrototypeLink(engine, handle.layer, null, handle),
      // the handles may cover a small layer completely, so a click on them selects it
      click: ({ shift }) => engine.selectAsUser([...(shift ? engine.selection : []), handle.layer.id]),
    }
  if (sign) return { click: () => selectInteraction(engine, sign.layer, sign.ref, sign.at, 2 * ICON_RADIUS) }
  if (!link) {
    engine.link = null
    return null
  }
  const { layer, ref, curve } = link
  return {
    // dragging any other part of the arrow moves the layers below it
    ...(mayWrite &&
      isEnd && {
        drag: () => new DragPrototypeLink(engine, layer, ref, { at: curve[0], out: startDirectionOf(curve) }),
      }),
    click: () => selectInteraction(engine, layer, ref, pointOn(curve, 0.5)),
  }
}

function startDirectionOf([from, bend]: Curve): Vector {
  const length = Math.hypot(bend.x - from.x, bend.y - from.y) || 1
  return { x: (bend.x - from.x) / length, y: (bend.y - from.y) / length }
}
