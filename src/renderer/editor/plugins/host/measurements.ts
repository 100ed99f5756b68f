/*
 * Converts measurements between the records on a page and the objects that plugins see. Adding and
 * editing follow one order: check the input, call context.write, run the engine command, then read
 * the measurement back from the page. The plugin therefore gets what the engine stored, not what
 * it passed in. Both ends lie on one axis, so a record needs only the start side and a flag that
 * says whether the end uses the same side.
 */
import { type NodeRecord, OK } from '../../../../../engine/index.ts'
import { isNumber, isObject, type PluginContext, refuse } from './context.ts'
import { findHandle, requireNode } from './nodes.ts'

/**
 * Serves as the list of valid side names and as the axis check, because a side shares its axis
 * only with its opposite.
 */
const OPPOSITE = { TOP: 'BOTTOM', BOTTOM: 'TOP', LEFT: 'RIGHT', RIGHT: 'LEFT' } as const
type Side = keyof typeof OPPOSITE
type Measurement = NonNullable<NodeRecord['annotationMeasurements']>[number]

/**
 * Rebuilds the end side from the flag: a start side of LEFT gives LEFT if toSameSide is set and
 * RIGHT otherwise. A record without a start side is read as LEFT.
 */
function measurementToApi(context: PluginContext, measurement: Measurement) {
  const { id, fromNode, toNode, fromNodeSide, toSameSide } = measurement
  const { innerOffsetRelative: inner, outerOffsetFixed: outer, freeText = '' } = measurement
  const side = (fromNodeSide ?? 'LEFT') as Side
  return {
    id,
    start: { node: findHandle(context, fromNode), side },
    end: { node: findHandle(context, toNode), side: toSameSide ? side : OPPOSITE[side] },
    offset: outer ? { type: 'OUTER', fixed: outer } : { type: 'INNER', relative: inner ?? 0 },
    freeText,
  }
}
export const measurementsOf = (context: PluginContext, node: NodeRecord): unknown[] =>
  (node.annotationMeasurements ?? []).map((each) => measurementToApi(context, each))

/**
 * The node can be given as a layer object or as its id. Only the form is checked here;
 * addMeasurement checks that the node exists.
 */
function parseEndpoint(value: unknown, name: 'start' | 'end'): { node: string; side: Side } {
  const { node, side } = isObject(value) ? value : {}
  const id = isObject(node) ? node.id : node
  if (typeof id !== 'string' || !id) return refuse(`in addMeasurement: Expected ${name}.node to be a node`)
  // An own-property check is needed because names such as "toString" would pass a plain "in"
  // check.
  if (typeof side !== 'string' || !Object.hasOwn(OPPOSITE, side))
    return refuse(`in addMeasurement: Expected ${name}.side to be "TOP", "BOTTOM", "LEFT" or "RIGHT"`)
  return { node: id, side: side as Side }
}

/**
 * Returns only the keys that were given, so {freeText: "Wide"} sends no offset to the engine. A
 * freeText of null becomes an empty text, while undefined leaves the key out.
 */
function parseMeasurementOptions(value: unknown, methodName: string): Record<string, unknown> {
  const { offset, freeText } = isObject(value) ? value : {}
  const text = freeText === undefined ? {} : { freeText: String(freeText ?? '') }
  if (offset == null) return text
  const { type, relative, fixed } = isObject(offset) ? offset : {}
  if (type === 'INNER' && isNumber(relative)) return { inner: relative, ...text }
  if (type === 'OUTER' && isNumber(fixed)) return { outer: fixed, ...text }
  return refuse(`in ${methodName}: Expected offset to be {type: "INNER", relative} or {type: "OUTER", fixed}`)
}

const findMeasurement = (context: PluginContext, page: string, id: unknown) =>
  requireNode(context, page, ['annotationMeasurements']).annotationMeasurements?.find(
    (each) => each.id === id,
  )

export function addMeasurement(
  context: PluginContext,
  pageId: string,
  from: unknown,
  to: unknown,
  options: unknown,
) {
  const [start, finish] = [parseEndpoint(from, 'start'), parseEndpoint(to, 'end')]
  // The same side is allowed on two different nodes, such as LEFT to LEFT, but not twice on one
  // node.
  if (start.node === finish.node && start.side === finish.side)
    refuse("in addMeasurement: Measurement can't point to itself")
  if (finish.side !== start.side && finish.side !== OPPOSITE[start.side])
    refuse(
      `in addMeasurement: Measurement start side ${start.side} and end side ${finish.side} must be on the same axis`,
    )
  // Both nodes must be found before context.write, so that a wrong id is refused before the
  // command runs.
  for (const { node } of [start, finish]) requireNode(context, node, [])
  const given = parseMeasurementOptions(options, 'addMeasurement')
  context.write()
  const { status, created } = context.ed.engine.runCommand('MEASUREMENT_ADD', {
    from: start.node,
    to: finish.node,
    side: start.side,
    toSameSide: start.side === finish.side,
    page: pageId,
    ...given,
  })
  // The command reports the ids it created, and the first one is looked up on the page. Success
  // needs both an OK status and a record that can be found.
  const made = findMeasurement(context, pageId, created[0])
  if (status !== OK || !made)
    return refuse(`in addMeasurement: the measurement was refused (status ${status})`)
  return measurementToApi(context, made)
}

export function editMeasurement(context: PluginContext, pageId: string, id: unknown, changes: unknown) {
  // An unknown id is refused here, before the options are parsed and before the command runs.
  if (!findMeasurement(context, pageId, id))
    refuse(`in editMeasurement: No measurement with id ${String(id)}`)
  const given = parseMeasurementOptions(changes, 'editMeasurement')
  context.write()
  const status = context.ed.engine.command('MEASUREMENT_UPDATE', { id, page: pageId, ...given })
  // The record found above predates the command, so it is looked up again to return the new
  // values.
  const now = findMeasurement(context, pageId, id)
  if (status !== OK || !now) return refuse(`in editMeasurement: the change was refused (status ${status})`)
  return measurementToApi(context, now)
}
