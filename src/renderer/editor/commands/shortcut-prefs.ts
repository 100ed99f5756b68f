import { useSyncExternalStore } from 'react'
import type { EditorBridge, ShortcutSettings } from '../../../shared/bridge.ts'
import {
  detectKeyboardLayout,
  getKeyCodeMap,
  US_LIKE_LAYOUTS,
} from '../../../shared/shortcuts/keyboard-layouts.ts'
import { sanitizeShortcutSettings } from '../../../shared/shortcuts/shortcut-settings.ts'
import {
  onDeviceValueChangedElsewhere,
  readDeviceObject,
  readDeviceValue,
  writeDeviceObject,
} from '../../device-storage.ts'
import type { EditorController } from '../controller/controller.ts'
import { modeOf } from '../controller/modes.ts'
import { preferenceValue } from '../controller/preferences.ts'
import { applyBindingsToCommands, type ShortcutContext, setShortcutContext } from './bindings.ts'
import { setKeyLayout } from './key-labels.ts'
import { onCommandsChanged } from './registry.ts'

/** Key in the browser's storage under which shortcuts are saved if there is no desktop application. */
const SHORTCUTS_STORAGE_KEY = 'mirelo-shortcuts'
/** How long to collect the ids of commands whose shortcuts were used, before saving them together, in ms. */
const USED_FLUSH_MS = 500
/**
 * Keys that are often part of the shortcut for switching the keyboard layout. Browsers send no event when the layout
 * changes, so it is checked when one of these keys is pressed or released. Shortcuts also begin with these keys, so the
 * layout is up to date when their letter is pressed.
 */
const LAYOUT_SWITCH_KEYS = ['Control', 'Alt', 'Meta']
const INITIAL_CONTEXT: ShortcutContextPatch = {
  editor: 'design',
  numbersForOpacity: true,
  oldOutlineShortcuts: false,
}

type ShortcutContextPatch = Partial<ShortcutContext>
type ShortcutBridge = EditorBridge['shortcuts']

const DEFAULT_SHORTCUT_SETTINGS: ShortcutSettings = sanitizeShortcutSettings(null)
const getShortcutBridge = () =>
  (globalThis.window as { quorix?: Partial<EditorBridge> } | undefined)?.quorix?.shortcuts

/** Returns the layout of the system's keyboard, if the browser provides it. */
async function detectSystemKeyboardLayout(): Promise<string | undefined> {
  const { keyboard } = navigator as { keyboard?: { getLayoutMap?(): Promise<Map<string, string>> } }
  try {
    const map = await keyboard?.getLayoutMap?.()
    return map && detectKeyboardLayout(new Map(map))
  } catch {
    return undefined
  }
}

/** The user's shortcut settings, which are the same in all windows. */
export class ShortcutPrefs {
  #kept = DEFAULT_SHORTCUT_SETTINGS
  #state = DEFAULT_SHORTCUT_SETTINGS
  #detected: string | undefined
  #started: (() => void)[] | null = null
  #usedTimer: ReturnType<typeof setTimeout> | undefined
  readonly #listeners = new Set<() => void>()

