import type { NotificationPrefs } from '../../src/shared/notifications/notification-types.ts'

/** Rules for who is notified of a comment, and how. */

export type CommentKind = 'comment' | 'reply' | 'mention'

export interface CommentEvent {
  actor: string
  /** IDs and email addresses of the people whom the comment mentions */
  mentions: readonly string[]
  /** Authors of earlier comments in the thread; empty for a new thread */
  participants: readonly string[]
  /** All users with access to the file. Only they may be notified. */
  members: readonly { id: string; email: string; byTeam?: boolean }[]
}

/**
 * Returns which users are notified of a comment, and the kind of notification that each of them gets. Each user gets
 * only one notification: "mention" has priority over "reply", and "reply" over "comment". Users who have access to the
 * file through their team are notified only of mentions and replies, because a team has many files.
 */
export function commentRecipients({
  actor,
  mentions,
  participants,
  members,
}: CommentEvent): Map<string, CommentKind> {
  const kindFor = ({ id, email }: { id: string; email: string }): CommentKind => {
    if (mentions.includes(id) || mentions.includes(email)) return 'mention'
    return participants.includes(id) ? 'reply' : 'comment'
  }
  const hears = members
    .filter(({ id }) => id !== actor)
    .map((member) => ({ member, kind: kindFor(member) }))
    .filter(({ member, kind }) => !member.byTeam || kind !== 'comment')
  return new Map(hears.map(({ member, kind }) => [member.id, kind]))
}

const isChosen = (choice: 'all' | 'mentions' | 'none', kind: string) =>
  choice === 'all' || (choice === 'mentions' && (kind === 'mention' || kind === 'reply'))

const COMMENT_KINDS = new Set(['comment', 'reply', 'mention', 'reaction'])
export const isCommentKind = (kind: string): boolean => COMMENT_KINDS.has(kind)
const DEV_MODE_KINDS = new Set(['dev_ready', 'dev_completed', 'dev_changed'])

/**
 * Whether the user wants a desktop notification of this kind. The application's list of notifications contains it in
 * any case.
 */
export function wantsDesktopNotification({ desktop, devMode }: NotificationPrefs, kind: string): boolean {
  if (!desktop.enabled) return false
  if (DEV_MODE_KINDS.has(kind)) return devMode === 'status'
  return !COMMENT_KINDS.has(kind) || isChosen(desktop.comments, kind)
}

const INVITE_KINDS = new Set([
  'invite',
  'org_invite',
  'team_invite',
  'project_invite',
  'ownership',
  'edit-request',
])
const ANSWER_KINDS = new Set([
  'request-approved',
  'request-denied',
  'seat_request_approved',
  'seat_request_denied',
])

/** Whether the user wants an email about notifications of this kind. */
export function wantsEmail({ email, devMode }: NotificationPrefs, kind: string): boolean {
  if (!email.enabled) return false
  if (COMMENT_KINDS.has(kind)) return isChosen(email.comments, kind)
  if (DEV_MODE_KINDS.has(kind)) return devMode === 'status'
  if (ANSWER_KINDS.has(kind)) return email.invites !== 'none'
  return INVITE_KINDS.has(kind) ? email.invites === 'all' : email.workspace === 'all'
}

/** Kinds of notifications that cause no email, because the invitation itself was already sent by email. */
const ALREADY_EMAILED_KINDS = new Set(['invite', 'org_invite'])
const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
/**
 * Delay of emails about comments, in ms. Most comments are read in the application within this time and need no email.
 */
const COMMENT_EMAIL_DELAY_MS = 10 * MINUTE_MS
/** Time of the daily summary, in ms after midnight (UTC). */
const DIGEST_TIME_MS = 6 * 60 * MINUTE_MS

/**
 * Returns when to send an email about a notification, unless it is read before. Returns null if no email should be
 * sent.
 */
export function emailDueAt(prefs: NotificationPrefs, kind: string, now: number): number | null {
  if (ALREADY_EMAILED_KINDS.has(kind) || !wantsEmail(prefs, kind)) return null
  if (prefs.email.digest) return Math.ceil((now - DIGEST_TIME_MS) / DAY_MS) * DAY_MS + DIGEST_TIME_MS
  return COMMENT_KINDS.has(kind) ? now + COMMENT_EMAIL_DELAY_MS : now
}
