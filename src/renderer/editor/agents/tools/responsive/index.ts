import type { NodeRecord, WrittenFields } from '../../../../../../engine/index.ts'
import { OK } from '../../../../../../engine/index.ts'
import { layerTypeForAgents } from '../../../../../shared/agents/schema/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { isGroup, isInstance } from '../../../../../shared/document/layer-kinds.ts'
import { withVisibleStyle } from '../../../../../shared/text/visible-styles.ts'
import { numberInRange, rejectCall, requireLayer, type ToolEnv } from '../../calls/tool-env.ts'
import { reorderChildren } from '../child-order.ts'
import type { LayerTree } from '../reading/trees.ts'
import { runEngineCommandOrThrow } from '../run-engine.ts'
import { summarizeLayer } from '../summaries.ts'
import { findTextsToFillWidth } from './column-texts.ts'
import { isIndivisibleGraphic } from './drawings.ts'
import { fieldsToFillWidth, planVariant, type VariantPlan } from './plan.ts'
import { boxOf } from './reading-order.ts'
import { findShapeGroups } from './shape-groups.ts'
import { describeLostVariables, readVariableUses } from './variable-uses.ts'

type Engine = ToolEnv['ed']['engine']

const COPY_DISTANCE = 120
const MAX_DETACH_ROUNDS = 6

const deviceLabel = (width: number) => (width <= 480 ? 'Mobile' : width <= 1024 ? 'Tablet' : String(width))

/**
 * Reads a frame with everything inside it. The layers inside instances are included only if `withInstanceLayers` is
 * set.
 */
function readTree(engine: Engine, id: string, withInstanceLayers = false): LayerTree {
  const known = new Map<string, LayerTree>()
  for (const node of engine.readNodes([id], { subtree: true })) {
    if (node.derived && !withInstanceLayers) continue
    const tree: LayerTree = { node: withVisibleStyle(node), children: [] }
    known.set(node.guid, tree)
    if (node.guid !== id) known.get(node.parentIndex?.guid ?? '')?.children.push(tree)
  }
  return known.get(id) ?? rejectCall("The frame couldn't be adapted.")
}

function* wideInstances(tree: LayerTree, width: number): Generator<string> {
  if (isInstance(tree.node) && boxOf(tree.node).width > width) yield tree.node.guid
  else for (const each of tree.children) yield* wideInstances(each, width)
}

/** Space to the left and right of a design on a phone, both together, in px. */
const SIDE_PADDING = 2 * 24

/**
 * Checks whether an instance still works at a smaller width without being detached from its component. That is possible
 * if it is a column with enough space. Returns the texts that must then fill the column, or null if the instance must
 * be detached.
 */
function textsThatMustFill(engine: Engine, id: string, width: number): LayerTree[] | null {
  const tree = readTree(engine, id, true)
  return tree.node.stackMode === 'VERTICAL' ? findTextsToFillWidth(tree, width - SIDE_PADDING) : null
}

/**
 * Detaches instances that are too wide. Their component was designed for the old width, and the layers of an instance
 * can't be rearranged.
 */
function detachWideInstances(env: ToolEnv, id: string, maxWidth: number, notes: string[]): LayerTree {
  const { engine } = env.ed
  let tree = readTree(engine, id)
  for (let round = 0; round < MAX_DETACH_ROUNDS; round++) {
    const refs = [...wideInstances(tree, maxWidth)].filter(
      (each) => !textsThatMustFill(engine, each, maxWidth),
    )
    if (refs.length === 0) break
    runEngineCommandOrThrow(env, 'DETACH_INSTANCE', { refs })
    notes.push(`detached ${refs.length} instance${refs.length === 1 ? '' : 's'} wider than ${maxWidth}`)
    tree = readTree(engine, id)
  }
  const texts = [...wideInstances(tree, maxWidth)].flatMap(
    (each) => textsThatMustFill(engine, each, maxWidth) ?? [],
  )
  if (texts.length === 0) return tree
  makeTextsFillColumns(engine, texts)
  return readTree(engine, id)
}

