import type { Canvas, CanvasKit, Image } from 'canvaskit-wasm'
import type { TObject } from 'typebox'
import type { DetachedLayer } from '../src/shared/document/index.ts'
import { EMPTY_PATH, type PathData } from '../src/shared/look/path-data.ts'
import type { Message } from '../src/shared/schema/index.ts'
import type { CommandName } from './commands/command-ids.ts'
import type { ChromeLayer, InputMode } from './core-interfaces.ts'
import type { Doc } from './doc/doc.ts'
import type { PasteOrigin } from './doc/file-keys.ts'
import type { NodesWithBits } from './doc/marked-nodes.ts'
import type { DocNode } from './doc/node.ts'
import type { EngineCalls, Status, ViewOptions } from './engine.ts'
import type { EngineInstance } from './instance.ts'
import type { Box, Fields, GUID, Layer, Matrix, NodeChange, Vector } from './layer.ts'
import type { Write } from './steps/write.ts'

/**
 * The functions by which the engine's parts (layout, text, components, painting and others) plug into its core. Each
 * has a simple default, so that the core also runs without the part. `parts.ts` installs the real functions.
 */
export interface Hooks {
  // ---------------------------------------------------------------- views: variables, styles, components

  /**
   * Returns the visible values of fields that differ from the layer's record, because of variables, styles or component
   * properties. Null if no field differs.
   */
  resolvedFields(node: DocNode): Partial<Fields> | null
  /** Returns the layers that an instance shows, back to front. */
  instanceChildren(instance: DocNode): readonly Layer[]
  /** Returns the ids of an instance's inner layers that pages have read. Only changes of these have to be reported. */
  trackedInnerLayers(instance: DocNode): Iterable<string>
  /**
   * Returns the shared layer tree that is painted for an instance. Instances that look the same share one tree. Null
   * for layers that have no shared tree and are painted directly.
   */
  sharedLayerOf(layer: Layer): Layer | null
  /**
   * Returns the box around an instance's content if some of the content is outside the instance's own box; otherwise
   * null. `lines`: measures for outline mode, where nothing is clipped.
   * If very many instances have changed, the result can be outdated. The instance is then added to
   * `doc.instancesToMeasure`.
   */
  contentOutsideBox(instance: DocNode, lines: boolean): Box | null
  /**
   * Measures an instance from `doc.instancesToMeasure` again. Returns true if `contentOutsideBox` had returned an
   * outdated box for it.
   */
  remeasureOverhang(instance: DocNode, lines: boolean): boolean
  /**
   * Returns the distance around an instance within which its appearance depends on the content behind it, for example
   * because of a background blur. 0 for nearly all instances.
   */
  backdropReach(instance: DocNode): number
  /** Returns the layer with an id "I…;…", which names a layer inside an instance. */
  findInnerLayer(doc: Doc, id: string): Layer | null
  /**
   * Writes fields of a layer so that the layer shows the new values. Changes whichever record the visible values come
   * from: for a layer inside an instance, this is the instance's list of overrides.
   */
  writeVisibleFields(write: Write, layer: Layer, fields: Partial<NodeChange>, keepChildren: boolean): Status
  /**
   * Temporarily shows new field values on a layer inside an instance without writing them, for example while the user
   * is choosing a colour. If `fields` is null, the preview ends.
   */
  preview(layer: Layer, fields: Partial<NodeChange> | null): void
  /**
   * Returns the layer to which new children of an instance's slot must be added, and creates it if the slot has none
   * yet. Null if the layer isn't a slot.
   */
  getOrCreateSlotContent(it: EngineInstance, layer: Layer): DocNode | null
  /**
   * Replaces layers that a component put into a slot by copies that belong to the instance, which can be edited.
   * Returns other layers unchanged.
   */
  copySlotLayersForEditing(it: EngineInstance, layers: readonly Layer[]): readonly Layer[]
  /** Runs after another user's change was applied. If both users filled the same empty slot, joins the two results. */
  joinConcurrentSlotContents(it: EngineInstance): void
  /**
   * Copies a layer from inside an instance, with everything in it, as independent layers positioned on the page. They
   * aren't added to the document. Parents come first.
   */
  copyAsIndependentLayers(layer: Layer): readonly DocNode[]
  /**
   * Checks whether layers can be moved into a parent. Returns null if they can. Otherwise a component would contain
   * itself ('circular'), or components would be nested too deeply ('too-deep').
   */
  nestingProblem(nodes: readonly DocNode[], parent: DocNode): 'circular' | 'too-deep' | null
  /**
   * Protects components that are about to be deleted but are still used by instances: hides them, and returns them so
   * that the caller doesn't delete them.
   */
  hideUsedComponents(write: Write, going: readonly DocNode[]): ReadonlySet<DocNode>
  /**
   * Removes assets from `going`, the set of nodes to be deleted, if remaining layers still use them. Assets are
   * components, variables and styles.
   */
  spareUsedAssets(doc: Doc, going: Set<DocNode>): void
  /** Returns the components, styles and variables that copied layers need in another file. */
  assetsNeededBy(doc: Doc, nodes: readonly DocNode[]): readonly DocNode[]
  /** Returns the version of a copied asset: a hash of its content. */
  assetVersionOf(asset: DocNode): string | undefined
  /**
   * Adds the components, styles and variables that pasted layers use. If the document already has one of them, the
   * existing one is used.
   */
  pasteAssets(
    write: Write,
    assets: readonly NodeChange[],
    message: Message,
    /** Whether the layers were copied from this file or a branch of it. */
    same: boolean,
    /**
     * Maps ids in the copied data to ids in this document. Already contains the pasted layers; this function adds the
     * assets.
     */
    guids: Map<string, GUID>,
  ): void
  /**
   * Returns the fields of the new instance if copying `node` into `home` has to create an instance, as for a component.
   * Null if `node` is copied as it is, with all its children.
   */
  instanceFieldsForCopy(node: DocNode, home: DocNode | null): Partial<NodeChange> | null
  /**
   * Returns the fields that a copied node needs if its parent isn't copied. A variant takes along the properties of its
   * component set.
   */
  fieldsWithoutParent(node: DocNode): Partial<NodeChange> | null
  /**
   * Runs after layers were copied, and decides which copies keep their keys and their marks as published assets.
   * `copies` maps each copy to the record from which it was created. `elsewhere`: the other file that the layers come
   * from, if any.
   */
  settleCopies(write: Write, copies: ReadonlyMap<DocNode, NodeChange>, elsewhere?: PasteOrigin): void
  /**
   * Finds components that were cut out of this file while instances still used them, and are now pasted back by way of
   * another file. Such components were hidden instead of deleted. Returns the hidden components by their ids in the
   * pasted message.
   */
  findReturningComponents(
    doc: Doc,
    layers: readonly NodeChange[],
    elsewhere: PasteOrigin,
  ): ReadonlyMap<string, DocNode>
  /** Returns all fields as the user sees them, in schema form, with position and size as computed by layout. */
  visibleRecordOf(layer: Layer): NodeChange
  /**
   * Runs when the user's undo step ends, before layout. Updates what depends on the position or parent of a layer: a
   * component that was moved into a component set becomes a variant.
   */
  beforeStepLayout(write: Write, written: ChangeLog): void
  /**
   * Runs after layout, at the end of the user's undo step. Enlarges component sets whose variants have grown. Returns
   * true if anything moved, because layout must then run again.
   */
  growComponentSets(write: Write, written: ChangeLog): boolean
  /** Runs after a document was loaded, to rebuild the indexes. */
  onDocumentLoaded(doc: Doc): void
  /**
   * Continues to build those indexes that can wait, until the time `until`. Returns whether all indexes are complete.
   */
  index(doc: Doc, until: number): boolean
  /**
   * Runs after every change of records, regardless of its author. Updates the indexes, and marks layers that look
   * different although their own record is unchanged. `changes` holds the old values of the changed fields.
   */
  changed(doc: Doc, changes: ChangeLog, view: VisibleArea | null): void
  /**
   * Updates instances that were skipped while they were out of view, to keep a gesture fast. During the gesture, only
   * updates the instances that have come into view. After the gesture, updates all of them.
   */
  updateSkippedInstances(doc: Doc, view: VisibleArea | null): void
  /**
   * Frees shared layer trees of instances. Returns whether any were freed. `what` selects the trees:
   * - 'idle': trees that no instance shows any more
   * - 'unused': also trees that no instance has needed since the last such call
   * - 'all': every tree
   */
  freeSharedLayers(doc: Doc, what: 'idle' | 'unused' | 'all'): boolean
  /** Returns the number of shared layer trees, and how many were ever built. */
  countSharedLayers(doc: Doc): { bodies: number; bodiesBuilt: number }

