import type { CanvasKit } from 'canvaskit-wasm'
import type { Message } from '../src/shared/schema/index.ts'
import type { Changes } from './doc/doc.ts'
import type { DocNode } from './doc/node.ts'
import type { Camera, EngineEvent, EngineStats, Refusal, Status, ViewOptions } from './engine.ts'
import type { Box, Fields, GUID, Laid, Layer, Matrix, Node, NodeChange, Vector } from './layer.ts'

/**
 * What the engine's parts (layout, text, painting, components …) may ask of its kernel. `Doc` and `Write`
 * run without any canvas; `Instance` is one live engine: a document, its steps and, perhaps, a canvas.
 */

/** The document in memory. */
export interface Doc {
  /** The DOCUMENT node "0:0". */
  readonly root: Node | null
  /** The listed pages in order. */
  readonly pages: readonly Node[]
  /** The hidden page that holds variables, styles and library copies. */
  readonly internal: Node | null
  readonly sessionID: number
  /** Layers of flows that hang on the pointer: they lie where they were put, in front of their siblings. */
  readonly held: ReadonlySet<Layer> | null
  /** Every stored node, reachable or not. */
  all(): Iterable<Node>
  node(ref: string | GUID | null | undefined): Node | null
  /** The layer behind an id, "I…;…" inside instances included. */
  layer(id: string): Layer | null
  /** A fresh GUID of this session; modes, definitions and interactions take theirs from here too. */
  newGuid(): GUID
  blob(index: number): Uint8Array | null
  /** Puts bytes into the pool; equal bytes share one index. */
  addBlob(bytes: Uint8Array): number
  /** Layout's result for a layer. Never journaled by itself; unchanged values are cheap. */
  place(node: Node, laid: Partial<Laid>): void
  /** Says that a layer looks different although its record is the same (a variable, a style, a main changed). */
  touch(layer: Node, groups: number): void
  /** Says that a layer must be drawn anew wherever it shows, though nothing in it changed (its picture came). */
  refresh(layer: Layer): void
  /** The matrix from a layer's own space to its page, in doubles. */
  pageMatrix(layer: Layer): Matrix
}

/** One open write: every change of a record goes through it, so that it can be taken back, undone and sent. */
export interface Write {
  readonly doc: Doc
  /** What the step is called in the user's history. */
  label: string
  /** Writes record fields as they come; undefined clears. */
  set(node: Node, fields: Partial<NodeChange>, keepChildren?: boolean): void
  /** Writes through the layer's view: overrides inside instances, ended bindings and style references. */
  setShown(layer: Layer, fields: Partial<NodeChange>, options?: { keepChildren?: boolean }): Status
  /** Makes a node; index counts the parent's children, back = 0, absent = in front. */
  create(parent: Node, fields: Partial<NodeChange>, index?: number): Node
  /** Removes a node with all below it; components that are still shown elsewhere are hidden away instead. */
  remove(node: Node): void
  /** Puts a node under a parent at an index among the other children; its place on the page stays unless asked. */
  move(node: Node, parent: Node, index: number, options?: { keepLocal?: boolean }): void
  /** Deep copies with fresh GUIDs; references inside the copies follow. */
  copy(nodes: readonly Node[], parent: Node, index?: number): Node[]
}

export interface Selection {
  readonly page: Node | null
  readonly refs: readonly string[]
}

/** One engine: a document, its histories and, unless headless, a canvas. */
export interface Instance {
  readonly handle: number
  readonly doc: Doc
  readonly kit: CanvasKit
  readonly headless: boolean
  readonly theme: 'LIGHT' | 'DARK'
  readonly view: Required<ViewOptions>
  readonly readOnly: boolean
  /** The page shown; inside an actor's write that actor's. */
  readonly page: Node | null
  readonly selection: readonly string[]
  /** True while a gesture, a step or an actor's write is open. */
  readonly busy: boolean
  readonly camera: { readonly x: number; readonly y: number; readonly zoom: number }
  select(refs: readonly string[]): void
  showPage(page: Node): void
  /** Has a page laid out that nobody may have looked at yet. */
  open(page: Node): void
  /** Runs `fn` in the open step, or as a step of its own named `label`; what it throws rolls back. */
  write<T>(label: string, fn: (write: Write) => T): T
  /** A change that belongs to nobody's history but must be stored. */
  writeSystem<T>(fn: (write: Write) => T): T
  /** Variables and styles, instances, layout, boxes: everything marked is right afterwards. */
  settle(): void
  raise(event: EngineEvent): void
  /** Ends a command without any change. */
  refuse(refusal: Refusal): never
  /** Asks for a frame. */
  redraw(): void
  /** Makes a mode the taker of pointer and keys until it ends; null gives them back to the canvas. */
  setMode(mode: InputMode | null): void
  readonly mode: InputMode | null
  toPage(x: number, y: number): Vector
  toScreen(x: number, y: number): Vector
  /** Reads the whole document as one message. */
  encode(options?: { derived?: boolean }): Message
}

export interface PointerInput {
  type: number
  /** Canvas CSS pixels. */
  x: number
  y: number
  page: Vector
  button: number
  buttons: number
  shift: boolean
  alt: boolean
  /** Command on a Mac, Control elsewhere. */
  primary: boolean
  ctrl: boolean
  pressure: number
  clicks: number
  kind: number
  time: number
}

export interface KeyInput {
  phase: 'down' | 'up'
  code: string
  key: string
  shift: boolean
  alt: boolean
  primary: boolean
  ctrl: boolean
  repeat: boolean
}

