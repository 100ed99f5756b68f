// Written by scripts/generate-schema.ts from schema/document. Change that file instead.

export type MessageType = 'NODE_CHANGES' | 'STYLE'

export type NodePhase = 'CREATED' | 'REMOVED'

/** The id of a node. If both parts are 2^32 - 1, it refers to no node. */
export interface GUID {
  sessionID: number
  localID: number
}

/** The parent of a node, and the order key among its siblings. Siblings with the same key are ordered by their guid. */
export interface ParentIndex {
  guid: GUID
  position: string
}

export interface Blob {
  bytes: Uint8Array
}

export type EditorType = 'DESIGN'

export type PasteAssetType = 'NONE' | 'FILL' | 'STROKE' | 'EFFECT'

/** A whole document, a change to a document, or layers copied to the clipboard. */
export interface Message {
  type?: MessageType
  sessionID?: number
  ackID?: number
  nodeChanges?: NodeChange[]
  /** binary data; fields whose names end in "Blob" are indices into this list */
  blobs?: Blob[]
  pasteID?: number
  pasteOffset?: Vector
  pasteFileKey?: string
  pasteIsPartiallyOutsideEnclosingFrame?: boolean
  pastePageId?: GUID
  isCut?: boolean
  pasteEditorType?: EditorType
  clipboardSelectionRegions?: ClipboardSelectionRegion[]
  pasteAssetType?: PasteAssetType
  sentTimestamp?: bigint
  /** version of the engine that computed the derived fields of the nodes */
  derivedDataVersion?: number
  itemChanges?: ItemChange[]
  overruled?: Overruled[]
  localUndoStack?: Message[]
  localRedoStack?: Message[]
  undoBatchPageIds?: GUID[]
  encodedOffsetsIndex?: EncodedOffsetsIndex
}

/** Names the items that a change modified in a list field, such as the fills of a layer. The change contains the whole list, but the receiver only takes the named items from it. So two people can change different items at the same moment. */
export interface ItemChange {
  guid?: GUID
  field?: string
  keys?: string[]
  /** whether all items except those in `keys` were modified */
  others?: boolean
  texts?: TextBase[]
}

/** The text before a change to it. Merging needs it to combine the change with what other people typed at the same moment. */
export interface TextBase {
  /** the key of the item that contains the text */
  key?: string
  data?: TextData
}

/** Two people's changes to the same fields of a layer at the same moment, where `ours` overwrote `theirs`. Undoing `ours` restores the values of `theirs`. Only entries whose `theirs` has no guid are sent to other clients: they say that a user undid `ours` after it had been overwritten, and `theirs` has the values from before `ours`. */
export interface Overruled {
  theirs?: NodeChange
  /** the first values that the unacknowledged changes of this client gave to these fields */
  ours?: NodeChange
}

export interface EncodedOffsetsIndex {
  nodeChangesFieldOffset?: number
  nodeChangesFieldLength?: number
  blobsFieldOffset?: number
  nodeChangeOffsets?: GUIDAndEncodedOffset[]
}

export interface GUIDAndEncodedOffset {
  guid: GUID
  offset: number
}

export type SelectionRegionFocusType = 'NONE'

export interface ClipboardSelectionRegion {
  parent?: GUID
  nodes?: GUID[]
  enclosingFrameOffset?: Vector
  pasteIsPartiallyOutsideEnclosingFrame?: boolean
  focusType?: SelectionRegionFocusType
}

export type NodeType =
  | 'NONE'
  | 'DOCUMENT'
  | 'CANVAS'
  | 'GROUP'
  | 'FRAME'
  | 'BOOLEAN_OPERATION'
  | 'VECTOR'
  | 'STAR'
  | 'LINE'
  | 'ELLIPSE'
  | 'RECTANGLE'
  | 'REGULAR_POLYGON'
  | 'ROUNDED_RECTANGLE'
  | 'TEXT'
  | 'SLICE'
  | 'SYMBOL'
  | 'INSTANCE'
  | 'SECTION'
  | 'VARIABLE'
  | 'VARIABLE_SET'
  | 'VARIABLE_OVERRIDE'
  | 'TEXT_PATH'
  | 'BRUSH'
  | 'TRANSFORM'
  | 'KEYFRAME'
  | 'KEYFRAME_TRACK'
  | 'ANIMATION_PRESET_INSTANCE'

export type StrokeAlign = 'INSIDE' | 'CENTER' | 'OUTSIDE'

/** PASS_THROUGH is 0, the default: children of a container without a blend mode blend with the layers behind the container. */
export type BlendMode =
  | 'PASS_THROUGH'
  | 'NORMAL'
  | 'MULTIPLY'
  | 'SCREEN'
  | 'OVERLAY'
  | 'DARKEN'
  | 'LIGHTEN'
  | 'COLOR_DODGE'
  | 'COLOR_BURN'
  | 'HARD_LIGHT'
  | 'SOFT_LIGHT'
  | 'DIFFERENCE'
  | 'EXCLUSION'
  | 'HUE'
  | 'SATURATION'
  | 'COLOR'
  | 'LUMINOSITY'

export type StackMode = 'NONE' | 'HORIZONTAL' | 'VERTICAL' | 'GRID'

export type StackSize = 'FIXED' | 'RESIZE_TO_FIT' | 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'

export type StackJustify = 'MIN' | 'CENTER' | 'MAX' | 'SPACE_BETWEEN' | 'SPACE_EVENLY_CSS' | 'SPACE_AROUND'

export type StackAlign = 'MIN' | 'CENTER' | 'MAX' | 'BASELINE'

export type StackCounterAlign = 'AUTO' | 'STRETCH' | 'MIN' | 'CENTER' | 'MAX' | 'BASELINE'

export type StackPositioning = 'AUTO' | 'ABSOLUTE'

export type ConstraintType = 'MIN' | 'CENTER' | 'MAX' | 'STRETCH' | 'SCALE'

export type TextAutoResize = 'NONE' | 'HEIGHT' | 'WIDTH_AND_HEIGHT'

export type TextAlignHorizontal = 'LEFT' | 'CENTER' | 'RIGHT' | 'JUSTIFIED'

export type TextAlignVertical = 'TOP' | 'CENTER' | 'BOTTOM'

export type StrokeCap = 'NONE' | 'ROUND' | 'SQUARE' | 'ARROW' | 'TRIANGLE' | 'CIRCLE' | 'DIAMOND' | 'BAR'

export type StrokeJoin = 'MITER' | 'ROUND' | 'BEVEL'

export type MaskType = 'ALPHA' | 'OUTLINE' | 'LUMINANCE'

export type BooleanOperation = 'UNION' | 'SUBTRACT' | 'INTERSECT' | 'XOR'

export type VertexMirroring = 'NONE' | 'ANGLE' | 'SYMMETRIC'

export type StackCounterAlignContent = 'AUTO' | 'SPACE_BETWEEN'

export type StackWrap = 'NO_WRAP' | 'WRAP'

export type GridAutoTracks = 'NONE' | 'ROWS'

export type TextTruncation = 'NONE' | 'ENDING'

export type TextCase = 'ORIGINAL' | 'UPPER' | 'LOWER' | 'TITLE' | 'SMALL_CAPS' | 'SMALL_CAPS_FORCED'

export type TextDecoration = 'NONE' | 'UNDERLINE' | 'STRIKETHROUGH'

export type TextDecorationStyle = 'SOLID' | 'DOTTED' | 'WAVY'

export type TextWrapStyle = 'AUTO' | 'BALANCE' | 'PRETTY'

