/*
 * Describes the plugin interface as plain data: which members each node type has, and whether the
 * host or the script carries them out. Members are grouped into families, `types` combines
 * families into node types, and further tables cover the methods of `vuzir` and the properties of
 * styles, variables, collections and animation styles. The interfaces in `vuzir.d.ts` check most
 * tables at compile time. Everything ends up in `members`, which `script.ts` turns into JSON, so
 * the tables may hold strings, lists and plain objects but no functions.
 */
import type * as Api from './vuzir.d.ts'

/**
 * How a member of the plugin interface is implemented:
 * - `value`: a property that the host reads and writes
 * - `script`: code in `frame.js`
 * - any other text: a method that calls the host operation with this name
 */
type Member = 'value' | 'script' | `${string}.${string}`
/**
 * With a key required for each member of `Of`, a member that is added to the interface but not to
 * its table is a compile error, and so is a misspelled one.
 */
type Members<Of> = Record<keyof Of, Member>

/** Names of the methods for a part of a text, for example `getRangeFontSize`. */
type RangeCall = `${'get' | 'set'}Range${Capitalize<Api.RangeProperty>}`

const base: Members<Api.BaseMembers> = {
  id: 'script',
  type: 'value',
  parent: 'value',
  removed: 'value',
  name: 'value',
  remove: 'node.remove',
  getPluginData: 'script',
  setPluginData: 'script',
  getPluginDataKeys: 'script',
  getSharedPluginData: 'node.pluginData',
  setSharedPluginData: 'node.setPluginData',
  getSharedPluginDataKeys: 'node.pluginDataKeys',
  setRelaunchData: 'node.setRelaunchData',
  getRelaunchData: 'node.relaunchData',
  getDevResourcesAsync: 'script',
  editDevResourceAsync: 'devResources.edit',
  exportAsync: 'image.export',
}
/**
 * The search methods take functions, which cannot be sent to the host as JSON, so they have to run
 * in the script. `appendChild` ends in the host operation `node.insertChild` with the index -1.
 */
const children: Members<Api.ChildrenMembers> = {
  children: 'value',
  appendChild: 'script',
  insertChild: 'script',
  findAll: 'script',
  findOne: 'script',
  findChildren: 'script',
  findChild: 'script',
  findAllWithCriteria: 'script',
}
/**
 * The methods for variables receive a `Variable` or `VariableCollection` object and are handled in
 * the script, unlike `resize` and its neighbors, which name a host operation directly.
 */
const layer: Members<Api.LayerMembers> = {
  visible: 'value',
  locked: 'value',
  x: 'value',
  y: 'value',
  width: 'value',
  height: 'value',
  rotation: 'value',
  relativeTransform: 'value',
  absoluteTransform: 'value',
  absoluteBoundingBox: 'value',
  boundVariables: 'value',
  explicitVariableModes: 'value',
  annotations: 'value',
  devStatus: 'value',
  resize: 'node.resize',
  resizeWithoutConstraints: 'node.resizeAlone',
  rescale: 'node.rescale',
  clone: 'create.clone',
  getCSSAsync: 'node.css',
  getTopLevelFrame: 'node.topLevelFrame',
  setBoundVariable: 'script',
  setExplicitVariableModeForCollection: 'script',
  clearExplicitVariableModeForCollection: 'script',
}
/**
 * Kept apart from `painted` because a section has fills but no strokes.
 */
const fill: Members<Api.FillMembers> = { fills: 'value', fillStyleId: 'value' }
/**
 * Not a family of its own: it reaches the node types only as a part of `look`.
 */
const motion: Members<Api.MotionMembers> = {
  manualKeyframeTracks: 'value',
  animationStyles: 'value',
  timelines: 'value',
  applyManualKeyframeTrack: 'motion.applyTrack',
  removeManualKeyframeTrack: 'motion.removeTrack',
  applyAnimationStyle: 'motion.applyStyle',
  editAnimationStyle: 'motion.editStyle',
  removeAnimationStyle: 'motion.removeStyle',
  setTimelineDuration: 'motion.setDuration',
}
/**
 * `reactions` is read as a value but is read-only in the interface; writing goes through
 * `setReactionsAsync`.
 */
