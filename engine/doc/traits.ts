import { nodeIndexer } from '../../src/shared/schema/node-rows.ts'

/**
 * What few layers have and the engine looks for in all of them when a document opens. A node that is still encoded
 * knows which of these it surely lacks, so that the search doesn't decode it.
 */
export const Trait = {
  /** Its children may be painted in another order than they are stored in. */
  TURNED: 1,
  MASK: 2,
  /** An effect that shows what lies under the layer. */
  BACKDROP: 4,
  /** Chooses modes, defines properties, overrides a variable, came from a library or has a key in a component. */
  SHELVED: 8,
  /** Names another node, somewhere inside. */
  REFERS: 16,
  /** A paint with a picture, somewhere inside. */
  PICTURE: 32,
  /** Notes for developers. */
  NOTED: 64,
  /** Has interactions or begins a flow, itself or as an instance's change. */
  PROTOTYPED: 128,
  /** Export settings, its own or those that it gives a layer inside: as rare as notes, so they share the bit. */
  EXPORTED: 64,
} as const

const BY_FIELD: Partial<Record<string, number>> = {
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

export const indexNodes = nodeIndexer((owner, field, value) => {
  if (value !== undefined) return owner.name === 'Effect' && isBackdropType(value) ? Trait.BACKDROP : 0
  if (owner.name === 'Paint' && field.name === 'image') return Trait.PICTURE
  const own = owner.name === 'NodeChange' ? BY_FIELD[field.name] : undefined
  return (own ?? 0) | (field.type === 'GUID' ? Trait.REFERS : 0)
})