export type LeadingTrim = 'NONE' | 'CAP_HEIGHT'

export type FontVariantNumericFigure = 'NORMAL' | 'LINING' | 'OLDSTYLE'

export type FontVariantNumericSpacing = 'NORMAL' | 'PROPORTIONAL' | 'TABULAR'

export type FontVariantNumericFraction = 'NORMAL' | 'DIAGONAL'

/** STRETCH isn't 0, so that a brush without a type can be told from a stretch brush. */
export type BrushType = 'NONE' | 'STRETCH' | 'SCATTER'

export type StyleType = 'NONE' | 'FILL' | 'TEXT' | 'EFFECT' | 'GRID' | 'ANIMATION'

/** The type of a variable's value. Readers treat a missing or unknown type as FLOAT. */
export type VariableResolvedDataType =
  | 'FLOAT'
  | 'BOOLEAN'
  | 'STRING'
  | 'COLOR'
  | 'EASING'
  | 'TIMING'
  | 'TEXT_DATA'
  | 'SYMBOL_ID'
  | 'SLOT_CONTENT_ID'

export type VariableScope =
  | 'ALL_SCOPES'
  | 'TEXT_CONTENT'
  | 'CORNER_RADIUS'
  | 'WIDTH_HEIGHT'
  | 'GAP'
  | 'OPACITY'
  | 'STROKE_FLOAT'
  | 'EFFECT_FLOAT'
  | 'EFFECT_COLOR'
  | 'FONT_FAMILY'
  | 'FONT_STYLE'
  | 'FONT_SIZE'
  | 'LINE_HEIGHT'
  | 'LETTER_SPACING'
  | 'PARAGRAPH_SPACING'
  | 'PARAGRAPH_INDENT'
  | 'TRANSFORM'
  | 'FILL_COLOR'
  | 'FRAME_FILL_COLOR'
  | 'SHAPE_FILL_COLOR'
  | 'TEXT_FILL_COLOR'
  | 'STROKE_COLOR'

export type PrototypeCursor =
  | 'AUTO'
  | 'DEFAULT'
  | 'POINTER'
  | 'TEXT'
  | 'MOVE'
  | 'GRAB'
  | 'GRABBING'
  | 'CROSSHAIR'
  | 'NOT_ALLOWED'
  | 'ZOOM_IN'
  | 'ZOOM_OUT'
  | 'NONE'

export type ScrollDirection = 'NONE' | 'HORIZONTAL' | 'VERTICAL' | 'BOTH'

export type ScrollBehavior = 'SCROLLS' | 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' | 'STICKY'

export type OverlayPositionType =
  | 'CENTER'
  | 'TOP_LEFT'
  | 'TOP_CENTER'
  | 'TOP_RIGHT'
  | 'BOTTOM_LEFT'
  | 'BOTTOM_CENTER'
  | 'BOTTOM_RIGHT'
  | 'MANUAL'

export type OverlayBackgroundInteraction = 'NONE' | 'CLOSE_ON_CLICK_OUTSIDE'

export type OverlayEdgeBehavior = 'AUTO' | 'CLIP'

export type OverlayFitWindow = 'NONE' | 'WIDTH' | 'HEIGHT' | 'BOTH'

export type DocumentColorProfile = 'SRGB' | 'DISPLAY_P3'

export type KeyframeOperation = 'AUTO' | 'SET' | 'OFFSET' | 'SCALE'

export type TrackLoopMode = 'NONE' | 'LOOP' | 'PING_PONG'

export type InterpolationColorSpace = 'DEFAULT' | 'SRGB_LINEAR' | 'OKLAB' | 'OKLCH' | 'HSL'

export type InterpolationHueMethod = 'SHORTER' | 'LONGER' | 'INCREASING' | 'DECREASING'

/** A new node with all its fields (CREATED), the removal of a node (REMOVED), or new values for some fields of a node. The most common fields have ids below 128, because these take only one byte. */
export interface NodeChange {
  /** present in every change */
  guid?: GUID
  /** absent if the change only sets fields of an existing node */
  phase?: NodePhase
  type?: NodeType
  name?: string
  /** absent only on the root, the DOCUMENT node */
  parentIndex?: ParentIndex
  transform?: Matrix
  size?: Vector
  visible?: boolean
  opacity?: number
  /** from the bottom one to the top one */
  fillPaints?: Paint[]
  /** from the bottom one to the top one */
  strokePaints?: Paint[]
  /** absent: 1; 0 means no stroke */
  strokeWeight?: number
  /** absent: INSIDE */
  strokeAlign?: StrokeAlign
  cornerRadius?: number
  textData?: TextData
  fontName?: FontName
  fontSize?: number
  /** the number of an entry in a styleOverrideTable; nodes of the tree never have it */
  styleID?: number
  /** in overrides of an instance: the path to the overridden layer, as layer keys from the component down */
  guidPath?: GUIDPath
  /** the id that guidPath uses for this layer; absent: its guid */
  layerKey?: GUID
  symbolData?: SymbolData
  derivedTextData?: DerivedTextData
  derivedSymbolData?: NodeChange[]
  fillGeometry?: Path[]
  strokeGeometry?: Path[]
  blendMode?: BlendMode
  effects?: Effect[]
  vectorData?: VectorData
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
  overriddenSymbolID?: GUID
  componentPropAssignments?: ComponentPropAssignment[]
  parameterConsumptionMap?: VariableDataMap
  styleIdForFill?: StyleId
  styleIdForStrokeFill?: StyleId
  styleIdForText?: StyleId
  styleIdForEffect?: StyleId
  rectangleCornerRadiiIndependent?: boolean
  /** ids of the fields that this change removes */
  clearedFields?: number[]
  locked?: boolean
  styleIdForGrid?: StyleId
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
  gridRows?: GUIDPositionMap
  gridColumns?: GUIDPositionMap
  /** a row without an entry hugs its content */
  gridRowSizes?: GUIDGridTrackSizeMap
  gridColumnSizes?: GUIDGridTrackSizeMap
  gridRowGap?: number
  gridColumnGap?: number
  gridRowAnchor?: GUID
  gridColumnAnchor?: GUID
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
  textDecorationFillPaints?: Paint[]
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
  hyperlink?: Hyperlink
  /** the integer part of tValue is the index of the segment, the fraction the position in it */
  textPathStart?: TextPathStart
  layoutGrids?: LayoutGrid[]
  guides?: Guide[]
  exportSettings?: ExportSettings[]
  videoPlayback?: VideoPlayback
  /** the BRUSH node that the stroke is drawn with */
  strokeBrush?: GUID
  /** only on BRUSH nodes */
  brushType?: BrushType
  scatterStrokeSettings?: ScatterStrokeSettings
  stretchStrokeSettings?: StretchStrokeSettings
  dynamicStrokeSettings?: DynamicStrokeSettings
  variableWidthPoints?: VariableWidthPoint[]
  transformModifiers?: TransformModifier[]
  /** whether this FRAME is a component set */
  isStateGroup?: boolean
  componentPropDefs?: ComponentPropDef[]
  componentPropRefs?: ComponentPropRef[]
  variantPropSpecs?: VariantPropSpec[]
  stateGroupPropertyValueOrders?: StateGroupPropertyValueOrder[]
  symbolLinks?: SymbolLink[]
  propsAreBubbled?: boolean
  /** whether this FRAME is a slot */
  isSlot?: boolean
  /** whether this node is the content of a slot in an instance; the property assignment of the slot refers to it by guidValue */
  isSlotContent?: boolean
  slotContentId?: SlotContentId
  /** identifies an override together with guidPath */
  overrideLevel?: number
  /** the main component that a detached instance had */
  detachedSymbolId?: SymbolId
  instanceOverrideStash?: InstanceOverrideStash[]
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
  variableSetID?: VariableSetID
  variableSetModes?: VariableSetMode[]
  variableResolvedType?: VariableResolvedDataType
  variableDataValues?: VariableDataValues
  /** the properties that the variable is offered for; absent: all, empty: none */
  variableScopes?: VariableScope[]
  overriddenVariableId?: VariableID
  variableModeBySetMap?: VariableModeBySetMap
  codeSyntax?: CodeSyntaxMap
  prototypeInteractions?: PrototypeInteraction[]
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
  thumbnailInfo?: ThumbnailInfo
  librarySubscriptions?: LibrarySubscription[]
  pluginData?: PluginData[]
  pluginRelaunchData?: PluginRelaunchData[]
  editInfo?: EditInfo
  sectionStatusInfo?: SectionStatusInfo
  annotations?: Annotation[]
  annotationCategories?: AnnotationCategories
  annotationMeasurements?: AnnotationMeasurement[]
  /** not used by this application, but kept when a file is saved */
  editScopeInfo?: EditScopeInfo
  /** the easing between the previous keyframe and this one */
  easingData?: EasingData
  backingAnimationPresetId?: AnimationPresetId
  /** microseconds */
  timelineOffset?: bigint
  /** microseconds; absent: the duration of the preset */
  timelineDuration?: bigint
  timelineOffsetVar?: VariableData
  timelineDurationVar?: VariableData
  /** only on top-level frames */
  timelineDefinitions?: TimelineDefinitionsMap
  timelineAssignments?: TimelineAssignmentsMap
  timelineDefId?: GUID
  keyframeBindingLocation?: NodeContentsKeyframeBindingLocation
  /** absent: the default operation of the animated field */
  keyframeOperation?: KeyframeOperation
  /** microseconds */
  keyframeTimeUs?: bigint
  keyframeValue?: KeyframeValueData
  animationPresets?: AnimationPresets
  animationStyleBindingId?: GUID
  styleAnimation?: StyleAnimation
  styleIdsForAnimation?: StyleIdForAnimation[]
  motionTransform?: TRSSTransform2D
  motionTransformOrigin?: TransformOrigin
  transform3D?: Rotation3D
  transform3DPerspective?: number
  scene3DPerspective?: number
  stackLayoutVersion?: number
  /** absent: the current version */
  booleanOperationVersion?: number
  placeholder544?: Uint8Array
  placeholder545?: Uint8Array
  placeholder552?: Uint8Array
  placeholder553?: Uint8Array
  placeholder555?: Uint8Array
  placeholder556?: Uint8Array
  placeholder566?: Uint8Array
  placeholder574?: Uint8Array
  placeholder580?: Uint8Array
  placeholder582?: Uint8Array
  placeholder583?: Uint8Array
  placeholder586?: Uint8Array
  placeholder587?: Uint8Array
  placeholder594?: Uint8Array
  trackLoopMode?: TrackLoopMode
  linkMotionScaleAspectRatio?: boolean
  motionPathBezierHandles?: BezierHandles
  interpolationColorSpace?: InterpolationColorSpace
  interpolationHueMethod?: InterpolationHueMethod
  timelineKeyframeSnappingFps?: FrameRate
  quantizeTimelinePlayback?: boolean
  audioFills?: AudioFill[]
  audioTracks?: AudioTrack[]
  textElementDelayBehaviour?: TextElementDelayBehaviour
  audioBeatAnalyses?: AudioBeatAnalysis[]
  /** "tr": upper and lower case follow Turkish rules, although the text has no letter that only Turkish uses */
  textLanguage?: string
}

