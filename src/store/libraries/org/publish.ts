/*
 * Publishes a library file to the service and updates the local records to match. It asks which
 * payloads and images the service lacks, uploads those, and only then posts the list of assets
 * that refers to them. The latest version, read before the uploads, is the base for the whole
 * publish, and a conflict found here or by the service gives the same error. Uploads go in bundles
 * until the service answers 'not-found', which is remembered on the shared `OrgLibraries`. Local
 * records are written once the service has returned the new version.
 */
import { encodeFrameHead, packFrames } from '../../../shared/cloud/frames.ts'
import { SHA1 } from '../../../shared/cloud/keys.ts'
import { messageImageHashes } from '../../../shared/document/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { decodeMessage, guidKey, type Message } from '../../../shared/schema/index.ts'
import {
  createPublishPreview,
  isAssetKey,
  isStoreError,
  type LibraryAsset,
  type LibraryVersion,
  PAYLOAD_MISSING,
  type PublishAsset,
  type PublishedVersion,
  type PublishPreview,
  type PublishRequest,
  StoreError,
  toLibraryAsset,
  validatePublishAssets,
  withUserFacingVersions,
} from '../../../shared/store/index.ts'
import type { Part } from '../../cloud/transfers/uploads.ts'
import { prepareImageReader } from '../../images-for-copy.ts'
import { readPngSize } from '../../png-size.ts'
import { invalidInputError } from '../../workspace/rules.ts'
import type { AccountLibraries, OrgLibraries } from './libraries.ts'

/** Maximum size of a bundle (several items in one upload) in bytes, and maximum number of its items. */
const BUNDLE_LIMITS = { bytes: 4 * 1024 * 1024, items: 500 }
/** Items larger than this are uploaded by themselves. In bytes. */
const MAX_BUNDLED_BYTES = 4 * 1024 * 1024
/** How many uploads run at the same time. */
const MAX_PARALLEL_UPLOADS = 4

/**
 * In a bundle, the header is packed in front of the item's bytes. For an item uploaded by itself,
 * its fields go into the request's path.
 */
type UploadHeader = { type: 'payload'; key: string; versionHash: string } | { type: 'blob'; sha1: string }
/** The content of an asset, or an image, that has to be uploaded. */
export interface UploadItem {
  head: UploadHeader
  bytes: Uint8Array
}

export async function previewOrgPublish(
  libraries: OrgLibraries,
  libraryKey: string,
  assets: PublishAsset[] = [],
): Promise<PublishPreview> {
  // Runs first, so an invalid list fails before the latest version is requested.
  validatePublishAssets(assets)
  return createPublishPreview(await libraries.latest(libraryKey), assets, [])
}

/**
 * Publishes a library. Uploads the contents and images that the service lacks, and then the list of assets, from which
 * the service creates a new version.
 */
