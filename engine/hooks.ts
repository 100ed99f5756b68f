import type { Canvas, CanvasKit, Image } from 'canvaskit-wasm'
import type { TObject } from 'typebox'
import type { Shown } from '../src/shared/document/index.ts'
import { EMPTY_PATH, type PathData } from '../src/shared/look/path.ts'
import type { Message } from '../src/shared/schema/index.ts'
import type { CommandName } from './commands/names.ts'
import type { Doc } from './doc/doc.ts'
import type { Marked } from './doc/marks.ts'
import type { Elsewhere } from './doc/names.ts'
import type { DocNode } from './doc/node.ts'
import type { EngineCalls, Status, ViewOptions } from './engine.ts'
import type { EngineInstance } from './instance.ts'
import type { ChromeLayer, InputMode } from './kernel.ts'
import type { Box, Fields, GUID, Layer, Matrix, NodeChange, Vector } from './layer.ts'
import type { Write } from './steps/write.ts'

/**
 * The places where the engine's parts plug in. Each has a simple default, so that the engine runs while a
 * part is missing; `parts.ts` puts the real ones in.
 */
export interface Hooks {
  // ---------------------------------------------------------------- views: variables, styles, components

  /** What variables, styles and properties lay over a stored node's record; null when the record alone rules. */
  overlay(node: DocNode): Partial<Fields> | null
  /** What an INSTANCE shows, back to front. */
  sublayers(instance: DocNode): readonly Layer[]
  /** The layers inside an instance that pages know of and must hear about. */
  readInside(instance: DocNode): Iterable<string>
  /** The layers that stand for an instance in a picture: equal instances share them. Null: it is painted itself. */
  paintedAs(layer: Layer): Layer | null
  /**
   * What an instance shows when nothing cuts it off, in its own space; null when its own box holds that. Of very many it
   * may be what they showed before: they are `unsure` then.
   */
  overhang(instance: DocNode, lines: boolean): Box | null
  /** Looks at one of those. Answers whether it shows something else than was said. */
  hasOtherOverhang(instance: DocNode, lines: boolean): boolean
  /** How far around an instance something in it may look that shows what lies beneath; 0 for nearly all. */
  backdropReach(instance: DocNode): number
  /** The layer behind a derived id "I…;…". */
  resolve(doc: Doc, id: string): Layer | null
  /** Turns a write on what is shown into writes of records. */
  writeShown(write: Write, layer: Layer, fields: Partial<NodeChange>, keepChildren: boolean): Status
  /** Shows fields of a layer inside an instance that are in no record yet; null ends it. */
  preview(layer: Layer, fields: Partial<NodeChange> | null): void
  /**
   * Where layers go that are put into a slot of an instance: a node of its own, made when it has none yet. Null for
   * any other layer.
   */
  slotContent(it: EngineInstance, layer: Layer): DocNode | null
  /** Layers that components put into slots, as layers of the slots' own, which can be copied there. */
  ownInSlots(it: EngineInstance, layers: readonly Layer[]): readonly Layer[]
  /** A colleague's change was applied: mends what it broke together with an own one. */
  met(it: EngineInstance): void
  /**
   * A layer that a component places, with all in it, as layers of their own that lie on its page: parents first, and in
   * no document.
   */
  loose(layer: Layer): readonly DocNode[]
  /** Why these layers can't lie in that place: a component would come to show itself, or too many in one another. */
  barredFrom(nodes: readonly DocNode[], parent: DocNode): 'circular' | 'too-deep' | null
  /** Of nodes that are to go, hides away the components that are still shown elsewhere; answers those. */
  keepShown(write: Write, going: readonly DocNode[]): ReadonlySet<DocNode>
  /** Takes out of nodes that are to go the components, variables and styles that something uses which stays. */
  keepUsed(doc: Doc, going: Set<DocNode>): void
  /** Mains, styles and variables that copied nodes need beside them. */
  assets(doc: Doc, nodes: readonly DocNode[]): readonly DocNode[]
  /** Which state of its content a copied asset has. */
  stateOf(asset: DocNode): string | undefined
  /** Takes pasted assets in, or finds the document's own. */
  pasteAssets(
    write: Write,
    assets: readonly NodeChange[],
    message: Message,
    /** Copied from this very document. */
    same: boolean,
    /** Old key to the GUID to use here: has the layers', gets the assets'. */
    guids: Map<string, GUID>,
  ): void
  /**
   * What a copy in `home` is that isn't a node like its source: an instance of a component. Null: the same with all
   * below it.
   */
  copyAs(node: DocNode, home: DocNode | null): Partial<NodeChange> | null
  /** What a copied node needs in its record when what it lies in isn't copied with it. */
  alone(node: DocNode): Partial<NodeChange> | null
  /** Nodes were made from these records, perhaps another file's: keep or drop layer keys and marks of assets. */
  copied(write: Write, copies: ReadonlyMap<DocNode, NodeChange>, elsewhere?: Elsewhere): void
  /** Of layers from another file: what they are here, where they were cut out while instances showed them. */
  comingBack(doc: Doc, layers: readonly NodeChange[], elsewhere: Elsewhere): ReadonlyMap<string, DocNode>
  /** The effective record in schema form, with the box after layout. */
  record(layer: Layer): NodeChange
  /** A step of the user ends: what lies elsewhere now may have to change with its place. */
  moved(write: Write, written: Notes): void
  /** The same once everything is laid out anew: true when it moved something, which needs that once more. */
  widened(write: Write, written: Notes): boolean
  /** A whole document was loaded: fill the indexes. */
  loaded(doc: Doc): void
  /** Goes on with the indexes that could wait, until the time is up; answers whether they are whole. */
  index(doc: Doc, until: number): boolean
  /**
   * After every change of records (own, undone or foreign): keep indexes, and `doc.touch` the layers that look
   * different although their records are the same. `before` holds the old values of changed fields.
   */
  changed(doc: Doc, changes: Notes, view: GestureView | null): void
  /** Touches the instances that a gesture left behind out of view and that are in it now; all, when it is over. */
  catchUp(doc: Doc, view: GestureView | null): void
  /**
   * Lets go of the shared layers that no instance shows, or that nobody asked for since the last `unused`. Answers
   * whether any have `ended`.
   */
  release(doc: Doc, what: 'idle' | 'unused' | 'all'): boolean
  /** How many sets of shared layers there are, and how many were ever built. */
  bodies(doc: Doc): { bodies: number; bodiesBuilt: number }

