import { forEachLimited } from '../../for-each-limited.ts'
import type { Cloud } from '../cloud.ts'
import { draftStateOf, isRegistered } from './draft-state.ts'

/** Maximum number of drafts, and of images for each, that are downloaded at the same time. */
const MAX_PARALLEL_DOWNLOADS = 4
/** How long to wait until a draft is connected, in ms. */
const CONNECT_TIMEOUT = 30_000
/** How often to check whether a draft is connected, in ms. */
const POLL_INTERVAL = 50

type Parts = Pick<Cloud, 'drafts' | 'images' | 'links' | 'place' | 'time' | 'visits'>

/**
 * Downloads the current state of all drafts with their images, because the service is about to delete them together
 * with the user's account. Returns the names of drafts that couldn't be downloaded completely.
 */
export async function downloadAllDrafts(parts: Parts): Promise<{ missing: string[] }> {
  const { drafts, links, place } = parts
  const missing: string[] = []
  // drafts that were created on other devices may not be in the list yet
  await drafts.refresh()
  drafts.pauseEviction()
  const mine = [...place.ws.files.values()].filter((meta) => {
    const at = draftStateOf(meta)
    return isRegistered(at) && at.uid === links.userId && !place.ws.isInTrash(meta)
  })
  await forEachLimited(mine, MAX_PARALLEL_DOWNLOADS, async ({ fileKey, name }) => {
    try {
      await downloadDraftWithImages(parts, fileKey)
    } catch (error) {
      place.log('warn', `${fileKey} didn't come before its account is deleted`, error)
      // a draft that was deleted on another device isn't missing
      if (place.ws.files.has(fileKey)) missing.push(name)
    }
  })
  return { missing }
}

async function downloadDraftWithImages(
  { drafts, images, links, time, visits }: Parts,
  fileKey: string,
): Promise<void> {
  await drafts.ensureDownloaded(fileKey)
  const leave = visits.connect(fileKey)
  try {
    const end = time.now() + CONNECT_TIMEOUT
    while (links.connectionOf(fileKey)?.connection !== 'live') {
      if (time.now() >= end) throw new Error('its room is out of reach')
      await new Promise<void>((done) => void time.after(POLL_INTERVAL, done))
    }
    await images.ask(fileKey)
    // ignore images that no device has any more
    await forEachLimited(
      links.record(fileKey)?.images ?? [],
      MAX_PARALLEL_DOWNLOADS,
      async (id) => void (await images.downloadFromAnywhere(id)),
    )
  } finally {
    leave()
  }
}
