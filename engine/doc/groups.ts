import { FieldGroup } from '../engine.ts'
import type { NodeChange } from '../layer.ts'

const { GEOMETRY, SHAPE, DETAILS, LAYOUT, COLORS, COMPONENT, TEXT, REST } = FieldGroup

/** What a change of a field means beside its group, in the bits above those. */
export const Meaning = {
  /** The bits of the groups themselves. */
  GROUPS: 255,
  /** It is no field of the layer: it says which one, or what happens to it. */
  MESSAGE: 1 << 8,
  /** The layer's pixels stay as they are. */
  UNPAINTED: 1 << 9,
  TRANSFORM: 1 << 10,
  SIZE: 1 << 11,
  TYPE: 1 << 12,
  PARENT: 1 << 13,
  NAME: 1 << 14,
  /** Who is painted on top of whom may change without any list doing so. */
  ORDER: 1 << 15,
  /** Which groups change depends on the values. */
  MIXED: 1 << 16,
  /** May bring in, or be, what variables, styles and components go by. The others concern their own layer alone. */
  SHARED: 1 << 17,
  /** Another record altogether. */
  ALL: (1 << 18) - 1,
} as const

const byName = new Map<string, number>()
function group(bits: number, names: string) {
  for (const name of names.trim().split(/\s+/)) byName.set(name, bits)
}

group(GEOMETRY, 'transform size')
group(
  SHAPE,
  `cornerRadius rectangleCornerRadiiIndependent rectangleTopLeftCornerRadius rectangleTopRightCornerRadius
  rectangleBottomRightCornerRadius rectangleBottomLeftCornerRadius cornerSmoothing invertedCornerMask arcData
  count starInnerScale pathTrim strokeWeight strokeAlign strokeCap strokeJoin miterLimit dashPattern
  borderTopWeight borderRightWeight borderBottomWeight borderLeftWeight borderStrokeWeightsIndependent
  variableWidthPoints strokeBrush brushType scatterStrokeSettings stretchStrokeSettings dynamicStrokeSettings
  transformModifiers frameMaskDisabled`,
)
// strokes may take space in auto layout
group(
  SHAPE | LAYOUT,
  `strokeWeight strokeAlign borderTopWeight borderRightWeight borderBottomWeight borderLeftWeight
  borderStrokeWeightsIndependent`,
)
// areas may have colours of their own, and text may follow the path
group(SHAPE | LAYOUT | COLORS, 'vectorData')
group(
  DETAILS,
  'name visible locked mask maskType booleanOperation isSlot isSlotContent proportionsConstrained',
)
group(LAYOUT, 'horizontalConstraint verticalConstraint minSize maxSize bordersTakeSpace')
// a row's icon shows these, but no gap or padding
group(LAYOUT | DETAILS, 'resizeToFit stackMode stackWrap stackPositioning')
group(
  COLORS,
  `fillPaints strokePaints effects styleIdForFill styleIdForEffect backgroundColor
  backgroundOpacity backgroundEnabled opacity blendMode`,
)
// it may bring a stroke where there was none
group(COLORS | LAYOUT, 'styleIdForStrokeFill')
group(
  COMPONENT,
  `symbolData overriddenSymbolID componentPropAssignments componentPropDefs componentPropRefs
  variantPropSpecs stateGroupPropertyValueOrders propsAreBubbled parameterConsumptionMap
  variableModeBySetMap layerKey detachedSymbolId slotContentId`,
)
// a row knows the layer that it lies in
group(REST | DETAILS, 'parentIndex')
// these two also say which icon a layer's row has
group(COMPONENT | DETAILS, 'type isStateGroup')
group(
  TEXT,
  `textData fontName fontSize lineHeight letterSpacing textAutoResize textAlignHorizontal textAlignVertical
  autoRename styleIdForText paragraphSpacing paragraphIndent listSpacing textTruncation maxLines textCase
  fontVariations detachOpticalSizeFromFontSize toggledOnOTFeatures toggledOffOTFeatures fontVariantNumericFigure
  fontVariantNumericSpacing fontVariantNumericFraction fontVariantOrdinal fontVariantSlashedZero leadingTrim textWrapStyle hyperlink textPathStart`,
)