  // ---------------------------------------------------------------- layout

  /** A plain write on an instance as its record keeps it: most of what it shows itself is in its list of changes. */
  ownFields(instance: Readonly<NodeChange>, fields: Partial<NodeChange>): Partial<NodeChange>
  /** Before fields of a node, or its list of children, are written: fold laid boxes into records. */
  beforeWrite(write: Write, node: DocNode, fields: Partial<NodeChange> | null, keepChildren: boolean): void
  /** Before layout: instances that the open write took out of what sized them keep the size that they had. */
  keepSizes(doc: Doc): void
  /**
   * Lays out everything the marked nodes reach, by `doc.place`. A node is marked when one of its fields, its
   * children or its view changed; the number holds the changed field groups. A page is marked with all groups
   * when it is shown or read for the first time: then it is laid out whole.
   */
  layout(doc: Doc, marked: Marked): void
  /** Whether the open write gives containers other sizes, which the layers in them follow. */
  resizes(doc: Doc): boolean
  /** Which layout results an own write stores in the records. */
  stored(doc: Doc, written: Notes): Iterable<DocNode>
  /** Where a drag over an auto-layout container drops; null when the container has no flow. */
  dropSlot(container: Layer, point: Vector, refs: readonly Layer[]): DropSlot | null
  /**
   * The visible box a resize gesture writes, turned into the fields that hold it (FIXED sides, text sizing). `rest`: the
   * layer without what a time makes of it, where that still shows.
   */
  resized(
    layer: Layer,
    size: Vector,
    axes: { x: boolean; y: boolean },
    rest?: Partial<NodeChange>,
  ): Partial<NodeChange>

