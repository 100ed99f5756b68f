import { E_READONLY, type LibraryResult, OK } from '../../../../engine/index.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { AssetVersion, LibraryVersion } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import { type EditorController, WriteRefused } from '../controller/controller.ts'
import { LOGO_SET } from '../social/brand-library/logos.ts'
import { writeAndRefitLogos } from '../social/templates/fill-posts.ts'
import { tryEngineCommand } from '../variables/engine-commands.ts'
import { setLibraryEnabled } from './enable-library.ts'
import type { LibraryPayload } from './import-assets.ts'
import {
  isComponentKind,
  type LibraryAssetCopy,
  listInstances,
  type PlacedInstance,
} from './library-copies.ts'
import { componentIdsOf, librariesOf } from './library-index.ts'
import { type LibraryUpdate, updateId, updateOrderOf } from './updates.ts'

/** The number of updates whose contents are requested at a time. */
const UPDATES_PER_REQUEST = 50

/**
 * Returns the outdated hidden assets that an asset needs. Libraries don't list hidden assets, so these have no updates
 * of their own and are updated together with the asset.
 */
function outdatedHiddenDependencies(
  copies: readonly LibraryAssetCopy[],
  libraryKey: string,
  manifest: LibraryVersion | null | undefined,
  assetKey: string,
): AssetVersion[] {
  const assets = new Map(manifest?.assets.map((asset) => [asset.key, asset]))
  const queue = new Set([assetKey])
  const wants: AssetVersion[] = []
  for (const each of queue) {
    const asset = assets.get(each)
    if (!asset) continue
    const { versionHash } = asset
    const old = copies.some(
      (copy) => copy.library === libraryKey && copy.key === each && copy.version !== versionHash,
    )
    if (each !== assetKey && old) wants.push({ key: each, versionHash })
    for (const needed of asset.dependencies) if (assets.get(needed)?.dependencyOnly) queue.add(needed)
  }
  return wants
}

/**
 * Returns the other updates of the same library that an asset depends on. Without them, it would look different from
 * its published version.
 */
export function requiredUpdates(
  { library, key }: LibraryUpdate,
  availableUpdates: readonly LibraryUpdate[],
  manifest: LibraryVersion | null | undefined,
): LibraryUpdate[] {
  const assets = new Map(manifest?.assets.map((asset) => [asset.key, asset]))
  const needed = new Set([key])
  for (const each of needed) for (const next of assets.get(each)?.dependencies ?? []) needed.add(next)
  return availableUpdates.filter(
    (update) => update.library === library && update.key !== key && needed.has(update.key),
  )
}

/** Throws an error if the engine has refused a write, so that the whole undo step is reverted. */
export function throwIfRefused<Asset>(result: LibraryResult<Asset>): LibraryResult<Asset> {
  if (result.status !== OK) throw new WriteRefused(result.status)
  return result
}

interface EngineUpdate {
  library: string
  keys: Set<string>
  redirects: { fromKey: string; toKey: string; fromLibraryKey: string }[]
}

/**
 * Updates the file's copies of library assets in a single undo step, and returns how many updates were applied.
 * Everything is downloaded before anything is written. If one part fails, nothing changes.
 */
export async function applyLibraryUpdates(
  ed: EditorController,
  updates: readonly LibraryUpdate[],
  onProgress: (done: number, total: number) => void = () => {},
): Promise<number> {
  const access = ed.source.libraries
  if (!access) return 0
  const libraries = librariesOf(ed)
  const { manifests, enabled } = libraries.get()
  const copies = libraries.copies()
  const calls = new Map<string, EngineUpdate>()
  const groups: { library: string; wants: AssetVersion[] }[] = []
  const added = new Set<string>()
  const done: (() => boolean)[] = []
  const written = new Set<string>()
  for (const update of [...updates].sort((a, b) => updateOrderOf(a) - updateOrderOf(b))) {
    const { library, key, asset, redirect } = update
    const callOf = (target: string): EngineUpdate => {
      const id = `${updateOrderOf(update)}#${target}`
      const call = calls.get(id) ?? { library: target, keys: new Set(), redirects: [] }
      calls.set(id, call)
      return call
    }
    if (asset) {
      const { versionHash } = asset
      const wants = [
        { key, versionHash },
        ...outdatedHiddenDependencies(copies, library, manifests.get(library), key),
      ]
      for (const want of wants) callOf(library).keys.add(want.key)
      groups.push({ library, wants })
      done.push(() => written.has(update.id))
    } else if (redirect) {
      const { toLibraryFileKey: target, toKey, fromKey } = redirect
      const found = (await access.version(target).catch(() => null))?.assets.find(
        (each) => each.key === toKey,
      )
      if (!found) continue
      if (!enabled.includes(target)) added.add(target)
      const call = callOf(target)
      call.keys.add(toKey)
      call.redirects.push({ fromKey, toKey, fromLibraryKey: library })
      groups.push({ library: target, wants: [{ key: toKey, versionHash: found.versionHash }] })
      done.push(() => written.has(updateId(target, toKey)))
    }
  }
  const payloads = new Map<string, Map<string, LibraryPayload>>()
  for (let at = 0; at < groups.length; at += UPDATES_PER_REQUEST) {
    onProgress(at, groups.length)
    const wanted = new Map<string, Map<string, AssetVersion>>()
    for (const { library, wants } of groups.slice(at, at + UPDATES_PER_REQUEST)) {
      const list = wanted.get(library) ?? new Map<string, AssetVersion>()
      wanted.set(library, list)
      for (const want of wants) list.set(want.key, want)
    }
    for (const [library, wants] of wanted) {
      const kept = payloads.get(library) ?? new Map<string, LibraryPayload>()
      payloads.set(library, kept)
      for (const payload of await access.payloads(library, [...wants.values()], { withDependencies: true }))
        if (wants.has(payload.key) || !kept.has(payload.key)) kept.set(payload.key, payload)
    }
  }
  onProgress(groups.length, groups.length)
  for (const library of added) await setLibraryEnabled(ed, library, true, { refresh: false }).catch(() => {})
  if (calls.size === 0 || !(await ed.whenFree())) return 0
  const before = collectionDefaults(ed)
  batchAndRefitLogos(ed, 'Update library assets', copies, () => {
    for (const { library, keys, redirects } of calls.values()) {
      const options = { libraryKey: library, keys: [...keys], ...(redirects.length > 0 && { redirects }) }
      const { assets } = throwIfRefused(ed.engine.updateAssets([...payloads.get(library)!.values()], options))
      for (const { key, updated } of assets) if (updated) written.add(updateId(library, key))
    }
  })
  notifyDefaultModeChanges(before, collectionDefaults(ed))
  const count = done.filter((isDone) => isDone()).length
  await libraries.refresh()
  return count
}

