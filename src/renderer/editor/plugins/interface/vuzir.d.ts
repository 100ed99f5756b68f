/**
 * The complete plugin interface. To add a member, start here: the compiler then shows where the host, `members.ts` and
 * the tests lack it. Authors of plugins can read this file in the application, without this first comment.
 */

export interface RGB {
  /**
   * Colors are read-only: to change one, assign a new object to the property that holds it, for
   * example a new list to `fills`.
   */
  readonly r: number
  readonly g: number
  readonly b: number
}
/**
 * Can be passed wherever an `RGB` is expected. A solid paint uses plain `RGB` and gets its
 * transparency from `opacity`, while gradient stops carry their own alpha.
 */
export interface RGBA extends RGB {
  readonly a: number
}
export interface Vector {
  readonly x: number
  readonly y: number
}
/**
 * Has the fields of a `Vector`, so a rectangle can also be passed where a point is expected.
 */
export interface Rect extends Vector {
  readonly width: number
  readonly height: number
}
/** The first two rows of a transformation matrix. */
export type Transform = readonly [readonly [number, number, number], readonly [number, number, number]]
/** The value `vuzir.mixed`, which a property has if its parts have different values. */
export type Mixed = symbol
/**
 * Rule out the symbol before using such a value. `Mixed` is the general type `symbol`, so a test
 * with `typeof value === 'symbol'` narrows the type in both branches, whereas after `value !==
 * vuzir.mixed` the compiler still considers a symbol possible.
 */
export type OrMixed<Value> = Value | Mixed

/**
 * Refers to a variable by its id. The fixed `type` tells it apart from a literal value in places
 * that are typed as unknown, such as `valuesByMode`.
 */
export interface VariableAlias {
  readonly type: 'VARIABLE_ALIAS'
  readonly id: string
}
/**
 * Fields that all kinds of paint share. `boundVariables` goes by field name, for example `color`.
 */
interface PaintBase {
  readonly visible?: boolean
  readonly opacity?: number
  readonly blendMode?: string
  readonly boundVariables?: Readonly<Record<string, VariableAlias>>
}
export interface SolidPaint extends PaintBase {
  readonly type: 'SOLID'
  readonly color: RGB
}
/**
 * The pattern covers any name with this prefix, such as `GRADIENT_LINEAR`, so a further kind of
 * gradient needs no change to the type.
 */
export interface GradientPaint extends PaintBase {
  readonly type: `GRADIENT_${string}`
  readonly gradientTransform?: Transform
  readonly gradientStops: readonly { readonly position: number; readonly color: RGBA }[]
}
/**
 * Images and videos share one shape. The type does not tie a hash to its kind, and both hashes may
 * be absent or null, so check before passing one to `getImageByHash`.
 */
export interface ImagePaint extends PaintBase {
  readonly type: 'IMAGE' | 'VIDEO'
  readonly scaleMode?: 'FILL' | 'FIT' | 'CROP' | 'TILE'
  readonly imageHash?: string | null
  readonly videoHash?: string | null
  readonly imageTransform?: Transform
  readonly scalingFactor?: number
  readonly rotation?: number
  readonly filters?: Partial<
    Record<'exposure' | 'contrast' | 'saturation' | 'temperature' | 'tint' | 'highlights' | 'shadows', number>
  >
}
/**
 * The source is given by id and not as a node. `getNodeByIdAsync` finds it, and may return null.
 */
export interface PatternPaint extends PaintBase {
  readonly type: 'PATTERN'
  readonly sourceNodeId: string
  readonly tileType?: string
  readonly scalingFactor?: number
  readonly spacing?: Vector
  readonly horizontalAlignment?: string
  readonly verticalAlignment?: string
}
export interface NoisePaint extends PaintBase {
  readonly type: 'NOISE'
  readonly color?: RGBA
  readonly noiseType?: string
  readonly density?: number
  readonly noiseSize?: Vector
}
/**
 * Testing `type` narrows a paint to one of these shapes; until then, only the fields of
 * `PaintBase` and `type` are available.
 */
export type Paint = SolidPaint | GradientPaint | ImagePaint | PatternPaint | NoisePaint

/**
 * Because of the index signature, reading a setting such as `radius` compiles but gives unknown.
 * The compiler cannot notice a misspelled setting either.
 */
export interface Effect {
  readonly type:
    | 'DROP_SHADOW'
    | 'INNER_SHADOW'
    | 'LAYER_BLUR'
    | 'BACKGROUND_BLUR'
    | 'NOISE'
    | 'TEXTURE'
    | 'GLASS'
    | 'SHADER'
  readonly visible?: boolean
  /** Further settings of this type of effect: color, offset, radius, spread and so on. */
  readonly [field: string]: unknown
}
/**
 * One flat shape for all three patterns. Nothing in the type says which optional fields belong to
 * which pattern.
 */
