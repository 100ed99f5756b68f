/*
 * Describes how layer properties and variables fit together: which variables can be offered for a
 * property, and which record fields a bound value changes. The tables are fixed lookups keyed by
 * property, and the functions keep no state and return new objects instead of changing the layer
 * passed in. A value goes through fieldsForBoundValue, which forces many numbers into range
 * without saying so. bindingWarning looks at the same raw value separately and explains such cases
 * to the user. Before a gap is bound, changesToDisableAutoGap gives the alignment changes that
 * make the gap a fixed one.
 */
import type { NodeChange, VariableField, VariableScope } from '../schema/index.ts'
import { SCOPE_OPTIONS } from './scopes.ts'
import type { VarType } from './values.ts'

export interface BindSpec {
  /** The type of the variables that are offered first. */
  type: VarType
  /**
   * A second accepted type, as for TEXT_DATA, which names STRING first and FLOAT here. The key is
   * absent if there is no second type.
   */
  also?: VarType
  /** A variable needs this scope to be offered for the property. Null if all variables are offered. */
  scope: VariableScope | null
  /**
   * Text for display only. It doesn't identify a property: STACK_COUNTER_SPACING and GRID_ROW_GAP
   * have the same label.
   */
  label: string
}

/**
 * Spreading an undefined `also` adds nothing, so the key is left out instead of being stored as
 * undefined.
 */
const spec = (type: VarType, scope: VariableScope | null, label: string, also?: VarType): BindSpec => ({
  type,
  ...(also && { also }),
  scope,
  label,
})

/**
 * The properties of layers that can be bound to variables in a panel. Colours aren't included, since they are bound in
 * fills, strokes and effects.
 */
export const BINDING_SPECS: Readonly<Partial<Record<VariableField, BindSpec>>> = {
  CORNER_RADIUS: spec('FLOAT', 'CORNER_RADIUS', 'Corner radius'),
  RECTANGLE_TOP_LEFT_CORNER_RADIUS: spec('FLOAT', 'CORNER_RADIUS', 'Top left corner radius'),
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: spec('FLOAT', 'CORNER_RADIUS', 'Top right corner radius'),
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: spec('FLOAT', 'CORNER_RADIUS', 'Bottom left corner radius'),
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: spec('FLOAT', 'CORNER_RADIUS', 'Bottom right corner radius'),
  OPACITY: spec('FLOAT', 'OPACITY', 'Opacity'),
  WIDTH: spec('FLOAT', 'WIDTH_HEIGHT', 'Width'),
  HEIGHT: spec('FLOAT', 'WIDTH_HEIGHT', 'Height'),
  MIN_WIDTH: spec('FLOAT', 'WIDTH_HEIGHT', 'Min width'),
  MAX_WIDTH: spec('FLOAT', 'WIDTH_HEIGHT', 'Max width'),
  MIN_HEIGHT: spec('FLOAT', 'WIDTH_HEIGHT', 'Min height'),
  MAX_HEIGHT: spec('FLOAT', 'WIDTH_HEIGHT', 'Max height'),
  STACK_SPACING: spec('FLOAT', 'GAP', 'Gap between items'),
  STACK_COUNTER_SPACING: spec('FLOAT', 'GAP', 'Gap between rows'),
  GRID_ROW_GAP: spec('FLOAT', 'GAP', 'Gap between rows'),
  GRID_COLUMN_GAP: spec('FLOAT', 'GAP', 'Gap between columns'),
  STACK_PADDING_LEFT: spec('FLOAT', 'GAP', 'Left padding'),
  STACK_PADDING_TOP: spec('FLOAT', 'GAP', 'Top padding'),
  STACK_PADDING_RIGHT: spec('FLOAT', 'GAP', 'Right padding'),
  STACK_PADDING_BOTTOM: spec('FLOAT', 'GAP', 'Bottom padding'),
  STROKE_WEIGHT: spec('FLOAT', 'STROKE_FLOAT', 'Stroke weight'),
  BORDER_TOP_WEIGHT: spec('FLOAT', 'STROKE_FLOAT', 'Top stroke weight'),
  BORDER_BOTTOM_WEIGHT: spec('FLOAT', 'STROKE_FLOAT', 'Bottom stroke weight'),
  BORDER_LEFT_WEIGHT: spec('FLOAT', 'STROKE_FLOAT', 'Left stroke weight'),
  BORDER_RIGHT_WEIGHT: spec('FLOAT', 'STROKE_FLOAT', 'Right stroke weight'),
  VISIBLE: spec('BOOLEAN', null, 'Visibility'),
  TEXT_DATA: spec('STRING', 'TEXT_CONTENT', 'Text content', 'FLOAT'),
  FONT_FAMILY: spec('STRING', 'FONT_FAMILY', 'Font family'),
  FONT_STYLE: spec('STRING', 'FONT_STYLE', 'Font style'),
  FONT_SIZE: spec('FLOAT', 'FONT_SIZE', 'Font size'),
  LINE_HEIGHT: spec('FLOAT', 'LINE_HEIGHT', 'Line height'),
  LETTER_SPACING: spec('FLOAT', 'LETTER_SPACING', 'Letter spacing'),
  PARAGRAPH_SPACING: spec('FLOAT', 'PARAGRAPH_SPACING', 'Paragraph spacing'),
  PARAGRAPH_INDENT: spec('FLOAT', 'PARAGRAPH_INDENT', 'Paragraph indent'),
  X_POSITION: spec('FLOAT', 'TRANSFORM', 'X-position'),
  Y_POSITION: spec('FLOAT', 'TRANSFORM', 'Y-position'),
  ROTATION: spec('FLOAT', 'TRANSFORM', 'Rotation'),
  POLYGON_COUNT: spec('FLOAT', null, 'Count'),
}

