import { createHash } from 'node:crypto'
import { SIZES, TRIES } from '../../src/shared/cloud/limits.ts'
import { packChangeFrames } from '../../src/shared/cloud/room.ts'
import { bytesLeftForChanges, limitOf, quotaErrorOfOwner } from '../accounts/quotas.ts'
import { enforceAttemptLimit } from '../counters.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { reserveLayerIds } from '../files/layer-ids.ts'
import { readLatestSnapshot, requireSnapshotQuota, storeSnapshot } from '../files/snapshots.ts'
import { type ReceivedData, receiveUploadWithQuota, wrongHashError } from '../files/stored-data.ts'
import { notFound, Refusal } from '../refusal.ts'
import { encodeStoredFrame, readStoredFrames, schemaMessage } from '../rooms/stored-changes.ts'
import type { RouteGroup } from './checked-routes.ts'

const sha1Of = (bytes: Uint8Array) => createHash('sha1').update(bytes).digest('hex')
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex')

/**
 * Registers the routes for a file's content: IDs for new layers, snapshots of the document, the changes since a
 * snapshot, and the thumbnail.
 */
export const registerFileContent: RouteGroup = (serve, service) => {
  const { db } = service

  serve('POST /files/:key/ids', ({ access, body, caller }) =>
    reserveLayerIds(service, access.file, caller.session.installation, body.after),
  )

  serve('GET /files/:key/snapshot', async ({ params, query }) =>
    readLatestSnapshot(
      service,
      params.key,
      query.before === undefined ? undefined : Number(query.before) - 1,
    ),
  )

  serve('PUT /files/:key/snapshot', async ({ params, query, bytes, caller, access, recheckAccess }) => {
    const { file } = access
    const seq = Number(query.seq)
    const checkQuota = (t: Db, more: number) =>
      requireSnapshotQuota(service, t, file, { seq, size: bytes.size, more })
    const store = (received: ReceivedData) =>
      service.line.run(params.key, async () => {
        await recheckAccess()
        await storeSnapshot(service, file, seq, caller, received)
      })
    await receiveUploadWithQuota(service, bytes, file, store, checkQuota)
    return {}
  })

  serve('GET /files/:key/frames', async ({ params, query }) => {
    const after = Number(query.after)
    const to = query.to === undefined ? Number.MAX_SAFE_INTEGER : Number(query.to)
    const frames = await readStoredFrames(service, params.key, after, to, SIZES.frames)
    if (frames.some(({ seq }, i) => seq !== after + 1 + i))
      throw new Refusal('not_found', 'These changes aren’t kept any more')
    let schema: string | null = null
    const list = frames.flatMap((frame) => {
      const isNew = frame.schema_sha1 && frame.schema_sha1 !== schema
      schema = frame.schema_sha1 ?? schema
      return isNew
        ? [Buffer.from(schemaMessage(schema!)), encodeStoredFrame(frame)]
        : [encodeStoredFrame(frame)]
    })
    const packed = packChangeFrames(list)
    return { bytes: packed, size: packed.length }
  })

  serve('GET /files/:key/thumbnail', async ({ params }) => {
    const row = await firstRow(
      db.all<{ bytes: Uint8Array }>('SELECT bytes FROM thumbnails WHERE file_key = $1', [params.key]),
    )
    if (!row) throw notFound()
    return { bytes: row.bytes, size: row.bytes.length }
  })

  serve('PUT /files/:key/thumbnail', async ({ params, bytes, access, recheckAccess }) => {
    const { owner_id: owner } = access.file
    if ((await bytesLeftForChanges(service, db, owner)) <= 0)
      throw quotaErrorOfOwner(owner, 'storage_bytes', await limitOf(service, db, owner, 'storage_bytes'))
    const picture = Buffer.concat(await bytes.stream.toArray())
    await recheckAccess()
    if (!picture.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE))
      throw new Refusal('invalid', 'A thumbnail is a PNG')
    await db.all(
      `INSERT INTO thumbnails (file_key, bytes, at) VALUES ($1, $2, $3)
       ON CONFLICT (file_key) DO UPDATE SET bytes = $2, at = $3`,
      [params.key, picture, service.now()],
    )
    return {}
  })

  serve('GET /schemas/:sha1', async ({ params }) => {
    const row = await firstRow(
      db.all<{ bytes: Uint8Array }>('SELECT bytes FROM schemas WHERE sha1 = $1', [params.sha1]),
    )
    if (!row) throw notFound()
    return { bytes: row.bytes, size: row.bytes.length }
  })

  serve('PUT /schemas/:sha1', async ({ params, bytes, caller }) => {
    const schema = Buffer.concat(await bytes.stream.toArray())
    if (sha1Of(schema) !== params.sha1) throw wrongHashError()
    if ((await db.all('SELECT 1 AS one FROM schemas WHERE sha1 = $1', [params.sha1])).length > 0) return {}
    const { each, window } = TRIES.schemas
    await enforceAttemptLimit(service, `user:${caller.user.id}`, 'schemas', each, window)
    await db.all('INSERT INTO schemas (sha1, bytes) VALUES ($1, $2) ON CONFLICT (sha1) DO NOTHING', [
      params.sha1,
      schema,
    ])
    return {}
  })
}
