/*
 * Changes layers that exist already: edits, deletes, copies, moves them and gives them auto
 * layout. Each tool checks the form of its arguments first and then makes its changes inside one
 * `env.write`, so a malformed call fails before the document is touched. The engine may do less
 * than it was asked, so deleting, duplicating and moving read the layers again or count them, and
 * answer with what really happened. Where a result has `touched`, it names the layers that the
 * call made, moved or changed.
 */
import { OK } from '../../../../../engine/index.ts'
import {
  convertAutoLayoutProperties,
  describeLayer,
  layerTypeForAgents,
} from '../../../../shared/agents/schema/index.ts'
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { canContainLayers } from '../../../../shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX } from '../../../../shared/geometry/matrix.ts'
import { isObject } from '../../../../shared/json.ts'
import { RejectedValueError } from '../../../../shared/properties/index.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import {
  normalizeLayerId,
  rejectCall,
  requireLayer,
  requireNamedLayerIds,
  type ToolEnv,
} from '../calls/tool-env.ts'
import { USER_IS_TYPING } from '../turns/turns.ts'
import { sortChildrenForAutoLayout } from './child-order.ts'
import { MAX_LAYERS } from './create-nodes.ts'
import { defaultsForNewGrid, movesFromRemovedTracks } from './grids.ts'
import { fillToHugWrites } from './hugging.ts'
import { importedImageOf } from './import-images.ts'
import { layerTypeWithArticle, summarizeLayer } from './summaries.ts'
import {
  createUnknownArgsResults,
  createWriteResult,
  MAX_DESCRIBED,
  unknownArgsNote,
  writeLayerSpecs,
} from './write-specs.ts'

/**
 * Arguments as the agent sent them. Their values are unknown until a tool has tested them.
 */
type Args = Readonly<Record<string, unknown>>

/**
 * The whole list is turned into specs before the write begins, so one malformed entry rejects the
 * call before any of the others is written.
 */
export function updateNodes(env: ToolEnv, { updates, missingFonts, ...others }: Args): ToolResult {
  if (!Array.isArray(updates) || updates.length === 0)
    return rejectCall('updates: give at least one { nodeId, … }')
  const specs = (updates as unknown[]).map((update, i) => {
    if (!isObject(update)) return rejectCall(`updates[${i}]: { nodeId, … }`)
    // Agents may also use `id`, as in the results of `get_design_context`.
    const { id, nodeId = id, ...spec } = update
    const image = importedImageOf(update)
    // When both are given, `nodeId` wins over `id`. Neither stays in `spec`, so they aren't taken
    // for properties to write.
    return { id: normalizeLayerId(nodeId), spec, ...(image && { image }) }
  })
  return createWriteResult(
    'update_nodes',
    [
      ...env.write('Edit layers', () =>
        writeLayerSpecs(env.ed.engine, specs, { knownTexts: env.knownTexts }),
      ),
      ...createUnknownArgsResults('update_nodes', others),
    ],
    Array.isArray(missingFonts) && missingFonts.length > 0 ? { missingFonts } : {},
  )
}

