/** Reads the pictures that people bring beside the page's own thread. */
import { readPicture } from '../editor/images/import.ts'
import { answerLine } from '../models/line.ts'

answerLine(async (request: Parameters<typeof readPicture>[0]) => {
  const output = await readPicture(request)
  const files = [output?.bytes, output?.small?.bytes]
  return { output, transfer: files.flatMap((bytes) => bytes?.buffer ?? []) }
})
