/** Worker that reads and scales down imported images, so that the page stays responsive. */
import { prepareImageForImport } from '../editor/images/import-media.ts'
import { handleWorkerRequests } from '../models/worker-line.ts'

handleWorkerRequests(async (request: Parameters<typeof prepareImageForImport>[0]) => {
  const output = await prepareImageForImport(request)
  const files = [output?.bytes, output?.small?.bytes]
  return { output, transfer: files.flatMap((bytes) => bytes?.buffer ?? []) }
})
