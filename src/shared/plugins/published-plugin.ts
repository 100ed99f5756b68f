import type { PluginBundle, PluginManifest } from './plugin-manifest.ts'

/** Format of the ids that the server gives to published plugins. */
export const PUBLISHED_PLUGIN_ID_PATTERN = /^\d{18,19}$/
/** Format of a window's key, which becomes part of a file name. */
const UI_KEY_PATTERN = /^[A-Za-z0-9_-]{1,64}$/
/** Maximum size of a part. */
export const MAX_PLUGIN_PART_BYTES = 10 * 1024 * 1024

/** A text file of a published plugin. */
export interface PluginPart {
  /** `code`, `ui` for a single window, or `ui:key` for one of several windows. */
  name: string
  text: string
}

const uiPartName = (key: string) => (key === '' ? 'ui' : `ui:${key}`)
/** Returns the key in the bundle's `ui` for a part, or null for the code. */
export const uiKeyOfPartName = (partName: string): string | null =>
  partName === 'code' ? null : partName.slice('ui:'.length)

/**
 * Returns the names of the parts that a published plugin with this manifest has. Returns an error message if the
 * manifest is invalid.
 */
export function listPluginPartNamesOrError({ ui }: Pick<PluginManifest, 'ui'>): string[] | string {
  if (ui === undefined) return ['code']
  if (typeof ui === 'string') return ['code', 'ui']
  const keys = Object.keys(ui)
  const bad = keys.find((key) => !UI_KEY_PATTERN.test(key))
  return bad === undefined ? ['code', ...keys.map(uiPartName)] : `bad ui key ${bad.slice(0, 100)}`
}

/** Returns the parts in which a plugin is published, or an error message if the bundle is invalid. */
export function splitBundleIntoPartsOrError(bundle: unknown): PluginPart[] | string {
  const { code, ui } = (bundle ?? {}) as Partial<PluginBundle>
  if (typeof code !== 'string') return 'a bundle is {manifest, code, ui}'
  const windows = Object.entries(typeof ui === 'object' && ui !== null ? ui : {})
  for (const [key, text] of windows) {
    if (typeof text !== 'string') return `ui ${key} isn't text`
    if (key === '' && windows.length > 1) return "a single ui file can't sit beside named ones"
    if (key !== '' && !UI_KEY_PATTERN.test(key)) return `bad ui key ${key.slice(0, 100)}`
  }
  return [{ name: 'code', text: code }, ...windows.map(([key, text]) => ({ name: uiPartName(key), text }))]
}