export function deleteNodes(env: ToolEnv, { nodeIds }: Args): ToolResult {
  // Repeated ids are dropped because the counts below are differences of list lengths: an id given
  // twice would count as two deleted layers.
  const targets = [...new Set(requireNamedLayerIds(env, { nodeIds }, 'delete_nodes'))]
  const { engine } = env.ed
  // If the user is typing in one of these layers, reject the call before deleting anything. Undoing the deletion later
  // would restore the text, but the user could no longer type in it.
  const writing = engine.textEdit?.ref
  // Ancestors matter too, since deleting a frame also deletes the text inside it.
  if (writing)
    for (const { guid } of layerAndAncestors(env.ed, writing))
      if (targets.includes(guid)) rejectCall(USER_IS_TYPING)
  // Called once before and once after the command. A layer that is gone has no entry in the second
  // map.
  const read = () =>
    new Map(
      engine.readNodes(targets, { fields: ['parentIndex', 'visible'] }).map((node) => [node.guid, node]),
    )
  const before = read()
  env.write('Delete layers', () => engine.command('DELETE', { refs: targets }), targets)
  const after = read()
  // A main component that still has instances isn't removed, but moved out of sight. So a layer also counts as deleted
  // if its parent has changed.
  const there = targets.filter(
    (id) => after.has(id) && after.get(id)?.parentIndex?.guid === before.get(id)?.parentIndex?.guid,
  )
  // Counts the requested layers, not what was inside them. Of three targets, one gone, one under
  // another parent and one unchanged give 3 - 1 = 2.
  const deleted = targets.length - there.length
  // Layers inside an instance can't be deleted. The engine has hidden them instead.
  const isHidden = (id: string) => before.get(id)?.visible !== false && after.get(id)?.visible === false
  // A layer that was invisible before the call isn't reported as hidden by it. It goes to `left`
  // instead.
  const hidden = there.filter(isHidden)
  const left = there.filter((id) => !isHidden(id))
  const done = { deleted, ...(hidden.length > 0 && { hidden }) }
  if (left.length === 0) return createTextResult(done)
  const isPage = left.some((id) => after.get(id)?.type === 'CANVAS')
  const reason = isPage
    ? 'a page: run_command {engineCommand: "DELETE_PAGE", args: {page}} deletes one'
    : 'locked, a library copy, or inside an instance'
  // An error only when none of the targets was deleted or hidden. If two of three are gone, the
  // call succeeds and names the third in `notDeleted`.
  return createTextResult({ ...done, notDeleted: left, reason }, left.length === targets.length)
}

/** Returns how many layers are created by duplicating these layers, including all layers inside them. */
function countLayersInside({ ed: { engine } }: ToolEnv, ids: readonly string[]): number {
  // Each subtree is read once but added as often as its id occurs: for a, a, b with subtrees of 4
  // and 1 layers the sum is 4 + 4 + 1 = 9.
  const sizes = new Map<string, number>()
  for (const id of new Set(ids)) sizes.set(id, engine.readNodes([id], { subtree: true, fields: [] }).length)
  return ids.reduce((sum, id) => sum + (sizes.get(id) ?? 0), 0)
}

/** Maximum number of copies of one layer. Each copy blocks the user's canvas for a few milliseconds. */
const MAX_COPIES = 500

/**
 * Splits a list with repeated ids into lists without repetitions. An agent that passes the same id three times gets
 * three copies of the layer.
 */
function splitIntoUniquePasses(ids: readonly string[]): string[][] {
  // For a, b, a, a the passes are [a, b], [a], [a]. Their number is thus the highest count of any
  // one id, and the first pass holds every id once.
  const passes: string[][] = []
  const counts = new Map<string, number>()
  for (const id of ids) {
    // How often the id came before is the index of its pass. An id reaches pass 2 only after
    // passes 0 and 1 exist, so the list has no holes.
    const count = counts.get(id) ?? 0
    counts.set(id, count + 1)
    const pass = passes[count] ?? []
    passes[count] = pass
    pass.push(id)
  }
  return passes
}

