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

/**
 * Fields that the engine computes from other fields. They are removed from a stored node when it changes, because they
 * would be outdated.
 */
export const DERIVED: ReadonlySet<string> = ofNodes(DERIVED_FIELDS)

/**
 * Version of the computed fields that this engine writes. Increase it if the engine computes them differently: fields
 * of any other version are ignored and computed again.
 */
export const DERIVED_DATA_VERSION = 1

/** Node fields that only this application uses. They are left out of files for other programs. */
export const OUR_NODE_FIELDS: ReadonlySet<string> = ofNodes(OUR_FIELDS)
/** Message fields that are left out of files for other programs. */
export const OUR_MESSAGE_FIELDS: ReadonlySet<string> = new Set()
/** Values of enumerations that are left out of files for other programs. */
export const OUR_ENUM_VALUES: Readonly<Record<string, readonly string[]>> = {
  InteractionType: ['ON_DOUBLE_CLICK'],
}

/** Matches fields that are reserved for future versions. They have no meaning yet and are hidden from tools. */
export const PLACEHOLDER = /^placeholder\d+$/

/** Fields that can't be removed from a node, even if a change lists them in `clearedFields`. */
export const UNCLEARABLE = set('guid', 'phase', 'clearedFields', 'type', 'parentIndex')

/** Fields for which a stored 0 or false has another meaning than an absent field. */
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

/** Fields for which an empty list has another meaning than an absent field. */
export const ABSENCE_IS_NOT_EMPTY = set(
  'variableScopes',
  'fillPaints',
  'strokePaints',
  'effects',
  'layoutGrids',
)

/**
 * Fields about a node's publication in its file's library. When an older version of the file is restored, they keep
 * their current values.
 */
export const ASSET_BOOKKEEPING = set(
  'key',
  'version',
  'publishedVersion',
  'sharedSymbolVersion',
  'componentKey',
  'publishID',
  'libraryMoveInfo',
)
/** Fields of the document node that keep their current values when an older version is restored. */
export const DOCUMENT_BOOKKEEPING = set('librarySubscriptions', 'thumbnailInfo')

/** Fields that contain the computed layout of a text. */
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

/** Fields of an entry in `derivedSymbolData`, which contains the computed layout of an instance's layers. */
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
/** Fields of a simple stroke, which has the same weight everywhere. */
export const SIMPLE_STROKE_FIELDS = [
  'strokeWeight',
  'strokeAlign',
  'strokeCap',
  'strokeJoin',
  'miterLimit',
  'dashPattern',
] as const satisfies readonly NodeField[]

/** Fields that determine how a stroke is drawn, except for its paints. */
export const STROKE_FIELDS = [
  ...SIMPLE_STROKE_FIELDS,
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

/** Fields that can have different values for each character of a text. */
export const CHARACTER_FIELDS = [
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

/** Fields that are controlled by a text style. */
export const TEXT_STYLE_FIELDS = [
  ...CHARACTER_FIELDS,
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  'leadingTrim',
] as const satisfies readonly NodeField[]

/** Fields that "Copy properties" takes from any layer. Texts also have `TEXT_PROPERTIES`. */
export const SHAPE_PROPERTIES: readonly NodeField[] = [
  ...LAYER,
  ...FILL,
  'strokePaints',
  'styleIdForStrokeFill',
  ...STROKE_FIELDS,
  ...EFFECT,
  ...CORNER_FIELDS,
]
/**
 * Fields that have no effect on a group. They aren't stored on groups, because they would become visible when a group
 * is turned into a frame.
 */
export const FIELDS_WITHOUT_EFFECT_ON_GROUPS: readonly NodeField[] = [
  ...FILL,
  'strokePaints',
  'styleIdForStrokeFill',
  ...STROKE_FIELDS,
  ...CORNER_FIELDS,
]
/** Fields that "Copy properties" takes from texts, in addition to `SHAPE_PROPERTIES`. */
export const TEXT_PROPERTIES: readonly NodeField[] = [
  ...TEXT_STYLE_FIELDS,
  'textWrapStyle',
  'styleIdForText',
  'textAlignHorizontal',
  'textAlignVertical',
]

/** Stroke widths and corner radii. They change when a layer is scaled. */
export const STROKE_AND_CORNER_LENGTHS = [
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

/** Fields of a frame that control the auto layout of its children. */
export const AUTO_LAYOUT_FIELDS = [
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
