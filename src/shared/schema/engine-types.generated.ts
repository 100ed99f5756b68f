// Written by scripts/generate-schema.ts from schema/document. Change that file instead.

import type {
  AnimationTimelineAction,
  AnnotationCategoryCustom,
  AnnotationCategoryPreset,
  AnnotationMeasurementNodeSide,
  AnnotationProperty,
  ArcData,
  AssetRef,
  AuthoredColor,
  AuthoredColorStop,
  Axis,
  Baseline,
  BezierHandles,
  BlendMode,
  BlurOpType,
  BooleanOperation,
  BrushType,
  Circle,
  CirclePoint,
  CodeSyntaxMap,
  Color,
  ColorStop,
  ComponentPropNodeField,
  ComponentPropPreferredValues,
  ComponentPropType,
  ConnectionType,
  ConstraintType,
  Decoration,
  DerivedTextLineData,
  DocumentColorProfile,
  DynamicStrokeSettings,
  EasingData,
  EasingType,
  EditInfo,
  EditScopeInfo,
  EffectType,
  ExportSettings,
  ExpressionFunction,
  FontName,
  FontStyle,
  FontVariantNumericFigure,
  FontVariantNumericFraction,
  FontVariantNumericSpacing,
  FontVariation,
  FrameRate,
  Glyph,
  GradientParameterValue,
  GridAutoTracks,
  GridTrackSize,
  ImageScaleMode,
  InteractionType,
  InterpolationColorSpace,
  InterpolationHueMethod,
  KeyTrigger,
  KeyframeOperation,
  KeyframeTrackParameterType,
  KeyframeValueType,
  LayoutGridPattern,
  LayoutGridType,
  LeadingTrim,
  LibraryMoveInfo,
  LibrarySubscription,
  Line,
  MaskType,
  Matrix,
  MediaAction,
  NavigationType,
  NodeContentsKeyframeBindingLocation,
  NodePhase,
  NodeType,
  NoiseType,
  Number,
  OptionalVector,
  OverlayBackgroundAppearance,
  OverlayBackgroundInteraction,
  OverlayEdgeBehavior,
  OverlayFitWindow,
  OverlayPositionType,
  OverlayStack,
  PaintFilterMessage,
  PaintType,
  Path,
  PatternAlignment,
  PatternTileType,
  PlaybackStyle,
  PluginData,
  PluginRelaunchData,
  PrototypeCursor,
  PrototypeDevice,
  PrototypeStartingPoint,
  PrototypeTextInput,
  Rect,
  Rotation3D,
  ScatterStrokeSettings,
  ScrollBehavior,
  ScrollDirection,
  SectionStatusInfo,
  SlotPropConfig,
  StackAlign,
  StackCounterAlign,
  StackCounterAlignContent,
  StackJustify,
  StackMode,
  StackPositioning,
  StackSize,
  StackWrap,
  StateGroupPropertyValueOrder,
  StretchStrokeSettings,
  StrokeAlign,
  StrokeCap,
  StrokeJoin,
  StyleType,
  SymbolLink,
  TRSSTransform2D,
  TextAlignHorizontal,
  TextAlignVertical,
  TextAutoResize,
  TextCase,
  TextDecoration,
  TextDecorationStyle,
  TextElementDelayBehaviour,
  TextLineData,
  TextPathStart,
  TextTruncation,
  TextWrapStyle,
  TrackLoopMode,
  TransformModifier,
  TransformOrigin,
  TransitionType,
  VariableDataType,
  VariableField,
  VariableResolvedDataType,
  VariableScope,
  VariableWidthPoint,
  Vector,
  VertexMirroring,
  VideoPlayback,
} from './types.generated.ts'

/** sessionID and localID in decimal, joined by a colon: "12:345". */
export type GuidText = string

/** The parent of a node, and the order key among its siblings. Siblings with the same key are ordered by their guid. */
export interface EngineParentIndex {
  guid: GuidText
  position: string
}

