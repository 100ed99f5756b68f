import { REACH_CAPABILITIES, type ReachCapability } from '../../../shared/agents/reach/access.ts'
import { isObject } from '../../../shared/json.ts'
import type { StoreClient } from '../../../shared/store/index.ts'
import type { PrivateFile } from '../private-file.ts'

/** How long the settings of organisations are reused before they are requested again, in ms. */
const TTL_MS = 60_000

export interface OrganisationsNeeds {
  orgs: Pick<StoreClient['orgs'], 'list' | 'get'>
  /** Returns the id of the signed-in user, or null. */
  account(): string | null
  /** Stores the last known settings, for when the service can't be reached. */
  file: PrivateFile
  now?(): number
}

/** Whether each organisation has turned off AI, by the organisation's id. */
type AiOffByOrganisation = Record<string, boolean>

/**
 * Finds out what the user's organisations forbid to agents. If one of them has turned off AI, agents can't access
 * anything outside the open file.
 */
export class OrganisationRules {
  readonly #needs: OrganisationsNeeds
  #read: { account: string; at: number; isOff: boolean } | null = null

  constructor(needs: OrganisationsNeeds) {
    this.#needs = needs
  }

  async fetchForbiddenCapabilities(): Promise<readonly ReachCapability[]> {
    const { account: who, now = Date.now } = this.#needs
    const account = who()
    if (account === null) return []
    if (this.#read?.account !== account || now() - this.#read.at >= TTL_MS)
      this.#read = { account, at: now(), isOff: await this.#isAiTurnedOff(account) }
    return this.#read.isOff ? REACH_CAPABILITIES : []
  }

  async #isAiTurnedOff(account: string): Promise<boolean> {
    const { orgs, file } = this.#needs
    const kept = await file.read().catch(() => ({}) as Record<string, unknown>)
    const known = (isObject(kept[account]) ? kept[account] : {}) as AiOffByOrganisation
    const list = await orgs.list().catch(() => null)
    if (!list) return Object.values(known).includes(true)
    const own = list.filter(({ role }) => role !== 'guest')
    const answers = await Promise.all(
      own.map(async ({ id }): Promise<[string, boolean]> => {
        const org = await orgs.get(id).catch(() => null)
        return [id, org ? org.settings?.aiEnabled === false : known[id] === true]
      }),
    )
    const next: AiOffByOrganisation = Object.fromEntries(answers)
    if (JSON.stringify(next) !== JSON.stringify(known))
      await file.change((now) => ({ ...now, [account]: next })).catch(() => {})
    return Object.values(next).includes(true)
  }
}