export interface Color {
  r: number
  g: number
  b: number
  a: number
}

export interface Vector {
  x: number
  y: number
}

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}

export interface Matrix {
  /** x' = m00 * x + m01 * y + m02 and y' = m10 * x + m11 * y + m12 */
  m00: number
  m01: number
  m02: number
  m10: number
  m11: number
  m12: number
}

export type NumberUnits = 'RAW' | 'PIXELS' | 'PERCENT'

export interface Number {
  value: number
  units: NumberUnits
}

export interface OptionalVector {
  value?: Vector
}

export interface GUIDPath {
  guids?: GUID[]
}

export type WindingRule = 'NONZERO' | 'EVENODD'

export interface Path {
  windingRule?: WindingRule
  commandsBlob?: number
  styleID?: number
}

export interface VectorData {
  vectorNetworkBlob?: number
  normalizedSize?: Vector
  styleOverrideTable?: NodeChange[]
}

export interface ArcData {
  /** radians */
  startingAngle?: number
  endingAngle?: number
  innerRadius?: number
}

export interface ColorStop {
  color: Color
  position: number
}

export interface ColorStopVar {
  color?: Color
  colorVar?: VariableData
  position?: number
}

export interface Image {
  /** SHA-1 of the image file */
  hash?: Uint8Array
  name?: string
  /** the image file's bytes */
  dataBlob?: number
}

export interface PaintFilterMessage {
  tint?: number
  shadows?: number
  highlights?: number
  detail?: number
  exposure?: number
  vignette?: number
  temperature?: number
  vibrance?: number
  contrast?: number
  brightness?: number
}

export type PaintType =
  | 'SOLID'
  | 'GRADIENT_LINEAR'
  | 'GRADIENT_RADIAL'
  | 'GRADIENT_ANGULAR'
  | 'GRADIENT_DIAMOND'
  | 'IMAGE'
  | 'VIDEO'
  | 'PATTERN'
  | 'NOISE'
  | 'CUSTOM'

export type ImageScaleMode = 'FILL' | 'FIT' | 'STRETCH' | 'TILE'

export type PatternTileType = 'RECTANGULAR' | 'HORIZONTAL_HEXAGONAL' | 'VERTICAL_HEXAGONAL'

export type PatternAlignment = 'START' | 'CENTER' | 'END'

export type NoiseType = 'MONOTONE' | 'DUOTONE' | 'MULTITONE'

export interface Paint {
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
  image?: Image
  imageThumbnail?: Image
  imageScaleMode?: ImageScaleMode
  /** degrees, a multiple of 90 */
  rotation?: number
  scale?: number
  paintFilter?: PaintFilterMessage
  originalImageWidth?: number
  originalImageHeight?: number
  colorVar?: VariableData
  stopsVar?: ColorStopVar[]
  thumbHash?: Uint8Array
  opacityVar?: VariableData
  video?: Video
  sourceNodeId?: GUID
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
  customEffectId?: CodeComponentId
  componentPropAssignments?: ComponentPropAssignment[]
  authoredColor?: AuthoredColor
  authoredStops?: AuthoredColorStop[]
  interpolationColorSpace?: InterpolationColorSpace
  interpolationHueMethod?: InterpolationHueMethod
  animatedImage?: Image
  animationFrame?: number
  videoFillPlayback?: VideoFillPlayback
}

export type EffectType =
  | 'DROP_SHADOW'
  | 'INNER_SHADOW'
  | 'FOREGROUND_BLUR'
  | 'BACKGROUND_BLUR'
  | 'NOISE'
  | 'GRAIN'
  | 'GLASS'
  | 'CUSTOM'

export type BlurOpType = 'NORMAL' | 'PROGRESSIVE'