export interface LayoutGrid {
  readonly pattern: 'ROWS' | 'COLUMNS' | 'GRID'
  readonly visible?: boolean
  readonly color?: RGBA
  readonly sectionSize?: number
  readonly alignment?: 'MIN' | 'MAX' | 'CENTER' | 'STRETCH'
  readonly gutterSize?: number
  readonly count?: number
  readonly offset?: number
}
/**
 * `value` is optional for each type of track, so the compiler also accepts a FIXED track without a
 * size.
 */
export interface GridTrack {
  readonly type: 'FIXED' | 'FLEX' | 'HUG'
  readonly value?: number
}
/**
 * Family and style only name a font together. `loadFontAsync` takes the same pair that
 * `listAvailableFontsAsync` returns.
 */
export interface FontName {
  readonly family: string
  readonly style: string
}
/**
 * Test `unit` before reading `value`, since the AUTO variant has none.
 */
export type LineHeight =
  { readonly unit: 'AUTO' } | { readonly unit: 'PIXELS' | 'PERCENT'; readonly value: number }
export interface LetterSpacing {
  readonly unit: 'PIXELS' | 'PERCENT'
  readonly value: number
}
/**
 * Null means that there is no link, which differs from `vuzir.mixed`, where parts of the text have
 * different links.
 */
export type Hyperlink = { readonly type: 'URL' | 'NODE'; readonly value: string } | null
export interface TransformModifier {
  readonly type: 'REPEAT'
  readonly count: number
  readonly unitType: 'PIXELS' | 'RELATIVE'
  readonly offset: number
  readonly repeatType: 'LINEAR' | 'RADIAL'
  readonly axis?: 'HORIZONTAL' | 'VERTICAL'
}
export interface ExportSettings {
  readonly format?: 'PNG' | 'JPG' | 'JPEG' | 'SVG' | 'SVG_STRING' | 'PDF'
  readonly constraint?: { readonly type: 'SCALE' | 'WIDTH' | 'HEIGHT'; readonly value: number }
  readonly svgOutlineText?: boolean
  readonly svgIdAttribute?: boolean
  readonly contentsOnly?: boolean
  readonly useAbsoluteBounds?: boolean
}
export interface DevResource {
  readonly name: string
  readonly url: string
  readonly nodeId: string
}
/**
 * Consists of plain data without functions, unlike the arguments of `findAll` and `findOne`.
 */
export interface SearchCriteria {
  readonly types?: readonly NodeType[]
  readonly pluginData?: { readonly keys?: readonly string[] }
  readonly sharedPluginData?: { readonly namespace: string; readonly keys?: readonly string[] }
}

/** Members of all nodes, including pages and the document. */
export interface BaseMembers {
  /**
   * Identifies the object as well: looking up the id of a node that the plugin already holds
   * returns the same object, so nodes can be compared with `===`.
   */
  readonly id: string
  readonly type: NodeType
  /**
   * Null has to be handled when climbing up the tree; a loop over the parents ends there.
   */
  readonly parent: Node | null
  readonly removed: boolean
  name: string
  remove(): void
  getPluginData(key: string): string
  /**
   * Values are strings only. Store structured data as text, for example with `JSON.stringify`, and
   * parse it after reading.
   */
  setPluginData(key: string, value: string): void
  getPluginDataKeys(): string[]
  getSharedPluginData(namespace: string, key: string): string
  setSharedPluginData(namespace: string, key: string, value: string): void
  getSharedPluginDataKeys(namespace: string): string[]
  setRelaunchData(data: Readonly<Record<string, string>>): void
  getRelaunchData(): Record<string, string>
  getDevResourcesAsync(options?: { readonly includeChildren?: boolean }): Promise<DevResource[]>
  editDevResourceAsync(url: string, value: { readonly name?: string; readonly url?: string }): Promise<void>
  /**
   * The return type does not depend on the chosen format, so callers have to test whether they
   * received a string or bytes.
   */
  exportAsync(settings?: ExportSettings): Promise<Uint8Array | string>
}

export interface ChildrenMembers {
  /** The child nodes from back to front. */
  readonly children: readonly Node[]
  /**
   * Handed to the host as an insertion at index -1, which stands for the end of the list and thus
   * for the front of the drawing order.
   */
  appendChild(child: Node): void
  /**
   * The index comes first here, although the host operation receives the child before the index.
   */
  insertChild(index: number, child: Node): void
  /**
   * The function may be left out here and in `findChildren`, but `findOne` and `findChild` require
   * one.
   */
  findAll(fits?: (node: Node) => boolean): Node[]
  findOne(fits: (node: Node) => boolean): Node | null
  findChildren(fits?: (node: Node) => boolean): Node[]
  findChild(fits: (node: Node) => boolean): Node | null
  findAllWithCriteria(criteria: SearchCriteria): Node[]
}

