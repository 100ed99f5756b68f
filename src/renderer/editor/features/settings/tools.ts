/*
 * Lets agents read and change the editor's settings. `getSettingsTool` reports values under the
 * same keys that `setSettingTool` accepts. The latter handles keys without a group itself, tests
 * the others against `PROTECTED_SETTINGS` and passes what remains to `setGroupedSetting`. The code
 * relies on `rejectCall` not returning: it's used in place of a value, and some calls have no
 * `return`. Values are checked before anything is written.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { getLocale, LOCALES } from '../../../../shared/i18n/index.ts'
import { isObject } from '../../../../shared/json.ts'
import { setLocalePreference } from '../../../boot/locale.ts'
import { currentTheme, setThemePreference } from '../../../design/theme.ts'
import { readWebOptions, writeWebOptions } from '../../../present/saved-settings.ts'
import {
  type AgentToolFunctions,
  rejectCall,
  requireText,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import {
  DESIGN_FILE_MODES,
  isSocialFile,
  modeOf,
  SOCIAL_FILE_MODES,
  setMode,
} from '../../controller/modes.ts'
import { DEFAULT_NUDGE, setNudge } from '../../controller/nudge.ts'
import {
  ACCESSIBILITY_PREFERENCES,
  PREFERENCES,
  type PreferenceKey,
  preferenceValue,
  setPreference,
} from '../../controller/preferences.ts'
import type { EditorUiState } from '../../controller/ui-state.ts'
import { setViewOptionsWithToast } from '../basic-commands/view-options.ts'

type Editor = ToolEnv['ed']

const PREFERENCE_KEYS: readonly PreferenceKey[] = [...PREFERENCES, ...ACCESSIBILITY_PREFERENCES].map(
  ({ key }) => key,
)
/**
 * The values reported while the UI state has none. The keys also decide which 'view.' names are
 * accepted, so an entry added here can be both read and changed.
 */
const VIEW_DEFAULTS = {
  rulers: false,
  pixelGrid: true,
  layoutGuides: true,
  outlines: false,
  showSlices: true,
}
type ViewKey = keyof typeof VIEW_DEFAULTS
/**
 * `Object.hasOwn` ignores inherited names, so 'view.constructor' isn't taken for an option.
 */
const isViewOption = (name: string): name is ViewKey => Object.hasOwn(VIEW_DEFAULTS, name)

/** Matches settings that protect the user's accounts and data. Agents can't change them, only the user. */
const PROTECTED_SETTINGS =
  /^(?:(?:access|reach|agents?|providers?|connectors?|keys?|tokens?|sessions?|operator)|account\.(?:password|email|delete))/i

const booleanArg = (key: string, value: unknown): boolean =>
  typeof value === 'boolean' ? value : rejectCall(`${key}: true or false.`)

/**
 * NaN fails the comparison with 0 and Infinity the one with 1000, so only finite distances pass.
 */
const isNudgeDistance = (value: unknown): value is number =>
  typeof value === 'number' && value > 0 && value <= 1000

/**
 * Changes a setting whose name starts with its group, such as "view.rulers" or "preferences.smartQuotes". Returns false
 * if the setting doesn't exist.
 */
function setGroupedSetting(ed: Editor, key: string, value: unknown): boolean {
  // Splits at the first dot: 'view.rulers' gives 'view' and 'rulers'. Without a dot the index is
  // -1, so 'constructor' gives the group 'constructo', which matches no case, and the result is
  // false.
  const dot = key.indexOf('.')
  const [group, name] = [key.slice(0, dot), key.slice(dot + 1)]
  switch (group) {
    case 'preferences': {
      const known = PREFERENCE_KEYS.find((each) => each === name)
      // Refused here instead of returning false, so that the message is about preferences.
      if (!known) return rejectCall(`No preference ${name} (get_app_settings lists them).`)
      setPreference(ed, known, booleanArg(key, value))
      return true
    }
    case 'view':
      if (name === 'multiplayerCursors') ed.ui.set({ multiplayerCursors: booleanArg(key, value) })
      else if (name === 'comments') ed.ui.set({ commentsHidden: !booleanArg(key, value) })
      else if (isViewOption(name)) setViewOptionsWithToast(ed, { [name]: booleanArg(key, value) })
      else return false
      return true
    case 'present':
      if (name !== 'websiteBehaviours' && name !== 'keepState') return false
      writeWebOptions({ [name]: booleanArg(key, value) })
      return true
  }
  return false
}

