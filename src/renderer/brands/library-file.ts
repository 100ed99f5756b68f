import type { Brand } from '../../shared/brands/records.ts'
import {
  type BrandsRepository,
  type FileMeta,
  type FolderRecord,
  isStoreError,
} from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { openFileTab } from '../files/open-file.ts'
import { brandsRepository } from './brands-repository.ts'

/**
 * Opens the brands' library file. This file contains the colours, fonts and logos of all brands, for use in designs.
 */

interface LibraryFileCalls {
  getFile(fileKey: string): Promise<Pick<FileMeta, 'trashedAt' | 'folderId'>>
  createFile(input: { name: string; folderId: string | null }): Promise<Pick<FileMeta, 'fileKey' | 'name'>>
  listFolders(): Promise<Pick<FolderRecord, 'id' | 'trashedAt' | 'parentId'>[]>
  saveBrand: BrandsRepository['saveBrand']
  open(fileKey: string, title: string): Promise<unknown>
}

export function createLibraryFileCalls(): LibraryFileCalls {
  const { workspace } = getStoreClient()
  return {
    getFile: workspace.getFile,
    createFile: workspace.createFile,
    listFolders: workspace.listFolders,
    saveBrand: brandsRepository().saveBrand,
    open: (fileKey, title) => openFileTab(fileKey, { title }, { workspace }),
  }
}

const NAME = 'Brands'

/**
 * Opens the brands' library file. If there is none, or if it is in the trash, creates an empty file, which the editor
 * fills when it opens.
 */
export async function openOrCreateBrandsLibrary(
  brands: readonly Brand[],
  calls: LibraryFileCalls,
): Promise<string> {
  const folders = await calls.listFolders().catch(() => [])
  const inTrash = (id: string | null | undefined): boolean => {
    const folder = folders.find((each) => each.id === id)
    return folder ? Boolean(folder.trashedAt) || inTrash(folder.parentId) : false
  }
  const isThere = (fileKey: string) =>
    calls.getFile(fileKey).then(
      ({ trashedAt, folderId }) => !trashedAt && !inTrash(folderId),
      (error) => {
        if (isStoreError(error) && error.code === 'not-found') return false
        throw error
      },
    )
  for (const fileKey of new Set(brands.flatMap((brand) => brand.libraryFileKey ?? []))) {
    if (!(await isThere(fileKey))) continue
    await calls.open(fileKey, NAME)
    return fileKey
  }
  const folder = folders.find(({ id }) => !inTrash(id))
  const { fileKey, name } = await calls.createFile({ name: NAME, folderId: folder?.id ?? null })
  for (const brand of brands)
    await calls.saveBrand({ id: brand.id, name: brand.name, libraryFileKey: fileKey })
  await calls.open(fileKey, name)
  return fileKey
}