/** Members of all nodes on a page. */
export interface LayerMembers {
  visible: boolean
  locked: boolean
  x: number
  y: number
  /**
   * Width and height cannot be assigned; `resize`, `resizeWithoutConstraints` and `rescale` change
   * them.
   */
  readonly width: number
  readonly height: number
  rotation: number
  /**
   * The transformation relative to the parent can be written, the absolute one below only read.
   */
  relativeTransform: Transform
  readonly absoluteTransform: Transform
  readonly absoluteBoundingBox: Rect | null
  /**
   * Changed through `setBoundVariable`, which also accepts null instead of a variable.
   */
  readonly boundVariables: Readonly<Record<string, unknown>>
  readonly explicitVariableModes: Readonly<Record<string, string>>
  annotations: readonly unknown[]
  devStatus: { readonly type: string; readonly description?: string } | null
  resize(width: number, height: number): void
  resizeWithoutConstraints(width: number, height: number): void
  rescale(scale: number): void
  clone(): Node
  getCSSAsync(): Promise<Record<string, string>>
  getTopLevelFrame(): Node | null
  setBoundVariable(field: string, variable: Variable | null): void
  /**
   * Expects the collection itself but the mode as text. The result can be read in
   * `explicitVariableModes`.
   */
  setExplicitVariableModeForCollection(collection: VariableCollection, mode: string): void
  clearExplicitVariableModeForCollection(collection: VariableCollection): void
}

export interface FillMembers {
  /**
   * Edit by assigning a complete new list. The compiler rejects `push` and changes to a single
   * paint.
   */
  fills: OrMixed<readonly Paint[]>
  fillStyleId: OrMixed<string>
}

/**
 * Names what is animated, as plain text or as an object. The first fill, for example, is `{ type:
 * 'INDEXED_ITEM', collection: 'fills', index: 0 }`, and `field` can narrow this to one of its
 * settings.
 */
export type KeyframeField =
  | string
  | { type: 'PROPERTY'; name: string }
  | { type: 'INDEXED_ITEM'; collection: 'fills' | 'strokes' | 'effects'; index: number; field?: string }
export interface Keyframe {
  readonly id?: string
  /** Position on the timeline, in seconds. */
  readonly timelinePosition: number
  /**
   * Unknown because its shape depends on the property that the track animates.
   */
  readonly value: unknown
  readonly easing?: unknown
}
export interface KeyframeTrack {
  readonly keyframes: readonly Keyframe[]
}
/**
 * `id` stands for one animation on a layer and is what editing and removing expect. `styleId`
 * names the style behind it, which `applyAnimationStyle` expects.
 */
export interface AnimationEntry {
  readonly id: string
  readonly styleId: string
  readonly name: string
  /** In seconds, like `timelineOffset`. */
  readonly duration?: number
  readonly timelineOffset: number
  readonly props?: Readonly<Record<string, unknown>>
}
interface AnimationOptions {
  /** "CUSTOM" for an animation style that was created in this file. Such a style defines its own duration and props. */
  readonly type?: 'VUZIR' | 'CUSTOM'
  readonly duration?: number
  readonly timelineOffset?: number
  readonly props?: Readonly<Record<string, unknown>>
  readonly visible?: boolean
}
/**
 * Ids are optional so that a list for `animationStyles` can mix existing entries with new ones.
 */
interface NewAnimationEntry extends AnimationOptions {
  readonly id?: string
  readonly styleId?: string
}
/** The animations of a layer on the timeline of its top-level frame. */
export interface MotionMembers {
  /**
   * Keyframe tracks by the name of the animated property. Those of paints and effects are grouped by list and index.
   */
  manualKeyframeTracks: Readonly<Record<string, unknown>>
  /** When this is set, existing animations are kept if the new list contains their ids. */
  animationStyles: readonly (AnimationEntry | NewAnimationEntry)[]
  /**
   * Read-only here; `setTimelineDuration` changes a duration by the timeline's id.
   */
  readonly timelines: readonly { readonly id: string; readonly duration: number }[]
  applyManualKeyframeTrack(field: KeyframeField, track: KeyframeTrack): void
  removeManualKeyframeTrack(field: KeyframeField): void
  applyAnimationStyle(styleId: string, options?: AnimationOptions): string
  editAnimationStyle(id: string, changes: AnimationOptions & { styleId?: string }): AnimationEntry
  removeAnimationStyle(id: string): void
  setTimelineDuration(timelineId: string, seconds: number): void
}

