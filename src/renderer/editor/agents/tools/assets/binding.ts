/*
 * Binds variables to fields of layers, detaches them, and sets which mode of a collection pages or
 * layers use. Binding resolves the field to one or more targets, leaves out layers that can't show
 * the paint, and runs one engine command per target in a single write. Failed targets are
 * collected, so the others stay bound, and only if every target fails is the write abandoned. The
 * results are read from the engine after the write.
 */
import { E_INVALID, OK } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import type { Paint } from '../../../../../shared/schema/index.ts'
import { normalizeLayerId, rejectCall, requireNamedLayerIds, type ToolEnv } from '../../calls/tool-env.ts'
import { formatVariableValue, readVariableBindings } from '../reading/variables.ts'
import { runEngineCommandOrThrow } from '../run-engine.ts'
import { BIND_HELP, resolveBindTargets } from './bind-targets.ts'
import { requireCollection, requireModeId } from './collections.ts'
import { layersNotSupportingStyle, UNFIT_REASONS } from './styles.ts'

type Args = Readonly<Record<string, unknown>>

/**
 * Fills the gap up to the paint that gets bound. Binding `fills[2]` on a layer with one fill also
 * leaves a plain white `fills[1]`.
 */
const WHITE_PAINT: Paint = { type: 'SOLID', color: { r: 1, g: 1, b: 1, a: 1 }, opacity: 1, visible: true }
/**
 * Since missing paints are added, a large index would otherwise create that many paints on each
 * layer.
 */
const MAX_PAINTS = 32

