import { brandModeName } from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { reloadLocalAssets } from '../../variables/variable-index.ts'
import {
  type BrandLibraryMarker,
  modeNamesFromOtherDevices,
  oldNamesInLibrary,
  readMarker,
  resolveBrandNameConflicts,
} from './marker.ts'
import { runCommandOrThrow } from './run-or-throw.ts'

export const BRAND_COLLECTION = 'Brand'

const brandCollectionIn = (ed: EditorController) =>
  reloadLocalAssets(ed).collections.find(({ name }) => name === BRAND_COLLECTION)

/**
 * Whether the collection's only mode belongs to no brand. A collection needs at least one mode, so the last one stays
 * until there is another brand.
 */
const isOnlyModeUnused = (marker: BrandLibraryMarker | null, modes: readonly unknown[]): boolean =>
  modes.length === 1 && marker !== null && Object.keys(marker.names).length === 0

function oldModeName({ id }: Brand, renamed: ReadonlyMap<string, string>): string | null {
  const name = renamed.get(id)
  return name === undefined ? null : brandModeName({ id, name })
}

/** Returns the names of brands that are in the library, but not on this device. */
export function brandNamesFromOtherDevices(ed: EditorController, localBrands: readonly Brand[]): string[] {
  const marker = readMarker(ed)
  const modes = brandCollectionIn(ed)?.modes ?? []
  if (isOnlyModeUnused(marker, modes)) return []
  const own = resolveBrandNameConflicts(marker, localBrands)
  const renamed = oldNamesInLibrary(marker, own)
  const known = new Set(own.flatMap((brand) => [brandModeName(brand), oldModeName(brand, renamed)]))
  const unknown = modes.flatMap(({ name }) => (known.has(name) ? [] : [name]))
  return [...new Set([...unknown, ...modeNamesFromOtherDevices(marker, localBrands)])]
}

interface BrandModes {
  collection: string
  /** The ids of the modes, by brand id. */
  modes: ReadonlyMap<string, string>
  /** Ids of the modes that are new, or that belonged to another brand before. */
  added: ReadonlySet<string>
}

/**
 * Makes sure that the variable collection has a mode for each brand. An existing mode is renamed instead of replaced,
 * because posts in all files refer to it. The modes in `removedNames` are deleted, all others stay.
 */
export function syncBrandModes(
  ed: EditorController,
  brands: readonly Brand[],
  oldNames: ReadonlyMap<string, string>,
  removedNames: ReadonlySet<string> = new Set(),
): BrandModes {
  const known = brandCollectionIn(ed)
  const collection =
    known?.id ?? runCommandOrThrow(ed, 'CREATE_VARIABLE_COLLECTION', { name: BRAND_COLLECTION })[0]!
  const read = () => brandCollectionIn(ed)!.modes
  const before = read()
  const modes = new Map<string, string>()
  const added = new Set<string>()
  const isLeft = ({ id }: { id: string }) => ![...modes.values()].includes(id)
  const assignMode = (brand: Brand, mode: { id: string; name: string }) => {
    const name = brandModeName(brand)
    if (mode.name !== name) runCommandOrThrow(ed, 'RENAME_VARIABLE_MODE', { collection, mode: mode.id, name })
    modes.set(brand.id, mode.id)
  }
  // look for the old names first, because two brands may have swapped their names
  for (const nameOf of [(brand: Brand) => oldModeName(brand, oldNames), brandModeName])
    for (const brand of brands) {
      const own = before.find((mode) => mode.name === nameOf(brand) && isLeft(mode))
      if (own && !modes.has(brand.id)) assignMode(brand, own)
    }
  const isNobodys = !known || isOnlyModeUnused(readMarker(ed), before)
  const free = before.filter((mode) => isLeft(mode) && (isNobodys || removedNames.has(mode.name)))
  while (free.length && read().length > 1)
    runCommandOrThrow(ed, 'DELETE_VARIABLE_MODE', { collection, mode: free.pop()!.id })
  for (const brand of brands) {
    if (modes.has(brand.id)) continue
    const spare = free.pop()
    if (spare) assignMode(brand, spare)
    else
      modes.set(
        brand.id,
        runCommandOrThrow(ed, 'ADD_VARIABLE_MODE', { collection, name: brandModeName(brand) })[0]!,
      )
    added.add(modes.get(brand.id)!)
  }
  // the first mode is the collection's default: change it only if no other device has brands in the library
  const first = !read().some(isLeft) && brands[0] && modes.get(brands[0].id)
  if (first && read()[0]?.id !== first)
    runCommandOrThrow(ed, 'MOVE_VARIABLE_MODE', { collection, mode: first, index: 0 })
  return { collection, modes, added }
}