export interface Effect {
  type?: EffectType
  color?: Color
  offset?: Vector
  /** for GLASS the value that the panel calls frost */
  radius?: number
  visible?: boolean
  blendMode?: BlendMode
  spread?: number
  showShadowBehindNode?: boolean
  radiusVar?: VariableData
  colorVar?: VariableData
  spreadVar?: VariableData
  xVar?: VariableData
  yVar?: VariableData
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
  customEffectId?: CodeComponentId
  componentPropAssignments?: ComponentPropAssignment[]
  authoredColor?: AuthoredColor
  secondaryAuthoredColor?: AuthoredColor
  refractionRadiusVar?: VariableData
  specularAngleVar?: VariableData
  specularIntensityVar?: VariableData
  chromaticAberrationVar?: VariableData
  splayVar?: VariableData
  refractionIntensityVar?: VariableData
  startRadiusVar?: VariableData
  startOffsetXVar?: VariableData
  startOffsetYVar?: VariableData
  endOffsetXVar?: VariableData
  endOffsetYVar?: VariableData
  noiseSizeXVar?: VariableData
  noiseSizeYVar?: VariableData
  densityVar?: VariableData
  effectOpacityVar?: VariableData
  secondaryColorVar?: VariableData
}

export interface Video {
  hash?: Uint8Array
  s3Url?: string
}

export interface VideoFillPlayback {
  startTimeMs?: number
  endTimeMs?: number
  timelineOffsetUs?: bigint
  playbackDurationUs?: bigint
  loopPhaseOffsetUs?: bigint
  volume?: number
  mute?: boolean
}

export type ColorSpace = 'SRGB' | 'DISPLAY_P3'

export interface AuthoredColor {
  space?: ColorSpace
  c0?: number
  c1?: number
  c2?: number
  c3?: number
}

export interface AuthoredColorStop {
  authoredColor?: AuthoredColor
  position?: number
}

export type LayoutGridType = 'STRETCH' | 'MIN' | 'CENTER' | 'MAX'

export type Axis = 'X' | 'Y'

export type LayoutGridPattern = 'STRIPES' | 'GRID'

export interface LayoutGrid {
  type?: LayoutGridType
  axis?: Axis
  visible?: boolean
  numSections?: number
  offset?: number
  sectionSize?: number
  gutterSize?: number
  color?: Color
  pattern?: LayoutGridPattern
  numSectionsVar?: VariableData
  offsetVar?: VariableData
  sectionSizeVar?: VariableData
  gutterSizeVar?: VariableData
}

export interface Guide {
  axis?: Axis
  offset?: number
  guid?: GUID
}

export type ExportConstraintType = 'CONTENT_SCALE' | 'CONTENT_WIDTH' | 'CONTENT_HEIGHT'

export interface ExportConstraint {
  type: ExportConstraintType
  value: number
}

export type ImageType = 'PNG' | 'JPEG' | 'SVG' | 'PDF' | 'MP4' | 'WEBM' | 'GIF' | 'LOTTIE' | 'DOTLOTTIE'

export type ExportSVGIDMode = 'IF_NEEDED' | 'ALWAYS'

export type ExportColorProfile = 'DOCUMENT' | 'SRGB' | 'DISPLAY_P3_V4'

export type ExportBackgroundType = 'DEFAULT'

export interface ExportSettings {
  suffix?: string
  imageType?: ImageType
  constraint?: ExportConstraint
  svgDataName?: boolean
  svgIDMode?: ExportSVGIDMode
  svgOutlineText?: boolean
  contentsOnly?: boolean
  svgForceStrokeMasks?: boolean
  useAbsoluteBounds?: boolean
  colorProfile?: ExportColorProfile
  quality?: number
  useBicubicSampler?: boolean
  frameRate?: number
  loopCount?: number
  backgroundType?: ExportBackgroundType
  duration?: number
  svgAnimated?: boolean
}

export interface CodeComponentId {
  guid?: GUID
  assetRef?: AssetRef
}

export interface FontName {
  family: string
  style: string
  postscript: string
}

export interface FontVariation {
  /** the four characters of the tag, such as "wght", as a big-endian number */
  axisTag?: number
  axisName?: string
  value?: number
}

export interface Hyperlink {
  url?: string
  guid?: GUID
  openInNewTab?: boolean
}

export interface TextData {
  characters?: string
  /** the styleID of each UTF-16 code unit; 0 or no entry: the style of the node */
  characterStyleIDs?: number[]
  styleOverrideTable?: NodeChange[]
  /** one entry for each paragraph */
  lines?: TextLineData[]
}

export type LineType = 'PLAIN' | 'UNORDERED_LIST' | 'ORDERED_LIST'

export type Directionality = 'LTR' | 'RTL'

export type DirectionalityIntent = 'AUTO' | 'LTR' | 'RTL'

export type SourceDirectionality = 'AUTO' | 'LTR' | 'RTL'

export interface TextLineData {
  lineType?: LineType
  indentationLevel?: number
  directionality?: Directionality
  directionalityIntent?: DirectionalityIntent
  listStartOffset?: number
  isFirstLineOfList?: boolean
  sourceDirectionality?: SourceDirectionality
  styleId?: number
}

export interface DerivedTextData {
  layoutSize?: Vector
  baselines?: Baseline[]
  glyphs?: Glyph[]
  decorations?: Decoration[]
  fontMetaData?: FontMetaData[]
  hyperlinkBoxes?: HyperlinkBox[]
  truncationStartIndex?: number
  truncatedHeight?: number
  logicalIndexToCharacterOffsetMap?: number[]
  derivedLines?: DerivedTextLineData[]
  /** identifies the text, type settings and box size that this layout was computed from */
  source?: string
}

export interface DerivedTextLineData {
  directionality?: Directionality
}

export interface Baseline {
  position?: Vector
  width?: number
  lineY?: number
  lineHeight?: number
  firstCharacter?: number
  endCharacter?: number
  lineAscent?: number
  ignoreLeadingTrim?: number
}

export interface Glyph {
  commandsBlob?: number
  position?: Vector
  styleID?: number
  fontSize?: number
  firstCharacter?: number
  advance?: number
  emojiCodePoints?: number[]
  rotation?: number
}

export interface Decoration {
  rects?: Rect[]
  styleID?: number
}

export type FontStyle = 'NORMAL' | 'ITALIC'

export interface FontMetaData {
  key?: FontName
  fontLineHeight?: number
  fontDigest?: Uint8Array
  fontStyle?: FontStyle
  fontWeight?: number
}

export interface HyperlinkBox {
  /** in the coordinates of the text layer */
  bounds?: Rect
  url?: string
  guid?: GUID
  hyperlinkID?: number
  openInNewTab?: boolean
}

export interface PrototypeInteraction {
  id?: GUID
  event?: PrototypeEvent
  actions?: PrototypeAction[]
  isDeleted?: boolean
  stateManagementVersion?: number
}

export type InteractionType =
  | 'ON_CLICK'
  | 'ON_HOVER'
  | 'ON_PRESS'
  | 'DRAG'
  | 'AFTER_TIMEOUT'
  | 'MOUSE_ENTER'
  | 'MOUSE_LEAVE'
  | 'MOUSE_DOWN'
  | 'MOUSE_UP'
  | 'ON_KEY_DOWN'
  | 'ON_MEDIA_HIT'
  | 'ON_MEDIA_END'
  | 'MOUSE_IN'
  | 'MOUSE_OUT'
  | 'NONE'
  | 'ON_DOUBLE_CLICK'

export interface PrototypeEvent {
  interactionType?: InteractionType
  interactionMaintained?: boolean
  /** seconds */
  interactionDuration?: number
  keyTrigger?: KeyTrigger
  /** seconds; absent or 0 means 0.8 */
  transitionTimeout?: number
  mediaHitTime?: number
  transitionTimeoutVar?: VariableData
}

