import type { NotificationPage, NotificationPrefs } from '../notifications/notification-types.ts'

export interface NotificationQuery {
  filter?: 'requests' | 'unread'
  fileKey?: string
  /** The `next` value of the previous page, to continue after it. */
  before?: string
  limit?: number
}

/** The notifications of the signed-in user. */
export interface NotificationsRepository {
  list(query?: NotificationQuery): Promise<NotificationPage>
  markRead(input: { ids?: string[]; all?: boolean; read?: boolean }): Promise<{ unread: number }>
  prefs(): Promise<NotificationPrefs>
  setPrefs(prefs: NotificationPrefs): Promise<NotificationPrefs>
  /** Approves or rejects a request in a notification. Returns the requests that are left. */
  answer(id: string, approve: boolean): Promise<NotificationPage>
}
