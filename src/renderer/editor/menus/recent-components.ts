import { readDeviceObject, writeDeviceObject } from '../../device-storage.ts'

/** Stores which components the user has inserted into a file, the most recent first. */

const RECENT_COMPONENTS_MAX = 20
const keyOf = (fileKey: string) => `mirelo.recentComponents.${fileKey}`

function recentComponents(fileKey: string): string[] {
  const stored = readDeviceObject(keyOf(fileKey))
  return Array.isArray(stored) ? stored.filter((id): id is string => typeof id === 'string') : []
}

export function addRecentComponent(fileKey: string, id: string): void {
  const ids = [id, ...recentComponents(fileKey).filter((other) => other !== id)]
  writeDeviceObject(keyOf(fileKey), ids.slice(0, RECENT_COMPONENTS_MAX))
}
