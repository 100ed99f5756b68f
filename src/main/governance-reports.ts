import { isHtmlResponse } from '../shared/cloud/responses.ts'
import { organisationSpaceOf } from '../shared/store/records.ts'
import type { Account } from './account/account.ts'
import type { Platform } from './platform/types.ts'
import type { StoreHost } from './store-host.ts'
import { waitAtMost } from './wait-at-most.ts'

/** When this many tool calls wait to be reported to an organisation, they are sent at once instead of by the timer. */
const FLUSH_AT_CALLS = 50
const FLUSH_MS = 60_000
const MAX_PER_POST = 100
/**
 * Maximum number of tool calls per organisation that wait to be reported while the service can't be reached. The oldest
 * are dropped first.
 */
const MAX_WAITING_CALLS = 10_000
/** How long to remember which organisation a file belongs to, in ms. */
const ORG_FRESH_MS = 60_000
const MAX_PROMPT_CHARS = 20_000
const QUIT_DRAIN_MS = 2000
const POST_TIMEOUT_MS = 10_000

interface ReportedCall {
  tool: string
  fileKey: string
  at: number
}

/** The organisation that a shared file belongs to. */
export interface OrganisationFile {
  orgId: string
  /** The file's key at the cloud service, which can differ from its key on this device. */
  key: string
}

export interface ReportsHost {
  /** Returns the id of the signed-in user, or null. */
  account(): string | null
  placeOf(fileKey: string): Promise<OrganisationFile | null>
  /** Whether the organisation collects the prompts that its members send to AI. */
  collectsPrompts(orgId: string): Promise<boolean>
  /** Sends a report to the cloud service. Throws only if a later attempt may succeed. */
  post(path: string, body: unknown): Promise<unknown>
  now?: () => number
}

/**
 * Reports to organisations which tools agents call in their files, and which prompts users send to AI there. Runs in
 * the background and never throws.
 */
export class GovernanceReports {
  /**
   * Tool calls that wait to be reported, by account and organisation. They are sent only while the account that made
   * them is signed in.
   */
  #batches = new Map<string, { account: string; orgId: string; calls: ReportedCall[] }>()
  #timer: NodeJS.Timeout | undefined
  readonly #places = new Map<string, { place: OrganisationFile | null; at: number }>()
  readonly #inflight = new Set<Promise<unknown>>()
  readonly #now: () => number

  constructor(private readonly host: ReportsHost) {
    this.#now = host.now ?? Date.now
  }

