import { Type } from 'typebox'
import { COUNTS, SIZES } from './limits.ts'
import { Count, Nothing, OrNull, Sha1, Text, Version } from './records.ts'
import type { Route } from './route.ts'

/** Numbers of a query come as text. */
const Whole = Type.String({ pattern: '^\\d{1,15}$' })
const Hashes = Type.Object({ sha1s: Type.Array(Sha1, { maxItems: COUNTS.hashes }) })
const Receipt = Type.Object({ part: Count, sha1: Sha1 })

export const contentRoutes = {
  /**
   * Layer ids: this installation's number in the file's family, and a block of counters above `after` that
   * nobody else gets. `end` isn't part of it.
   */
  'POST /files/:key/ids': {
    who: 'editor',
    body: Type.Object({ after: Count }),
    answer: Type.Object({ ordinal: Count, start: Count, end: Count }),
  },

  /** With x-seq and x-sha1. `before` asks for the snapshot before that one. */
  'GET /files/:key/snapshot': {
    who: 'viewer',
    forPlayers: true,
    rate: 'files',
    query: Type.Object({ before: Type.Optional(Whole) }),
    answer: 'bytes',
  },
  /** Only storing it runs in the room's line: nobody's changes wait for a gigabyte on its way. */
  'PUT /files/:key/snapshot': {
    who: 'editor',
    rate: 'files',
    atRoom: true,
    query: Type.Object({ seq: Whole }),
    body: { bytes: SIZES.snapshot },
    answer: Nothing,
  },
  /**
   * The frames with `after` < seq <= `to`, as many as fit: each behind its length. As on the socket, the text that names
   * a schema stands before the first frame that was written under it.
   */
  'GET /files/:key/frames': {
    who: 'viewer',
    forPlayers: true,
    query: Type.Object({ after: Whole, to: Type.Optional(Whole) }),
    answer: 'bytes',
  },

  'GET /files/:key/blobs/:sha1': { who: 'viewer', forPlayers: true, rate: 'blobs', answer: 'bytes' },
  'PUT /files/:key/blobs/:sha1': {
    who: 'editor',
    rate: 'blobs',
    body: { bytes: SIZES.blob },
    answer: Nothing,
  },
  'POST /files/:key/blobs/sizes': {
    who: 'viewer',
    forPlayers: true,
    body: Hashes,
    answer: Type.Object({ sizes: Type.Record(Type.String(), Count) }),
  },
  'POST /files/:key/blobs/missing': {
    who: 'editor',
    rate: 'files',
    body: Hashes,
    answer: Type.Object({ missing: Type.Array(Sha1) }),
  },
  'POST /files/:key/blobs/:sha1/uploads': {
    who: 'editor',
    rate: 'blobs',
    body: Type.Object({ size: Type.Integer({ minimum: 1, maximum: SIZES.blob }) }),
    answer: Type.Union([
      Type.Object({ done: Type.Literal(true) }),
      Type.Object({ uploadId: Type.String(), partSize: Count }),
    ]),
  },
  'PUT /files/:key/blobs/:sha1/uploads/:upload/parts/:part': {
    who: 'editor',
    rate: 'blobs',
    body: { bytes: SIZES.blobPart },
    answer: Receipt,
  },
  'POST /files/:key/blobs/:sha1/uploads/:upload/complete': {
    who: 'editor',
    rate: 'blobs',
    body: Type.Object({ parts: Type.Array(Receipt, { minItems: 1, maxItems: 1000 }) }),
    answer: Nothing,
  },
  'DELETE /files/:key/blobs/:sha1/uploads/:upload': { who: 'editor', rate: 'blobs', answer: Nothing },

  'GET /files/:key/thumbnail': { who: 'viewer', rate: 'files', answer: 'bytes' },
  'PUT /files/:key/thumbnail': {
    who: 'editor',
    rate: 'files',
    body: { bytes: SIZES.thumbnail },
    answer: Nothing,
  },
  'GET /schemas/:sha1': { who: 'guest', answer: 'bytes' },
  'PUT /schemas/:sha1': { who: 'account', body: { bytes: SIZES.schema }, answer: Nothing },

  'GET /files/:key/versions': {
    who: 'viewer',
    answer: Type.Object({ versions: Type.Array(Version) }),
  },
  'POST /files/:key/versions': {
    who: 'editor',
    inRoom: true,
    body: Type.Object({
      kind: Type.Optional(Text(40, 1)),
      title: Type.Optional(OrNull(Text(300))),
      description: Type.Optional(OrNull(Text(10_000))),
      restoredFrom: Type.Optional(OrNull(Text(64))),
      libraryVersion: Type.Optional(OrNull(Count)),
    }),
    answer: Type.Object({ version: Version }),
  },
  'GET /files/:key/versions/:id': { who: 'viewer', answer: Type.Object({ version: Version }) },
  'PATCH /files/:key/versions/:id': {
    who: 'editor',
    body: Type.Partial(Type.Object({ title: OrNull(Text(300)), description: OrNull(Text(10_000)) })),
    answer: Type.Object({ version: Version }),
  },
  /** The nearest snapshot at or before the version, with x-seq: the reader adds the frames up to its seq. */
  'GET /files/:key/versions/:id/snapshot': { who: 'viewer', answer: 'bytes' },
  'PUT /files/:key/versions/:id/snapshot': {
    who: 'editor',
    body: { bytes: SIZES.snapshot },
    answer: Nothing,
  },
  /** One autosave in five minutes; more often changes nothing, but before a version is restored. */
  'POST /files/:key/savepoint': {
    who: 'editor',
    inRoom: true,
    query: Type.Object({ always: Type.Optional(Type.Literal('1')) }),
    answer: Nothing,
  },
} satisfies Record<string, Route>
