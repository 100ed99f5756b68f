import { Type } from 'typebox'
import { Count, Nothing, OneOf, OrNull, Session, Text } from './records.ts'
import type { Route } from './route.ts'

/** Parameters of a link that determine what a file shows first, such as a layer. See `OpenIntent`. */
const Intent = Type.Partial(
  Type.Object({ 'node-id': Text(100), m: Text(20), dev: Text(20), review: Text(20) }),
)

export const pageRoutes = {
  /** The service's start page, for people who open the URL that the service prints when it starts. */
  'GET /': { who: 'anybody', answer: 'page' },
  'GET /f/:key': { who: 'anybody', query: Intent, answer: 'page' },
  /** Shows a file inside another website. Only for files that any user with the link may view without a password. */
  'GET /embed/:key': { who: 'anybody', query: Intent, answer: 'page' },
  'GET /health': { who: 'anybody', answer: Type.Object({ ok: Type.Boolean(), google: Type.Boolean() }) },
} satisfies Record<string, Route>

/**
 * Routes for tests. They create accounts, simulate faults and change the service's time. Available only with
 * `MIRELO_CLOUD_DEV=1` on a loopback address.
 */
export const devRoutes = {
  'POST /dev/token': {
    who: 'anybody',
    body: Type.Object({ email: Text(254, 3), name: Type.Optional(Text(100)) }),
    answer: Session,
  },
  /** Simulates faults. They stay active until the next request to this route, and `{}` ends all of them. */
  'POST /dev/fault': {
    who: 'anybody',
    body: Type.Partial(
      Type.Object({
        /** Closes the WebSocket connections of all rooms immediately. */
        cut: Type.Literal(true),
        /** Refuses this many of the next requests with the error "busy". */
        busy: Count,
        /** Delay of every response, in ms. */
        delay: Count,
        /** Makes all writes fail as if the disk were full. */
        full: Type.Boolean(),
        quota: Type.Record(Type.String(), Count),
        /**
         * Kills the service's process right after it has stored the next change. Clients aren't notified of the change.
         */
        dieUntold: Type.Boolean(),
        limits: OneOf('on', 'off'),
      }),
    ),
    answer: Nothing,
  },
  /** Sets the time without activity after which an account's sessions end, in ms. Null for never. */
  'POST /dev/idle': {
    who: 'anybody',
    body: Type.Object({ email: Text(254, 3), limit: OrNull(Count) }),
    answer: Nothing,
  },
  /** Sets the service's clock ahead by this many ms. */
  'POST /dev/clock': {
    who: 'anybody',
    body: Type.Object({ ahead: Type.Integer() }),
    answer: Type.Object({ now: Count }),
  },
} satisfies Record<string, Route>
