import { eachOf } from '../../each-of.ts'
import type { Cloud } from '../cloud.ts'
import { isRegistered, placeOf } from './place.ts'

/** Of hundreds so many come at once. */
const AT_ONCE = 4
/** ms that one draft's room has to say what this computer lacks, and between two looks. */
const PATIENCE = 30_000
const LOOK_AGAIN = 50

type Parts = Pick<Cloud, 'drafts' | 'images' | 'links' | 'place' | 'time' | 'visits'>

/**
 * Brings all drafts to this computer as they are now, with their images: the service is about to delete them with their
 * account. Answers the names of those that it couldn't get whole.
 */
export async function bringDrafts(parts: Parts): Promise<{ missing: string[] }> {
  const { drafts, links, place } = parts
  const missing: string[] = []
  // drafts of other devices may not be listed yet
  await drafts.refresh()
  drafts.keepDocuments()
  const mine = [...place.ws.files.values()].filter((meta) => {
    const at = placeOf(meta)
    return isRegistered(at) && at.uid === links.userId && !place.ws.isHidden(meta)
  })
  await eachOf(mine, AT_ONCE, async ({ fileKey, name }) => {
    try {
      await bring(parts, fileKey)
    } catch (error) {
      place.log('warn', `${fileKey} didn't come before its account is deleted`, error)
      // deleted on another device meanwhile
      if (place.ws.files.has(fileKey)) missing.push(name)
    }
  })
  return { missing }
}

async function bring({ drafts, images, links, time, visits }: Parts, fileKey: string): Promise<void> {
  await drafts.ensureLocal(fileKey)
  const leave = visits.begin(fileKey)
  try {
    const end = time.now() + PATIENCE
    while (links.live(fileKey)?.connection !== 'live') {
      if (time.now() >= end) throw new Error('its room is out of reach')
      await new Promise<void>((done) => void time.after(LOOK_AGAIN, done))
    }
    await images.ask(fileKey)
    // one that nobody can give is missing on all devices
    await eachOf(links.record(fileKey)?.images ?? [], AT_ONCE, async (id) => void (await images.comes(id)))
  } finally {
    leave()
  }
}
