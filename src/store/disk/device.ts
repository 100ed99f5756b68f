import { randomInt } from 'node:crypto'
import { join } from 'node:path'
import { ensureDir, readJsonOrNull, writeJsonAtomic } from './atomic.ts'

interface DeviceFile {
  ordinal: number
  createdAt: number
  from?: 'server'
  /** The workspace's place that has it. */
  place?: string
}

/** The largest that two base-36 digits of a clock stamp hold. */
const HIGHEST = 1295

/**
 * This installation's number: 1 until the cloud assigns one. It is part of every session id made here. In a new place
 * any other will do until then: the original may be at work.
 */
export async function readDevice(
  userDataDir: string | undefined,
  place: string,
  now: number,
): Promise<{ ordinal: number; isGiven: boolean }> {
  const file = userDataDir ? await readJsonOrNull<DeviceFile>(join(userDataDir, 'device.json')) : null
  const { ordinal: known, place: owner = '' } = file ?? {}
  const isKnown = Number.isInteger(known) && known! >= 1 && known! <= HIGHEST
  if (isKnown && owner === place) return { ordinal: known!, isGiven: true }
  const ordinal = place ? randomInt(2, HIGHEST + 1) : 1
  if (!place) await writeDeviceOrdinal(userDataDir, { ordinal, createdAt: now })
  return { ordinal, isGiven: !place }
}

export async function writeDeviceOrdinal(userDataDir: string | undefined, file: DeviceFile): Promise<void> {
  if (!userDataDir) return
  await ensureDir(userDataDir)
  // written beside its place: the workspace can lie on another disk
  await writeJsonAtomic(userDataDir, join(userDataDir, 'device.json'), file)
}