/** The fields of a layer's record that each bindable property sets. */
export const FIELDS_BY_PROPERTY: Readonly<Partial<Record<VariableField, readonly (keyof NodeChange)[]>>> = {
  CORNER_RADIUS: [
    'cornerRadius',
    'rectangleTopLeftCornerRadius',
    'rectangleTopRightCornerRadius',
    'rectangleBottomRightCornerRadius',
    'rectangleBottomLeftCornerRadius',
    'rectangleCornerRadiiIndependent',
  ],
  RECTANGLE_TOP_LEFT_CORNER_RADIUS: ['rectangleTopLeftCornerRadius'],
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: ['rectangleTopRightCornerRadius'],
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: ['rectangleBottomLeftCornerRadius'],
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: ['rectangleBottomRightCornerRadius'],
  OPACITY: ['opacity'],
  WIDTH: ['size'],
  HEIGHT: ['size'],
  MIN_WIDTH: ['minSize'],
  MIN_HEIGHT: ['minSize'],
  MAX_WIDTH: ['maxSize'],
  MAX_HEIGHT: ['maxSize'],
  STACK_SPACING: ['stackSpacing'],
  STACK_COUNTER_SPACING: ['stackCounterSpacing'],
  GRID_ROW_GAP: ['gridRowGap'],
  GRID_COLUMN_GAP: ['gridColumnGap'],
  STACK_PADDING_LEFT: ['stackHorizontalPadding'],
  STACK_PADDING_TOP: ['stackVerticalPadding'],
  STACK_PADDING_RIGHT: ['stackPaddingRight'],
  STACK_PADDING_BOTTOM: ['stackPaddingBottom'],
  STROKE_WEIGHT: ['strokeWeight'],
  BORDER_TOP_WEIGHT: ['borderTopWeight'],
  BORDER_BOTTOM_WEIGHT: ['borderBottomWeight'],
  BORDER_LEFT_WEIGHT: ['borderLeftWeight'],
  BORDER_RIGHT_WEIGHT: ['borderRightWeight'],
  VISIBLE: ['visible'],
  TEXT_DATA: ['textData'],
  FONT_FAMILY: ['fontName'],
  FONT_STYLE: ['fontName'],
  FONT_SIZE: ['fontSize'],
  LINE_HEIGHT: ['lineHeight'],
  LETTER_SPACING: ['letterSpacing'],
  PARAGRAPH_SPACING: ['paragraphSpacing'],
  PARAGRAPH_INDENT: ['paragraphIndent'],
  X_POSITION: ['transform'],
  Y_POSITION: ['transform'],
  ROTATION: ['transform'],
  POLYGON_COUNT: ['count'],
  STAR_INNER_SCALE: ['starInnerScale'],
  ARC_DATA_STARTING_ANGLE: ['arcData'],
  ARC_DATA_ENDING_ANGLE: ['arcData'],
  ARC_DATA_INNER_RADIUS: ['arcData'],
  PATH_TRIM_START: ['pathTrim'],
  PATH_TRIM_END: ['pathTrim'],
  HYPERLINK: ['hyperlink'],
  OVERRIDDEN_SYMBOL_ID: ['overriddenSymbolID', 'symbolData'],
}

