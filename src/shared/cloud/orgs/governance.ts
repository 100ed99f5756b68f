/**
 * Operations that require the larger plan (`governancePlus`): policies that people must accept, expiry of guest access,
 * encryption keys, and the log of external programs.
 */
import { intlLocale, t } from '../../i18n/index.ts'
import {
  GUEST_EXPIRY_MAX_DAYS,
  isValidIdleTimeout,
  POLICY_TEXT_MAX,
  POLICY_TITLE_MAX,
  REQUIRES_GOVERNANCE_PLUS,
} from '../governance.ts'
import type {
  DeveloperLogPage,
  DeveloperLogQuery,
  EkmState,
  GovernanceOverview,
  OrgPolicy,
  PolicyInput,
} from './identity-records.ts'
import { createNetworkOperations } from './networks.ts'
import {
  DAY,
  logEvent,
  type OrgContext,
  orgEntity,
  personRefOf,
  refuse,
  requirePerson,
  userEntity,
} from './org-context.ts'
import { createIdpOperations } from './providers.ts'

/**
 * Builds the operations on one organisation's governance state as closures over a single
 * `orgContext`. They work directly on the shared `org.governance` object, and a few also change
 * `org.people` or `org.settings`; changes to the plan, policies, guests and encryption are logged.
 * `requirePlus` guards the operations that need the larger plan, and it is also handed to the
 * network and provider operations that are merged in. Key management ties the plan down: once it
 * is on, `setGovernancePlus` refuses to remove the plan.
 */
const LOG_DAYS: Record<string, number> = { LAST_24H: 1, LAST_7D: 7 }

/**
 * Both times are needed, because switching a policy off keeps its `enabledAt`. With `enabledAt`
 * 100 and `disabledAt` 200 the policy is off.
 */
const isEnabled = ({ enabledAt, disabledAt }: OrgPolicy) => enabledAt !== null && disabledAt === null

/** Returns a filter for values that start with one of the given prefixes. Without any prefix, every value passes. */
function createPrefixFilter(commaSeparatedPrefixes: string | undefined): (value: string | null) => boolean {
  // Empty pieces must go, because every string starts with an empty prefix. "CI, ,bot" becomes
  // `ci` and `bot`.
  const pieces = (commaSeparatedPrefixes ?? '')
    .split(',')
    .map((piece) => piece.trim().toLowerCase())
    .filter(Boolean)
  // A null value passes only when no prefix was given.
  return (value) =>
    pieces.length === 0 || (value !== null && pieces.some((piece) => value.toLowerCase().startsWith(piece)))
}