/** Returns `fill` or `stroke` if a target belongs to the fills or strokes, or else undefined. */
const paintKindOf = (target: string) =>
  /^(fill|stroke)Paints\[/.exec(target)?.[1] as 'fill' | 'stroke' | undefined

/**
 * Thrown if nothing could be bound. This undoes the whole change, including paints that were added to bind a variable
 * to them.
 */
class NothingBound extends Error {}

/**
 * Adds white paints to layers that don't have enough of them, so that a variable can be bound to the paint in
 * `fieldPath`. Missing stops of a gradient can't be added.
 */
function addMissingPaints({ ed: { engine } }: ToolEnv, refs: readonly string[], fieldPath: string) {
  // A path with `.stops[…]` doesn't match, so nothing is added for it.
  const [, list, at] = /^(fillPaints|strokePaints)\[(\d+)\]\.(?:color|opacity)$/.exec(fieldPath) ?? []
  if (!list) return
  const field = list as 'fillPaints' | 'strokePaints'
  // The index 2 needs three paints, so a layer with one gets two more. Existing paints keep their
  // places at the front.
  const count = Number(at) + 1
  for (const node of engine.readNodes(refs, { fields: [field] })) {
    const paints = node[field] ?? []
    if (paints.length < count)
      engine.setProps([node.guid], {
        [field]: [...paints, ...Array.from({ length: count - paints.length }, () => WHITE_PAINT)],
      })
  }
}

export function bindVariableTool(env: ToolEnv, args: Args): ToolResult {
  const { engine } = env.ed
  const given = [...new Set(requireNamedLayerIds(env, args, 'bind_variable'))]
  const field = String(args.field ?? '')
  const targets = resolveBindTargets(field) ?? rejectCall(`Unknown field "${field}". ${BIND_HELP}.`)
  // Targets that aren't paints count as index 0 and pass.
  const past = targets.find((target) => Number(/Paints\[(\d+)\]/.exec(target)?.[1] ?? 0) >= MAX_PAINTS)
  if (past) rejectCall(`field: at most ${MAX_PAINTS} paints, so [0] to [${MAX_PAINTS - 1}]`)
  // A missing or null variable means that the field is to be detached.
  const id = args.variableId == null ? null : normalizeLayerId(args.variableId)
  const variable =
    id === null
      ? null
      : (engine.variable(id) ??
        rejectCall(`No variable ${id} (get_variable_defs with all: true lists them).`))
  // The first target is enough, because a field in the fills or strokes resolves to a single
  // target.
  const paints = paintKindOf(targets[0]!)
  // Detaching leaves no layer out, since this check is about showing a variable's paint.
  const unfit = variable && paints ? layersNotSupportingStyle(env, given, paints) : []
  const refs = given.filter((ref) => !unfit.includes(ref))
  if (refs.length === 0) rejectCall(`${variable?.name} doesn't fit these layers: ${UNFIT_REASONS[paints!]}.`)
  const failures: string[] = []
  const bind = () => {
    for (const target of targets) {
      if (variable) addMissingPaints(env, refs, target)
      const status = variable
        ? engine.command('BIND_VARIABLE', { refs, target, variable: variable.id })
        : engine.command('DETACH_VARIABLE', { refs, target })
      // `padding` has four targets. If one fails, the loop goes on and the other three stay bound.
      if (status === OK) continue
      const why = variable
        ? `: the variable's type (${String(variable.resolvedType)}) doesn't fit this field, or the layer has no such field`
        : ': the layer has no such field'
      failures.push(`${target} (status ${status}${status === E_INVALID ? why : ''})`)
    }
    // Has to be thrown inside the callback, because that is what makes `env.write` undo the paints
    // added above.
    if (failures.length === targets.length) throw new NothingBound()
  }
  try {
    env.write(variable ? 'Apply variable' : 'Detach variable', bind)
  } catch (error) {
    // `failures` already holds the reasons, so this error ends here. Any other error is passed on.
    if (!(error instanceof NothingBound)) throw error
  }
  const done = variable ? `bound ${field} to ${variable.name}` : `detached ${field}`
  const nodes = refs.map((nodeId) => ({
    nodeId,
    bindings: readVariableBindings(engine, nodeId).map(({ target, variable: bound, resolved }) => ({
      target,
      variable: bound,
      value: formatVariableValue(resolved),
    })),
  }))
  const summary = failures.length > 0 ? `NOT bound: ${failures.join('; ')}` : done
  // A partial failure starts its summary with "NOT bound" but isn't marked as an error. Only a
  // complete failure is, and it reports no touched layers.
  const isNothing = failures.length === targets.length
  const notApplied = paints && unfit.length > 0 && { nodes: unfit, reason: UNFIT_REASONS[paints] }
  return {
    ...createTextResult({ summary, nodes, ...(notApplied && { notApplied }) }, isNothing),
    touched: isNothing ? [] : refs,
  }
}

/**
 * Runs the tool `set_variable_mode`, which sets the mode that pages or layers use for a collection. The layers inside
 * them use it, too.
 */
export function setVariableModeTool(env: ToolEnv, args: Args): ToolResult {
  const { engine } = env.ed
  const collection = requireCollection(env, args.collectionId)
  // A mode that is left out isn't "auto": it goes to `requireModeId`, which rejects it.
  const isAuto = args.mode === null || args.mode === 'auto'
  const mode = isAuto ? '' : requireModeId(collection, args.mode)
  const refs = [...new Set(requireNamedLayerIds(env, args, 'set_variable_mode'))]
  // The engine takes a page and a layer under different arguments, so the ids of the pages are
  // needed to tell them apart.
  const pages = new Set(engine.pages().map(({ guid }) => guid))
  env.write('Apply variable mode', () => {
    // One command per page or layer, all in one write. The first that fails throws and ends the
    // loop.
    for (const ref of refs) {
      const where = pages.has(ref) ? { page: ref } : { refs: [ref] }
      runEngineCommandOrThrow(env, 'SET_VARIABLE_MODE', { ...where, collection: collection.id, mode })
    }
  })
  const nodes = refs.map((nodeId) => ({
    nodeId,
    modes: engine.variableModes(nodeId).filter(({ collectionId }) => collectionId === collection.id),
  }))
  return { ...createTextResult({ nodes }), touched: refs }
}
