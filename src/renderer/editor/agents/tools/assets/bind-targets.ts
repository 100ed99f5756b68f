/*
 * Translates the field names that agents use into the targets that the engine binds variables to.
 * `resolveBindTargets` first tries the patterns for indexed fields and component properties, and
 * then looks up plain names in a map whose keys ignore case and separators.
 */
import { BINDABLE_PROPERTIES } from '../../../../../shared/variables/bindable.ts'

/**
 * For example, `cornerRadius`, `corner-radius` and `CORNER_RADIUS` all become `cornerradius`.
 */
const normalizeFieldName = (name: string) => name.toLowerCase().replaceAll(/[\s_-]/g, '')

/**
 * Shared by the padding names in the map below. There the handwritten names come last, so they win
 * over a bindable property with the same key.
 */
const SIDES = {
  horizontal: ['STACK_PADDING_LEFT', 'STACK_PADDING_RIGHT'],
  vertical: ['STACK_PADDING_TOP', 'STACK_PADDING_BOTTOM'],
}

/**
 * Maps the field names that agents may use to the engine's names. The keys are in lower case and without separators.
 */
const BIND_FIELDS: ReadonlyMap<string, readonly string[]> = new Map([
  ...Object.entries(BINDABLE_PROPERTIES).map(([name, field]): [string, string[]] => [
    normalizeFieldName(name),
    [field],
  ]),
  ...Object.entries<string[]>({
    fill: ['fillPaints[0].color'],
    fills: ['fillPaints[0].color'],
    color: ['fillPaints[0].color'],
    textcolor: ['fillPaints[0].color'],
    background: ['fillPaints[0].color'],
    backgroundcolor: ['fillPaints[0].color'],
    stroke: ['strokePaints[0].color'],
    strokes: ['strokePaints[0].color'],
    strokecolor: ['strokePaints[0].color'],
    strokewidth: ['STROKE_WEIGHT'],
    radius: ['CORNER_RADIUS'],
    borderradius: ['CORNER_RADIUS'],
    size: ['WIDTH', 'HEIGHT'],
    gap: ['STACK_SPACING'],
    padding: [...SIDES.vertical, ...SIDES.horizontal],
    paddinghorizontal: SIDES.horizontal,
    horizontalpadding: SIDES.horizontal,
    paddingvertical: SIDES.vertical,
    verticalpadding: SIDES.vertical,
    text: ['TEXT_DATA'],
    visibility: ['VISIBLE'],
    x: ['X_POSITION'],
    y: ['Y_POSITION'],
    rotation: ['ROTATION'],
  }),
])

export const BIND_HELP =
  'Fields: fills[0], strokes[0] (also .opacity or .stops[1]), effects[0].radius, layoutGrids[0].gutterSize, componentProperties.NAME, or a property as width, opacity, cornerRadius, itemSpacing, padding, characters, fontSize, visible'

/**
 * Captures the kind without its ending, so that `fills[0]` and `fillPaints[0]` give the same
 * result.
 */
const PAINT = /^(fill|stroke)(?:s|Paints)\[(\d+)\](?:\.stops\[(\d+)\])?(?:\.(color|opacity))?$/
const EFFECT = /^(effects\[\d+\]\.)(color|radius|spread|x|y|offsetX|offsetY)$/
const GRID = /^(layoutGrids\[\d+\]\.)(numSections|offset|sectionSize|gutterSize|count|gutter)$/
const ENGINE_MEMBER_NAMES: Readonly<Record<string, string>> = {
  offsetX: 'x',
  offsetY: 'y',
  count: 'numSections',
  gutter: 'gutterSize',
}

/**
 * Returns the engine's names for the field to which an agent wants to bind a variable. One name, such as "padding", can
 * stand for several fields. Null if the name is unknown.
 */
export function resolveBindTargets(field: string): readonly string[] | null {
  const name = field.trim()
  // `fills[0].stops[1]` gives the index 0, the stop 1 and no member, and so becomes
  // `fillPaints[0].stops[1].color`.
  const [, list, index, stop, member = 'color'] = PAINT.exec(name) ?? []
  if (list) return [`${list}Paints[${index}]${stop === undefined ? '' : `.stops[${stop}]`}.${member}`]
  // `item` keeps the index and the dot, so `effects[0].offsetY` is joined from `effects[0].` and
  // `y`.
  const [, item, part] = EFFECT.exec(name) ?? GRID.exec(name) ?? []
  if (item && part) return [item + (ENGINE_MEMBER_NAMES[part] ?? part)]
  if (/^componentProperties\../.test(name)) return [name]
  // A name in capitals that isn't in the map is passed on as it is, which leaves it to the engine
  // to accept or refuse it.
  return BIND_FIELDS.get(normalizeFieldName(name)) ?? (/^[A-Z][A-Z_]*$/.test(name) ? [name] : null)
}
