import { Type } from 'typebox'
import { COUNTS, SIZES } from './limits.ts'
import { Count, Nothing, OrNull, Sha1, Text, Version } from './records.ts'
import type { Route } from './route.ts'

/** A whole number in the query string, where all values are text. */
const Whole = Type.String({ pattern: '^\\d{1,15}$' })
const Hashes = Type.Object({ sha1s: Type.Array(Sha1, { maxItems: COUNTS.hashes }) })
const Receipt = Type.Object({ part: Count, sha1: Sha1 })

export const contentRoutes = {
  /**
   * Reserves ids for new layers. A layer id consists of the device's number (`ordinal`), which is unique
   * within the file and its branches, and a counter. The device gets the counters from `start` up to but not
   * including `end`, all greater than `after`.
   */
  'POST /files/:key/ids': {
    who: 'editor',
    body: Type.Object({ after: Count }),
    answer: Type.Object({ ordinal: Count, start: Count, end: Count }),
  },

  /**
   * Returns the file's newest snapshot. With `before`, returns the newest one before that frame. The headers `x-seq`
   * and `x-sha1` contain its frame number and hash.
   */
  'GET /files/:key/snapshot': {
    who: 'viewer',
    forPlayers: true,
    rate: 'files',
    query: Type.Object({ before: Type.Optional(Whole) }),
    answer: 'bytes',
  },
  /**
   * Uploads a snapshot of the file. Only storing the snapshot occupies the room's queue, not the upload. Other users'
   * changes therefore don't have to wait while a gigabyte is uploaded.
   */
  'PUT /files/:key/snapshot': {
    who: 'editor',
    rate: 'files',
    atRoom: true,
    query: Type.Object({ seq: Whole }),
    body: { bytes: SIZES.snapshot },
    answer: Nothing,
  },
  /**
   * Returns the frames with `after` < seq <= `to`, as many as fit into one response, each preceded by its
   * length. As on the room's WebSocket, a text message names the schema before the first frame that was
   * written in it.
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
  /**
   * Returns the nearest snapshot at or before the version, with its frame number in `x-seq`. The client
   * applies the frames between the snapshot and the version.
   */
  'GET /files/:key/versions/:id/snapshot': { who: 'viewer', answer: 'bytes' },
  'PUT /files/:key/versions/:id/snapshot': {
    who: 'editor',
    body: { bytes: SIZES.snapshot },
    answer: Nothing,
  },
  /**
   * Saves a version automatically. Does nothing if the last one is less than 5 minutes old. With `always`, saves a
   * version in any case, which is needed before an older version is restored.
   */
  'POST /files/:key/savepoint': {
    who: 'editor',
    inRoom: true,
    query: Type.Object({ always: Type.Optional(Type.Literal('1')) }),
    answer: Nothing,
  },
} satisfies Record<string, Route>
