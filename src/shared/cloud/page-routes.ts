import { Type } from 'typebox'
import { Count, Nothing, OneOf, OrNull, Session, Text } from './records.ts'
import type { Route } from './route.ts'

/** What a link shows first: see `OpenIntent`. */
const Intent = Type.Partial(
  Type.Object({ 'node-id': Text(100), m: Text(20), dev: Text(20), review: Text(20) }),
)

export const pageRoutes = {
  /** For who opens the address that the service prints. */
  'GET /': { who: 'anybody', answer: 'page' },
  'GET /f/:key': { who: 'anybody', query: Intent, answer: 'page' },
  /** Only files that everybody with the link may see, without a password. */
  'GET /embed/:key': { who: 'anybody', query: Intent, answer: 'page' },
  'GET /health': { who: 'anybody', answer: Type.Object({ ok: Type.Boolean(), google: Type.Boolean() }) },
} satisfies Record<string, Route>

/** Only with `MIRELO_CLOUD_DEV=1` on a loopback address: accounts at once, faults and other times for tests. */
export const devRoutes = {
  'POST /dev/token': {
    who: 'anybody',
    body: Type.Object({ email: Text(254, 3), name: Type.Optional(Text(100)) }),
    answer: Session,
  },
  /** A fault holds until it is set anew; `{}` ends all. */
  'POST /dev/fault': {
    who: 'anybody',
    body: Type.Partial(
      Type.Object({
        /** Cuts all room sockets now. */
        cut: Type.Literal(true),
        /** The next calls answered "busy". */
        busy: Count,
        /** ms that every answer waits. */
        delay: Count,
        /** Writes fail as on a full disk. */
        full: Type.Boolean(),
        quota: Type.Record(Type.String(), Count),
        /** The service kills itself once the next changes are stored, before anybody is told. */
        dieUntold: Type.Boolean(),
        limits: OneOf('on', 'off'),
      }),
    ),
    answer: Nothing,
  },
  /** ms that an account's sessions last from now on while nobody is there; null for ever. */
  'POST /dev/idle': {
    who: 'anybody',
    body: Type.Object({ email: Text(254, 3), limit: OrNull(Count) }),
    answer: Nothing,
  },
  /** ms by which the service's time runs ahead. */
  'POST /dev/clock': {
    who: 'anybody',
    body: Type.Object({ ahead: Type.Integer() }),
    answer: Type.Object({ now: Count }),
  },
} satisfies Record<string, Route>
