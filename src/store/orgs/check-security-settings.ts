/*
 * Builds request values out of untyped page input, copying just the fields it knows, so extra
 * properties are left out. Required fields that are missing or malformed throw a `StoreError` that
 * names the field. Optional provider fields with an unusable type are dropped without an error,
 * while log filters are cut or clamped and never rejected. The functions keep no state, and the
 * check for named providers builds on the plain one.
 */
import {
  IDP_PROVIDER_LABEL,
  normalizeDomain,
  POLICY_AUDIENCE_LABEL,
  POLICY_CADENCE_LABEL,
  POLICY_TEXT_MAX,
  POLICY_TITLE_MAX,
} from '../../shared/cloud/governance.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { StoreError } from '../../shared/store/index.ts'

/**
 * Functions that check an organisation's login and security settings from a page, before they are sent to the service.
 */

export const invalidFieldError = (field: string, message: string) =>
  new StoreError('invalid', message, { code: 'invalid', field })

const TEXT_LIMITS = {
  metadataUrl: 2048,
  metadataXml: 1_000_000,
  idpEntityId: 1024,
  ssoUrl: 2048,
  certificate: 100_000,
} as const
const LONGEST_IDP_NAME = 100

export function parseProviderSettings(value: unknown): Record<string, string> {
  const input = isObject(value) ? value : {}
  const { provider, signing } = input
  // `Object.hasOwn` accepts just the table's own keys; with `in`, an inherited name such as
  // 'toString' would pass.
  if (typeof provider !== 'string' || !Object.hasOwn(IDP_PROVIDER_LABEL, provider))
    throw invalidFieldError('provider', t('Choose an identity provider'))
  const body: Record<string, string> = { provider }
  for (const [field, longest] of Object.entries(TEXT_LIMITS)) {
    const text = input[field]
    // An empty or non-text field is left out of the body, not sent as an empty string.
    if (typeof text !== 'string' || text === '') continue
    // reject a text that is too long instead of shortening it: half a certificate is useless
    if (text.length > longest) throw invalidFieldError(field, t('That is too long'))
    body[field] = text
  }
  if (signing === 'assertion' || signing === 'assertion_or_response') body.signing = signing
  return body
}

/**
 * Checks the settings of an identity provider with a name, of which an organisation can have several. To rename an
 * existing provider, the name alone is enough.
 */
export function parseNamedProvider(value: unknown, isExisting: boolean): Record<string, string> {
  const input = isObject(value) ? value : {}
  const name = typeof input.name === 'string' ? input.name.trim().slice(0, LONGEST_IDP_NAME) : undefined
  // A bare name counts as a rename only if `provider` is undefined: { name: ' Main ' } gives {
  // name: 'Main' }. A `provider` of null goes on to the full check and fails there.
  if (isExisting && input.provider === undefined && name !== undefined) return { name }
  return { ...parseProviderSettings(input), ...(name !== undefined && { name }) }
}

export function parseDomain(value: unknown): string {
  const domain = typeof value === 'string' ? normalizeDomain(value) : null
  if (domain === null) throw invalidFieldError('domain', t('Enter a domain like example.com'))
  return domain
}

export function parsePolicy(value: unknown) {
  const input = isObject(value) ? value : {}
  // Non-text becomes '', so missing and blank values fail the same checks below, and the length
  // limits count trimmed text.
  const [title, text] = [input.title, input.text].map((each) => (typeof each === 'string' ? each.trim() : ''))
  const { audience, cadence } = input
  const isKey = <Labels extends object>(labels: Labels, key: unknown): key is keyof Labels & string =>
    typeof key === 'string' && Object.hasOwn(labels, key)
  if (!title || title.length > POLICY_TITLE_MAX) throw invalidFieldError('title', t('Enter a title'))
  if (!text || text.length > POLICY_TEXT_MAX) throw invalidFieldError('text', t("Enter the policy's text"))
  if (!isKey(POLICY_AUDIENCE_LABEL, audience)) throw invalidFieldError('audience', t('Choose who must agree'))
  if (!isKey(POLICY_CADENCE_LABEL, cadence)) throw invalidFieldError('cadence', t('Choose how often'))
  return { title, text, audience, cadence }
}

const LOG_FILTERS = [
  'token_name',
  'user_email',
  'ip_address',
  'token_type',
  'event_source',
  'date_range',
  'cursor',
]
const LONGEST_FILTER = 512
const MOST_LOGS = 100

export function toLogQuery(value: unknown): Record<string, string> {
  const input = isObject(value) ? value : {}
  const query: Record<string, string> = {}
  for (const name of LOG_FILTERS) {
    const text = input[name]
    if (typeof text === 'string' && text) query[name] = text.slice(0, LONGEST_FILTER)
  }
  // A limit sent as text is left out. Numbers are rounded down and kept within 1 to 100: 250.7
  // gives '100', and 0 gives '1'.
  if (Number.isFinite(input.limit))
    query.limit = String(Math.max(1, Math.min(MOST_LOGS, Math.floor(input.limit as number))))
  return query
}
