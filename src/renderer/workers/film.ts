/** Worker that paints the frames of an exported animation while the page prepares the next ones. */
import { paintRecordedFrame, startPainter } from '../../../engine/export/worker-painter.ts'
import type { GifFrame } from '../../shared/export/animated/gif.ts'
import { storeFetchedFiles as adopt, type FetchedFileEntries } from '../../shared/prefetched-files.ts'
import { handleWorkerRequests } from '../models/worker-line.ts'

export interface FrameToPaint {
  /** Compiled modules and other files that the page has already fetched. Sent with a worker's first request only. */
  files?: FetchedFileEntries
  frame: Parameters<typeof paintRecordedFrame>[0]
  /** A pixel buffer that is no longer needed. The frame is painted into it. */
  into?: GifFrame['pixels']
}
/** A painted frame. `ms` is how long painting took. */
export type PaintedFrame = GifFrame & { ms: number }

let started: Promise<void> | null = null

handleWorkerRequests<FrameToPaint, PaintedFrame>(async ({ files, frame, into }) => {
  if (files) adopt(files)
  await (started ??= startPainter())
  const start = performance.now()
  const picture = paintRecordedFrame(frame, into)
  if (!picture) throw new Error('The frame can’t be painted')
  return { output: { ...picture, ms: performance.now() - start }, transfer: [picture.pixels.buffer] }
})