/** Appearance and layout of a node. All nodes on a page have these members, except sections and slices. */
export interface LookMembers extends MotionMembers {
  opacity: number
  blendMode: string
  isMask: boolean
  maskType: string
  effects: readonly Effect[]
  effectStyleId: string
  constraints: { readonly horizontal: string; readonly vertical: string }
  layoutAlign: string
  layoutGrow: number
  layoutPositioning: 'AUTO' | 'ABSOLUTE'
  layoutSizingHorizontal: 'FIXED' | 'HUG' | 'FILL'
  layoutSizingVertical: 'FIXED' | 'HUG' | 'FILL'
  minWidth: number | null
  maxWidth: number | null
  minHeight: number | null
  maxHeight: number | null
  gridRowAnchorIndex: number
  gridColumnAnchorIndex: number
  /**
   * Written with `setReactionsAsync` instead of an assignment, so a plugin can wait for the change
   * and catch its failure.
   */
  readonly reactions: readonly unknown[]
  setReactionsAsync(reactions: readonly unknown[]): Promise<void>
  /**
   * Takes row and column in one call, whereas the two anchor properties are set one after the
   * other.
   */
  setGridChildPosition(row: number, column: number): void
}

/** Fills and strokes of nodes that have their own, unlike groups. */
export interface PaintMembers extends FillMembers {
  /**
   * Never mixed, unlike `fills`: parts of a text can have their own fills, but `RangeProperty`
   * contains no strokes.
   */
  strokes: readonly Paint[]
  strokeStyleId: string
  /**
   * Can be mixed because frames and rectangles have a separate weight for each side, see
   * `SideMembers`.
   */
  strokeWeight: OrMixed<number>
  strokeAlign: 'CENTER' | 'INSIDE' | 'OUTSIDE'
  strokeCap: OrMixed<string>
  strokeJoin: OrMixed<string>
  strokeMiterLimit: number
  dashPattern: readonly number[]
  complexStrokeProperties: { readonly type: string; readonly [field: string]: unknown }
  variableWidthStrokeProperties: {
    readonly widthProfile: string
    readonly variableWidthPoints?: readonly { readonly position: number; readonly width: number }[]
  } | null
}

export interface CornerMembers {
  /**
   * Sums up the four radii below. With 8, 8, 0 and 0 it is `vuzir.mixed`, so check before
   * calculating with it.
   */
  cornerRadius: OrMixed<number>
  cornerSmoothing: number
  topLeftRadius: number
  topRightRadius: number
  bottomLeftRadius: number
  bottomRightRadius: number
}

/** Stroke weights of the four sides, for frames and rectangles. */
export interface SideMembers {
  strokeTopWeight: number
  strokeRightWeight: number
  strokeBottomWeight: number
  strokeLeftWeight: number
}
export interface PolygonMembers {
  pointCount: number
}
export interface StarMembers extends PolygonMembers {
  innerRadius: number
}

/**
 * The settings for automatic layout and grids exist on a frame whatever its `layoutMode` is, so
 * their presence does not tell which layout is in use. Read `layoutMode` for that.
 */
export interface FrameMembers {
  clipsContent: boolean
  layoutGrids: readonly LayoutGrid[]
  gridStyleId: string
  layoutMode: 'NONE' | 'HORIZONTAL' | 'VERTICAL' | 'GRID'
  layoutWrap: 'NO_WRAP' | 'WRAP'
  primaryAxisAlignItems: string
  counterAxisAlignItems: string
  counterAxisAlignContent: 'AUTO' | 'SPACE_BETWEEN'
  primaryAxisSizingMode: 'FIXED' | 'AUTO'
  counterAxisSizingMode: 'FIXED' | 'AUTO'
  itemSpacing: number
  counterAxisSpacing: number | null
  itemReverseZIndex: boolean
  strokesIncludedInLayout: boolean
  paddingLeft: number
  paddingRight: number
  paddingTop: number
  paddingBottom: number
  /**
   * Covers left and right together: with a `paddingLeft` of 8 and a `paddingRight` of 16 there is
   * no single value, so it is mixed.
   */
  horizontalPadding: OrMixed<number>
  verticalPadding: OrMixed<number>
  gridRowCount: number
  gridColumnCount: number
  gridRowGap: number
  gridColumnGap: number
  gridRowSizes: readonly GridTrack[]
  gridColumnSizes: readonly GridTrack[]
  gridAutoTracks: 'NONE' | 'ROWS'
  /**
   * Test for null first, then `type`: a library component is named by its key, a local one by its
   * id.
   */
  readonly detachedInfo:
    | { readonly type: 'library'; readonly componentKey: string }
    | { readonly type: 'local'; readonly componentId: string }
    | null
  appendChildAt(child: Node, row: number, column: number): void
  /**
   * Accepts one index or a list of them, so several rows can move in a single call.
   */
  reorderRows(from: number | readonly number[], to: number): void
  reorderColumns(from: number | readonly number[], to: number): void
}