/** A mode that takes the canvas's input: text editing, vector editing, gradient handles. */
export interface InputMode {
  /** False leaves the event to the canvas. */
  pointer(event: PointerInput): boolean
  key(event: KeyInput): boolean
  /** What commands on the selected layers mean meanwhile, by their names: while a path is edited, its points. */
  readonly commands?: Readonly<Record<string, () => void>>
  cursor?(event: PointerInput): { kind: string; angle?: number } | null
  draw?(pen: ChromePen): void
  /** Nodes changed that this mode didn't write. */
  outside?(nodes: readonly Node[]): void
  blur?(): void
  cameraMoved?(): void
  /** The mode is over; it commits what it holds. */
  end(): void
  /** True while it holds an open write (a resting caret doesn't). */
  readonly busy: boolean
  /** A drag is under way that takes the view along at the canvas's edge. */
  readonly dragging?: boolean
  /** Letters reach it as text, the space among them. */
  readonly typing?: boolean
  /** Milliseconds until it wants the next frame, null for none. */
  nextFrame?(): number | null
}

/** What an engine's hands offer: the pointer and keys on its canvas (`input/input.ts`). */
export interface Hands {
  /** Space is held: drags pan, or leave a moved layer where it belongs. */
  readonly space: boolean
  readonly gesture: Gesture | null
  /** Where the pointer was last. */
  readonly last: PointerInput | null
  /** Moves wait for the next frame. */
  coalesce: boolean
  pointer(event: PointerInput): number
  key(event: KeyInput): number
  /** Takes a move that waits. */
  flush(): void
  /** Once a frame: a drag near the canvas's edge takes the view along. */
  tick(): void
  blur(): void
  cancel(): void
  /** Begins to edit a layer as a double click there does; false when nothing in it can be edited. */
  edit(layer: Layer, at: PointerInput | null): boolean
  /** A drag out of a ruler of this thickness begins. */
  startGuide(axis: 'X' | 'Y', thickness: number): void
  draw(pen: ChromePen): void
}

/** One drag. Every update starts from the state at the press, so that moves never add up errors. */
export interface Gesture {
  /** Names the undo step; absent for drags that write nothing. */
  readonly label?: string
  move(pointer: PointerInput): void
  release(pointer: PointerInput): void
  /** What a cancelled gesture showed beside the document. */
  cancel?(): void
  /** Layers that it moves all alike; the same list as long as they are the same. */
  readonly carried?: readonly DocNode[]
  /** It changes sizes, which people read meanwhile. */
  readonly sizes?: boolean
  cursor?: { kind: string; angle?: number }
  draw?(pen: ChromePen): void
}

/** What an engine tells its canvas, and what others read there (`paint/canvas.ts`). */
export interface CanvasView {
  readonly pen: ChromePen
  /** Parts of what it shows are still to be painted, in further frames. */
  unfinished: boolean
  resized(): void
  /** Another page shows. */
  pageShown(): void
  /** Another document. */
  loaded(): void
  documentChanged(changes: Changes): void
  textsChanged(): void
  /** Everything is painted in another way. */
  lookChanged(): void
  /** Lets go of what is kept of shared layers that no instance shows any more. */
  dropEnded(): void
  stats(): Partial<EngineStats>
  usedBytes(): number
}

/** What an engine tells the paint orders of its pages (`scene/scenes.ts`). */
export interface PaintOrders {
  /** Brings them up to what changed since they were last asked. */
  follow(): void
  forget(): void
  /** While this is on, what looks different now is kept from the painter, until it is released. */
  postponeDamage(on: boolean): void
  releaseDamage(): void
}

/** A move of the camera that takes a few frames. */
export interface CameraMove {
  readonly to: Camera
  /** False once it has arrived. */
  step(): boolean
}

/** What draws over the content: screen pixels, theme colours, constant sizes. */
export interface ChromePen {
  readonly kit: CanvasKit
  readonly canvas: import('canvaskit-wasm').Canvas
  readonly instance: Instance
  /** Device pixels per CSS pixel. The canvas stands in CSS pixels. */
  readonly ratio: number
  color(name: string): Float32Array
  /** The pen's own paint for lines, good until it is asked for again. */
  stroke(color: string, width?: number): import('canvaskit-wasm').Paint
  line(x1: number, y1: number, x2: number, y2: number, color: string, width?: number): void
  /** A box given in a layer's or the page's space by `matrix`, drawn with a screen-constant line. */
  outline(matrix: Matrix, size: Vector, color: string, width?: number): void
  rect(box: Box, fill: string | null, stroke?: string | null, radius?: number): void
  dot(x: number, y: number, radius: number, fill: string, stroke?: string): void
  text(text: string, x: number, y: number, color: string, size?: number): void
  measure(text: string, size?: number): number
}

/** One thing drawn over the content, back to front by `order`. */
export interface ChromeLayer {
  readonly name: string
  readonly order: number
  draw(pen: ChromePen): void
  /** Milliseconds until it wants the next frame, null for none. */
  nextFrame?(instance: Instance): number | null
  /** The pointer moved or a modifier changed, and nothing is pressed; answers the cursor over a handle. */
  hover?(event: PointerInput, instance: Instance): { kind: string; angle?: number } | null
  /** Takes a press before the layers under it do. */
  press?(event: PointerInput, instance: Instance): boolean
}

export type { Box, Fields, GUID, Laid, Layer, Matrix, Node, NodeChange, Vector }
