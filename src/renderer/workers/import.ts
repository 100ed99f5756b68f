/** Worker that reads and scales down imported images, so that the page stays responsive. */
import { readPicture } from '../editor/images/import.ts'
import { handleLineRequests } from '../models/line.ts'

handleLineRequests(async (request: Parameters<typeof readPicture>[0]) => {
  const output = await readPicture(request)
  const files = [output?.bytes, output?.small?.bytes]
  return { output, transfer: files.flatMap((bytes) => bytes?.buffer ?? []) }
})