/** Whether a variable with these scopes can be offered for a property that requires `scope`. */
export function isScopeAllowed(scopes: readonly string[] | null, scope: string | null): boolean {
  // Null on either side means there is no restriction. An empty list is different: it matches
  // nothing unless the property itself requires no scope.
  if (scope === null || scopes === null || scopes.includes('ALL_SCOPES') || scopes.includes(scope))
    return true
  // a scope such as "Fill" includes the narrower ones below it, such as "Text"
  return SCOPE_OPTIONS.COLOR.some(
    (wide) => scopes.includes(wide.scope) && wide.children?.some((narrow) => narrow.scope === scope),
  )
}

/**
 * A partial record, in which only the fields to be changed are present.
 */
type Fields = Partial<NodeChange>
/**
 * NaN and the infinities are rejected too. Math.max and Math.min would pass NaN on, so the
 * clamping below relies on this check.
 */
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** Properties that set a single number. Each has the field of the layer's record and the smallest allowed value. */
const NUMBER_FIELDS: Readonly<Partial<Record<VariableField, [field: keyof NodeChange, least: number]>>> = {
  STACK_SPACING: ['stackSpacing', Number.NEGATIVE_INFINITY],
  STACK_COUNTER_SPACING: ['stackCounterSpacing', Number.NEGATIVE_INFINITY],
  GRID_ROW_GAP: ['gridRowGap', 0],
  GRID_COLUMN_GAP: ['gridColumnGap', 0],
  STACK_PADDING_LEFT: ['stackHorizontalPadding', 0],
  STACK_PADDING_TOP: ['stackVerticalPadding', 0],
  STACK_PADDING_RIGHT: ['stackPaddingRight', 0],
  STACK_PADDING_BOTTOM: ['stackPaddingBottom', 0],
  STROKE_WEIGHT: ['strokeWeight', 0],
  BORDER_TOP_WEIGHT: ['borderTopWeight', 0],
  BORDER_BOTTOM_WEIGHT: ['borderBottomWeight', 0],
  BORDER_LEFT_WEIGHT: ['borderLeftWeight', 0],
  BORDER_RIGHT_WEIGHT: ['borderRightWeight', 0],
  FONT_SIZE: ['fontSize', 1],
  PARAGRAPH_SPACING: ['paragraphSpacing', Number.NEGATIVE_INFINITY],
  PARAGRAPH_INDENT: ['paragraphIndent', Number.NEGATIVE_INFINITY],
}

