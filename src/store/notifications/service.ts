import { isObject } from '../../shared/json.ts'
import {
  DEFAULT_NOTIFICATION_PREFS,
  NO_NOTIFICATIONS,
  type NotificationEvent,
  type NotificationItem,
  type NotificationPage,
  type NotificationPrefs,
  parseNotificationPrefs,
} from '../../shared/notifications/notification-types.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { type NotificationsRepository, StoreError } from '../../shared/store/index.ts'
import { Inbox, type InboxHost } from './inbox.ts'

/** What notifications need from the cloud service's client. */
export interface NotificationsCloud {
  /** Whether an account is signed in. False for guests, who have no inbox. */
  readonly signedIn: boolean
  call(method: 'GET' | 'POST' | 'PUT', path: string, body?: unknown): Promise<unknown>
  /** Listens for logins and logouts. */
  onSession(listener: () => void): () => void
}

/** A message from the cloud service that something in an organisation has changed. */
export interface OrgNotice {
  t: 'org'
  what: string
  orgId?: string
  teamId?: string
  parentId?: string
  projectId?: string
}
/** A message from the cloud service that a library was published, or that its status changed. */
export interface LibraryNotice {
  t: 'library'
  libraryKey: string
  version?: number
  status?: string
}
/** A message from the cloud service that an organisation's fonts have changed. */
export interface FontsNotice {
  t: 'fonts'
  orgId: string
  version: string
}
/** A message from the cloud service that an organisation's plugins have changed. */
export interface PluginsNotice {
  t: 'plugins'
  orgId: string
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const toCount = (value: unknown) => (Number.isInteger(value) ? (value as number) : 0)

/**
 * The notifications of the signed-in account. Lists are requested when needed, and new notifications arrive through the
 * inbox.
 */
export class NotificationsService {
  readonly #change = new Emitter<NotificationEvent>()
  readonly #org = new Emitter<OrgNotice>()
  readonly #library = new Emitter<LibraryNotice>()
  readonly #fonts = new Emitter<FontsNotice>()
  readonly #plugins = new Emitter<PluginsNotice>()
  readonly #inboxOpened = new Emitter<void>()
  readonly #openRequested = new Emitter<string>()
  readonly #inbox: Inbox
  readonly #end: () => void
  /** Increases with each login and logout, to recognise responses for a previous account. */
  #session = 0
  #counts = { unread: 0, pending: 0 }
  /** Settings of a user who isn't signed in. They are kept until the store ends. */
  #prefs = DEFAULT_NOTIFICATION_PREFS

