import { QUOTAS, type QuotaKind } from '../../../shared/cloud/limits.ts'
import { formatBytes } from '../../transfers/texts.ts'

/** The limits that an operator can change for a single account, in the order of the menu. */
export const ACCOUNT_QUOTA_KINDS = [
  'storage_bytes',
  'shared_files',
  'uploads_per_day',
  'previews',
  'orgs_created',
  'invitations_per_day',
  'comments_per_minute',
  'rest_calls_per_day',
] as const satisfies readonly QuotaKind[]
export type AccountQuota = (typeof ACCOUNT_QUOTA_KINDS)[number]

export const QUOTA_LABEL: Record<AccountQuota, string> = {
  storage_bytes: 'Storage',
  shared_files: 'Shared files',
  uploads_per_day: 'Uploads a day',
  previews: 'Developer previews',
  orgs_created: 'Organizations',
  invitations_per_day: 'Invitations a day',
  comments_per_minute: 'Comments a minute',
  rest_calls_per_day: 'API calls a day',
}

export const DEFAULT_QUOTA_LIMITS: Record<AccountQuota, number> = QUOTAS

export const MB = 1_000_000
export const GB = 1000 * MB

export const isByteQuota = (kind: AccountQuota): boolean => kind === 'storage_bytes'

/** Returns the text to show in the input field for a limit. Storage is entered in megabytes. */
export const limitInputText = (kind: AccountQuota, limit: number): string =>
  String(isByteQuota(kind) ? Math.round(limit / MB) : limit)

/** Formats a limit for display, such as "5 GB". */
export const formatLimit = (kind: AccountQuota, limit: number): string =>
  isByteQuota(kind) ? formatBytes(limit) : String(limit)

const STORAGE: ReadonlySet<string> = new Set([
  'server_storage_bytes',
  'do_storage_bytes',
  'd1_storage_bytes',
  'r2_storage_bytes',
])
const UNITS: Readonly<Record<string, string>> = { do_duration_gbs: ' GB-s', workers_cpu_ms: ' ms' }

/** Formats how much of a resource the server has used, such as "1.50 GB" or "1.23M". */
export function formatResourceUsage(metric: string, amount: number): string {
  if (STORAGE.has(metric))
    return amount >= GB ? `${(amount / GB).toFixed(2)} GB` : `${Math.round(amount / MB)} MB`
  const unit = (Object.hasOwn(UNITS, metric) && UNITS[metric]) || ''
  const short = (by: number, digits: number, letter: string) =>
    `${Number((amount / by).toFixed(digits))}${letter}${unit}`
  if (amount >= 1e9) return short(1e9, 2, 'B')
  if (amount >= 1e6) return short(1e6, 2, 'M')
  if (amount >= 1000) return short(1000, 1, 'K')
  return `${Math.round(amount)}${unit}`
}
