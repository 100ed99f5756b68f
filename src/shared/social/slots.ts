/** Slots are the layers of a template that posts fill with their own texts and images. */

export const ROLE_LABEL = {
  headline: 'Headline',
  body: 'Body',
  cta: 'Call to action',
  label: 'Label',
  logo: 'Logo',
  picture: 'Picture',
  background: 'Background',
  accent: 'Accent',
} as const
export type SlotRole = keyof typeof ROLE_LABEL
export const SLOT_ROLES = Object.keys(ROLE_LABEL) as SlotRole[]
export const TEXT_ROLES = ['headline', 'body', 'cta', 'label'] as const satisfies readonly SlotRole[]
export type TextRole = (typeof TEXT_ROLES)[number]
export const isTextRole = (role: unknown): role is TextRole => TEXT_ROLES.some((each) => each === role)

export interface SlotData {
  role: SlotRole
  /** The component property that the slot is bound to. Consists of its name, "#" and its id. */
  property: string | null
  locked: boolean
  maxChars: number | null
}

/** Maximum length of a property's name. Templates may come from untrusted libraries, so it must be limited. */
const LONGEST = 500

/** Reads a slot from a stored record. Returns null if the record isn't a slot. */
export function parseSlot(record: unknown): SlotData | null {
  const { role, property, locked, maxChars } = (record ?? {}) as Partial<Record<keyof SlotData, unknown>>
  const known = SLOT_ROLES.find((each) => each === role)
  if (!known) return null
  return {
    role: known,
    property: typeof property === 'string' ? property.slice(0, LONGEST) : null,
    locked: locked === true,
    maxChars: typeof maxChars === 'number' && maxChars > 0 ? maxChars : null,
  }
}
