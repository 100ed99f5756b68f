import { t, tp } from '../../shared/i18n/index.ts'
import { isStoreError, StoreError, type StoreErrorCode } from '../../shared/store/index.ts'
import { createServerBusyError, isErrorPage, parseJsonObject } from './retry.ts'

/** Error codes with which an organisation's rules refuse a request. */
const ORG_RULE_CODES: ReadonlySet<unknown> = new Set([
  'two_factor_required',
  'ip_restricted',
  'policy_required',
  'guest_expired',
  'place_closed',
  'network_restricted',
  'key_unavailable',
  'export_restricted',
  'governance_plus_required',
])
/**
 * The codes in `ORG_RULE_CODES` that refuse only a single action, such as an export. All other codes close the whole
 * file.
 */
const SINGLE_ACTION_CODES: ReadonlySet<unknown> = new Set(['export_restricted', 'governance_plus_required'])

export const closesFile = (code: unknown): boolean =>
  ORG_RULE_CODES.has(code) && !SINGLE_ACTION_CODES.has(code)

/**
 * Maximum length of an error response that is shown to the user if it isn't JSON, in characters. A longer text is
 * hardly meant for users.
 */
const MAX_MESSAGE_LENGTH = 200

/** Error code and default message for each HTTP status. */
const BY_STATUS: Record<number, [code: StoreErrorCode, fallback: () => string]> = {
  403: ['forbidden', () => t("You don't have access")],
  404: ['not-found', () => t('Not found')],
  409: ['conflict', () => t('That changed meanwhile')],
  410: ['not-found', () => t('This link has expired')],
  413: ['too-large', () => t('That is too large')],
}

/** Converts an error response of the service into a `StoreError` with a message for the user. */
export async function errorFromResponse(response: Response): Promise<StoreError> {
  const { status } = response
  const text = await response.text().catch(() => '')
  const body = parseJsonObject(text)
  if (!body && isErrorPage(text)) return createServerBusyError(status, text)
  const { error, ...rest } = body ?? {}
  const detail = typeof rest.code === 'string' ? rest : undefined
  const code = detail?.code
  const said = typeof error === 'string' ? error : text
  const message = body || said.length <= MAX_MESSAGE_LENGTH ? said : ''
  const fail = (kind: StoreErrorCode, sentence: string) => new StoreError(kind, sentence, detail)

  if (status === 404 && (code === 'no_snapshot' || text.trim() === 'no snapshot yet'))
    return new StoreError('unavailable', t('This file is still being uploaded. Try again in a moment.'), {
      ...detail,
      code: 'no_snapshot',
    })
  if (status === 401) {
    if (code === 'idle_timeout') return fail('forbidden', t('You were logged out because you were inactive.'))
    if (code === 'login_required') return fail('forbidden', t('Log in to do this.'))
    return fail('forbidden', t('Your session expired. Log in again.'))
  }
  if (code === 'quota_exceeded' && typeof rest.kind === 'string')
    return fail(
      status === 413 ? 'too-large' : 'forbidden',
      (rest.ofOwner ? ownerQuotaMessage(rest.kind, Number(rest.limit)) : undefined) ??
        quotaMessage(rest.kind, Number(rest.limit), Number(rest.left ?? 0)) ??
        message,
    )
  if (code === 'account_suspended') return fail('forbidden', t('Your account is suspended.'))
  if (code === 'capacity_reached') return fail('unavailable', message)
  if (ORG_RULE_CODES.has(code) && (status === 403 || status === 503))
    return fail(code === 'key_unavailable' ? 'unavailable' : 'forbidden', message || BY_STATUS[403]![1]())
  const known = BY_STATUS[status]
  if (known)
    return new StoreError(
      known[0],
      message || known[1](),
      detail ?? (status === 410 ? { code: 'gone' } : undefined),
    )
  // such failures are temporary, so the same request may succeed later
  if (status >= 500 || status === 429 || status === 408)
    return createServerBusyError(status, null, code as string | undefined)
  return fail('invalid', message || t('The server said {status}', { status }))
}

/** Returns the service's own error code, which is more specific than that of the `StoreError`. */
export const refusalCode = (error: unknown): string | undefined =>
  isStoreError(error) ? (error.detail as { code?: string } | undefined)?.code : undefined

/** Returns the message that tells the user why a transfer failed. Unknown errors count as connection problems. */
export const transferErrorMessage = (error: unknown): string =>
  isStoreError(error) ? error.message : t("Couldn't reach the server. Check your connection and try again.")

/**
 * Returns the message that the account of the file's owner has reached a limit. Only the owner can do something about
 * it. Undefined for other kinds of limits.
 */
function ownerQuotaMessage(kind: string, limit: number): string | undefined {
  if (kind === 'storage_bytes')
    return t('The file owner’s {limit} of server storage are used up. Ask them to make room.', {
      limit: formatBytes(limit),
    })
  if (kind === 'shared_files')
    return t('The file owner has reached the limit of {limit} files on the server. Ask them to make room.', {
      limit,
    })
}

/**
 * Returns the message that the user's own account has reached a limit. `remainingToday` is how much the user can still
 * use today. Undefined for unknown kinds of limits.
 */
export function quotaMessage(kind: string, limit: number, remainingToday = 0): string | undefined {
  switch (kind) {
    case 'shared_files':
      return t(
        "You've reached the limit of {limit} files on the server. Delete or stop sharing a file to add another.",
        { limit },
      )
    case 'storage_bytes':
      return t("You've used your {limit} of server storage. Delete files or previews you no longer need.", {
        limit: formatBytes(limit),
      })
    case 'uploads_per_day':
      return t("You've reached today's limit of {limit} uploads. Try again tomorrow.", { limit })
    case 'previews':
      return t('You can have at most {limit} developer previews. Unpublish one first.', { limit })
    case 'orgs_created':
      return t('You can create at most {limit} organizations.', { limit })
    case 'invitations_per_day':
      if (remainingToday > 0)
        return tp(
          remainingToday,
          'You can invite {n} more person today. Nobody was invited yet.',
          'You can invite {n} more people today. Nobody was invited yet.',
        )
      return t(
        "You've reached today's limit of {limit} invitations. Try again tomorrow, or ask whoever runs the server to raise it.",
        { limit },
      )
    case 'comments_per_minute':
      return t("You're commenting too fast. Wait a minute and try again.")
    case 'rest_calls_per_day':
      return t("You've reached today's limit of {limit} API calls.", { limit })
    case 'signups_per_ip_per_day':
    case 'signups_per_day':
      return t('Too many new accounts were created today. Try again tomorrow.')
    case 'server_storage_bytes':
      return t('The server is out of storage. Try again later.')
  }
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

function formatBytes(bytes: number): string {
  const unit = Math.min(UNITS.length - 1, Math.floor(Math.log10(Math.max(1, bytes)) / 3))
  return `${Number((bytes / 1000 ** unit).toFixed(1))} ${UNITS[unit]}`
}
