/*
 * Checks who may publish a file as a library, takes in the contents and images of its assets, and
 * commits numbered versions. A client asks which parts the library lacks, uploads those singly or
 * in a bundle, and then commits; the commit is refused while a part is still missing. Parts and
 * the version's JSON take the same path: receiveUploadWithQuota, then storePermanently, whose
 * callback writes the rows that point to the stored object.
 */
import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { unpackFrames } from '../../src/shared/cloud/frames.ts'
import { SHA1 } from '../../src/shared/cloud/keys.ts'
import type { LibraryCommit } from '../../src/shared/cloud/library-routes.ts'
import {
  countLibraryAssets,
  createPublishPreview,
  createRedirects,
  isAssetKey,
  type LibraryAsset,
  type LibraryVersion,
  validatePublishAssets,
  withUserFacingVersions,
} from '../../src/shared/store/libraries.ts'
import { type Access, accessOf, type FileRow } from '../access/access.ts'
import { requireQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, firstRow } from '../engines/db.ts'
import {
  type ReceivedData,
  receiveUploadWithQuota,
  storePermanently,
  wrongHashError,
} from '../files/stored-data.ts'
import { forbidden, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { findLibrary, findMovedAssetRedirects, type Library, toLibraryRecord } from './library-access.ts'
import { findCandidateParts, readManifestOrPrevious } from './library-versions.ts'

/** Throws if the user can't publish this file as a library. The error says why. */
export async function requirePublishPermission(service: Service, { file, rights }: Access, caller: Caller) {
  if (file.main_key !== null)
    throw new Refusal('branch_cannot_publish', 'Libraries can only be published from the main file')
  // For a file without an organisation this finds nobody, because `= NULL` matches no row in SQL.
  // Such a file and a user from outside the organisation end in the same refusal below.
  const person = await firstRow(
    service.db.all<{ seat: string }>('SELECT seat FROM org_people WHERE org_id = $1 AND user_id = $2', [
      file.org_id,
      caller.user.id,
    ]),
  )
  if (!file.org_id || !person) throw forbidden()
  // This comes before the check of the rights, so a user without a Full seat gets that reason even
  // if they can't edit the file either.
  if (person.seat !== 'full') throw new Refusal('seat_required', 'You need a Full seat to publish a library')
  if (!rights.canEdit || file.trashed_at !== null) throw forbidden()
  if (file.folder_id === null)
    throw new Refusal('draft_cannot_publish', 'Move this file to a folder to publish it as a library')
}

interface NewLibraryPart {
  /** Key of the asset; empty for an image */
  asset: string
  /**
   * SHA-1 of the bytes for an image, the versionHash sent by the client for an asset
   */
  hash: string
  /**
   * Offset in bytes within the stored object; 0 if the part was uploaded alone
   */
  start: number
  size: number
}

/**
 * Stores the received data, and the position of each part in it. Parts that the library already has aren't replaced,
 * unless their data was lost.
 */
const storeLibraryParts = (
  service: Service,
  file: FileRow,
  received: ReceivedData,
  parts: NewLibraryPart[],
) =>
  storePermanently(service, received, async (t, object) => {
    // A healthy row stays as it is when the same part arrives again, so it keeps pointing to the
    // same bytes. Only a row whose object has lost_at set is led to the new object. If a bundle
    // contains a part twice, the first copy wins.
    for (const { asset, hash, start, size } of parts)
      await t.all(
        `INSERT INTO library_parts (library_key, asset, hash, object, start, size)
         VALUES ($1, $2, $3, $4, $5, $6) ON CONFLICT (library_key, asset, hash)
         DO UPDATE SET object = $4, start = $5, size = $6
         WHERE library_parts.object IN (SELECT id FROM objects WHERE lost_at IS NOT NULL)`,
        [file.key, asset, hash, object, start, size],
      )
  })

export async function receiveLibraryPart(
  service: Service,
  file: FileRow,
  { asset, hash }: { asset: string; hash: string },
  bytes: { stream: Readable; size: number },
) {
  if ((asset && !isAssetKey(asset)) || !SHA1.test(hash)) throw new Refusal('invalid', 'That is no asset')
  await receiveUploadWithQuota(service, bytes, file, async (received) => {
    // An image is named by the SHA-1 of its bytes, so its name can be compared with what arrived
    // before a row points to it.
    if (!asset && received.sha1 !== hash) throw wrongHashError()
    await storeLibraryParts(service, file, received, [{ asset, hash, start: 0, size: received.size }])
  })
}

export async function receiveLibraryBundle(
  service: Service,
  file: FileRow,
  { stream, size }: { stream: Readable; size: number },
) {
  // The quota is asked with the declared size before the stream is read, because the whole bundle
  // is then collected in memory.
  await requireQuota(service, service.db, file.owner_id, 'storage_bytes', size)
  const pieces: Uint8Array[] = []
  for await (const piece of stream) pieces.push(piece)
  const bytes = Buffer.concat(pieces)
  const parts = unpackFrames(bytes)?.map(({ head, bytes: part }): NewLibraryPart => {
    const isPicture = head.type === 'blob'
    const [asset, hash] = isPicture ? ['', head.sha1] : [head.key, head.versionHash]
    if ((!isPicture && !isAssetKey(asset)) || !isAssetKey(hash))
      throw new Refusal('invalid', 'A part of the bundle has no name')
    if (isPicture && createHash('sha1').update(part).digest('hex') !== hash) throw wrongHashError()
    // The part has to be a view into the bundle's memory, not a copy, for this subtraction to
    // work. A Buffer may itself begin inside a larger block: if the bundle begins at 1024 there
    // and the part at 1100, the part starts at 76 in the stored object.
    return { asset: asset as string, hash, start: part.byteOffset - bytes.byteOffset, size: part.length }
  })
  // No result from unpackFrames leaves `parts` undefined. A stream that was shorter or longer than
  // declared is refused too, even if its frames could be read.
  if (!parts || bytes.length !== size) throw new Refusal('invalid', 'The bundle isn’t whole')
  if (parts.length > 0)
    await receiveUploadWithQuota(service, { stream: Readable.from([bytes]), size }, file, (received) =>
      storeLibraryParts(service, file, received, parts),
    )
}

/**
 * Returns which of these assets' contents and images the library doesn't have yet, so that the client uploads only
 * those.
 */
export async function findMissingParts(
  service: Service,
  libraryKey: string,
  { payloads, blobs }: { payloads: { key: string; versionHash: string }[]; blobs: string[] },
) {
  const named = payloads.map((payload) => payload.key)
  // Images are stored under the empty asset key, so that key is added to the search when there are
  // images to look for.
  const rows = await findCandidateParts(service, libraryKey, blobs.length > 0 ? [...named, ''] : named)
  const there = new Set(rows.map(({ asset, hash }) => `${asset}@${hash}`))
  return {
    payloads: payloads.filter(({ key: asset, versionHash }) => !there.has(`${asset}@${versionHash}`)),
    blobs: [...new Set(blobs)].filter((sha1) => !there.has(`@${sha1}`)),
  }
}

/**
 * Returns the published assets and everything on which they depend. Dependencies that nothing needs any more are left
 * out.
 */
function withoutUnusedDependencies(assets: readonly LibraryAsset[]): LibraryAsset[] {
  // If A is published and needs B, and B needs C, then A, B and C stay, while a dependency D that
  // none of them needs is dropped. Circular dependencies end too, as a set takes each asset once.
  const byKey = new Map(assets.map((asset) => [asset.key, asset]))
  const needed = new Set(assets.filter(({ dependencyOnly }) => !dependencyOnly))
  // This loop also visits assets that are added to the set while it runs.
  for (const { dependencies } of needed)
    for (const key of dependencies) {
      const asset = byKey.get(key)
      if (asset) needed.add(asset)
    }
  // Filtering the given list, rather than returning the set, keeps the assets in the client's
  // order.
  return assets.filter((asset) => needed.has(asset))
}

/**
 * Keeps only the moves of assets from files that the user can edit. After a move, all files that use the asset are led
 * to its new library, so other users must not be able to claim one.
 */
async function filterPermittedMoves(service: Service, caller: Caller, moves: LibraryCommit['moves'] = []) {
  const person = { id: caller.user.id, guest: false }
  // One answer for each source file, so that many moves from the same file ask for its access
  // once. A failed lookup counts as no permission: those moves are dropped without an error, and
  // the rest is still published.
  const left = new Map<string, boolean>()
  for (const { fromLibraryFileKey: from } of moves)
    if (!left.has(from))
      left.set(
        from,
        await accessOf(service, person, from).then(
          ({ rights }) => rights.canEdit,
          () => false,
        ),
      )
  return moves.filter(({ fromLibraryFileKey }) => left.get(fromLibraryFileKey))
}

/** Publishes the next version of a library. Throws `head_moved` if another user has published one in the meantime. */
export async function publishLibraryVersion(
  service: Service,
  file: FileRow,
  caller: Caller,
  body: LibraryCommit,
): Promise<{ version: LibraryVersion; library: Library }> {
  const { db } = service
  const { key } = file
  // Unused dependencies go first, so they are neither validated nor reported as missing parts.
  const assets = withoutUnusedDependencies(body.assets as LibraryAsset[])
  validatePublishAssets(assets)
  const missing = await findMissingParts(service, key, {
    payloads: assets,
    blobs: assets.flatMap(({ thumbnail }) => thumbnail?.sha1 ?? []),
  })
  if (missing.payloads.length + missing.blobs.length > 0)
    throw new Refusal('invalid', 'Parts of the library are missing', { field: 'assets' })

  const before = await findLibrary(db, key)
  const latest = before?.latest ?? 0
  const headMovedError = () => new Refusal('head_moved', 'Someone else published this library')
  // Stops early, before the previous manifest is read, if the client's work isn't based on the
  // newest version. A first publication must give 0 as its base. The statement in `store` repeats
  // this check at the time of writing.
  if (latest !== body.baseVersion) throw headMovedError()
  const previous = latest > 0 ? await readManifestOrPrevious(service, key, latest) : null
  const n = latest + 1
  const now = service.now()
  // Moves recorded by earlier versions are carried along, because the update below replaces the
  // whole moved_in column.
  const movedIn = before ? toLibraryRecord(before).movedIn : []
  const moves = createRedirects(await filterPermittedMoves(service, caller, body.moves), key, n, now, movedIn)
  const preview = createPublishPreview(
    previous,
    assets,
    await findMovedAssetRedirects(db, { key, org_id: file.org_id ?? '' }),
  )
  const keys = (some: LibraryAsset[]) => some.map((asset) => asset.key)
  const version: LibraryVersion = {
    libraryFileKey: key,
    version: n,
    publishedAt: now,
    description: body.description,
    changes: {
      created: keys(preview.created),
      modified: keys(preview.modified),
      removed: keys(preview.removed),
      moved: [...preview.moved, ...moves],
    },
    assets: withUserFacingVersions(assets, previous, n),
  }
  const bytes = Buffer.from(JSON.stringify(version))
  const store = async (t: Db, object: string) => {
    const values = [
      key,
      body.scope,
      n,
      now,
      JSON.stringify(countLibraryAssets(assets)),
      JSON.stringify([...movedIn, ...moves]),
      JSON.stringify(body.collections),
    ]
    // Two users may both have read version 4 and passed the check above. The first update sets
    // `latest` to 5, so the second finds no row with 4 and returns nothing. For a first
    // publication, the conflict on the key does the same. An update also sets the status back to
    // 'published' and leaves first_at alone.
    const made =
      latest === 0
        ? await t.all(
            `INSERT INTO libraries
               (key, status, scope, latest, first_at, last_at, counts, moved_in, collections)
             VALUES ($1, 'published', $2, $3, $4, $4, $5, $6, $7) ON CONFLICT (key) DO NOTHING RETURNING key`,
            values,
          )
        : await t.all(
            `UPDATE libraries SET status = 'published', scope = $2, latest = $3, last_at = $4, counts = $5,
               moved_in = $6, collections = $7
             WHERE key = $1 AND latest = $8 RETURNING key`,
            [...values, latest],
          )
    // Throwing here comes before the version row is written, so the loser of such a race adds no
    // entry to library_versions.
    if (made.length === 0) throw headMovedError()
    await t.all(
      'INSERT INTO library_versions (library_key, n, at, object, size) VALUES ($1, $2, $3, $4, $5)',
      [key, n, now, object, bytes.length],
    )
  }
  await receiveUploadWithQuota(
    service,
    { stream: Readable.from([bytes]), size: bytes.length },
    file,
    (received) => storePermanently(service, received, store),
  )
  // Read again, because `before` still holds the old row, or nothing after a first publication.
  return { version, library: (await findLibrary(db, key))! }
}
