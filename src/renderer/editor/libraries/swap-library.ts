import { t } from '../../../shared/i18n/index.ts'
import type { AssetVersion, LibraryAsset, LibraryVersion } from '../../../shared/store/index.ts'
import { compareNames } from '../../../shared/text-rules.ts'
import type { EditorController } from '../controller/controller.ts'
import { tryEngineCommand } from '../variables/engine-commands.ts'
import { throwIfRefused } from './apply-updates.ts'
import { setLibraryEnabled } from './enable-library.ts'
import { isComponentKind, type LibraryAssetCopy, listInstances } from './library-copies.ts'
import { componentIdsOf, type LibraryState, librariesOf } from './library-index.ts'

export interface SwapRow {
  /**
   * One of the file's copies of an asset, if there are several. `usage` is the number of layers that use any of them.
   */
  copy: LibraryAssetCopy
  usage: number
  /** The asset of the other library that would replace it. Null if there is none. */
  match: LibraryAsset | null
}

/** What would replace each asset of a library if the user switched to another library. */
export interface SwapPlan {
  from: string
  to: string
  rows: SwapRow[]
  collections: LibraryAsset[]
  target: LibraryVersion
}

/**
 * Simplifies a name, so that assets of two libraries can be compared by name. Upper and lower case and extra spaces
 * make no difference.
 */
const normalizedName = (name: string) =>
  name
    .split('/')
    .map((part) => part.trim().replace(/\s+/g, ' '))
    .join('/')
    .toLowerCase()

/**
 * Finds the asset of another library with the same name and kind. Keys can't be compared, because they differ between
 * libraries.
 */
function findMatchingAsset(
  { kind, name, styleType }: Pick<LibraryAssetCopy, 'kind' | 'name' | 'styleType'>,
  assets: readonly LibraryAsset[],
): LibraryAsset | null {
  const wanted = normalizedName(name)
  const named = assets.filter((asset) => !asset.dependencyOnly && normalizedName(asset.name) === wanted)
  const find = (other: string) => named.find((asset) => asset.kind === other && !asset.componentSetKey)
  if (kind === 'COMPONENT') return find('COMPONENT') ?? find('COMPONENT_SET') ?? null
  if (kind === 'COMPONENT_SET') return find('COMPONENT_SET') ?? find('COMPONENT') ?? null
  if (kind === 'STYLE')
    return named.find((asset) => asset.kind === 'STYLE' && asset.styleType === styleType) ?? null
  return kind === 'VARIABLE_COLLECTION' ? (find(kind) ?? null) : null
}

const sortGroupOf = ({ kind }: LibraryAssetCopy) => (isComponentKind(kind) ? 0 : kind === 'STYLE' ? 1 : 2)

/**
 * Compares the file's copies from one library with the assets of another. Returns null if the other library can't be
 * read.
 */
export async function planLibrarySwap(
  ed: EditorController,
  fromLibraryKey: string,
  toLibraryKey: string,
): Promise<SwapPlan | null> {
  const libraries = librariesOf(ed)
  const target = await libraries.manifest(toLibraryKey)
  if (!target) return null
  const rows = new Map<string, SwapRow>()
  for (const copy of libraries.copies()) {
    if (copy.library !== fromLibraryKey || copy.kind === 'VARIABLE') continue
    const row = rows.get(copy.key)
    if (row) row.usage += copy.usage
    else rows.set(copy.key, { copy, usage: copy.usage, match: findMatchingAsset(copy, target.assets) })
  }
  return {
    from: fromLibraryKey,
    to: toLibraryKey,
    target,
    rows: [...rows.values()]
      .filter(({ copy, usage }) => copy.kind !== 'STYLE' || usage > 0)
      .sort((a, b) => sortGroupOf(a.copy) - sortGroupOf(b.copy) || compareNames(a.copy.name, b.copy.name)),
    collections: target.assets.filter(
      ({ kind, dependencyOnly }) => kind === 'VARIABLE_COLLECTION' && !dependencyOnly,
    ),
  }
}

/** Pairs the variables of a collection with those of the same name in the other library's collection. */
function matchVariablesByName(
  copies: readonly LibraryAssetCopy[],
  sourceCollection: LibraryAssetCopy,
  targetCollection: LibraryAsset,
  { assets }: LibraryVersion,
): { copy: LibraryAssetCopy; match: LibraryAsset }[] {
  const named = new Map<string, LibraryAsset>()
  for (const asset of assets)
    if (
      asset.kind === 'VARIABLE' &&
      asset.collectionKey === targetCollection.key &&
      !named.has(normalizedName(asset.name))
    )
      named.set(normalizedName(asset.name), asset)
  return copies.flatMap((copy) => {
    const own =
      copy.kind === 'VARIABLE' &&
      copy.library === sourceCollection.library &&
      copy.collectionKey === sourceCollection.key
    const match = own && named.get(normalizedName(copy.name))
    return match ? [{ copy, match }] : []
  })
}

