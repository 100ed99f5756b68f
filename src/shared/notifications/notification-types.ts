// Notifications and the settings for them. Times are in milliseconds since 1970.

export interface NotificationItem {
  id: string
  /** One of the kinds that `notification-texts.ts` describes. */
  kind: string
  /** Number of events that were combined in this notification. */
  count: number
  /** The role or seat that an invitation or request is about. */
  role?: string
  /** The answer to a request or invitation, such as `denied`. */
  state?: string
  /**
   * Name of the plugin, place or design that the notification is about. For designs, the next line may contain a
   * reason.
   */
  text?: string
  fileKey?: string
  threadId?: string
  updatedAt: number
  actor?: { name: string; picture: string | null }
  fileName?: string
}

export interface NotificationPage {
  /** Sorted from newest to oldest. */
  items: NotificationItem[]
  unread: number
  /** Number of requests that the user hasn't answered yet. */
  pending: number
  /** Cursor for requesting older notifications. */
  next?: string
}

export const NO_NOTIFICATIONS: NotificationPage = { items: [], unread: 0, pending: 0 }

/** The data that the store publishes under the topic `notifications`. */
export interface NotificationEvent {
  unread: number
  pending: number
  /** A notification that has just arrived. */
  item?: NotificationItem
  /** Whether to show the notification on the desktop. */
  desktop?: boolean
}

const CHOICES = {
  comments: ['all', 'mentions', 'none'],
  // `response` means only answers to the user's own requests
  invites: ['all', 'response', 'none'],
  workspace: ['all', 'none'],
  userGroups: ['all', 'shared', 'none'],
  devMode: ['status', 'none'],
} as const
type Choice<K extends keyof typeof CHOICES> = (typeof CHOICES)[K][number]

export interface NotificationPrefs {
  desktop: { enabled: boolean; comments: Choice<'comments'> }
  email: {
    enabled: boolean
    comments: Choice<'comments'>
    invites: Choice<'invites'>
    community: Choice<'comments'>
    workspace: Choice<'workspace'>
    userGroups: Choice<'userGroups'>
    /** Whether to send all news of a day in one email. */
    digest: boolean
  }
  productNews: boolean
  devMode: Choice<'devMode'>
}

export const DEFAULT_NOTIFICATION_PREFS: NotificationPrefs = {
  desktop: { enabled: true, comments: 'all' },
  email: {
    enabled: true,
    comments: 'mentions',
    invites: 'all',
    community: 'mentions',
    workspace: 'all',
    userGroups: 'all',
    digest: false,
  },
  productNews: false,
  devMode: 'status',
}

/** Returns complete preferences, with defaults for missing and invalid values. */
export function parseNotificationPrefs(value: unknown): NotificationPrefs {
  const { desktop, email, productNews, devMode } = asUnknownFields(value)
  const screen = asUnknownFields(desktop)
  const letters = asUnknownFields(email)
  const usual = DEFAULT_NOTIFICATION_PREFS
  return {
    desktop: {
      enabled: booleanOrDefault(screen.enabled, usual.desktop.enabled),
      comments: choiceOrDefault(CHOICES.comments, screen.comments, usual.desktop.comments),
    },
    email: {
      enabled: booleanOrDefault(letters.enabled, usual.email.enabled),
      comments: choiceOrDefault(CHOICES.comments, letters.comments, usual.email.comments),
      invites: choiceOrDefault(CHOICES.invites, letters.invites, usual.email.invites),
      community: choiceOrDefault(CHOICES.comments, letters.community, usual.email.community),
      workspace: choiceOrDefault(CHOICES.workspace, letters.workspace, usual.email.workspace),
      userGroups: choiceOrDefault(CHOICES.userGroups, letters.userGroups, usual.email.userGroups),
      digest: booleanOrDefault(letters.digest, usual.email.digest),
    },
    productNews: booleanOrDefault(productNews, usual.productNews),
    devMode: choiceOrDefault(CHOICES.devMode, devMode, usual.devMode),
  }
}

const asUnknownFields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
const booleanOrDefault = (value: unknown, defaultValue: boolean) =>
  typeof value === 'boolean' ? value : defaultValue
const choiceOrDefault = <T extends string>(choices: readonly T[], value: unknown, defaultValue: T): T =>
  choices.includes(value as T) ? (value as T) : defaultValue
