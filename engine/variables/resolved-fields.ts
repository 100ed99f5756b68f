import type {
  Color,
  Effect,
  GUID,
  LayoutGrid,
  NodeChange,
  Paint,
  TextData,
  VariableData,
  VariableDataMapEntry,
} from '../../src/shared/schema/index.ts'
import { parseGuid } from '../../src/shared/schema/index.ts'
import { layerFieldsFromStyle, STYLE_SLOT, STYLE_SLOTS } from '../../src/shared/styles/styles.ts'
import { layerNameFromText } from '../../src/shared/text/truncate.ts'
import { maskPassword } from '../../src/shared/text-rules.ts'
import {
  type ExpressionScope,
  evaluateExpression,
  isTruthy,
  valueToText,
} from '../../src/shared/variables/expressions.ts'
import { fieldsForBoundValue } from '../../src/shared/variables/fields.ts'
import { variableIdOfBinding } from '../../src/shared/variables/records.ts'
import type { ModeScope } from './mode-scope.ts'
import { geometryFieldsForValue } from './position-fields.ts'

type Rec = Readonly<NodeChange>
type Fields = Partial<NodeChange>

/** Provides the values of the component properties that apply to a layer. */
export interface PropertyOwner {
  /**
   * Returns the value of a component property, or undefined to keep the value of the layer's own field. If the layer's
   * field is overridden, `given` is true: only a value set on an instance then replaces it, not the property's default
   * value.
   */
  property(id: string, given: boolean, place: BindingContext): unknown
}

/** The context in which a record is shown: its variable modes and component properties. */
export class BindingContext implements ExpressionScope {
  constructor(
    readonly scope: ModeScope,
    readonly owner: PropertyOwner | null = null,
  ) {}

  variable(id: string, mode?: string) {
    return this.scope.value(id, mode)
  }
  copyOf(key: string) {
    return this.scope.registry.libraryCopyOf(key)?.key ?? null
  }
  property(id: string, given = false): unknown {
    return this.owner?.property(id, given, this)
  }
}

/**
 * Whether a record uses no styles, variables or component properties, so that its stored fields can be used directly.
 * This is true for most records.
 */
export function hasNoBindingsOrStyles(rec: Rec): boolean {
  return !(
    rec.parameterConsumptionMap?.entries?.length ||
    rec.styleIdForFill ||
    rec.styleIdForStrokeFill ||
    rec.styleIdForText ||
    rec.styleIdForEffect ||
    rec.styleIdForGrid ||
    rec.fillPaints?.some(isBoundPaint) ||
    rec.strokePaints?.some(isBoundPaint) ||
    rec.effects?.some(hasBoundMember) ||
    rec.layoutGrids?.some(hasBoundMember) ||
    rec.textData?.styleOverrideTable?.some((run) => !hasNoBindingsOrStyles(run)) ||
    rec.vectorData?.styleOverrideTable?.some((region) => !hasNoBindingsOrStyles(region))
  )
}

const isBoundPaint = (paint: Paint) => !!(paint.colorVar || paint.opacityVar || paint.stopsVar)
function hasBoundMember(holder: object): boolean {
  for (const name in holder) if (name.endsWith('Var')) return true
  return false
}

/**
 * Bindings that must be applied first, because later ones refine their result. For example, the radius of a single
 * corner replaces the radius set for all corners.
 */
const FIRST = ['CORNER_RADIUS', 'MIN_WIDTH', 'MIN_HEIGHT', 'MAX_WIDTH', 'MAX_HEIGHT', 'WIDTH', 'HEIGHT']
const bindingRank = ({ variableField }: VariableDataMapEntry) =>
  (FIRST.indexOf(variableField ?? '') + 99) % 99

/**
 * Returns the fields that styles, component properties and variables give a record, or null if there are none.
 * `overriddenFields` contains fields that an outer instance overrides. They take precedence over text styles and the
 * default values of properties.
 */