  // ---------------------------------------------------------------- layout

  /**
   * Converts fields that are written on an instance into the form of its record, which stores most of them in its list
   * of overrides.
   */
  toInstanceRecordFields(instance: Readonly<NodeChange>, fields: Partial<NodeChange>): Partial<NodeChange>
  /**
   * Runs before fields of a node (or, if `fields` is null, its list of children) are written. Stores positions and
   * sizes computed by layout in the records if the write would otherwise lose them.
   */
  beforeWrite(write: Write, node: DocNode, fields: Partial<NodeChange> | null, keepChildren: boolean): void
  /**
   * Runs before layout. If the current write takes instances out of an auto layout that determined their size, they
   * keep this size.
   */
  keepInstanceSizes(doc: Doc): void
  /**
   * Lays out all layers that depend on the marked nodes, and sets the results with `doc.place`. A node is marked with
   * the groups of its fields that changed. A page that is shown or read for the first time is marked with all groups,
   * and laid out completely.
   */
  layout(doc: Doc, marked: NodesWithBits): void
  /** Whether the current write resizes containers, so that layout will move or resize their children. */
  resizesContainers(doc: Doc): boolean
  /**
   * Sets the size of a container to which the recorded positions of its children belong, if undo is about to change the
   * container's own recorded size. The children's constraints are applied relative to it.
   */
  setConstraintReference(container: DocNode, size: Vector): void
  /**
   * Returns the layers whose positions and sizes, as computed by layout, must be stored in their records together with
   * the user's write.
   */
  layoutResultsToStore(doc: Doc, written: ChangeLog): Iterable<DocNode>
  /**
   * Returns where a layer that is dragged over an auto layout container would be inserted. Null if the container has no
   * auto layout.
   */
  findDropPosition(container: Layer, point: Vector, refs: readonly Layer[]): DropSlot | null
  /**
   * Returns the fields to write when the user resizes a layer: its size, and fixed sizing for the sides in `axes`.
   * `rest`: the layer's fields without animation, needed while the canvas shows a moment of an animation.
   */
  resizeFields(
    layer: Layer,
    size: Vector,
    axes: { x: boolean; y: boolean },
    rest?: Partial<NodeChange>,
  ): Partial<NodeChange>

