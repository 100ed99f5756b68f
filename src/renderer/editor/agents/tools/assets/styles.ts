/*
 * Creates styles for agents and applies them to layers or removes them. Both tools split the
 * layers into those that can show the style and those that can't, change the first group in a
 * single write, and report the second with a reason. A new style's properties are written with
 * `writeLayerSpecs`, as if the style were a layer, so fonts have to be loaded before the write.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { STYLE_PROPERTIES } from '../../../../../shared/agents/tools/styles.ts'
import { canHaveStyle, STYLE_SLOT, STYLE_SLOTS, type StyleSlot } from '../../../../../shared/styles/styles.ts'
import { applyStyle } from '../../../variables/styles.ts'
import {
  normalizeLayerId,
  rejectCall,
  requireLayer,
  requireNamedLayerIds,
  type ToolEnv,
} from '../../calls/tool-env.ts'
import { loadFontsForSpecs } from '../fonts.ts'
import { runEngineCommandOrThrow } from '../run-engine.ts'
import { createWriteResult, writeLayerSpecs } from '../write-specs.ts'

type Args = Readonly<Record<string, unknown>>

export type StyleTool = keyof typeof STYLE_PROPERTIES

/**
 * These arguments steer the creation. Every other argument is treated as a property of the style,
 * and is either written or reported as rejected.
 */
const NON_STYLE_ARGS: ReadonlySet<string> = new Set(['name', 'fromNodeId', 'description', 'applyTo'])

/**
 * Also used when a variable is bound to fills or strokes, which leaves out the same layers.
 */
export const UNFIT_REASONS: Readonly<Record<StyleSlot, string>> = {
  fill: 'groups and repeats show no fill of their own: apply it to the layers in them',
  stroke: 'groups and repeats show no stroke of their own: apply it to the layers in them',
  text: 'only texts take a text style',
  effect: 'sections take no effects',
  grid: 'only frames take layout guides',
}

/** Returns the layers that can't show a style of this kind, such as groups, which have no fill of their own. */
export const layersNotSupportingStyle = ({ ed }: ToolEnv, layerIds: readonly string[], slot: StyleSlot) =>
  ed.engine
    .readNodes(layerIds, { fields: ['resizeToFit'] })
    .flatMap((node) => (canHaveStyle(node, slot) ? [] : [node.guid]))

/**
 * Returns undefined for an unknown id. In `applyStyleTool`, null has another meaning: the style is
 * to be removed.
 */
const findStyle = ({ ed }: ToolEnv, id: string) =>
  ed.engine.styles(null, { includeRemote: true }).find((each) => each.id === id)

/**
 * Creates a style from a layer, from given properties, or from both. Properties that don't belong
 * to this kind of style don't prevent its creation.
 */
