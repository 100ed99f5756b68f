import { useSyncExternalStore } from 'react'
import { t } from '../../../shared/i18n/index.ts'
import type { DeviceBarsKind, DeviceUiSettings } from '../../../shared/prototype/device-ui/layout.ts'
import {
  applyDeviceUiMenuChoice,
  deviceUiMenuEntries as entriesOf,
  readDeviceUiSettings,
} from '../../../shared/prototype/device-ui/options.ts'
import type { MenuEntry } from '../../design/index.ts'
import { onDeviceValueChangedElsewhere, readDeviceObject, writeDeviceObject } from '../../device-storage.ts'

/**
 * Stores which bars simulated devices show. The setting applies to all prototypes, and a change is visible in every
 * open player immediately.
 */

const KEY = 'quorix.present.device'
let settings: DeviceUiSettings | null = null
const followers = new Set<() => void>()

const readDeviceUi = (): DeviceUiSettings => (settings ??= readDeviceUiSettings(readDeviceObject(KEY)))

const notifyFollowers = () => {
  for (const follower of [...followers]) follower()
}
onDeviceValueChangedElsewhere(KEY, () => {
  settings = null
  notifyFollowers()
})

function subscribe(follower: () => void): () => void {
  followers.add(follower)
  return () => followers.delete(follower)
}
export const useDeviceUi = (): DeviceUiSettings => useSyncExternalStore(subscribe, readDeviceUi)

export const deviceUiEntries = (kind: DeviceBarsKind): MenuEntry[] => entriesOf(kind, readDeviceUi(), t)

/** Applies a menu entry about the device's bars. Returns false if the entry belongs to another menu. */
export function applyDeviceUiOption(optionId: string): boolean {
  const chosen = applyDeviceUiMenuChoice(readDeviceUi(), optionId)
  if (!chosen) return false
  settings = chosen
  writeDeviceObject(KEY, chosen)
  notifyFollowers()
  return true
}
