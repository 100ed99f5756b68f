/*
 * Translates between the plain objects that plugins read and write and the engine's node records,
 * for repeats of transform groups, complex strokes, width profiles and text on a path. The readers
 * fill in defaults and reduce engine data to what plugins may see. The writers check the plugin's
 * values first and only then change the document, through an engine command or `writeFields`, so a
 * value that is refused leaves the layer as it was. Where an engine record holds more than plugins
 * see, the old value is converted to the same form and handed to `applyPartialWrite` with the new
 * one, so hidden details survive.
 */
import { type CommandName, E_INVALID, E_READONLY, type NodeRecord, OK } from '../../../../../engine/index.ts'
import { isShape } from '../../../../shared/document/layer-kinds.ts'
import { MAX_EXACT_NUMBER } from '../../../../shared/document/max-exact-number.ts'
import { applyPartialWrite } from '../../../../shared/document/partial-writes.ts'
import { BUILTIN_BRUSHES } from '../../../../shared/look/builtin-brushes.ts'
import {
  DYNAMIC_STROKE_DEFAULTS,
  DYNAMIC_STROKE_RANGES,
  REPEAT_COUNT_RANGE,
  SCATTER_STROKE_DEFAULTS,
  SCATTER_STROKE_RANGES,
} from '../../../../shared/look/option-ranges.ts'
import {
  findProfilePreset,
  parseWidthPoints,
  WIDTH_PROFILES,
  type WidthPoint,
} from '../../../../shared/look/stroke-width-profile.ts'
import type { NodeHandle } from '../../../machine/codec.ts'
import {
  clamp,
  type Fields,
  isNumber,
  isObject,
  numberOr,
  type PluginContext,
  refuse,
  undefinedOnApiError,
} from './context.ts'
import {
  ancestors,
  findHandle,
  parentIdOf,
  requireNode,
  requireNodeIds,
  runWithTemporarySelection,
  writeFields,
} from './nodes.ts'
import { insertChild } from './tree.ts'

type Modifier = NonNullable<NodeRecord['transformModifiers']>[number]

/** Runs a drawing command and returns the ids of the layers that it created. */
function runCommandOrThrow(
  context: PluginContext,
  apiMember: string,
  command: CommandName,
  args: Fields,
): string[] {
  // Comes before the engine call, as it does in the other functions here that call the engine
  // directly to change the document. Callers should finish their own checks before they get here.
  context.write()
  const { status, created } = context.ed.engine.runCommand(command, args)
  if (status !== OK) refuse(`in ${apiMember}: the engine refused the change (status ${status})`)
  return created
}

// ---------------------------------------------------------------- repeats

const isRepeat = ({ type = 'REPEAT' }: Modifier) => type === 'REPEAT'

/**
 * A modifier without a type counts as a repeat, because `isRepeat` defaults the type, and a node
 * without modifiers gives an empty list.
 */
const repeatsOf = (node: NodeRecord) => (node.transformModifiers ?? []).filter(isRepeat)

/**
 * Leaves out modifiers that aren't repeats, so an index in this result is an index into
 * `repeatsOf(node)` and not into `node.transformModifiers`. A field that the record lacks gets a
 * default: a bare `{}` reads as a linear horizontal repeat with count 1, offset 0 and unit PIXELS.
 */
export const transformModifiersToApi = (_context: PluginContext, node: NodeRecord): unknown[] =>
  repeatsOf(node).map((modifier) => {
    // Anything but RADIAL reads as LINEAR. The `axis` key is absent from a radial repeat, not set
    // to undefined.
    const radial = modifier.repeatType === 'RADIAL'
    return {
      type: 'REPEAT',
      count: modifier.count ?? 1,
      unitType: modifier.unitType === 'RELATIVE' ? 'RELATIVE' : 'PIXELS',
      offset: modifier.offset?.x ?? 0,
      repeatType: radial ? 'RADIAL' : 'LINEAR',
      ...(!radial && { axis: modifier.axis === 'Y' ? 'VERTICAL' : 'HORIZONTAL' }),
    }
  })

