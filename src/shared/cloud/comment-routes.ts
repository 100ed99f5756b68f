/*
 * Declares the routes for a file's comments and for an account's notifications as plain data: who
 * may call each one and the schemas of its input and answer. Reading or changing comments answers
 * with the same `Comments` object, so a client can replace its state after each call; only the
 * upload of carried comments returns nothing. Marking notifications as read returns just the two
 * counts, while answering a request returns a page again.
 */
import { type TSchema, Type } from 'typebox'
import { COUNTS } from './limits.ts'
import { Count, Nothing, OneOf, Text } from './records.ts'
import type { Route } from './route.ts'

/**
 * Accepts every value at run time but has the static type `unknown`, so code must narrow it before
 * use.
 */
const Any = Type.Unsafe<unknown>(Type.Any())
const Texts = Type.Array(Text(254), { maxItems: 1000 })
/**
 * A file's comments as one user sees them: `CommentsState` without the fields that only the user's device can
 * fill in.
 */
const Comments = Type.Object({
  me: Any,
  canResolveAny: Type.Boolean(),
  canDeleteAny: Type.Boolean(),
  threads: Type.Array(Any),
})
/**
 * Bare properties, not a schema, so that they can be spread into several bodies. In the PATCH
 * body, `Type.Partial` makes `message` optional too.
 */
const Message = { message: Type.String(), mentions: Type.Optional(Any), messageMeta: Type.Optional(Any) }

/**
 * `threadId` must be present even when it is null; leaving it out fails validation.
 */
const Written = {
  id: Text(64, 6),
  threadId: Type.Union([Text(64), Type.Null()]),
  ...Message,
  anchor: Type.Optional(Any),
}

/**
 * The type parameter keeps the exact schemas of `given`, which a plain parameter type would widen.
 */
const commentRoute = <B extends { body?: TSchema; query?: TSchema }>(given: B) =>
  ({ who: 'viewer', account: true, answer: Comments, ...given }) as const

const Counts = { unread: Count, pending: Count }
const Page = Type.Object({ items: Type.Array(Any), ...Counts, next: Type.Optional(Type.String()) })

/**
 * `satisfies` checks each entry against `Route` but keeps the literal paths and schema types,
 * which a type annotation would lose.
 */
export const commentRoutes = {
  'GET /files/:key/comments': commentRoute({}),
  'POST /files/:key/comments': commentRoute({
    body: Type.Object(Written),
  }),
  /**
   * Uploads the comments that a file had before it was shared. The first comment of a thread precedes its replies. No
   * notifications are sent for these comments.
   */
  'POST /files/:key/comments/carried': {
    who: 'viewer',
    account: true,
    body: Type.Object({
      comments: Type.Array(
        Type.Object({
          ...Written,
          resolved: Type.Optional(Type.Boolean()),
          reactions: Type.Array(Text(32, 1), { maxItems: 100 }),
        }),
        { maxItems: COUNTS.carriedComments },
      ),
    }),
    answer: Nothing,
  },
  'PATCH /files/:key/comments/:id': commentRoute({
    body: Type.Partial(Type.Object({ ...Message, resolved: Type.Boolean(), anchor: Any })),
  }),
  'DELETE /files/:key/comments/:id': commentRoute({}),
  'POST /files/:key/comments/read': commentRoute({
    body: Type.Object({ threadIds: Texts, read: Type.Boolean() }),
  }),
  'PUT /files/:key/comments/:id/reactions': commentRoute({ body: Type.Object({ emoji: Text(32, 1) }) }),
  'DELETE /files/:key/comments/:id/reactions': commentRoute({ query: Type.Object({ emoji: Text(32, 1) }) }),

  'GET /notifications': {
    who: 'account',
    query: Type.Partial(
      Type.Object({ filter: OneOf('unread', 'requests'), file: Text(64), before: Text(64), limit: Text(6) }),
    ),
    answer: Page,
  },
  'POST /notifications/read': {
    who: 'account',
    body: Type.Object({
      all: Type.Optional(Type.Boolean()),
      ids: Type.Optional(Texts),
      read: Type.Boolean(),
    }),
    answer: Type.Object(Counts),
  },
  'GET /notifications/prefs': { who: 'account', answer: Any },
  'PUT /notifications/prefs': { who: 'account', body: Any, answer: Any },
  'POST /notifications/:id/answer': {
    who: 'account',
    query: Type.Object({ filter: Type.Optional(OneOf('requests')) }),
    body: Type.Object({ approve: Type.Boolean() }),
    answer: Page,
  },
} satisfies Record<string, Route>