/** A new node with all its fields (CREATED), the removal of a node (REMOVED), or new values for some fields of a node. The most common fields have ids below 128, because these take only one byte. */
export interface EngineNodeChange {
  /** present in every change */
  guid?: GuidText
  /** absent if the change only sets fields of an existing node */
  phase?: NodePhase
  type?: NodeType
  name?: string
  /** absent only on the root, the DOCUMENT node */
  parentIndex?: EngineParentIndex
  transform?: Matrix
  size?: Vector
  visible?: boolean
  opacity?: number
  /** from the bottom one to the top one */
  fillPaints?: EnginePaint[]
  /** from the bottom one to the top one */
  strokePaints?: EnginePaint[]
  /** absent: 1; 0 means no stroke */
  strokeWeight?: number
  /** absent: INSIDE */
  strokeAlign?: StrokeAlign
  cornerRadius?: number
  textData?: EngineTextData
  fontName?: FontName
  fontSize?: number
  /** the number of an entry in a styleOverrideTable; nodes of the tree never have it */
  styleID?: number
  /** in overrides of an instance: the path to the overridden layer, as layer keys from the component down */
  guidPath?: EngineGUIDPath
  /** the id that guidPath uses for this layer; absent: its guid */
  layerKey?: GuidText
  symbolData?: EngineSymbolData
  derivedTextData?: EngineDerivedTextData
  derivedSymbolData?: EngineNodeChange[]
  fillGeometry?: Path[]
  strokeGeometry?: Path[]
  blendMode?: BlendMode
  effects?: EngineEffect[]
  vectorData?: EngineVectorData
  stackMode?: StackMode
  stackSpacing?: number
  /** left padding */
  stackHorizontalPadding?: number
  /** top padding */
  stackVerticalPadding?: number
  /** absent: the same as the left padding */
  stackPaddingRight?: number
  /** absent: the same as the top padding */
  stackPaddingBottom?: number
  stackPrimarySizing?: StackSize
  stackCounterSizing?: StackSize
  stackPrimaryAlignItems?: StackJustify
  stackCounterAlignItems?: StackAlign
  stackChildPrimaryGrow?: number
  stackChildAlignSelf?: StackCounterAlign
  stackPositioning?: StackPositioning
  /** whether the frame shows children outside its bounds instead of clipping them */
  frameMaskDisabled?: boolean
  /** whether this FRAME is a group, whose size follows its children */
  resizeToFit?: boolean
  horizontalConstraint?: ConstraintType
  verticalConstraint?: ConstraintType
  lineHeight?: Number
  letterSpacing?: Number
  textAutoResize?: TextAutoResize
  textAlignHorizontal?: TextAlignHorizontal
  textAlignVertical?: TextAlignVertical
  autoRename?: boolean
  /** the component that replaces the original one; only in overrides and on layers bound to an INSTANCE_SWAP property */
  overriddenSymbolID?: GuidText
  componentPropAssignments?: EngineComponentPropAssignment[]
  parameterConsumptionMap?: EngineVariableDataMap
  styleIdForFill?: EngineStyleId
  styleIdForStrokeFill?: EngineStyleId
  styleIdForText?: EngineStyleId
  styleIdForEffect?: EngineStyleId
  rectangleCornerRadiiIndependent?: boolean
  /** ids of the fields that this change removes */
  clearedFields?: number[]
  locked?: boolean
  styleIdForGrid?: EngineStyleId
  rectangleTopLeftCornerRadius?: number
  rectangleTopRightCornerRadius?: number
  rectangleBottomRightCornerRadius?: number
  rectangleBottomLeftCornerRadius?: number
  cornerSmoothing?: number
  /** concave corners as bits: 1 top left, 2 top right, 4 bottom right, 8 bottom left */
  invertedCornerMask?: number
  strokeCap?: StrokeCap
  strokeJoin?: StrokeJoin
  miterLimit?: number
  /** lengths of dashes and gaps in turn */
  dashPattern?: number[]
  /** stroke weight of the top side; absent: strokeWeight, as for the other three sides */
  borderTopWeight?: number
  borderRightWeight?: number
  borderBottomWeight?: number
  borderLeftWeight?: number
  borderStrokeWeightsIndependent?: boolean
  mask?: boolean
  maskType?: MaskType
  proportionsConstrained?: boolean
  arcData?: ArcData
  /** absent: 0.382 */
  starInnerScale?: number
  /** number of points of a star (absent: 5) or sides of a polygon (absent: 3) */
  count?: number
  /** the part of the path that is drawn: x is its start and y its end, from 0 to 1 */
  pathTrim?: OptionalVector
  booleanOperation?: BooleanOperation
  /** only in the styleOverrideTable of a vector network */
  vertexMirroring?: VertexMirroring
  /** gap between wrapped lines; absent: the same as stackSpacing */
  stackCounterSpacing?: number
  stackCounterAlignContent?: StackCounterAlignContent
  stackWrap?: StackWrap
  stackReverseZIndex?: boolean
  bordersTakeSpace?: boolean
  minSize?: OptionalVector
  maxSize?: OptionalVector
  gridRows?: EngineGUIDPositionMap
  gridColumns?: EngineGUIDPositionMap
  /** a row without an entry hugs its content */
  gridRowSizes?: EngineGUIDGridTrackSizeMap
  gridColumnSizes?: EngineGUIDGridTrackSizeMap
  gridRowGap?: number
  gridColumnGap?: number
  gridRowAnchor?: GuidText
  gridColumnAnchor?: GuidText
  /** absent: 1 */
  gridRowSpan?: number
  /** absent: 1 */
  gridColumnSpan?: number
  gridAutoTracks?: GridAutoTracks
  gridReflowEnabled?: boolean
  paragraphSpacing?: number
  paragraphIndent?: number
  listSpacing?: number
  textTruncation?: TextTruncation
  /** 0: no limit */
  maxLines?: number
  textCase?: TextCase
  textDecoration?: TextDecoration
  textDecorationStyle?: TextDecorationStyle
  /** absent or empty: the colour of the text */
  textDecorationFillPaints?: EnginePaint[]
  /** whether the line leaves gaps around descenders; absent: it doesn't */
  textDecorationSkipInk?: boolean
  /** absent: the value that the font specifies */
  textDecorationThickness?: Number
  /** absent: the value that the font specifies */
  textUnderlineOffset?: Number
  textWrapStyle?: TextWrapStyle
  /** CAP_HEIGHT: the text box reaches from the cap height of the first line to the baseline of the last */
  leadingTrim?: LeadingTrim
  fontVariations?: FontVariation[]
  /** whether the optical size comes from the "opsz" entry of fontVariations instead of the font size */
  detachOpticalSizeFromFontSize?: boolean
  /** features that are off by default in the font, as upper-case tags such as "SS01" */
  toggledOnOTFeatures?: string[]
  toggledOffOTFeatures?: string[]
  fontVariantNumericFigure?: FontVariantNumericFigure
  fontVariantNumericSpacing?: FontVariantNumericSpacing
  fontVariantNumericFraction?: FontVariantNumericFraction
  fontVariantOrdinal?: boolean
  fontVariantSlashedZero?: boolean
  /** 0: the user has switched back to the old text layout */
  textUserLayoutVersion?: number
  textExplicitLayoutVersion?: number
  textBidiVersion?: number
  hyperlink?: EngineHyperlink
  /** the integer part of tValue is the index of the segment, the fraction the position in it */
  textPathStart?: TextPathStart
  layoutGrids?: EngineLayoutGrid[]
  guides?: EngineGuide[]
  exportSettings?: ExportSettings[]
  videoPlayback?: VideoPlayback
  /** the BRUSH node that the stroke is drawn with */
  strokeBrush?: GuidText
  /** only on BRUSH nodes */
  brushType?: BrushType
  scatterStrokeSettings?: ScatterStrokeSettings
  stretchStrokeSettings?: StretchStrokeSettings
  dynamicStrokeSettings?: DynamicStrokeSettings
  variableWidthPoints?: VariableWidthPoint[]
  transformModifiers?: TransformModifier[]
  /** whether this FRAME is a component set */
  isStateGroup?: boolean
  componentPropDefs?: EngineComponentPropDef[]
  componentPropRefs?: EngineComponentPropRef[]
  variantPropSpecs?: EngineVariantPropSpec[]
  stateGroupPropertyValueOrders?: StateGroupPropertyValueOrder[]
  symbolLinks?: SymbolLink[]
  propsAreBubbled?: boolean
  /** whether this FRAME is a slot */
  isSlot?: boolean
  /** whether this node is the content of a slot in an instance; the property assignment of the slot refers to it by guidValue */
  isSlotContent?: boolean
  slotContentId?: EngineSlotContentId
  /** identifies an override together with guidPath */
  overrideLevel?: number
  /** the main component that a detached instance had */
  detachedSymbolId?: EngineSymbolId
  instanceOverrideStash?: EngineInstanceOverrideStash[]
  /** the key of this component, style or variable in libraries */
  key?: string
  version?: string
  publishedVersion?: string
  sharedSymbolVersion?: string
  componentKey?: string
  sourceLibraryKey?: string
  libraryMoveInfo?: LibraryMoveInfo
  publishID?: string
  isPublishable?: boolean
  isSymbolPublishable?: boolean
  isSoftDeleted?: boolean
  description?: string
  sortPosition?: string
  styleType?: StyleType
  variableSetID?: EngineVariableSetID
  variableSetModes?: EngineVariableSetMode[]
  variableResolvedType?: VariableResolvedDataType
  variableDataValues?: EngineVariableDataValues
  /** the properties that the variable is offered for; absent: all, empty: none */
  variableScopes?: VariableScope[]
  overriddenVariableId?: EngineVariableID
  variableModeBySetMap?: EngineVariableModeBySetMap
  codeSyntax?: CodeSyntaxMap
  prototypeInteractions?: EnginePrototypeInteraction[]
  prototypeStartingPoint?: PrototypeStartingPoint
  prototypeDevice?: PrototypeDevice
  /** only on CANVAS nodes, which are pages */
  prototypeBackgroundColor?: Color
  prototypeTextInput?: PrototypeTextInput
  prototypeCursor?: PrototypeCursor
  scrollDirection?: ScrollDirection
  scrollBehavior?: ScrollBehavior
  prototypeScrollbar?: boolean
  prototypeScrollbarColor?: Color
  prototypeScrollbarWidth?: number
  overlayPositionType?: OverlayPositionType
  overlayBackgroundAppearance?: OverlayBackgroundAppearance
  overlayBackgroundInteraction?: OverlayBackgroundInteraction
  overlayEdgeBehavior?: OverlayEdgeBehavior
  overlayFitWindow?: OverlayFitWindow
  overlayStack?: OverlayStack
  /** whether this CANVAS is the page for assets, which users don't see */
  internalOnly?: boolean
  documentColorProfile?: DocumentColorProfile
  backgroundColor?: Color
  /** always write 1: the opacity is the alpha value of backgroundColor */
  backgroundOpacity?: number
  backgroundEnabled?: boolean
  thumbnailInfo?: EngineThumbnailInfo
  librarySubscriptions?: LibrarySubscription[]
  pluginData?: PluginData[]
  pluginRelaunchData?: PluginRelaunchData[]
  editInfo?: EditInfo
  sectionStatusInfo?: SectionStatusInfo
  annotations?: EngineAnnotation[]
  annotationCategories?: EngineAnnotationCategories
  annotationMeasurements?: EngineAnnotationMeasurement[]
  /** not used by this application, but kept when a file is saved */
  editScopeInfo?: EditScopeInfo
  /** the easing between the previous keyframe and this one */
  easingData?: EasingData
  backingAnimationPresetId?: EngineAnimationPresetId
  /** microseconds */
  timelineOffset?: number
  /** microseconds; absent: the duration of the preset */
  timelineDuration?: number
  timelineOffsetVar?: EngineVariableData
  timelineDurationVar?: EngineVariableData
  /** only on top-level frames */
  timelineDefinitions?: EngineTimelineDefinitionsMap
  timelineAssignments?: EngineTimelineAssignmentsMap
  timelineDefId?: GuidText
  keyframeBindingLocation?: NodeContentsKeyframeBindingLocation
  /** absent: the default operation of the animated field */
  keyframeOperation?: KeyframeOperation
  /** microseconds */
  keyframeTimeUs?: number
  keyframeValue?: EngineKeyframeValueData
  animationPresets?: EngineAnimationPresets
  animationStyleBindingId?: GuidText
  styleAnimation?: EngineStyleAnimation
  styleIdsForAnimation?: EngineStyleIdForAnimation[]
  motionTransform?: TRSSTransform2D
  motionTransformOrigin?: TransformOrigin
  transform3D?: Rotation3D
  transform3DPerspective?: number
  scene3DPerspective?: number
  stackLayoutVersion?: number
  /** absent: the current version */
  booleanOperationVersion?: number
  placeholder544?: number[]
  placeholder545?: number[]
  placeholder552?: number[]
  placeholder553?: number[]
  placeholder555?: number[]
  placeholder556?: number[]
  placeholder566?: number[]
  placeholder574?: number[]
  placeholder580?: number[]
  placeholder582?: number[]
  placeholder583?: number[]
  placeholder586?: number[]
  placeholder587?: number[]
  placeholder594?: number[]
  trackLoopMode?: TrackLoopMode
  linkMotionScaleAspectRatio?: boolean
  motionPathBezierHandles?: BezierHandles
  interpolationColorSpace?: InterpolationColorSpace
  interpolationHueMethod?: InterpolationHueMethod
  timelineKeyframeSnappingFps?: FrameRate
  quantizeTimelinePlayback?: boolean
  audioFills?: EngineAudioFill[]
  audioTracks?: EngineAudioTrack[]
  textElementDelayBehaviour?: TextElementDelayBehaviour
  audioBeatAnalyses?: EngineAudioBeatAnalysis[]
  /** "tr": upper and lower case follow Turkish rules, although the text has no letter that only Turkish uses */
  textLanguage?: string
}