/** Formatting of a text. The methods `getRange…` and `setRange…` read and write it for a part of the text. */
export interface TextStyleMembers {
  fontName: OrMixed<FontName>
  readonly fontWeight: OrMixed<number>
  fontSize: OrMixed<number>
  lineHeight: OrMixed<LineHeight>
  letterSpacing: OrMixed<LetterSpacing>
  textCase: OrMixed<string>
  textDecoration: OrMixed<string>
  textDecorationStyle: OrMixed<string>
  textDecorationOffset: OrMixed<unknown>
  textDecorationThickness: OrMixed<unknown>
  textDecorationColor: OrMixed<unknown>
  textDecorationSkipInk: OrMixed<boolean>
  /**
   * The only formatting property here that cannot be mixed.
   */
  textWrapStyle: string
  hyperlink: OrMixed<Hyperlink>
}
/**
 * Each name yields a getter and a setter in the types below. The methods themselves come from
 * `ranges` in `members.ts`, which the compiler does not compare with this union. A name added here
 * outside `TextStyleMembers` must be added there as well.
 */
export type RangeProperty =
  | keyof TextStyleMembers
  | 'fills'
  | 'textStyleId'
  | 'fillStyleId'
  | 'listOptions'
  | 'indentation'
  | 'listSpacing'
  | 'paragraphIndent'
  | 'paragraphSpacing'
/**
 * Derives the method names, so `fontSize` gives `getRangeFontSize(start, end)`. One signature
 * serves all properties, hence the unknown result.
 */
type RangeGetters = {
  [Name in RangeProperty as `getRange${Capitalize<Name>}`]: (start: number, end: number) => unknown
}
/**
 * The value comes last, after the range. Its type is unknown, so the compiler does not notice a
 * value that does not suit the property.
 */
type RangeSetters = {
  [Name in RangeProperty as `setRange${Capitalize<Name>}`]: (
    start: number,
    end: number,
    value: unknown,
  ) => void
}
export interface TextMembers extends TextStyleMembers, RangeGetters, RangeSetters {
  characters: string
  textStyleId: OrMixed<string>
  textAutoResize: 'NONE' | 'HEIGHT' | 'WIDTH_AND_HEIGHT'
  textAlignHorizontal: string
  textAlignVertical: string
  paragraphIndent: number
  paragraphSpacing: number
  listSpacing: number
  textTruncation: 'DISABLED' | 'ENDING'
  maxLines: number
  insertCharacters(start: number, characters: string): void
  deleteCharacters(start: number, end: number): void
  /**
   * `fields` selects the formatting to report. Apart from text and position, the values in a
   * segment are unknown to the compiler and have to be checked.
   */
  getStyledTextSegments(
    fields: readonly RangeProperty[],
    start?: number,
    end?: number,
  ): ({ characters: string; start: number; end: number } & Record<string, unknown>)[]
  getRangeAllFontNames(start: number, end: number): FontName[]
  getRangeBoundVariable(start: number, end: number, field: string): VariableAlias | null
}

export interface ComponentMembers {
  readonly key: string
  readonly remote: boolean
  description: string
  /**
   * Read-only; definitions change through `addComponentProperty` and `editComponentProperty`.
   */
  readonly componentPropertyDefinitions: Readonly<Record<string, unknown>>
  createInstance(): NodeOf<'INSTANCE'>
  addComponentProperty(name: string, type: string, defaultValue: string | boolean): string
  editComponentProperty(
    key: string,
    changes: { readonly name?: string; readonly defaultValue?: string | boolean },
  ): string
}
export interface InstanceMembers {
  readonly componentProperties: Readonly<Record<string, unknown>>
  /**
   * Needs `await`, and null has to be expected as the result.
   */
  getMainComponentAsync(): Promise<Node | null>
  setProperties(values: Readonly<Record<string, string | boolean>>): void
}
export interface PageMembers {
  /**
   * Assign a new list to change the selection; the list that was read cannot be modified.
   */
  selection: readonly Node[]
  backgrounds: readonly Paint[]
  readonly measurements: readonly unknown[]
  clone(): Node
  loadAsync(): Promise<void>
  addMeasurement(
    start: { readonly node: Node; readonly side: string },
    end: { readonly node: Node; readonly side: string },
    options?: { readonly offset?: unknown; readonly freeText?: string },
  ): unknown
  editMeasurement(id: string, changes: { readonly offset?: unknown; readonly freeText?: string }): unknown
}
export interface ModifierMembers {
  transformModifiers: readonly TransformModifier[]
}

/**
 * `Shape` and `Frame` correspond to the lists `shape` and `framed` in `members.ts`. A family added
 * to one side belongs on the other too.
 */
interface Shape extends BaseMembers, LayerMembers, LookMembers, PaintMembers {}
interface Frame extends Shape, ChildrenMembers, CornerMembers, SideMembers, FrameMembers {}
/**
 * Maps each node type to its members and is the source of `NodeType`, `NodeOf` and `Node`. A new
 * entry makes the compiler demand one in `types` of `members.ts`, but whether both name the same
 * families is not checked.
 */
