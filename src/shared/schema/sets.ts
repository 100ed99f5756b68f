// Sets of node fields that several parts of the program must agree on.
import { DERIVED_FIELDS, OUR_FIELDS } from './tables.generated.ts'
import type { DerivedTextData, NodeChange } from './types.generated.ts'

type NodeField = keyof NodeChange
const set = (...names: NodeField[]): ReadonlySet<string> => new Set<string>(names)
const ofNodes = (names: string[]) =>
  set(
    ...names
      .filter((name) => name.startsWith('NodeChange.'))
      .map((name) => name.slice('NodeChange.'.length) as NodeField),
  )

/** Computed by the engine from other fields; dropped from a node when any of these changes. */
export const DERIVED: ReadonlySet<string> = ofNodes(DERIVED_FIELDS)

/** The version of the derived fields that our engine writes and reads; those of other versions it computes anew. */
export const DERIVED_DATA_VERSION = 1

/** Left out of copies made for other programs, with the enumeration values below. */
export const OUR_NODE_FIELDS: ReadonlySet<string> = ofNodes(OUR_FIELDS)
export const OUR_MESSAGE_FIELDS: ReadonlySet<string> = new Set()
export const OUR_ENUM_VALUES: Readonly<Record<string, readonly string[]>> = {
  InteractionType: ['ON_DOUBLE_CLICK'],
}

/** Fields without a meaning yet: no tool shows them. */
export const PLACEHOLDER = /^placeholder\d+$/

/** Never removed from a record by a list of cleared fields. */
export const UNCLEARABLE = set('guid', 'phase', 'clearedFields', 'type', 'parentIndex')

/** Where a stored 0 (or false) says something else than an absent field. */
export const ZERO_IS_A_VALUE = set(
  'strokeWeight',
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
  'stackPaddingRight',
  'stackPaddingBottom',
  'stackCounterSpacing',
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
  'count',
  'starInnerScale',
  'gridColumnSpan',
  'gridRowSpan',
  'textUserLayoutVersion',
  'textExplicitLayoutVersion',
  'textBidiVersion',
  'stackLayoutVersion',
  'booleanOperationVersion',
)

/** Lists whose empty value says something else than an absent field. */
export const ABSENCE_IS_NOT_EMPTY = set(
  'variableScopes',
  'fillPaints',
  'strokePaints',
  'effects',
  'layoutGrids',
)

/** A node's life as a published asset of its file: a restored version keeps the current values. */
export const ASSET_BOOKKEEPING = set(
  'key',
  'version',
  'publishedVersion',
  'sharedSymbolVersion',
  'componentKey',
  'publishID',
  'libraryMoveInfo',
)
export const DOCUMENT_BOOKKEEPING = set('librarySubscriptions', 'thumbnailInfo')

/** The fields of a text's computed layout. */
export const TEXT_LAYOUT_FIELDS: readonly (keyof DerivedTextData)[] = [
  'layoutSize',
  'baselines',
  'glyphs',
  'decorations',
  'fontMetaData',
  'hyperlinkBoxes',
  'truncationStartIndex',
  'truncatedHeight',
  'logicalIndexToCharacterOffsetMap',
  'derivedLines',
]

/** What an entry of derivedSymbolData keeps. */
export const SYMBOL_ENTRY_FIELDS: readonly NodeField[] = [
  'guidPath',
  'overrideLevel',
  'size',
  'transform',
  'derivedTextData',
  'fillGeometry',
  'strokeGeometry',
]

const LAYER: NodeField[] = ['opacity', 'blendMode']
const FILL: NodeField[] = ['fillPaints', 'styleIdForFill']
const EFFECT: NodeField[] = ['effects', 'styleIdForEffect']
/** A plain line, of one weight all along. */
export const PLAIN_LINE_FIELDS = [
  'strokeWeight',
  'strokeAlign',
  'strokeCap',
  'strokeJoin',
  'miterLimit',
  'dashPattern',
] as const satisfies readonly NodeField[]

/** How a stroke is drawn, whatever its paints. */
export const STROKE_LINE_FIELDS = [
  ...PLAIN_LINE_FIELDS,
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
  'borderStrokeWeightsIndependent',
  'strokeBrush',
  'scatterStrokeSettings',
  'stretchStrokeSettings',
  'dynamicStrokeSettings',
  'variableWidthPoints',
] as const satisfies readonly NodeField[]

export const CORNER_FIELDS = [
  'cornerRadius',
  'cornerSmoothing',
  'invertedCornerMask',
  'rectangleCornerRadiiIndependent',
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
] as const satisfies readonly NodeField[]

/** What each letter of a text can have for itself. */
export const LETTER_FIELDS = [
  'fontName',
  'fontSize',
  'fontVariations',
  'detachOpticalSizeFromFontSize',
  'lineHeight',
  'letterSpacing',
  'textCase',
  'textDecoration',
  'textDecorationStyle',
  'textDecorationFillPaints',
  'textDecorationSkipInk',
  'textDecorationThickness',
  'textUnderlineOffset',
  'toggledOnOTFeatures',
  'toggledOffOTFeatures',
  'fontVariantNumericFigure',
  'fontVariantNumericSpacing',
  'fontVariantNumericFraction',
  'fontVariantOrdinal',
  'fontVariantSlashedZero',
] as const satisfies readonly NodeField[]

/** Everything about a text that its style decides. */
export const TEXT_STYLE_FIELDS = [
  ...LETTER_FIELDS,
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  'leadingTrim',
] as const satisfies readonly NodeField[]

/** What a copy of properties carries from any shape, and what it adds from a text. */
export const SHAPE_PROPERTIES: readonly NodeField[] = [
  ...LAYER,
  ...FILL,
  'strokePaints',
  'styleIdForStrokeFill',
  ...STROKE_LINE_FIELDS,
  ...EFFECT,
  ...CORNER_FIELDS,
]
/** What a group has nothing to show with: it would come to light when the group becomes a frame. */
export const NOT_OF_GROUPS: readonly NodeField[] = [
  ...FILL,
  'strokePaints',
  'styleIdForStrokeFill',
  ...STROKE_LINE_FIELDS,
  ...CORNER_FIELDS,
]
export const TEXT_PROPERTIES: readonly NodeField[] = [
  ...TEXT_STYLE_FIELDS,
  'textWrapStyle',
  'styleIdForText',
  'textAlignHorizontal',
  'textAlignVertical',
]

/** The lengths of a layer's outline: strokes and corners. */
export const OUTLINE_LENGTHS = [
  'strokeWeight',
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
  'cornerRadius',
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
] as const satisfies readonly NodeField[]

/** The gaps and paddings of auto layout. */
export const SPACING_FIELDS = [
  'stackSpacing',
  'stackCounterSpacing',
  'stackHorizontalPadding',
  'stackVerticalPadding',
  'stackPaddingRight',
  'stackPaddingBottom',
] as const satisfies readonly NodeField[]

/** Auto layout of a frame: how it lays out its children. */
export const FLOW_FIELDS = [
  'stackMode',
  ...SPACING_FIELDS,
  'stackPrimarySizing',
  'stackCounterSizing',
  'stackPrimaryAlignItems',
  'stackCounterAlignItems',
  'stackCounterAlignContent',
  'stackWrap',
  'stackReverseZIndex',
  'bordersTakeSpace',
  'gridRows',
  'gridColumns',
  'gridRowSizes',
  'gridColumnSizes',
  'gridRowGap',
  'gridColumnGap',
  'gridAutoTracks',
  'gridReflowEnabled',
] as const satisfies readonly NodeField[]
