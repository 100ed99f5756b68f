import { IS_MAC } from '../../../shared/design/keys.ts'
import { requestAsUser } from '../../account/account-request.ts'
import { onDeviceValueChangedElsewhere, readDeviceObject, writeDeviceObject } from '../../device-storage.ts'
import type { Store } from './store.ts'
import type { EditorUiState } from './ui-state.ts'

interface Preference {
  /** The field of the UI state that contains the preference. */
  key: string
  /** Id of the command that toggles the preference. */
  id: string
  label: string
  on: boolean
}

const preference = <K extends string>(key: K, id: string, label: string, on: boolean) => ({
  key,
  id,
  label,
  on,
})

/** The preferences that a user sets for the editor on this device. */
export const PREFERENCES = [
  preference('snapToGeometry', 'prefs.snap-to-geometry', 'Snap to geometry', true),
  preference('snapToObjects', 'prefs.snap-to-objects', 'Snap to objects', true),
  preference('snapToPixelGrid', 'view.snap-pixel-grid', 'Snap to pixel grid', true),
  preference('keepToolSelected', 'prefs.keep-tool-selected', 'Keep tool selected after use', false),
  preference('highlightOnHover', 'prefs.highlight-on-hover', 'Highlight layers on hover', true),
  preference('renameDuplicatedLayers', 'prefs.rename-duplicated-layers', 'Rename duplicated layers', true),
  preference('showDimensions', 'prefs.show-dimensions', 'Show dimensions on objects', true),
  preference('hideCanvasUI', 'prefs.hide-canvas-ui', 'Hide canvas UI during changes', true),
  preference('smartQuotes', 'prefs.smart-quotes', 'Use smart quotes/symbols', true),
  preference('flipWhileResizing', 'prefs.flip-while-resizing', 'Flip objects while resizing', true),
  preference(
    'keyboardZoomsIntoSelection',
    'prefs.keyboard-zooms-into-selection',
    'Keyboard zooms into selection',
    false,
  ),
  preference('invertZoom', 'prefs.invert-zoom', 'Invert zoom direction', false),
  preference('ctrlClickMenus', 'prefs.ctrl-click-menus', 'Ctrl+click opens right click menus', false),
  preference('numberKeysOpacity', 'prefs.number-keys-opacity', 'Use number keys for opacity', true),
  preference('oldOutlineShortcuts', 'prefs.old-outline-shortcuts', 'Use old shortcuts for outlines', false),
  preference(
    'rotateWithArrows',
    'prefs.rotate-with-arrows',
    IS_MAC ? 'Use ⌘⌥↑/↓ to rotate layers' : 'Use Ctrl+Alt+Up/Down to rotate layers',
    false,
  ),
  preference('showAgents', 'prefs.show-agents', 'Show Agents on canvas', true),
  preference('scrollWheelZoom', 'prefs.scroll-wheel-zoom', 'Use scroll wheel zoom', false),
  preference('rightDragPan', 'prefs.right-drag-pan', 'Right-click and drag to pan', false),
] as const satisfies readonly Preference[]

/** Preferences that are set in the accessibility dialog. */
export const ACCESSIBILITY_PREFERENCES = [
  preference('screenReader', 'prefs.screen-reader', 'Screen reader support', false),
  preference('actionsTabFocus', 'prefs.actions-tab-focus', 'Move through actions with Tab', false),
  preference(
    'textInputShortcutBlocking',
    'prefs.text-input-shortcut-blocking',
    'Ignore shortcuts while typing in fields',
    false,
  ),
  preference('spotlightAutoFollow', 'prefs.spotlight-auto-follow', 'Follow spotlights', true),
] as const satisfies readonly Preference[]

/** Preferences that are set in the user interface of a single feature. */
const FEATURE_PREFERENCES = [
  preference('spellCheck', 'text.spell-check', 'Spell check', true),
] as const satisfies readonly Preference[]