/**
 * Accepts integers from the low to the high end of `REPEAT_COUNT_RANGE`, both included. Strings
 * are refused and not converted, so '3' fails with "received string".
 */
function parseRepeatCount(value: unknown, path: string): number {
  // Keeps only the last index of the path: 'transformModifiers[2]' gives '[2].count'. An empty
  // path gives '.count', since `lastIndexOf` returns -1 and slicing an empty string is harmless.
  const at = `${path.slice(path.lastIndexOf('['))}.count`
  const [low, high] = REPEAT_COUNT_RANGE
  if (!isNumber(value)) {
    const kind = value === null ? 'null' : typeof value
    return refuse(`Expected number, received ${kind} at ${at}`)
  }
  if (!Number.isInteger(value)) refuse(`Expected integer, received float at ${at}`)
  if (value < low) refuse(`Number must be greater than or equal to ${low} at ${at}`)
  if (value > high) refuse(`Number must be less than or equal to ${high} at ${at}`)
  return value
}

/**
 * Turns one plugin modifier into an engine record, and refuses it at the first wrong field. The
 * result must stay the inverse of `transformModifiersToApi`: VERTICAL becomes Y and reads back as
 * VERTICAL, and the single offset goes into `offset.x`, with `y` always 0. `setTransformModifiers`
 * relies on this round trip to tell which values a plugin left alone.
 */
function parseTransformModifier(value: unknown, path: string): Modifier {
  if (!isObject(value)) return refuse(`${path}: expected a TransformModifier`)
  const wrong = (name: string, more = '') =>
    refuse(`${path}.${name}: invalid enum value '${String(value[name])}'${more}`)
  const { repeatType, unitType, axis } = value
  if (value.type !== 'REPEAT') wrong('type', " (only 'REPEAT' is supported)")
  if (repeatType !== 'LINEAR' && repeatType !== 'RADIAL') return wrong('repeatType')
  if (unitType !== 'RELATIVE' && unitType !== 'PIXELS') return wrong('unitType')
  const count = parseRepeatCount(value.count, path)
  if (!isNumber(value.offset)) return refuse(`${path}.offset: expected a number`)
  if (Math.abs(value.offset) > MAX_EXACT_NUMBER)
    refuse(`${path}.offset: must be between ${-MAX_EXACT_NUMBER} and ${MAX_EXACT_NUMBER}`)
  // The axis matters only for a linear repeat. For a radial one any value is ignored and X is
  // stored.
  if (repeatType === 'LINEAR' && axis !== 'HORIZONTAL' && axis !== 'VERTICAL') wrong('axis')
  return {
    type: 'REPEAT',
    visible: true,
    count,
    repeatType,
    unitType,
    offset: { x: value.offset, y: 0 },
    order: 'FORWARD',
    axis: repeatType === 'LINEAR' && axis === 'VERTICAL' ? 'Y' : 'X',
  }
}

/**
 * Replaces the repeats of a transform group. Modifiers of other types, which plugins can't see, are kept at the end.
 */
function writeModifiers(context: PluginContext, node: NodeRecord, modifiers: readonly Modifier[]): void {
  const others = (node.transformModifiers ?? []).filter((each) => !isRepeat(each))
  writeFields(context, node.guid, { transformModifiers: [...modifiers, ...others] }, 'transformModifiers')
}

export function setTransformModifiers(context: PluginContext, node: NodeRecord, value: unknown): void {
  if (!Array.isArray(value))
    return refuse('in set_transformModifiers: Expected an array of TransformModifier')
  const given = value.map((each: unknown, i) => parseTransformModifier(each, `transformModifiers[${i}]`))
  // Shows what each current repeat would become if the plugin sent it back unchanged. The path is
  // empty because the message of a failure here isn't meant for the plugin: an existing repeat
  // that the parser refuses must not make the whole call fail.
  const untouched = transformModifiersToApi(context, node).map((each) =>
    undefinedOnApiError(() => parseTransformModifier(each, '')),
  )
  // The old list has to be `repeatsOf(node)` and not all modifiers, so that its entries line up by
  // index with `untouched`.
  writeModifiers(context, node, applyPartialWrite('TransformModifier', repeatsOf(node), untouched, given))
}