  constructor(
    private readonly cloud: NotificationsCloud,
    inbox: InboxHost,
  ) {
    this.#inbox = new Inbox(inbox, {
      open: () => {
        this.list({ limit: 1 }).catch(() => {})
        this.#inboxOpened.emit()
      },
      message: (message) => this.#handleMessage(message),
    })
    this.#end = cloud.onSession(() => {
      this.#session++
      this.#inbox.stop()
      if (cloud.signedIn) this.#inbox.reconnect()
      else this.#count({})
    })
    if (cloud.signedIn) this.#inbox.reconnect()
  }

  retryNow(): void {
    this.#inbox.retryNow()
  }

  networkChanged(isOldNetworkGone: boolean): void {
    if (this.cloud.signedIn) this.#inbox.handleNetworkChange(isOldNetworkGone)
  }

  close(): void {
    this.#end()
    this.#inbox.stop()
  }

  get unread(): number {
    return this.#counts.unread
  }

  readonly onChange = (listener: (event: NotificationEvent) => void) => this.#change.on(listener)

  readonly onOrg = (hear: (notice: OrgNotice) => void, missed: () => void) =>
    this.#follow(this.#org, hear, missed)
  readonly onLibrary = (hear: (notice: LibraryNotice) => void, missed: () => void) =>
    this.#follow(this.#library, hear, missed)
  readonly onFonts = (hear: (notice: FontsNotice) => void, missed: () => void) =>
    this.#follow(this.#fonts, hear, missed)
  readonly onPlugins = (hear: (notice: PluginsNotice) => void, missed: () => void) =>
    this.#follow(this.#plugins, hear, missed)

  /**
   * Listens for one kind of notice. `missed` is called whenever the inbox has connected, because notices may have been
   * lost before.
   */
  #follow<T>(news: Emitter<T>, hear: (notice: T) => void, missed: () => void): () => void {
    const offs = [news.on(hear), this.#inboxOpened.on(missed)]
    return () => {
      for (const off of offs) off()
    }
  }

  /**
   * Listens for requests to open a file in the background. The service sends them if an external program needs a file
   * that no user has open.
   */
  readonly onOpenRequested = (listener: (fileKey: string) => void) => this.#openRequested.on(listener)

  async list(rawQuery: unknown): Promise<NotificationPage> {
    if (!this.cloud.signedIn) return NO_NOTIFICATIONS
    const { filter, fileKey, before, limit } = isObject(rawQuery) ? rawQuery : {}
    const query = new URLSearchParams()
    if (filter === 'requests' || filter === 'unread') query.set('filter', filter)
    if (isText(fileKey)) query.set('file', fileKey)
    if (isText(before)) query.set('before', before)
    if (Number.isInteger(limit) && (limit as number) > 0) query.set('limit', String(limit))
    const text = String(query)
    return this.#page(await this.#ask('GET', `/notifications${text && `?${text}`}`))
  }

  async markRead(rawRequest: unknown): Promise<{ unread: number }> {
    if (!this.cloud.signedIn) return { unread: 0 }
    const { ids, all, read } = isObject(rawRequest) ? rawRequest : {}
    const which =
      all === true ? { all } : { ids: Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [] }
    const answer = await this.#ask('POST', '/notifications/read', { ...which, read: read !== false })
    return { unread: this.#count(answer).unread }
  }

  async prefs(): Promise<NotificationPrefs> {
    return this.cloud.signedIn
      ? parseNotificationPrefs(await this.#ask('GET', '/notifications/prefs'))
      : this.#prefs
  }

  async setPrefs(rawPrefs: unknown): Promise<NotificationPrefs> {
    const prefs = parseNotificationPrefs(rawPrefs)
    if (this.cloud.signedIn)
      return parseNotificationPrefs(await this.#ask('PUT', '/notifications/prefs', prefs))
    this.#prefs = prefs
    return prefs
  }

  /** Accepts or declines a request, for example for access to a file. Returns the remaining requests. */
  async answer(id: string, approve: boolean): Promise<NotificationPage> {
    const path = `/notifications/${encodeURIComponent(id)}/answer?filter=requests`
    return this.#page(await this.#ask('POST', path, { approve }))
  }

  /** Sends a request to the service. Throws if the account has changed before the response arrives. */
  async #ask(...call: Parameters<NotificationsCloud['call']>): Promise<unknown> {
    const session = this.#session
    const answer = await this.cloud.call(...call)
    if (session !== this.#session) throw new StoreError('stale', 'the account changed meanwhile')
    return answer
  }

  #page(answer: unknown): NotificationPage {
    const { items, next } = isObject(answer) ? answer : {}
    return {
      items: Array.isArray(items) ? (items as NotificationItem[]) : [],
      ...this.#count(answer),
      ...(isText(next) && { next }),
    }
  }

  /**
   * Stores how many notifications are unread or pending, according to a response. Notifies listeners if these numbers
   * have changed.
   */
  #count(answer: unknown): { unread: number; pending: number } {
    const old = this.#counts
    this.#counts = parseCounts(answer)
    if (old.unread !== this.#counts.unread || old.pending !== this.#counts.pending)
      this.#change.emit({ ...this.#counts })
    return this.#counts
  }

  #handleMessage(message: Record<string, unknown>): void {
    const { t, item, desktop, orgId, libraryKey, version, fileKey } = message
    if (t === 'notifications') {
      this.#counts = parseCounts(message)
      const news = isObject(item) && { item: item as unknown as NotificationItem, desktop: desktop === true }
      this.#change.emit({ ...this.#counts, ...news })
    } else if (t === 'org') this.#org.emit(message as unknown as OrgNotice)
    else if (t === 'library' && isText(libraryKey)) this.#library.emit(message as unknown as LibraryNotice)
    else if (t === 'rest-wanted' && isText(fileKey)) this.#openRequested.emit(fileKey)
    else if (t === 'fonts' && isText(orgId)) this.#fonts.emit({ t, orgId, version: String(version ?? '') })
    else if (t === 'plugins' && isText(orgId)) this.#plugins.emit({ t, orgId })
  }
}

function parseCounts(answer: unknown) {
  const { unread, pending } = isObject(answer) ? answer : {}
  return { unread: toCount(unread), pending: toCount(pending) }
}

/** Creates the interface through which pages use notifications. */
export const createNotificationsApi = (notifications: NotificationsService) =>
  ({
    list: (query: unknown) => notifications.list(query),
    markRead: (input: unknown) => notifications.markRead(input),
    prefs: () => notifications.prefs(),
    setPrefs: (prefs: unknown) => notifications.setPrefs(prefs),
    answer: (id: unknown, approve: unknown) => notifications.answer(String(id), approve === true),
  }) satisfies NotificationsRepository
