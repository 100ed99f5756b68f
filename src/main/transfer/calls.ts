/*
 * Checks what pages send before the transfer functions act on it, and refuses values that don't
 * fit. An export of one file arrives with its content and is saved at once. For several files, the
 * page first announces names and sizes and gets paths back, then sends each file's content in a
 * call of its own.
 */
import { fileCalls } from '../../shared/calls/files.ts'
import { MAX_EXPORTED_FILES } from '../../shared/export/file-names.ts'
import { isFileKey } from '../../shared/store/index.ts'
import { registerCallHandlers, textUpTo, throwRefusal } from '../calls.ts'
import type { Platform, Role } from '../platform/types.ts'
import type { Windows } from '../windows/windows.ts'
import {
  chooseExportPaths,
  exportPreviewHtml,
  exportSingleFile,
  importFilesAndShowErrors,
  saveLocalCopy,
  type TransferServices,
  writePlannedExport,
} from './transfer.ts'

const PAGES: Role[] = ['editor', 'home']
/**
 * Limits the sum of all files in one export, 4 GiB, not each file.
 */
const MAX_EXPORT_BYTES = 2 ** 32
const MAX_SNAPSHOT_BYTES = 2 ** 30
const MAX_PAGES = 1000

export interface FileCallServices extends TransferServices {
  platform: Platform
  windows: Windows
}

/** Handles the calls that pages make to import files from disk and to export files to it. */
export function registerFileCalls(services: FileCallServices): void {
  const { platform, windows, store } = services
  const { channels } = platform

  registerCallHandlers(channels, fileCalls, {
    import: ({ folderId, paths }, view) =>
      importFilesAndShowErrors(services, windows.requireWindowOf(view).tabs, textUpTo(folderId, 100), paths),
    saveLocalCopy({ fileKey, partial }, view) {
      if (!isFileKey(fileKey)) return throwRefusal('files:saveLocalCopy', 'not a file key')
      return saveLocalCopy(services, windows.requireWindowOf(view).tabs, fileKey, { partial })
    },
    exportPreview({ fileKey, snapshot, options }, view) {
      const name = 'files:exportPreview'
      if (!isFileKey(fileKey)) return throwRefusal(name, 'not a file key')
      if (snapshot.byteLength === 0 || snapshot.byteLength > MAX_SNAPSHOT_BYTES)
        return throwRefusal(name, 'not a snapshot')
      // Anything but an array means all pages, while an empty array stays empty. Unusable ids are
      // dropped before the cut, so they don't use up the 1000 places.
      const pageIds = Array.isArray(options.pageIds)
        ? options.pageIds.filter((id) => textUpTo(id, 64)).slice(0, MAX_PAGES)
        : ('all' as const)
      // Both parts are included unless the page passes exactly `false`; a missing option counts as
      // yes.
      const wanted = { pageIds, inspect: options.inspect !== false, export: options.export !== false }
      return exportPreviewHtml(services, windows.requireWindowOf(view).tabs, fileKey, snapshot, wanted)
    },
    revealDataFolder: () => platform.system.openPath(store.workspace),
  })

  // the page's bridge script makes the next three calls, because it sends the files of an export one at a time
  channels.handle('files:exportAssets', PAGES, (view, given: { files?: unknown } | null) => {
    const name = 'files:exportAssets'
    const files = Array.isArray(given?.files) ? given.files : []
    if (files.length === 0) return throwRefusal(name, 'no files')
    if (files.length > MAX_EXPORTED_FILES) return throwRefusal(name, 'too large')
    // a single file comes with its content, several files only with their sizes
    const single = files.length === 1
    let bytes = 0
    for (const file of files) {
      // For a single file without a `Uint8Array` this is `false`, which the integer check below
      // refuses. An empty array gives 0 and passes.
      const size = single ? file?.bytes instanceof Uint8Array && file.bytes.byteLength : file?.size
      // any other value would be written as an empty file
      if (!textUpTo(file?.name, 2000) || !Number.isSafeInteger(size) || size < 0)
        return throwRefusal(name, 'not a file')
      bytes += size
    }
    // Announced sizes count like real ones: two files of 3 GiB each are refused here, before the
    // user is asked for a folder.
    if (bytes > MAX_EXPORT_BYTES) return throwRefusal(name, 'too large')
    return single
      ? exportSingleFile(services, view.window, files[0])
      : chooseExportPaths(services, view, files)
  })
  channels.handle(
    'files:writeAsset',
    PAGES,
    async (view, given: { path?: unknown; bytes?: unknown } | null) => {
      const { path, bytes } = given ?? {}
      // Only a path and byte length announced through `files:exportAssets` by the same view are
      // accepted, and each just once, so a repeated call is refused.
      const written = bytes instanceof Uint8Array && (await writePlannedExport(view, String(path), bytes))
      if (!written) throwRefusal('files:writeAsset', 'not a file of an export')
    },
  )
  // A number that isn't a safe integer, such as 1.5, gives an empty string and never reaches the
  // platform.
  channels.handle('files:pathFor', PAGES, (view, number: unknown) =>
    Number.isSafeInteger(number) ? platform.pathOfFile(view, number as number) : '',
  )
}
