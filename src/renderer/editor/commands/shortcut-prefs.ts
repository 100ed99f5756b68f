import { useSyncExternalStore } from 'react'
import type { EditorBridge, ShortcutSettings } from '../../../shared/bridge.ts'
import { detectLayout, IDENTITY_LAYOUTS, layoutMap } from '../../../shared/shortcuts/layouts.ts'
import { sanitizeShortcutSettings } from '../../../shared/shortcuts/settings.ts'
import { followKept, keepRecord, kept, keptRecord } from '../../kept.ts'
import type { EditorController } from '../controller/controller.ts'
import { modeOf } from '../controller/modes.ts'
import { pref } from '../controller/preferences.ts'
import { applyBindings, type ShortcutContext, setShortcutContext } from './bindings.ts'
import { setKeyLayout } from './keys.ts'
import { onCommandsChanged } from './registry.ts'

/** Where shortcuts are kept when no desktop application keeps them. */
const SHORTCUTS_STORAGE_KEY = 'mirelo-shortcuts'
/** Marks of used shortcuts wait this long in ms, to travel together. */
const USED_FLUSH_MS = 500
/**
 * Who writes in two languages changes the keyboard's layout with these while the window stays in front, and nothing tells
 * of it. They also come before the letter of a shortcut.
 */
const SWITCHING = ['Control', 'Alt', 'Meta']
const START: ShortcutContextPatch = { editor: 'design', numbersForOpacity: true, oldOutlineShortcuts: false }

type ShortcutContextPatch = Partial<ShortcutContext>
type ShortcutBridge = EditorBridge['shortcuts']

const DEFAULT_SHORTCUT_SETTINGS: ShortcutSettings = sanitizeShortcutSettings(null)
const bridge = () => (globalThis.window as { quorix?: Partial<EditorBridge> } | undefined)?.quorix?.shortcuts

/** What the system's own keyboard types, where the browser tells. */
async function systemLayout(): Promise<string | undefined> {
  const { keyboard } = navigator as { keyboard?: { getLayoutMap?(): Promise<Map<string, string>> } }
  try {
    const map = await keyboard?.getLayoutMap?.()
    return map && detectLayout(new Map(map))
  } catch {
    return undefined
  }
}

/** The user's shortcuts, the same in every window. */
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

  /** Reads what is kept and follows it; once for a page. */
  start(): void {
    if (this.#started) return
    const detect = () => void this.detect()
    const hold = ({ key, repeat }: KeyboardEvent) => !repeat && SWITCHING.includes(key) && detect()
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    window.addEventListener('focus', detect, { signal: end.signal })
    window.addEventListener('keydown', hold, options)
    window.addEventListener('keyup', hold, options)
    this.#started = [() => end.abort(), onCommandsChanged(() => applyBindings(this.#state.bindings))]
    const shell = bridge()
    setShortcutContext({ desktop: shell !== undefined })
    this.#apply()
    detect()
    if (shell) this.#followShell(shell)
    else {
      this.#readStored()
      this.#started.push(followKept(SHORTCUTS_STORAGE_KEY, () => this.#readStored()))
    }
  }

  #followShell(shell: ShortcutBridge) {
    const off = shell.onChanged((settings) => this.replace(settings))
    this.#started?.push(() => void off?.())
    shell.get().then(
      (settings) => this.replace(settings),
      // the usual shortcuts hold
      () => {},
    )
  }

  #readStored() {
    if (kept(SHORTCUTS_STORAGE_KEY)) this.replace(keptRecord(SHORTCUTS_STORAGE_KEY))
  }

  /** Takes over what was kept, or changed in another window. */
  replace(raw: unknown): void {
    const next = sanitizeShortcutSettings(raw)
    // marks of this window that are still on their way aren't lost
    if (this.#usedTimer) next.used = [...new Set([...next.used, ...this.#kept.used])]
    this.#kept = next
    this.#apply()
  }

  update(patch: Partial<ShortcutSettings>): void {
    const whole = patch.layout === undefined ? patch : { ...patch, layoutPicked: true }
    this.#kept = { ...this.#kept, ...whole }
    this.#apply()
    this.#write(whole)
  }

  /** Looks which keyboard the system has now. */
  async detect(): Promise<void> {
    const found = await systemLayout()
    if (!this.#started) return
    // another window may have told of the keyboard before
    bridge()?.keyboard({ layout: found })
    if (found === this.#detected) return
    this.#detected = found
    if (!this.#kept.layoutPicked) this.#apply()
  }

  markUsed(id: string): void {
    if (this.#kept.used.includes(id)) return
    const used = [...this.#kept.used, id]
    this.#kept = { ...this.#kept, used }
    this.#state = { ...this.#state, used }
    this.#tell()
    this.#usedTimer ??= setTimeout(() => {
      this.#usedTimer = undefined
      this.#write({ used: this.#kept.used })
    }, USED_FLUSH_MS)
  }

  /** Follows the editor's mode and the preferences that move keys. */
  follow(patch: ShortcutContextPatch): void {
    if (setShortcutContext(patch)) this.#apply()
  }

  reset(): void {
    clearTimeout(this.#usedTimer)
    this.#usedTimer = undefined
    for (const off of this.#started ?? []) off()
    this.#started = null
    this.#detected = undefined
    this.#kept = DEFAULT_SHORTCUT_SETTINGS
    setShortcutContext(START)
    this.#apply()
  }

  #apply() {
    const detected = this.#kept.layoutPicked ? undefined : this.#detected
    this.#state = detected ? { ...this.#kept, layout: detected } : this.#kept
    const { layout, bindings } = this.#state
    setShortcutContext({ layout })
    setKeyLayout(IDENTITY_LAYOUTS.includes(layout) ? null : layoutMap(layout))
    applyBindings(bindings)
    this.#tell()
  }

  #tell() {
    for (const listener of [...this.#listeners]) listener()
  }

  #write(patch: Partial<ShortcutSettings>) {
    const shell = bridge()
    if (shell) {
      // what failed to be kept holds for this page
      shell.set(patch).catch(() => {})
      return
    }
    // another tab may have written, and this one not have heard yet
    const stored = sanitizeShortcutSettings(keptRecord(SHORTCUTS_STORAGE_KEY))
    const used = [...new Set([...stored.used, ...this.#kept.used])]
    keepRecord(SHORTCUTS_STORAGE_KEY, { ...stored, ...patch, used })
  }
}

export const shortcutPrefs = new ShortcutPrefs()

/** The shortcut settings; draws again when they change. */
export const useShortcutSettings = (): ShortcutSettings =>
  useSyncExternalStore(shortcutPrefs.subscribe, shortcutPrefs.get)

const EDITOR_OF_MODE: Readonly<Record<string, string>> = { draw: 'illustration', dev: 'dev_handoff' }

/** Keeps the shortcuts in step with the editor's mode and preferences. */
export function followEditor(ed: EditorController): () => void {
  const follow = () => {
    const ui = ed.ui.get()
    shortcutPrefs.follow({
      editor: EDITOR_OF_MODE[modeOf(ed)] ?? 'design',
      numbersForOpacity: pref(ui, 'numberKeysOpacity'),
      oldOutlineShortcuts: pref(ui, 'oldOutlineShortcuts'),
    })
  }
  follow()
  return ed.ui.subscribe(follow)
}