const look: Members<Api.LookMembers> = {
  ...motion,
  opacity: 'value',
  blendMode: 'value',
  isMask: 'value',
  maskType: 'value',
  effects: 'value',
  effectStyleId: 'value',
  constraints: 'value',
  layoutAlign: 'value',
  layoutGrow: 'value',
  layoutPositioning: 'value',
  layoutSizingHorizontal: 'value',
  layoutSizingVertical: 'value',
  minWidth: 'value',
  maxWidth: 'value',
  minHeight: 'value',
  maxHeight: 'value',
  gridRowAnchorIndex: 'value',
  gridColumnAnchorIndex: 'value',
  reactions: 'value',
  setReactionsAsync: 'node.setReactions',
  setGridChildPosition: 'grid.place',
}
/**
 * Already contains `fill`, so a node type needs just one of the two families.
 */
const painted: Members<Api.PaintMembers> = {
  ...fill,
  strokes: 'value',
  strokeStyleId: 'value',
  strokeWeight: 'value',
  strokeAlign: 'value',
  strokeCap: 'value',
  strokeJoin: 'value',
  strokeMiterLimit: 'value',
  dashPattern: 'value',
  complexStrokeProperties: 'value',
  variableWidthStrokeProperties: 'value',
}
const corners: Members<Api.CornerMembers> = {
  cornerRadius: 'value',
  cornerSmoothing: 'value',
  topLeftRadius: 'value',
  topRightRadius: 'value',
  bottomLeftRadius: 'value',
  bottomRightRadius: 'value',
}
const sides: Members<Api.SideMembers> = {
  strokeTopWeight: 'value',
  strokeRightWeight: 'value',
  strokeBottomWeight: 'value',
  strokeLeftWeight: 'value',
}
const polygon: Members<Api.PolygonMembers> = { pointCount: 'value' }
/**
 * Includes `pointCount` from `polygon`, which is why STAR does not list the family `polygon`.
 */
const star: Members<Api.StarMembers> = { ...polygon, innerRadius: 'value' }
const frame: Members<Api.FrameMembers> = {
  clipsContent: 'value',
  layoutGrids: 'value',
  gridStyleId: 'value',
  layoutMode: 'value',
  layoutWrap: 'value',
  primaryAxisAlignItems: 'value',
  counterAxisAlignItems: 'value',
  counterAxisAlignContent: 'value',
  primaryAxisSizingMode: 'value',
  counterAxisSizingMode: 'value',
  itemSpacing: 'value',
  counterAxisSpacing: 'value',
  itemReverseZIndex: 'value',
  strokesIncludedInLayout: 'value',
  paddingLeft: 'value',
  paddingRight: 'value',
  paddingTop: 'value',
  paddingBottom: 'value',
  horizontalPadding: 'value',
  verticalPadding: 'value',
  gridRowCount: 'value',
  gridColumnCount: 'value',
  gridRowGap: 'value',
  gridColumnGap: 'value',
  gridRowSizes: 'value',
  gridColumnSizes: 'value',
  gridAutoTracks: 'value',
  detachedInfo: 'value',
  appendChildAt: 'grid.append',
  reorderRows: 'grid.reorderRows',
  reorderColumns: 'grid.reorderColumns',
}
/**
 * Used twice: as properties of a whole text, and through its keys in `ranges`. A name added here
 * therefore also gets a `getRange…` and a `setRange…` method.
 */
const textStyle: Members<Api.TextStyleMembers> = {
  fontName: 'value',
  fontWeight: 'value',
  fontSize: 'value',
  lineHeight: 'value',
  letterSpacing: 'value',
  textCase: 'value',
  textDecoration: 'value',
  textDecorationStyle: 'value',
  textDecorationOffset: 'value',
  textDecorationThickness: 'value',
  textDecorationColor: 'value',
  textDecorationSkipInk: 'value',
  textWrapStyle: 'value',
  hyperlink: 'value',
}
/**
 * Turns `fontSize` into `FontSize`. The name must not be empty, because `name[0]` would then be
 * undefined.
 */