export async function publishToOrg(
  libraries: OrgLibraries,
  request: PublishRequest,
): Promise<PublishedVersion> {
  const { cloud, host } = libraries
  const key = request.libraryFileKey
  const accountLibraries = await libraries.loadAccountLibraries()
  // The library may exist after this publish, so it is no longer marked as absent. The mark stays
  // removed even if a later step throws.
  accountLibraries.absent.delete(key)
  const copy = host.localCopyOf(key)
  if (!copy) throw new StoreError('not-found', t("This file isn't open here"))
  validatePublishAssets(request.assets)
  checkMoves(request)
  if (!libraries.signedIn) throw new StoreError('offline', t('Log in to publish'))
  const previous = await libraries.latest(key)
  // A library without a previous version counts as version 0, so its first publish is numbered 0 +
  // 1 = 1 below.
  const latest = previous?.version ?? 0
  // If the caller started from version 3 and the latest is 4, this stops before anything is
  // uploaded. A request without a base version skips the check.
  if (request.baseVersion !== undefined && request.baseVersion !== latest) throw conflictError()

  const entries: LibraryAsset[] = []
  const messages = new Map<string, Message>()
  const payloads = new Map<string, Uint8Array>()
  // Hashes of thumbnails, kept apart from `shown` because a lost thumbnail is just removed, while
  // a lost image inside an asset is reported to the caller.
  const pictures = new Set<string>()
  /** Images in the assets themselves, as opposed to their thumbnails. */
  const shown = new Set<string>()
  for (const asset of request.assets) {
    const thumbnail = await saveOrReuseThumbnail(libraries, asset, previous)
    if (thumbnail) pictures.add(thumbnail.sha1)
    entries.push(toLibraryAsset(asset, thumbnail))
    // An asset without a payload stays in the list. Its content is needed only if the service
    // lacks it, and is then looked for in the cache.
    if (!(asset.payload instanceof Uint8Array)) continue
    // Decoding is also a check: an unreadable payload throws before the first upload.
    const message = decodePayload(asset)
    if (asset.kind === 'VARIABLE_COLLECTION') messages.set(asset.key, message)
    payloads.set(asset.key, asset.payload)
    for (const sha1 of messageImageHashes(message)) shown.add(sha1)
  }

  // The set merges an image that is both a thumbnail and part of an asset, and hashes that don't
  // have the form of a SHA-1 aren't asked about. The inner `key` is the asset's, not the
  // library's.
  const lacking = await cloud.client.call('POST /libraries/:key/missing', {
    params: { key },
    body: {
      payloads: entries.map(({ key, versionHash }) => ({ key, versionHash })),
      blobs: [...new Set([...pictures, ...shown])].filter((sha1) => SHA1.test(sha1)),
    },
  })
  const items: UploadItem[] = []
  const byKey = new Map(request.assets.map((asset) => [asset.key, asset]))
  for (const { key: assetKey, versionHash } of lacking.payloads) {
    // Skips an answer whose hash isn't the one being published, since the content at hand would
    // not belong to it.
    if (byKey.get(assetKey)?.versionHash !== versionHash) continue
    const asset = { key: assetKey, versionHash }
    // The request's own payload comes first, then the cached one with the same key and hash. A
    // failed cache read counts as no payload and leads to the error below, whose code lets callers
    // recognise this case.
    const message =
      payloads.get(assetKey) ?? (await accountLibraries.cache.readPayload(key, asset).catch(() => null))
    if (!message)
      throw new StoreError('invalid', `asset ${assetKey} needs its payload`, { code: PAYLOAD_MISSING })
    items.push({ head: { type: 'payload', ...asset }, bytes: host.compressAsset(message) })
  }
  const wanted = lacking.blobs.filter((each) => SHA1.test(each))
  const picture = await prepareImageReader(host.blobs, wanted)
  const lost = new Set<string>()
  for (const sha1 of wanted) {
    const bytes = await picture(sha1)
    if (bytes) items.push({ head: { type: 'blob', sha1 }, bytes })
    else lost.add(sha1)
  }
  // Remove thumbnails whose images are lost. Otherwise the service would reject the whole list of assets.
  for (const entry of entries) if (entry.thumbnail && lost.has(entry.thumbnail.sha1)) entry.thumbnail = null
  // Must finish before the version is posted. If an upload fails, the error ends the publish here
  // and no version is requested.
  await uploadItems(libraries, key, copy.fileKey, items)

  const description = typeof request.description === 'string' ? request.description : ''
  // `baseVersion` is the version read above, even if the request named none, so the service can
  // tell whether another publish came in between.
  const body = {
    baseVersion: latest,
    description,
    scope: await choosePublishScope(libraries, request, previous),
    assets: withUserFacingVersions(entries, previous, latest + 1),
    moves: (request.moves ?? []).map(({ key, fromLibraryFileKey, fromKey, mode }) => ({
      key,
      fromLibraryFileKey,
      fromKey,
      mode,
    })),
    collections: await describeVariableCollections(
      libraries,
      accountLibraries,
      key,
      request.assets,
      messages,
    ),
  }
  const { version, library } = await cloud.client
    .call('POST /libraries/:key/versions', { params: { key }, body })
    .catch((error) => {
      // Someone else may publish while the uploads run, so a conflict can still turn up here.
      // Other errors are passed on unchanged.
      throw isStoreError(error) && error.code === 'conflict' ? conflictError() : error
    })

  libraries.cacheVersion(accountLibraries, version)
  libraries.logIfSaveFails(accountLibraries.cache.writeVersion(version))
  if (library) libraries.saveRecord(accountLibraries, library)
  // Keeps the payloads under key and hash, which lets a later publish omit the payload of an
  // unchanged asset. They are stored as received, not in the compressed form that was uploaded.
  for (const { key: assetKey, versionHash } of entries) {
    const message = payloads.get(assetKey)
    if (message)
      libraries.logIfSaveFails(
        accountLibraries.cache.writePayload(key, { key: assetKey, versionHash }, message),
      )
  }
  // The version exists by now, so a failure to update the copy's record is logged and doesn't make
  // the publish fail.
  await host
    .patchFile(copy.fileKey, { library: { status: 'published', latestVersion: version.version } })
    .catch((error) => host.log('warn', "libraries: the copy's record", error))
  // Not awaited, so the caller may get its result before the history entry is written.
  cloud
    .addToHistory(key, version.version, description)
    .catch((error) => host.log('warn', `${key}: publish version entry`, error))
  libraries.events.emit({ type: 'published', libraryFileKey: key, version: version.version })
  // If `shown` holds a and b, and `lost` holds b and a thumbnail c, the count is 1. With none
  // lost, the result has no `missing` field.
  const missing = [...shown].filter((sha1) => lost.has(sha1)).length
  return missing > 0 ? { ...version, missing } : version
}

