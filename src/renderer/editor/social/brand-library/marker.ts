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

export function writeMarker(ed: Reading, brands: readonly Brand[]): void {
  const marker: BrandLibraryMarker = {
    v: 1,
    generatedFrom: Object.fromEntries(brands.map(({ id, updated }) => [id, updated])),
    names: Object.fromEntries(brands.map(({ id, name }) => [id, name])),
  }
  writeSocial(ed, DOCUMENT, 'brandLibrary', marker)
}

/** Brands that are new, changed or gone since. */
export function changedSince(marker: BrandLibraryMarker | null, brands: readonly Brand[]): number {
  const known = new Map(Object.entries(marker?.generatedFrom ?? {}))
  const changed = brands.filter(({ id, updated }) => known.get(id) !== updated).length
  const there = new Set(brands.map(({ id }) => id))
  return changed + [...known.keys()].filter((id) => !there.has(id)).length
}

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