function makeTextsFillColumns(engine: Engine, texts: readonly LayerTree[]) {
  const columns = new Map(
    engine
      .readNodes([...new Set(texts.map(({ node }) => node.parentIndex!.guid!))])
      .map((node) => [node.guid, node]),
  )
  const writes = texts.map(({ node }) => ({
    refs: [node.guid],
    fields: fieldsToFillWidth(node, columns.get(node.parentIndex!.guid!)!) as WrittenFields,
  }))
  // These texts now fill the column, so the column's width can no longer depend on them. Give it a fixed width.
  const widths = [...columns.values()].map((column) => ({
    refs: [column.guid],
    fields: { stackCounterSizing: 'FIXED' } as WrittenFields,
  }))
  const status = engine.setEach([...widths, ...writes])
  if (status !== OK) rejectCall(`The frame couldn't be adapted (status ${status}).`)
}

function* wideGroups(tree: LayerTree, width: number): Generator<string> {
  if (isInstance(tree.node)) return
  if (isGroup(tree.node) && boxOf(tree.node).width > width) yield tree.node.guid
  for (const each of tree.children) yield* wideGroups(each, width)
}

/** Converts wide groups into frames. A group is always as large as its contents, so it couldn't become narrower. */
function convertWideGroupsToFrames(env: ToolEnv, tree: LayerTree, maxWidth: number): LayerTree {
  const refs = [...wideGroups(tree, maxWidth)]
  if (refs.length === 0) return tree
  runEngineCommandOrThrow(env, 'CONVERT_TO_FRAME', { refs })
  return readTree(env.ed.engine, tree.node.guid)
}

/**
 * Finds shapes with other layers on them, such as a button with its label, and puts each group into a new frame. Only
 * applies where layers were placed by hand. Returns the ids of the new frames.
 */
function wrapShapeGroupsInFrames(env: ToolEnv, tree: LayerTree): Set<string> {
  const made = new Set<string>()
  const visit = (each: LayerTree) => {
    if (isInstance(each.node) || (each !== tree && isIndivisibleGraphic(each))) return
    each.children.forEach(visit)
    const frames = new Map<string, string>()
    for (const { id, name, layers } of findShapeGroups(each)) {
      const refs = layers.map((layer) => frames.get(layer) ?? layer)
      const [frame] = runEngineCommandOrThrow(env, 'FRAME_SELECTION', { refs })
      if (!frame) continue
      env.ed.engine.setProps([frame], { name })
      frames.set(id, frame)
      made.add(frame)
    }
  }
  visit(tree)
  return made
}

/**
 * Returns the outermost layer around a design, and the page or section that contains this layer. A copy can be placed
 * there without changing any auto layout.
 */
function findOutermostAncestor(engine: Engine, node: NodeRecord): { top: NodeRecord; home: string } {
  let top = node
  for (;;) {
    const home = top.parentIndex?.guid ?? ''
    const parent = engine.readNode(home)
    if (!parent || parent.type === 'CANVAS' || parent.type === 'SECTION') return { top, home }
    top = parent
  }
}

function duplicateAsFrame(env: ToolEnv, source: NodeRecord, notes: string[]): string {
  const { engine } = env.ed
  engine.setSelection([source.guid])
  runEngineCommandOrThrow(env, 'DUPLICATE', { refs: [source.guid] })
  const [copy] = engine.getSelection().refs
  if (!copy || copy === source.guid) return rejectCall("The frame couldn't be duplicated")
  if (source.type === 'SECTION') runEngineCommandOrThrow(env, 'CONVERT_TO_FRAME', { refs: [copy] })
  else if (engine.readNode(copy, { fields: [] })?.type === 'INSTANCE') {
    runEngineCommandOrThrow(env, 'DETACH_INSTANCE', { refs: [copy] })
    notes.push('detached the instance copy')
  }
  return engine.getSelection().refs[0] ?? copy
}