export interface EngineGUIDPath {
  guids?: GuidText[]
}

export interface EngineVectorData {
  vectorNetworkBlob?: number
  normalizedSize?: Vector
  styleOverrideTable?: EngineNodeChange[]
}

export interface EngineColorStopVar {
  color?: Color
  colorVar?: EngineVariableData
  position?: number
}

export interface EngineImage {
  /** SHA-1 of the image file */
  hash?: number[]
  name?: string
  /** the image file's bytes */
  dataBlob?: number
}

export interface EnginePaint {
  type?: PaintType
  /** the alpha value of a SOLID paint is always 1, and `opacity` says how transparent it is */
  color?: Color
  opacity?: number
  visible?: boolean
  blendMode?: BlendMode
  stops?: ColorStop[]
  /** relative to the layer's box, whose sides have the length 1 */
  transform?: Matrix
  /** for a VIDEO its poster frame, for an animated image its first frame */
  image?: EngineImage
  imageThumbnail?: EngineImage
  imageScaleMode?: ImageScaleMode
  /** degrees, a multiple of 90 */
  rotation?: number
  scale?: number
  paintFilter?: PaintFilterMessage
  originalImageWidth?: number
  originalImageHeight?: number
  colorVar?: EngineVariableData
  stopsVar?: EngineColorStopVar[]
  thumbHash?: number[]
  opacityVar?: EngineVariableData
  video?: EngineVideo
  sourceNodeId?: GuidText
  /** the spacing on both axes if patternSpacing is absent */
  spacing?: number
  patternTileType?: PatternTileType
  verticalAlignment?: PatternAlignment
  horizontalAlignment?: PatternAlignment
  noiseType?: NoiseType
  /** absent: 1 */
  density?: number
  /** absent: 0.5, 0.5 */
  noiseSize?: Vector
  patternSpacing?: Vector
  customEffectId?: EngineCodeComponentId
  componentPropAssignments?: EngineComponentPropAssignment[]
  authoredColor?: AuthoredColor
  authoredStops?: AuthoredColorStop[]
  interpolationColorSpace?: InterpolationColorSpace
  interpolationHueMethod?: InterpolationHueMethod
  animatedImage?: EngineImage
  animationFrame?: number
  videoFillPlayback?: EngineVideoFillPlayback
}