  /** Runs after fonts were loaded. The affected pages are marked for layout already. */
  onFontsLoaded(instance: EngineInstance): void
  /**
   * Returns derived fields for a copy of the document, such as glyph outlines, so that it looks the same on devices
   * without its fonts.
   */
  derivedFieldsOf(node: DocNode): Partial<NodeChange> | null

  // ---------------------------------------------------------------- painting

  /** Paints a layer and everything in it. The canvas must use the layer's own coordinates. */
  paint(canvas: Canvas, layer: Layer, look: PaintSettings): void
  /** Paints the children of one parent, applying masks among them. The canvas must use the parent's coordinates. */
  paintSiblings(canvas: Canvas, layers: readonly Layer[], look: PaintSettings): void
  /**
   * Returns the box that a layer itself paints, with strokes and effects but without its children, in the layer's
   * coordinates.
   */
  paintedBoxOf(layer: Layer): Box
  /** Returns the path of a layer's outline, in the layer's coordinates. */
  outlinePathOf(layer: Layer): PathData
  /** Whether a point in the layer's own coordinates is on its fill or stroke, or at most `reach` units away. */
  isPointOnLayer(layer: Layer, x: number, y: number, reach: number): boolean

  // ---------------------------------------------------------------- input

  /**
   * Returns the input mode for editing a layer after a double click or Enter, such as text or path editing. Null if the
   * layer has none.
   */
  edit(instance: EngineInstance, layer: Layer, at: Vector | null): InputMode | null
  /** Creates the input modes of tools that need one, such as the pen. */
  tools: Partial<Record<string, (instance: EngineInstance) => InputMode | null>>
  /** Everything that is drawn over the document, such as selection boxes and frame names. */
  chrome: ChromeLayer[]

  // ---------------------------------------------------------------- calls and commands

