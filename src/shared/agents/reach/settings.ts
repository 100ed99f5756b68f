import { isObject } from '../../json.ts'
import { type AccessState, REACH_CAPABILITIES, type ReachCapability, type ReachPolicy } from './access.ts'
import { isRepoName } from './hosts.ts'
import { REACH_MAX } from './limits.ts'

export type ReachSettings = AccessState['settings']

const createPolicies = (policy: ReachPolicy) =>
  Object.fromEntries(REACH_CAPABILITIES.map((id) => [id, policy])) as ReachSettings['policies']

export const DEFAULT_REACH_SETTINGS: ReachSettings = {
  policies: createPolicies('ask'),
  web: { allowedHosts: [] },
  github: { repos: [] },
  files: { folders: [] },
}

/**
 * Settings that give agents no access. They are used if the stored settings can't be read, because the user may have
 * turned access off.
 */
export const CLOSED_REACH_SETTINGS: ReachSettings = {
  ...DEFAULT_REACH_SETTINGS,
  policies: createPolicies('off'),
}

export const isReachCapability = (value: unknown): value is ReachCapability =>
  REACH_CAPABILITIES.includes(value as ReachCapability)
export const isReachPolicy = (value: unknown): value is ReachPolicy =>
  value === 'off' || value === 'ask' || value === 'allow'

const filterTexts = (value: unknown, most: number, fits: (text: string) => boolean): string[] =>
  (Array.isArray(value) ? value : [])
    .filter((entry): entry is string => typeof entry === 'string' && fits(entry))
    .slice(0, most)

const memberOf = (value: unknown, name: string): unknown => (isObject(value) ? value[name] : undefined)

/** Returns valid settings. A missing policy gets its default, and an unknown one becomes "off". */
export function sanitizeAgentAccessSettings(value: unknown): ReachSettings {
  const policyOf = (id: ReachCapability): ReachPolicy => {
    const stored = memberOf(memberOf(value, 'policies'), id)
    if (stored === undefined) return DEFAULT_REACH_SETTINGS.policies[id]
    return isReachPolicy(stored) ? stored : 'off'
  }
  return {
    policies: Object.fromEntries(
      REACH_CAPABILITIES.map((id) => [id, policyOf(id)]),
    ) as ReachSettings['policies'],
    web: {
      allowedHosts: filterTexts(
        memberOf(memberOf(value, 'web'), 'allowedHosts'),
        REACH_MAX.allowedHosts,
        (host) => /^[a-z\d.[\]:-]+$/i.test(host),
      ),
    },
    github: { repos: filterTexts(memberOf(memberOf(value, 'github'), 'repos'), REACH_MAX.repos, isRepoName) },
    files: {
      folders: filterTexts(
        memberOf(memberOf(value, 'files'), 'folders'),
        REACH_MAX.folders,
        ({ length }) => length > 1,
      ),
    },
  }
}

/**
 * Returns the policy that applies. If an organisation has turned a capability off, the user's own choice is ignored.
 */
export const effectivePolicyOf = (
  { policies }: Pick<ReachSettings, 'policies'>,
  forcedOff: readonly ReachCapability[],
  capability: ReachCapability,
): ReachPolicy => (forcedOff.includes(capability) ? 'off' : policies[capability])