/**
 * Wraps nodes in a new transform group, gives the group its repeats, then moves it to the
 * requested place. The modifiers are parsed before the command runs, so a bad one is refused while
 * the document is still unchanged. After that point, a failure while writing or moving ungroups
 * the nodes again and rethrows the error.
 */
export function createTransformGroup(
  context: PluginContext,
  nodeIds: unknown,
  parentId: unknown,
  index: unknown,
  modifiers: unknown,
): NodeHandle | null {
  const refs = requireNodeIds(context, nodeIds, 'transformGroup')
  if (typeof parentId !== 'string') return refuse('in transformGroup: Second argument must be a parent node')
  // The target parent and its ancestors. If one of the nodes to group is among them, the group
  // would end up inside itself.
  const lies = [
    parentId,
    ...[...ancestors(context, requireNode(context, parentId, ['parentIndex']))].map(({ guid }) => guid),
  ]
  if (lies.some((id) => refs.includes(id))) refuse('Cannot move a node into itself or its descendants')
  if (!Array.isArray(modifiers))
    return refuse('in transformGroup: Fourth argument must be an array of TransformModifier')
  const list = modifiers.map((each, i) => parseTransformModifier(each, `modifiers[${i}]`))
  // The command takes one modifier, so it gets the first of the list, or a placeholder if the list
  // is empty. `writeModifiers` then writes the full list, which also removes the placeholder.
  const first = list[0] ?? { count: REPEAT_COUNT_RANGE[0], repeatType: 'LINEAR', offset: { x: 0, y: 0 } }
  runCommandOrThrow(context, 'transformGroup', 'ADD_TRANSFORM_MODIFIER', { refs, modifier: first })
  // The group is found through the new parent of the first node, so this must be read after the
  // command and can't reuse an earlier record.
  const around = parentIdOf(requireNode(context, refs[0], ['parentIndex']))
  const group = around ? requireNode(context, around) : null
  if (group?.type !== 'TRANSFORM') return refuse("Couldn't make a transform group of these nodes")
  try {
    writeModifiers(context, group, list)
    // The move is skipped if the group already lies in the right parent and no index was asked
    // for. An index that isn't a number counts as -1, which means that no place was given.
    if (parentIdOf(group) !== parentId || numberOr(index, -1) >= 0)
      insertChild(context, parentId, group.guid, numberOr(index, -1))
  } catch (error) {
    // ungroup the nodes again, so that a failed call changes nothing
    runWithTemporarySelection(context, [group.guid], () => context.ed.engine.command('UNGROUP'))
    throw error
  }
  return findHandle(context, group.guid)
}

// ---------------------------------------------------------------- strokes

/** Converts the name of a brush to the form that plugins use, for example "Dry brush" to "DRY_BRUSH". */
const brushApiName = (name: string) => name.toUpperCase().replace(/[^A-Z0-9]+/g, '_')
/** Returns the application's own brushes of one type: STRETCH or SCATTER. */
const builtinBrushes = (type: unknown) => BUILTIN_BRUSHES.filter((brush) => brush.type === type)

/**
 * Describes a stroke as BASIC, DYNAMIC or BRUSH. A brush wins: dynamic settings are reported only
 * if the node has no brush. A brush whose name doesn't match a built-in one of the same type is
 * called CUSTOM, a name that `setComplexStroke` refuses, so such a stroke can be read but not
 * written back.
 */