  /** Texts are set in another face now; the pages are marked already. */
  fontsBound(instance: EngineInstance): void
  /** What a copy of the document carries so that it looks the same where its fonts are missing. */
  derived(node: DocNode): Partial<NodeChange> | null

  // ---------------------------------------------------------------- painting

  /** Paints a layer with all below it; the canvas stands in the layer's own space. */
  paint(canvas: Canvas, layer: Layer, look: Look): void
  /** Paints siblings, masks among them; the canvas stands in their parent's space. */
  paintSiblings(canvas: Canvas, layers: readonly Layer[], look: Look): void
  /** The box of a layer's own ink (strokes, effects), without its children, in its own space. */
  drawnBox(layer: Layer): Box
  /** The line around a layer, in its own space. */
  outline(layer: Layer): PathData
  /** Whether a point in the layer's own space lies on its ink, `reach` units around counted in. */
  hits(layer: Layer, x: number, y: number, reach: number): boolean

  // ---------------------------------------------------------------- input

  /** The mode that edits a layer after a double click or Enter, null when it has none. */
  edit(instance: EngineInstance, layer: Layer, at: Vector | null): InputMode | null
  /** Tools that bring a mode of their own (PEN, PENCIL, TEXT …). */
  tools: Partial<Record<string, (instance: EngineInstance) => InputMode | null>>
  /** Everything drawn over the content. */
  chrome: ChromeLayer[]

  // ---------------------------------------------------------------- calls and commands

  /** Calls that parts answer; a call nobody answers gives its empty value. */
  calls: {
    [K in keyof EngineCalls]?: (
      instance: EngineInstance,
      ...args: Parameters<EngineCalls[K]>
    ) => ReturnType<EngineCalls[K]>
  }
  commands: Partial<Record<CommandName, Command>>
}

/** What somebody sees while a gesture is open or a prototype runs. */
export interface GestureView {
  page: DocNode | null
  boxes: readonly Box[]
}

/** What changed, by node. */
export interface Notes extends Iterable<[DocNode, NodeTrace]> {
  readonly size: number
  /** Nodes whose lists of children changed. */
  readonly lists: Iterable<DocNode>
  get(node: DocNode): NodeTrace | undefined
  forEach(visit: (notes: NodeTrace, node: DocNode) => void): void
}

export interface NodeTrace {
  /** Absent: the node existed before. */
  created?: true
  /** Absent: the node still exists. */
  removed?: true
  /** Old values of the changed fields, undefined for absent ones. */
  before: Partial<NodeChange>
  /** Fields with the texts that showed while the record had none of its own. */
  seen?: Partial<NodeChange>
  /** The layer of an instance that a new one was made of. */
  madeOf?: Shown
  /** The fields that only layout wrote, when the write ended. */
  laid?: string[]
  /** How far the undo of a former build's step moved a group's origin, in its own space: since then that stays. */
  shift?: { x: number; y: number }
  /** The layers in such a group that were moved, though their places in it are as before. */
  put?: string[]
}

export interface DropSlot {
  /** Place among the container's other children. */
  index: number
  /** The line that shows the place, in the container's space. */
  line?: { x1: number; y1: number; x2: number; y2: number }
  /** Grid: the cell's box and the fields that put a layer there. */
  box?: Box
  fields?: Partial<NodeChange>
}

