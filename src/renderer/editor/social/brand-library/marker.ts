import { modeName } from '../../../../shared/brands/colors.ts'
import type { Brand } from '../../../../shared/brands/records.ts'
import { isObject } from '../../../../shared/json.ts'
import { readSocial } from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pluginDataOf, writeSocial } from '../records.ts'

/** What the brands library was made from, by brands' ids: it tells what changed since, and who was renamed. */
export interface BrandLibraryMarker {
  v: 1
  /** When each was changed last, in ms since 1970. */
  generatedFrom: Readonly<Record<string, number>>
  names: Readonly<Record<string, string>>
}

const DOCUMENT = '0:0'
type Reading = Pick<EditorController, 'engine'>

export function readMarker(ed: Reading): BrandLibraryMarker | null {
  const value = readSocial(pluginDataOf(ed, DOCUMENT), 'brandLibrary')
  if (!isObject(value) || !isObject(value.generatedFrom) || !isObject(value.names)) return null
  const { generatedFrom, names } = value as unknown as BrandLibraryMarker
  return { v: 1, generatedFrom, names }
}

/** The marker without the brands that have one of these modes. */
export function withoutModes(
  marker: BrandLibraryMarker | null,
  gone: ReadonlySet<string>,
): BrandLibraryMarker | null {
  if (!marker || !gone.size) return marker
  const left = <Value>(record: Readonly<Record<string, Value>>) =>
    Object.fromEntries(
      Object.entries(record).filter(([id]) => !gone.has(modeName({ id, name: String(marker.names[id]) }))),
    )
  return { v: 1, generatedFrom: left(marker.generatedFrom), names: left(marker.names) }
}

/** `brands` as they were written; whatever else was there stays. Those that aren't `whole` go on counting as changed. */
export function writeMarker(
  ed: Reading,
  before: BrandLibraryMarker | null,
  brands: readonly Brand[],
  isWhole: (brand: Brand) => boolean,
): void {
  const marker: BrandLibraryMarker = {
    v: 1,
    generatedFrom: {
      ...before?.generatedFrom,
      ...Object.fromEntries(brands.filter(isWhole).map(({ id, updated }) => [id, updated])),
    },
    names: { ...before?.names, ...Object.fromEntries(brands.map(({ id, name }) => [id, name])) },
  }
  writeSocial(ed, DOCUMENT, 'brandLibrary', marker)
}

/** The modes of the brands that other computers wrote, and of those that were deleted here since. */
export function modesOfOthers(
  marker: BrandLibraryMarker | null,
  brands: readonly Pick<Brand, 'id'>[],
): Set<string> {
  const here = new Set(brands.map(({ id }) => id))
  return new Set(
    Object.entries(marker?.names ?? {}).flatMap(([id, name]) =>
      here.has(id) || typeof name !== 'string' ? [] : [modeName({ id, name })],
    ),
  )
}

/**
 * This computer's brands as the library takes them. Posts find a brand there by its name: one that another computer's
 * brand has stays with that one.
 */
export function writableBrands(marker: BrandLibraryMarker | null, brands: readonly Brand[]): Brand[] {
  const theirs = modesOfOthers(marker, brands)
  return brands.flatMap((brand) => {
    const name = theirs.has(modeName(brand)) ? marker?.names[brand.id] : brand.name
    const own = typeof name === 'string' && { ...brand, name }
    return own && !theirs.has(modeName(own)) ? [own] : []
  })
}

/** Brands of this computer that are new or changed since. */
export const changedSince = (marker: BrandLibraryMarker | null, brands: readonly Brand[]): number =>
  writableBrands(marker, brands).filter(({ id, updated }) => marker?.generatedFrom[id] !== updated).length

/** Under which name the file still has each brand that was renamed. */
export const renamedSince = (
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