export const createGovernanceOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  // The closures below keep this reference, so `org.governance` must be changed in place. If it
  // were replaced by a new object, they would go on using the old one.
  const state = org.governance
  const requirePlus = () => {
    if (!state.governancePlus) refuse('forbidden', REQUIRES_GOVERNANCE_PLUS)
  }
  const tell = (type: string, details?: Record<string, unknown>) =>
    logEvent(orgContext, type, orgEntity(orgContext), details)
  const policyEntity = ({ id, title }: OrgPolicy) => ({ type: 'policy', id, name: title })
  // Returns the stored policy and not a copy, so callers change the state through it.
  const policyOf = (id: string): OrgPolicy =>
    state.policies.find((policy) => policy.id === id) ?? refuse('not-found', 'No such policy')

  const overview = (_org: string): GovernanceOverview => ({
    governancePlus: state.governancePlus,
    callerIp: state.callerIp,
    ipAllowlist: state.allowlist,
    networkRanges: state.networkRanges,
    policies: state.policies,
  })

  /** Replaces a session timeout that only the larger plan allows with the next longer timeout that all plans allow. */
  function lengthenTimeout(): void {
    // Null means that no timeout is set, so there is nothing to lengthen.
    const from = org.settings.idleSessionTimeoutHours
    if (from === null || isValidIdleTimeout(from, false)) return
    // Rounds up to whole hours and stays within 12 to 336: half an hour becomes 12, and 20.25
    // becomes 21.
    const to = Math.min(336, Math.max(12, Math.ceil(from)))
    org.settings = { ...org.settings, idleSessionTimeoutHours: to }
    tell('idle_timeout_setting_change', { setting: 'idleSessionTimeoutHours', from, to })
  }

  // Counts the files anew on each call, so the numbers can't drift from `state.files`. Leaving out
  // `file` omits the field, whereas null is passed on and means that no file was left to encrypt.
  const ekm = (file?: string | null): EkmState => ({
    ...state.ekm,
    files: state.files.length,
    encrypted: state.files.filter(({ encrypted }) => encrypted).length,
    ...(file !== undefined && { file }),
  })

  return {
    ...createNetworkOperations(orgContext, requirePlus),
    ...createIdpOperations(orgContext, requirePlus),
    overview,

    setGovernancePlus(id: string, on: boolean): GovernanceOverview {
      // Returning early keeps a repeated call from logging an event. It also means that a false
      // `on` further down is a real removal of the plan.
      if (on === state.governancePlus) return overview(id)
      if (!on && state.ekm.enabled)
        refuse('conflict', "Key management can't be turned off, so Zezarizeri+ can't be removed")
      state.governancePlus = on
      tell(`governance_plus_${on ? 'enable' : 'disable'}`)
      if (!on) lengthenTimeout()
      return overview(id)
    },

    policies: (_org: string): OrgPolicy[] => state.policies,

    createPolicy(_org: string, input: PolicyInput): OrgPolicy {
      requirePlus()
      const title = input.title.trim()
      const most = (max: number) => ({ n: max.toLocaleString(intlLocale()) })
      if (!title || title.length > POLICY_TITLE_MAX)
        refuse('invalid', t('The title is 1 to {n} characters', most(POLICY_TITLE_MAX)), { field: 'title' })
      // The text is trimmed only to detect blank input. Its full length counts towards the limit
      // and it is stored as typed, unlike the title, which is stored trimmed.
      if (!input.text.trim() || input.text.length > POLICY_TEXT_MAX)
        refuse('invalid', t('The text is 1 to {n} characters', most(POLICY_TEXT_MAX)), { field: 'text' })
      const createdAt = orgContext.now()
      // A new policy is in force at once, because `enabledAt` is set and `disabledAt` is null.
      // With two existing policies and a clock at 5000, the ID is `pol3-5000`.
      const policy: OrgPolicy = {
        id: `pol${state.policies.length + 1}-${createdAt}`,
        title,
        text: input.text,
        audience: input.audience,
        cadence: input.cadence,
        enabledAt: createdAt,
        disabledAt: null,
        createdBy: personRefOf(orgContext, orgContext.me),
        createdAt,
        acknowledgedCount: 0,
      }
      // Puts the newest policy first.
      state.policies.unshift(policy)
      logEvent(orgContext, 'policy_create', policyEntity(policy))
      return policy
    },

    setPolicyEnabled(_org: string, id: string, enabled: boolean): OrgPolicy {
      requirePlus()
      const policy = policyOf(id)
      // Without this check, repeating a call would overwrite the time of the actual change and log
      // it again.
      if (isEnabled(policy) === enabled) return policy
      const at = orgContext.now()
      // Agreements in `state.agreed` aren't touched, so people who accepted the policy before it
      // was switched off don't have to accept it again just because it is back on.
      Object.assign(policy, enabled ? { enabledAt: at, disabledAt: null } : { disabledAt: at })
      logEvent(orgContext, 'policy_update', policyEntity(policy), { enabled })
      return policy
    },

    /** Returns the policies that the acting user still has to accept. */
    pendingPolicies(_org: string): OrgPolicy[] {
      const { id, role } = requirePerson(orgContext, orgContext.me)
      const audience = role === 'guest' ? 'guests' : 'members'
      return state.policies.filter((policy) => {
        const agreedAt = state.agreed[policy.id]?.[id]
        // An agreement to a `once` policy holds for good. For other cadences it lapses after 365
        // days: one from 364 days ago still stands, one from exactly 365 days ago doesn't.
        const stands = agreedAt && (policy.cadence === 'once' || agreedAt > orgContext.now() - 365 * DAY)
        return isEnabled(policy) && !stands && ['everyone', audience].includes(policy.audience)
      })
    },

    acknowledgePolicy(_org: string, id: string): void {
      const policy = policyOf(id)
      const agreed = (state.agreed[id] ??= {})
      // Counts people and not agreements, so renewing a lapsed agreement only updates the time
      // below.
      if (!agreed[orgContext.me]) policy.acknowledgedCount++
      agreed[orgContext.me] = orgContext.now()
    },

    setGuestExpiration(_org: string, userIds: string[], expiresAt: number | null): void {
      requirePlus()
      const now = orgContext.now()
      // The condition is written as a negated range so that NaN is refused too. The present moment
      // is excluded, the upper limit is included, and null removes the date.
      if (expiresAt !== null && !(expiresAt > now && expiresAt <= now + GUEST_EXPIRY_MAX_DAYS * DAY))
        refuse('invalid', 'Choose a date in the future, within 10 years', { field: 'expiresAt' })
      const guests = org.people.filter(({ id, role }) => role === 'guest' && userIds.includes(id))
      // One ID that isn't a guest refuses the whole request before anyone is changed. The length
      // check covers an empty list, for which `some` finds nothing wrong.
      if (guests.length === 0 || userIds.some((id) => !guests.some((guest) => guest.id === id)))
        refuse('invalid', 'Only guests have an access expiration date', { field: 'userIds' })
      for (const guest of guests) {
        // A guest without the field counts as having no expiry, so clearing it again logs nothing.
        const from = guest.guestExpiresAt ?? null
        if (from === expiresAt) continue
        guest.guestExpiresAt = expiresAt
        logEvent(orgContext, 'org_user_guest_expiration_change', userEntity(guest), { from, to: expiresAt })
      }
    },

    ekm: (_org: string): EkmState => ekm(),

    enableEkm(_org: string, { source }: { source: string }): EkmState {
      requirePlus()
      if (state.ekm.enabled) refuse('conflict', 'Key management is already on')
      if (source !== 'managed') refuse('invalid', 'Only managed keys are available', { field: 'source' })
      state.ekm = { enabled: true, state: 'ok', checkedAt: orgContext.now() }
      tell('ekm_enable', { source })
      return ekm()
    },

    encryptNext(_org: string): EkmState {
      requirePlus()
      if (!state.ekm.enabled) refuse('conflict', 'Turn on key management first')
      // Encrypts one file per call, so callers repeat the call until `file` comes back as null.
      const file = state.files.find(({ encrypted }) => !encrypted)
      if (!file) return ekm(null)
      file.encrypted = true
      const { key, name } = file
      logEvent(orgContext, 'fig_file_encrypt', { type: 'file', id: key, name, key })
      return ekm(key)
    },

    developerLogs(_org: string, query: DeveloperLogQuery = {}): DeveloperLogPage {
      requirePlus()
      const [token, email, ip] = [query.token_name, query.user_email, query.ip_address].map(
        createPrefixFilter,
      )
      // A missing or unknown range means 30 days.
      const since = orgContext.now() - (LOG_DAYS[query.date_range ?? ''] ?? 30) * DAY
      // Only the query's token type and event source are lowercased, so they match entries that
      // hold these values in lower case. An entry whose timestamp can't be parsed is left out,
      // because NaN fails the comparison.
      const found = state.developerLogs.filter(
        ({ actor, context, action, timestamp }) =>
          token?.(actor.token_name) &&
          email?.(actor.user_email) &&
          ip?.(context.ip_address) &&
          (!query.token_type || actor.token_type === query.token_type.toLowerCase()) &&
          (!query.event_source || action.event_source === query.event_source.toLowerCase()) &&
          Date.parse(timestamp) >= since,
      )
      // The cursor is an offset into the filtered entries, written as a string. Anything that
      // isn't a number starts from the beginning.
      const start = Number(query.cursor ?? 0) || 0
      // Keeps the page size within 1 to 100. Cursor "25" with a limit of 500 gives entries 25 to
      // 124, and if exactly 125 were found, there is no further cursor.
      const end = start + Math.min(100, Math.max(1, query.limit ?? 25))
      const more = end < found.length
      return { items: found.slice(start, end), cursor: more ? String(end) : null, has_more: more }
    },
  }
}