async function setSettingTool({ ed }: ToolEnv, args: Record<string, unknown>): Promise<ToolResult> {
  const key = requireText(args.key, 'key', 100).trim()
  const { value } = args
  switch (key) {
    case 'language':
      if (!LOCALES.some(({ id }) => id === value))
        rejectCall(`language: ${LOCALES.map(({ id, label }) => `"${id}" (${label})`).join(' or ')}.`)
      await setLocalePreference(value)
      break
    case 'theme':
      if (value !== 'light' && value !== 'dark' && value !== 'system')
        return rejectCall('theme: "light", "dark" or "system".')
      setThemePreference(value)
      break
    case 'mode': {
      // The modes depend on the kind of file, and a refusal lists the ones for this file.
      const modes = isSocialFile(ed) ? SOCIAL_FILE_MODES : DESIGN_FILE_MODES
      setMode(ed, modes.find((mode) => mode === value) ?? rejectCall(`mode: one of ${modes.join(', ')}.`))
      break
    }
    case 'nudge': {
      // A value that isn't an object becomes `{}`, whose missing distances fail the next check.
      // Both distances are required, so an agent can't change just one.
      const { small, big }: Record<string, unknown> = isObject(value) ? value : {}
      if (!isNudgeDistance(small) || !isNudgeDistance(big))
        return rejectCall('nudge: {small, big} in px (0 < n ≤ 1000).')
      setNudge(ed, { small, big })
      break
    }
    default:
      // Tested before the groups, so that a protected key gets this explanation and not "No
      // setting". The pattern is tied only to the start of the key, so the name of a new group
      // mustn't begin with one of its words: 'keyboard.layout' would match 'key'.
      if (PROTECTED_SETTINGS.test(key))
        rejectCall(
          `${key} isn't a setting an agent can change: the person changes it themselves (Settings / Agent settings).`,
        )
      if (!setGroupedSetting(ed, key, value))
        rejectCall(`No setting ${key} (get_app_settings lists the keys).`)
  }
  return createTextResult({ set: key, value })
}

function getSettingsTool({ ed }: ToolEnv): ToolResult {
  const ui: Partial<EditorUiState> = ed.ui.get()
  // `??` keeps a stored false, such as a pixel grid that was turned off. Only null and undefined
  // give the usual value.
  const view = Object.entries(VIEW_DEFAULTS).map(([name, usual]) => [
    `view.${name}`,
    ui[name as ViewKey] ?? usual,
  ])
  const { websiteBehaviours, keepState } = readWebOptions()
  // Grouped keys include their prefix, so that an agent can pass them to `set_app_setting`
  // unchanged. Cursors count as shown unless the state holds false, and comments unless
  // `commentsHidden` is set.
  return createTextResult({
    language: getLocale(),
    theme: currentTheme().preference,
    mode: modeOf(ed),
    preferences: Object.fromEntries(
      PREFERENCE_KEYS.map((key) => [`preferences.${key}`, preferenceValue(ui, key)]),
    ),
    nudge: ui.nudge ?? DEFAULT_NUDGE,
    view: {
      ...Object.fromEntries(view),
      'view.multiplayerCursors': ui.multiplayerCursors !== false,
      'view.comments': !ui.commentsHidden,
    },
    present: { 'present.websiteBehaviours': websiteBehaviours, 'present.keepState': keepState },
    notChangeable:
      "Agents' Access, providers and keys, connectors, sign-in, sessions and tokens, and Operator settings are changed by the person only.",
  })
}

export const tools: AgentToolFunctions = {
  get_app_settings: getSettingsTool,
  set_app_setting: setSettingTool,
}