export function complexStrokeToApi(context: PluginContext, node: NodeRecord): unknown {
  if (!node.strokeBrush) {
    const { dynamicStrokeSettings: dynamic } = node
    return dynamic ? { type: 'DYNAMIC', ...DYNAMIC_STROKE_DEFAULTS, ...dynamic } : { type: 'BASIC' }
  }
  const brush = context.ed.engine.readNode(node.strokeBrush, {
    fields: ['name', 'brushType', 'scatterStrokeSettings'],
  })
  // If the brush can't be read or has no type, the node's own scatter settings decide, and without
  // those it counts as STRETCH.
  const scatters = brush?.brushType ? brush.brushType === 'SCATTER' : Boolean(node.scatterStrokeSettings)
  const brushType = scatters ? 'SCATTER' : 'STRETCH'
  const builtin = builtinBrushes(brushType).find(({ name }) => name === brush?.name)
  const common = { type: 'BRUSH', brushType, brushName: builtin ? brushApiName(builtin.name) : 'CUSTOM' }
  // Later spreads win: the node's own settings override the brush's, and those override the
  // defaults.
  if (scatters)
    return {
      ...common,
      ...SCATTER_STROKE_DEFAULTS,
      ...brush?.scatterStrokeSettings,
      ...node.scatterStrokeSettings,
    }
  const direction = node.stretchStrokeSettings?.orientation === 'REVERSE' ? 'BACKWARD' : 'FORWARD'
  return { ...common, direction }
}

const STROKE = 'complexStrokeProperties'

/**
 * Returns a number from a plugin's settings, or fails if it is outside the range. If `clampTooHigh` is true, a number
 * above the range is reduced to the maximum instead, because plugins can't know this limit.
 */
function requireNumberInRange(
  settings: Fields,
  key: string,
  [low, high]: readonly [number, number],
  clampTooHigh = false,
): number {
  // With a range of 0 to 10, the value 12 is refused, or becomes 10 if `clampTooHigh` is true. The
  // value -1 is refused in both cases, because only the upper limit can be relaxed.
  const given = settings[key]
  if (!isNumber(given)) return refuse(`${STROKE}.${key}: expected a number`)
  if (given < low || (given > high && !clampTooHigh))
    refuse(`${STROKE}.${key}: must be between ${low} and ${high}`)
  return clamp(given, low, high)
}

/**
 * Looks for a brush that the engine already lists. Name and type must both match, and the result
 * is undefined if there is none.
 */
const installedBrush = (context: PluginContext, name: string, type: string) =>
  (context.ed.engine.listBrushes() as { guid: string; name: string; type: string }[]).find(
    (brush) => brush.name === name && brush.type === type,
  )

/**
 * Handles the three stroke types in turn, and each ends in a single engine command. For a brush,
 * the name and settings are checked before the installed brushes are searched, so a plugin hears
 * about a wrong value before it is told to load brushes.
 */
export function setComplexStroke(context: PluginContext, { guid }: NodeRecord, value: unknown): void {
  if (!isObject(value)) return refuse(`in set_${STROKE}: expected a ComplexStrokeProperties object`)
  const refs = [guid]
  const { type, brushType } = value
  if (type === 'BASIC')
    return void runCommandOrThrow(context, STROKE, 'SET_STROKE_KIND', { refs, kind: type })
  if (type === 'DYNAMIC') {
    const dynamic = {
      frequency: requireNumberInRange(value, 'frequency', DYNAMIC_STROKE_RANGES.frequency),
      wiggle: requireNumberInRange(value, 'wiggle', DYNAMIC_STROKE_RANGES.wiggle),
      smoothen: requireNumberInRange(value, 'smoothen', DYNAMIC_STROKE_RANGES.smoothen),
    }
    return void runCommandOrThrow(context, STROKE, 'SET_STROKE_KIND', { refs, kind: type, dynamic })
  }
  if (type !== 'BRUSH') return refuse(`${STROKE}.type: invalid enum value '${String(type)}'`)
  if (brushType !== 'STRETCH' && brushType !== 'SCATTER')
    return refuse(`${STROKE}.brushType: invalid enum value '${String(brushType)}'`)
  // A missing name becomes an empty string, which matches no built-in brush and is refused further
  // down with the list of valid names left unstated.
  const asked = String(value.brushName ?? '')
  if (asked === 'CUSTOM') refuse('Setting a custom brush is not supported yet')
  const builtin = builtinBrushes(brushType).find(({ name }) => brushApiName(name) === asked)
  const kind = brushType.toLowerCase()
  if (!builtin) return refuse(`${STROKE}.brushName: invalid enum value '${asked}' for a ${kind} brush`)
  const settings =
    brushType === 'STRETCH'
      ? { stretch: parseStretchDirection(value) }
      : { scatter: parseScatterSettings(value) }
  const brush = installedBrush(context, builtin.name, brushType)
  if (!brush)
    return refuse(`The brush ${asked} isn't loaded: call vuzir.loadBrushesAsync('${brushType}') first`)
  runCommandOrThrow(context, STROKE, 'SET_STROKE_BRUSH', { refs, brush: brush.guid, ...settings })
}

