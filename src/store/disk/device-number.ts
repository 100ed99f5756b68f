import { randomInt } from 'node:crypto'
import { join } from 'node:path'
import { createDurableFolder, readJsonOrNull, writeJsonAtomic } from './atomic-files.ts'

/** The content of `device.json`. */
interface DeviceFile {
  ordinal: number
  createdAt: number
  /** Set if the cloud service has assigned the number. */
  from?: 'server'
  /** Id of the workspace's location for which the number was assigned, see `locationOf`. */
  place?: string
}

/** The highest device number. It must fit into two base-36 digits of a clock stamp. */
const HIGHEST_DEVICE_NUMBER = 1295

/**
 * Returns this installation's number, which is part of the id of every edit session. It is 1 until the cloud service
 * assigns one. If the workspace folder was copied or moved to another location, a random number is used until then,
 * because the original may be in use.
 */
export async function readOrAssignDeviceNumber(
  userDataDir: string | undefined,
  locationId: string,
  now: number,
): Promise<{ ordinal: number; isGiven: boolean }> {
  const file = userDataDir ? await readJsonOrNull<DeviceFile>(join(userDataDir, 'device.json')) : null
  const { ordinal: known, place: owner = '' } = file ?? {}
  const isKnown = Number.isInteger(known) && known! >= 1 && known! <= HIGHEST_DEVICE_NUMBER
  if (isKnown && owner === locationId) return { ordinal: known!, isGiven: true }
  const ordinal = locationId ? randomInt(2, HIGHEST_DEVICE_NUMBER + 1) : 1
  if (!locationId) await writeDeviceFile(userDataDir, { ordinal, createdAt: now })
  return { ordinal, isGiven: !locationId }
}

export async function writeDeviceFile(
  userDataDir: string | undefined,
  deviceFile: DeviceFile,
): Promise<void> {
  if (!userDataDir) return
  await createDurableFolder(userDataDir)
  // The temporary file is in the same folder, because the workspace may be on another disk.
  await writeJsonAtomic(userDataDir, join(userDataDir, 'device.json'), deviceFile)
}
