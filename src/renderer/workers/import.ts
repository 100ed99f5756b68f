/** Worker that reads and scales down imported images, so that the page stays responsive. */
import { prepareImport } from '../editor/images/import-media.ts'
import { handleWorkerRequests } from '../models/worker-line.ts'

handleWorkerRequests(async (request: Parameters<typeof prepareImport>[0]) => {
  const output = await prepareImport(request)
  const files = [output?.bytes, output?.small?.bytes]
  return { output, transfer: files.flatMap((bytes) => bytes?.buffer ?? []) }
})
