import type { BoundVariables } from './values.ts'

export interface VariableBinding {
  variable: string
  /**
   * The property to which the variable is bound, by its name in the engine. This is a field of the layer, one value of
   * a list item, or a component property.
   */
  target: string
}
/** Returns the reference by which responses of the REST API mention a variable. */
export type AliasOf = (variable: string) => { type: 'VARIABLE_ALIAS'; id: string }

/** The names of fields in the REST API, by the engine's names. */
const API_NAME_BY_FIELD = new Map<string, string>([
  ['OPACITY', 'opacity'],
  ['VISIBLE', 'visible'],
  ['TEXT_DATA', 'characters'],
  ['STROKE_WEIGHT', 'strokeWeight'],
  ['STACK_SPACING', 'itemSpacing'],
  ['STACK_COUNTER_SPACING', 'counterAxisSpacing'],
  ['STACK_PADDING_LEFT', 'paddingLeft'],
  ['STACK_PADDING_RIGHT', 'paddingRight'],
  ['STACK_PADDING_TOP', 'paddingTop'],
  ['STACK_PADDING_BOTTOM', 'paddingBottom'],
  ['MIN_WIDTH', 'minWidth'],
  ['MAX_WIDTH', 'maxWidth'],
  ['MIN_HEIGHT', 'minHeight'],
  ['MAX_HEIGHT', 'maxHeight'],
  ['GRID_ROW_GAP', 'gridRowGap'],
  ['GRID_COLUMN_GAP', 'gridColumnGap'],
  ['HYPERLINK', 'hyperlink'],
])
/**
 * The names of text properties in the REST API, by the engine's names. Responses contain them as lists, because parts
 * of a text can have different values.
 */
const API_NAME_BY_TEXT_FIELD = new Map<string, string>([
  ['FONT_FAMILY', 'fontFamily'],
  ['FONT_STYLE', 'fontStyle'],
  ['FONT_SIZE', 'fontSize'],
  ['FONT_VARIATIONS', 'fontVariations'],
  ['LETTER_SPACING', 'letterSpacing'],
  ['LINE_HEIGHT', 'lineHeight'],
  ['PARAGRAPH_SPACING', 'paragraphSpacing'],
  ['PARAGRAPH_INDENT', 'paragraphIndent'],
])
const CORNERS = new Map<string, string>([
  ['RECTANGLE_TOP_LEFT_CORNER_RADIUS', 'topLeftRadius'],
  ['RECTANGLE_TOP_RIGHT_CORNER_RADIUS', 'topRightRadius'],
  ['RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS', 'bottomRightRadius'],
  ['RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS', 'bottomLeftRadius'],
])
const SIDES = new Map<string, string>([
  ['BORDER_TOP_WEIGHT', 'top'],
  ['BORDER_RIGHT_WEIGHT', 'right'],
  ['BORDER_BOTTOM_WEIGHT', 'bottom'],
  ['BORDER_LEFT_WEIGHT', 'left'],
])
const AXES = new Map<string, string>([
  ['WIDTH', 'x'],
  ['HEIGHT', 'y'],
])
const EFFECT = new Map<string, string>([
  ['color', 'color'],
  ['radius', 'radius'],
  ['spread', 'spread'],
  ['x', 'offsetX'],
  ['y', 'offsetY'],
])
const GRID = new Map<string, string>([
  ['sectionSize', 'sectionSize'],
  ['numSections', 'count'],
  ['offset', 'offset'],
  ['gutterSize', 'gutterSize'],
])
const PAINTS = { fillPaints: 'fills', strokePaints: 'strokes' } as const
const ITEM_TARGET = /^(fillPaints|strokePaints|effects|layoutGrids)\[(\d+)\]\.(\w+)$/

export interface Bindings {
  node: BoundVariables
  /** Returns the variables that are bound to one item in a list, such as the second fill. */
  item(
    list: 'fillPaints' | 'strokePaints' | 'effects' | 'layoutGrids',
    index: number,
  ): BoundVariables | undefined
}

/** Converts the variables of a layer to the structure that the REST API uses. */
export function toRestBindings(bindings: readonly VariableBinding[], aliasOf: AliasOf): Bindings {
  const node: BoundVariables = {}
  const items = new Map<string, BoundVariables>()
  const put = (name: string, key: string, alias: unknown) => {
    node[name] = { ...(node[name] as object), [key]: alias }
  }
  const corner = (field: string, name: string, alias: unknown) => {
    node[name] = alias
    put('rectangleCornerRadii', field, alias)
  }
  for (const { variable, target } of bindings) {
    if (!variable) continue
    const alias = aliasOf(variable)
    const [, list, index, member] = ITEM_TARGET.exec(target) ?? []
    if (list && member) {
      const isPaint = list === 'fillPaints' || list === 'strokePaints'
      const names = list === 'effects' ? EFFECT : GRID
      const field = isPaint ? (member === 'color' ? 'color' : undefined) : names.get(member)
      if (!field) continue
      const place = `${list} ${index}`
      items.set(place, { ...items.get(place), [field]: alias })
      const name = isPaint ? PAINTS[list] : list
      const known = (node[name] ?? []) as { id: string }[]
      if (isPaint || !known.some(({ id }) => id === alias.id)) node[name] = [...known, alias]
    } else if (API_NAME_BY_FIELD.has(target)) node[API_NAME_BY_FIELD.get(target)!] = alias
    else if (API_NAME_BY_TEXT_FIELD.has(target)) node[API_NAME_BY_TEXT_FIELD.get(target)!] = [alias]
    else if (AXES.has(target)) put('size', AXES.get(target)!, alias)
    else if (SIDES.has(target)) put('individualStrokeWeights', SIDES.get(target)!, alias)
    else if (CORNERS.has(target)) corner(target, CORNERS.get(target)!, alias)
    else if (target === 'CORNER_RADIUS') for (const [field, name] of CORNERS) corner(field, name, alias)
    else if (target.startsWith('componentProperties.')) {
      const properties = new Map(Object.entries((node.componentProperties ?? {}) as object))
      // Use a map, because users can give a property any name, even `__proto__`.
      properties.set(target.slice('componentProperties.'.length), alias)
      node.componentProperties = Object.fromEntries(properties)
    }
  }
  return { node, item: (list, index) => items.get(`${list} ${index}`) }
}