export function resolveBoundFields(
  rec: Rec,
  context: BindingContext,
  overriddenFields: ReadonlySet<string> | null = null,
  styleDepth = 0,
): Fields | null {
  if (hasNoBindingsOrStyles(rec)) return null
  const patch: Record<string, unknown> = {}
  for (const slot of STYLE_SLOTS) {
    const id = rec[STYLE_SLOT[slot].field]?.guid
    const style = id && context.scope.registry.style(id)
    if (!style || styleDepth > 0) continue
    // Variables in a style use the modes of the layer that has the style
    const shown = resolveBoundFields(style.rec, new BindingContext(context.scope), null, styleDepth + 1)
    const content = layerFieldsFromStyle(shown ? { ...style.rec, ...shown } : style.rec, slot)
    if (overriddenFields && slot === 'text')
      for (const field of overriddenFields) delete content[field as 'fontSize']
    assignDefined(patch, content)
  }
  const entries = rec.parameterConsumptionMap?.entries
  if (entries?.length) {
    const ordered =
      entries.length > 1 ? [...entries].sort((a, b) => bindingRank(a) - bindingRank(b)) : entries
    for (const entry of ordered)
      assignDefined(patch, resolveBinding(entry, { ...rec, ...patch }, context, overriddenFields))
  }
  addResolvedPaints(patch, rec, 'fillPaints', context)
  addResolvedPaints(patch, rec, 'strokePaints', context)
  const effects = (patch.effects ?? rec.effects) as Effect[] | undefined
  if (effects?.some(hasBoundMember)) patch.effects = effects.map((effect) => resolveEffect(effect, context))
  const grids = (patch.layoutGrids ?? rec.layoutGrids) as LayoutGrid[] | undefined
  if (grids?.some(hasBoundMember)) patch.layoutGrids = grids.map((grid) => resolveGrid(grid, context))
  const data = (patch.textData ?? rec.textData) as TextData | undefined
  const runs = data?.styleOverrideTable
  if (runs?.some((run) => !hasNoBindingsOrStyles(run)))
    patch.textData = {
      ...data,
      styleOverrideTable: runs!.map((run) => ({
        ...run,
        ...resolveBoundFields(run, context, null, styleDepth),
      })),
    }
  const regions = rec.vectorData?.styleOverrideTable
  if (regions?.some((region) => !hasNoBindingsOrStyles(region)))
    patch.vectorData = {
      ...rec.vectorData,
      styleOverrideTable: regions.map((region) => ({
        ...region,
        ...resolveBoundFields(region, context, null, styleDepth),
      })),
    }
  if (rec.autoRename && patch.textData) Object.assign(patch, nameFromShownText(rec, patch))
  for (const _ in patch) return patch
  return null
}

/**
 * Returns the new name of a text layer that is named after its text, if the text comes from a variable or component
 * property.
 */
function nameFromShownText({ textData }: Rec, resolvedFields: Fields): { name?: string } {
  const { characters } = resolvedFields.textData!
  const name =
    characters !== undefined && characters !== textData?.characters && layerNameFromText(characters)
  return name ? { name } : {}
}

function assignDefined(target: Record<string, unknown>, source: Fields | null) {
  for (const field in source) {
    const value = source[field as keyof NodeChange]
    if (value !== undefined) target[field] = value
  }
}

function addResolvedPaints(
  patch: Record<string, unknown>,
  rec: Rec,
  field: 'fillPaints' | 'strokePaints',
  context: BindingContext,
) {
  const own = (patch[field] ?? rec[field]) as Paint[] | undefined
  if (!own?.some(isBoundPaint)) return
  // The cache is shared by all layers with the same variable modes. Inside a component, colours may also depend on its
  // properties, so the cache can't be used
  const known = context.owner ? null : context.scope.paints
  let shown = known?.get(own)
  if (!shown) {
    shown = own.map((paint) => resolvePaint(paint, context))
    known?.set(own, shown)
  }
  patch[field] = shown
}

