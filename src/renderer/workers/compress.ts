/** Worker that compresses the images of a PDF while the page draws its next pages. */

import { compressImage, startPainter } from '../../../engine/export/worker-painter.ts'
import type { CompressedImage } from '../../../engine/index.ts'
import { storeFetchedFiles as adopt, type FetchedFileEntries } from '../../shared/prefetched-files.ts'
import { handleWorkerRequests } from '../models/worker-line.ts'

export interface PictureToCompress {
  /** Compiled modules and other files that the page has already fetched. Sent with a worker's first request only. */
  files?: FetchedFileEntries
  picture: Parameters<typeof compressImage>[0]
}

export interface CompressedInThread extends CompressedImage {
  /** The buffer of the uncompressed pixels, returned for reuse. */
  room: ArrayBuffer
}

let started: Promise<void> | null = null

handleWorkerRequests<PictureToCompress, CompressedInThread>(async ({ files, picture }) => {
  if (files) adopt(files)
  await (started ??= startPainter())
  const { jpeg, alpha } = compressImage(picture)
  const room = picture.pixels.buffer
  return { output: { jpeg, alpha, room }, transfer: [room, jpeg.buffer, ...(alpha ? [alpha.buffer] : [])] }
})
