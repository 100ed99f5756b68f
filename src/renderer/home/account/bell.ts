/** What the notifications bell knows: how much is unread, and whether something came since it was last opened. */
import type { NotificationEvent, NotificationPage } from '../../../shared/notifications/records.ts'
import type { NotificationQuery } from '../../../shared/store/index.ts'
import { keep, kept } from '../../kept.ts'

export interface NotificationsService {
  list(query: NotificationQuery): Promise<NotificationPage>
  watch(listener: (event: NotificationEvent) => void): () => void
}

export interface BellState {
  unread: number
  pending: number
  /** There is something that this person hasn't seen. */
  fresh: boolean
}

const seenKey = (userId: string) => `quorix-notifications-seen-${userId}`

/** One person's bell. It reads, then listens. */
export class Bell {
  state: BellState = { unread: 0, pending: 0, fresh: false }
  #newest = 0
  #seen: number
  #stop: () => void
  #listeners = new Set<() => void>()

  constructor(
    service: NotificationsService,
    readonly userId: string,
  ) {
    this.#seen = Number(kept(seenKey(userId))) || 0
    const read = () =>
      service.list({ limit: 1 }).then(
        ({ unread, pending, items }) => this.#hear(unread, pending, items[0]?.updatedAt),
        () => {},
      )
    this.#stop = service.watch(({ unread, pending, item }) => {
      // counted anew, as after logging in: that alone doesn't tell how old the news are
      const isCounted = !item && unread > this.state.unread
      this.#hear(unread, pending, item?.updatedAt)
      if (isCounted) void read()
    })
    void read()
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  markSeen(): void {
    this.#seen = Math.max(Date.now(), this.#newest)
    keep(seenKey(this.userId), String(this.#seen))
    this.#change(this.state.unread, this.state.pending)
  }

  close(): void {
    this.#stop()
    this.#listeners.clear()
  }

  #hear(unread: number, pending: number, at = 0) {
    this.#newest = Math.max(this.#newest, at)
    this.#change(unread, pending)
  }

  #change(unread: number, pending: number) {
    this.state = { unread, pending, fresh: this.#newest > this.#seen }
    for (const listener of [...this.#listeners]) listener()
  }
}

/** A list that grows towards older items, one page at a time. */
export class NotificationList {
  page: NotificationPage | null = null
  #loading = false
  #asked = 0

  constructor(
    private readonly service: Pick<NotificationsService, 'list'>,
    private readonly query: NotificationQuery = {},
  ) {}

  /** News may come while an earlier answer is on its way: that one must not take their place. */
  async loadFirst(): Promise<void> {
    const asked = ++this.#asked
    const page = await this.service.list(this.query).catch(() => this.page)
    if (asked === this.#asked) this.page = page
  }

  async loadMore(): Promise<void> {
    const before = this.page?.next
    if (!before || this.#loading) return
    this.#loading = true
    try {
      const older = await this.service.list({ ...this.query, before })
      const shown = this.page?.items ?? []
      const known = new Set(shown.map(({ id }) => id))
      this.page = { ...older, items: [...shown, ...older.items.filter(({ id }) => !known.has(id))] }
    } catch {
      // the list stays as it is and can be asked again
    } finally {
      this.#loading = false
    }
  }
}