export type TriggerDevice = 'KEYBOARD' | 'UNKNOWN_CONTROLLER' | 'XBOX_ONE' | 'PS4' | 'SWITCH_PRO'

export interface KeyTrigger {
  keyCodes?: number[]
  triggerDevice?: TriggerDevice
}

export type TransitionType =
  | 'INSTANT_TRANSITION'
  | 'DISSOLVE'
  | 'FADE'
  | 'SMART_ANIMATE'
  | 'MAGIC_MOVE'
  | 'SCROLL_ANIMATE'
  | 'MOVE_FROM_LEFT'
  | 'MOVE_FROM_RIGHT'
  | 'MOVE_FROM_TOP'
  | 'MOVE_FROM_BOTTOM'
  | 'PUSH_FROM_LEFT'
  | 'PUSH_FROM_RIGHT'
  | 'PUSH_FROM_TOP'
  | 'PUSH_FROM_BOTTOM'
  | 'SLIDE_FROM_LEFT'
  | 'SLIDE_FROM_RIGHT'
  | 'SLIDE_FROM_TOP'
  | 'SLIDE_FROM_BOTTOM'
  | 'MOVE_OUT_TO_LEFT'
  | 'MOVE_OUT_TO_RIGHT'
  | 'MOVE_OUT_TO_TOP'
  | 'MOVE_OUT_TO_BOTTOM'
  | 'SLIDE_OUT_TO_LEFT'
  | 'SLIDE_OUT_TO_RIGHT'
  | 'SLIDE_OUT_TO_TOP'
  | 'SLIDE_OUT_TO_BOTTOM'

export type EasingType =
  | 'IN_CUBIC'
  | 'LINEAR'
  | 'OUT_CUBIC'
  | 'INOUT_CUBIC'
  | 'IN_BACK_CUBIC'
  | 'OUT_BACK_CUBIC'
  | 'INOUT_BACK_CUBIC'
  | 'HOLD'
  | 'GENTLE_SPRING'
  | 'SPRING_PRESET_ONE'
  | 'SPRING_PRESET_TWO'
  | 'SPRING_PRESET_THREE'
  | 'CUSTOM_CUBIC'
  | 'CUSTOM_SPRING'
  | 'SPRING'
  | 'EASE_IN'

export type ConnectionType =
  | 'NONE'
  | 'INTERNAL_NODE'
  | 'URL'
  | 'BACK'
  | 'CLOSE'
  | 'SET_VARIABLE'
  | 'SET_VARIABLE_MODE'
  | 'CONDITIONAL'
  | 'UPDATE_MEDIA_RUNTIME'

export type NavigationType = 'NAVIGATE' | 'OVERLAY' | 'SWAP' | 'SWAP_STATE' | 'SCROLL_TO'

export type MediaAction =
  | 'PLAY'
  | 'PAUSE'
  | 'TOGGLE_PLAY_PAUSE'
  | 'MUTE'
  | 'UNMUTE'
  | 'TOGGLE_MUTE_UNMUTE'
  | 'SKIP_FORWARD'
  | 'SKIP_BACKWARD'
  | 'SKIP_TO'

export type AnimationTimelineAction = 'PLAY' | 'PAUSE' | 'SKIP_TO'

export interface PrototypeAction {
  transitionNodeID?: GUID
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
  targetVariable?: PrototypeVariableTarget
  targetVariableData?: VariableData
  conditionalActions?: ConditionalActions[]
  transitionResetScrollPosition?: boolean
  transitionResetInteractiveComponents?: boolean
  targetVariableSetID?: VariableSetID
  targetVariableModeID?: GUID
  mediaAction?: MediaAction
  transitionResetVideoPosition?: boolean
  mediaSkipToTime?: number
  mediaSkipByAmount?: number
  targetVariableSetKey?: string
  simpleLink?: boolean
  variableSetTargetExtensionId?: VariableSetID
  transitionOverridesEnabled?: boolean
  enableJitSmartAnimate?: boolean
  transitionDurationVar?: VariableData
  easingVar?: VariableData
  animationTimelineAction?: AnimationTimelineAction
  animationSkipToTime?: number
  animationTimelineDefId?: GUID
}

export interface ConditionalActions {
  actions?: PrototypeAction[]
  /** absent for the else branch */
  condition?: VariableData
}

export interface PrototypeVariableTarget {
  id?: VariableID
}

export type OverlayBackgroundType = 'NONE' | 'SOLID_COLOR'

export interface OverlayBackgroundAppearance {
  backgroundType?: OverlayBackgroundType
  backgroundColor?: Color
}

export interface OverlayStack {
  gap?: number
  max?: number
}

export type PrototypeDeviceType = 'NONE' | 'PRESET' | 'CUSTOM' | 'PRESENTATION'

export type DeviceRotation = 'NONE' | 'CCW_90'

export interface PrototypeDevice {
  type?: PrototypeDeviceType
  size?: Vector
  presetIdentifier?: string
  rotation?: DeviceRotation
}

export interface PrototypeStartingPoint {
  name?: string
  description?: string
  position?: string
}

export type PrototypeTextInputType = 'TEXT' | 'MULTI_LINE' | 'NUMBER' | 'EMAIL' | 'PASSWORD'

export interface PrototypeTextInput {
  type?: PrototypeTextInputType
  maxLength?: number
}

export interface GUIDPositionMap {
  entries?: GUIDPositionMapEntry[]
}

export interface GUIDPositionMapEntry {
  id?: GUID
  position?: string
}

export interface GUIDGridTrackSizeMap {
  entries?: GUIDGridTrackSizeMapEntry[]
}

export interface GUIDGridTrackSizeMapEntry {
  id?: GUID
  trackSize?: GridTrackSize
}

export interface GridTrackSize {
  minSizing?: GridTrackSizingFunction
  /** readers prefer it to minSizing; write the same value to both */
  maxSizing?: GridTrackSizingFunction
}

export type GridTrackSizingType = 'HUG' | 'FIXED' | 'FLEX'

export interface GridTrackSizingFunction {
  type?: GridTrackSizingType
  value?: number
}

export interface AssetRef {
  key?: string
  version?: string
}

export interface VariableID {
  guid?: GUID
  assetRef?: AssetRef
}

export interface VariableSetID {
  guid?: GUID
  assetRef?: AssetRef
}

export interface StyleId {
  guid?: GUID
  assetRef?: AssetRef
}

export interface SymbolId {
  guid?: GUID
  assetRef?: AssetRef
}

export type VariableDataType =
  | 'FLOAT'
  | 'BOOLEAN'
  | 'STRING'
  | 'COLOR'
  | 'ALIAS'
  | 'EXPRESSION'
  | 'SYMBOL_ID'
  | 'FONT_STYLE'
  | 'TEXT_DATA'
  | 'PROP_REF'
  | 'EASING'
  | 'TIMING'
  | 'MAP'
  | 'SLOT_CONTENT_ID'
  | 'KEYFRAME_TRACK_ID'
  | 'KEYFRAME_TRACK_PARAMETER'

export interface VariableData {
  value?: VariableAnyValue
  /** says which field of `value` is set */
  dataType?: VariableDataType
  resolvedDataType?: VariableResolvedDataType
}

