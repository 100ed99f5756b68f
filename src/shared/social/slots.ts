/** A template's layers that posts fill: what each is for, and how much it takes. */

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
  /** The component property that it is bound to: its name, "#" and its id. */
  property: string | null
  locked: boolean
  maxChars: number | null
}

/** Templates come with other people's libraries. */
const LONGEST = 500

/** Null for what is no slot. */
export function slotIn(record: unknown): SlotData | null {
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