export interface NodeTypes {
  DOCUMENT: BaseMembers & ChildrenMembers
  PAGE: BaseMembers & ChildrenMembers & PageMembers
  SECTION: BaseMembers & LayerMembers & FillMembers & ChildrenMembers
  SLICE: BaseMembers & LayerMembers
  FRAME: Frame
  GROUP: BaseMembers & LayerMembers & LookMembers & ChildrenMembers
  COMPONENT: Frame & ComponentMembers
  COMPONENT_SET: Frame & ComponentMembers
  INSTANCE: Frame & InstanceMembers
  BOOLEAN_OPERATION: Shape & ChildrenMembers
  TRANSFORM_GROUP: Shape & ChildrenMembers & ModifierMembers
  RECTANGLE: Shape & CornerMembers & SideMembers
  ELLIPSE: Shape
  POLYGON: Shape & CornerMembers & PolygonMembers
  STAR: Shape & CornerMembers & StarMembers
  LINE: Shape
  VECTOR: Shape & CornerMembers
  TEXT: Shape & TextMembers
  TEXT_PATH: Shape & TextMembers
}
export type NodeType = keyof NodeTypes
/**
 * Replaces the general `type` with the exact one, which lets the compiler tell nodes apart.
 */
export type NodeOf<Type extends NodeType> = NodeTypes[Type] & { readonly type: Type }
/**
 * A union of all node types. After `node.type === 'TEXT'`, for example, `characters` is available
 * without a cast.
 */
export type Node = { [Type in NodeType]: NodeOf<Type> }[NodeType]

export type VariableType = 'BOOLEAN' | 'FLOAT' | 'STRING' | 'COLOR'
/**
 * Holds just the properties whose names `variableProperties` in `members.ts` must repeat; a field
 * added here does not compile until it is listed there. Methods and the id belong in `Variable`.
 */
export interface VariableProperties {
  readonly key: string
  readonly remote: boolean
  readonly resolvedType: VariableType
  readonly variableCollectionId: string
  /**
   * Read-only, with one value per mode. Use `setValueForMode` to change a single one.
   */
  readonly valuesByMode: Readonly<Record<string, unknown>>
  name: string
  description: string
  hiddenFromPublishing: boolean
  scopes: readonly string[]
}
export interface Variable extends VariableProperties {
  readonly id: string
  setValueForMode(modeId: string, value: unknown): void
  remove(): void
}
/**
 * Mirrored by `collectionProperties` in `members.ts`, under the same rule as `VariableProperties`.
 */
export interface CollectionProperties {
  readonly key: string
  readonly remote: boolean
  readonly modes: readonly { readonly modeId: string; readonly name: string }[]
  readonly defaultModeId: string
  readonly variableIds: readonly string[]
  name: string
}
export interface VariableCollection extends CollectionProperties {
  readonly id: string
  addMode(name: string): string
  renameMode(modeId: string, name: string): void
  removeMode(modeId: string): void
  remove(): void
}
export interface Variables {
  /**
   * Expects the collection object, not its id.
   */
  createVariable(name: string, collection: VariableCollection, type: VariableType): Variable
  createVariableCollection(name: string): VariableCollection
  createVariableAlias(variable: Variable): VariableAlias
  getVariableByIdAsync(id: string): Promise<Variable | null>
  getVariableCollectionByIdAsync(id: string): Promise<VariableCollection | null>
  getLocalVariablesAsync(type?: VariableType): Promise<Variable[]>
  getLocalVariableCollectionsAsync(): Promise<VariableCollection[]>
  /**
   * Names no node, so the returned paint has an effect only after it is put into a list and
   * assigned, for example to `fills`.
   */
  setBoundVariableForPaint(paint: SolidPaint, field: 'color', variable: Variable | null): SolidPaint
}

/** Properties of a style. Which of the values exist depends on the style's type. */
export interface StyleProperties {
  readonly key: string
  readonly remote: boolean
  readonly type: 'PAINT' | 'TEXT' | 'EFFECT' | 'GRID'
  readonly documentationLinks: readonly unknown[]
  name: string
  description: string
  paints: readonly Paint[]
  effects: readonly Effect[]
  layoutGrids: readonly LayoutGrid[]
  fontName: FontName
  fontSize: number
  lineHeight: LineHeight
  letterSpacing: LetterSpacing
  textCase: string
  textDecoration: string
}
export interface Style extends StyleProperties {
  readonly id: string
  remove(): void
}
/**
 * Each kind produces two methods of `vuzir`: `Paint` gives `createPaintStyle` and
 * `getLocalPaintStylesAsync`.
 */
