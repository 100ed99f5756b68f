import { readDeviceObject, writeDeviceObject } from '../../../../device-storage.ts'
import type { DevModeAccess } from '../../../source/document-source.ts'

const KEY = 'quorix.dev.viewed'
const HOUR = 3_600_000

/**
 * Reports that the user is viewing a shared file in Dev Mode, at most once per hour. Returns whether a report was sent.
 */
export function reportDevModeViewOncePerHour(
  fileKey: string,
  { viewed }: Pick<DevModeAccess, 'viewed'>,
  now = Date.now(),
): boolean {
  const times = readDeviceObject(KEY)
  if (now - Number(times[fileKey] ?? Number.NEGATIVE_INFINITY) < HOUR) return false
  writeDeviceObject(KEY, { ...times, [fileKey]: now })
  viewed().catch(() => {})
  return true
}