  /** The functions that run when a page calls the engine. A call without a function here returns an empty result. */
  calls: {
    [K in keyof EngineCalls]?: (
      instance: EngineInstance,
      ...args: Parameters<EngineCalls[K]>
    ) => ReturnType<EngineCalls[K]>
  }
  commands: Partial<Record<CommandName, Command>>
}

/** The visible parts of a page while a gesture is open or a prototype runs. */
export interface VisibleArea {
  page: DocNode | null
  boxes: readonly Box[]
}

/** The changes of a write, by node. */
export interface ChangeLog extends Iterable<[DocNode, NodeChangeLog]> {
  readonly size: number
  /** Nodes whose lists of children changed. */
  readonly lists: Iterable<DocNode>
  get(node: DocNode): NodeChangeLog | undefined
  forEach(visit: (notes: NodeChangeLog, node: DocNode) => void): void
}

export interface NodeChangeLog {
  /** Whether the write created the node. */
  created?: true
  /** Whether the write removed the node. */
  removed?: true
  /** Old values of the changed fields; undefined if the field was absent. */
  before: Partial<NodeChange>
  /**
   * The text that a layer showed before the write, if the layer's record contained no text. Characters that other users
   * type at the same time are merged based on this text.
   */
  seen?: Partial<NodeChange>
  /**
   * The layer inside an instance from which this new layer was created, when the instance was detached. Changes that
   * other users still make to the old layer are then applied to the new one.
   */
  madeOf?: DetachedLayer
  /** The fields that only layout changed, set when the write ends. */
  laid?: string[]
  /**
   * How far undoing a step has moved the origin of a group, in the group's own coordinates. Only steps made with older
   * application versions do this.
   */
  shift?: { x: number; y: number }
  /**
   * Ids of the children that moved when an undo moved the group's origin (`shift`), although their positions within the
   * group are unchanged.
   */
  put?: string[]
  /**
   * The layer's position on the page before an undo, if its record gave a wrong one. This happens when another user
   * reorders a layer in its old parent, without knowing that the undone step had moved it to a new one.
   */
  actualPagePosition?: Matrix
}

export interface DropSlot {
  /** The index at which the layer would be inserted, not counting the dragged layers themselves. */
  index: number
  /** The line that marks the insertion point, in the container's coordinates. */
  line?: { x1: number; y1: number; x2: number; y2: number }
  /**
   * In a grid: the box of the cell in which the layer would be placed. `fields` are the field values that put the layer
   * into this cell.
   */
  box?: Box
  fields?: Partial<NodeChange>
}

/** Paint settings: the surface to paint on, and how layers differ from the document while they are painted. */
export interface PaintSettings {
  readonly kit: CanvasKit
  readonly instance: EngineInstance
  /** Device pixels per unit of the layer's own coordinates, for details that depend on the resolution. */
  readonly scale: number
  /**
   * Whether `scale` is below 1. Recorded drawing commands that depend on this but not on the exact scale can be reused
   * at other scales.
   */
  readonly isFar?: boolean
  /** Whether to paint into memory with the processor. Images must then be in memory too, not on the graphics card. */
  readonly raster: boolean
  readonly view: Required<ViewOptions>
  /** Whether the image is exported, so that aids for editing must not be painted. */
  readonly leaves?: boolean
  /** Layers to paint without the shadows that they cast. */
  readonly shadowless?: readonly Layer[]
  /** Returns the current frame of a layer's video or animated image while it plays. */
  mediaFrame?(layer: Layer): Image | undefined
  /**
   * Returns a layer's position in its parent if it differs from the one computed by layout, as when a prototype
   * scrolls.
   */
  place?(layer: Layer): Matrix
  /**
   * Returns the animated state to paint instead of a layer, while a prototype animates this layer. Null if the layer
   * isn't animated.
   */
  standIn?(layer: Layer): Layer | null
  /**
   * Whether a layer or something inside it is currently painted apart from its siblings, or isn't where layout put it.
   * This happens while the layer is dragged, or while a prototype scrolls or animates it.
   */
  isAway?(layer: Layer): boolean
  /**
   * Paints one child; the canvas must use its parent's coordinates. Painters call this instead of painting children
   * themselves, so that callers can replace it.
   */
  child(canvas: Canvas, layer: Layer): void
  /**
   * The same paint settings without culling, so that layers outside the visible region are painted too. Shadows, blurs
   * and repeats can make such layers visible inside the region.
   */
  whole?: PaintSettings
}

