import type { NodeRecord } from '../../../../../engine/index.ts'
import type { PluginReference } from '../../../../shared/plugins/plugin-lists.ts'
import type { PluginManifest } from '../../../../shared/plugins/plugin-manifest.ts'
import type { PluginEntry } from '../../plugins/service.ts'

/**
 * A button that a plugin has added to a layer. It runs a command of the plugin, for example to edit a generated chart.
 */
export interface RelaunchButton {
  ref: PluginReference
  command: string
  name: string
  message: string
}

const relaunchDataOf = ({ pluginRelaunchData = [] }: NodeRecord) =>
  pluginRelaunchData.filter(({ pluginID, command, isDeleted }) => pluginID && command && !isDeleted)

/**
 * Returns the plugins' buttons for the selected layers. If several layers are selected, all of them must have the
 * button, and the plugin's manifest must allow it for multiple layers.
 */
export function relaunchButtonsFor(
  nodes: readonly NodeRecord[],
  entries: readonly PluginEntry[],
  manifestOf: (id: string) => PluginManifest | null,
): RelaunchButton[] {
  const [first, ...others] = nodes.map(relaunchDataOf)
  return (first ?? []).flatMap(({ pluginID, command, message = '' }) => {
    const entry = entries.find(
      ({ ref }) =>
        ref.id === pluginID || (ref.source.type === 'development' && manifestOf(ref.id)?.id === pluginID),
    )
    const buttons = (entry && manifestOf(entry.ref.id)?.relaunchButtons) ?? []
    const button = buttons.find((each) => each.command === command)
    if (!entry || !command || !button) return []
    const everywhere = others.every((list) =>
      list.some((each) => each.pluginID === pluginID && each.command === command),
    )
    if (others.length > 0 && !(button.multipleSelection && everywhere)) return []
    return { ref: entry.ref, command, name: button.name, message: others.length > 0 ? '' : message }
  })
}
