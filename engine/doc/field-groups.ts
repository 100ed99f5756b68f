import { FieldGroup } from '../engine.ts'
import type { NodeChange } from '../layer.ts'

const { GEOMETRY, SHAPE, DETAILS, LAYOUT, COLORS, COMPONENT, TEXT, REST } = FieldGroup

/**
 * Bits that describe what a change of a field can affect in addition to its `FieldGroup`. They are combined with the
 * bits of the field groups.
 */
export const FieldEffect = {
  /** Mask for the bits of the field groups. */
  GROUPS: 255,
  /** The field isn't part of a layer's record. It only says which node a message changes, and how. */
  MESSAGE: 1 << 8,
  /** The change doesn't affect the layer's pixels. */
  UNPAINTED: 1 << 9,
  TRANSFORM: 1 << 10,
  SIZE: 1 << 11,
  TYPE: 1 << 12,
  PARENT: 1 << 13,
  NAME: 1 << 14,
  /** The change can affect the paint order of siblings although no list of children changes. */
  ORDER: 1 << 15,
  /** Which field groups changed depends on the old and new values, see `changedGroupsByEffect`. */
  MIXED: 1 << 16,
  /**
   * Other layers can depend on the field, because it belongs to a variable, style or component or refers to one. Fields
   * without this bit only affect their own layer.
   */
  SHARED: 1 << 17,
  /** All bits, for a record that is replaced completely. */
  ALL: (1 << 18) - 1,
} as const

const groupByFieldName = new Map<string, number>()
function assignGroup(bits: number, names: string) {
  for (const name of names.trim().split(/\s+/)) groupByFieldName.set(name, bits)
}

assignGroup(GEOMETRY, 'transform size')
assignGroup(
  SHAPE,
  `cornerRadius rectangleCornerRadiiIndependent rectangleTopLeftCornerRadius rectangleTopRightCornerRadius
  rectangleBottomRightCornerRadius rectangleBottomLeftCornerRadius cornerSmoothing invertedCornerMask arcData
  count starInnerScale pathTrim strokeWeight strokeAlign strokeCap strokeJoin miterLimit dashPattern
  borderTopWeight borderRightWeight borderBottomWeight borderLeftWeight borderStrokeWeightsIndependent
  variableWidthPoints strokeBrush brushType scatterStrokeSettings stretchStrokeSettings dynamicStrokeSettings
  transformModifiers frameMaskDisabled`,
)
// strokes can take up space in auto layout
assignGroup(
  SHAPE | LAYOUT,
  `strokeWeight strokeAlign borderTopWeight borderRightWeight borderBottomWeight borderLeftWeight
  borderStrokeWeightsIndependent`,
)
// areas of a path can have their own colours, and text can follow the path
assignGroup(SHAPE | LAYOUT | COLORS, 'vectorData')
assignGroup(
  DETAILS,
  'name visible locked mask maskType booleanOperation isSlot isSlotContent proportionsConstrained',
)
assignGroup(LAYOUT, 'horizontalConstraint verticalConstraint minSize maxSize bordersTakeSpace')
// the layer's icon in the layers panel depends on these fields, unlike gaps and padding
assignGroup(LAYOUT | DETAILS, 'resizeToFit stackMode stackWrap stackPositioning')
assignGroup(
  COLORS,
  `fillPaints strokePaints effects styleIdForFill styleIdForEffect backgroundColor
  backgroundOpacity backgroundEnabled opacity blendMode`,
)
// the style may add a stroke, which can take up space in auto layout
assignGroup(COLORS | LAYOUT, 'styleIdForStrokeFill')
assignGroup(
  COMPONENT,
  `symbolData overriddenSymbolID componentPropAssignments componentPropDefs componentPropRefs
  variantPropSpecs stateGroupPropertyValueOrders propsAreBubbled parameterConsumptionMap
  variableModeBySetMap layerKey detachedSymbolId slotContentId`,
)
// the layers panel also shows the parent of a layer
assignGroup(REST | DETAILS, 'parentIndex')
// the layer's icon in the layers panel depends on these two fields as well
assignGroup(COMPONENT | DETAILS, 'type isStateGroup')
assignGroup(
  TEXT,
  `textData fontName fontSize lineHeight letterSpacing textAutoResize textAlignHorizontal textAlignVertical
  autoRename styleIdForText paragraphSpacing paragraphIndent listSpacing textTruncation maxLines textCase
  fontVariations detachOpticalSizeFromFontSize toggledOnOTFeatures toggledOffOTFeatures fontVariantNumericFigure
  fontVariantNumericSpacing fontVariantNumericFraction fontVariantOrdinal fontVariantSlashedZero leadingTrim textWrapStyle hyperlink textPathStart`,
)

