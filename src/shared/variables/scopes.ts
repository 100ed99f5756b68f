/*
 * Defines which scopes a variable of each type can have, and computes the new selection when one
 * checkbox changes. `SCOPE_OPTIONS` is the single source: the set of known names, the group logic
 * and the order of results all derive from it. A selection is kept in its shortest form, with a
 * group in place of its complete parts and "ALL_SCOPES" in place of all top-level options.
 */
import type { VariableScope } from '../schema/index.ts'
import type { VarType } from './values.ts'

export interface ScopeOption {
  scope: VariableScope
  label: string
  sublabel?: string
  /** Heading that is shown above the option. */
  section?: string
  /**
   * Parts that together mean the same as `scope`. A selection contains either the group or some of
   * its parts.
   */
  children?: readonly { scope: VariableScope; label: string }[]
}

/**
 * The properties for which variables of each type can be offered. Position and rotation aren't listed: only variables
 * that are offered everywhere can be bound to them.
 */
export const SCOPE_OPTIONS: Readonly<Record<VarType, readonly ScopeOption[]>> = {
  COLOR: [
    {
      scope: 'FILL_COLOR',
      label: 'Fill',
      children: [
        { scope: 'FRAME_FILL_COLOR', label: 'Frame' },
        { scope: 'SHAPE_FILL_COLOR', label: 'Shape' },
        { scope: 'TEXT_FILL_COLOR', label: 'Text' },
      ],
    },
    { scope: 'STROKE_COLOR', label: 'Stroke' },
    { scope: 'EFFECT_COLOR', label: 'Effects' },
  ],
  FLOAT: [
    { scope: 'CORNER_RADIUS', label: 'Corner radius' },
    { scope: 'WIDTH_HEIGHT', label: 'Width and height' },
    { scope: 'GAP', label: 'Gap', sublabel: 'Auto layout' },
    { scope: 'TEXT_CONTENT', label: 'Text content' },
    { scope: 'STROKE_FLOAT', label: 'Stroke' },
    { scope: 'OPACITY', label: 'Layer opacity' },
    { scope: 'EFFECT_FLOAT', label: 'Effects' },
    { scope: 'FONT_SIZE', label: 'Font size', section: 'Typography' },
    { scope: 'LINE_HEIGHT', label: 'Line height' },
    { scope: 'LETTER_SPACING', label: 'Letter spacing' },
    { scope: 'PARAGRAPH_SPACING', label: 'Paragraph spacing' },
    { scope: 'PARAGRAPH_INDENT', label: 'Paragraph indent' },
  ],
  STRING: [
    { scope: 'TEXT_CONTENT', label: 'Text content' },
    { scope: 'FONT_FAMILY', label: 'Font family', section: 'Typography' },
    { scope: 'FONT_STYLE', label: 'Font weight or style' },
  ],
  BOOLEAN: [],
  EASING: [],
  TIMING: [],
}

const KNOWN_SCOPES = new Set<string>([
  'ALL_SCOPES',
  ...Object.values(SCOPE_OPTIONS).flatMap((options) =>
    options.flatMap(({ scope, children = [] }) => [scope, ...children.map((child) => child.scope)]),
  ),
])
/**
 * Ignores the type: a font scope passes even if the variable is a color.
 */
export const isScope = (name: string): name is VariableScope => KNOWN_SCOPES.has(name)

/**
 * Returns a variable's scopes after the user has changed one checkbox. Null and "ALL_SCOPES" both mean that all are
 * selected.
 */
export function setScopeEnabled(
  type: VarType,
  scopes: readonly string[] | null,
  scope: string,
  isEnabled: boolean,
): VariableScope[] {
  if (scope === 'ALL_SCOPES') return isEnabled ? ['ALL_SCOPES'] : []
  const options = SCOPE_OPTIONS[type]
  const top = options.map((option) => option.scope)
  // Spells out "all" as the top-level scopes, so that a single one can be removed. An empty list
  // stays empty and means none.
  const chosen = new Set<string>(!scopes || scopes.includes('ALL_SCOPES') ? top : scopes)
  const option = options.find((each) => each.scope === scope)
  const parent = options.find((each) => each.children?.some((child) => child.scope === scope))
  const toggle = () => (isEnabled ? chosen.add(scope) : chosen.delete(scope))
  // The group's own checkbox decides for its parts. Parts left in the set would stay selected
  // after the group is turned off.
  if (option?.children) for (const child of option.children) chosen.delete(child.scope)
  // Must run before the toggle: a selected group is first replaced by all its parts, from which
  // the toggle then removes one.
  if (parent && chosen.delete(parent.scope)) for (const child of parent.children!) chosen.add(child.scope)
  toggle()
  // Merges complete parts back into their group. This has to precede the check for all scopes,
  // which looks only at top-level ones.
  if (parent?.children!.every((child) => chosen.has(child.scope))) {
    for (const child of parent.children!) chosen.delete(child.scope)
    chosen.add(parent.scope)
  }
  // Types without options, such as BOOLEAN, need the length check: `every` is true for an empty
  // list and would select everything.
  if (top.length && top.every((each) => chosen.has(each))) return ['ALL_SCOPES']
  // Returns scopes in the order of the options, not of the clicks, and drops those that this type
  // doesn't offer.
  return options
    .flatMap((each) => [each.scope, ...(each.children ?? []).map((child) => child.scope)])
    .filter((each) => chosen.has(each))
}
