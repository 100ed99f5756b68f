import { FieldGroup } from '../engine.ts'
import type { NodeChange } from '../layer.ts'

const { GEOMETRY, SHAPE, DETAILS, LAYOUT, COLORS, COMPONENT, TEXT, REST } = FieldGroup

const byName = new Map<string, number>()
function group(bits: number, names: string) {
  for (const name of names.trim().split(/\s+/)) byName.set(name, bits)
}

group(GEOMETRY, 'transform size')
group(
  SHAPE,
  `cornerRadius rectangleCornerRadiiIndependent rectangleTopLeftCornerRadius rectangleTopRightCornerRadius
  rectangleBottomRightCornerRadius rectangleBottomLeftCornerRadius cornerSmoothing invertedCornerMask arcData
  count starInnerScale pathTrim vectorData strokeWeight strokeAlign strokeCap strokeJoin miterLimit dashPattern
  borderTopWeight borderRightWeight borderBottomWeight borderLeftWeight borderStrokeWeightsIndependent
  variableWidthPoints strokeBrush brushType scatterStrokeSettings stretchStrokeSettings dynamicStrokeSettings
  transformModifiers frameMaskDisabled`,
)
group(
  DETAILS,
  'name visible locked mask maskType booleanOperation isSlot isSlotContent proportionsConstrained',
)
group(LAYOUT, 'horizontalConstraint verticalConstraint minSize maxSize bordersTakeSpace')
// a row's icon shows these, but no gap or padding
group(LAYOUT | DETAILS, 'resizeToFit stackMode stackWrap stackPositioning')
group(
  COLORS,
  `fillPaints strokePaints effects styleIdForFill styleIdForStrokeFill styleIdForEffect backgroundColor
  backgroundOpacity backgroundEnabled opacity blendMode`,
)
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
  fontVariations leadingTrim textWrapStyle hyperlink textPathStart`,
)

/** The group of a field that changed, as NODES_CHANGED tells it. */
export function groupOf(field: string): number {
  const known = byName.get(field)
  if (known !== undefined) return known
  const bits =
    field.startsWith('stack') || field.startsWith('grid') ? LAYOUT : field.startsWith('text') ? TEXT : REST
  byName.set(field, bits)
  return bits
}

/** A fill that becomes or stops being a picture changes its row in the layer list too. */
export function groupsOf(before: Partial<NodeChange>, after: Partial<NodeChange>): number {
  let bits = 0
  for (const field in before) bits |= groupOf(field)
  if ('fillPaints' in before && shows(before) !== shows(after)) bits |= DETAILS
  if ('textData' in before && coloredWords(before) !== coloredWords(after)) bits |= COLORS
  return bits
}

/** The styles of single words, where some have a colour of their own. */
const coloredWords = ({ textData }: Partial<NodeChange>) =>
  textData?.styleOverrideTable?.some(({ fillPaints }) => fillPaints) && textData.styleOverrideTable

function shows(rec: Partial<NodeChange>) {
  for (const paint of rec.fillPaints ?? [])
    if (paint.visible !== false && (paint.type === 'IMAGE' || paint.type === 'VIDEO')) return paint.type
  return null
}
