import type { RouteName } from '../../../shared/cloud/routes.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { Emitter } from '../../../shared/store/emitter.ts'
import { StoreError } from '../../../shared/store/index.ts'
import type { CommentsCloud } from '../../comments/service.ts'
import type { InboxHost } from '../../notifications/inbox.ts'
import { type NotificationsCloud, NotificationsService } from '../../notifications/service.ts'
import type { CloudHost } from '../cloud-host.ts'
import type { CloudLinks } from '../links.ts'
import { isAbortError } from '../retry.ts'
import type { AccessCalls } from './file-calls.ts'

/**
 * Time limit for a request, in ms. Without it, one request without a response would block all others about a file's
 * comments.
 */
const REQUEST_TIMEOUT = 30_000

/** Connects comments, Dev Mode and notifications with the cloud service. */
export function connectCommentsAndNotifications(
  store: Pick<CloudHost, 'services' | 'serviceEvents'>,
  links: CloudLinks,
  calls: AccessCalls,
  { time, connect }: Pick<InboxHost, 'time' | 'connect'>,
) {
  const sessions = new Emitter<void>()

  /**
   * Sends a request with a complete path. If the path contains a file's key, the key is passed separately, so that the
   * client can add the token for the file's password.
   */
  const call = async (method: string, path: string, body?: unknown): Promise<unknown> => {
    const [, key, rest] = /^\/files\/([^/]+)(.*)$/.exec(path) ?? []
    const route = `${method} ${key ? `/files/:key${rest}` : path}` as 'GET /health'
    const sent = {
      ...(key && { params: { key: decodeURIComponent(key) } }),
      ...(body !== undefined && { body }),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT),
    }
    return links.client.call(route satisfies RouteName, sent).catch((error) => {
      if (!isAbortError(error)) throw error
      throw new StoreError('offline', t("Couldn't reach the server. Check your connection and try again."))
    })
  }
  const events = (hear: (fileKey: string, event: Record<string, unknown>) => void) =>
    store.serviceEvents.on(({ topic, d }) => {
      if (topic === 'multiplayer' && isObject(d) && typeof d.fileKey === 'string') hear(d.fileKey, d)
    })

  const comments: CommentsCloud = {
    get signedIn() {
      return links.signedIn && !links.isGuest
    },
    roomKey: (fileKey) => links.record(fileKey)?.key ?? null,
    call,
    async members(fileKey) {
      const members = await calls.loadPeopleWithAccess(fileKey)
      return members.map(({ userId, email, name }) => ({ ...(userId && { userId }), email, name }))
    },
    onComments: (listener) =>
      events((fileKey, { message }) => isObject(message) && message.t === 'comments' && listener(fileKey)),
    onFileState: (listener) =>
      events((fileKey, { state }) => {
        if (isObject(state)) listener({ fileKey, connection: String(state.connection) })
      }),
  }
  store.services.comments.connect(comments)

  const NOTICES = { 'dev-resources': 'resources', 'code-connect': 'codeConnect' } as const
  store.services.devMode.connect({
    roomKey: comments.roomKey,
    localCopyOf: (roomKey) => links.localFileKeyOf(roomKey),
    call,
    onChange: (listener) =>
      events((fileKey, { message }) => {
        const notice = isObject(message) ? String(message.t) : ''
        if (notice in NOTICES) listener(fileKey, NOTICES[notice as keyof typeof NOTICES])
        // While disconnected, this device wasn't notified of other users' changes. So report after each connection that
        // everything may have changed.
        if (notice === 'welcome') for (const what of Object.values(NOTICES)) listener(fileKey, what)
      }),
  })

  const cloud: NotificationsCloud = {
    get signedIn() {
      return links.signedIn && !links.isGuest
    },
    call,
    onSession: (listener) => sessions.on(listener),
  }
  const notifications = new NotificationsService(cloud, {
    time,
    connect,
    address: () => (links.isGuest ? null : links.client.inboxSocketUrl()),
  })
  notifications.onFonts(
    (d) => store.serviceEvents.emit({ topic: 'fonts', d }),
    () => store.serviceEvents.emit({ topic: 'fonts', d: {} }),
  )
  notifications.onChange((d) => store.serviceEvents.emit({ topic: 'notifications', d }))

  return {
    notifications,
    sessionChanged() {
      store.services.comments.resetForNewSession()
      sessions.emit()
    },
  }
}