export interface VariableAnyValue {
  boolValue?: boolean
  textValue?: string
  /** for a TIMING variable in milliseconds */
  floatValue?: number
  alias?: VariableID
  colorValue?: Color
  expressionValue?: Expression
  mapValue?: VariableMap
  symbolIdValue?: SymbolId
  fontStyleValue?: VariableFontStyle
  textDataValue?: TextData
  propRefValue?: PropRefValue
  slotContentIdValue?: SlotContentId
  easingValue?: EasingData
  keyframeTrackIdValue?: KeyframeTrackId
  keyframeTrackParameterValue?: KeyframeTrackParameterValue
}

export type ExpressionFunction =
  | 'IS_TRUTHY'
  | 'NOT'
  | 'AND'
  | 'OR'
  | 'NEGATE'
  | 'VAR_MODE_LOOKUP'
  | 'STRINGIFY'
  | 'TERNARY'
  | 'ADD'
  | 'SUBTRACT'
  | 'MULTIPLY'
  | 'DIVIDE'
  | 'EQUAL'
  | 'NOT_EQUAL'
  | 'LESS'
  | 'LESS_OR_EQUAL'
  | 'GREATER'
  | 'GREATER_OR_EQUAL'

export interface Expression {
  expressionFunction?: ExpressionFunction
  expressionArguments?: VariableData[]
}

export interface VariableMap {
  values?: VariableMapValue[]
}

export interface VariableMapValue {
  key?: string
  value?: VariableData
  guidKey?: GUID
}

export interface VariableFontStyle {
  asString?: VariableData
  asFloat?: VariableData
  asVariations?: VariableData
}

export interface PropRefValue {
  defId?: GUID
}

export interface SlotContentId {
  guid?: GUID
}

export interface VariableDataMap {
  entries?: VariableDataMapEntry[]
}

export type VariableField =
  | 'MISSING'
  | 'CORNER_RADIUS'
  | 'PARAGRAPH_SPACING'
  | 'PARAGRAPH_INDENT'
  | 'STROKE_WEIGHT'
  | 'STACK_SPACING'
  | 'STACK_PADDING_LEFT'
  | 'STACK_PADDING_TOP'
  | 'STACK_PADDING_RIGHT'
  | 'STACK_PADDING_BOTTOM'
  | 'VISIBLE'
  | 'TEXT_DATA'
  | 'WIDTH'
  | 'HEIGHT'
  | 'RECTANGLE_TOP_LEFT_CORNER_RADIUS'
  | 'RECTANGLE_TOP_RIGHT_CORNER_RADIUS'
  | 'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS'
  | 'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS'
  | 'BORDER_TOP_WEIGHT'
  | 'BORDER_BOTTOM_WEIGHT'
  | 'BORDER_LEFT_WEIGHT'
  | 'BORDER_RIGHT_WEIGHT'
  | 'VARIANT_PROPERTIES'
  | 'STACK_COUNTER_SPACING'
  | 'MIN_WIDTH'
  | 'MAX_WIDTH'
  | 'MIN_HEIGHT'
  | 'MAX_HEIGHT'
  | 'FONT_FAMILY'
  | 'FONT_STYLE'
  | 'FONT_VARIATIONS'
  | 'OPACITY'
  | 'FONT_SIZE'
  | 'LETTER_SPACING'
  | 'LINE_HEIGHT'
  | 'OVERRIDDEN_SYMBOL_ID'
  | 'HYPERLINK'
  | 'SLOT_CONTENT_ID'
  | 'GRID_ROW_GAP'
  | 'GRID_COLUMN_GAP'
  | 'X_POSITION'
  | 'Y_POSITION'
  | 'ROTATION'
  | 'MOTION_TRANSLATION_X'
  | 'MOTION_TRANSLATION_Y'
  | 'MOTION_ROTATION'
  | 'MOTION_SCALE_X'
  | 'MOTION_SCALE_Y'
  | 'MOTION_SHEAR'
  | 'SCROLL_OFFSET_X'
  | 'SCROLL_OFFSET_Y'
  | 'PATH_TRIM_START'
  | 'PATH_TRIM_END'
  | 'DISSOLVE_PROGRESS'
  | 'EASING_DATA'
  | 'MEDIA_CURRENT_TIME'
  | 'TRANSFORM_3D_PERSPECTIVE'
  | 'TRANSFORM_3D_TRANSLATION_Z'
  | 'TRANSFORM_3D_ROTATION_X'
  | 'TRANSFORM_3D_ROTATION_Y'
  | 'TRANSFORM_3D_ROTATION_Z'
  | 'POLYGON_COUNT'
  | 'ARC_DATA_STARTING_ANGLE'
  | 'ARC_DATA_ENDING_ANGLE'
  | 'ARC_DATA_INNER_RADIUS'
  | 'KEYFRAME_VALUE'
  | 'MOTION_TRANSLATION_XY'
  | 'MOTION_SCALE_XY'
  | 'SCENE_3D_PERSPECTIVE'
  | 'STAR_INNER_SCALE'
  | 'MOTION_TRANSFORM_ORIGIN_XY'
  | 'MOTION_TRANSFORM_ORIGIN_X'
  | 'MOTION_TRANSFORM_ORIGIN_Y'
  | 'TEXT_ELEMENT_DELAY'

export interface VariableDataMapEntry {
  variableData?: VariableData
  variableField?: VariableField
}

export interface VariableDataValues {
  entries?: VariableDataValuesEntry[]
}

export interface VariableDataValuesEntry {
  modeID?: GUID
  variableData?: VariableData
}

export interface VariableSetMode {
  id?: GUID
  name?: string
  sortPosition?: string
  parentVariableSetId?: VariableSetID
  parentModeId?: GUID
}

export interface VariableModeBySetMap {
  entries?: VariableModeBySetMapEntry[]
}

export interface VariableModeBySetMapEntry {
  variableSetID?: VariableSetID
  variableModeID?: GUID
  variableSetExtensionID?: VariableSetID
}

export interface AnimationPresetId {
  guid?: GUID
  assetRef?: AssetRef
}

export interface KeyframeTrackId {
  guid?: GUID
  assetRef?: AssetRef
}

export interface GeneratedAnimationPreset {
  animationPresetId?: AnimationPresetId
  instanceId?: GUID
  sortPosition?: string
}

/** The easing of an animation. Only CUSTOM_CUBIC and CUSTOM_SPRING have an easingValue. */
export interface EasingData {
  easingType?: EasingType
  easingValue?: TransitionEasingAnyValue
}

export interface TransitionEasingAnyValue {
  springEasing?: SpringParams
  bezierEasing?: BezierHandles
}

export type SpringType = 'NORMALIZED'

export interface SpringParams {
  stiffness?: number
  damping?: number
  mass?: number
  springType?: SpringType
}

export interface BezierHandles {
  p1x?: number
  p1y?: number
  p2x?: number
  p2y?: number
}

export interface FrameRate {
  numerator?: number
  denominator?: number
}

export interface TRSSTransform2D {
  translation?: Vector
  rotation?: number
  scale?: Vector
  shearX?: number
}

export interface TransformOrigin {
  x?: Number
  y?: Number
}

export type KeyframeValueType =
  | 'FLOAT'
  | 'COLOR'
  | 'TEXT_DATA'
  | 'VECTOR'
  | 'BOOLEAN'
  | 'CIRCLE'
  | 'LINE'
  | 'CIRCLE_POINT'
  | 'COLOR_POINT'
  | 'GRADIENT_PARAMETER'
  | 'PAINT'
  | 'ROTATION_3D'

export interface KeyframeValueData {
  value?: KeyframeAnyValue
  valueType?: KeyframeValueType
}

