import { propertyNameOfField, RejectedValueError } from '../../properties/index.ts'
import { LAYER_PROPERTIES } from './layers/index.ts'
import { convertFromAgents, nodeFieldType } from './values.ts'

/**
 * Document fields that agents may write by the fields' names. These are the fields that users can set in panels. A
 * layer's type, parent and origin (such as its component or library) aren't included, and neither are values that the
 * engine computes.
 */
const SETTABLE: ReadonlySet<string> = new Set(
  `name visible opacity locked transform size blendMode mask maskType proportionsConstrained
  fillPaints strokePaints strokeWeight strokeAlign strokeCap strokeJoin miterLimit dashPattern effects
  borderTopWeight borderRightWeight borderBottomWeight borderLeftWeight borderStrokeWeightsIndependent
  cornerRadius cornerSmoothing rectangleCornerRadiiIndependent invertedCornerMask rectangleTopLeftCornerRadius
  rectangleTopRightCornerRadius rectangleBottomRightCornerRadius rectangleBottomLeftCornerRadius
  arcData starInnerScale count pathTrim booleanOperation transformModifiers variableWidthPoints
  strokeBrush brushType scatterStrokeSettings stretchStrokeSettings dynamicStrokeSettings
  frameMaskDisabled horizontalConstraint verticalConstraint minSize maxSize layoutGrids guides exportSettings
  stackMode stackSpacing stackHorizontalPadding stackVerticalPadding stackPaddingRight stackPaddingBottom
  stackPrimarySizing stackCounterSizing stackPrimaryAlignItems stackCounterAlignItems stackChildPrimaryGrow
  stackChildAlignSelf stackPositioning stackCounterSpacing stackCounterAlignContent stackWrap stackReverseZIndex
  bordersTakeSpace gridRowGap gridColumnGap gridRowSpan gridColumnSpan gridAutoTracks gridReflowEnabled
  gridRowSizes gridColumnSizes gridRowAnchor gridColumnAnchor
  autoRename fontName fontSize lineHeight letterSpacing textAutoResize textAlignHorizontal textAlignVertical
  paragraphSpacing paragraphIndent listSpacing textTruncation maxLines textCase textDecoration textDecorationStyle
  textDecorationFillPaints textDecorationSkipInk textDecorationThickness textUnderlineOffset textWrapStyle
  leadingTrim fontVariations detachOpticalSizeFromFontSize toggledOnOTFeatures toggledOffOTFeatures
  fontVariantNumericFigure fontVariantNumericSpacing fontVariantNumericFraction fontVariantOrdinal
  fontVariantSlashedZero hyperlink videoPlayback
  prototypeInteractions prototypeStartingPoint prototypeDevice prototypeBackgroundColor prototypeTextInput
  prototypeCursor scrollDirection scrollBehavior prototypeScrollbar prototypeScrollbarColor prototypeScrollbarWidth
  overlayPositionType overlayBackgroundAppearance overlayBackgroundInteraction overlayEdgeBehavior overlayFitWindow
  overlayStack backgroundColor backgroundOpacity backgroundEnabled description
  transform3D transform3DPerspective scene3DPerspective`.split(/\s+/),
)
export const isWritableField = (field: string): boolean =>
  SETTABLE.has(field) && nodeFieldType(field) !== null

/**
 * Returns why a value is rejected by the layer property that writes this field, for example because a number is too
 * large. Returns null if the value is accepted.
 */
function findPropertyRejection(field: string, value: unknown): string | null {
  const property = propertyNameOfField(field, LAYER_PROPERTIES)
  const isNumbers = [value].flat().every((each) => typeof each === 'number')
  if (!isNumbers || !property) return null
  try {
    LAYER_PROPERTIES[property]!.toFields(value, { node: { type: 'FRAME' }, parent: null, spec: {} })
    return null
  } catch (error) {
    if (error instanceof RejectedValueError) return error.message
    throw error
  }
}

/** Maximum scale factor in a layer's transform. Larger layers couldn't be drawn. */
const LARGEST_FACTOR = 1000

type Part = 'x' | 'y' | 'm00' | 'm01' | 'm10' | 'm11'
type Parts = Partial<Record<Part, number>>

/**
 * Checks a value that already has the right type for its field. Returns why a layer can't have this value, or null if
 * it can.
 */
function findFieldProblem(field: string, value: unknown): string | null {
  switch (field) {
    case 'size': {
      const { x = -1, y = -1 } = (value ?? {}) as Parts
      return Math.min(x, y) < 0 ? '{x, y}, each 0 or more' : null
    }
    case 'minSize':
    case 'maxSize': {
      const { x = 0, y = 0 } = (value as { value?: Parts } | null)?.value ?? {}
      return Math.min(x, y) < 0 ? '{value: {x, y}}, each 0 or more' : null
    }
    case 'transform': {
      const { m00 = 0, m01 = 0, m10 = 0, m11 = 0 } = (value ?? {}) as Parts
      if (Math.max(...[m00, m01, m10, m11].map(Math.abs)) > LARGEST_FACTOR)
        return `m00, m01, m10 and m11, each at most ${LARGEST_FACTOR}`
      // reject a transform that leaves the layer no area, because users could neither select nor restore the layer
      const isFlat = Math.abs(m00 * m11 - m01 * m10) < 1e-9
      return isFlat ? '{m00, m01, m02, m10, m11, m12} that leaves the layer an area' : null
    }
  }
  return findPropertyRejection(field, value)
}

/**
 * Converts an agent's value for a field to the document's. Returns null if the field should be cleared, and undefined
 * after adding an error.
 */
export function convertWritableField(field: string, value: unknown, errors: string[]): unknown {
  const { type = '', isArray } = nodeFieldType(field)!
  const before = errors.length
  const read = value === null ? null : convertFromAgents(type, isArray, value, field, errors)
  const problem = errors.length > before ? null : findFieldProblem(field, read)
  if (problem) errors.push(`${field}: ${problem}`)
  return errors.length > before ? undefined : read
}