  addToolCall(fileKey: string | null, tool: string): void {
    const account = this.host.account()
    if (!fileKey || !account) return
    const at = this.#now()
    this.#run(async () => {
      const place = await this.#placeOf(account, fileKey)
      if (!place) return
      const waiting = this.#addToBatch(account, place.orgId, [{ tool, fileKey: place.key, at }])
      // `===` instead of `>=`, because further calls must not each cause an attempt while the service can't be reached:
      // the timer tries again
      if (waiting === FLUSH_AT_CALLS) await this.flush()
    })
  }

  /** Adds tool calls to an organisation's batch, and returns the number of calls in the batch. */
  #addToBatch(account: string, orgId: string, calls: readonly ReportedCall[]): number {
    const id = `${account}\n${orgId}`
    const batch = this.#batches.get(id) ?? { account, orgId, calls: [] }
    this.#batches.set(id, batch)
    batch.calls = [...batch.calls, ...calls].slice(-MAX_WAITING_CALLS)
    this.#timer ??= setTimeout(() => void this.flush(), FLUSH_MS).unref()
    return batch.calls.length
  }

  sendPromptIfCollected(fileKey: string | null, text: string, feature: string): void {
    const account = this.host.account()
    if (!fileKey || !text.trim() || !account) return
    const at = this.#now()
    this.#run(async () => {
      const place = await this.#placeOf(account, fileKey)
      // prompts are private: send them only if the organisation has turned on their collection
      if (!place || !(await this.host.collectsPrompts(place.orgId))) return
      if (this.host.account() !== account) return
      const prompt = { fileKey: place.key, text: text.slice(0, MAX_PROMPT_CHARS), feature, at }
      await this.host.post(`/orgs/${encodeURIComponent(place.orgId)}/discovery/ai-prompt`, prompt)
    })
  }

  #run(work: () => Promise<void>): void {
    const running = work().catch(() => {})
    this.#inflight.add(running)
    void running.then(() => this.#inflight.delete(running))
  }

  async #placeOf(account: string, fileKey: string): Promise<OrganisationFile | null> {
    const id = `${account}\n${fileKey}`
    const known = this.#places.get(id)
    if (known && this.#now() - known.at < ORG_FRESH_MS) return known.place
    const place = await this.host.placeOf(fileKey).catch(() => null)
    this.#places.set(id, { place, at: this.#now() })
    return place
  }

  /**
   * Reports the waiting tool calls of the signed-in account. Calls of other accounts, and calls that couldn't be sent,
   * keep waiting.
   */
  async flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const batches = [...this.#batches.values()]
    this.#batches = new Map()
    await Promise.all(
      batches.map(async ({ account, orgId, calls }) => {
        for (let from = 0; from < calls.length; from += MAX_PER_POST) {
          const path = `/orgs/${encodeURIComponent(orgId)}/developer-logs/mcp`
          const send = () => this.host.post(path, { calls: calls.slice(from, from + MAX_PER_POST) })
          const isSent =
            this.host.account() === account &&
            (await send().then(
              () => true,
              () => false,
            ))
          if (!isSent) return void this.#addToBatch(account, orgId, calls.slice(from))
        }
      }),
    )
  }

  /** Sends all waiting calls, including those whose organisation is still being looked up. */
  async flushPending(): Promise<void> {
    await Promise.all(this.#inflight)
    await this.flush()
  }
}

let currentReports: GovernanceReports | null = null

function setGovernanceReports(reports: GovernanceReports | null): void {
  currentReports = reports
}

export const reportMcpCall = (fileKey: string | null, tool: string): void =>
  currentReports?.addToolCall(fileKey, tool)

/**
 * Reports a prompt that the user has sent to AI. `feature` names the part of the application, such as "agents_chat".
 */
export const reportAiPrompt = (fileKey: string | null, text: string, feature: string): void =>
  currentReports?.sendPromptIfCollected(fileKey, text, feature)

async function drainGovernanceReports(): Promise<void> {
  await currentReports?.flushPending()
}

export async function drainGovernanceReportsWithin(ms = QUIT_DRAIN_MS): Promise<void> {
  await waitAtMost(drainGovernanceReports(), ms)
}

export function initGovernanceReports({
  account,
  store,
  platform,
}: {
  account: Account
  store: StoreHost
  platform: Platform
}): void {
  const reports = new GovernanceReports({
    account: () => account.session?.user.id ?? null,
    async placeOf(fileKey) {
      const { workspace } = store.client
      const file = await workspace.getFile(fileKey)
      const main = file.branch && (await workspace.getFile(file.branch.mainFileKey).catch(() => null))
      const space = organisationSpaceOf(file, main)
      return space ? { orgId: space.orgId, key: space.key } : null
    },
    async collectsPrompts(orgId) {
      const { governancePlus, settings } = await store.client.orgs.get(orgId)
      return governancePlus === true && settings.discovery === true
    },
    async post(path, body) {
      const { session } = account
      if (!session) return
      const answer = await fetch(new URL(path, session.server), {
        method: 'POST',
        headers: {
          authorization: `Bearer ${session.token}`,
          'content-type': 'application/json',
          'user-agent': `Mirelo/${platform.app.version}`,
        },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(POST_TIMEOUT_MS),
      })
      if (answer.status >= 500 || answer.status === 429 || isHtmlResponse(answer))
        throw new Error(`the service answers ${answer.status}`)
    },
  })
  setGovernanceReports(reports)
}
