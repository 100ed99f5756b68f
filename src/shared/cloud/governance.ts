/** Limits and labels of an organisation's settings, shared by the service, the store and the pages. */

const HOUR = 3_600_000
const DAY = 24 * HOUR

export const REQUIRES_GOVERNANCE_PLUS = 'Requires Zezarizeri+'

export const FILE_EXPORTING_LABEL = {
  all: 'Allow exporting by all viewers',
  guests_blocked: 'Prevent exporting by guest viewers',
  viewers_blocked: 'Prevent exporting for all viewers',
} as const
export type FileExporting = keyof typeof FILE_EXPORTING_LABEL

/** Hours without activity after which a user is logged out, unless the organisation sets another limit. */
export const IDLE_DEFAULT_HOURS = 336
export const IDLE_GOVERNANCE_MIN_HOURS = 0.25
const IDLE_MIN_HOURS = 12
export const IDLE_MAX_HOURS = 336

export const GUEST_EXPIRY_WARNING_MS = 14 * DAY
export const GUEST_EXPIRY_MAX_DAYS = 3650
export const LINK_EXPIRY_MAX_HOURS = 744
/**
 * How long a network range must be in testing before it can be enforced. During that time it only records
 * whom it would block.
 */
export const NETWORK_TESTING_MIN_MS = 24 * HOUR
export const ALLOWLIST_MAX = 200
export const AI_CREDITS_MAX = 10_000_000

export const POLICY_TITLE_MAX = 100
export const POLICY_TEXT_MAX = 20_000
export const POLICY_AUDIENCE_LABEL = {
  everyone: 'Members and guests',
  members: 'Members only',
  guests: 'Guests only',
} as const
export type PolicyAudience = keyof typeof POLICY_AUDIENCE_LABEL
export const POLICY_CADENCE_LABEL = { once: 'Once', yearly: 'Every year' } as const
export type PolicyCadence = keyof typeof POLICY_CADENCE_LABEL

export const IDP_PROVIDER_LABEL = {
  okta: 'Okta',
  entra: 'Microsoft Entra ID',
  google: 'Google Workspace',
  onelogin: 'OneLogin',
  other: 'Another provider',
} as const
export type IdpProvider = keyof typeof IDP_PROVIDER_LABEL

export const DATA_REGION_LABEL = { default: 'Default region', eu: 'European Union' } as const
export type DataRegion = keyof typeof DATA_REGION_LABEL

/** Start of the TXT record that proves who owns a domain. 32 hexadecimal digits follow. */
export const DOMAIN_TXT_PREFIX = 'mirelo-domain-verification='

export const PLAN_TOKEN_SCOPES = [
  'org:activity_log_read',
  'org:ai_usage_read',
  'org:library_analytics_read',
  'org:webhooks_write',
] as const
export type PlanTokenScope = (typeof PLAN_TOKEN_SCOPES)[number]

/** Whether a session timeout in hours is allowed. Null means the default timeout. */
export function isValidIdleTimeout(hours: number | null, hasGovernancePlus: boolean): boolean {
  if (hours === null) return true
  if (!Number.isFinite(hours) || hours > IDLE_MAX_HOURS) return false
  return hasGovernancePlus
    ? hours >= IDLE_GOVERNANCE_MIN_HOURS && Number.isInteger(hours * 4)
    : hours >= IDLE_MIN_HOURS && Number.isInteger(hours)
}

export const isValidLinkHours = (hours: number | null | undefined): boolean =>
  hours == null || (Number.isInteger(hours) && hours >= 1 && hours <= LINK_EXPIRY_MAX_HOURS)

/** Normalises a domain that was typed or copied from an address bar. Returns null if it isn't a domain. */
export function normalizeDomain(text: string): string | null {
  const domain = text
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\//, '')
    .replace(/\/+$/, '')
    .replace(/\.$/, '')
  const labels = domain.split('.')
  if (domain.length > 253 || labels.length < 2) return null
  return labels.every((label) => /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/.test(label)) ? domain : null
}

export const emailDomain = (email: string): string | null =>
  normalizeDomain(email.slice(email.lastIndexOf('@') + 1))