function applyPlan(env: ToolEnv, { writes, orders, backs, scales }: VariantPlan) {
  const { engine } = env.ed
  for (const { id, factor } of scales) runEngineCommandOrThrow(env, 'SCALE_LAYERS', { refs: [id], factor })
  for (const { parent, before, after } of orders) reorderChildren(engine, parent, before, after)
  const status = engine.setEach(
    writes.map(({ id, fields }) => ({ refs: [id], fields: fields as WrittenFields })),
  )
  if (status !== OK) rejectCall(`The frame couldn't be adapted (status ${status}).`)
  if (backs.length === 0) return
  const around = new Set(backs.map(({ parent }) => parent))
  const sizes = new Map(
    engine.readNodes([...around], { fields: ['size'] }).map((node) => [node.guid, node.size]),
  )
  engine.setEach(
    backs.map(({ id, parent }) => ({
      refs: [id],
      fields: {
        size: sizes.get(parent),
        transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
        horizontalConstraint: 'STRETCH',
        verticalConstraint: 'STRETCH',
      } as WrittenFields,
    })),
  )
}

/**
 * Moves the copy to the right of the original. If other layers are there already, such as copies for other widths, it
 * moves further to the right.
 */
function placeNextToOriginal(engine: Engine, copyId: string, parentId: string, original: NodeRecord) {
  const copy = engine.readNode(copyId, { fields: ['size', 'transform'] })!
  const ids = engine.readNode(parentId, { fields: [], childIds: true })?.childIds ?? []
  const others = engine
    .readNodes(
      ids.filter((each) => each !== copyId && each !== original.guid),
      { fields: ['size', 'transform'] },
    )
    .map(boxOf)
  const { y, width, height } = boxOf(copy)
  let x = boxOf(original).x + boxOf(original).width + COPY_DISTANCE
  for (;;) {
    const covered = others.filter(
      (box) => box.x < x + width && box.x + box.width > x && box.y < y + height && box.y + box.height > y,
    )
    if (covered.length === 0) break
    x = Math.max(...covered.map((box) => box.x + box.width)) + COPY_DISTANCE
  }
  engine.setProps([copyId], { transform: { ...copy.transform!, m02: x } })
}

/**
 * Runs the tool `create_responsive_variant`: copies a design, adapts the copy to another screen width, and places it
 * next to the original.
 */
export function createResponsiveVariantTool(
  env: ToolEnv,
  args: Readonly<Record<string, unknown>>,
): ToolResult {
  const { engine } = env.ed
  const source = requireLayer(env, args.nodeId)
  const { guid, type } = source
  const isFrame =
    (type === 'FRAME' && !isGroup(source)) || ['SYMBOL', 'INSTANCE', 'SECTION'].includes(type ?? '')
  if (!isFrame || source.isStateGroup) rejectCall(`${guid} is a ${layerTypeForAgents(source)}: pick a frame`)
  const width = Math.round(numberInRange(args.width, 200, 4000, 390))
  const called = source.name || 'Frame'
  const name =
    typeof args.name === 'string' && args.name.trim() ? args.name.trim() : `${called} — ${deviceLabel(width)}`
  const notes: string[] = []
  const copy = env.write('Responsive variant', () => {
    const id = duplicateAsFrame(env, source, notes)
    const { top, home } = findOutermostAncestor(engine, source)
    if (engine.readNode(id, { fields: ['parentIndex'] })?.parentIndex?.guid !== home)
      engine.moveNodes([id], home, Number.MAX_SAFE_INTEGER)
    engine.setProps([id], { name })
    const tree = convertWideGroupsToFrames(env, detachWideInstances(env, id, width, notes), width)
    const grounds = wrapShapeGroupsInFrames(env, tree)
    const plan = planVariant(grounds.size > 0 ? readTree(engine, id) : tree, width, grounds)
    const transform = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: boxOf(top).y }
    const root = plan.writes[0]!
    Object.assign(root.fields, { transform, stackPositioning: 'AUTO' })
    const followed = readVariableUses(
      engine,
      plan.writes.map((each) => each.id),
    )
    applyPlan(env, plan)
    plan.notes.push(...describeLostVariables(engine, followed))
    placeNextToOriginal(engine, id, home, top)
    notes.push(`copied "${called}" to the right, ${width} wide`, ...plan.notes)
    return id
  }, [guid])
  return {
    ...createTextResult({
      created: summarizeLayer(requireLayer(env, copy)),
      changes: notes,
      next: 'Check it with get_screenshot, then refine with update_nodes / set_auto_layout.',
    }),
    touched: [copy],
  }
}
