// What the bell tells. Times are ms since the epoch.

export interface NotificationItem {
  id: string
  /** One of the kinds in `actions.ts`. */
  kind: string
  /** How many events the entry stands for. */
  count: number
  /** Of invitations and seats. */
  role?: string
  /** Of answers. */
  state?: string
  /** The plugin, the place, or a design with the reason on a line of its own. */
  text?: string
  fileKey?: string
  threadId?: string
  updatedAt: number
  actor?: { name: string; picture: string | null }
  fileName?: string
}

export interface NotificationPage {
  /** Newest first. */
  items: NotificationItem[]
  unread: number
  /** Requests that wait for this person's answer. */
  pending: number
  /** Leads to older entries. */
  next?: string
}

export const NO_NOTIFICATIONS: NotificationPage = { items: [], unread: 0, pending: 0 }

/** The payload of the store's topic "notifications". */
export interface NotificationEvent {
  unread: number
  pending: number
  /** It just came. */
  item?: NotificationItem
  /** The desktop is to show it. */
  desktop?: boolean
}

const CHOICES = {
  comments: ['all', 'mentions', 'none'],
  // "response": only answers to requests of one's own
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
    /** One letter a day. */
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

/** Whatever comes in, a whole record goes out. */
export function cleanPrefs(value: unknown): NotificationPrefs {
  const { desktop, email, productNews, devMode } = fieldsOf(value)
  const screen = fieldsOf(desktop)
  const letters = fieldsOf(email)
  const usual = DEFAULT_NOTIFICATION_PREFS
  return {
    desktop: {
      enabled: flag(screen.enabled, usual.desktop.enabled),
      comments: choice(CHOICES.comments, screen.comments, usual.desktop.comments),
    },
    email: {
      enabled: flag(letters.enabled, usual.email.enabled),
      comments: choice(CHOICES.comments, letters.comments, usual.email.comments),
      invites: choice(CHOICES.invites, letters.invites, usual.email.invites),
      community: choice(CHOICES.comments, letters.community, usual.email.community),
      workspace: choice(CHOICES.workspace, letters.workspace, usual.email.workspace),
      userGroups: choice(CHOICES.userGroups, letters.userGroups, usual.email.userGroups),
      digest: flag(letters.digest, usual.email.digest),
    },
    productNews: flag(productNews, usual.productNews),
    devMode: choice(CHOICES.devMode, devMode, usual.devMode),
  }
}

const fieldsOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
const flag = (value: unknown, usual: boolean) => (typeof value === 'boolean' ? value : usual)
const choice = <T extends string>(choices: readonly T[], value: unknown, usual: T): T =>
  choices.includes(value as T) ? (value as T) : usual
