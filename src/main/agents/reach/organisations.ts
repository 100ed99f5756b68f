import { REACH_CAPABILITIES, type ReachCapability } from '../../../shared/agents/reach/access.ts'
import { isObject } from '../../../shared/json.ts'
import type { StoreClient } from '../../../shared/store/index.ts'
import type { PrivateFile } from '../private-file.ts'

/** ms that what organisations say counts. */
const TTL_MS = 60_000

export interface OrganisationsNeeds {
  orgs: Pick<StoreClient['orgs'], 'list' | 'get'>
  /** Who is signed in. */
  account(): string | null
  /** What was known last, for when nobody answers. */
  file: PrivateFile
  now?(): number
}

/** Whether each organisation turned AI off. */
type Known = Record<string, boolean>

/** What organisations keep their members' agents from: one that turned AI off lets them reach nothing beyond the file. */
export class OrganisationRules {
  readonly #needs: OrganisationsNeeds
  #read: { account: string; at: number; isOff: boolean } | null = null

  constructor(needs: OrganisationsNeeds) {
    this.#needs = needs
  }

  async forcedOff(): Promise<readonly ReachCapability[]> {
    const { account: who, now = Date.now } = this.#needs
    const account = who()
    if (account === null) return []
    if (this.#read?.account !== account || now() - this.#read.at >= TTL_MS)
      this.#read = { account, at: now(), isOff: await this.#isOff(account) }
    return this.#read.isOff ? REACH_CAPABILITIES : []
  }

  async #isOff(account: string): Promise<boolean> {
    const { orgs, file } = this.#needs
    const kept = await file.read().catch(() => ({}) as Record<string, unknown>)
    const known = (isObject(kept[account]) ? kept[account] : {}) as Known
    const list = await orgs.list().catch(() => null)
    if (!list) return Object.values(known).includes(true)
    const own = list.filter(({ role }) => role !== 'guest')
    const answers = await Promise.all(
      own.map(async ({ id }): Promise<[string, boolean]> => {
        const org = await orgs.get(id).catch(() => null)
        return [id, org ? org.settings?.aiEnabled === false : known[id] === true]
      }),
    )
    const next: Known = Object.fromEntries(answers)
    if (JSON.stringify(next) !== JSON.stringify(known))
      await file.change((now) => ({ ...now, [account]: next })).catch(() => {})
    return Object.values(next).includes(true)
  }
}