/**
 * A missing direction means FORWARD. The default applies only to undefined, so null is refused.
 */
function parseStretchDirection({ direction = 'FORWARD' }: Fields) {
  if (direction !== 'FORWARD' && direction !== 'BACKWARD')
    return refuse(`${STROKE}.direction: invalid enum value '${String(direction)}'`)
  return { direction }
}

/**
 * Settings that the plugin leaves out are left out here too, and keys without an entry in
 * `SCATTER_STROKE_RANGES` are ignored. Only `gap` and `wiggle` are reduced to their maximum when
 * too high, while the others are refused.
 */
const parseScatterSettings = (value: Fields) =>
  Object.fromEntries(
    Object.entries(SCATTER_STROKE_RANGES).flatMap(([key, range]) =>
      value[key] === undefined
        ? []
        : [[key, requireNumberInRange(value, key, range, key === 'gap' || key === 'wiggle')]],
    ),
  )

/**
 * Adds the built-in brushes of one type to the document, which `setComplexStroke` needs before it
 * can use them.
 */
export function installBuiltinBrushes(context: PluginContext, brushType: unknown): void {
  if (brushType !== 'STRETCH' && brushType !== 'SCATTER')
    refuse(`in loadBrushesAsync: invalid brush type '${String(brushType)}' (expected 'STRETCH' or 'SCATTER')`)
  context.write()
  for (const { name, type: kind, artwork, settings } of builtinBrushes(brushType)) {
    // Makes repeated calls harmless: a brush that is already there isn't added twice, and its
    // artwork isn't built again.
    if (installedBrush(context, name, kind)) continue
    if (!context.ed.engine.installBrush({ name, type: kind, artwork: artwork(), settings }))
      refuse(`loadBrushesAsync: the brush ${brushApiName(name)} couldn't be installed`)
  }
}

const PROFILE = 'variableWidthStrokeProperties'

/**
 * A uniform profile reads as null, and `setWidthProfile` takes null to mean UNIFORM, so the value
 * survives being read and written back.
 */
export function widthProfileToApi(_context: PluginContext, node: NodeRecord): unknown {
  const points = parseWidthPoints(node.variableWidthPoints)
  const widthProfile = findProfilePreset(points)
  if (widthProfile === 'UNIFORM') return null
  return { widthProfile, variableWidthPoints: pointsToApi(points) }
}

/**
 * Plugins see the mean of the two sides: an ascent of 4 and a descent of 2 give a width of 3.
 */
const pointsToApi = (points: readonly WidthPoint[]) =>
  points.map(({ position, ascent, descent }) => ({ position, width: (ascent + descent) / 2 }))

/**
 * Gives both sides of the stroke the full width, so a width of 3 becomes an ascent of 3 and a
 * descent of 3. An entry that isn't an object fails the position check, because its position is
 * undefined.
 */