const conflictError = () => new StoreError('conflict', t('Someone else published this library'))

/** Checks the list of assets that were moved here from other libraries. Throws if an entry is invalid. */
function checkMoves({ assets, moves = [] }: PublishRequest): void {
  // Holds the keys of this publish, because a move has to lead to an asset that is part of it.
  const published = new Set(assets.map((asset) => asset.key))
  for (const { key, fromLibraryFileKey, fromKey, mode } of moves) {
    if (!published.has(key)) throw invalidInputError(`moved asset ${key} is not in this publish`)
    const isSound = typeof fromLibraryFileKey === 'string' && isAssetKey(fromKey)
    if (!isSound || (mode !== 'move' && mode !== 'copy')) throw invalidInputError('bad move')
  }
}

/**
 * Returns for whom the library is published. If the user hasn't chosen, the current setting is kept. It is read from
 * the service, because an admin may have changed it.
 */
async function choosePublishScope(
  libraries: OrgLibraries,
  { libraryFileKey, scope }: PublishRequest,
  previous: LibraryVersion | null,
): Promise<'team' | 'org'> {
  if (scope === 'org' || scope === 'team') return scope
  // Without a previous version there is no setting to keep, so the record isn't requested.
  const record = previous && (await libraries.getRecord(libraryFileKey))
  // A missing record or any value other than 'org' gives 'team', so a library is opened to the
  // whole organisation only by an explicit setting.
  return record?.org?.scope === 'org' ? 'org' : 'team'
}

/** Saves an asset's new thumbnail. Without one, returns that of the previous version if the asset hasn't changed. */
async function saveOrReuseThumbnail(
  { host }: OrgLibraries,
  asset: PublishAsset,
  previous: LibraryVersion | null,
): Promise<LibraryAsset['thumbnail']> {
  if (asset.thumbnailPng instanceof Uint8Array) {
    const size = readPngSize(asset.thumbnailPng)
    // Thrown before the image is stored, so bytes without a readable PNG size never reach the blob
    // store.
    if (!size) throw invalidInputError(`asset ${asset.key}'s thumbnail must be a PNG`)
    return { sha1: (await host.blobs.put(asset.thumbnailPng)).sha1, ...size }
  }
  // Both key and hash must match. A changed asset without a new thumbnail gets none, as the old
  // picture could show outdated content.
  const old = previous?.assets.find(
    ({ key, versionHash }) => key === asset.key && versionHash === asset.versionHash,
  )
  return old?.thumbnail ?? null
}

function decodePayload({ key, payload }: PublishAsset): Message {
  try {
    // The caller has already checked that the payload is a `Uint8Array`, which is why the
    // assertion holds.
    return decodeMessage(payload!)
  } catch {
    throw invalidInputError(`asset ${key}'s payload is not a NODE_CHANGES message`)
  }
}

/** Puts items into as few bundles as the limits allow. Their order is kept. */
export function packBundles(items: readonly UploadItem[], limits = BUNDLE_LIMITS): Uint8Array[] {
  const bundles: UploadItem[][] = []
  // The encoded size of the last bundle only. Earlier bundles are closed and not looked at again.
  let size = 0
  for (const item of items) {
    // The frame's head counts too, otherwise many tiny items could push a bundle over the limit.
    const more = encodeFrameHead(item.head, item.bytes.length).length + item.bytes.length
    const open = bundles.at(-1)
    // With a limit of 150 and items that take 100 each with their heads, the first gives 4 + 100 =
    // 104. The second would make 204, so it starts a new bundle.
    if (open && open.length < limits.items && size + more <= limits.bytes) {
      open.push(item)
      size += more
    } else {
      // Also reached by an item that exceeds the limit by itself, so no item is dropped or split.
      bundles.push([item])
      size = 4 + more
    }
  }
  return bundles.map(packFrames)
}

