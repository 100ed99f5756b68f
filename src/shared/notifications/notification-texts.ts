import { t, tx } from '../i18n/index.ts'
import type { NotificationItem } from './notification-types.ts'

type DescribeNotification = (item: NotificationItem) => string

const SEAT_NAMES: Record<string, () => string> = {
  full: () => tx('seat', 'Full'),
  dev: () => tx('seat', 'Dev'),
  collab: () => tx('seat', 'Collab'),
  view: () => tx('seat', 'View'),
}
const seatTextValues = ({ role = '' }: NotificationItem) => ({ seat: SEAT_NAMES[role]?.() ?? role })

const describeComments =
  (one: () => string): DescribeNotification =>
  ({ count }) =>
    count > 1 ? t('{n} comments', { n: count }) : one()

/**
 * Returns the name of the design that a notification is about, and why it changed. `text` contains them on separate
 * lines.
 */
const parseDesignText = ({ text = '' }: NotificationItem) => {
  const [name = '', ...reason] = text.split('\n')
  return { what: name || t('a design'), reason: reason.join('\n').trim() }
}

/** Functions that describe what happened, by kind of notification. */
const DESCRIPTIONS: Record<string, DescribeNotification> = {
  comment: describeComments(() => t('Commented')),
  reply: describeComments(() => t('Replied')),
  mention: describeComments(() => t('Mentioned you')),
  reaction: ({ count }) => (count > 1 ? t('{n} reactions', { n: count }) : t('Reacted')),
  invite: ({ role }) => (role === 'viewer' ? t('Invited you to view') : t('Invited you to edit')),
  'edit-request': () => t('Requested to edit'),
  'request-approved': () => t('Approved your request to edit'),
  'request-denied': () => t('Denied your request to edit'),
  ownership: () => t('Made you the owner'),
  dev_ready: (item) =>
    item.count > 1
      ? t('Marked {n} designs as ready for dev', { n: item.count })
      : t('Marked {what} as ready for dev', { what: parseDesignText(item).what }),
  dev_completed: (item) =>
    item.count > 1
      ? t('Marked {n} designs as completed', { n: item.count })
      : t('Marked {what} as completed', { what: parseDesignText(item).what }),
  dev_changed(item) {
    if (item.count > 1) return t('Marked {n} designs as ready for dev after changes', { n: item.count })
    const { what, reason } = parseDesignText(item)
    const line = t('Marked {what} as ready for dev after changes', { what })
    return reason ? `${line}: ${reason}` : line
  },
  plugin_request: ({ text }) => t('Requested approval for {plugin}', { plugin: text || t('a plugin') }),
  plugin_request_answer({ text, state }) {
    const plugin = text || t('a plugin')
    return state === 'denied'
      ? t('Declined your request for {plugin}', { plugin })
      : t('Approved your request for {plugin}', { plugin })
  },
  capacity_warning: () => t('Usage warning'),
  org_deleted: () => t('Deleted the organization'),
  org_removed: () => t('Removed you from the organization'),
  org_invite: () => t('Invited you to join the organization'),
  team_invite: ({ role }) =>
    role === 'viewer' ? t('Invited you to view a team') : t('Invited you to a team'),
  project_invite: ({ role }) =>
    role === 'viewer' ? t('Invited you to view a folder') : t('Invited you to edit a folder'),
  team_join_request: () => t('Asked to join the team'),
  seat_request: (item) => t('Asked for a {seat} seat', seatTextValues(item)),
  seat_request_approved: (item) => t('Approved your request for a {seat} seat', seatTextValues(item)),
  seat_request_denied: (item) => t('Declined your request for a {seat} seat', seatTextValues(item)),
  guest_request: () => t('Asked to share with someone outside the organization'),
  library_default_override: ({ text }) =>
    t('Turned off a library approved for everyone in {place}', { place: text || t('a team') }),
  org_domain_captured: () => t('Added you to the organization'),
  branch_review_request: () => t('Requested your review of a branch'),
  branch_review: ({ state }) =>
    state === 'changes-suggested' ? t('Suggested changes to your branch') : t('Approved your branch'),
  branch_merged: () => t('Merged a branch'),
}

/** Describes what happened. Returns an empty text for kinds that only newer versions know. */
export const describeNotification = (item: NotificationItem): string =>
  Object.hasOwn(DESCRIPTIONS, item.kind) ? DESCRIPTIONS[item.kind]!(item) : ''

const COMMENT_KINDS = new Set(['comment', 'reply', 'mention', 'reaction'])
const DEV_KINDS = new Set(['dev_ready', 'dev_completed', 'dev_changed'])
const REVIEW_KINDS = new Set(['branch_review_request', 'branch_review'])

/**
 * Returns a link that opens what a notification is about: a comment, the designs that are ready for development, or a
 * branch review. Returns null if the notification isn't about a file.
 */
export function notificationLink({ kind, fileKey, threadId }: NotificationItem): string | null {
  if (!fileKey) return null
  const query = new URLSearchParams({
    key: fileKey,
    ...(DEV_KINDS.has(kind) && { m: 'dev', dev: 'ready' }),
    ...(REVIEW_KINDS.has(kind) && { review: '1' }),
  })
  const thread = COMMENT_KINDS.has(kind) && threadId ? `#comment-${threadId}` : ''
  return `quorix://open?${query}${thread}`
}

interface OrganizationLocation {
  orgId: string
  place?: { kind: 'team'; teamId: string } | { kind: 'project'; projectId: string }
}

/**
 * Returns where the user has become a member, according to a notification: the organisation, and the team or folder if
 * there is one. Returns null for all other notifications.
 */
export function joinedOrganizationOf({
  kind,
  state,
  threadId = '',
}: NotificationItem): OrganizationLocation | null {
  const [orgId = '', id] = threadId.split('/')
  // older notifications don't contain the team or folder
  if (kind === 'team_invite') return id ? { orgId, place: { kind: 'team', teamId: id } } : null
  if (kind === 'project_invite') return id ? { orgId, place: { kind: 'project', projectId: id } } : null
  const isMember = kind === 'org_domain_captured' || (kind === 'org_invite' && state === 'approved')
  return isMember && orgId ? { orgId } : null
}

/**
 * Returns the texts for a desktop notification. The title is the name of the user who did something. The body says what
 * the user did, and in which file.
 */
export function desktopNotificationText(item: NotificationItem): { title: string; body: string } {
  const action = describeNotification(item) || t('New notification')
  return { title: item.actor?.name || 'Mirelo', body: [action, item.fileName].filter(Boolean).join(' · ') }
}