export interface KeyframeAnyValue {
  floatValue?: number
  colorValue?: Color
  textDataValue?: TextData
  vectorValue?: Vector
  boolValue?: boolean
  circleValue?: Circle
  lineValue?: Line
  circlePointValue?: CirclePoint
  colorPointValue?: ColorPoint
  gradientParameterValue?: GradientParameterValue
  paintValue?: Paint
  rotation3DValue?: Rotation3D
}

export interface Circle {
  center?: Vector
  radius?: number
}

export interface Line {
  a?: Vector
  b?: Vector
}

export interface CirclePoint {
  center?: Vector
  radius?: number
  angle?: number
}

export interface Rotation3D {
  x?: number
  y?: number
  z?: number
  translateZ?: number
}

export interface ColorPoint {
  point?: Vector
  color?: VariableData
}

export interface GradientParameterValue {
  stops?: ColorStop[]
  transform?: Matrix
  opacity?: number
}

export interface KeyframeTrackParameterValue {
  parameters?: KeyframeTrackParameter[]
}

export type KeyframeTrackParameterType = 'MANUAL' | 'ANIMATION_PRESET' | 'ANIMATION_STYLE'

export interface KeyframeTrackParameter {
  value?: KeyframeTrackAnyParameter
  type?: KeyframeTrackParameterType
}

export interface KeyframeTrackAnyParameter {
  manual?: ManualKeyframeTrackParameter
  animationPreset?: AnimationPresetKeyframeTrackParameter
  animationStyleBindingId?: GUID
}

export interface ManualKeyframeTrackParameter {
  keyframeTrackId?: KeyframeTrackId
  timelineDefId?: GUID
}

export interface AnimationPresetKeyframeTrackParameter {
  animationPresetId?: AnimationPresetId
  keyframeTrackId?: KeyframeTrackId
  timelineDefId?: GUID
}

export type PlaybackStyle = 'LOOP' | 'ONCE' | 'PING_PONG'

export interface TimelineData {
  durationUs?: bigint
  defaultTimeline?: boolean
  parentTimelineDefId?: GUID
  playbackStyle?: PlaybackStyle
  autoplay?: boolean
  keyframeSnappingFps?: FrameRate
  quantizePlayback?: boolean
  durationUsVar?: VariableData
}

export interface TimelineDefinitionsMap {
  entries?: TimelineDefinitionsMapEntry[]
}

export interface TimelineDefinitionsMapEntry {
  id?: GUID
  data?: TimelineData
}

export interface TimelineAssignmentsMap {
  entries?: TimelineAssignmentsMapEntry[]
}

export interface TimelineAssignmentsMapEntry {
  key?: TimelineAssignmentKey
  value?: TimelineBindingData
}

export interface TimelineAssignmentKey {
  assignedTimelineId?: GUID
  containingTimelineId?: GUID
}

export interface TimelineBindingData {
  offsetUs?: bigint
  disabled?: boolean
  autoplay?: boolean
}

export interface AnimationPresets {
  presets?: AnimationPresetData[]
}

export interface AnimationPresetData {
  animationPresetId?: AnimationPresetId
  timelineDefId?: GUID
  sortPosition?: string
}

export interface StyleAnimation {
  animationPresetId?: AnimationPresetId
}

export interface StyleIdForAnimation {
  id?: GUID
  timelineDefId?: GUID
  animationStyleId?: StyleId
  timelineOffset?: bigint
  generatedAnimationPresets?: GeneratedAnimationPreset[]
  sortPosition?: string
  timelineOffsetVar?: VariableData
}

export type TextElementGrouping = 'CHARACTER' | 'WORD' | 'LINE'

export type TextElementDelayOrder = 'LEFT_RIGHT' | 'RIGHT_LEFT' | 'CENTER_OUT' | 'EDGES_IN' | 'RANDOM'

export type TextElementTransformOriginMode = 'ELEMENT' | 'LAYER'

export interface TextElementDelayBehaviour {
  enabled?: boolean
  grouping?: TextElementGrouping
  /** milliseconds */
  delayMs?: number
  order?: TextElementDelayOrder
  clipContent?: boolean
  transformOriginMode?: TextElementTransformOriginMode
  transformOrigin?: Vector
}

export interface AudioFill {
  id?: GUID
  mediaHash?: string
  timelineOffsetUs?: bigint
  startTimeUs?: bigint
  durationUs?: bigint
  volume?: number
  mute?: boolean
  displayName?: string
  loopEnabled?: boolean
  playbackDurationUs?: bigint
  trackId?: GUID
  loopPhaseOffsetUs?: bigint
  sourceDurationUs?: bigint
  bpm?: number
  beatOffsetUs?: bigint
  timeSignatureNumerator?: number
  timeSignatureDenominator?: number
  beatConfidence?: number
  volumeVar?: VariableData
  timelineOffsetVar?: VariableData
}

export interface AudioBeatAnalysis {
  mediaHash?: string
  bpm?: number
  beatOffsetUs?: bigint
  beatConfidence?: number
  timeSignatureNumerator?: number
  timeSignatureDenominator?: number
}

export interface AudioTrack {
  id?: GUID
  name?: string
  gain?: number
  mute?: boolean
}

export type TransitionOverrideBindingTopLevelField = 'NODE_FIELD' | 'FILL_PAINTS' | 'STROKE_PAINTS' | 'EFFECTS' | 'AUDIO_FILLS'

export type KeyframeBindingEffectParametrizedField =
  | 'RADIUS'
  | 'COLOR'
  | 'SPREAD'
  | 'OFFSET_X'
  | 'OFFSET_Y'
  | 'START_RADIUS'
  | 'START_OFFSET_X'
  | 'START_OFFSET_Y'
  | 'END_OFFSET_X'
  | 'END_OFFSET_Y'
  | 'NOISE_SIZE_X'
  | 'NOISE_SIZE_Y'
  | 'DENSITY'
  | 'OPACITY'
  | 'SECONDARY_COLOR'
  | 'REFRACTION_RADIUS'
  | 'REFRACTION_INTENSITY'
  | 'SPECULAR_ANGLE'
  | 'SPECULAR_INTENSITY'
  | 'CHROMATIC_ABERRATION'
  | 'SPLAY'

export type AudioParametrizedField = 'VOLUME' | 'TIMELINE_OFFSET'

export interface NodeContentsKeyframeBindingLocation {
  topLevelField?: TransitionOverrideBindingTopLevelField
  parameterFieldValue?: VariableField
  index?: number
  effectParametrizedFieldValue?: KeyframeBindingEffectParametrizedField
  audioParametrizedField?: AudioParametrizedField
}

export type ComponentPropType = 'BOOL' | 'TEXT' | 'NUMBER' | 'INSTANCE_SWAP' | 'VARIANT' | 'SLOT'

export interface ComponentPropDef {
  id?: GUID
  name?: string
  initialValue?: ComponentPropValue
  sortPosition?: string
  type?: ComponentPropType
  preferredValues?: ComponentPropPreferredValues
  varValue?: VariableData
  description?: string
  slotPropConfig?: SlotPropConfig
  parentPropDefId?: GUID
}

export interface ComponentPropValue {
  boolValue?: boolean
  textValue?: TextData
  guidValue?: GUID
  floatValue?: number
  easingData?: EasingData
}

export interface ComponentPropPreferredValues {
  stringValues?: string[]
  instanceSwapValues?: InstanceSwapPreferredValue[]
}

export type InstanceSwapPreferredValueType = 'COMPONENT' | 'STATE_GROUP'

export interface InstanceSwapPreferredValue {
  type?: InstanceSwapPreferredValueType
  key?: string
}

