import type { Box } from '../src/shared/geometry/matrix.ts'
import type { GUID, Matrix, NodeChange, NodeType, Vector } from '../src/shared/schema/index.ts'
import type { BoxFields } from './doc/box-fields.ts'
import type { DocNode } from './doc/node.ts'

export type { Box, GUID, Matrix, NodeChange, NodeType, Vector }

/** What a layer's fields are worth once absent ones stand for their defaults. */
export type Fields = Omit<NodeChange, Defaulted> & { [K in Defaulted]-?: NonNullable<NodeChange[K]> }

/** Fields that are never absent when read through a layer. */
export type Defaulted =
  | 'type'
  | 'name'
  | 'visible'
  | 'locked'
  | 'opacity'
  | 'transform'
  | 'size'
  | 'blendMode'
  | 'miterLimit'
  | 'stackPrimarySizing'
  | 'stackChildAlignSelf'
  | 'fontName'
  | 'fontSize'
  | 'lineHeight'
  | 'letterSpacing'
  | 'fillPaints'
  | 'strokePaints'
  | 'effects'

/** A layer's box after layout, in the space of its parent. The values are never changed in place. */
export interface Laid {
  readonly size: Vector
  readonly transform: Matrix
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
  /** What layout has read of `whole`. */
  boxed?: BoxFields | null
  readonly laid: Laid
  /** Stands for the same layer of all equal instances: it has no place of its own on a page. */
  readonly shared?: true
  /** The layer that this one shows for a moment, in another look: nothing is kept for it itself. */
  readonly standsFor?: Layer
  /** A shared layer that instances no longer show: what is kept for it can go. */
  readonly ended?: boolean
}
