import { t as text } from '../../src/shared/i18n/index.ts'
import {
  desktopNotificationText,
  notificationLink,
} from '../../src/shared/notifications/notification-texts.ts'
import type { NotificationItem } from '../../src/shared/notifications/notification-types.ts'
import { reviewOf } from '../branches/branches.ts'
import { hideFileDetails, pruneAndGetVisibility } from '../comments/notification-access.ts'
import {
  NOTIFICATION_COLUMNS,
  type NotificationRow,
  REQUEST_KINDS,
  toNotificationItem,
} from '../comments/notifications.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { type EmailLink, type EmailText, sendEmail } from '../http/emails.ts'
import { OUTSIDE_ALLOWED_NETWORKS } from '../orgs/access-conditions.ts'
import type { Service } from '../service.ts'

/** How often to look for notifications that are due, in ms */
const CHECK_INTERVAL_MS = 30_000
/** Maximum number of notifications to process at a time */
const MAX_NOTIFICATIONS = 500
/** Time until an email that couldn't be sent is tried again, in ms */
const RETRY_DELAY_MS = 10 * 60_000
/** Age of a notification after which a failed email isn't tried again, in ms */
const MAX_RETRY_AGE_MS = 24 * 60 * 60_000
/** Maximum number of characters of a comment in an email */
const MAX_QUOTE_LENGTH = 300

/** Regularly sends emails about unread notifications. Returns a function that stops sending. */
export function startNotificationEmails(service: Service): () => void {
  let writing = false
  let stopped = false
  const timer = setInterval(async () => {
    if (writing || !service.nodes.runsBackgroundJobs()) return
    writing = true
    await sendDueEmails(service).catch((error) => {
      if (!stopped) service.settings.printLine(`Writing letters failed: ${error}`)
    })
    writing = false
  }, CHECK_INTERVAL_MS)
  timer.unref()
  return () => {
    stopped = true
    clearInterval(timer)
  }
}

/** Sends one email to each user who has notifications that are due. It contains all of them. */
export async function sendDueEmails(service: Service): Promise<void> {
  const { db } = service
  const now = service.now()
  const rows = await db.all<NotificationRow>(
    `SELECT ${NOTIFICATION_COLUMNS} WHERE n.letter_at <= $1 AND n.read_at IS NULL
       AND (n.state IS NULL OR n.kind NOT IN ${REQUEST_KINDS}) ORDER BY n.updated_at LIMIT ${MAX_NOTIFICATIONS}`,
    [now],
  )
  for (const userId of new Set(rows.map((row) => row.user_id))) {
    const own = rows.filter((row) => row.user_id === userId)
    const files = own.map((row) => row.file_key)
    const heard = await pruneAndGetVisibility(service, { id: userId, ip: OUTSIDE_ALLOWED_NETWORKS }, files)
    const hearingOf = (row: NotificationRow) => heard.get(row.file_key ?? '')
    const due = own.filter((row) => hearingOf(row) !== 'lost')
    if (due.length === 0) continue
    // Mark the notifications as sent first. If the process crashes, a missing email is better than a repeated one.
    await setEmailTime(db, due, null)
    const reader = await firstRow(
      db.all<{ email: string; language: string }>(
        'SELECT email, language FROM users WHERE id = $1 AND suspended_at IS NULL AND confirmed_at IS NOT NULL',
        [userId],
      ),
    )
    if (!reader) continue
    const told = due.filter((row) => hearingOf(row) !== 'gone')
    if (told.length === 0) continue
    const news = await Promise.all(
      told.map(async (row) => {
        const hearing = hearingOf(row) ?? 'all'
        return {
          ...hideFileDetails(toNotificationItem(row), hearing),
          said: hearing === 'all' ? await commentExcerptOf(db, row) : '',
        }
      }),
    )
    const isSent = await sendEmail(service, reader.email, reader.language, () => toEmailText(service, news))
    const young = told.filter((row) => now - row.created_at < MAX_RETRY_AGE_MS)
    if (!isSent) await setEmailTime(db, young, now + RETRY_DELAY_MS)
  }
}

const setEmailTime = (db: Db, rows: readonly NotificationRow[], at: number | null) =>
  db.tx(async (t) => {
    for (const { id } of rows) await t.all('UPDATE notifications SET letter_at = $2 WHERE id = $1', [id, at])
  })

/**
 * Returns the beginning of the comment that the email quotes: the acting user's last comment in the thread, or the
 * comment of their review.
 */
async function commentExcerptOf(db: Db, row: NotificationRow): Promise<string> {
  const letters = Array.from(
    row.kind === 'branch_review' ? await reviewCommentOf(db, row) : await lastCommentOf(db, row),
  )
  return letters.length > MAX_QUOTE_LENGTH
    ? `${letters.slice(0, MAX_QUOTE_LENGTH).join('')}…`
    : letters.join('')
}

async function lastCommentOf(
  db: Db,
  { kind, file_key, thread_id, actor_id }: NotificationRow,
): Promise<string> {
  if (!thread_id || kind === 'reaction') return ''
  const comment = await firstRow(
    db.all<{ message: string }>(
      `SELECT message FROM comments WHERE file_key = $1 AND thread_id = $2 AND user_id = $3
       ORDER BY created_at DESC LIMIT 1`,
      [file_key!, thread_id, actor_id!],
    ),
  )
  return comment?.message ?? ''
}

async function reviewCommentOf(db: Db, { file_key, actor_id }: NotificationRow): Promise<string> {
  const row = await firstRow(
    db.all<{ review: string | null }>('SELECT review FROM branches WHERE key = $1', [file_key!]),
  )
  const { reviewers = [] } = (row && reviewOf(row)) ?? {}
  return reviewers.find(({ userId }) => userId === actor_id)?.comment ?? ''
}

/** Returns the query and fragment of a notification's link, which say what to show in the file, such as a comment. */
function linkQueryAndHash(item: NotificationItem): string {
  const link = new URL(notificationLink(item)!)
  link.searchParams.delete('key')
  return link.search + link.hash
}

type EmailItem = NotificationItem & { said: string }

function toEmailText({ origin }: Service, items: readonly EmailItem[]): EmailText {
  const sentences = items.map((item) => {
    const { title, body } = desktopNotificationText(item)
    return `${title}: ${body}`
  })
  const keys = [...new Set(items.flatMap(({ fileKey }) => fileKey ?? []))]
  const link = keys.map((key): EmailLink => {
    const about = items.filter(({ fileKey }) => fileKey === key)
    const [place, other] = new Set(about.map(linkQueryAndHash))
    const name = keys.length > 1 && about[0]!.fileName
    return { text: name || text('Open in Mirelo'), address: `${origin}/f/${key}${other ? '' : place}` }
  })
  return {
    subject: items.length > 1 ? text('{n} new notifications', { n: items.length }) : sentences[0]!,
    lines: [
      ...items.map(({ said }, i) => (said ? `${sentences[i]} – “${said}”` : sentences[i]!)),
      text('In its settings you choose what Mirelo writes to you about.'),
    ],
    link,
  }
}
