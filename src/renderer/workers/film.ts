/** Paints frames of a film while the page poses the next ones. */
import { paintRecorded, startPainter } from '../../../engine/out/painter.ts'
import { usePageFiles as adopt, type PageFiles } from '../../shared/ahead.ts'
import type { Picture } from '../../shared/export/animated/gif.ts'
import { answerLine } from '../models/line.ts'

export interface FrameToPaint {
  /** With a thread's first one: the page's libraries, compiled. */
  files?: PageFiles
  frame: Parameters<typeof paintRecorded>[0]
  /** Pixels that nobody needs any more. */
  into?: Picture['pixels']
}
/** `ms` that painting took. */
export type PaintedFrame = Picture & { ms: number }

let started: Promise<void> | null = null

answerLine<FrameToPaint, PaintedFrame>(async ({ files, frame, into }) => {
  if (files) adopt(files)
  await (started ??= startPainter())
  const start = performance.now()
  const picture = paintRecorded(frame, into)
  if (!picture) throw new Error('The frame can’t be painted')
  return { output: { ...picture, ms: performance.now() - start }, transfer: [picture.pixels.buffer] }
})
