import type { PluginBundle, PluginManifest } from './manifest.ts'

/** The id that the service gives a published plugin. */
export const PLUGIN_ID = /^\d{18,19}$/
/** A window's key becomes part of a file's name. */
const UI_KEY = /^[A-Za-z0-9_-]{1,64}$/
/** Bytes of one part. */
export const MAX_PART_BYTES = 10 * 1024 * 1024

/** One of a published plugin's texts. */
export interface PluginPart {
  /** "code"; "ui" for the only window, "ui:key" for one of several. */
  name: string
  text: string
}

const uiPart = (key: string) => (key === '' ? 'ui' : `ui:${key}`)
/** Where the text of a part belongs in its bundle; null for the code. */
export const uiKeyOf = (part: string): string | null => (part === 'code' ? null : part.slice('ui:'.length))

/** What a published plugin with this manifest is made of, or what is wrong with it. */
export function partsOfManifest({ ui }: Pick<PluginManifest, 'ui'>): string[] | string {
  if (ui === undefined) return ['code']
  if (typeof ui === 'string') return ['code', 'ui']
  const keys = Object.keys(ui)
  const bad = keys.find((key) => !UI_KEY.test(key))
  return bad === undefined ? ['code', ...keys.map(uiPart)] : `bad ui key ${bad.slice(0, 100)}`
}

/** The texts that a bundle is published as, or what is wrong with it. */
export function bundleParts(bundle: unknown): PluginPart[] | string {
  const { code, ui } = (bundle ?? {}) as Partial<PluginBundle>
  if (typeof code !== 'string') return 'a bundle is {manifest, code, ui}'
  const windows = Object.entries(typeof ui === 'object' && ui !== null ? ui : {})
  for (const [key, text] of windows) {
    if (typeof text !== 'string') return `ui ${key} isn't text`
    if (key === '' && windows.length > 1) return "a single ui file can't sit beside named ones"
    if (key !== '' && !UI_KEY.test(key)) return `bad ui key ${key.slice(0, 100)}`
  }
  return [{ name: 'code', text: code }, ...windows.map(([key, text]) => ({ name: uiPart(key), text }))]
}
