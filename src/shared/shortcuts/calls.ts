import { anything, as, flag, list, optional, text, valuesByName } from '../calls/args.ts'
import { group, type } from '../calls/group.ts'

export interface KeyCombo {
  code: string
  /** Command on macOS, Control elsewhere. */
  mod?: true
  /** The Control key on macOS. */
  ctrl?: true
  alt?: true
  shift?: true
}
export interface ShortcutSettings {
  bindings: Record<string, KeyCombo[]>
  used: string[]
  layout: string
  layoutPicked: boolean
}

const settings = { answers: type<ShortcutSettings>() }

export const shortcutCalls = group('shortcuts', ['editor'], {
  get: settings,
  /** What isn't given stays. */
  set: {
    takes: {
      bindings: optional(as<Record<string, KeyCombo[]>>(valuesByName(list(anything())))),
      used: optional(list(text())),
      layout: optional(text()),
      layoutPicked: optional(flag()),
    },
    ...settings,
  },
  /** What keyboard the system has now, for the names of keys in the menu; none where it prints what a US one does. */
  keyboard: { takes: { layout: optional(text()) }, note: true },
  onChanged: { tells: type<ShortcutSettings>() },
})
