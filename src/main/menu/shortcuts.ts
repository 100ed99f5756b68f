import { shortcutCalls } from '../../shared/shortcuts/calls.ts'
import { sanitizeShortcutSettings } from '../../shared/shortcuts/shortcut-settings.ts'
import { registerCallHandlers, sendEventToPages } from '../calls.ts'
import type { Platform } from '../platform/types.ts'
import type { Settings } from '../settings/settings.ts'
import type { AppMenu } from './app-menu.ts'

interface ShortcutNeeds {
  platform: Platform
  settings: Settings
  menu: AppMenu
}

/** Handles requests to read and change the user's keyboard shortcuts, and notifies all pages of changes. */
export function registerShortcutCalls({ platform, settings, menu }: ShortcutNeeds): void {
  registerCallHandlers(platform.channels, shortcutCalls, {
    get: () => settings.shortcuts(),
    set(patch) {
      const before = settings.shortcuts()
      const next = sanitizeShortcutSettings({ ...before, ...patch })
      settings.update({ shortcuts: next })
      const seen = ({ bindings, layout }: typeof next) => JSON.stringify([bindings, layout])
      if (seen(next) !== seen(before)) menu.rebuild()
      sendEventToPages(platform.views(), shortcutCalls, 'onChanged', next)
      return next
    },
    keyboard: ({ layout }) => menu.setKeyboardLayout(layout),
  })
}
