import type { NotificationPage, NotificationPrefs } from '../notifications/notification-types.ts'

export interface NotificationQuery {
  filter?: 'requests' | 'unread'
  fileKey?: string
  /** The `next` value of the last page that was loaded. The result continues after that page. */
  before?: string
  limit?: number
}

/** The notifications of the signed-in user. */
export interface NotificationsRepository {
  list(query?: NotificationQuery): Promise<NotificationPage>
  markRead(input: { ids?: string[]; all?: boolean; read?: boolean }): Promise<{ unread: number }>
  prefs(): Promise<NotificationPrefs>
  setPrefs(prefs: NotificationPrefs): Promise<NotificationPrefs>
  /**
   * Approves or rejects the request in a notification, for example to edit a file. Returns the requests that are left.
   */
  answer(id: string, approve: boolean): Promise<NotificationPage>
}
