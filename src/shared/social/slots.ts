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

export interface SlotData {
  role: string
  /** The component property that it is bound to: its name, "#" and its id. */
  property: string | null
  locked: boolean
  maxChars: number | null
}

/** Null for what is no slot. */
export function slotIn(record: unknown): SlotData | null {
  const { role, property, locked, maxChars } = (record ?? {}) as Partial<Record<keyof SlotData, unknown>>
  if (typeof role !== 'string' || !role) return null
  return {
    role: role.slice(0, 100),
    property: typeof property === 'string' ? property : null,
    locked: locked === true,
    maxChars: typeof maxChars === 'number' && maxChars > 0 ? maxChars : null,
  }
}
