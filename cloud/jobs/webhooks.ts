import { createHmac } from 'node:crypto'
import type { WebhookEvent } from '../../src/shared/cloud/external-program-routes.ts'
import type { Db, Value } from '../engines/db.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'

const CHECK_INTERVAL_MS = 5000
/**
 * Minimum age of an event before it is reported, in ms. Transactions may still be storing events with almost the same
 * time, and the next run would skip these.
 */
const MIN_EVENT_AGE_MS = 2000
/** Minimum time between two reports of changed files to the same webhook, in ms, because users edit continuously */
const FILE_CHANGE_INTERVAL_MS = 60_000
/** Delays after which a failed call is repeated, in ms. After the last one, the event is discarded. */
const RETRY_DELAYS_MS = [60_000, 5 * 60_000, 30 * 60_000, 3 * 60 * 60_000]
/**
 * Maximum number of events to collect for a webhook, and of calls to send, in one run. Events with exactly the same
 * time are always collected together, even if there are more.
 */
const MAX_ROWS = 500
/** Maximum number of calls at the same time */
const MAX_CONCURRENT_CALLS = 20

export interface WebhookRow {
  id: string
  org_id: string
  event: WebhookEvent
  url: string
  secret: string
  created_at: number
  seen_at: number
  failed_at: number | null
  error: string | null
}

/** SQL condition that excludes drafts and deleted files. Drafts are private, also for admins. */
const REPORTED_FILES = 'f.folder_id IS NOT NULL AND f.deleted_at IS NULL'
/**
 * SQL queries for the events of each type in an organisation's files. $1 is the organisation, $2 and $3 are the start
 * and end of the period.
 */
const EVENT_QUERIES: Record<WebhookEvent, string> = {
  file_changed: `SELECT f.key AS file_key, f.name AS file_name, f.updated_at AS at, f.updated_by AS user_id
    FROM files f WHERE f.org_id = $1 AND ${REPORTED_FILES} AND f.updated_at > $2 AND f.updated_at <= $3`,
  version: `SELECT f.key AS file_key, f.name AS file_name, v.at, v.by_user AS user_id, v.id AS version_id, v.kind,
      v.title
    FROM versions v JOIN files f ON f.key = v.room
    WHERE f.org_id = $1 AND ${REPORTED_FILES} AND v.at > $2 AND v.at <= $3`,
  library: `SELECT f.key AS file_key, f.name AS file_name, l.at, l.n AS library_version
    FROM library_versions l JOIN files f ON f.key = l.library_key
    WHERE f.org_id = $1 AND ${REPORTED_FILES} AND l.at > $2 AND l.at <= $3`,
  comment: `SELECT f.key AS file_key, f.name AS file_name, c.created_at AS at, c.user_id, c.id AS comment_id,
      c.thread_id, c.message
    FROM comments c JOIN files f ON f.key = c.file_key
    WHERE f.org_id = $1 AND ${REPORTED_FILES} AND c.created_at > $2 AND c.created_at <= $3`,
}

/**
 * Regularly reports events in files to the webhooks of their organisations. Returns a function that stops the reports.
 */
export function startWebhookDelivery(service: Service): () => void {
  let busy = false
  let stopped = false
  const timer = setInterval(async () => {
    if (busy || !service.nodes.runsBackgroundJobs()) return
    busy = true
    await deliverWebhooks(service).catch((error) => {
      if (!stopped) service.settings.printLine(`Telling webhooks failed: ${error}`)
    })
    busy = false
  }, CHECK_INTERVAL_MS)
  timer.unref()
  return () => {
    stopped = true
    clearInterval(timer)
  }
}

export async function deliverWebhooks(service: Service): Promise<void> {
  const { db } = service
  const until = service.now() - MIN_EVENT_AGE_MS
  const webhooks = await db.all<WebhookRow>(
    `SELECT w.* FROM webhooks w JOIN orgs o ON o.id = w.org_id AND o.deleted_at IS NULL WHERE w.seen_at < $1`,
    [until],
  )
  for (const webhook of webhooks)
    if (webhook.event !== 'file_changed' || until - webhook.seen_at >= FILE_CHANGE_INTERVAL_MS)
      await db.tx((t) => queueWebhookCalls(t, webhook, until, service.now()))
  await sendDueWebhookCalls(service)
}

