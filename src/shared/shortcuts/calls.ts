import { anything, flag, list, optional, text, typedAs, valuesByName } from '../calls/arguments.ts'
import { defineCallGroup, typed } from '../calls/call-group.ts'

export interface KeyCombo {
  code: string
  /** The Command key on macOS, the Control key on other systems. */
  mod?: true
  /** The Control key on macOS. Never set on other systems, where `mod` is the Control key. */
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

const settings = { result: typed<ShortcutSettings>() }

export const shortcutCalls = defineCallGroup('shortcuts', ['editor'], {
  get: settings,
  /** Changes the given settings. Omitted ones keep their values. */
  set: {
    args: {
      bindings: optional(typedAs<Record<string, KeyCombo[]>>(valuesByName(list(anything())))),
      used: optional(list(text())),
      layout: optional(text()),
      layoutPicked: optional(flag()),
    },
    ...settings,
  },
  /**
   * Reports the layout of the system's keyboard, so that menus show the characters printed on its keys. Omitted for
   * keyboards with the same characters as a US keyboard.
   */
  keyboard: { args: { layout: optional(text()) }, note: true },
  onChanged: { event: typed<ShortcutSettings>() },
})
