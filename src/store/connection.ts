import { t } from '../shared/i18n/index.ts'
import {
  type FileChange,
  StoreError,
  type StoreRepositories,
  type StoreRole,
  type StoreTransport,
} from '../shared/store/index.ts'
import type { Owner, ServedStore } from './server.ts'

interface Subscription {
  /** Number of the newest change that the client has received. */
  last: number
  caughtUp: boolean
  /** New changes, held back until the client has received the earlier ones. */
  queued: FileChange[]
}

/** A client's connection to the store. Clients are pages and the main process. */
export class Connection {
  readonly owner: Owner = {}
  readonly api: StoreRepositories
  #subscriptions = new Map<string, Subscription>()
  #closed = false

  constructor(
    private readonly store: ServedStore,
    readonly transport: StoreTransport,
    readonly role: StoreRole,
  ) {
    this.api = store.api(this.owner)
  }

  send(message: unknown): void {
    if (this.#closed) return
    try {
      this.transport.send(message)
    } catch {
      this.#closed = true
    }
  }

  /** Stops all further messages to the client. */
  end(): void {
    this.#closed = true
    this.#subscriptions.clear()
  }

  /**
   * Subscribes the client to a file and returns the changes after `fromSeq`. Newer changes are held back until
   * `releaseHeldChanges` is called, so that they arrive after this response.
   */
  async subscribe(fileKey: string, fromSeq: number): Promise<FileChange[]> {
    const subscription: Subscription = { last: fromSeq, caughtUp: false, queued: [] }
    this.#subscriptions.set(fileKey, subscription)
    try {
      const { changes, complete, headSeq } = await this.store.changesAfter(fileKey, fromSeq)
      if (!complete) throw new StoreError('stale', t('The file changed meanwhile'), { headSeq })
      subscription.last = Math.max(fromSeq, changes.at(-1)?.seq ?? 0)
      return changes
    } catch (error) {
      if (this.#subscriptions.get(fileKey) === subscription) this.#subscriptions.delete(fileKey)
      throw error
    }
  }

  unsubscribe(fileKey: string): void {
    this.#subscriptions.delete(fileKey)
  }

  isSubscribedTo(fileKey: string): boolean {
    return this.#subscriptions.has(fileKey)
  }

  releaseHeldChanges(fileKey: string): void {
    const subscription = this.#subscriptions.get(fileKey)
    if (!subscription || subscription.caughtUp) return
    subscription.caughtUp = true
    for (const change of subscription.queued.splice(0)) this.sendOrHoldChange(change)
  }

  sendOrHoldChange(change: FileChange): void {
    const subscription = this.#subscriptions.get(change.fileKey)
    if (!subscription) return
    if (!subscription.caughtUp) {
      subscription.queued.push(change)
    } else if (change.seq > subscription.last) {
      subscription.last = change.seq
      this.send({ t: 'evt', topic: 'file.changes', d: change })
    }
  }
}