function resolveBinding(
  { variableField, variableData }: VariableDataMapEntry,
  rec: Rec,
  context: BindingContext,
  overriddenFields: ReadonlySet<string> | null,
): Fields | null {
  if (!variableField || !variableData) return null
  const prop = variableData.value?.propRefValue?.defId
  const value = prop
    ? context.property(`${prop.sessionID}:${prop.localID}`, !!overriddenFields?.has(variableField))
    : evaluateExpression(variableData, context)
  if (value === null || value === undefined) return null
  switch (variableField) {
    case 'VISIBLE':
      return { visible: isTruthy(value) }
    case 'OVERRIDDEN_SYMBOL_ID':
      return typeof value === 'string' && value.includes(':') ? { overriddenSymbolID: guidOf(value) } : null
    case 'SLOT_CONTENT_ID':
      return null
    case 'TEXT_DATA': {
      const isSecret =
        rec.prototypeTextInput?.type === 'PASSWORD' &&
        context.scope.registry.passwordVariables.has(variableIdOfBinding(variableData) ?? '')
      const characters = isSecret ? maskPassword(valueToText(value)) : valueToText(value)
      // Drop the styles of single characters, because they belong to the stored text and don't fit a different one
      return characters === rec.textData?.characters ? null : { textData: { characters } }
    }
  }
  return fieldsForBoundValue(variableField, value, rec) ?? geometryFieldsForValue(variableField, value, rec)
}

const guidOf = (id: string): GUID => parseGuid(id)

const colorOf = (data: VariableData | undefined, at: ExpressionScope): Color | null => {
  const value = data && evaluateExpression(data, at)
  return value && typeof value === 'object' && 'r' in value ? (value as Color) : null
}
const numberOf = (data: VariableData | undefined, at: ExpressionScope): number | null => {
  const value = data && evaluateExpression(data, at)
  return typeof value === 'number' ? value : null
}

function resolvePaint(paint: Paint, scope: ExpressionScope): Paint {
  if (!isBoundPaint(paint)) return paint
  const shown: Paint = { ...paint }
  const color = colorOf(paint.colorVar, scope)
  if (color) shown.color = color
  const opacity = numberOf(paint.opacityVar, scope)
  if (opacity !== null) shown.opacity = Math.min(100, Math.max(0, opacity)) / 100
  if (paint.stopsVar)
    shown.stops = paint.stopsVar.map(({ color: plain, colorVar, position }) => ({
      color: colorOf(colorVar, scope) ?? plain ?? { r: 0, g: 0, b: 0, a: 1 },
      position: position ?? 0,
    }))
  return shown
}

/**
 * Replaces the variables in an effect with their values. For the offset, these variables are stored as `xVar` and
 * `yVar` next to `offset`.
 */
function resolveEffect(effect: Effect, scope: ExpressionScope): Effect {
  const shown: Record<string, unknown> = { ...effect }
  for (const name in effect) {
    if (!name.endsWith('Var')) continue
    const member = name.slice(0, -3)
    const data = effect[name as 'radiusVar']
    if (member === 'color' || member.endsWith('Color')) {
      const color = colorOf(data, scope)
      if (color) shown[member] = color
      continue
    }
    const value = numberOf(data, scope)
    if (value === null) continue
    if (member === 'x' || member === 'y')
      shown.offset = { ...((shown.offset as Effect['offset']) ?? { x: 0, y: 0 }), [member]: value }
    else shown[member] = member === 'spread' ? value : Math.max(0, value)
  }
  return shown as Effect
}

function resolveGrid(grid: LayoutGrid, scope: ExpressionScope): LayoutGrid {
  const shown = { ...grid }
  for (const member of ['sectionSize', 'offset', 'gutterSize', 'numSections'] as const) {
    const value = numberOf(grid[`${member}Var`], scope)
    if (value !== null) shown[member] = member === 'numSections' ? Math.max(1, Math.round(value)) : value
  }
  return shown
}
