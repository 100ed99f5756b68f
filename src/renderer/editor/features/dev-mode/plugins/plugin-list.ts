import type { PluginLanguage } from '../../../../../shared/dev/panel/code.ts'
import { type PluginManifest, supportedEditorsOf } from '../../../../../shared/plugins/plugin-manifest.ts'
import { readDeviceValue, writeDeviceValue } from '../../../../device-storage.ts'
import type { PluginEntry } from '../../../plugins/service.ts'

type ManifestOf = (id: string) => PluginManifest | null

export const PINNED_KEY = 'dev-plugins-pinned'

/** Returns the ids of the plugins that the user has pinned to the top of the list, the last pinned first. */
export function loadPinnedPlugins(): string[] {
  try {
    const ids: unknown = JSON.parse(readDeviceValue(PINNED_KEY) ?? '[]')
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []
  } catch {
    return []
  }
}

/**
 * Pins or unpins a plugin, and returns the new list. Reads the stored list first, because another tab may have changed
 * it.
 */
export function togglePinnedPlugin(id: string): string[] {
  const now = loadPinnedPlugins()
  const others = now.filter((each) => each !== id)
  const next = others.length < now.length ? others : [id, ...now]
  writeDeviceValue(PINNED_KEY, JSON.stringify(next))
  return next
}

export const hasCapability = (manifest: PluginManifest | null, capability: 'inspect' | 'codegen'): boolean =>
  manifest?.capabilities?.includes(capability) ?? false

/** Returns the plugins that are made for Dev Mode: first the pinned ones, then the others by name. */
export function listDevModePlugins(
  entries: readonly PluginEntry[],
  pinnedIds: readonly string[],
  manifestOf: ManifestOf,
): PluginEntry[] {
  const rank = ({ ref }: PluginEntry) =>
    pinnedIds.includes(ref.id) ? pinnedIds.indexOf(ref.id) : pinnedIds.length
  return entries
    .filter(({ ref }) => {
      const manifest = manifestOf(ref.id)
      return (manifest ? supportedEditorsOf(manifest) : ref.editorTypes).includes('dev')
    })
    .toSorted((a, b) => rank(a) - rank(b) || a.ref.name.localeCompare(b.ref.name))
}

export const codeLanguagesOfPlugins = (
  entries: readonly PluginEntry[],
  manifestOf: ManifestOf,
): PluginLanguage[] =>
  entries.flatMap(({ ref, disabled }) => {
    const manifest = manifestOf(ref.id)
    if (!manifest || disabled !== null || !hasCapability(manifest, 'codegen')) return []
    const { codegenLanguages = [] } = manifest
    return codegenLanguages.map(({ label, value }) => ({
      pluginId: ref.id,
      pluginName: ref.name,
      label,
      value,
    }))
  })
