import { settleUntilStalled } from '../shared/settle-in-time.ts'
import type { BlobsRepository } from '../shared/store/index.ts'
import { readUndamagedImage } from './cloud/transfers/send-images.ts'

/** How long to wait for the next missing image, in ms, before continuing without the rest. */
const IMAGE_WAIT_MS = 10_000

/**
 * Prepares a file's images for copying and returns a function that reads one by its id. Images that aren't on this
 * device are downloaded first, unless `shouldDownloadMissing` is false. The function returns null for an image that is
 * missing or damaged.
 */
export async function prepareImageReader(
  blobs: Pick<BlobsRepository, 'has' | 'get'>,
  imageIds: readonly string[],
  shouldDownloadMissing = true,
): Promise<(id: string) => Promise<Uint8Array | null>> {
  const missing = async () => {
    const here = await blobs.has([...imageIds])
    return imageIds.filter((_, i) => !here[i])
  }
  const arrivals = async () => (await missing()).map((id) => blobs.get(id).then(() => true))
  if (shouldDownloadMissing) await settleUntilStalled(await arrivals(), IMAGE_WAIT_MS)
  const lacking = new Set(await missing())
  return async (id) => (lacking.has(id) ? null : readUndamagedImage((each) => blobs.get(each), id))
}
