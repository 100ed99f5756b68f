import type { FieldWithDefault } from '../src/shared/document/index.ts'
import type { Box } from '../src/shared/geometry/matrix.ts'
import type { Color, GUID, Matrix, NodeChange, NodeType, Vector } from '../src/shared/schema/index.ts'
import type { LayoutFields } from './doc/box-fields.ts'
import type { DocNode } from './doc/node.ts'
import type { Write } from './steps/write.ts'

export type { Box, GUID, Matrix, NodeChange, NodeType, Vector }

/** The fields of a layer, with default values in place of absent fields. */
export type Fields = Omit<NodeChange, FieldWithDefault> & {
  [K in FieldWithDefault]-?: NonNullable<NodeChange[K]>
}

/**
 * Position and size of a layer as computed by layout, in its parent's coordinates. The objects are never changed in
 * place.
 */
export interface LayoutResult {
  readonly size: Vector
  readonly transform: Matrix
}

/** A character, word or line of a text that is animated by itself, at one moment. */
export interface TextElementAnimation {
  /** Indexes of the element's first character, and of the character after its last. */
  from: number
  to: number
  /** The element's box without animation, in the layer's coordinates. */
  box: Box
  /** How animation moves, scales and rotates the element from that box, in the layer's coordinates. */
  matrix: Matrix
  opacity: number
  /** Animated colours for the layer's fills, in the order of the fills. Null for a fill whose colour isn't animated. */
  colors: readonly (Color | null)[] | null
  /** Whether the element is clipped to its box, so that it can slide in from outside. */
  clips: boolean
}

/** The effect of animation on a layer at one time of the timeline. */
export interface AnimationState {
  /** Animated field values. They replace all other values of the layer. */
  readonly fields: Partial<Fields> | null
  /** The position that layout gives the layer, without animation. */
  restingTransform: Matrix
  /**
   * The layer's size without animation, if animation changes it. The children's recorded positions refer to this size.
   */
  readonly sizeWithoutAnimation: Vector | null
  /** Animated characters, words or lines of a text. Null if the layer moves as a whole. */
  readonly elements: readonly TextElementAnimation[] | null
  /** Adds the animated movement to the position `rest`, which layout computed. */
  applyMotion(rest: Matrix, size: Vector): Matrix
}

/**
 * Shows how a design looks at a certain time of its animation timeline. Also lets writes work on the document without
 * this animation.
 */
export interface AnimationView {
  /** Whether layers currently show their animation. While commands write, it is switched off. */
  readonly shows: boolean
  /** The time of the timeline that layers show, in microseconds. */
  readonly timeUs: number
  /** The design whose animation is shown. */
  readonly design: DocNode | null
  /** Updates the animated layers after changes, or removes the animation while a write needs the plain document. */
  updateAnimatedLayers(changed: boolean): void
  /**
   * Updates the animation inside instances. `resized`: whether layout may have given some of them another size. Returns
   * whether any instance looks different.
   */
  updateInstanceAnimation(resized: boolean): boolean
  /** Runs `fn` with all layers as they are in the document, without animation. */
  withoutAnimation<T>(fn: () => T): T
  /** Runs writes that refer to what the user sees, including the animation, such as those of a drag. */
  asShown<T>(fn: () => T): T
  /** Runs a call's own write: without animation, unless `asShown` is running. */
  runCallWrite<T>(fn: () => T): T
  /** Keeps the animation switched off until this write has ended. */
  pauseDuringWrite(write: Write): void
  /**
   * Whether resizing this layer on the canvas sets keyframes for its scale. That is so for groups and vectors, which
   * have no size to animate.
   */
  resizingSetsScaleKeyframes(layer: DocNode): boolean
  /** Resets the state after another document was loaded. */
  forget(): void
  /**
   * Turns the animated part of the user's write into keyframes. Returns the remaining fields to write, or null if the
   * write has nothing to do with animation.
   */
  writeKeyframes(write: Write, layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> | null
}

/**
 * A layer as the user sees it. All code that needs a layer's appearance, size or children uses this interface. It
 * therefore works the same for stored nodes, which implement the interface directly, and for layers inside instances.
 */
export interface Layer {
  /** "session:local", or "I…;…" for a layer inside an instance. */
  readonly id: string
  /** The stored node behind the layer. Inside an instance, that is the layer of the main component. */
  readonly node: DocNode
  /** The instance that contains the layer, or null outside instances. */
  readonly containingInstance: Layer | null
  /** Discards the layer's cached pixels, although none of its fields changed. Only for layers inside instances. */
  redraw?(): void
  readonly parent: Layer | null
  /** The layer's children as the user sees them, back to front. The children of an instance come from its component. */
  readonly children: readonly Layer[]
  /** Increases when any value of this layer or its descendants changes. */
  readonly rev: number
  /**
   * Returns the value of a field as the user sees it, in schema form, with defaults filled in. `size` and `transform`
   * are the recorded ones; `laid` has those computed by layout.
   */
  get<K extends keyof Fields>(field: K): Fields[K]
  /**
   * A record with all values that `get` returns, for reading many fields quickly. Absent fields aren't filled in with
   * default values. Null if the values must first be combined with variables, styles or overrides.
   */
  readonly visibleRecord?: Readonly<Partial<NodeChange>> | null
  /** The effect of animation on this layer; null or absent if it isn't animated at the moment. */
  readonly animationState?: AnimationState | null
  /** The fields that layout has read from `visibleRecord`, cached. */
  layoutFields?: LayoutFields | null
  readonly laid: LayoutResult
  /** Whether this layer is shared by all equal instances, and so has no position on a page. */
  readonly shared?: true
  /**
   * The real layer, if this object temporarily replaces it while a prototype animates a change. Nothing may be cached
   * for the replacement itself.
   */
  readonly animatedLayer?: Layer
  /**
   * Whether the layer's shadow has the shape of all the content that the layer shows, instead of the shape of the
   * layer's outline.
   */
  readonly castsContentShadow?: boolean
  /** Whether no instance shows this shared layer any more, so that everything cached for it can be freed. */
  readonly isDiscarded?: boolean
}
