import { Type } from 'typebox'
import { Email, NoLetter, Nothing, Text } from './records.ts'
import type { Route } from './route.ts'

const Any = Type.Unsafe<unknown>(Type.Any())
const Anything = Type.Record(Type.String(), Any)
const Links = Type.Object({ devResources: Type.Array(Any) })
const Link = Type.Object({ devResource: Any })
const Members = Type.Object({ members: Type.Array(Any) })

/**
 * Settings for routes that change the file's links or component code. Their requests run one after another in a queue
 * for each file, because each change builds on the previous one.
 */
const writes = { who: 'developer', inRoom: true } as const
const invites = { who: 'editor', inRoom: true } as const

/**
 * Routes for handing designs over to developers: links on layers, code for components, and notifications
 * about a design's status.
 */
export const handOffRoutes = {
  /** Lists the links on layers. `nodeIds` are layer ids separated by commas. */
  'GET /files/:key/dev-resources': {
    who: 'viewer',
    query: Type.Object({ nodeIds: Type.Optional(Text(50_000)) }),
    answer: Links,
  },
  'POST /files/:key/dev-resources': {
    ...writes,
    // the id of a layer inside nested instances is long, because it contains the ids of all these instances
    body: Type.Object({ nodeId: Text(2000), name: Type.Optional(Type.String()), url: Type.String() }),
    answer: Link,
  },
  'PATCH /files/:key/dev-resources/:id': {
    ...writes,
    body: Type.Partial(Type.Object({ name: Type.String(), url: Type.String() })),
    answer: Link,
  },
  'DELETE /files/:key/dev-resources/:id': { ...writes, answer: Nothing },

  'GET /files/:key/code-connect': {
    who: 'viewer',
    answer: Type.Object({ mappings: Type.Array(Any) }),
  },
  'PUT /files/:key/code-connect': { ...writes, body: Anything, answer: Type.Object({ mapping: Any }) },
  'DELETE /files/:key/code-connect/:node': {
    ...writes,
    query: Type.Object({ label: Text(200) }),
    answer: Nothing,
  },

  /** Notifies all users who follow the status of the file's designs. */
  'POST /files/:key/dev-status': { who: 'editor', body: Anything, answer: Nothing },
  'POST /files/:key/dev-status/viewed': { who: 'viewer', account: true, answer: Nothing },
  'PUT /files/:key/dev-status/notify': {
    who: 'viewer',
    account: true,
    body: Type.Object({ notify: Type.Optional(Type.Boolean()) }),
    answer: Nothing,
  },

  /** Lists people who may only play the file's prototype and can't see the file itself. */
  'GET /files/:key/prototype-members': { who: 'editor', answer: Members },
  'PUT /files/:key/prototype-members': {
    ...invites,
    body: Type.Object({ email: Email }),
    answer: Type.Object({ noLetter: NoLetter }),
  },
  'DELETE /files/:key/prototype-members/:email': { ...invites, answer: Nothing },
} satisfies Record<string, Route>
