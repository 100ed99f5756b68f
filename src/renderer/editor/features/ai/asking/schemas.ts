/** JSON schemas for the answers of the models. */

const text = { type: 'string' }
/**
 * Describes an object with a single list called `name`. All members of an entry are required
 * unless `required` names fewer.
 */
const listOf = (name: string, members: Record<string, object>, required = Object.keys(members)) => ({
  type: 'object',
  required: [name],
  properties: { [name]: { type: 'array', items: { type: 'object', required, properties: members } } },
})

export const RENAME_SCHEMA = listOf('names', { id: text, name: text })
export const TEXTS_SCHEMA = listOf('texts', { id: text, characters: text })

/**
 * `as const` keeps the exact strings, so the type below and the schema's enum both follow from
 * this list.
 */
export const INTERACTION_ACTIONS = ['NAVIGATE', 'OVERLAY', 'CLOSE', 'BACK'] as const
export type InteractionAction = (typeof INTERACTION_ACTIONS)[number]
/**
 * `trigger` and `destinationId` may be missing, and a destination may also be null.
 */
export const INTERACTIONS_SCHEMA = listOf(
  'interactions',
  {
    sourceId: text,
    trigger: { enum: ['ON_CLICK'] },
    action: { enum: INTERACTION_ACTIONS },
    destinationId: { type: ['string', 'null'] },
  },
  ['sourceId', 'action'],
)
