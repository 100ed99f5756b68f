import { Type } from 'typebox'
import { LibraryOverview } from './analytics-routes.ts'
import { Nothing, OneOf, Text } from './records.ts'
import type { Route } from './route.ts'

/** Events in an organisation's files for which programs can register webhooks. */
export const WEBHOOK_EVENTS = ['file_changed', 'version', 'library', 'comment'] as const
export type WebhookEvent = (typeof WEBHOOK_EVENTS)[number]

const Seconds = Type.String({ pattern: '^\\d{1,12}$' })
const Day = Type.String({ pattern: '^\\d{4}-\\d{2}-\\d{2}$' })
const Url = Text(2000, 1)
const Event = OneOf(...WEBHOOK_EVENTS)
const Webhook = Type.Object({
  id: Type.String(),
  event: Event,
  url: Url,
  created_at: Type.Integer(),
  /** Time of the last delivery if it failed, with the reason in `error`. Null while deliveries succeed. */
  failed_at: Type.Union([Type.Integer(), Type.Null()]),
  error: Type.Union([Type.String(), Type.Null()]),
})
const hooks = { who: 'anybody', plan: 'org:webhooks_write' } as const

/**
 * Maximum number of rows in one report of AI usage. A row contains the total of a day so far and replaces the earlier
 * total, so reporting a day twice doesn't count it twice.
 */
const DAYS = 200

/**
 * Routes for external programs. They authenticate with an access token of the organisation (`plan`) or of an account
 * (`scope`) instead of a session. The application itself only uses `POST /me/ai-usage`.
 */
export const programRoutes = {
  'GET /v1/activity_logs': {
    who: 'anybody',
    plan: 'org:activity_log_read',
    query: Type.Partial(
      Type.Object({
        events: Text(4000),
        email: Text(254),
        /** In seconds since 1970. */
        start_time: Seconds,
        end_time: Seconds,
        order: OneOf('asc', 'desc'),
        limit: Type.String({ pattern: '^\\d{1,4}$' }),
        cursor: Text(40),
      }),
    ),
    answer: Type.Any(),
  },
  'GET /v1/ai_usage': {
    who: 'anybody',
    plan: 'org:ai_usage_read',
    query: Type.Partial(Type.Object({ start_day: Day, end_day: Day })),
    answer: Type.Object({
      rows: Type.Array(
        Type.Object({
          user_id: Type.String(),
          email: Type.Union([Type.String(), Type.Null()]),
          day: Day,
          editor_type: Type.String(),
          credits: Type.Number(),
        }),
      ),
    }),
  },
  'GET /v1/library_analytics/:key': {
    who: 'anybody',
    plan: 'org:library_analytics_read',
    answer: LibraryOverview,
  },
  'GET /v1/webhooks': { ...hooks, answer: Type.Object({ webhooks: Type.Array(Webhook) }) },
  /** Creates a webhook. `secret` signs the requests that the service sends, and is returned only here. */
  'POST /v1/webhooks': {
    ...hooks,
    body: Type.Object({ event: Event, url: Url }),
    answer: Type.Object({ webhook: Webhook, secret: Type.String() }),
  },
  'PATCH /v1/webhooks/:id': {
    ...hooks,
    body: Type.Partial(Type.Object({ event: Event, url: Url })),
    answer: Type.Object({ webhook: Webhook }),
  },
  'DELETE /v1/webhooks/:id': { ...hooks, answer: Nothing },
  'POST /me/ai-usage': {
    who: 'account',
    body: Type.Object({
      rows: Type.Array(
        Type.Object({
          orgId: Text(64, 1),
          day: Day,
          editorType: Text(20, 1),
          credits: Type.Number({ minimum: 0, maximum: 1e9 }),
        }),
        { maxItems: DAYS },
      ),
    }),
    answer: Nothing,
  },

  'GET /v1/teams/:team/projects': {
    who: 'account',
    scope: 'teams:read',
    answer: Type.Object({ projects: Type.Array(Type.Any()) }),
  },
  'GET /v1/projects/:project/files': {
    who: 'account',
    scope: 'teams:read',
    answer: Type.Object({ files: Type.Array(Type.Any()) }),
  },
} satisfies Record<string, Route>
