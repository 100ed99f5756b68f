import { join } from 'node:path'
import { ensureDir, readJsonOrNull, writeJsonAtomic } from './atomic.ts'

interface DeviceFile {
  ordinal: number
  createdAt: number
  from?: 'server'
}

/** The largest that two base-36 digits of a clock stamp hold. */
const HIGHEST = 1295

/** This installation's number: 1 until the cloud assigns one. It is part of every session id made here. */
export async function readDeviceOrdinal(userDataDir: string | undefined, now: number): Promise<number> {
  if (!userDataDir) return 1
  const file = await readJsonOrNull<DeviceFile>(join(userDataDir, 'device.json'))
  const ordinal = file?.ordinal
  if (Number.isInteger(ordinal) && ordinal! >= 1 && ordinal! <= HIGHEST) return ordinal!
  await writeDeviceOrdinal(userDataDir, { ordinal: 1, createdAt: now })
  return 1
}

export async function writeDeviceOrdinal(userDataDir: string | undefined, file: DeviceFile): Promise<void> {
  if (!userDataDir) return
  await ensureDir(userDataDir)
  // written beside its place: the workspace can lie on another disk
  await writeJsonAtomic(userDataDir, join(userDataDir, 'device.json'), file)
}
