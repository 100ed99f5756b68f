/**
 * Data for the notifications bell: how many notifications are unread, and whether new ones have arrived since the bell
 * was last opened.
 */
import type { NotificationEvent, NotificationPage } from '../../../shared/notifications/notification-types.ts'
import type { NotificationQuery } from '../../../shared/store/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../device-storage.ts'

export interface NotificationsService {
  list(query: NotificationQuery): Promise<NotificationPage>
  watch(listener: (event: NotificationEvent) => void): () => void
}

export interface BellState {
  unread: number
  pending: number
  /** Whether notifications have arrived that the user hasn't seen in the list yet. */
  fresh: boolean
}

const seenKey = (userId: string) => `quorix-notifications-seen-${userId}`

/** The state of one user's notifications bell. It loads the current numbers and then listens for changes. */
export class NotificationsBellState {
  state: BellState = { unread: 0, pending: 0, fresh: false }
  #newest = 0
  #seen: number
  #stop: () => void
  #listeners = new Set<() => void>()

  constructor(
    service: NotificationsService,
    readonly userId: string,
  ) {
    this.#seen = Number(readDeviceValue(seenKey(userId))) || 0
    const read = () =>
      service.list({ limit: 1 }).then(
        ({ unread, pending, items }) => this.#updateCounts(unread, pending, items[0]?.updatedAt),
        () => {},
      )
    this.#stop = service.watch(({ unread, pending, item }) => {
      // after logging in, the event contains only numbers, so load the latest notification to find out whether it is
      // new
      const isCounted = !item && unread > this.state.unread
      this.#updateCounts(unread, pending, item?.updatedAt)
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
    writeDeviceValue(seenKey(this.userId), String(this.#seen))
    this.#setState(this.state.unread, this.state.pending)
  }

  close(): void {
    this.#stop()
    this.#listeners.clear()
  }

  #updateCounts(unread: number, pending: number, at = 0) {
    this.#newest = Math.max(this.#newest, at)
    this.#setState(unread, pending)
  }

  #setState(unread: number, pending: number) {
    this.state = { unread, pending, fresh: this.#newest > this.#seen }
    for (const listener of [...this.#listeners]) listener()
  }
}

/** A list of notifications, newest first, that loads older ones page by page. */
export class NotificationPages {
  page: NotificationPage | null = null
  #loading = false
  #asked = 0

  constructor(
    private readonly service: Pick<NotificationsService, 'list'>,
    private readonly query: NotificationQuery = {},
  ) {}

  /**
   * Loads the newest notifications. If this is called again before the response arrives, only the last call's response
   * is used.
   */
  async loadFirstPage(): Promise<void> {
    const asked = ++this.#asked
    const page = await this.service.list(this.query).catch(() => this.page)
    if (asked === this.#asked) this.page = page
  }

  async loadNextPage(): Promise<void> {
    const before = this.page?.next
    if (!before || this.#loading) return
    this.#loading = true
    try {
      const older = await this.service.list({ ...this.query, before })
      const shown = this.page?.items ?? []
      const known = new Set(shown.map(({ id }) => id))
      this.page = { ...older, items: [...shown, ...older.items.filter(({ id }) => !known.has(id))] }
    } catch {
      // if older notifications can't be loaded, the list stays as it is, and the next call tries again
    } finally {
      this.#loading = false
    }
  }
}
