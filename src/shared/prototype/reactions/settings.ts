import { colorToHex, parseColorValue } from '../../design/tool-colors.ts'
import { type EngineNodeChange, MODEL } from '../../schema/index.ts'
import { parseOverlayBackground } from './actions.ts'
import { type InputRecord, isInputRecord, isProvided, toJsonText, toUpperCaseText } from './read-values.ts'

/**
 * A layer's prototype settings in the format for agents and plugins. It contains only values that differ from the
 * defaults.
 */

type Fields = { [K in keyof EngineNodeChange]?: EngineNodeChange[K] | null }
const FIXED = 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME'

interface Setting {
  field: keyof EngineNodeChange
  /** Converts a stored value to the format for agents and plugins. Returns undefined for the default. */
  read(stored: never): unknown
  /** Converts a value from an agent or plugin to the stored form. Returns undefined if the value isn't valid. */
  write(value: unknown): unknown
  takes: string
}

/**
 * Creates a setting whose value is a name in an enumeration. The default value isn't stored. `aliases` maps shorter
 * names to stored ones.
 */
function createEnumSetting(
  field: keyof EngineNodeChange,
  type: string,
  defaultValue: string,
  aliases: Record<string, string> = {},
): Setting {
  const known = [...MODEL.definition(type).byName.keys()]
  const shown = (name: string) => Object.keys(aliases).find((key) => aliases[key] === name) ?? name
  return {
    field,
    read: (stored: string) => (stored && stored !== defaultValue ? shown(stored) : undefined),
    write(value) {
      const name = toUpperCaseText(value)
      const stored = Object.hasOwn(aliases, name) ? aliases[name]! : name
      if (!known.includes(stored)) return undefined
      return stored === defaultValue ? null : stored
    },
    takes: `one of ${known.map(shown).join(', ')}`,
  }
}

const SETTINGS: Readonly<Record<string, Setting>> = {
  overflowDirection: createEnumSetting('scrollDirection', 'ScrollDirection', 'NONE'),
  scrollBehavior: createEnumSetting('scrollBehavior', 'ScrollBehavior', 'SCROLLS', { FIXED }),
  overlayPositionType: createEnumSetting('overlayPositionType', 'OverlayPositionType', 'CENTER'),
  overlayBackground: {
    field: 'overlayBackgroundAppearance',
    read: (stored: EngineNodeChange['overlayBackgroundAppearance']) =>
      stored?.backgroundType === 'SOLID_COLOR'
        ? { type: 'SOLID_COLOR', color: colorToHex(stored.backgroundColor) }
        : undefined,
    write: (value) => {
      const none = isInputRecord(value) && toUpperCaseText(value.type) === 'NONE'
      return parseOverlayBackground(none ? null : value) ?? undefined
    },
    takes: '{type: "SOLID_COLOR", color: "#RRGGBBAA"} or null',
  },
  overlayBackgroundInteraction: createEnumSetting(
    'overlayBackgroundInteraction',
    'OverlayBackgroundInteraction',
    'NONE',
  ),
  flowStartingPoint: {
    field: 'prototypeStartingPoint',
    read: (stored: EngineNodeChange['prototypeStartingPoint']) =>
      stored && { name: stored.name ?? '', ...(stored.description && { description: stored.description }) },
    // Flows are ordered on the page, so they are changed by their own tools.
    write: () => undefined,
    takes: 'set_flow_starting_point and remove_flow_starting_point change it',
  },
  prototypeTextInput: {
    field: 'prototypeTextInput',
    read: (stored) => stored,
    write(value) {
      if (!isInputRecord(value)) return undefined
      const type = toUpperCaseText(value.type ?? 'TEXT')
      const { maxLength } = value
      const isLimit = !isProvided(maxLength) || (Number.isInteger(maxLength) && (maxLength as number) >= 0)
      if (!isLimit || !MODEL.definition('PrototypeTextInputType').byName.has(type)) return undefined
      return { type, ...(maxLength ? { maxLength } : {}) }
    },
    takes: `{type: ${[...MODEL.definition('PrototypeTextInputType').byName.keys()].join(' | ')}, maxLength} or null`,
  },
  prototypeCursor: createEnumSetting('prototypeCursor', 'PrototypeCursor', 'AUTO'),
  overlayEdgeBehavior: createEnumSetting('overlayEdgeBehavior', 'OverlayEdgeBehavior', 'AUTO'),
  overlayStack: {
    field: 'overlayStack',
    read: (stored) => stored ?? undefined,
    write(value) {
      if (!isInputRecord(value)) return undefined
      const { gap, max } = value
      if (![gap, max].every((each) => !isProvided(each) || (Number.isFinite(each) && (each as number) >= 0)))
        return undefined
      return { ...(isProvided(gap) && { gap }), ...(isProvided(max) && { max }) }
    },
    takes: '{gap, max} or null',
  },
  overlayFitWindow: createEnumSetting('overlayFitWindow', 'OverlayFitWindow', 'NONE'),
  prototypeScrollbar: {
    field: 'prototypeScrollbar',
    read: (stored) => stored === true || undefined,
    write: (value) => (typeof value === 'boolean' ? value || null : undefined),
    takes: 'true or false',
  },
  prototypeScrollbarColor: {
    field: 'prototypeScrollbarColor',
    read: (stored) => stored && colorToHex(stored),
    write: (value) => parseColorValue(value) ?? undefined,
    takes: 'a colour "#RRGGBBAA", or null for the automatic one',
  },
  prototypeScrollbarWidth: {
    field: 'prototypeScrollbarWidth',
    read: (stored) => (typeof stored === 'number' ? stored : undefined),
    write: (value) => (Number.isFinite(value) && (value as number) > 0 ? value : undefined),
    takes: 'a number above 0, or null for the usual one',
  },
}

export const PROTOTYPE_SETTING_KEYS: readonly string[] = Object.keys(SETTINGS)

export function readPrototypeSettings(node: Partial<EngineNodeChange>): InputRecord {
  const settings: InputRecord = {}
  for (const [key, { field, read }] of Object.entries(SETTINGS)) {
    const value = read(node[field] as never)
    if (isProvided(value)) settings[key] = value
  }
  return settings
}

/**
 * Converts prototype settings to the layer's fields. A field that is null has to be removed. Other keys in `settings`
 * are ignored.
 */
export function prototypeSettingsToFields(settings: InputRecord, path: string, errors: string[]): Fields {
  const fields: InputRecord = {}
  for (const [key, { field, write, takes }] of Object.entries(SETTINGS)) {
    const value = settings[key]
    if (value === undefined) continue
    const stored = value === null && key !== 'flowStartingPoint' ? null : write(value)
    if (stored === undefined) errors.push(`${path}.${key}: ${takes} (got ${toJsonText(value)})`)
    else fields[field] = stored
  }
  return fields as Fields
}
