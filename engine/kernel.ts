import type { CanvasKit } from 'canvaskit-wasm'
import type { Changes } from './doc/doc.ts'
import type { DocNode } from './doc/node.ts'
import type { Camera, EngineStats, MediaReport } from './engine.ts'
import type { GestureView } from './hooks.ts'
import type { EngineInstance } from './instance.ts'
import type { Box, Layer, Matrix, Vector } from './layer.ts'

/**
 * What the engine's core (document, steps, instance) and the parts that plug into it ask of each other: pointer and
 * keys, modes, what is drawn over the page. The parts themselves stand in `hooks.ts`.
 */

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
  /** What the menu of a right click is about; null leaves it to the layers. */
  menu?(event: PointerInput): { misspelled: string } | null
  draw?(pen: ChromePen): void
  /** Nodes changed that this mode didn't write. */
  outside?(nodes: readonly DocNode[]): void
  blur?(): void
  cameraMoved?(): void
  /** The document was read anew, and this mode goes on in it; without this it would have ended. */
  readAnew?(): void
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
  readonly element: HTMLCanvasElement
  /** The processor draws, from copies in memory. */
  readonly software: boolean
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

/** What an engine's prototypes ask of its frames (`player/player.ts`). */
export interface PlayerView {
  /** One runs, and shows in place of the page. */
  readonly active: boolean
  /** Where the designs on show lie; null without a run. */
  readonly view: GestureView | null
  /** A page tells of a video or an animation that it plays for a layer; false when none is asked for there. */
  mediaPlayed(id: string, report: MediaReport): boolean
  /** Runs with the document as it is without what a prototype did to it. */
  aside<T>(fn: () => T): T
  /** Takes in what somebody else has changed. */
  meet<T>(apply: () => T): T
  /** Lays out what can come next, until the time is up; answers whether more is left. */
  prepareNext(until: number): boolean
  /** No frames come for a while: its time stands still. */
  pause(): void
  /** Once a frame, before it is drawn. */
  tick(): void
  /** Something began to wait since the last frame: when the next one is due has to be asked again. */
  readonly waits: boolean
  /** Milliseconds until it wants the next frame, null for none. */
  nextFrame(): number | null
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
  readonly instance: EngineInstance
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
  nextFrame?(instance: EngineInstance): number | null
  /** The pointer moved or a modifier changed, and nothing is pressed; answers the cursor over a handle. */
  hover?(event: PointerInput, instance: EngineInstance): { kind: string; angle?: number } | null
  /** Takes a press before the layers under it do. */
  press?(event: PointerInput, instance: EngineInstance): boolean | Press | null
}

/** An interaction of a layer, held while others may change the list. */
export interface InteractionRef {
  node: string
  /** Among the layer's live interactions, as they were. */
  index: number
  id?: string
}

/** What one arrow on the canvas stands for: a single action of an interaction. */
export interface LinkRef extends InteractionRef {
  /** Its place among all actions of the interaction, those of branches too. */
  action: number
  /** How many those were. */
  actions: number
}

/** What a press has begun: a click unless the pointer moves on. */
export interface Press {
  /** Without it a drag means what lies under whoever took the press. */
  drag?(p: PointerInput): Gesture | null
  click?(p: PointerInput): void
}
