import type { NotificationPrefs } from '../../src/shared/notifications/records.ts'

/** Who hears of a comment, and how. */

export type CommentKind = 'comment' | 'reply' | 'mention'

export interface CommentNews {
  actor: string
  /** Ids and addresses. */
  mentions: readonly string[]
  /** Who wrote in the thread before; nobody for a new one. */
  participants: readonly string[]
  /** Everybody who has the file. Nobody else may learn of it. */
  members: readonly { id: string; email: string; byTeam?: boolean }[]
}

/**
 * One notice for each: a mention says more than an answer, an answer more than a comment. A team has many files: its
 * people hear of what is for them.
 */
export function whoHears({ actor, mentions, participants, members }: CommentNews): Map<string, CommentKind> {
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

const fits = (choice: 'all' | 'mentions' | 'none', kind: string) =>
  choice === 'all' || (choice === 'mentions' && (kind === 'mention' || kind === 'reply'))

const COMMENTS = new Set(['comment', 'reply', 'mention', 'reaction'])
export const isOfComments = (kind: string): boolean => COMMENTS.has(kind)
const DEV = new Set(['dev_ready', 'dev_completed', 'dev_changed'])

/** Whether the desktop is to show it. The bell has it in any case. */
export function wantsDesktop({ desktop, devMode }: NotificationPrefs, kind: string): boolean {
  if (!desktop.enabled) return false
  if (DEV.has(kind)) return devMode === 'status'
  return !COMMENTS.has(kind) || fits(desktop.comments, kind)
}

const INVITES = new Set([
  'invite',
  'org_invite',
  'team_invite',
  'project_invite',
  'ownership',
  'edit-request',
])
const ANSWERS = new Set([
  'request-approved',
  'request-denied',
  'seat_request_approved',
  'seat_request_denied',
])

/** Whether a letter is to tell it. */
export function wantsLetter({ email, devMode }: NotificationPrefs, kind: string): boolean {
  if (!email.enabled) return false
  if (COMMENTS.has(kind)) return fits(email.comments, kind)
  if (DEV.has(kind)) return devMode === 'status'
  if (ANSWERS.has(kind)) return email.invites !== 'none'
  return INVITES.has(kind) ? email.invites === 'all' : email.workspace === 'all'
}

/** Whoever invites somebody writes to them at once. */
const WRITTEN = new Set(['invite', 'org_invite'])
const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/** Comments are mostly read by then. */
const COMMENTS_WAIT = 10 * MINUTE
/** After midnight, by the clock of Greenwich. */
const DIGEST_AT = 6 * 60 * MINUTE

/** When a letter is to tell it, unless it was read by then; null for never. */
export function letterDue(prefs: NotificationPrefs, kind: string, now: number): number | null {
  if (WRITTEN.has(kind) || !wantsLetter(prefs, kind)) return null
  if (prefs.email.digest) return Math.ceil((now - DIGEST_AT) / DAY) * DAY + DIGEST_AT
  return COMMENTS.has(kind) ? now + COMMENTS_WAIT : now
}