/** What a painter needs to know about the picture it paints into. */
export interface Look {
  readonly kit: CanvasKit
  readonly instance: EngineInstance
  /** Device pixels per unit of the layer's space, for what depends on the resolution. */
  readonly scale: number
  /** Whether the scale is below 1. A recording that reads only this serves at other scales too. */
  readonly isFar?: boolean
  /** Software surface: raster images only. */
  readonly raster: boolean
  readonly view: Required<ViewOptions>
  /** The picture leaves the engine: marks that only help on the canvas stay away. */
  readonly leaves?: boolean
  /** Layers that are wanted without the shadows that they cast. */
  readonly shadowless?: readonly Layer[]
  /** What a layer's video or animation shows while it plays. */
  mediaFrame?(layer: Layer): Image | undefined
  /** Where a layer lies in its parent, while that isn't what layout says. */
  place?(layer: Layer): Matrix
  /** What stands for a layer that is on its way to another look. */
  standIn?(layer: Layer): Layer | null
  /** Whether a layer isn't painted with what lies around it, or it or its layers lie elsewhere than layout says. */
  isAway?(layer: Layer): boolean
  /** Paints one child; the canvas stands in its parent's space. Painters call this instead of themselves. */
  child(canvas: Canvas, layer: Layer): void
  /** The same look without bounds, where children are more than what the document has. */
  whole?: Look
}

/** A named command. */
export interface Command {
  /** What it takes: checked before it runs. */
  args: TObject
  /** Names the undo step; absent for commands that write nothing. */
  label?: string
  /** Writes only what Dev Mode may change in files that are merely viewed; some do so now and then. */
  dev?: boolean | ((instance: EngineInstance) => boolean)
  /** Goes by where layers show at a time of the timeline; others find them as the document has them. */
  shown?: boolean
  /** Works on copies of library assets too. */
  copies?: boolean
  /** By the selection's types and the indexes alone: menus ask for all commands at every redraw. */
  enabled?(instance: EngineInstance, refs: readonly string[]): boolean
  checked?(instance: EngineInstance, refs: readonly string[]): boolean
  /** Writes through `instance.write`; answers what it created. Refuses by `instance.refuse`. */
  run(
    instance: EngineInstance,
    args: Record<string, unknown>,
    refs: readonly string[],
  ): readonly string[] | void
}

const NO_LAYERS: readonly Layer[] = []

/** The live table. Parts replace entries in `parts.ts`; nothing else writes here. */
export const hooks: Hooks = {
  overlay: () => null,
  sublayers: () => NO_LAYERS,
  readInside: () => [],
  paintedAs: () => null,
  overhang: () => null,
  hasOtherOverhang: () => false,
  backdropReach: () => 0,
  resolve: () => null,
  writeShown(write, layer, fields, keepChildren) {
    write.set(layer.node, fields, keepChildren)
    return 0
  },
  preview() {},
  slotContent: () => null,
  ownInSlots: (_it, layers) => layers,
  met() {},
  loose: () => [],
  barredFrom: () => null,
  keepShown: () => new Set(),
  keepUsed: () => {},
  assets: () => [],
  stateOf: () => undefined,
  pasteAssets() {},
  copyAs: () => null,
  alone: () => null,
  copied() {},
  comingBack: () => new Map(),
  moved() {},
  widened: () => false,
  record(layer) {
    const { rec } = layer.node
    const over = (layer.node as { over?: Partial<Fields> | null }).over
    return {
      ...rec,
      ...over,
      size: rec.size && layer.laid.size,
      transform: rec.transform && layer.laid.transform,
    }
  },
  loaded() {},
  index: () => true,
  changed() {},
  catchUp() {},
  release: () => false,
  bodies: () => ({ bodies: 0, bodiesBuilt: 0 }),

  ownFields: (_instance, fields) => fields,
  beforeWrite() {},
  keepSizes() {},
  resizes: () => false,
  layout() {},
  stored: () => [],
  dropSlot: () => null,
  resized: (_layer, size) => ({ size }),
  fontsBound() {},
  derived: () => null,

  paint() {},
  paintSiblings(canvas, layers, look) {
    for (const layer of layers) if (layer.get('visible')) look.child(canvas, layer)
  },
  drawnBox: (layer) => ({ x: 0, y: 0, width: layer.laid.size.x, height: layer.laid.size.y }),
  outline: () => EMPTY_PATH,
  hits: (layer, x, y, reach) =>
    x >= -reach && y >= -reach && x <= layer.laid.size.x + reach && y <= layer.laid.size.y + reach,

  edit: () => null,
  tools: {},
  chrome: [],

  calls: {},
  commands: {},
}
