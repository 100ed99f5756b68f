import type { CanvasKit } from 'canvaskit-wasm'
import type { DocumentChanges } from './doc/doc.ts'
import type { DocNode } from './doc/node.ts'
import type { Camera, EngineStats, MediaReport } from './engine.ts'
import type { VisibleArea } from './hooks.ts'
import type { EngineInstance } from './instance.ts'
import type { Box, Layer, Matrix, Vector } from './layer.ts'

/**
 * Interfaces between the engine's core (document, undo steps, instance) and the parts that plug into it: pointer and
 * keyboard input, editing modes, the canvas, and drawing over the page. The functions that parts install are in
 * `hooks.ts`.
 */

export interface PointerInput {
  type: number
  /** Position in CSS pixels of the canvas. `page` is the same point in page coordinates. */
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

/** A mode that receives the canvas's input while something is edited: a text, a path, a gradient. */
export interface InputMode {
  /**
   * Handles a pointer event. Returns false to leave the event to the canvas. If the event is a press, returning false
   * also ends the mode.
   */
  handlePointer(event: PointerInput): boolean
  handleKey(event: KeyInput): boolean
  /**
   * Commands that this mode runs instead of the usual ones, by name. While a path is edited, for example, they change
   * the selected points and not the layer.
   */
  readonly commands?: Readonly<Record<string, () => void>>
  cursor?(event: PointerInput): { kind: string; angle?: number } | null
  /**
   * Returns the misspelled word at the pointer, for which the context menu then offers corrections. Null shows the
   * usual menu for layers.
   */
  menu?(event: PointerInput): { misspelled: string } | null
  draw?(pen: ChromePen): void
  /** Notifies the mode that nodes were changed by something else, such as undo, a panel or another user. */
  outside?(nodes: readonly DocNode[]): void
  blur?(): void
  cameraMoved?(): void
  /** Continues the mode after the same document was loaded again. Without this method, loading ends the mode. */
  readAnew?(): void
  /** Ends the mode and commits the current edit. */
  end(): void
  /** Whether the mode has an open write. False while a text cursor merely blinks. */
  readonly busy: boolean
  /** Whether a drag is in progress that scrolls the view when the pointer reaches the canvas's edge. */
  readonly dragging?: boolean
  /** Whether keys type text, including the space bar. */
  readonly typing?: boolean
  /** Milliseconds until the mode needs the next frame, or null for none. */
  nextFrame?(): number | null
}

/** The canvas's pointer and keyboard input, implemented in `input/input.ts`. */
export interface CanvasInputHandler {
  /**
   * Whether the space bar is held. Drags then pan the view; a layer that is already being moved stays in its parent.
   */
  readonly space: boolean
  readonly gesture: Gesture | null
  /** The last pointer event. */
  readonly last: PointerInput | null
  /** Whether pointer moves are held back until the next frame, so that only the last one is processed. */
  coalesce: boolean
  handlePointer(event: PointerInput): number
  handleKey(event: KeyInput): number
  /** Processes a pointer move that was held back. */
  flush(): void
  /** Runs once per frame. Scrolls the view while something is dragged near the canvas's edge. */
  scrollAtCanvasEdge(): void
  handleBlur(): void
  cancel(): void
  /** Starts editing a layer, as a double click at this position does. Returns false if it has nothing to edit. */
  startEditing(layer: Layer, at: PointerInput | null): boolean
  /** Starts dragging a new guide out of a ruler with this thickness in CSS pixels. */
  startGuideDrag(axis: 'X' | 'Y', thickness: number): void
  drawGesture(pen: ChromePen): void
}

/** One drag. Each update starts from the state when the button was pressed, so that rounding errors don't add up. */
export interface Gesture {
  /** The name of the undo step. Absent for drags that write nothing. */
  readonly label?: string
  move(pointer: PointerInput): void
  finish(pointer: PointerInput): void
  /** Reverts what the cancelled drag has changed outside the document, such as a preview on the canvas. */
  cancel?(): void
  /**
   * The layers that are moved together and don't change otherwise, so that the canvas can move an image of them. While
   * the layers are the same, this must be the same array.
   */
  readonly carried?: readonly DocNode[]
  /** Whether the drag changes sizes. The size label then stays visible. */
  readonly sizes?: boolean
  cursor?: { kind: string; angle?: number }
  draw?(pen: ChromePen): void
}

/** The engine's canvas, implemented in `paint/canvas.ts`. */
export interface CanvasView {
  readonly element: HTMLCanvasElement
  /** Whether the CPU renders the canvas, instead of the GPU. */
  readonly software: boolean
  readonly pen: ChromePen
  /** Whether parts of the view are still missing, and will be painted in the next frames. */
  unfinished: boolean
  updateSurfaceSize(): void
  /** Clears cached pixels after another page was opened. */
  onPageShown(): void
  /** Clears cached pixels after a document was loaded. */
  onDocumentLoaded(): void
  documentChanged(changes: DocumentChanges): void
  repaintTexts(): void
  /** Clears cached pixels because everything is painted differently now, for example as outlines. */
  discardCachedPixels(): void
  /** Frees cached data about shared layers that no instance shows any more. */
  dropUnusedSharedLayers(): void
  stats(): Partial<EngineStats>
  usedBytes(): number
}

/** The layers of all pages in paint order, implemented in `scene/page-scenes.ts`. */
export interface PaintOrders {
  /** Updates the paint order and the layers' boxes after changes of the document. */
  applyPendingChanges(): void
  discardAll(): void
  /**
   * Turns postponing on or off. While it is on, changed areas of the page are collected but not repainted, until
   * `releaseDamage` is called.
   */
  postponeDamage(on: boolean): void
  releaseDamage(): void
}

/** The prototype player, implemented in `player/player.ts`. */
export interface PlayerView {
  /** Whether a prototype is running, and is shown instead of the page. */
  readonly active: boolean
  /** Where on the page the visible designs are; null if no prototype is running. */
  readonly view: VisibleArea | null
  /**
   * Receives the playback state of a layer's video or animated image. Returns false if the prototype doesn't play it.
   */
  handleMediaReport(id: string, report: MediaReport): boolean
  /** Runs `fn` with the document as it is without the running prototype's changes. */
  withoutPrototypeChanges<T>(fn: () => T): T
  /** Applies another user's change to the document while a prototype is running. */
  applyRemoteChange<T>(apply: () => T): T
  /** Lays out the screens that the user can open next, until the time `until`. Returns whether some are left. */
  prepareNext(until: number): boolean
  /** Stops the prototype's clock, because no frames will be drawn for a while. */
  pause(): void
  /** Runs once per frame, before it is drawn. */
  tick(): void
  /** Whether a delay or timer has started since the last frame, so that `nextFrame` must be checked again. */
  readonly waits: boolean
  /** Milliseconds until the prototype needs the next frame, or null for none. */
  nextFrame(): number | null
}

/** An animated camera movement. */
export interface CameraMove {
  readonly to: Camera
  /** Moves the camera one frame further. Returns false when it has arrived. */
  step(): boolean
}

/**
 * Draws over the document, in CSS pixels: lines and text keep their size at every zoom, and colours follow the theme.
 */
export interface ChromePen {
  readonly kit: CanvasKit
  readonly canvas: import('canvaskit-wasm').Canvas
  readonly instance: EngineInstance
  /** Device pixels per CSS pixel. The canvas is scaled so that coordinates are in CSS pixels. */
  readonly ratio: number
  resolveColor(name: string): Float32Array
  /**
   * Returns the paint for drawing lines. Each call returns the same object with new settings, so use it before the next
   * call.
   */
  strokePaint(color: string, width?: number): import('canvaskit-wasm').Paint
  drawLine(x1: number, y1: number, x2: number, y2: number, color: string, width?: number): void
  /**
   * Draws the outline of a box of this size. `matrix` converts its coordinates to the page; the line width is in CSS
   * pixels.
   */
  drawBoxOutline(matrix: Matrix, size: Vector, color: string, width?: number): void
  drawRect(box: Box, fill: string | null, stroke?: string | null, radius?: number): void
  drawCircle(x: number, y: number, radius: number, fill: string, stroke?: string): void
  drawText(text: string, x: number, y: number, color: string, size?: number): void
  measure(text: string, size?: number): number
}

/**
 * One kind of thing that is drawn over the document, such as frame names. Kinds with a higher `order` are drawn later,
 * on top of the others.
 */
export interface ChromeLayer {
  readonly name: string
  readonly order: number
  draw(pen: ChromePen): void
  /** Milliseconds until the next frame is needed, or null for none. */
  nextFrame?(instance: EngineInstance): number | null
  /**
   * Handles pointer moves and modifier keys while no button is pressed. Returns the cursor if the pointer is over a
   * handle.
   */
  hover?(event: PointerInput, instance: EngineInstance): { kind: string; angle?: number } | null
  /**
   * Handles a press before the layers below receive it. Returns one of these:
   * - true if the press is handled
   * - false or null to leave the press to others
   * - a `Press`, which says what a click or drag does
   */
  press?(event: PointerInput, instance: EngineInstance): boolean | Press | null
}

/** Identifies an interaction of a layer, even after other users have changed the layer's list of interactions. */
export interface InteractionRef {
  node: string
  /** The interaction's index among the layer's active interactions, when this reference was created. */
  index: number
  id?: string
}

/** An arrow on the canvas, which shows a single action of an interaction. */
export interface LinkRef extends InteractionRef {
  /** The action's index among all actions of the interaction, including those in conditional branches. */
  action: number
  /** How many actions the interaction had when this reference was created. */
  actions: number
}

/** What a press on the canvas leads to: a click, or a drag if the pointer moves on. */
export interface Press {
  /** Starts a drag. Without this function, a drag goes to whatever is under the pressed object. */
  drag?(p: PointerInput): Gesture | null
  click?(p: PointerInput): void
}