const capital = (name: string) => name[0].toUpperCase() + name.slice(1)
/** Properties that exist for a part of a text. Each of them has a getter and a setter method. */
const ranges = [
  ...Object.keys(textStyle),
  ...['fills', 'textStyleId', 'fillStyleId', 'listOptions', 'indentation'],
  ...['listSpacing', 'paragraphIndent', 'paragraphSpacing'],
]
/**
 * The generated range methods are left out of the check because `rangeCalls` supplies them.
 * `getRangeAllFontNames` and `getRangeBoundVariable` have no matching entry in `RangeProperty`, so
 * they are listed by hand.
 */
const text: Members<Omit<Api.TextMembers, RangeCall>> = {
  ...textStyle,
  characters: 'value',
  textStyleId: 'value',
  textAutoResize: 'value',
  textAlignHorizontal: 'value',
  textAlignVertical: 'value',
  paragraphIndent: 'value',
  paragraphSpacing: 'value',
  listSpacing: 'value',
  textTruncation: 'value',
  maxLines: 'value',
  insertCharacters: 'text.insert',
  deleteCharacters: 'text.delete',
  getStyledTextSegments: 'text.segments',
  getRangeAllFontNames: 'text.fontNames',
  getRangeBoundVariable: 'script',
}
const component: Members<Api.ComponentMembers> = {
  key: 'value',
  remote: 'value',
  description: 'value',
  componentPropertyDefinitions: 'value',
  createInstance: 'create.instance',
  addComponentProperty: 'component.addProperty',
  editComponentProperty: 'component.editProperty',
}
const instance: Members<Api.InstanceMembers> = {
  componentProperties: 'value',
  getMainComponentAsync: 'instance.mainComponent',
  setProperties: 'instance.setProperties',
}
/**
 * Pages lack the family `layer`, so `clone` is repeated here with the same host operation.
 */
const page: Members<Api.PageMembers> = {
  selection: 'value',
  backgrounds: 'value',
  measurements: 'value',
  clone: 'create.clone',
  loadAsync: 'page.load',
  addMeasurement: 'page.addMeasurement',
  editMeasurement: 'page.editMeasurement',
}
const modifiers: Members<Api.ModifierMembers> = { transformModifiers: 'value' }

/**
 * The keys are the names that `types` refers to. A table that is missing here cannot be used by a
 * node type.
 */
const families = {
  base,
  children,
  layer,
  fill,
  look,
  painted,
  corners,
  sides,
  polygon,
  star,
  frame,
  text,
  component,
  instance,
  page,
  modifiers,
}
type Family = keyof typeof families
/**
 * Groups have an appearance but no fills or strokes of their own, hence no `painted`.
 */
const grouped: Family[] = ['base', 'layer', 'look', 'children']
const shape: Family[] = ['base', 'layer', 'look', 'painted']
/**
 * Everything a shape has, plus children, corners, sides and layout. Components and instances add
 * one more family to it.
 */
const framed: Family[] = [...shape, 'children', 'corners', 'sides', 'frame']

/**
 * The compiler demands an entry for each node type but accepts any list of families. The lists
 * have to be kept in step with `NodeTypes` in `vuzir.d.ts` by hand.
 */
const types: Record<Api.NodeType, readonly Family[]> = {
  DOCUMENT: ['base', 'children'],
  PAGE: ['base', 'children', 'page'],
  SECTION: ['base', 'layer', 'fill', 'children'],
  SLICE: ['base', 'layer'],
  FRAME: framed,
  GROUP: grouped,
  COMPONENT: [...framed, 'component'],
  COMPONENT_SET: [...framed, 'component'],
  INSTANCE: [...framed, 'instance'],
  BOOLEAN_OPERATION: [...shape, 'children'],
  TRANSFORM_GROUP: [...shape, 'children', 'modifiers'],
  RECTANGLE: [...shape, 'corners', 'sides'],
  ELLIPSE: shape,
  POLYGON: [...shape, 'corners', 'polygon'],
  STAR: [...shape, 'corners', 'star'],
  LINE: shape,
  VECTOR: [...shape, 'corners'],
  TEXT: [...shape, 'text'],
  TEXT_PATH: [...shape, 'text'],
}