/** A command that pages, menus and plugins run by its name. */
export interface Command {
  /** Schema of the arguments. They are checked before the command runs. */
  args: TObject
  /** The name of the undo step. Absent for commands that write nothing. */
  label?: string
  /**
   * Whether the command may run in Dev Mode while the user can't edit the file, because it only writes annotations,
   * statuses and the like.
   */
  dev?: boolean | ((instance: EngineInstance) => boolean)
  /**
   * Whether the command works with the positions that layers have at the current time of their timeline. Other commands
   * see the document without animation.
   */
  shown?: boolean
  /** Whether the command also works on local copies of library assets, which are otherwise read-only. */
  copies?: boolean
  /**
   * Whether the command is available. It must be fast, and only look at the selected layers' types and the indexes:
   * menus check all commands at every redraw.
   */
  enabled?(instance: EngineInstance, refs: readonly string[]): boolean
  checked?(instance: EngineInstance, refs: readonly string[]): boolean
  /**
   * Runs the command. It writes through `instance.write`, returns the ids of the layers it created, and can refuse with
   * `instance.refuse`.
   */
  run(
    instance: EngineInstance,
    args: Record<string, unknown>,
    refs: readonly string[],
  ): readonly string[] | void
}

const NO_LAYERS: readonly Layer[] = []

/** The installed functions. Only `parts.ts` and the functions it calls may replace them. */
export const hooks: Hooks = {
  resolvedFields: () => null,
  instanceChildren: () => NO_LAYERS,
  trackedInnerLayers: () => [],
  sharedLayerOf: () => null,
  contentOutsideBox: () => null,
  remeasureOverhang: () => false,
  backdropReach: () => 0,
  findInnerLayer: () => null,
  writeVisibleFields(write, layer, fields, keepChildren) {
    write.set(layer.node, fields, keepChildren)
    return 0
  },
  preview() {},
  getOrCreateSlotContent: () => null,
  copySlotLayersForEditing: (_it, layers) => layers,
  joinConcurrentSlotContents() {},
  copyAsIndependentLayers: () => [],
  nestingProblem: () => null,
  hideUsedComponents: () => new Set(),
  spareUsedAssets: () => {},
  assetsNeededBy: () => [],
  assetVersionOf: () => undefined,
  pasteAssets() {},
  instanceFieldsForCopy: () => null,
  fieldsWithoutParent: () => null,
  settleCopies() {},
  findReturningComponents: () => new Map(),
  beforeStepLayout() {},
  growComponentSets: () => false,
  visibleRecordOf(layer) {
    const { rec } = layer.node
    const over = (layer.node as { over?: Partial<Fields> | null }).over
    return {
      ...rec,
      ...over,
      size: rec.size && layer.laid.size,
      transform: rec.transform && layer.laid.transform,
    }
  },
  onDocumentLoaded() {},
  index: () => true,
  changed() {},
  updateSkippedInstances() {},
  freeSharedLayers: () => false,
  countSharedLayers: () => ({ bodies: 0, bodiesBuilt: 0 }),

  toInstanceRecordFields: (_instance, fields) => fields,
  beforeWrite() {},
  keepInstanceSizes() {},
  resizesContainers: () => false,
  setConstraintReference() {},
  layout() {},
  layoutResultsToStore: () => [],
  findDropPosition: () => null,
  resizeFields: (_layer, size) => ({ size }),
  onFontsLoaded() {},
  derivedFieldsOf: () => null,

  paint() {},
  paintSiblings(canvas, layers, look) {
    for (const layer of layers) if (layer.get('visible')) look.child(canvas, layer)
  },
  paintedBoxOf: (layer) => ({ x: 0, y: 0, width: layer.laid.size.x, height: layer.laid.size.y }),
  outlinePathOf: () => EMPTY_PATH,
  isPointOnLayer: (layer, x, y, reach) =>
    x >= -reach && y >= -reach && x <= layer.laid.size.x + reach && y <= layer.laid.size.y + reach,

  edit: () => null,
  tools: {},
  chrome: [],

  calls: {},
  commands: {},
}