export async function createStyleTool(env: ToolEnv, tool: StyleTool, args: Args): Promise<ToolResult> {
  const { kind, properties } = STYLE_PROPERTIES[tool]
  const name = typeof args.name === 'string' ? args.name.trim() : ''
  const from = args.fromNodeId == null ? null : requireLayer(env, args.fromNodeId, []).guid
  const applyTo =
    Array.isArray(args.applyTo) && args.applyTo.length > 0
      ? requireNamedLayerIds(env, { nodeIds: args.applyTo }, tool)
      : []
  // The tool knows the kind of its style, while the checks and reasons go by slot, so the slot
  // with this kind is looked up.
  const slot = STYLE_SLOTS.find((each) => STYLE_SLOT[each].kind === kind)!
  const unfit = layersNotSupportingStyle(env, applyTo, slot)
  const fit = applyTo.filter((node) => !unfit.includes(node))
  const asked = Object.keys(args).filter((key) => !NON_STYLE_ARGS.has(key))
  // For a text style, `letterSpacing` goes into `own` and is written, while `layoutMode` goes into
  // `others` and is rejected with a reason.
  const own = asked.filter((key) => properties.includes(key))
  const others = asked.filter((key) => !properties.includes(key))
  const spec = Object.fromEntries(own.map((key) => [key, args[key]]))
  // Awaited here because the callback of `env.write` is synchronous and can't wait for fonts.
  await loadFontsForSpecs([spec])
  const { engine } = env.ed
  const { id, result } = env.write('Create style', () => {
    const [style] = runEngineCommandOrThrow(env, 'CREATE_STYLE', {
      type: kind,
      ...(name && { name }),
      ...(from && { from }),
    })
    if (!style) return rejectCall("The style wasn't created.")
    // Written after the style was created, so given properties replace the values taken from the
    // layer `from`.
    const written = own.length > 0 ? writeLayerSpecs(engine, [{ id: style, spec }])[0] : undefined
    if (typeof args.description === 'string') engine.setProps([style], { description: args.description })
    // Comes last, when the style already has its properties and description.
    if (fit.length > 0) runEngineCommandOrThrow(env, 'APPLY_STYLE', { refs: fit, style })
    return { id: style, result: written }
  })
  // The name is read back, because the agent may not have given one.
  const { name: called = '', styleType: type } = findStyle(env, id) ?? {}
  const style = { id, name: called, type }
  const note = unfit.length > 0 && `Not applied to ${unfit.join(', ')}: ${UNFIT_REASONS[slot]}.`
  const more = { style, ...(note && { note }) }
  // No properties were asked for, so there is nothing to report as applied or rejected.
  if (asked.length === 0) return { ...createTextResult(more), touched: fit }
  const reason = `not part of a ${kind.toLowerCase()} style (takes ${properties.join(', ')})`
  // `result` is undefined if none of the given properties belong to the style. The empty result
  // then carries the rejected ones.
  const base = result ?? { nodeId: id, name: called, applied: [], rejected: [], notApplied: [], values: {} }
  const rejected = [...base.rejected, ...others.map((property) => ({ property, reason }))]
  // The style exists even if some of its properties were rejected, so this isn't reported as an error.
  const { content } = createWriteResult(tool, [{ ...base, rejected }], more)
  return { content, touched: fit }
}

/**
 * Applies a style to one slot of the layers, or clears the slot if no style id is given. The call
 * is rejected if the style's type doesn't match the slot.
 */
export function applyStyleTool(env: ToolEnv, args: Args): ToolResult {
  const nodes = [...new Set(requireNamedLayerIds(env, { nodeIds: args.nodeIds }, 'apply_style'))]
  const slot = String(args.slot ?? '') as StyleSlot
  if (!STYLE_SLOTS.includes(slot)) rejectCall('slot: fill, stroke, text, effect or grid')
  const id = args.styleId == null ? null : normalizeLayerId(args.styleId)
  // Three cases: null removes the style, undefined means that the id is unknown, and otherwise the
  // style was found.
  const style = id === null ? null : findStyle(env, id)
  if (style === undefined) return rejectCall(`No style ${id} (get_variable_defs with all: true lists them).`)
  if (style && style.styleType !== STYLE_SLOT[slot].kind)
    rejectCall(`slot: ${style.name} is a style of type ${style.styleType}, which ${slot} doesn't take.`)
  // Removing a style leaves no layer out, so `fit` is then the full list.
  const unfit = style ? layersNotSupportingStyle(env, nodes, slot) : []
  const fit = nodes.filter((node) => !unfit.includes(node))
  if (fit.length === 0) rejectCall(`${style?.name} doesn't fit these layers: ${UNFIT_REASONS[slot]}.`)
  // `applyStyle` signals failure by its return value, which is turned into a rejection here. The
  // message depends on whether a style was being applied or removed.
  env.write('Apply style', () => {
    if (!applyStyle(env.ed, fit, slot, id))
      rejectCall(style ? `${style.name} doesn't fit these layers.` : `These layers have no ${slot} style.`)
  })
  const notApplied = { nodes: unfit, reason: UNFIT_REASONS[slot] }
  return {
    ...createTextResult({
      applied: { nodes: fit, slot, style: id },
      ...(unfit.length > 0 && { notApplied }),
    }),
    touched: fit,
  }
}