  readonly get = (): ShortcutSettings => this.#state
  detectedLayout(): string | undefined {
    return this.#detected
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Loads the saved settings and watches for changes. Further calls in the same page do nothing. */
  start(): void {
    if (this.#started) return
    const detect = () => void this.updateDetectedLayout()
    const hold = ({ key, repeat }: KeyboardEvent) => !repeat && LAYOUT_SWITCH_KEYS.includes(key) && detect()
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    window.addEventListener('focus', detect, { signal: end.signal })
    window.addEventListener('keydown', hold, options)
    window.addEventListener('keyup', hold, options)
    this.#started = [
      () => end.abort(),
      onCommandsChanged(() => applyBindingsToCommands(this.#state.bindings)),
    ]
    const shell = getShortcutBridge()
    setShortcutContext({ desktop: shell !== undefined })
    this.#applySettings()
    detect()
    if (shell) this.#followDesktopApp(shell)
    else {
      this.#loadFromBrowser()
      this.#started.push(onDeviceValueChangedElsewhere(SHORTCUTS_STORAGE_KEY, () => this.#loadFromBrowser()))
    }
  }

  #followDesktopApp(shell: ShortcutBridge) {
    const off = shell.onChanged((settings) => this.replaceSettings(settings))
    this.#started?.push(() => void off?.())
    shell.get().then(
      (settings) => this.replaceSettings(settings),
      // If the settings can't be loaded, the default shortcuts apply.
      () => {},
    )
  }

  #loadFromBrowser() {
    if (readDeviceValue(SHORTCUTS_STORAGE_KEY)) this.replaceSettings(readDeviceObject(SHORTCUTS_STORAGE_KEY))
  }

  /** Replaces the settings with saved ones, or with those changed in another window. */
  replaceSettings(raw: unknown): void {
    const next = sanitizeShortcutSettings(raw)
    // This window has recorded used shortcuts that aren't saved yet. Keep them.
    if (this.#usedTimer) next.used = [...new Set([...next.used, ...this.#kept.used])]
    this.#kept = next
    this.#applySettings()
  }

  update(patch: Partial<ShortcutSettings>): void {
    const whole = patch.layout === undefined ? patch : { ...patch, layoutPicked: true }
    this.#kept = { ...this.#kept, ...whole }
    this.#applySettings()
    this.#write(whole)
  }

  /** Checks which keyboard layout the system has now. */
  async updateDetectedLayout(): Promise<void> {
    const found = await detectSystemKeyboardLayout()
    if (!this.#started) return
    // Report the layout even if it hasn't changed here, because another window may have reported an older one.
    getShortcutBridge()?.keyboard({ layout: found })
    if (found === this.#detected) return
    this.#detected = found
    if (!this.#kept.layoutPicked) this.#applySettings()
  }

  markUsed(commandId: string): void {
    if (this.#kept.used.includes(commandId)) return
    const used = [...this.#kept.used, commandId]
    this.#kept = { ...this.#kept, used }
    this.#state = { ...this.#state, used }
    this.#notify()
    this.#usedTimer ??= setTimeout(() => {
      this.#usedTimer = undefined
      this.#write({ used: this.#kept.used })
    }, USED_FLUSH_MS)
  }

  /** Updates the mode and preferences on which the default shortcuts depend. */
  follow(patch: ShortcutContextPatch): void {
    if (setShortcutContext(patch)) this.#applySettings()
  }

  stopAndReset(): void {
    clearTimeout(this.#usedTimer)
    this.#usedTimer = undefined
    for (const off of this.#started ?? []) off()
    this.#started = null
    this.#detected = undefined
    this.#kept = DEFAULT_SHORTCUT_SETTINGS
    setShortcutContext(INITIAL_CONTEXT)
    this.#applySettings()
  }

  #applySettings() {
    const detected = this.#kept.layoutPicked ? undefined : this.#detected
    this.#state = detected ? { ...this.#kept, layout: detected } : this.#kept
    const { layout, bindings } = this.#state
    setShortcutContext({ layout })
    setKeyLayout(US_LIKE_LAYOUTS.includes(layout) ? null : getKeyCodeMap(layout))
    applyBindingsToCommands(bindings)
    this.#notify()
  }

  #notify() {
    for (const listener of [...this.#listeners]) listener()
  }

  #write(patch: Partial<ShortcutSettings>) {
    const shell = getShortcutBridge()
    if (shell) {
      // If saving fails, the change still applies in this page.
      shell.set(patch).catch(() => {})
      return
    }
    // Another tab may have saved changes that this one doesn't know yet, so read them first.
    const stored = sanitizeShortcutSettings(readDeviceObject(SHORTCUTS_STORAGE_KEY))
    const used = [...new Set([...stored.used, ...this.#kept.used])]
    writeDeviceObject(SHORTCUTS_STORAGE_KEY, { ...stored, ...patch, used })
  }
}

export const shortcutPrefs = new ShortcutPrefs()

/** Returns the shortcut settings, and renders the component again when they change. */
export const useShortcutSettings = (): ShortcutSettings =>
  useSyncExternalStore(shortcutPrefs.subscribe, shortcutPrefs.get)

const EDITOR_OF_MODE: Readonly<Record<string, string>> = { draw: 'illustration', dev: 'dev_handoff' }

/** Updates the default shortcuts when the editor's mode or preferences change. Returns a function that ends this. */
export function syncShortcutContext(ed: EditorController): () => void {
  const follow = () => {
    const ui = ed.ui.get()
    shortcutPrefs.follow({
      editor: EDITOR_OF_MODE[modeOf(ed)] ?? 'design',
      numbersForOpacity: preferenceValue(ui, 'numberKeysOpacity'),
      oldOutlineShortcuts: preferenceValue(ui, 'oldOutlineShortcuts'),
    })
  }
  follow()
  return ed.ui.subscribe(follow)
}
