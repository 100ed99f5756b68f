/** Operations that restrict the IP addresses from which an organisation's content can be accessed. */
import { t } from '../../i18n/index.ts'
import { ALLOWLIST_MAX, NETWORK_TESTING_MIN_MS } from '../governance.ts'
import { normalizeCidr } from '../ip-addresses.ts'
import type { IpAllowlist, NetworkRange, NetworkState } from './identity-records.ts'
import { logEvent, type OrgContext, orgEntity, personRefOf, refuse } from './org-context.ts'

/**
 * Keeps two separate lists of IP ranges in the organisation's governance state: an allowlist that
 * is replaced as a whole, and network ranges that are added, moved between states and removed one
 * by one. Each operation first calls `requireGovernancePlus`, then normalises or looks up its
 * input, refuses what isn't allowed, and only then changes the state and logs events. A network
 * range starts in testing and has to spend a minimum time there before it can be enforced.
 */
export const createNetworkOperations = (orgContext: OrgContext, requireGovernancePlus: () => void) => {
  const { governance, identity } = orgContext.org
  const tell = (type: string, details: Record<string, unknown>) =>
    logEvent(orgContext, type, orgEntity(orgContext), details)
  const find = (id: string): NetworkRange =>
    governance.networkRanges.find((range) => range.id === id) ?? refuse('not-found', 'No such range')
  const enforced = () => governance.networkRanges.some(({ state }) => state === 'enforced')
  // Takes whether any range was enforced before a change, so callers must read `enforced()` before
  // they touch the list. With two enforced ranges, removing one logs nothing; removing the second
  // logs a change from true to false.
  const tellRestriction = (from: boolean) => {
    const to = enforced()
    if (from !== to) tell('ip_restriction_change', { from, to })
  }

  function readRanges(typed: readonly string[]): string[] {
    const ranges = typed.map((text) => {
      const range = normalizeCidr(text)
      const detail = { field: 'ranges', value: text }
      return (
        range ??
        refuse('invalid', t('"{typed}" isn\'t an IP address or range', { typed: text.trim() }), detail)
      )
    })
    // Duplicates are removed after normalising, so two spellings of the same range become one
    // entry and the maximum counts distinct ranges.
    return [...new Set(ranges)]
  }

  return {
    setIpAllowlist(_org: string, input: { enabled: boolean; ranges: string[] }): IpAllowlist {
      requireGovernancePlus()
      const before = governance.allowlist
      const ranges = readRanges(input.ranges)
      if (ranges.length > ALLOWLIST_MAX) refuse('invalid', 'Add at most 200 IP addresses and ranges')
      if (input.enabled && ranges.length === 0) refuse('invalid', 'Add at least one IP address or range')
      // `every` is true for an empty list, hence the check that there is a domain at all. The
      // proof is required only when the allowlist is being turned on, so one that is already on
      // stays editable.
      const proven = identity.domains.length > 0 && identity.domains.every(({ verified }) => verified)
      if (input.enabled && !before.enabled && !proven)
        refuse('conflict', 'Verify every domain of the organization before turning on the IP allowlist', {
          code: 'domain_unverified',
        })
      for (const { cidr } of before.ranges)
        if (!ranges.includes(cidr)) tell('ip_allowlist_range_delete', { range: cidr })
      let added = 0
      const next = ranges.map((cidr) => {
        // A range that was already listed keeps its id, creation time and creator.
        const kept = before.ranges.find((range) => range.cidr === cidr)
        if (kept) return kept
        tell('ip_allowlist_range_create', { range: cidr })
        const createdAt = orgContext.now()
        // The counter tells apart ranges added in the same millisecond, as in `ip1000-0` and
        // `ip1000-1`.
        return {
          id: `ip${createdAt}-${added++}`,
          cidr,
          createdAt,
          createdBy: personRefOf(orgContext, orgContext.me),
        }
      })
      if (before.enabled !== input.enabled)
        tell('ip_allowlist_setting_change', { from: before.enabled, to: input.enabled })
      governance.allowlist = { enabled: input.enabled, ranges: next }
      return governance.allowlist
    },

    addNetworkRange(_org: string, typed: string): NetworkRange {
      requireGovernancePlus()
      const cidr =
        normalizeCidr(typed, 'network') ??
        refuse('invalid', 'Use an IPv4 range of /16 or narrower, or an IPv6 range of /32 or narrower', {
          field: 'cidr',
        })
      if (governance.networkRanges.some((range) => range.cidr === cidr))
        refuse('conflict', t('{cidr} is already in the list', { cidr }))
      const createdAt = orgContext.now()
      const range: NetworkRange = {
        id: `net${governance.networkRanges.length + 1}-${createdAt}`,
        cidr,
        createdAt,
        createdBy: personRefOf(orgContext, orgContext.me),
        state: 'testing',
        wouldBlock7d: (cidr.length * 7) % 5,
        testingSince: createdAt,
      }
      governance.networkRanges.push(range)
      tell('network_access_restriction_range_create', { range: cidr, state: 'testing' })
      return range
    },

    setNetworkRange(_org: string, id: string, to: NetworkState): NetworkRange {
      requireGovernancePlus()
      const range = find(id)
      const from = range.state
      // Returning early also keeps `testingSince`, so setting testing again doesn't restart the
      // wait.
      if (from === to) return range
      if (to === 'enforced') {
        // Any state other than testing gives null and is refused, so enforcement is reached only
        // through testing. A range whose time is exactly up passes.
        const since = from === 'testing' ? (range.testingSince ?? range.createdAt) : null
        const enforceableAt = since === null ? null : since + NETWORK_TESTING_MIN_MS
        if (enforceableAt === null || enforceableAt > orgContext.now())
          refuse('conflict', 'A range is enforced after at least 24 hours in testing', {
            code: 'conflict',
            field: 'state',
            enforceableAt,
          })
      }
      const restricted = enforced()
      range.state = to
      // Each return to testing starts the wait anew.
      range.testingSince = to === 'testing' ? orgContext.now() : null
      tell('network_access_restriction_range_update', { range: range.cidr, from, to })
      tellRestriction(restricted)
      return range
    },

    removeNetworkRange(_org: string, id: string): void {
      requireGovernancePlus()
      const range = find(id)
      const restricted = enforced()
      governance.networkRanges = governance.networkRanges.filter((one) => one !== range)
      tell('network_access_restriction_range_delete', { range: range.cidr, state: range.state })
      tellRestriction(restricted)
    },
  }
}