export interface EngineEffect {
  type?: EffectType
  color?: Color
  offset?: Vector
  /** for GLASS the value that the panel calls frost */
  radius?: number
  visible?: boolean
  blendMode?: BlendMode
  spread?: number
  showShadowBehindNode?: boolean
  radiusVar?: EngineVariableData
  colorVar?: EngineVariableData
  spreadVar?: EngineVariableData
  xVar?: EngineVariableData
  yVar?: EngineVariableData
  blurOpType?: BlurOpType
  /** relative to the layer's box, whose sides have the length 1; absent: 0.5, 0 */
  startOffset?: Vector
  startRadius?: number
  noiseSize?: Vector
  clipToShape?: boolean
  secondaryColor?: Color
  density?: number
  noiseType?: NoiseType
  opacity?: number
  /** relative to the layer's box, whose sides have the length 1; absent: 0.5, 1 */
  endOffset?: Vector
  seed?: number
  /** the panel calls it depth */
  refractionRadius?: number
  /** degrees */
  specularAngle?: number
  specularIntensity?: number
  /** always write 1; a greater value marks the older form of GLASS, which readers convert */
  bevelSize?: number
  chromaticAberration?: number
  /** the panel calls it splay */
  reflectionDistance?: number
  refractionIntensity?: number
  customEffectId?: EngineCodeComponentId
  componentPropAssignments?: EngineComponentPropAssignment[]
  authoredColor?: AuthoredColor
  secondaryAuthoredColor?: AuthoredColor
  refractionRadiusVar?: EngineVariableData
  specularAngleVar?: EngineVariableData
  specularIntensityVar?: EngineVariableData
  chromaticAberrationVar?: EngineVariableData
  splayVar?: EngineVariableData
  refractionIntensityVar?: EngineVariableData
  startRadiusVar?: EngineVariableData
  startOffsetXVar?: EngineVariableData
  startOffsetYVar?: EngineVariableData
  endOffsetXVar?: EngineVariableData
  endOffsetYVar?: EngineVariableData
  noiseSizeXVar?: EngineVariableData
  noiseSizeYVar?: EngineVariableData
  densityVar?: EngineVariableData
  effectOpacityVar?: EngineVariableData
  secondaryColorVar?: EngineVariableData
}

