import { brandModeName } from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import { isObject } from '../../../../shared/json.ts'
import { readSocialRecord } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pluginDataOf, writeSocial } from '../post-data.ts'

/**
 * Describes the brands from which the brand library was created, by their ids. It is stored in the library's file, and
 * shows which brands were changed or renamed since.
 */
export interface BrandLibraryMarker {
  v: 1
  /** When each brand was last changed, in ms since 1970. */
  generatedFrom: Readonly<Record<string, number>>
  names: Readonly<Record<string, string>>
}

const DOCUMENT = '0:0'
type HasEngine = Pick<EditorController, 'engine'>

export function readMarker(ed: HasEngine): BrandLibraryMarker | null {
  const value = readSocialRecord(pluginDataOf(ed, DOCUMENT), 'brandLibrary')
  if (!isObject(value) || !isObject(value.generatedFrom) || !isObject(value.names)) return null
  const { generatedFrom, names } = value as unknown as BrandLibraryMarker
  return { v: 1, generatedFrom, names }
}

/** Returns the marker without the brands whose variable modes are in `removedNames`. */
export function withoutRemovedBrands(
  marker: BrandLibraryMarker | null,
  removedNames: ReadonlySet<string>,
): BrandLibraryMarker | null {
  if (!marker || !removedNames.size) return marker
  const left = <Value>(record: Readonly<Record<string, Value>>) =>
    Object.fromEntries(
      Object.entries(record).filter(
        ([id]) => !removedNames.has(brandModeName({ id, name: String(marker.names[id]) })),
      ),
    )
  return { v: 1, generatedFrom: left(marker.generatedFrom), names: left(marker.names) }
}

/**
 * Stores which brands were written to the library. Entries of all other brands are kept. Brands for which `isComplete`
 * returns false still count as changed, so the next update includes them.
 */
export function updateMarker(
  ed: HasEngine,
  previous: BrandLibraryMarker | null,
  brands: readonly Brand[],
  isComplete: (brand: Brand) => boolean,
): void {
  const marker: BrandLibraryMarker = {
    v: 1,
    generatedFrom: {
      ...previous?.generatedFrom,
      ...Object.fromEntries(brands.filter(isComplete).map(({ id, updated }) => [id, updated])),
    },
    names: { ...previous?.names, ...Object.fromEntries(brands.map(({ id, name }) => [id, name])) },
  }
  writeSocial(ed, DOCUMENT, 'brandLibrary', marker)
}

/**
 * Returns the names of the variable modes whose brands aren't on this device. Such brands were added by other devices,
 * or were deleted here.
 */
export function modeNamesFromOtherDevices(
  marker: BrandLibraryMarker | null,
  localBrands: readonly Pick<Brand, 'id'>[],
): Set<string> {
  const here = new Set(localBrands.map(({ id }) => id))
  return new Set(
    Object.entries(marker?.names ?? {}).flatMap(([id, name]) =>
      here.has(id) || typeof name !== 'string' ? [] : [brandModeName({ id, name })],
    ),
  )
}

/**
 * Returns the brands of this device with the names that they can have in the library. Posts find their brand by its
 * name, so a name that another device's brand already uses stays with that brand.
 */
export function resolveBrandNameConflicts(
  marker: BrandLibraryMarker | null,
  brands: readonly Brand[],
): Brand[] {
  const theirs = modeNamesFromOtherDevices(marker, brands)
  return brands.flatMap((brand) => {
    const name = theirs.has(brandModeName(brand)) ? marker?.names[brand.id] : brand.name
    const own = typeof name === 'string' && { ...brand, name }
    return own && !theirs.has(brandModeName(own)) ? [own] : []
  })
}

/** Returns the number of brands on this device that are new or were changed since the library was updated. */
export const countChangedBrands = (marker: BrandLibraryMarker | null, brands: readonly Brand[]): number =>
  resolveBrandNameConflicts(marker, brands).filter(({ id, updated }) => marker?.generatedFrom[id] !== updated)
    .length

/** Returns the names that renamed brands still have in the library, by brand id. */
export const oldNamesInLibrary = (
  marker: BrandLibraryMarker | null,
  brands: readonly Brand[],
): Map<string, string> =>
  new Map(
    brands.flatMap(({ id, name }) => {
      const old = marker && Object.hasOwn(marker.names, id) ? marker.names[id] : undefined
      return typeof old === 'string' && old !== name ? [[id, old] as const] : []
    }),
  )

export const isBrandsLibrary = (ed: EditorController, brands: readonly Brand[]): boolean =>
  readMarker(ed) !== null ||
  brands.some(({ libraryFileKey }) => libraryFileKey !== null && libraryFileKey === ed.source.fileKey)