/** Uploads items in bundles, or one by one if the service doesn't accept bundles. */
export async function uploadItems(
  libraries: OrgLibraries,
  libraryKey: string,
  fileKey: string,
  items: readonly UploadItem[],
): Promise<void> {
  if (items.length === 0) return
  // Builds the parts anew on each call, so a second attempt can divide the same items differently.
  const send = (most: number) =>
    libraries.cloud.upload(
      fileKey,
      createUploadParts(libraries, libraryKey, items, most),
      MAX_PARALLEL_UPLOADS,
    )
  if (libraries.acceptsBundles)
    try {
      // The `await` is needed: without it, a rejected upload would bypass the `catch` below.
      return await send(MAX_BUNDLED_BYTES)
    } catch (error) {
      // Only 'not-found' is taken to mean that bundles aren't accepted. Other failures would not
      // be helped by sending the items singly.
      if (!isStoreError(error) || error.code !== 'not-found') throw error
      // Remembered on the shared object, so later publishes skip the bundled attempt.
      libraries.acceptsBundles = false
    }
  // A limit of -1 makes every item count as large. With 0, an empty item would still be put in a
  // bundle.
  await send(-1)
}

/** Prepares the uploads. Items of up to `maxBundledBytes` bytes are bundled, larger ones are uploaded by themselves. */
function createUploadParts(
  { cloud: { client } }: OrgLibraries,
  libraryKey: string,
  items: readonly UploadItem[],
  maxBundledBytes: number,
): Part[] {
  const small = items.filter(({ bytes }) => bytes.length <= maxBundledBytes)
  const large = items.filter(({ bytes }) => bytes.length > maxBundledBytes)
  // Nothing is sent yet. Each part states its size and makes its request only when the uploader
  // calls `send`.
  return [
    ...packBundles(small).map((bytes) => ({
      size: bytes.length,
      send: (options: object) =>
        client.call('POST /libraries/:key/bundle', { params: { key: libraryKey }, bytes, ...options }),
    })),
    ...large.map(({ head, bytes }) => ({
      size: bytes.length,
      send: (options: object) =>
        head.type === 'blob'
          ? client.call('PUT /libraries/:key/blobs/:sha1', {
              params: { key: libraryKey, sha1: head.sha1 },
              bytes,
              ...options,
            })
          : client.call('PUT /libraries/:key/payloads/:asset/:hash', {
              params: { key: libraryKey, asset: head.key, hash: head.versionHash },
              bytes,
              ...options,
            }),
    })),
  ]
}

/** Returns the published collections of variables with their modes. Admins can choose a default mode for each. */
async function describeVariableCollections(
  { host }: OrgLibraries,
  accountLibraries: AccountLibraries,
  libraryKey: string,
  assets: readonly PublishAsset[],
  messagesByAsset: ReadonlyMap<string, Message>,
) {
  const collections: { collectionKey: string; name: string; modes: { id: string; name: string }[] }[] = []
  for (const asset of assets) {
    if (asset.kind !== 'VARIABLE_COLLECTION' || asset.dependencyOnly) continue
    // Collections whose payload came with the request are already decoded. For the others the
    // cached payload is tried, and a failed read counts as none.
    const kept = messagesByAsset.has(asset.key)
      ? null
      : await accountLibraries.cache.readPayload(libraryKey, asset).catch(() => null)
    const message = messagesByAsset.get(asset.key) ?? (kept && decodeMessage(kept))
    // The message can hold other nodes, so the collection's own is found by the asset's key.
    const node = message?.nodeChanges?.find(({ key }) => key === asset.key)
    // A collection without its node is left out of the description, but the publish goes on.
    if (!node) {
      host.log('warn', `libraries: collection ${asset.key} has no payload here; its modes aren't sent`)
      continue
    }
    // Sorts a copy, because `sort` would reorder the array inside the decoded message. Positions
    // are compared as strings, and a missing one counts as '' and comes before the others.
    const modes = [...(node.variableSetModes ?? [])].sort((a, b) =>
      (a.sortPosition ?? '') < (b.sortPosition ?? '') ? -1 : 1,
    )
    // The asset's name stands in if the node has none. A mode without an id is dropped, since
    // nothing could refer to it, while one without a name is kept with an empty name.
    collections.push({
      collectionKey: asset.key,
      name: node.name || asset.name,
      modes: modes.flatMap(({ id, name }) => (id ? [{ id: guidKey(id), name: name ?? '' }] : [])),
    })
  }
  return collections
}