/** Names of the methods of `vuzir` that create something. */
type Created = Extract<keyof Api.PluginApi, `create${string}`>
/** Methods that create a node of a certain type. All of them call the operation `create.node`. */
const creates: Partial<Record<Created, Api.NodeType>> = {
  createRectangle: 'RECTANGLE',
  createEllipse: 'ELLIPSE',
  createPolygon: 'POLYGON',
  createStar: 'STAR',
  createLine: 'LINE',
  createVector: 'VECTOR',
  createText: 'TEXT',
  createFrame: 'FRAME',
  createComponent: 'COMPONENT',
  createSection: 'SECTION',
  createSlice: 'SLICE',
  createPage: 'PAGE',
}
/**
 * Methods of `vuzir` that correspond to one host operation. The type is partial, so the compiler
 * does not report a method that is absent here, such as `notify`.
 */
const calls: Partial<Members<Api.PluginApi>> = {
  closePlugin: 'run.close',
  showUI: 'ui.open',
  getNodeByIdAsync: 'node.find',
  setCurrentPageAsync: 'page.setCurrent',
  createNodeFromSvg: 'create.svg',
  createComponentFromNode: 'create.component',
  createTextPath: 'create.textPath',
  combineAsVariants: 'create.variants',
  group: 'create.group',
  transformGroup: 'create.transformGroup',
  union: 'create.union',
  subtract: 'create.subtract',
  intersect: 'create.intersect',
  exclude: 'create.exclude',
  getSelectionColors: 'page.selectionColors',
  listAvailableFontsAsync: 'text.availableFonts',
  loadFontAsync: 'text.loadFont',
  loadBrushesAsync: 'draw.loadBrushes',
}

/**
 * Builds two entries per name: 14 text style names and 8 others give 44 methods. Each entry keeps
 * the property name because the host needs it as an argument: `setRangeFontSize(0, 2, 12)` on node
 * `1:3` becomes `text.setRange` with `1:3`, `fontSize`, 0, 2, 12.
 */
const rangeCalls = Object.fromEntries(
  ranges.flatMap((name) => [
    [`getRange${capital(name)}`, { op: 'text.getRange', name }],
    [`setRange${capital(name)}`, { op: 'text.setRange', name }],
  ]),
)

/**
 * Types do not exist at run time, so the names have to be written out once as keys. The parameter
 * type makes the compiler reject a list that lacks a property of `Of`.
 */
const namesOf = <Of>(names: Record<keyof Of, true>) => Object.keys(names)
/**
 * Without `as const`, the values would have the type boolean and would not fit the `true` that
 * `namesOf` requires.
 */
const assetProperties = { key: true, remote: true, name: true } as const
/**
 * The id and the methods of a style are not in this list, because `Style` declares them outside
 * `StyleProperties`.
 */
const styleProperties = namesOf<Api.StyleProperties>({
  ...assetProperties,
  type: true,
  description: true,
  documentationLinks: true,
  paints: true,
  effects: true,
  layoutGrids: true,
  fontName: true,
  fontSize: true,
  lineHeight: true,
  letterSpacing: true,
  textCase: true,
  textDecoration: true,
})
const variableProperties = namesOf<Api.VariableProperties>({
  ...assetProperties,
  description: true,
  resolvedType: true,
  variableCollectionId: true,
  valuesByMode: true,
  hiddenFromPublishing: true,
  scopes: true,
})
const collectionProperties = namesOf<Api.CollectionProperties>({
  ...assetProperties,
  modes: true,
  defaultModeId: true,
  variableIds: true,
})
/**
 * Animation styles have neither `key` nor `remote`, so the shared asset properties are not used
 * here.
 */
const animationStyleProperties = namesOf<Api.AnimationStyleProperties>({ name: true, animationEntries: true })

/**
 * A description of the whole plugin interface. From it, a script inside the virtual machine creates the objects that
 * plugins use.
 */
export const members = {
  families,
  types,
  creates,
  calls,
  rangeCalls,
  styleProperties,
  variableProperties,
  collectionProperties,
  animationStyleProperties,
}
