import { Type } from 'typebox'
import { COUNTS, SIZES } from './limits.ts'
import { Nothing, Sha1, Text } from './records.ts'
import type { Route } from './route.ts'

/**
 * Routes for previews. A preview is a read-only copy of a file that any user with its URL can open. A preview's id
 * belongs to the first account that uploads something for it.
 */
export const previewRoutes = {
  'POST /previews/:id/images/missing': {
    who: 'account',
    body: Type.Object({ sha1s: Type.Array(Sha1, { maxItems: COUNTS.previewImages }) }),
    answer: Type.Object({ missing: Type.Array(Type.String()) }),
  },
  'GET /previews/:id/images/:sha1': { who: 'anybody', rate: 'blobs', answer: 'bytes' },
  'PUT /previews/:id/images/:sha1': {
    who: 'account',
    rate: 'blobs',
    body: { bytes: SIZES.blob },
    answer: Nothing,
  },
  'GET /previews/:id/doc': { who: 'anybody', answer: 'bytes' },
  'PUT /previews/:id/doc': { who: 'account', body: { bytes: SIZES.snapshot }, answer: Nothing },
  'GET /previews/:id/manifest': { who: 'anybody', answer: Type.Record(Type.String(), Type.Unknown()) },
  /** Completes the publication of a preview. From now on its URL shows the uploaded content. */
  'PUT /previews/:id/manifest': {
    who: 'account',
    body: Type.Object({ manifest: Type.Record(Type.String(), Type.Unknown()), fileKey: Text(64, 1) }),
    answer: Type.Object({ url: Type.String() }),
  },
  'DELETE /previews/:id': { who: 'account', answer: Nothing },
  'GET /p/:id': { who: 'anybody', answer: 'page' },
} satisfies Record<string, Route>