function widthPointsFromApi(value: unknown) {
  const list = `${PROFILE}.variableWidthPoints`
  if (!Array.isArray(value)) return refuse(`${list}: expected an array`)
  if (value.length === 0) refuse(`${list}: a CUSTOM profile needs at least one point`)
  const points = value.map((point: unknown, i) => {
    const { position, width } = isObject(point) ? point : {}
    if (!isNumber(position) || position < 0 || position > 1)
      return refuse(`${list}[${i}].position: must be between 0 and 1`)
    if (!isNumber(width) || width < 0) return refuse(`${list}[${i}].width: must be ≥ 0`)
    if (width > MAX_EXACT_NUMBER) refuse(`${list}[${i}].width: must be ≤ ${MAX_EXACT_NUMBER}`)
    return { position, ascent: width, descent: width }
  })
  // Plugins may list points in any order. Sorting comes after the checks so that the index in an
  // error message is the one in the plugin's array, and it works on the new array from `map`, so
  // the plugin's own array keeps its order.
  return points.sort((a, b) => a.position - b.position)
}

/**
 * Parses the points of a stroke's width profile that a plugin sets. The stroke's two sides can have different widths at
 * a point, but plugins see only one width. If the plugin doesn't change it, both sides keep their widths.
 */
function mergeWidthPointsFromApi(node: NodeRecord, value: unknown): WidthPoint[] {
  // For an old point with ascent 4 and descent 2, the unchanged form has 3 and 3. If the plugin
  // sends a width of 3 again, the two forms agree and 4 and 2 are kept. Without old points there
  // is nothing to keep, and the new ones are used directly.
  const given = widthPointsFromApi(value)
  const old = parseWidthPoints(node.variableWidthPoints)
  return old.length > 0
    ? applyPartialWrite('VariableWidthPoint', old, widthPointsFromApi(pointsToApi(old)), given)
    : given
}

/**
 * Sets a preset by name, or CUSTOM with points. Points sent along with a preset are ignored. A
 * value that is neither null nor an object has no profile name and goes through the same name
 * check as a misspelled one.
 */
export function setWidthProfile(context: PluginContext, node: NodeRecord, value: unknown): void {
  const { guid } = node
  const given = value === null ? { widthProfile: 'UNIFORM' } : isObject(value) ? value : {}
  const profile = String(given.widthProfile ?? '')
  const points =
    profile === 'CUSTOM' ? { points: mergeWidthPointsFromApi(node, given.variableWidthPoints) } : {}
  if (profile !== 'CUSTOM' && !WIDTH_PROFILES.some((each) => each.value === profile))
    refuse(`${PROFILE}.widthProfile: invalid enum value '${profile}'`)
  // The command is run directly and not through `runCommandOrThrow`, because two of its statuses
  // need messages of their own.
  context.write()
  const { status } = context.ed.engine.runCommand('SET_WIDTH_PROFILE', { refs: [guid], profile, ...points })
  if (status === E_INVALID) refuse(`Cannot set ${PROFILE} on complex vector nodes`)
  if (status === E_READONLY) refuse(`in set_${PROFILE}: Cannot write to a read-only node (a library copy)`)
  if (status !== OK) refuse(`in set_${PROFILE}: the engine refused the change (status ${status})`)
}

// ---------------------------------------------------------------- text on a path

export function createTextPath(
  context: PluginContext,
  shapeId: string,
  segmentIndex: unknown,
  position: unknown,
) {
  const node = requireNode(context, shapeId, [])
  if (!isShape(node.type))
    refuse('in createTextPath: the node must be a vector, rectangle, ellipse, polygon, star or line')
  if (!Number.isInteger(segmentIndex) || (segmentIndex as number) < 0)
    refuse('in createTextPath: segment must be a non-negative integer')
  if (!isNumber(position) || position < 0 || position > 1)
    refuse('in createTextPath: position must be a number between 0 and 1')
  context.write()
  const { engine } = context.ed
  // Each `beginAside` needs its `endAside`, so the latter sits in a `finally` block and also runs
  // when the command is refused. Keep the checks that can refuse above this line.
  engine.beginAside({ refs: [shapeId] })
  let made: string | undefined
  try {
    made = runCommandOrThrow(context, 'createTextPath', 'CREATE_TEXT_PATH', {
      ref: shapeId,
      segment: segmentIndex,
      position,
      replace: true,
    })[0]
  } finally {
    engine.endAside()
  }
  return findHandle(context, made) ?? refuse("Couldn't create a text path from this node")
}
