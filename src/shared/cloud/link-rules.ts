import type { OrgSettings } from './orgs/records.ts'

/** What an organisation asks of links through which people outside open its files. */
export type LinkRules = Pick<OrgSettings, 'publicLinks' | 'passwordRequired' | 'linkExpiryMaxHours'>

const HOUR = 3_600_000
/** ms by which the clock of whoever set a link's end may be ahead. */
const CLOCKS = 5 * 60_000

/** Why an organisation allows no such link; null where it does. */
export function linkFault(
  { publicLinks, passwordRequired, linkExpiryMaxHours: hours }: LinkRules,
  { hasPassword, endsAt }: { hasPassword: boolean; endsAt: number | null },
  now: number,
): string | null {
  if (!publicLinks) return 'This organization allows no public links'
  if (passwordRequired && !hasPassword) return 'This organization wants a password on public links'
  if (hours !== null && (endsAt === null || endsAt > now + hours * HOUR + CLOCKS))
    return 'This organization wants public links to end sooner'
  return null
}

const LETTERS = 16

/** A password that nobody has to think of. `random` gives so many letters and digits. */
export function newLinkPassword(random: (length: number) => string): string {
  for (;;) {
    const password = random(LETTERS)
    if (isGenerated(password)) return password
  }
}

/** Whether a password can come from there: words and patterns that people choose can't. */
export const isGenerated = (password: string): boolean =>
  password.length === LETTERS &&
  /^[0-9A-Za-z]+$/.test(password) &&
  /[a-z]/.test(password) &&
  /[A-Z]/.test(password) &&
  new Set(password.toLowerCase()).size >= LETTERS / 2 &&
  !/[a-z]{7}|[A-Z]{7}|\d{7}/.test(password)