export interface SlotPropConfig {
  stretchChildOnInsert?: boolean
  displayByDefault?: boolean
  minChildren?: number
  maxChildren?: number
  allowPreferredValuesOnly?: boolean
}

export interface VariantPropSpec {
  propDefId?: GUID
  value?: string
}

export interface StateGroupPropertyValueOrder {
  property?: string
  values?: string[]
}

export interface SymbolLink {
  uri?: string
  displayName?: string
  displayText?: string
}

export interface SymbolData {
  symbolID?: GUID
  /** one entry for each changed layer, identified by guidPath; an empty path means the instance itself */
  symbolOverrides?: NodeChange[]
  uniformScaleFactor?: number
}

export interface ComponentPropAssignment {
  defID?: GUID
  value?: ComponentPropValue
  varValue?: VariableData
}

export type ComponentPropNodeField = 'VISIBLE' | 'TEXT_DATA' | 'OVERRIDDEN_SYMBOL_ID' | 'SLOT_CONTENT_ID'

export interface ComponentPropRef {
  nodeField?: number
  defID?: GUID
  zombieFallbackName?: string
  componentPropNodeField?: ComponentPropNodeField
  isDeleted?: boolean
}

export interface InstanceOverrideStash {
  overridePathOfSwappedInstance?: GUIDPath
  componentKey?: string
  overrides?: NodeChange[]
}

export interface CodeSyntaxMap {
  entries?: CodeSyntaxMapEntry[]
}

export type CodeSyntaxPlatform = 'WEB' | 'ANDROID' | 'iOS'

export interface CodeSyntaxMapEntry {
  platform?: CodeSyntaxPlatform
  value?: string
}

export interface PluginData {
  pluginID?: string
  value?: string
  key?: string
}

export interface PluginRelaunchData {
  pluginID?: string
  message?: string
  command?: string
  isDeleted?: boolean
}

export interface LibraryMoveInfo {
  oldKey?: string
  pasteFileKey?: string
}

export interface LibrarySubscription {
  libraryKey?: string
  name?: string
}

export interface ThumbnailInfo {
  nodeID?: GUID
  thumbnailVersion?: string
}

export interface EditInfo {
  timestampIso8601?: string
  userId?: string
  /** Unix seconds */
  lastEditedAt?: number
  createdAt?: number
}

export type SectionStatus = 'NONE' | 'BUILD' | 'COMPLETED'

export interface SectionStatusInfo {
  status?: SectionStatus
  /** Unix seconds */
  lastUpdateUnixTimestamp?: number
  description?: string
  userId?: string
  prevStatus?: SectionStatus
}

export interface Annotation {
  label?: string
  properties?: AnnotationProperty[]
  /** Markdown; readers prefer it to label */
  labelV2?: string
  categoryId?: GUID
}

export type AnnotationPropertyType =
  | 'WIDTH'
  | 'HEIGHT'
  | 'MIN_WIDTH'
  | 'MAX_WIDTH'
  | 'MIN_HEIGHT'
  | 'MAX_HEIGHT'
  | 'FILL'
  | 'STROKE'
  | 'STROKE_WIDTH'
  | 'CORNER_RADIUS'
  | 'OPACITY'
  | 'EFFECT'
  | 'TEXT_STYLE'
  | 'TEXT_ALIGN_HORIZONTAL'
  | 'FONT_FAMILY'
  | 'FONT_STYLE'
  | 'FONT_SIZE'
  | 'FONT_WEIGHT'
  | 'LINE_HEIGHT'
  | 'LETTER_SPACING'
  | 'STACK_SPACING'
  | 'STACK_PADDING'
  | 'STACK_MODE'
  | 'STACK_ALIGNMENT'
  | 'COMPONENT'
  | 'GRID_ROW_COUNT'
  | 'GRID_COLUMN_COUNT'
  | 'GRID_ROW_GAP'
  | 'GRID_COLUMN_GAP'
  | 'GRID_ROW_ANCHOR_INDEX'
  | 'GRID_COLUMN_ANCHOR_INDEX'
  | 'GRID_ROW_SPAN'
  | 'GRID_COLUMN_SPAN'

export interface AnnotationProperty {
  type?: AnnotationPropertyType
}

export type AnnotationCategoryPreset = 'NONE' | 'BEHAVIOR' | 'ACCESSIBILITY' | 'CONTENT' | 'DEVELOPMENT'

export interface AnnotationCategory {
  id?: GUID
  preset?: AnnotationCategoryPreset
  custom?: AnnotationCategoryCustom
}

export type AnnotationCategoryColor = 'GREEN' | 'BLUE' | 'PURPLE' | 'PINK' | 'RED' | 'ORANGE' | 'YELLOW' | 'GRAY'

export interface AnnotationCategoryCustom {
  color?: AnnotationCategoryColor
  customColor?: Color
  label?: string
}

export interface AnnotationCategories {
  version?: number
  items?: AnnotationCategory[]
}

export type AnnotationMeasurementNodeSide = 'TOP' | 'BOTTOM' | 'LEFT' | 'RIGHT'

export interface AnnotationMeasurement {
  id?: GUID
  fromNode?: GUID
  toNode?: GUID
  fromNodeSide?: AnnotationMeasurementNodeSide
  toSameSide?: boolean
  innerOffsetRelative?: number
  outerOffsetFixed?: number
  toNodeStablePath?: GUIDPath
  freeText?: string
}

export interface EditScopeInfo {
  editScopeStacks?: EditScopeStack[]
  snapshots?: EditScopeSnapshot[]
}

export interface EditScopeSnapshot {
  frames?: EditScopeStack[]
  nodeChangeFieldNumbers?: number[]
}

export interface EditScopeStack {
  stack?: EditScope[]
}

export type EditScopeType = 'NONE'

export interface EditScope {
  type?: EditScopeType
  label?: string
  editorType?: EditorType
}

export interface ScatterStrokeSettings {
  gap?: number
  wiggle?: number
  angularJitter?: number
  rotation?: number
  sizeJitter?: number
}

export type BrushOrientation = 'FORWARD' | 'REVERSE'

export interface StretchStrokeSettings {
  orientation?: BrushOrientation
}

export interface DynamicStrokeSettings {
  frequency?: number
  wiggle?: number
  smoothen?: number
}

export interface VariableWidthPoint {
  position?: number
  ascent?: number
  descent?: number
  segmentId?: number
}

export type TransformModifierType = 'REPEAT'

export type RepeatType = 'LINEAR' | 'RADIAL'

export type EffectAxis = 'X' | 'Y'

export type UnitType = 'PIXELS' | 'RELATIVE'

export type RepeatOrder = 'FORWARD' | 'REVERSE'

export interface TransformModifier {
  type?: TransformModifierType
  offset?: Vector
  visible?: boolean
  count?: number
  repeatType?: RepeatType
  axis?: EffectAxis
  unitType?: UnitType
  order?: RepeatOrder
  skewX?: number
  skewY?: number
}

export interface TextPathStart {
  tValue?: number
  forward?: boolean
}

export interface VideoPlayback {
  autoplay?: boolean
  mediaLoop?: boolean
  muted?: boolean
  showControls?: boolean
  startTimeMs?: number
  endTimeMs?: number
}

/** Names reserved for future records. */
export interface Reserved1 {}

export interface Reserved2 {}

export interface Reserved3 {}

export interface Reserved4 {}

export interface Reserved5 {}

export interface Reserved6 {}

export interface Reserved7 {}

export interface Reserved8 {}

export interface Reserved9 {}
