import { OK } from '../../../../../engine/index.ts'
import { encodePixels, type Pixels } from '../../../../shared/export/images.ts'
import {
  type AssetMove,
  isStoreError,
  PAYLOAD_MISSING,
  type PublishAsset,
  type PublishedVersion,
} from '../../../../shared/store/index.ts'
import { componentIndexOf } from '../../components/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createYielder } from '../../session/scheduling.ts'
import { isComponentKind } from '../library-copies.ts'
import { librariesOf } from '../library-index.ts'
import { type DraftItem, librariesUnavailable, type PublishDraft, withoutPayload } from './publish-draft.ts'
import { isChangedItem, planPublication } from './publish-plan.ts'

/** The longer side of a published thumbnail, in px. */
const THUMBNAIL_SIDE = 256
/** The number of thumbnails that are encoded at the same time. */
const PARALLEL_ENCODES = 4

export interface PublishChoices {
  /** The keys of the changes to publish, including those of removed assets. */
  selected: ReadonlySet<string>
  description: string
  /** Whether each pasted component is moved or copied to this library, by the key that it had in its old library. */
  moveModes?: ReadonlyMap<string, 'move' | 'copy'>
  /** Who can use an organisation's library: the file's team or the whole organisation. */
  scope?: 'team' | 'org'
}

/** The published version. `recorded` says whether the assets in the file have already been marked as published. */
export type Published = PublishedVersion & { recorded: boolean }

export async function publishLibrary(
  ed: EditorController,
  draft: PublishDraft,
  { selected, description, moveModes, scope }: PublishChoices,
  onProgress: (done: number, total: number) => void = () => {},
  onUpload: (sent: number, total: number) => void = () => {},
): Promise<Published> {
  const access = ed.source.libraries
  if (!access) throw librariesUnavailable()
  const { items, previous, base, removed, moves, movedOut } = draft
  const { chosen } = planPublication(draft, selected)
  const before = new Map(previous?.assets.map((asset) => [asset.key, asset]))
  const gone = new Set(removed.map(({ key }) => key))
  const looksNew = changedKeysAndDependents(items, chosen)
  const shipped = new Set<string>()
  const assets: PublishAsset[] = []
  const pictures = new Set<Promise<void>>()
  const turn = createYielder()
  for (const [i, item] of items.entries()) {
    onProgress(i, items.length)
    await turn()
    if (isChangedItem(item) && !chosen.has(item.key)) {
      const old = before.get(item.key)
      if (old) assets.push(old)
      continue
    }
    const asset: PublishAsset = withoutPayload(item)
    if (item.status !== 'unchanged') asset.payload = item.payload
    // The user has chosen to keep this asset in the library, so it must stay visible there, even if it is now only
    // needed by other assets.
    if (item.dependencyOnly && gone.has(item.key) && !selected.has(item.key)) asset.dependencyOnly = false
    assets.push(asset)
    shipped.add(item.key)
    if (!isComponentKind(item.kind) || !looksNew.has(item.key)) continue
    const pixels = renderThumbnail(ed, item.guid)
    if (!pixels) continue
    if (pictures.size >= PARALLEL_ENCODES) await Promise.race(pictures)
    const picture: Promise<void> = encodePng(pixels).then((png) => {
      if (png) asset.thumbnailPng = png
      pictures.delete(picture)
    })
    pictures.add(picture)
  }
  await Promise.all(pictures)
  for (const asset of removed) if (!selected.has(asset.key) && !shipped.has(asset.key)) assets.push(asset)
  onProgress(items.length, items.length)
  const request = {
    description,
    assets,
    moves: moves.flatMap(({ item, from }): AssetMove[] =>
      shipped.has(item.key)
        ? [
            {
              key: item.key,
              fromLibraryFileKey: from.pasteFileKey,
              fromKey: from.oldKey,
              mode: moveModes?.get(from.oldKey) ?? 'move',
            },
          ]
        : [],
    ),
    baseVersion: base,
    ...(scope && { scope }),
  }
  const endUpload = access.onUpload(onUpload)
  const version = await access
    .publish(request)
    .catch((error) => {
      if (!isPayloadMissing(error)) throw error
      // The library has lost some contents. The file still has them, so send all of them again.
      const payloads = new Map(items.map(({ key, payload }) => [key, payload]))
      const whole = assets.map((asset) =>
        shipped.has(asset.key) ? { ...asset, payload: payloads.get(asset.key) } : asset,
      )
      return access.publish({ ...request, assets: whole })
    })
    .finally(endUpload)
  const libraries = librariesOf(ed)
  libraries.setPublishedVersion(version.version)
  const listed = new Set(version.assets.map(({ key }) => key))
  const marks = [
    ...version.assets.map(({ key, versionHash }) => ({ key, versionHash })),
    ...[...removed, ...movedOut].flatMap(({ key }) => (listed.has(key) ? [] : [{ key, versionHash: null }])),
  ]
  const recorded = (await ed.whenFree()) && ed.engine.markPublished(marks) === OK
  if (!recorded) void libraries.reconcile()
  void libraries.refresh()
  return { ...version, recorded }
}

const isPayloadMissing = (error: unknown) =>
  isStoreError(error) && (error.detail as { code?: string } | undefined)?.code === PAYLOAD_MISSING

/**
 * Returns the keys of assets whose appearance has changed. A new colour, for example, also changes every button that
 * uses it.
 */
function changedKeysAndDependents(
  items: readonly DraftItem[],
  changedKeys: ReadonlySet<string>,
): ReadonlySet<string> {
  const users = new Map<string, string[]>()
  for (const { key, dependencies } of items)
    for (const needed of dependencies) users.set(needed, [...(users.get(needed) ?? []), key])
  const found = new Set(changedKeys)
  for (const key of found) for (const user of users.get(key) ?? []) found.add(user)
  return found
}

/** Draws a component's thumbnail. A component set is represented by its first variant. */
function renderThumbnail(ed: EditorController, id: string): Pixels | null {
  if (ed.engine.destroyed) return null
  const node =
    componentIndexOf(ed)
      .assets()
      .find((asset) => asset.id === id)?.target ?? id
  try {
    const image = ed.engine.renderNodeThumbnailPixels({ node, maxSize: THUMBNAIL_SIDE })
    return image?.width && image.height ? image : null
  } catch (error) {
    console.error('editor: no picture of a component', error)
    return null
  }
}

/** Returns null if the image can't be encoded. The library then keeps the old thumbnail. */
const encodePng = (pixels: Pixels): Promise<Uint8Array | null> =>
  encodePixels(pixels, 'image/png').catch(() => null)