/** The group of a field that changed, as NODES_CHANGED tells it. */
function groupOf(field: string): number {
  const known = byName.get(field)
  if (known !== undefined) return known
  if (field.startsWith('stack') || field.startsWith('grid')) return LAYOUT
  return field.startsWith('text') ? TEXT : REST
}

const NUMBERS = new Set(
  `opacity cornerRadius rectangleTopLeftCornerRadius rectangleTopRightCornerRadius rectangleBottomRightCornerRadius
  rectangleBottomLeftCornerRadius cornerSmoothing strokeWeight borderTopWeight borderRightWeight borderBottomWeight
  borderLeftWeight`.split(/\s+/),
)
const MEANINGS: Readonly<Record<string, number>> = {
  guid: Meaning.MESSAGE,
  phase: Meaning.MESSAGE,
  clearedFields: Meaning.MESSAGE,
  name: Meaning.NAME | Meaning.UNPAINTED,
  autoRename: Meaning.UNPAINTED,
  locked: Meaning.UNPAINTED,
  editInfo: Meaning.UNPAINTED,
  transform: Meaning.TRANSFORM,
  size: Meaning.SIZE,
  type: Meaning.TYPE,
  parentIndex: Meaning.PARENT,
  stackReverseZIndex: Meaning.ORDER,
  visible: Meaning.ORDER,
  stackPositioning: Meaning.ORDER,
  fillPaints: Meaning.MIXED,
  strokePaints: Meaning.MIXED,
  textData: Meaning.MIXED,
}
const meanings = new Map<string, number>()

/** The group of a field and what else its change means. */
export function meaningOf(field: string): number {
  const known = meanings.get(field)
  if (known !== undefined) return known
  const groups = groupOf(field)
  const alone = !(groups & ~(GEOMETRY | LAYOUT)) || NUMBERS.has(field)
  const bits = groups | (MEANINGS[field] ?? 0) | (alone ? 0 : Meaning.SHARED)
  meanings.set(field, bits)
  return bits
}

/** A fill that becomes or stops being a picture changes its row in the layer list too. */
export function groupsOf(before: Partial<NodeChange>, after: Partial<NodeChange>): number {
  let meaning = 0
  for (const field in before) meaning |= meaningOf(field)
  return groupsIn(meaning, before, after)
}

/** The same where the fields were gone through already. */
export function groupsIn(meaning: number, before: Partial<NodeChange>, after: Partial<NodeChange>): number {
  let groups = meaning & Meaning.GROUPS
  if (!(meaning & Meaning.MIXED)) return groups
  if ('fillPaints' in before && shows(before) !== shows(after)) groups |= DETAILS
  // in a flow that counts them strokes take room
  if ('strokePaints' in before && isSeen(before.strokePaints) !== isSeen(after.strokePaints)) groups |= LAYOUT
  if (after.styleType && 'fillPaints' in before && isSeen(before.fillPaints) !== isSeen(after.fillPaints))
    groups |= LAYOUT
  if ('textData' in before && coloredWords(before) !== coloredWords(after)) groups |= COLORS
  return groups
}

/** The styles of single words, where some have a colour of their own. */
const coloredWords = ({ textData }: Partial<NodeChange>) =>
  textData?.styleOverrideTable?.some(({ fillPaints }) => fillPaints) && textData.styleOverrideTable

const isSeen = (paints: NodeChange['fillPaints'] = []) => paints.some(({ visible }) => visible !== false)

function shows(rec: Partial<NodeChange>) {
  for (const paint of rec.fillPaints ?? [])
    if (paint.visible !== false && (paint.type === 'IMAGE' || paint.type === 'VIDEO')) return paint.type
  return null
}
