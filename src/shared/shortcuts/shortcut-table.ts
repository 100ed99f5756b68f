/*
 * Combines the default shortcuts with entries that replace those for redo, undo and place, and
 * works out which ones apply in a given situation. `activeTableShortcuts` looks up an action,
 * drops the shortcuts whose conditions aren't met and parses the rest into a key with modifier
 * flags. Edit modes aren't evaluated here, but passed on with each result for the caller to check.
 */
import { DEFAULT_SHORTCUTS } from './default-shortcuts.ts'

type Shortcut = string | [keys: string, ...conditions: (string | { display: string })[]]
export interface TableEntry {
  /**
   * The edit modes in which the shortcuts work. "GLOBAL" means all modes, "!VECTOR" excludes the mode "VECTOR", and
   * "VECTOR" alone restricts the shortcuts to it.
   */
  editModes: string[]
  shortcuts: Shortcut[]
}

/** The default shortcuts of all actions, with the conditions under which they apply. */
export const SHORTCUT_TABLE: Readonly<Record<string, TableEntry[]>> = {
  ...DEFAULT_SHORTCUTS,
  redo: [
    {
      editModes: ['GLOBAL'],
      shortcuts: [
        ['Meta+Shift+Z', 'mac'],
        ['Control+Y', '!mac'],
        ['Control+Shift+Z', '!mac'],
      ],
    },
  ],
  undo: [
    {
      editModes: ['GLOBAL', '!BRANCHING'],
      shortcuts: [
        ['Meta+Z', 'mac'],
        ['Control+Z', '!mac'],
      ],
    },
  ],
  place: [
    {
      editModes: ['GLOBAL'],
      shortcuts: [
        ['Meta+Shift+K', 'mac'],
        ['Control+Shift+K', '!mac'],
      ],
    },
  ],
}

const EDITORS = [
  'design',
  'illustration',
  'dev_handoff',
  'vidudo',
  'slides',
  'buzz',
  'sites',
  'zoom',
  'handoff_extension',
  'mcp_app',
]

export interface TableContext {
  mac: boolean
  desktop: boolean
  editor: string
  layout: string
  numbersForOpacity: boolean
  oldOutlineShortcuts: boolean
  flags: string[]
}

export interface TableKeys {
  key: string
  meta?: true
  control?: true
  alt?: true
  shift?: true
}

export interface TableBinding extends TableKeys {
  /** The keys that menus show, if they differ from the keys to press. */
  display?: TableKeys
  /**
   * Modes in which the shortcut is off. If `only` is empty, it isn't restricted to particular
   * modes.
   */
  except: string[]
  only: string[]
}

const MODIFIERS = { Meta: 'meta', Control: 'control', Alt: 'alt', Shift: 'shift' } as const

/**
 * An unknown condition isn't met, so its negation is: "!abc" holds everywhere. This also goes for
 * an editor that is missing in `EDITORS`.
 */
export function isConditionMet(condition: string, context: TableContext): boolean {
  if (condition.startsWith('!')) return !isConditionMet(condition.slice(1), context)
  if (condition === 'mac') return context.mac
  if (condition === 'desktop') return context.desktop
  if (EDITORS.includes(condition)) return condition === context.editor
  if (condition.startsWith('layout:')) return condition.slice(7) === context.layout
  if (condition === 'pref:use-numbers-for-opacity') return context.numbersForOpacity
  if (condition === 'pref:use-old-outline-shortcuts') return context.oldOutlineShortcuts
  return condition.startsWith('flag:') && context.flags.includes(condition.slice(5))
}

/** Parses a shortcut of the table, such as "Control+Shift+Z". In "Shift++", the key is "+". */
export function parseTableKeys(text: string): TableKeys {
  const keys: TableKeys = { key: text }
  for (;;) {
    const plus = keys.key.indexOf('+')
    const name = keys.key.slice(0, plus)
    // Stops when the text before the first "+" isn't a modifier or nothing follows it. "Shift++"
    // first gives `shift` and the rest "+". There the plus is at index 0, so the rest is the key.
    if (plus <= 0 || !Object.hasOwn(MODIFIERS, name) || plus === keys.key.length - 1) return keys
    keys[MODIFIERS[name as keyof typeof MODIFIERS]] = true
    keys.key = keys.key.slice(plus + 1)
  }
}

export function activeTableShortcuts(action: string, context: TableContext): TableBinding[] {
  // Checks for an own property, so that a name such as "constructor" doesn't find an inherited
  // one.
  const entries = Object.hasOwn(SHORTCUT_TABLE, action) ? SHORTCUT_TABLE[action]! : []
  return entries.flatMap(({ editModes, shortcuts }) => {
    // For example, ['GLOBAL', '!BRANCHING'] gives `except` ['BRANCHING'] and an empty `only`.
    const except = editModes.filter((mode) => mode.startsWith('!')).map((mode) => mode.slice(1))
    const only = editModes.filter((mode) => !mode.startsWith('!') && mode !== 'GLOBAL')
    return shortcuts.flatMap((shortcut) => {
      const [keys, ...conditions] = typeof shortcut === 'string' ? [shortcut] : shortcut
      if (typeof keys !== 'string') return []
      // A `display` object among the conditions isn't a condition and doesn't restrict the
      // shortcut. All the others must be met.
      if (!conditions.every((one) => typeof one !== 'string' || isConditionMet(one, context))) return []
      const shown = conditions.findLast((one) => typeof one !== 'string') as { display: string } | undefined
      const display = shown && { display: parseTableKeys(shown.display) }
      // Without a `display` object, `display` is undefined, and spreading it adds no property.
      return [{ ...parseTableKeys(keys), ...display, except, only }]
    })
  })
}
