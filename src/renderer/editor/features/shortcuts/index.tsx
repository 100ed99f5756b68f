/*
 * Registers the shortcuts panel with the editor: a command that toggles it, the usage tracking,
 * and the places for the help menu and the panel.
 */
import type { Feature } from '../../registry.ts'
import { HelpMenu } from './HelpMenu.tsx'
import { ShortcutsPanel } from './ShortcutsPanel.tsx'
import { attachUsageTracking } from './usage.ts'

export const feature: Feature = {
  commands: [
    {
      id: 'help.shortcuts',
      label: 'Keyboard shortcuts',
      run: (ed) => ed.ui.set((ui) => ({ shortcutsOpen: !ui.shortcutsOpen })),
    },
  ],
  attach: attachUsageTracking,
  places: { 'view.help': HelpMenu, 'over.shortcuts': ShortcutsPanel },
}