/** Stores the calls for a webhook's new events, so that none is lost if the process crashes. */
async function queueWebhookCalls(
  t: Db,
  { id, org_id, event, seen_at }: WebhookRow,
  until: number,
  now: number,
) {
  const findEvents = (end: number, limit = '') =>
    t.all<Record<string, Value> & { at: number }>(`${EVENT_QUERIES[event]} ORDER BY at ${limit}`, [
      org_id,
      seen_at,
      end,
    ])
  let end = until
  let rows = await findEvents(end, `LIMIT ${MAX_ROWS}`)
  if (rows.length === MAX_ROWS) {
    // There may be more events than the limit. The next run continues after the time of the last event found here. So
    // all events with exactly this time must be reported now, even if they exceed the limit.
    end = rows.at(-1)!.at
    rows = await findEvents(end)
  }
  for (const row of rows)
    await t.all('INSERT INTO deliveries (id, webhook_id, body, due_at) VALUES ($1, $2, $3, $4)', [
      randomCharacters(20),
      id,
      JSON.stringify({ event, webhook_id: id, ...row }),
      now,
    ])
  await t.all('UPDATE webhooks SET seen_at = $2 WHERE id = $1', [id, end])
}

type WebhookCall = Pick<WebhookRow, 'url' | 'secret'> & {
  id: string
  webhook_id: string
  body: string
  tries: number
}

async function sendDueWebhookCalls(service: Service) {
  const due = await service.db.all<WebhookCall>(
    `SELECT d.id, d.webhook_id, d.body, d.tries, w.url, w.secret FROM deliveries d
     JOIN webhooks w ON w.id = d.webhook_id WHERE d.due_at <= $1 ORDER BY d.due_at LIMIT ${MAX_ROWS}`,
    [service.now()],
  )
  // Error messages by webhook. If a webhook doesn't respond, its remaining calls are postponed, so that calls to other
  // webhooks don't have to wait.
  const silent = new Map<string, string>()
  // Results are stored one after another. All calls of a webhook update its row, so their transactions would conflict
  // until the database gave up, and calls that had arrived would be sent again.
  let lastResult: Promise<void> = Promise.resolve()
  const next = async () => {
    for (let one = due.shift(); one; one = due.shift()) {
      const call = one
      const result = await sendWebhookCall(service, call, silent)
      lastResult = lastResult.then(() => storeWebhookResult(service.db, call, result))
      await lastResult
    }
  }
  await Promise.all(Array.from({ length: MAX_CONCURRENT_CALLS }, next))
}

interface WebhookResult {
  /** When the call was sent, in ms since 1970. */
  at: number
  error: string | null
}

async function sendWebhookCall(
  service: Service,
  { id, webhook_id, body, url, secret }: WebhookCall,
  errorsByWebhook: Map<string, string>,
): Promise<WebhookResult> {
  const { vault, outside } = service
  const now = service.now()
  const time = String(Math.floor(now / 1000))
  // The signature includes the time, so that an old call can't be sent again by an attacker.
  const signature = createHmac('sha256', vault.open(secret)).update(`${time}.${body}`).digest('hex')
  const headers = {
    'content-type': 'application/json',
    'x-mirelo-delivery': id,
    'x-mirelo-time': time,
    'x-mirelo-signature': `sha256=${signature}`,
  }
  const call = () =>
    outside.call(url, { method: 'POST', headers, body }).then(
      ({ status }) => (status >= 200 && status < 300 ? null : `It answered ${status}`),
      ({ message }: Error) => {
        errorsByWebhook.set(webhook_id, message)
        return message
      },
    )
  return { at: now, error: errorsByWebhook.get(webhook_id) ?? (await call()) }
}

/** Removes a call that has arrived. After an error, the call is repeated later, unless that was the last attempt. */
async function storeWebhookResult(
  db: Db,
  { id, webhook_id, tries }: WebhookCall,
  { at, error }: WebhookResult,
): Promise<void> {
  const wait = RETRY_DELAYS_MS[tries]
  await db.tx(async (t) => {
    if (error && wait)
      await t.all('UPDATE deliveries SET tries = tries + 1, due_at = $2 WHERE id = $1', [id, at + wait])
    else await t.all('DELETE FROM deliveries WHERE id = $1', [id])
    await t.all('UPDATE webhooks SET failed_at = $2, error = $3 WHERE id = $1', [
      webhook_id,
      error && at,
      error,
    ])
  })
}