/**
 * Applies library updates as one undo step. If a brand's logo has a new shape, it is fitted into the social media posts
 * again.
 */
function batchAndRefitLogos(
  ed: EditorController,
  undoLabel: string,
  copies: readonly LibraryAssetCopy[],
  write: () => void,
) {
  const hasLogos = copies.some(({ name }) => name === LOGO_SET)
  ed.batch(undoLabel, () => (hasLogos ? writeAndRefitLogos(ed, write) : write()))
}

interface DefaultMode {
  collection: string
  mode: string
  name: string
}

const collectionDefaults = ({ engine }: EditorController): Map<string, DefaultMode> =>
  new Map(
    engine
      .variableCollections({ includeRemote: true })
      .flatMap(({ id, name: collection, modes: [first] }) =>
        first ? [[id, { collection, mode: first.modeId, name: first.name }]] : [],
      ),
  )

function notifyDefaultModeChanges(
  before: ReadonlyMap<string, DefaultMode>,
  after: ReadonlyMap<string, DefaultMode>,
) {
  const changed = [...after].flatMap(([id, now]) =>
    before.has(id) && before.get(id)!.mode !== now.mode ? [now] : [],
  )
  const [first, ...more] = changed
  if (!first) return
  const { collection, name: mode } = first
  const one = () => t('The default mode of {collection} is now {mode}', { collection, mode })
  const many = () =>
    tp(
      changed.length,
      'The default mode of {n} collection changed',
      'The default modes of {n} collections changed',
    )
  showToast({ message: more.length > 0 ? many() : one() })
}

/** Returns the instances that an update changes, on the current page or on all pages. */
export function instancesToUpdate(
  ed: EditorController,
  { copies }: LibraryUpdate,
  pageScope: 'current' | 'all' = 'all',
): PlacedInstance[] {
  const { engine, store } = ed
  if (engine.destroyed || !isComponentKind(copies[0]!.kind)) return []
  const mains = new Set(copies.flatMap((copy) => componentIdsOf(ed, copy)))
  const pages = pageScope === 'all' ? engine.pages().map(({ guid }) => guid) : store.page ? [store.page] : []
  return listInstances(engine, pages).filter(({ main }) => mains.has(main))
}

/**
 * Updates only the given instances of a component to its latest version. All other instances keep the old version.
 * Returns how many were updated.
 */
export async function updateInstances(
  ed: EditorController,
  { library, key, asset }: LibraryUpdate,
  instanceIds: readonly string[],
): Promise<number> {
  const access = ed.source.libraries
  if (!access || !asset || instanceIds.length === 0) return 0
  const libraries = librariesOf(ed)
  const held = libraries.copies()
  const wants = [
    { key, versionHash: asset.versionHash },
    ...outdatedHiddenDependencies(held, library, await libraries.manifest(library), key),
  ]
  const payloads = await access.payloads(library, wants, { withDependencies: true })
  if (!(await ed.whenFree())) return 0
  const known = new Set(held.map(({ id }) => id))
  let count = 0
  batchAndRefitLogos(ed, 'Update instance', held, () => {
    const options = { libraryKey: library, asNew: true, keys: wants.map((want) => want.key) }
    const { assets } = throwIfRefused(ed.engine.importAssets(payloads, options))
    const fresh = assets.find((each) => each.key === key && each.created && !known.has(String(each.id)))
    if (!fresh) throw new WriteRefused(E_READONLY)
    // Swap the instances one by one. If the component has variants, each instance gets the variant that is most similar
    // to its current one.
    for (const ref of instanceIds)
      if (tryEngineCommand(ed, 'SWAP_INSTANCE', { refs: [ref], main: fresh.id })) count++
  })
  await libraries.refresh()
  return count
}