const ALL_PREFERENCES = [...PREFERENCES, ...ACCESSIBILITY_PREFERENCES, ...FEATURE_PREFERENCES]

export type PreferenceKey = (typeof ALL_PREFERENCES)[number]['key']

declare module './ui-state.ts' {
  interface EditorUiState extends Partial<Record<PreferenceKey, boolean>> {}
}

const DEFAULTS = Object.fromEntries(ALL_PREFERENCES.map(({ key, on }) => [key, on])) as Record<
  PreferenceKey,
  boolean
>
const KEYS = Object.keys(DEFAULTS) as PreferenceKey[]

/** The key under which all windows on this device save their preferences. */
const STORAGE_KEY = 'mirelo-editor-preferences'

/** Returns the value of a preference, or its default if the user hasn't set it. */
export function preferenceValue(ui: Partial<EditorUiState>, key: PreferenceKey): boolean {
  const value = ui[key]
  return typeof value === 'boolean' ? value : DEFAULTS[key]
}

/** Returns the preferences that are saved on this device. Empty if there are none or if the storage can't be read. */
export function loadPreferences(): Partial<Record<PreferenceKey, boolean>> {
  const stored = readDeviceObject(STORAGE_KEY)
  return Object.fromEntries(
    KEYS.filter((key) => typeof stored[key] === 'boolean').map((key) => [key, stored[key]]),
  )
}

interface WithUi {
  readonly ui: Store<EditorUiState>
}

export function setPreference(ed: WithUi, key: PreferenceKey, on: boolean): void {
  ed.ui.set({ [key]: on })
  writeDeviceObject(STORAGE_KEY, { ...loadPreferences(), [key]: on })
}

export const togglePreference = (ed: WithUi, key: PreferenceKey): void =>
  setPreference(ed, key, !preferenceValue(ed.ui.get(), key))

/** Applies preferences that the user changes in another tab. */
export const followPreferencesOfOtherTabs = (ed: WithUi): (() => void) =>
  onDeviceValueChangedElsewhere(STORAGE_KEY, () => ed.ui.set(loadPreferences()))

// ---------------------------------------------------------------- preferences synchronised with the account

interface RoamingPreference {
  key: PreferenceKey
  /** The name of the preference in the account's profile. */
  field: string
}

const ROAMING_PREFERENCES: readonly RoamingPreference[] = [{ key: 'smartQuotes', field: 'smart_quotes' }]

/**
 * Compares the preferences on this device with those of the account. `adopt` contains the account's values to use on
 * this device, and `push` contains the device's values to send to the account. If both have a value, the one on this
 * device wins.
 */
export function planPreferenceSync(
  local: Partial<Record<PreferenceKey, boolean>>,
  accountValues: Readonly<Record<string, unknown>>,
) {
  const adopt: Partial<Record<PreferenceKey, boolean>> = {}
  const push: Record<string, boolean> = {}
  for (const { key, field } of ROAMING_PREFERENCES) {
    const [own, value] = [local[key], accountValues[field]]
    const account = typeof value === 'boolean' ? value : undefined
    if (own === undefined && account !== undefined) adopt[key] = account
    const effective = own ?? account ?? DEFAULTS[key]
    if (account !== effective) push[field] = effective
  }
  return { adopt, push }
}

/** Synchronises preferences between this device and the user's account, once. Errors are ignored. */
export async function syncPreferencesWithAccount(ed: WithUi): Promise<void> {
  try {
    const profile = await requestAsUser<{ prefs?: Record<string, unknown> } | null>('GET', '/me/profile')
    const { adopt, push } = planPreferenceSync(loadPreferences(), profile?.prefs ?? {})
    ed.ui.set(adopt)
    if (Object.keys(push).length > 0) await requestAsUser('PATCH', '/me/profile', { prefs: push })
  } catch {
    // signed out or offline: the preferences are synchronised the next time
  }
}
