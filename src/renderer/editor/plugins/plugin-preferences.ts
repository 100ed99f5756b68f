/*
 * Keeps plugin settings and the personal lists of plugins on the device, as two objects under
 * separate keys, so saving one leaves the other untouched. Stored plugin references pass through
 * the shared parsers on every read, while the save functions write the given fields without
 * checks.
 */
import {
  type PersonalLists,
  type PluginReference,
  parsePluginReferenceOrError,
  parsePluginReferences,
} from '../../../shared/plugins/plugin-lists.ts'
import { readDeviceObject, writeDeviceObject } from '../../device-storage.ts'

const PREFS_KEY = 'quorix-plugins'
const LISTS_KEY = 'quorix-plugin-lists'

export const isPluginStorageKey = (key: string | null): boolean => key === PREFS_KEY || key === LISTS_KEY

export interface LastRun {
  ref: PluginReference
  command: string
}
export interface PluginPrefs {
  /** Whether plugins in development start again when their files change. */
  hotReload: boolean
  /** Whether plugins in development run in a worker, where the browser's debugger can stop them. */
  developerVm: boolean
  last: LastRun | null
}

/**
 * Fields missing from the stored object give `hotReload` true, as only a stored false turns it
 * off, `developerVm` false and `last` null.
 */
export function readPluginPreferences(): PluginPrefs {
  const { hotReload, developerVm, last } = readDeviceObject(PREFS_KEY)
  const { ref, command } = (last ?? {}) as Partial<LastRun>
  // A string result means an error. Then `last` is dropped as a whole, so no command remains
  // without its plugin.
  const known = parsePluginReferenceOrError(ref)
  return {
    hotReload: hotReload !== false,
    developerVm: Boolean(developerVm),
    last: typeof known === 'string' ? null : { ref: known, command: String(command ?? '') },
  }
}
export const savePluginPreferences = ({ hotReload, developerVm, last }: PluginPrefs) =>
  writeDeviceObject(PREFS_KEY, { hotReload, developerVm, last })

export function readPluginLists(): PersonalLists {
  const { saved, recents } = readDeviceObject(LISTS_KEY)
  return { saved: parsePluginReferences(saved), recents: parsePluginReferences(recents) }
}
export const savePluginLists = ({ saved, recents }: PersonalLists) =>
  writeDeviceObject(LISTS_KEY, { saved, recents })