export function duplicateNodes(env: ToolEnv, args: Args): ToolResult {
  const ids = requireNamedLayerIds(env, { nodeIds: args.nodeIds }, 'duplicate_nodes')
  // Copying each layer once is always allowed, however large the layers are.
  if (ids.length > new Set(ids).size && countLayersInside(env, ids) > MAX_LAYERS)
    rejectCall(`nodeIds: a call makes at most ${MAX_LAYERS} layers. Ask for fewer copies at once.`)
  // Resolved before the write, so an unknown parent rejects the call before anything is copied.
  // With null the copies stay where `DUPLICATE` puts them.
  const parentId =
    args.parentId === undefined || args.parentId === null ? null : requireLayer(env, args.parentId, []).guid
  const passes = splitIntoUniquePasses(ids)
  if (passes.length > MAX_COPIES) rejectCall(`nodeIds: at most ${MAX_COPIES} copies of a layer at once`)
  return env.write(
    'Duplicate',
    () => {
      const { engine } = env.ed
      const isElsewhere = parentId !== null || typeof args.x === 'number' || typeof args.y === 'number'
      let last: readonly string[] = []
      // For a, a, a this copies a to a1, then a1 to a2, then a2 to a3. If a pass makes nothing,
      // `last` is empty and the next one starts from the requested layer again.
      const copies = passes.flatMap((asked) => {
        // If there is only one layer, copy its latest copy instead of the original. Each copy is placed directly after
        // its source, so the copies stay in order.
        const refs = asked.length === 1 && last.length === 1 ? last : asked
        engine.setSelection(refs)
        engine.command('DUPLICATE', { refs, keepsSize: isElsewhere })
        // New ids are read from the selection that the command leaves behind. The sources are
        // filtered out, so that they don't pass for copies if they are still selected.
        const known = new Set(refs)
        last = engine.getSelection().refs.filter((ref) => !known.has(ref))
        return last
      })
      if (copies.length === 0) rejectCall("The layers couldn't be duplicated.")
      // Until here only the copies of the last pass are selected.
      engine.setSelection(copies)
      const { notApplied = [] } = unknownArgsNote('duplicate_nodes', args)
      if (parentId) {
        // Without an index the copies go behind the children that the parent has now. An index
        // without a `parentId` isn't used here.
        const index = typeof args.index === 'number' ? args.index : childrenOf(env, parentId).length
        const moved = engine.moveNodes(copies, parentId, index)
        // A partial move isn't an error: the copies exist, so the agent is told how many stayed
        // outside the parent.
        if (moved < copies.length)
          notApplied.push(
            `parentId: only ${moved} of ${copies.length} copies could go into ${parentId} (a layer into itself, a page into a layer, or a library copy)`,
          )
      }
      // Has to follow the move into the parent: x and y are compared with the transforms that the
      // copies have there.
      moveCopiesTo(env, copies, args)
      const told = describeWithParents(env, copies.slice(0, MAX_DESCRIBED))
      // Long results are cut, but `touched` still names all copies.
      const untold = copies.length - told.length
      return {
        ...createTextResult({
          copies: told,
          ...(untold > 0 && { untold }),
          ...(notApplied.length > 0 && { notApplied }),
        }),
        touched: copies,
      }
    },
    passes[0],
  )
}

/** Moves the first copy to the requested position, and the others by the same distance. */
function moveCopiesTo({ ed: { engine } }: ToolEnv, copies: readonly string[], { x, y }: Args) {
  const nodes = engine.readNodes(copies, { fields: ['transform'] })
  const first = nodes.find(({ guid }) => guid === copies[0])?.transform ?? IDENTITY_MATRIX
  // With the first copy at 10, 20 and the second at 60, 20, an x of 100 gives dx = 90 and dy = 0,
  // so the second lands at 150, 20. A missing coordinate leaves that axis alone. Only the
  // translation is replaced; rotation and scale stay.
  const [dx, dy] = [typeof x === 'number' ? x - first.m02 : 0, typeof y === 'number' ? y - first.m12 : 0]
  if (!dx && !dy) return
  engine.setEach(
    nodes.map(({ guid, transform: at = IDENTITY_MATRIX }) => ({
      refs: [guid],
      fields: { transform: { ...at, m02: at.m02 + dx, m12: at.m12 + dy } },
    })),
  )
}

const describeWithParents = ({ ed: { engine } }: ToolEnv, ids: readonly string[]) =>
  engine.readNodes(ids).map((node) => ({ ...summarizeLayer(node), parentId: node.parentIndex?.guid ?? null }))

/**
 * A layer that can't be read or has no children gives an empty list, so its length also serves as
 * the index for appending.
 */
const childrenOf = ({ ed: { engine } }: ToolEnv, id: string) =>
  engine.readNode(id, { fields: [], childIds: true })?.childIds ?? []

/**
 * Walks from a layer up to the root and returns the candidates it meets, nearest first. If C lies
 * in B and B in A, then moving A into C finds A, and the move would close a circle.
 */
function selfAndAncestorsAmong(
  { ed: { engine } }: ToolEnv,
  id: string,
  candidates: ReadonlySet<string>,
): string[] {
  const found: string[] = []
  let up: string | undefined = id
  // The limit ends the walk even if the parent links should form a loop.
  for (let depth = 0; up && depth < 10_000; depth++) {
    if (candidates.has(up)) found.push(up)
    up = engine.readNode(up, { fields: ['parentIndex'] })?.parentIndex?.guid
  }
  return found
}