export interface SwapChoices {
  /** The keys of the assets to swap. */
  keys: ReadonlySet<string>
  /**
   * The collections that the user has chosen as replacements, by the key of the collection that each of them replaces.
   */
  collections?: ReadonlyMap<string, string>
  /** Whether to swap styles and variables even if they are used by components that aren't swapped. */
  swapDefaults: boolean
}

/**
 * Replaces assets of one library with those of another in a single undo step. If one part fails, nothing changes.
 * Returns how many assets and variables were replaced.
 */
export async function swapLibrary(
  ed: EditorController,
  { from, to, rows, collections, target }: SwapPlan,
  choices: SwapChoices,
): Promise<{ assets: number; variables: number }> {
  const nothing = { assets: 0, variables: 0 }
  const access = ed.source.libraries
  if (!access) return nothing
  const libraries = librariesOf(ed)
  const chosen = rows.flatMap(({ copy, match }) => {
    if (!choices.keys.has(copy.key)) return []
    const named = copy.kind === 'VARIABLE_COLLECTION' && choices.collections?.get(copy.key)
    const found = named ? collections.find(({ key }) => key === named) : match
    return found ? [{ copy, match: found }] : []
  })
  const kept = new Set<string>()
  if (!choices.swapDefaults) {
    const moving = new Set(chosen.map(({ copy }) => copy.key))
    for (const asset of (await libraries.manifest(from))?.assets ?? [])
      if (isComponentKind(asset.kind) && !moving.has(asset.key) && !moving.has(asset.componentSetKey ?? ''))
        for (const key of asset.dependencies) kept.add(key)
  }
  const copies = libraries.copies()
  const redirects: { fromKey: string; toKey: string; fromLibraryKey: string }[] = []
  const crossed: { copy: LibraryAssetCopy; match: LibraryAsset }[] = []
  let variables = 0
  const redirect = (copy: LibraryAssetCopy, match: LibraryAsset) =>
    redirects.push({ fromKey: copy.key, toKey: match.key, fromLibraryKey: from })
  for (const { copy, match } of chosen) {
    if (!isComponentKind(copy.kind) && kept.has(copy.key)) continue
    if (copy.kind !== match.kind) {
      crossed.push({ copy, match })
      continue
    }
    redirect(copy, match)
    if (copy.kind !== 'VARIABLE_COLLECTION') continue
    for (const pair of matchVariablesByName(copies, copy, match, target)) {
      redirect(pair.copy, pair.match)
      variables++
    }
  }
  const hashes = new Map(target.assets.map((asset) => [asset.key, asset.versionHash]))
  const keys = new Set([...redirects.map(({ toKey }) => toKey), ...crossed.map(({ match }) => match.key)])
  const wants: AssetVersion[] = [...keys].map((key) => ({ key, versionHash: hashes.get(key)! }))
  if (wants.length === 0) return nothing
  const payloads = await access.payloads(to, wants, { withDependencies: true })
  if (!libraries.get().enabled.includes(to))
    await setLibraryEnabled(ed, to, true, { refresh: false }).catch(() => {})
  if (!(await ed.whenFree())) return nothing
  const { engine } = ed
  const placed =
    crossed.length > 0
      ? listInstances(
          engine,
          engine.pages().map(({ guid }) => guid),
        )
      : []
  const assets = ed.batch('Swap library', () => {
    const swapped = new Set<unknown>()
    if (redirects.length > 0) {
      const options = { libraryKey: to, keys: redirects.map(({ toKey }) => toKey), redirects }
      for (const { key, updated } of throwIfRefused(engine.updateAssets(payloads, options)).assets)
        if (updated) swapped.add(key)
    }
    if (crossed.length === 0) return swapped.size
    const { assets: imported } = throwIfRefused(engine.importAssets(payloads, { libraryKey: to }))
    for (const { copy, match } of crossed) {
      const main = imported.find(({ key }) => key === match.key)?.id
      const mains = new Set(
        copies.flatMap((each) =>
          each.library === from && each.key === copy.key ? componentIdsOf(ed, each) : [],
        ),
      )
      for (const instance of placed)
        if (
          main &&
          mains.has(instance.main) &&
          tryEngineCommand(ed, 'SWAP_INSTANCE', { refs: [instance.id], main })
        )
          swapped.add(match.key)
    }
    return swapped.size
  })
  await libraries.refresh()
  return { assets: assets - variables, variables }
}

export interface MissingLibrary {
  library: string
  name: string
  /** The number of copies that come from this library. */
  assets: number
}

/** Returns the libraries from which the file has copies, but which can't be read or added to the file. */
export function findMissingLibraries(
  { available, manifests, names }: Pick<LibraryState, 'available' | 'manifests' | 'names'>,
  copies: readonly LibraryAssetCopy[],
  ownLibraryKey: string,
): MissingLibrary[] {
  const missing = new Map<string, MissingLibrary>()
  for (const { library } of copies) {
    if (
      library === ownLibraryKey ||
      manifests.has(library) ||
      available.some(({ fileKey }) => fileKey === library)
    )
      continue
    const known = missing.get(library)
    if (known) known.assets++
    else missing.set(library, { library, name: names.get(library) ?? t('Missing library'), assets: 1 })
  }
  return [...missing.values()]
}