type StyleKind = 'Paint' | 'Text' | 'Effect' | 'Grid'
type StyleMakers = { [Kind in StyleKind as `create${Kind}Style`]: () => Style }
type StyleLists = { [Kind in StyleKind as `getLocal${Kind}StylesAsync`]: () => Promise<Style[]> }

/**
 * Carries only the hash directly; bytes and size have to be awaited.
 */
export interface Image {
  readonly hash: string
  getBytesAsync(): Promise<Uint8Array>
  getSizeAsync(): Promise<{ width: number; height: number }>
}
/**
 * Move the view by setting `center` or `zoom`; `bounds` can only be read.
 */
export interface Viewport {
  center: Vector
  zoom: number
  readonly bounds: Rect
  scrollAndZoomIntoView(nodes: readonly Node[]): void
}

/**
 * Maps the name of an event to what its listeners receive. `on`, `once` and `off` take their types
 * from it, so a new event is declared here once. Events with undefined carry no data.
 */
export interface Events {
  run: { command: string; parameters?: Record<string, unknown> }
  selectionchange: undefined
  currentpagechange: undefined
  documentchange: { documentChanges: readonly unknown[] }
  nodechange: { pageId: string; nodeChanges: readonly unknown[] }
  drop: Record<string, unknown>
  close: undefined
}
/**
 * The unknown result permits async functions as listeners.
 */
type Listener<Name extends keyof Events> = (event: Events[Name]) => unknown

export interface WindowOptions {
  readonly width?: number
  readonly height?: number
  readonly position?: Vector & { readonly windowSpace?: boolean }
  readonly title?: string
  readonly visible?: boolean
  readonly themeColors?: boolean
}
/**
 * Messages are typed as `any`, so the listener itself has to check their shape.
 */
type MessageListener = (message: any, props: { origin: string }) => void
export interface Ui {
  /**
   * Holds a single listener, and assigning another replaces it. `on` and `off` are the way to
   * manage several.
   */
  onmessage: MessageListener | undefined
  on(name: 'message', listener: MessageListener): void
  once(name: 'message', listener: MessageListener): void
  off(name: 'message', listener: MessageListener): void
  /**
   * The message is encoded on its way to the host, so it should be data and not contain functions.
   * A plain object with a key like `$node` arrives unchanged.
   */
  postMessage(message: unknown): void
  show(): void
  hide(): void
  close(): void
  resize(width: number, height: number): void
  reposition(x: number, y: number): void
  /**
   * Returns the same position in two coordinate systems; pick the one that matches the later
   * calculation.
   */
  getPosition(): { windowSpace: Vector; canvasSpace: Vector }
}
/**
 * Stored values come back as unknown, so check their shape after reading, also because an earlier
 * run of the plugin may have written them.
 */
export interface ClientStorage {
  getAsync(key: string): Promise<unknown>
  setAsync(key: string, value: unknown): Promise<void>
  deleteAsync(key: string): Promise<void>
  keysAsync(): Promise<string[]>
}

export interface NoticeOptions {
  /** In ms. With Infinity, the notice stays until the user closes it. */
  readonly timeout?: number
  readonly error?: boolean
  /** If `action` returns false, the notice stays open. */
  readonly button?: { readonly text: string; readonly action: () => unknown }
  readonly onDequeue?: (reason: 'timeout' | 'dismiss' | 'action_button_click') => void
}
export interface CodeBlock {
  readonly title: string
  readonly code: string
  readonly language: string
}
/**
 * The listener answers through its return value, either directly or as a promise, unlike `Input`,
 * which answers through `result`.
 */
type Generate = (event: {
  node: Node
  language: string
}) => readonly CodeBlock[] | Promise<readonly CodeBlock[]>
/**
 * Suggestions go through the methods of `result`. The host's request number is sent back with
 * them, which links an answer to its query.
 */
type Input = (event: {
  key: string
  query: string
  parameters: Record<string, unknown>
  result: {
    /**
     * A plain string is short for an entry whose name and data are equal: `q` is sent as `{ name:
     * 'q', data: 'q' }`.
     */
    setSuggestions(list: readonly (string | { name: string; data?: unknown })[]): void
    setError(message: string): void
    setLoadingMessage(message: string): void
  }
}) => void

/**
 * Both names are repeated in `animationStyleProperties` in `members.ts`, and the compiler enforces
 * that.
 */
export interface AnimationStyleProperties {
  name: string
  readonly animationEntries: readonly AnimationEntry[]
}
/** An animation style that was created in this file. */
export interface AnimationStyle extends AnimationStyleProperties {
  readonly id: string
  addAnimationEntryAsync(
    definition: string | { styleId: string },
    props?: Readonly<Record<string, unknown>>,
  ): Promise<AnimationEntry>
  /**
   * Takes the id of the entry, not the id of the style it uses.
   */
  removeAnimationEntry(id: string): void
  remove(): void
}
export interface Motion {
  /** The animation styles that come with the application. */
  vuzirAnimationStyles(): readonly {
    readonly styleId: string
    readonly name: string
    readonly description: string
    readonly props: Readonly<Record<string, string>>
  }[]
  /** Position of the playhead, in seconds. */
  readonly playheadPosition: number
}

