import type { FileMeta, StoreClient } from '../../../shared/store/index.ts'
import type { LibraryAccess } from './contract.ts'

interface OpenFile {
  readonly meta: FileMeta
  onFileMeta(listener: (meta: FileMeta) => void): () => void
}

/** The store's libraries as one open file uses them. */
export function libraryAccess({ libraries, workspace, blobs }: StoreClient, file: OpenFile): LibraryAccess {
  return {
    enabled: () => file.meta.enabledLibraries,
    fileName: async (library) => (await workspace.getFile(library)).name,
    version: (library) => libraries.getVersion(library),
    payloads: (library, wants, options) => libraries.getPayloads(library, wants, options),
    blobUrl: (sha1) => blobs.url(sha1),
    onChange(listener) {
      let enabled = file.meta.enabledLibraries.join()
      const offs = [
        libraries.watch(listener),
        file.onFileMeta(({ enabledLibraries }) => {
          if (enabled === (enabled = enabledLibraries.join())) return
          listener({ type: 'enabled' })
        }),
      ]
      return () => offs.forEach((off) => void off())
    },
  }
}
