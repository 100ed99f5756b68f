import type { ReachCapability, ReachPolicy } from '../../../shared/agents/reach/access.ts'
import { isRepoName, normalizeAllowedHost } from '../../../shared/agents/reach/hosts.ts'
import { REACH_MAX } from '../../../shared/agents/reach/limits.ts'
import {
  CLOSED_REACH_SETTINGS,
  isReachCapability,
  isReachPolicy,
  type ReachSettings,
  sanitizeAgentAccessSettings,
} from '../../../shared/agents/reach/settings.ts'
import { isObject } from '../../../shared/json.ts'
import { PrivateFile } from '../private-file.ts'

const MOST_TEXT = 1000

export interface AccessPatch {
  policies?: unknown
  allowedHosts?: string[]
  repos?: string[]
  folders?: string[]
}

/**
 * The user's settings for agents' access to data outside the open file. They are read again for each call, so a change
 * applies from the next call on.
 */
export class ReachSettingsFile {
  readonly #file: PrivateFile

  constructor(path: string) {
    this.#file = new PrivateFile(path, {
      isValid: isObject,
      empty: '{}',
      indent: 1,
      // if the file can't be read, turn everything off: the user may have done so before, and has to check the settings
      // again
      broken: JSON.stringify(CLOSED_REACH_SETTINGS, null, 1),
    })
  }

  get changed() {
    return this.#file.changed
  }

  /** Reads the settings to show them to the user. Throws if they can't be read. */
  read = async (): Promise<ReachSettings> => sanitizeAgentAccessSettings(await this.#file.read())

  /** Reads the settings that apply to an agent's call. If they can't be read, everything is turned off. */
  readForCall = (): Promise<ReachSettings> => this.read().catch(() => CLOSED_REACH_SETTINGS)

  async #changeCleaned(update: (now: ReachSettings) => ReachSettings): Promise<void> {
    await this.#file.change((now) => ({
      ...sanitizeAgentAccessSettings(update(sanitizeAgentAccessSettings(now))),
    }))
  }

  setPolicy = (capability: ReachCapability, policy: ReachPolicy): Promise<void> =>
    this.#changeCleaned((now) => ({ ...now, policies: { ...now.policies, [capability]: policy } }))

  addFolder = (folder: string): Promise<void> =>
    this.#changeCleaned((now) => ({
      ...now,
      files: { folders: [...new Set([...now.files.folders, folder])] },
    }))

  change({ policies, allowedHosts, repos, folders }: AccessPatch): Promise<void> {
    return this.#changeCleaned((now) => ({
      policies: { ...now.policies, ...cleanPolicies(policies) },
      web: {
        allowedHosts: allowedHosts
          ? withoutDuplicates(
              limitTexts(allowedHosts, REACH_MAX.allowedHosts).flatMap(
                (host) => normalizeAllowedHost(host) ?? [],
              ),
            )
          : now.web.allowedHosts,
      },
      github: {
        repos: repos
          ? withoutDuplicates(limitTexts(repos, REACH_MAX.repos).filter(isRepoName))
          : now.github.repos,
      },
      files: {
        folders: folders ? now.files.folders.filter((folder) => folders.includes(folder)) : now.files.folders,
      },
    }))
  }
}

const cleanPolicies = (given: unknown): Partial<ReachSettings['policies']> =>
  Object.fromEntries(
    Object.entries(isObject(given) ? given : {}).filter(
      ([id, policy]) => isReachCapability(id) && isReachPolicy(policy),
    ),
  )

const limitTexts = (list: readonly string[], maxCount: number): string[] =>
  list.slice(0, maxCount).filter(({ length }) => length > 0 && length <= MOST_TEXT)

/** Removes duplicates. Upper and lower case make no difference in names of hosts and repositories. */
const withoutDuplicates = (list: readonly string[]): string[] =>
  list.filter((text, at) => list.findIndex((each) => each.toLowerCase() === text.toLowerCase()) === at)
