import { createNodeIndexer } from '../../src/shared/schema/node-index.ts'

/**
 * Rare properties of nodes that the engine searches for when it opens a document, as bits. The document's index says
 * which of them each encoded node may have, so that the search only decodes these nodes.
 */
export const Trait = {
  /** The paint order of the node's children may differ from their stored order. */
  TURNED: 1,
  MASK: 2,
  /** An effect that depends on the content behind the layer, such as a background blur. */
  BACKDROP: 4,
  /**
   * The node has data for the document's registry of variables, styles and components: chosen variable modes, component
   * properties, an overridden variable, its origin in a library, or its key in a component.
   */
  SHELVED: 8,
  /** A reference to another node, in any field. */
  REFERS: 16,
  /** A paint with an image, in any field. */
  PICTURE: 32,
  /** Annotations for developers. */
  NOTED: 64,
  /** Prototype interactions or a starting point, on the node itself or in an instance's overrides. */
  PROTOTYPED: 128,
  /**
   * Export settings, on the node itself or in an instance's overrides. They are as rare as annotations, so both share a
   * bit.
   */
  EXPORTED: 64,
} as const

const TRAIT_BY_FIELD: Partial<Record<string, number>> = {
  stackReverseZIndex: Trait.TURNED,
  isSlotContent: Trait.TURNED,
  mask: Trait.MASK,
  variableModeBySetMap: Trait.SHELVED,
  componentPropDefs: Trait.SHELVED,
  sourceLibraryKey: Trait.SHELVED,
  layerKey: Trait.SHELVED,
  overriddenVariableId: Trait.SHELVED,
  annotations: Trait.NOTED,
  prototypeInteractions: Trait.PROTOTYPED,
  prototypeStartingPoint: Trait.PROTOTYPED,
  exportSettings: Trait.EXPORTED,
}

export const isBackdropType = (type: string | undefined) => type === 'BACKGROUND_BLUR' || type === 'GLASS'

export const indexEncodedNodes = createNodeIndexer((owner, field, value) => {
  if (value !== undefined) return owner.name === 'Effect' && isBackdropType(value) ? Trait.BACKDROP : 0
  if (owner.name === 'Paint' && field.name === 'image') return Trait.PICTURE
  const own = owner.name === 'NodeChange' ? TRAIT_BY_FIELD[field.name] : undefined
  return (own ?? 0) | (field.type === 'GUID' ? Trait.REFERS : 0)
})
