import type { Answered } from '../src/shared/document/index.ts'
import type { Box } from '../src/shared/geometry/matrix.ts'
import type { Color, GUID, Matrix, NodeChange, NodeType, Vector } from '../src/shared/schema/index.ts'
import type { BoxFields } from './doc/box-fields.ts'
import type { DocNode } from './doc/node.ts'
import type { Write } from './steps/write.ts'

export type { Box, GUID, Matrix, NodeChange, NodeType, Vector }

/** What a layer's fields are worth once absent ones stand for their defaults. */
export type Fields = Omit<NodeChange, Answered> & { [K in Answered]-?: NonNullable<NodeChange[K]> }

/** A layer's box after layout, in the space of its parent. The values are never changed in place. */
export interface Laid {
  readonly size: Vector
  readonly transform: Matrix
}

/** A letter, a word or a line of a text that moves by itself. */
export interface ElementPose {
  /** Its characters. */
  from: number
  to: number
  /** Where it rests, in the layer's space. */
  box: Box
  /** In the layer's space, from where it rests. */
  matrix: Matrix
  opacity: number
  /** In place of the fills' own, by their places. */
  colors: readonly (Color | null)[] | null
  /** It ends at where it rests. */
  clips: boolean
}

/** What a time of the timeline makes of a layer. */
export interface Posed {
  /** Laid over everything else that the layer shows. */
  readonly fields: Partial<Fields> | null
  /** Where layout puts it. */
  rest: Matrix
  /** Its size at rest, while motion gives it another: its children were recorded in that. */
  readonly space: Vector | null
  /** Null for layers that move as one. */
  readonly elements: readonly ElementPose[] | null
  /** Where it shows when layout puts it there. */
  placed(rest: Matrix, size: Vector): Matrix
}

/** A design that shows at a time, for those who write layers in it. */
export interface Posing {
  /** Whether layers show at that time now: while commands write, they are as the document has them. */
  readonly shows: boolean
  /** That time. */
  readonly timeUs: number
  /** The design that does. */
  readonly design: DocNode | null
  /** Brings layers to that time once they changed, or off it for those who write by the document itself. */
  follow(changed: boolean): void
  /**
   * Brings what instances show to that time, in the sizes that they have by now; `resized`: some may have another one.
   * Answers whether any looks different.
   */
  playInstances(resized: boolean): boolean
  /** Runs with all layers as the document has them. */
  atRest<T>(fn: () => T): T
  /** Runs writes that go by what people see, as their hands do. */
  asShown<T>(fn: () => T): T
  /** A call's own write: at rest, unless it goes by what people see. */
  inCall<T>(fn: () => T): T
  /** Layers stay as the document has them until this write is over. */
  restDuring(write: Write): void
  /** Whether a hand that pulls at a layer's box scales it by keyframes: groups and vectors have no size to animate. */
  scales(layer: DocNode): boolean
  /** Another document came in. */
  forget(): void
  /** What is left of a hand's write once keyframes have taken their part; null when it isn't about motion. */
  divert(write: Write, layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> | null
}

/**
 * One layer as it is shown. Everything that needs a look, a size or a child reads through this, so that
 * layers inside instances need no second code. A stored node is its own simplest layer.
 */
export interface Layer {
  /** "s:l", or "I…;…" inside an instance. */
  readonly id: string
  /** The stored record that is shown: inside an instance, the layer of the main component. */
  readonly node: DocNode
  /** The instance around it, null outside instances. */
  readonly holder: Layer | null
  /** Inside instances: pictures of it are old, though nothing of it changed. */
  redraw?(): void
  readonly parent: Layer | null
  /** As shown, back to front. */
  readonly children: readonly Layer[]
  /** Rises when any value in this layer or below it changes. */
  readonly rev: number
  /** The effective value in schema form, with the default filled in; `size` and `transform` as recorded. */
  get<K extends keyof Fields>(field: K): Fields[K]
  /**
   * One record with all that `get` answers, absent fields absent: quicker for who reads many. Null while a view lies
   * over the stored one.
   */
  readonly whole?: Readonly<Partial<NodeChange>> | null
  /** While its design shows at a time of its timeline and something moves the layer. */
  readonly posed?: Posed | null
  /** What layout has read of `whole`. */
  boxed?: BoxFields | null
  readonly laid: Laid
  /** Stands for the same layer of all equal instances: it has no place of its own on a page. */
  readonly shared?: true
  /** The layer that this one shows for a moment, in another look: nothing is kept for it itself. */
  readonly standsFor?: Layer
  /** Its shadow is that of all that it shows, whatever its fill. */
  readonly castsPicture?: boolean
  /** A shared layer that instances no longer show: what is kept for it can go. */
  readonly ended?: boolean
}