export function reparentNodes(env: ToolEnv, args: Args): ToolResult {
  const targets = [...new Set(requireNamedLayerIds(env, { nodeIds: args.nodeIds }, 'reparent_nodes'))]
  const parent = requireLayer(env, args.parentId, ['resizeToFit', 'isStateGroup'])
  const circle = selfAndAncestorsAmong(env, parent.guid, new Set(targets))
  if (circle.length > 0)
    return createTextResult(
      `Can't move ${circle.join(', ')} into ${parent.guid}: that is the layer itself or inside it.`,
      true,
    )
  const index = typeof args.index === 'number' ? args.index : childrenOf(env, parent.guid).length
  const moved = env.write('Move layers', () => env.ed.engine.moveNodes(targets, parent.guid, index), targets)
  // Only a move of nothing at all is an error. After a partial one, the list below shows the old
  // parent for each layer that stayed.
  if (moved === 0) {
    const why = canContainLayers(parent.type)
      ? 'a page into a layer, a library copy, or layers inside an instance'
      : "it can't hold layers (use a frame, group, section or component)"
    return createTextResult(
      `The engine refused to move ${targets.join(', ')} into ${parent.guid} (${layerTypeWithArticle(parent)}): ${why}.`,
      true,
    )
  }
  // Read after the write, so parent and index are the actual ones, not those asked for. A layer
  // without a parent gets index -1.
  const now = describeWithParents(env, targets).map(({ id, parentId }) => {
    const siblings = parentId ? childrenOf(env, parentId) : []
    return { id, parentId, index: siblings.indexOf(id) }
  })
  // Layers that the engine left elsewhere don't count as touched.
  const touched = now.filter(({ parentId }) => parentId === parent.guid).map(({ id }) => id)
  return { ...createTextResult({ moved: now, ...unknownArgsNote('reparent_nodes', args) }), touched }
}

export function setAutoLayout(env: ToolEnv, args: Args): ToolResult {
  const node = requireLayer(env, args.nodeId)
  const type = layerTypeForAgents(node)
  if (!['FRAME', 'COMPONENT', 'COMPONENT_SET', 'INSTANCE'].includes(type))
    rejectCall(
      `${node.guid} is ${layerTypeWithArticle(node)}: auto layout is for frames (create a frame around the layers with create_nodes and reparent_nodes).`,
    )
  let fields: ReturnType<typeof convertAutoLayoutProperties>
  // Converted before the write starts, so a value that is rejected leaves the frame as it was.
  try {
    fields = convertAutoLayoutProperties(args, node)
  } catch (error) {
    return error instanceof RejectedValueError ? rejectCall(error.message) : rejectCall(String(error))
  }
  // Reached with an empty object when no argument yielded a layout field, for example when only
  // `nodeId` was given.
  if (Object.keys(fields).length === 0) rejectCall('Nothing to set: give layoutMode, itemSpacing, padding …')
  const { guid } = node
  const layout = env.write('Auto layout', () => {
    const { engine } = env.ed
    // Spread last, the grid defaults win over a converted field with the same key. The steps below
    // work with this merged result.
    const written = { ...fields, ...defaultsForNewGrid(args, node, fields as never) }
    // Sorting and the writes in `around` are done while the frame still has its old layout. `node`
    // was read before the change, so it can be compared with `written`.
    sortChildrenForAutoLayout(engine, node, fields.stackMode)
    const around = [
      ...movesFromRemovedTracks(env.ed, node, written as never),
      ...fillToHugWrites(engine, node, written as never),
    ]
    // The frame and the layers that depend on its layout go into one call, so a single status
    // covers them all.
    const status = engine.setEach([{ refs: [guid], fields: written as never }, ...around])
    if (status !== OK) rejectCall(`The engine refused the layout (status ${status}).`)
    // Read anew, since `node` still holds the values from before the write.
    const now = engine.readNode(guid)!
    return describeLayer(now, engine.readNode(now.parentIndex?.guid ?? ''))
  })
  return {
    ...createTextResult({ updated: guid, layout, ...unknownArgsNote('set_auto_layout', args) }),
    touched: [guid],
  }
}
