import { t } from '../../src/shared/i18n/index.ts'
import { allActions } from '../../src/shared/prototype/actions.ts'
import { liveInteractions, triggerShortLabel } from '../../src/shared/prototype/interactions.ts'
import type { EnginePrototypeInteraction, PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { interactionRef, sameInteraction } from '../commands/links.ts'
import type { DocNode } from '../doc/node.ts'
import { LinkDrag } from '../input/gestures/link.ts'
import type { EngineInstance } from '../instance.ts'
import type { LinkRef, PointerInput, Press } from '../kernel.ts'
import type { Layer, Vector } from '../layer.ts'
import { between, type Curve, drawCurves, isNear, onCanvas, pointOn, sidesOf } from './link-curves.ts'
import type { CanvasPen } from './pen.ts'

/** What leads from layer to layer in a prototype, drawn over the page while people work on that. */

interface Link {
  node: DocNode
  ref: LinkRef
  interaction: PrototypeInteraction
  curve: Curve
  color: 'prototypeNoodle' | 'prototypeNoodleChangeTo'
}

const HANDLE = 5
/** `above`: over a frame's own name. */
const PILL = { height: 18, pad: 7, most: 160, above: 42 }
/** A handle is taken within this distance. */
const GRAB = 8
/** A link is led elsewhere by so much of its end. */
const END = 12
/** Smaller layers have no room for handles on the canvas. */
const LEAST_SIDE = 16

const isOn = (it: EngineInstance) => it.view.prototypeLinks && !it.player && !it.mode

// ---------------------------------------------------------------- where links begin

const known = new WeakMap<DocNode, { rev: number; sources: readonly DocNode[] }>()
const NONE: readonly DocNode[] = []

/** The layers with interactions or flows in a layer; only what changed since the last time is looked through. */
function sourcesIn(node: DocNode): readonly DocNode[] {
  const { prototypeInteractions, prototypeStartingPoint } = node.rec
  const own = prototypeInteractions?.length || prototypeStartingPoint ? [node] : NONE
  // what instances show has its links where the component stands
  if (node.type === 'INSTANCE' || node.children.length === 0) return own
  const before = known.get(node)
  if (before?.rev === node.rev) return before.sources
  const sources = [...own]
  for (const child of node.children) for (const each of sourcesIn(child.node)) sources.push(each)
  known.set(node, { rev: node.rev, sources })
  return sources
}

function links(it: EngineInstance): Link[] {
  const page = it.shownPage
  const found: Link[] = []
  if (!page) return found
  for (const node of sourcesIn(page)) {
    if (node.page !== page) continue
    const interactions = liveInteractions(node.rec.prototypeInteractions)
    for (const [index, interaction] of interactions.entries()) {
      const actions = allActions(interaction.actions)
      for (const [action, { transitionNodeID, navigationType }] of actions.entries()) {
        const target = transitionNodeID && it.doc.node(guidKey(transitionNodeID))
        if (!target || target.page !== page || target === node) continue
        const curve = between(onCanvas(it, node), onCanvas(it, target))
        if (!isSeen(it, curve)) continue
        const color = navigationType === 'SWAP_STATE' ? 'prototypeNoodleChangeTo' : 'prototypeNoodle'
        const ref = { ...interactionRef(node, index), action, actions: actions.length }
        found.push({ node, ref, interaction, curve, color })
      }
    }
  }
  return found
}

function isSeen({ viewport }: EngineInstance, curve: Curve): boolean {
  const xs = curve.map(({ x }) => x)
  const ys = curve.map(({ y }) => y)
  const isWide = Math.max(...xs) >= 0 && Math.min(...xs) <= viewport.width
  return isWide && Math.max(...ys) >= 0 && Math.min(...ys) <= viewport.height
}

// ---------------------------------------------------------------- on the canvas

/** The layer that new links can be pulled from: the one under the pointer, else the selected one. */
function pullable(it: EngineInstance): Layer[] {
  if (it.readOnly || it.tool !== 'MOVE') return []
  const refs = [...(it.hover ? [it.hover] : []), ...(it.shownSelection.length === 1 ? it.shownSelection : [])]
  return it.layers([...new Set(refs)]).filter((layer) => !layer.holder && layer.node.type !== 'SECTION')
}

const handles = (it: EngineInstance) =>
  pullable(it).flatMap((layer) => {
    const box = onCanvas(it, layer)
    if (Math.min(box.width, box.height) < LEAST_SIDE) return []
    return sidesOf(box).map((side) => ({ ...side, layer }))
  })

/** All links of the interaction whose details are open, or the one that was chosen. */
const isOpen = ({ link }: EngineInstance, ref: LinkRef) =>
  sameInteraction(link, ref) && !(link && 'action' in link && link.action !== ref.action)

export function drawLinks(pen: CanvasPen) {
  const it = pen.instance
  if (!isOn(it)) return
  const quiet: Curve[] = []
  const strong: Record<Link['color'], Curve[]> = { prototypeNoodle: [], prototypeNoodleChangeTo: [] }
  const open: Curve[] = []
  const labelled: Link[] = []
  const refs = it.shownSelection
  for (const link of links(it)) {
    const { node, ref, curve, color } = link
    if (refs.includes(node.key)) labelled.push(link)
    if (isOpen(it, ref)) open.push(curve)
    else if (!refs.length || refs.includes(node.key)) strong[color].push(curve)
    else quiet.push(curve)
  }
  drawCurves(pen, quiet, 'prototypeNoodleQuiet')
  drawCurves(pen, strong.prototypeNoodle, 'prototypeNoodle')
  drawCurves(pen, strong.prototypeNoodleChangeTo, 'prototypeNoodleChangeTo')
  drawCurves(pen, open, 'prototypeNoodle', 3)
  drawFlows(pen)
  if (it.input?.gesture) return
  for (const { interaction, curve } of labelled) {
    const { x, y } = pointOn(curve, 0.5)
    // documents and pages name triggers alike; only ids differ
    const text = t(triggerShortLabel(interaction as EnginePrototypeInteraction))
    drawPill(pen, text, x - (pen.measure(text) + 2 * PILL.pad) / 2, y - PILL.height / 2)
  }
  for (const { at } of handles(it)) pen.dot(at.x, at.y, HANDLE, 'handleFill', 'prototypeNoodle')
}

/** The names of flows, over those of their frames. */
function drawFlows(pen: CanvasPen) {
  const it = pen.instance
  const page = it.shownPage
  for (const node of page ? sourcesIn(page) : NONE) {
    const name = node.rec.prototypeStartingPoint?.name
    if (!name) continue
    const { x, y, width, height } = onCanvas(it, node)
    if (x > it.viewport.width || x + width < 0 || y - PILL.above > it.viewport.height || y + height < 0)
      continue
    drawPill(pen, name, x, y - PILL.above)
  }
}

function drawPill(pen: CanvasPen, name: string, x: number, y: number) {
  const text = pen.fitted(name, PILL.most)
  const width = pen.measure(text) + 2 * PILL.pad
  pen.rect({ x, y, width, height: PILL.height }, 'prototypeNoodle', null, PILL.height / 2)
  pen.text(text, x + PILL.pad, Math.round(y) + 13, 'prototypeLabelText')
}

const handleAt = (it: EngineInstance, { x, y }: PointerInput) =>
  handles(it).find(({ at }) => Math.hypot(at.x - x, at.y - y) <= GRAB)

const linkAt = (it: EngineInstance, p: PointerInput) => links(it).findLast(({ curve }) => isNear(curve, p))

export const hoverLinks = (p: PointerInput, it: EngineInstance) =>
  isOn(it) && (handleAt(it, p) || linkAt(it, p)) ? { kind: 'DEFAULT' } : null

/** A handle pulls a new link out of its layer; a link is chosen, or led elsewhere by its end. */
export function pressLinks(p: PointerInput, it: EngineInstance): Press | null {
  if (!isOn(it) || it.tool !== 'MOVE') return null
  const mayWrite = !it.readOnly && it.steps.open === null
  const handle = mayWrite ? handleAt(it, p) : null
  if (handle) return { drag: () => new LinkDrag(it, handle.layer.node, null, handle) }
  const link = linkAt(it, p)
  if (!link) {
    it.link = null
    return null
  }
  const { node, ref, curve } = link
  const isEnd = Math.hypot(curve[3].x - p.x, curve[3].y - p.y) <= END
  return {
    // anywhere else a drag means the layers or the ground that the link crosses
    ...(mayWrite &&
      isEnd && { drag: () => new LinkDrag(it, node, ref, { at: curve[0], out: outOf(curve) }) }),
    click: () => {
      it.choose([node.key])
      it.link = ref
      const { x, y } = pointOn(curve, 0.5)
      it.raise({
        type: 'PROTOTYPE_CONNECTION_SELECTED',
        node: node.key,
        index: ref.index,
        label: { x, y, width: 0, height: 0 },
      })
    },
  }
}

function outOf([from, bend]: Curve): Vector {
  const length = Math.hypot(bend.x - from.x, bend.y - from.y) || 1
  return { x: (bend.x - from.x) / length, y: (bend.y - from.y) / length }
}