/** Returns the record fields for the value of a bound variable, or null if the value has the wrong type. */
export function fieldsForBoundValue(field: string, value: unknown, node: Fields): Fields | null {
  // Properties in the table need no other data from the layer, so they are finished here and never
  // reach the switches below.
  const amount = NUMBER_FIELDS[field as VariableField]
  // The table's second item is a lower bound: a font size of 0.5 becomes 1 and a grid gap of -4
  // becomes 0, while a stack spacing of -4 stays, since its bound is negative infinity.
  if (amount) return isNumber(value) ? { [amount[0]]: Math.max(amount[1], value) } : null
  // Properties whose values aren't numbers must be handled before the number check below, which
  // would turn them all into null.
  switch (field) {
    case 'VISIBLE':
      return typeof value === 'boolean' ? { visible: value } : null
    case 'TEXT_DATA':
      return typeof value === 'string' ? { textData: { characters: value } } : null
    case 'FONT_FAMILY':
      if (typeof value !== 'string' || !value) return null
      // Family and style share one field, so binding one of them has to carry over the other from
      // the layer. An empty family is refused above, as is an empty style below.
      return { fontName: { family: value, style: node.fontName?.style ?? 'Regular', postscript: '' } }
    case 'FONT_STYLE':
      if (typeof value !== 'string' || !value) return null
      return { fontName: { family: node.fontName?.family ?? 'Inter', style: value, postscript: '' } }
  }
  // From here on, each property needs a finite number.
  if (!isNumber(value)) return null
  // Width and height are stored as a pair. The current size supplies the side that isn't bound,
  // and a layer without a size counts as 0 by 0.
  const size = node.size ?? { x: 0, y: 0 }
  // The value with negatives raised to 0. Besides corner radii, the min and max sizes below use it
  // too.
  const radius = Math.max(0, value)
  switch (field) {
    case 'CORNER_RADIUS':
      // One radius for the whole layer overwrites all four corners and clears the flag for
      // independent corners. The cases for single corners set that flag and leave the other
      // corners out of the result.
      return {
        cornerRadius: radius,
        rectangleTopLeftCornerRadius: radius,
        rectangleTopRightCornerRadius: radius,
        rectangleBottomLeftCornerRadius: radius,
        rectangleBottomRightCornerRadius: radius,
        rectangleCornerRadiiIndependent: false,
      }
    case 'RECTANGLE_TOP_LEFT_CORNER_RADIUS':
      return { rectangleTopLeftCornerRadius: radius, rectangleCornerRadiiIndependent: true }
    case 'RECTANGLE_TOP_RIGHT_CORNER_RADIUS':
      return { rectangleTopRightCornerRadius: radius, rectangleCornerRadiiIndependent: true }
    case 'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS':
      return { rectangleBottomLeftCornerRadius: radius, rectangleCornerRadiiIndependent: true }
    case 'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS':
      return { rectangleBottomRightCornerRadius: radius, rectangleCornerRadiiIndependent: true }
    case 'OPACITY':
      // Variables hold opacity as a percentage, but the record holds a fraction: 45 becomes 0.45,
      // and 150 is limited to 100 and becomes 1.
      return { opacity: Math.min(100, Math.max(0, value)) / 100 }
    case 'WIDTH':
      // A bound width of 0 or less becomes 0.01, so the side never collapses to zero. The height
      // is passed on unchanged.
      return { size: { x: Math.max(0.01, value), y: size.y } }
    case 'HEIGHT':
      return { size: { x: size.x, y: Math.max(0.01, value) } }
    case 'MIN_WIDTH':
      // Both limits are in one field as well, so the other axis is copied. If it has no limit yet
      // it gets 0, which bindingWarning treats as no limit.
      return { minSize: { value: { x: radius, y: node.minSize?.value?.y ?? 0 } } }
    case 'MIN_HEIGHT':
      return { minSize: { value: { x: node.minSize?.value?.x ?? 0, y: radius } } }
    case 'MAX_WIDTH':
      return { maxSize: { value: { x: radius, y: node.maxSize?.value?.y ?? 0 } } }
    case 'MAX_HEIGHT':
      return { maxSize: { value: { x: node.maxSize?.value?.x ?? 0, y: radius } } }
    case 'LINE_HEIGHT':
      // A bound number is taken as pixels whatever unit the layer used before, and isn't clamped.
      return { lineHeight: { value, units: 'PIXELS' } }
    case 'LETTER_SPACING':
      return { letterSpacing: { value, units: 'PIXELS' } }
  }
  // Numbers for properties without a case, such as ROTATION, also end here, so null doesn't always
  // mean a wrong type.
  return null
}

