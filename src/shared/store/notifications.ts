import type { NotificationPage, NotificationPrefs } from '../notifications/records.ts'

export interface NotificationQuery {
  filter?: 'requests' | 'unread'
  fileKey?: string
  /** Where an earlier page ended: its `next`. */
  before?: string
  limit?: number
}

/** What the signed-in person's bell tells. */
export interface NotificationsRepository {
  list(query?: NotificationQuery): Promise<NotificationPage>
  markRead(input: { ids?: string[]; all?: boolean; read?: boolean }): Promise<{ unread: number }>
  prefs(): Promise<NotificationPrefs>
  setPrefs(prefs: NotificationPrefs): Promise<NotificationPrefs>
  /** Answers the requests that are left. */
  answer(id: string, approve: boolean): Promise<NotificationPage>
}