/** Returns the field group that the NODES_CHANGED event reports for a field. */
function fieldGroupOf(field: string): number {
  const known = groupByFieldName.get(field)
  if (known !== undefined) return known
  if (field.startsWith('stack') || field.startsWith('grid')) return LAYOUT
  return field.startsWith('text') ? TEXT : REST
}

const PLAIN_NUMBER_FIELDS = new Set(
  `opacity cornerRadius rectangleTopLeftCornerRadius rectangleTopRightCornerRadius rectangleBottomRightCornerRadius
  rectangleBottomLeftCornerRadius cornerSmoothing strokeWeight borderTopWeight borderRightWeight borderBottomWeight
  borderLeftWeight`.split(/\s+/),
)
const EFFECTS_BY_FIELD: Readonly<Record<string, number>> = {
  guid: FieldEffect.MESSAGE,
  phase: FieldEffect.MESSAGE,
  clearedFields: FieldEffect.MESSAGE,
  name: FieldEffect.NAME | FieldEffect.UNPAINTED,
  autoRename: FieldEffect.UNPAINTED,
  locked: FieldEffect.UNPAINTED,
  editInfo: FieldEffect.UNPAINTED,
  transform: FieldEffect.TRANSFORM,
  size: FieldEffect.SIZE,
  type: FieldEffect.TYPE,
  parentIndex: FieldEffect.PARENT,
  stackReverseZIndex: FieldEffect.ORDER,
  visible: FieldEffect.ORDER,
  stackPositioning: FieldEffect.ORDER,
  fillPaints: FieldEffect.MIXED,
  strokePaints: FieldEffect.MIXED,
  textData: FieldEffect.MIXED,
}
const knownEffects = new Map<string, number>()

/** Returns the group of a field, combined with the bits of `FieldEffect` for it. */
export function fieldEffectOf(field: string): number {
  const known = knownEffects.get(field)
  if (known !== undefined) return known
  const groups = fieldGroupOf(field)
  const alone = !(groups & ~(GEOMETRY | LAYOUT)) || PLAIN_NUMBER_FIELDS.has(field)
  const bits = groups | (EFFECTS_BY_FIELD[field] ?? 0) | (alone ? 0 : FieldEffect.SHARED)
  knownEffects.set(field, bits)
  return bits
}

/**
 * Returns the groups of the fields that changed. `before` has the old values of the changed fields only, `after` the
 * new record.
 */
export function changedFieldGroups(before: Partial<NodeChange>, after: Partial<NodeChange>): number {
  let meaning = 0
  for (const field in before) meaning |= fieldEffectOf(field)
  return changedGroupsByEffect(meaning, before, after)
}

/**
 * Returns the groups of the fields that changed, like `changedFieldGroups`. `effects` combines the results of
 * `fieldEffectOf` for all changed fields.
 */
export function changedGroupsByEffect(
  effects: number,
  before: Partial<NodeChange>,
  after: Partial<NodeChange>,
): number {
  let groups = effects & FieldEffect.GROUPS
  if (!(effects & FieldEffect.MIXED)) return groups
  if ('fillPaints' in before && visibleMediaType(before) !== visibleMediaType(after)) groups |= DETAILS
  // a stroke that appears or disappears can take up space in auto layout
  if (
    'strokePaints' in before &&
    hasVisiblePaint(before.strokePaints) !== hasVisiblePaint(after.strokePaints)
  )
    groups |= LAYOUT
  if (
    after.styleType &&
    'fillPaints' in before &&
    hasVisiblePaint(before.fillPaints) !== hasVisiblePaint(after.fillPaints)
  )
    groups |= LAYOUT
  if ('textData' in before && coloredTextStyles(before) !== coloredTextStyles(after)) groups |= COLORS
  return groups
}

/** Returns the character styles of a text if at least one of them sets a colour. */
const coloredTextStyles = ({ textData }: Partial<NodeChange>) =>
  textData?.styleOverrideTable?.some(({ fillPaints }) => fillPaints) && textData.styleOverrideTable

const hasVisiblePaint = (paints: NodeChange['fillPaints'] = []) =>
  paints.some(({ visible }) => visible !== false)

function visibleMediaType(rec: Partial<NodeChange>) {
  for (const paint of rec.fillPaints ?? [])
    if (paint.visible !== false && (paint.type === 'IMAGE' || paint.type === 'VIDEO')) return paint.type
  return null
}
