import { inTime } from '../shared/in-time.ts'
import type { BlobsRepository } from '../shared/store/index.ts'
import { soundImage } from './cloud/transfers/send-images.ts'

/** ms in which no picture comes until a copy goes on without those that are missing. */
const PATIENCE = 10_000

/**
 * The pictures that go into a copy, to be read one by one. Those that aren't on this computer are asked for at once;
 * `waits`: unless the person wants to go on without them. What can't be had, or is damaged, is null.
 */
export async function picturesAtHand(
  blobs: Pick<BlobsRepository, 'has' | 'get'>,
  ids: readonly string[],
  waits = true,
): Promise<(id: string) => Promise<Uint8Array | null>> {
  const missing = async () => {
    const here = await blobs.has([...ids])
    return ids.filter((_, i) => !here[i])
  }
  const arrivals = async () => (await missing()).map((id) => blobs.get(id).then(() => true))
  if (waits) await inTime(await arrivals(), PATIENCE)
  const lacking = new Set(await missing())
  return async (id) => (lacking.has(id) ? null : soundImage((each) => blobs.get(each), id))
}