/**
 * Affects warnings only. The lower bounds for stored values are set separately in NUMBER_FIELDS
 * and fieldsForBoundValue.
 */
const PROPERTIES_ALLOWING_NEGATIVES = new Set([
  'STACK_SPACING',
  'STACK_COUNTER_SPACING',
  'LETTER_SPACING',
  'LINE_HEIGHT',
  'X_POSITION',
  'Y_POSITION',
  'ROTATION',
])

/** Returns a warning, in English, if a bound number is outside the range that the property can show. Otherwise null. */
export function bindingWarning(field: string, value: unknown, node: Fields): string | null {
  // Values of other types get no warning here; fieldsForBoundValue is what rejects or accepts
  // them.
  if (!isNumber(value)) return null
  if (field === 'OPACITY') {
    // Exactly 100 and exactly 0 are within the range and give no warning.
    if (value > 100) return 'Above 100%: the layer is fully opaque'
    return value < 0 ? 'Below 0%: the layer is fully transparent' : null
  }
  if (field === 'WIDTH' || field === 'HEIGHT') {
    const axis = field === 'WIDTH' ? 'x' : 'y'
    const side = field === 'WIDTH' ? 'width' : 'height'
    // The limits are read on the same axis as the bound side.
    const least = node.minSize?.value?.[axis]
    const most = node.maxSize?.value?.[axis]
    if (value <= 0) return 'Must be greater than 0'
    // A limit that is missing or 0 is ignored. With a min width of 100, a width of 80 gets this
    // warning. The min is checked before the max, so it wins if the value breaks both.
    if (least && value < least) return `Less than the min ${side}`
    return most && value > most ? `Greater than the max ${side}` : null
  }
  // Matches the lower bound of 1 in NUMBER_FIELDS, and must come before the general check, which
  // would let 0.5 pass.
  if (field === 'FONT_SIZE') return value < 1 ? 'Must be at least 1' : null
  return value < 0 && !PROPERTIES_ALLOWING_NEGATIVES.has(field) ? "Can't be negative" : null
}

/**
 * Returns the changes that are needed before a gap can be bound to a variable. Frames that distribute their children
 * over the available space have no fixed gap, so their alignment is changed.
 */
export function changesToDisableAutoGap<I>(
  nodes: readonly (Pick<Fields, 'stackPrimaryAlignItems' | 'stackCounterAlignContent'> & { guid?: I })[],
  boundFields: readonly string[],
): { guid: I; fields: Fields }[] {
  // Layers that need no change are dropped, so the result can be shorter than `nodes` or empty.
  return nodes.flatMap((node) => {
    const fields: Fields = {}
    // Matches every alignment whose name starts with this prefix, whereas the check for the
    // counter axis accepts one exact value.
    if (boundFields.includes('STACK_SPACING') && node.stackPrimaryAlignItems?.startsWith('SPACE'))
      fields.stackPrimaryAlignItems = 'MIN'
    if (boundFields.includes('STACK_COUNTER_SPACING') && node.stackCounterAlignContent === 'SPACE_BETWEEN')
      fields.stackCounterAlignContent = 'AUTO'
    // The cast hides that `guid` is optional. Callers must pass layers with a guid if they use it
    // to apply the changes.
    return Object.keys(fields).length ? [{ guid: node.guid as I, fields }] : []
  })
}
