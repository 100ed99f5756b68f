import { DERIVED, MODEL } from '../../schema/index.ts'

/** The fields that are part of a layer's design, with their names for users. */

/** Fields that aren't part of the design: ids, internal data, and data that developers write themselves. */
const NOT_DESIGN = new Set([
  ...DERIVED,
  ...['guid', 'phase', 'clearedFields', 'guidPath', 'layerKey', 'key', 'styleID', 'autoRename'],
  ...['editInfo', 'editScopeInfo', 'sectionStatusInfo', 'pluginData', 'pluginRelaunchData'],
  ...['annotations', 'annotationCategories', 'annotationMeasurements'],
  ...['version', 'publishedVersion', 'sharedSymbolVersion', 'componentKey', 'sourceLibraryKey', 'publishID'],
  ...['libraryMoveInfo', 'isPublishable', 'isSymbolPublishable', 'sortPosition', 'thumbnailInfo'],
  ...['textUserLayoutVersion', 'textExplicitLayoutVersion', 'textBidiVersion'],
  ...['stackLayoutVersion', 'booleanOperationVersion', 'overrideLevel', 'instanceOverrideStash'],
  ...['detachedSymbolId', 'symbolLinks', 'propsAreBubbled', 'slotContentId', 'isSoftDeleted'],
  // Fields that only determine how the editor shows or links other fields.
  ...['rectangleCornerRadiiIndependent', 'borderStrokeWeightsIndependent', 'proportionsConstrained'],
  ...['vertexMirroring', 'detachOpticalSizeFromFontSize', 'guides', 'exportSettings'],
])

/**
 * Whether a field is part of a layer's design. Names that aren't in the schema, such as a list of children, don't
 * count.
 */
export const isDesignField = (name: string): boolean =>
  !NOT_DESIGN.has(name) && !name.startsWith('placeholder') && MODEL.definition('NodeChange').byName.has(name)

/** English names of fields, to translate with `t`. */
const LABELS: Readonly<Record<string, string>> = {
  transform: 'Position',
  fillPaints: 'Fill',
  strokePaints: 'Stroke',
  strokeAlign: 'Stroke position',
  textData: 'Text',
  fontName: 'Font',
  textAutoResize: 'Text resizing',
  textAlignHorizontal: 'Text align',
  textAlignVertical: 'Vertical align',
  stackMode: 'Auto layout',
  stackSpacing: 'Gap',
  stackCounterSpacing: 'Gap between rows',
  stackHorizontalPadding: 'Left padding',
  stackVerticalPadding: 'Top padding',
  stackPaddingRight: 'Right padding',
  stackPaddingBottom: 'Bottom padding',
  rectangleTopLeftCornerRadius: 'Top left radius',
  rectangleTopRightCornerRadius: 'Top right radius',
  rectangleBottomRightCornerRadius: 'Bottom right radius',
  rectangleBottomLeftCornerRadius: 'Bottom left radius',
  symbolData: 'Main component',
  overriddenSymbolID: 'Main component',
  componentPropAssignments: 'Component properties',
  componentPropDefs: 'Component properties',
  variantPropSpecs: 'Variant',
  styleIdForFill: 'Fill style',
  styleIdForStrokeFill: 'Stroke style',
  styleIdForText: 'Text style',
  styleIdForEffect: 'Effect style',
  styleIdForGrid: 'Guide style',
  parameterConsumptionMap: 'Variables',
  variableModeBySetMap: 'Variable modes',
  prototypeInteractions: 'Interactions',
  vectorData: 'Shape',
  visible: 'Visibility',
  stackPrimarySizing: 'Resizing along the layout',
  stackCounterSizing: 'Resizing across the layout',
  stackPrimaryAlignItems: 'Alignment along the layout',
  stackCounterAlignItems: 'Alignment across the layout',
  stackCounterAlignContent: 'Alignment of rows',
  stackChildPrimaryGrow: 'Fills its container along the layout',
  stackChildAlignSelf: 'Fills its container across the layout',
  stackPositioning: 'Place in auto layout',
  stackWrap: 'Wrap',
  stackReverseZIndex: 'First on top',
  bordersTakeSpace: 'Strokes take space',
  frameMaskDisabled: 'Shows what lies outside',
  horizontalConstraint: 'Horizontal constraint',
  verticalConstraint: 'Vertical constraint',
  minSize: 'Smallest size',
  maxSize: 'Largest size',
  gridRows: 'Rows',
  gridRowSizes: 'Rows',
  gridColumns: 'Columns',
  gridColumnSizes: 'Columns',
  gridRowGap: 'Row gap',
  gridColumnGap: 'Column gap',
  gridRowAnchor: 'Row',
  gridColumnAnchor: 'Column',
  gridRowSpan: 'Row span',
  gridColumnSpan: 'Column span',
  borderTopWeight: 'Top stroke',
  borderRightWeight: 'Right stroke',
  borderBottomWeight: 'Bottom stroke',
  borderLeftWeight: 'Left stroke',
  strokeCap: 'Stroke ends',
  strokeJoin: 'Stroke corners',
  dashPattern: 'Dashes',
  arcData: 'Arc',
  starInnerScale: 'Star ratio',
  textCase: 'Letter case',
  textDecoration: 'Text decoration',
  textTruncation: 'Truncation',
  toggledOnOTFeatures: 'Type features on',
  toggledOffOTFeatures: 'Type features off',
  layoutGrids: 'Layout guides',
  scrollDirection: 'Scrolling',
  scrollBehavior: 'When scrolling',
}

/** Returns the English name of a field. "strokeWeight" becomes "Stroke weight", unless `LABELS` has a better name. */
export function fieldLabel(name: string): string {
  if (Object.hasOwn(LABELS, name)) return LABELS[name]!
  const words = name.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ').toLowerCase()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
