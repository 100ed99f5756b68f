/** Compresses the pictures of a PDF while the page draws the next ones. */
import type { CompressedPicture } from '../../../engine/index.ts'
import { compressPicture, startPainter } from '../../../engine/out/painter.ts'
import { usePageFiles as adopt, type PageFiles } from '../../shared/ahead.ts'
import { answerLine } from '../models/line.ts'

export interface PictureToCompress {
  /** With a thread's first one: the page's libraries, compiled. */
  files?: PageFiles
  picture: Parameters<typeof compressPicture>[0]
}

export interface CompressedInThread extends CompressedPicture {
  /** The memory that the pixels had, for others */
  room: ArrayBuffer
}

let started: Promise<void> | null = null

answerLine<PictureToCompress, CompressedInThread>(async ({ files, picture }) => {
  if (files) adopt(files)
  await (started ??= startPainter())
  const { jpeg, alpha } = compressPicture(picture)
  const room = picture.pixels.buffer
  return { output: { jpeg, alpha, room }, transfer: [room, jpeg.buffer, ...(alpha ? [alpha.buffer] : [])] }
})
