/**
 * Labels and text formats of the admin console. The label tables contain English texts, which are translated when they
 * are shown.
 */
import type { NetworkState } from '../../shared/cloud/orgs/identity-records.ts'
import { SEAT_HINT, SEAT_LABEL } from '../../shared/cloud/orgs/labels.ts'
import type { OrgPerson, OrgRole, OrgSettings, Seat, SeatRule } from '../../shared/cloud/orgs/records.ts'
import { intlLocale, t, tp, tx } from '../../shared/i18n/index.ts'

export const AUTH_METHOD_LABEL: Record<OrgSettings['authMethod'], string> = {
  any: 'Members may log in with any method, including email and password',
  google: 'Members must log in with a Google account',
  saml: 'Members must log in with SAML SSO',
}
export const AUTH_METHOD_SHORT: Record<OrgSettings['authMethod'], string> = {
  any: 'Any method',
  google: 'Google account',
  saml: 'SAML SSO',
}
export const ROLE_LABEL: Record<OrgRole, string> = { admin: 'Admin', member: 'Member', guest: 'Guest' }
export const SEAT_APPROVAL_LABEL: Record<SeatRule, string> = {
  automatic: 'Approve automatically',
  admin: 'An admin decides',
}
/** Labels for the values of settings that offer a few choices. */
export const SETTING_LABEL = {
  teamCreation: { members: 'Every member', admins: 'Admins only' },
  guestMembership: {
    allowed: 'Members can invite guests',
    approval: 'An admin lets guests in',
    blocked: 'No guests',
  },
  passwordMode: { free: 'People choose them', generated: 'Only generated ones' },
  externalContent: { allowed: 'Allowed', restricted: 'Restricted' },
} as const
export const NETWORK_STATE_LABEL: Record<NetworkState, string> = {
  testing: 'Testing',
  enforced: 'Enforced',
  disabled: 'Disabled',
}
export const FILE_TYPE_LABEL = { design: 'Design', vidudo: 'VidUdo', slides: 'Slides', buzz: 'Buzz' } as const

/** Returns a seat's name with a short explanation, for menus in which an admin chooses a seat. */
export const seatLabelWithHint = (seat: Seat): string => `${seatLabel(seat)} — ${t(SEAT_HINT[seat])}`

export const seatLabel = (seat: Seat): string => tx('seat', SEAT_LABEL[seat])
export const roleLabel = (role: OrgRole): string => tx('role', ROLE_LABEL[role])
export const nameOf = ({ name, email }: { name: string | null; email: string }): string => name ?? email
export const personName = (people: readonly OrgPerson[] | undefined, id: string): string => {
  const person = people?.find((one) => one.id === id)
  return person ? nameOf(person) : ''
}

/** Converts a table of labels to the options of a select field, with translated texts. */
export const toOptions = <Key extends string>(labels: Record<Key, string>) =>
  (Object.keys(labels) as Key[]).map((value) => ({ value, label: t(labels[value]) }))

export const formatCount = (count: number): string => count.toLocaleString(intlLocale())

export function formatHours(hours: number): string {
  if (!Number.isInteger(hours)) return tp(Math.round(hours * 60), '{n} minute', '{n} minutes')
  return hours % 24 === 0 ? tp(hours / 24, '{n} day', '{n} days') : tp(hours, '{n} hour', '{n} hours')
}

/**
 * Parses a number in the format of the page's language. For example, "4,250" in English and "4.250" in Turkish both
 * give 4250. Returns NaN for any other text.
 */
export function parseLocaleNumber(text: string): number {
  const decimal = (1.5).toLocaleString(intlLocale()).charAt(1)
  const group = decimal === ',' ? '.' : ','
  const plain = text.replace(/\s/g, '')
  // accept group separators only before three digits. Otherwise "1,5", in which the comma is meant as a decimal
  // separator, would be read as 15
  const isNumber = new RegExp(`^-?(\\d+|\\d{1,3}(\\${group}\\d{3})+)?(\\${decimal}\\d+)?$`).test(plain)
  return isNumber && /\d/.test(plain) ? Number(plain.replaceAll(group, '').replace(decimal, '.')) : Number.NaN
}

/** Formats a number for an input field, without group separators. */
export const formatNumberField = (value: number): string =>
  value.toLocaleString(intlLocale(), { useGrouping: false, maximumFractionDigits: 6 })