/**
 * The type of the global object `vuzir`. In `members.ts`, `creates` covers the methods that make
 * an empty node of a fixed type and `calls` those that map to one host operation. Both tables are
 * partial, so a method added here is not reported as missing there.
 */
export interface PluginApi extends StyleMakers, StyleLists {
  readonly mixed: Mixed
  readonly root: NodeOf<'DOCUMENT'>
  /**
   * Cannot be assigned; `setCurrentPageAsync` switches the page.
   */
  readonly currentPage: NodeOf<'PAGE'>
  readonly viewport: Viewport
  readonly variables: Variables
  readonly motion: Motion
  readonly ui: Ui
  readonly clientStorage: ClientStorage
  skipInvisibleInstanceChildren: boolean

  /**
   * The name determines the type of the event, so a listener for `run` gets `command` without a
   * cast.
   */
  on<Name extends keyof Events>(name: Name, listener: Listener<Name>): void
  once<Name extends keyof Events>(name: Name, listener: Listener<Name>): void
  off<Name extends keyof Events>(name: Name, listener: Listener<Name>): void
  closePlugin(message?: string): void
  showUI(html: string, options?: WindowOptions): void
  /**
   * Returns null instead of failing when there is no such node, so check the result before use.
   */
  getNodeByIdAsync(id: string): Promise<Node | null>
  setCurrentPageAsync(page: NodeOf<'PAGE'>): Promise<void>

  createRectangle(): NodeOf<'RECTANGLE'>
  createEllipse(): NodeOf<'ELLIPSE'>
  createPolygon(): NodeOf<'POLYGON'>
  createStar(): NodeOf<'STAR'>
  createLine(): NodeOf<'LINE'>
  createVector(): NodeOf<'VECTOR'>
  createText(): NodeOf<'TEXT'>
  createFrame(): NodeOf<'FRAME'>
  createComponent(): NodeOf<'COMPONENT'>
  createSection(): NodeOf<'SECTION'>
  createSlice(): NodeOf<'SLICE'>
  createPage(): NodeOf<'PAGE'>
  createNodeFromSvg(svg: string): NodeOf<'FRAME'>
  createComponentFromNode(node: Node): NodeOf<'COMPONENT'>
  createTextPath(node: Node, segment: number, position: number): NodeOf<'TEXT_PATH'>
  combineAsVariants(nodes: readonly Node[], parent: Node, index?: number): NodeOf<'COMPONENT_SET'>
  group(nodes: readonly Node[], parent: Node, index?: number): NodeOf<'GROUP'>
  /**
   * The index is required, unlike in `group`, because the required list of modifiers follows it.
   */
  transformGroup(
    nodes: readonly Node[],
    parent: Node,
    index: number,
    modifiers: readonly TransformModifier[],
  ): NodeOf<'TRANSFORM_GROUP'>
  /**
   * All four boolean operations return the same node type, but each has a host operation of its
   * own.
   */
  union(nodes: readonly Node[], parent: Node, index?: number): NodeOf<'BOOLEAN_OPERATION'>
  subtract(nodes: readonly Node[], parent: Node, index?: number): NodeOf<'BOOLEAN_OPERATION'>
  intersect(nodes: readonly Node[], parent: Node, index?: number): NodeOf<'BOOLEAN_OPERATION'>
  exclude(nodes: readonly Node[], parent: Node, index?: number): NodeOf<'BOOLEAN_OPERATION'>

  getLocalCustomAnimationStylesAsync(): Promise<AnimationStyle[]>
  createCustomAnimationStyle(): AnimationStyle
  getStyleByIdAsync(id: string): Promise<Style | null>
  createImage(bytes: Uint8Array): Image
  getImageByHash(hash: string): Image
  /**
   * Can be null, so check the result before reading `paints`.
   */
  getSelectionColors(): { paints: readonly Paint[]; styles: readonly unknown[] } | null
  listAvailableFontsAsync(): Promise<{ fontName: FontName }[]>
  /** Resolves at once, because fonts load automatically. */
  loadFontAsync(font: FontName): Promise<void>
  loadBrushesAsync(type: 'STRETCH' | 'SCATTER'): Promise<void>
  notify(message: string, options?: NoticeOptions): { cancel(): void }
  /**
   * Separate from `Events`, because the host waits for the blocks that this listener returns.
   */
  readonly codegen: { on(name: 'generate', listener: Generate): void }
  readonly parameters: { on(name: 'input', listener: Input): void }
}
