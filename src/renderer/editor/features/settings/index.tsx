/*
 * Registers the settings page, the command that opens it at 'account', and agent tools that are
 * imported on demand.
 */
import { SettingsHost } from '../../../settings/SettingsHost.tsx'
import { openSettings } from '../../../settings/state.ts'
import type { Feature } from '../../registry.ts'

export const feature: Feature = {
  places: { 'page.settings': SettingsHost },
  tools: async () => (await import('./tools.ts')).tools,
  commands: [{ id: 'prefs.settings', label: 'Settings…', run: () => openSettings('account') }],
}