export interface EngineVideo {
  hash?: number[]
  s3Url?: string
}

export interface EngineVideoFillPlayback {
  startTimeMs?: number
  endTimeMs?: number
  timelineOffsetUs?: number
  playbackDurationUs?: number
  loopPhaseOffsetUs?: number
  volume?: number
  mute?: boolean
}

export interface EngineLayoutGrid {
  type?: LayoutGridType
  axis?: Axis
  visible?: boolean
  numSections?: number
  offset?: number
  sectionSize?: number
  gutterSize?: number
  color?: Color
  pattern?: LayoutGridPattern
  numSectionsVar?: EngineVariableData
  offsetVar?: EngineVariableData
  sectionSizeVar?: EngineVariableData
  gutterSizeVar?: EngineVariableData
}

export interface EngineGuide {
  axis?: Axis
  offset?: number
  guid?: GuidText
}

export interface EngineCodeComponentId {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineHyperlink {
  url?: string
  guid?: GuidText
  openInNewTab?: boolean
}

export interface EngineTextData {
  characters?: string
  /** the styleID of each UTF-16 code unit; 0 or no entry: the style of the node */
  characterStyleIDs?: number[]
  styleOverrideTable?: EngineNodeChange[]
  /** one entry for each paragraph */
  lines?: TextLineData[]
}

export interface EngineDerivedTextData {
  layoutSize?: Vector
  baselines?: Baseline[]
  glyphs?: Glyph[]
  decorations?: Decoration[]
  fontMetaData?: EngineFontMetaData[]
  hyperlinkBoxes?: EngineHyperlinkBox[]
  truncationStartIndex?: number
  truncatedHeight?: number
  logicalIndexToCharacterOffsetMap?: number[]
  derivedLines?: DerivedTextLineData[]
  /** identifies the text, type settings and box size that this layout was computed from */
  source?: string
}

export interface EngineFontMetaData {
  key?: FontName
  fontLineHeight?: number
  fontDigest?: number[]
  fontStyle?: FontStyle
  fontWeight?: number
}

export interface EngineHyperlinkBox {
  /** in the coordinates of the text layer */
  bounds?: Rect
  url?: string
  guid?: GuidText
  hyperlinkID?: number
  openInNewTab?: boolean
}

export interface EnginePrototypeInteraction {
  id?: GuidText
  event?: EnginePrototypeEvent
  actions?: EnginePrototypeAction[]
  isDeleted?: boolean
  stateManagementVersion?: number
}

export interface EnginePrototypeEvent {
  interactionType?: InteractionType
  interactionMaintained?: boolean
  /** seconds */
  interactionDuration?: number
  keyTrigger?: KeyTrigger
  /** seconds; absent or 0 means 0.8 */
  transitionTimeout?: number
  mediaHitTime?: number
  transitionTimeoutVar?: EngineVariableData
}

export interface EnginePrototypeAction {
  transitionNodeID?: GuidText
  transitionType?: TransitionType
  /** seconds; absent or 0 means 0.3 */
  transitionDuration?: number
  easingType?: EasingType
  transitionTimeout?: number
  transitionShouldSmartAnimate?: boolean
  connectionType?: ConnectionType
  connectionURL?: string
  overlayRelativePosition?: Vector
  navigationType?: NavigationType
  transitionPreserveScroll?: boolean
  /** for a custom curve x1, y1, x2, y2; for a spring mass, stiffness, damping, 0 */
  easingFunction?: number[]
  extraScrollOffset?: Vector
  openUrlInNewTab?: boolean
  targetVariable?: EnginePrototypeVariableTarget
  targetVariableData?: EngineVariableData
  conditionalActions?: EngineConditionalActions[]
  transitionResetScrollPosition?: boolean
  transitionResetInteractiveComponents?: boolean
  targetVariableSetID?: EngineVariableSetID
  targetVariableModeID?: GuidText
  mediaAction?: MediaAction
  transitionResetVideoPosition?: boolean
  mediaSkipToTime?: number
  mediaSkipByAmount?: number
  targetVariableSetKey?: string
  simpleLink?: boolean
  variableSetTargetExtensionId?: EngineVariableSetID
  transitionOverridesEnabled?: boolean
  enableJitSmartAnimate?: boolean
  transitionDurationVar?: EngineVariableData
  easingVar?: EngineVariableData
  animationTimelineAction?: AnimationTimelineAction
  animationSkipToTime?: number
  animationTimelineDefId?: GuidText
}

export interface EngineConditionalActions {
  actions?: EnginePrototypeAction[]
  /** absent for the else branch */
  condition?: EngineVariableData
}

export interface EnginePrototypeVariableTarget {
  id?: EngineVariableID
}

export interface EngineGUIDPositionMap {
  entries?: EngineGUIDPositionMapEntry[]
}

export interface EngineGUIDPositionMapEntry {
  id?: GuidText
  position?: string
}

export interface EngineGUIDGridTrackSizeMap {
  entries?: EngineGUIDGridTrackSizeMapEntry[]
}

export interface EngineGUIDGridTrackSizeMapEntry {
  id?: GuidText
  trackSize?: GridTrackSize
}

export interface EngineVariableID {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineVariableSetID {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineStyleId {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineSymbolId {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineVariableData {
  value?: EngineVariableAnyValue
  /** says which field of `value` is set */
  dataType?: VariableDataType
  resolvedDataType?: VariableResolvedDataType
}

export interface EngineVariableAnyValue {
  boolValue?: boolean
  textValue?: string
  /** for a TIMING variable in milliseconds */
  floatValue?: number
  alias?: EngineVariableID
  colorValue?: Color
  expressionValue?: EngineExpression
  mapValue?: EngineVariableMap
  symbolIdValue?: EngineSymbolId
  fontStyleValue?: EngineVariableFontStyle
  textDataValue?: EngineTextData
  propRefValue?: EnginePropRefValue
  slotContentIdValue?: EngineSlotContentId
  easingValue?: EasingData
  keyframeTrackIdValue?: EngineKeyframeTrackId
  keyframeTrackParameterValue?: EngineKeyframeTrackParameterValue
}

export interface EngineExpression {
  expressionFunction?: ExpressionFunction
  expressionArguments?: EngineVariableData[]
}

export interface EngineVariableMap {
  values?: EngineVariableMapValue[]
}

export interface EngineVariableMapValue {
  key?: string
  value?: EngineVariableData
  guidKey?: GuidText
}

export interface EngineVariableFontStyle {
  asString?: EngineVariableData
  asFloat?: EngineVariableData
  asVariations?: EngineVariableData
}

export interface EnginePropRefValue {
  defId?: GuidText
}

export interface EngineSlotContentId {
  guid?: GuidText
}

export interface EngineVariableDataMap {
  entries?: EngineVariableDataMapEntry[]
}

export interface EngineVariableDataMapEntry {
  variableData?: EngineVariableData
  variableField?: VariableField
}

export interface EngineVariableDataValues {
  entries?: EngineVariableDataValuesEntry[]
}

export interface EngineVariableDataValuesEntry {
  modeID?: GuidText
  variableData?: EngineVariableData
}

export interface EngineVariableSetMode {
  id?: GuidText
  name?: string
  sortPosition?: string
  parentVariableSetId?: EngineVariableSetID
  parentModeId?: GuidText
}

export interface EngineVariableModeBySetMap {
  entries?: EngineVariableModeBySetMapEntry[]
}

export interface EngineVariableModeBySetMapEntry {
  variableSetID?: EngineVariableSetID
  variableModeID?: GuidText
  variableSetExtensionID?: EngineVariableSetID
}

export interface EngineAnimationPresetId {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineKeyframeTrackId {
  guid?: GuidText
  assetRef?: AssetRef
}

export interface EngineGeneratedAnimationPreset {
  animationPresetId?: EngineAnimationPresetId
  instanceId?: GuidText
  sortPosition?: string
}

export interface EngineKeyframeValueData {
  value?: EngineKeyframeAnyValue
  valueType?: KeyframeValueType
}

export interface EngineKeyframeAnyValue {
  floatValue?: number
  colorValue?: Color
  textDataValue?: EngineTextData
  vectorValue?: Vector
  boolValue?: boolean
  circleValue?: Circle
  lineValue?: Line
  circlePointValue?: CirclePoint
  colorPointValue?: EngineColorPoint
  gradientParameterValue?: GradientParameterValue
  paintValue?: EnginePaint
  rotation3DValue?: Rotation3D
}

export interface EngineColorPoint {
  point?: Vector
  color?: EngineVariableData
}

export interface EngineKeyframeTrackParameterValue {
  parameters?: EngineKeyframeTrackParameter[]
}

export interface EngineKeyframeTrackParameter {
  value?: EngineKeyframeTrackAnyParameter
  type?: KeyframeTrackParameterType
}

export interface EngineKeyframeTrackAnyParameter {
  manual?: EngineManualKeyframeTrackParameter
  animationPreset?: EngineAnimationPresetKeyframeTrackParameter
  animationStyleBindingId?: GuidText
}

export interface EngineManualKeyframeTrackParameter {
  keyframeTrackId?: EngineKeyframeTrackId
  timelineDefId?: GuidText
}

export interface EngineAnimationPresetKeyframeTrackParameter {
  animationPresetId?: EngineAnimationPresetId
  keyframeTrackId?: EngineKeyframeTrackId
  timelineDefId?: GuidText
}

export interface EngineTimelineData {
  durationUs?: number
  defaultTimeline?: boolean
  parentTimelineDefId?: GuidText
  playbackStyle?: PlaybackStyle
  autoplay?: boolean
  keyframeSnappingFps?: FrameRate
  quantizePlayback?: boolean
  durationUsVar?: EngineVariableData
}

export interface EngineTimelineDefinitionsMap {
  entries?: EngineTimelineDefinitionsMapEntry[]
}

export interface EngineTimelineDefinitionsMapEntry {
  id?: GuidText
  data?: EngineTimelineData
}

export interface EngineTimelineAssignmentsMap {
  entries?: EngineTimelineAssignmentsMapEntry[]
}

export interface EngineTimelineAssignmentsMapEntry {
  key?: EngineTimelineAssignmentKey
  value?: EngineTimelineBindingData
}

export interface EngineTimelineAssignmentKey {
  assignedTimelineId?: GuidText
  containingTimelineId?: GuidText
}

export interface EngineTimelineBindingData {
  offsetUs?: number
  disabled?: boolean
  autoplay?: boolean
}

export interface EngineAnimationPresets {
  presets?: EngineAnimationPresetData[]
}

export interface EngineAnimationPresetData {
  animationPresetId?: EngineAnimationPresetId
  timelineDefId?: GuidText
  sortPosition?: string
}

export interface EngineStyleAnimation {
  animationPresetId?: EngineAnimationPresetId
}

export interface EngineStyleIdForAnimation {
  id?: GuidText
  timelineDefId?: GuidText
  animationStyleId?: EngineStyleId
  timelineOffset?: number
  generatedAnimationPresets?: EngineGeneratedAnimationPreset[]
  sortPosition?: string
  timelineOffsetVar?: EngineVariableData
}

export interface EngineAudioFill {
  id?: GuidText
  mediaHash?: string
  timelineOffsetUs?: number
  startTimeUs?: number
  durationUs?: number
  volume?: number
  mute?: boolean
  displayName?: string
  loopEnabled?: boolean
  playbackDurationUs?: number
  trackId?: GuidText
  loopPhaseOffsetUs?: number
  sourceDurationUs?: number
  bpm?: number
  beatOffsetUs?: number
  timeSignatureNumerator?: number
  timeSignatureDenominator?: number
  beatConfidence?: number
  volumeVar?: EngineVariableData
  timelineOffsetVar?: EngineVariableData
}

export interface EngineAudioBeatAnalysis {
  mediaHash?: string
  bpm?: number
  beatOffsetUs?: number
  beatConfidence?: number
  timeSignatureNumerator?: number
  timeSignatureDenominator?: number
}

export interface EngineAudioTrack {
  id?: GuidText
  name?: string
  gain?: number
  mute?: boolean
}

export interface EngineComponentPropDef {
  id?: GuidText
  name?: string
  initialValue?: EngineComponentPropValue
  sortPosition?: string
  type?: ComponentPropType
  preferredValues?: ComponentPropPreferredValues
  varValue?: EngineVariableData
  description?: string
  slotPropConfig?: SlotPropConfig
  parentPropDefId?: GuidText
}

export interface EngineComponentPropValue {
  boolValue?: boolean
  textValue?: EngineTextData
  guidValue?: GuidText
  floatValue?: number
  easingData?: EasingData
}

export interface EngineVariantPropSpec {
  propDefId?: GuidText
  value?: string
}

export interface EngineSymbolData {
  symbolID?: GuidText
  /** one entry for each changed layer, identified by guidPath; an empty path means the instance itself */
  symbolOverrides?: EngineNodeChange[]
  uniformScaleFactor?: number
}

export interface EngineComponentPropAssignment {
  defID?: GuidText
  value?: EngineComponentPropValue
  varValue?: EngineVariableData
}

export interface EngineComponentPropRef {
  nodeField?: number
  defID?: GuidText
  zombieFallbackName?: string
  componentPropNodeField?: ComponentPropNodeField
  isDeleted?: boolean
}

export interface EngineInstanceOverrideStash {
  overridePathOfSwappedInstance?: EngineGUIDPath
  componentKey?: string
  overrides?: EngineNodeChange[]
}

export interface EngineThumbnailInfo {
  nodeID?: GuidText
  thumbnailVersion?: string
}

export interface EngineAnnotation {
  label?: string
  properties?: AnnotationProperty[]
  /** Markdown; readers prefer it to label */
  labelV2?: string
  categoryId?: GuidText
}

export interface EngineAnnotationCategory {
  id?: GuidText
  preset?: AnnotationCategoryPreset
  custom?: AnnotationCategoryCustom
}

export interface EngineAnnotationCategories {
  version?: number
  items?: EngineAnnotationCategory[]
}

export interface EngineAnnotationMeasurement {
  id?: GuidText
  fromNode?: GuidText
  toNode?: GuidText
  fromNodeSide?: AnnotationMeasurementNodeSide
  toSameSide?: boolean
  innerOffsetRelative?: number
  outerOffsetFixed?: number
  toNodeStablePath?: EngineGUIDPath
  freeText?: string
}
