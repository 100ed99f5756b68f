/*
 * Lets plugins list, create, read, change and remove styles. A style has one id under which the
 * engine gives both an entry in its list of styles and a node. The entry answers for the name,
 * description and kind, the node for paints, effects, grids and text formatting. Text properties
 * use the same converters as ranges of a text, so both accept and return the same values. Changes
 * to properties go through `writeFields`, whereas creating and deleting are engine commands.
 */
import { type NodeRecord, OK, type StyleInfo, type WrittenFields } from '../../../../../engine/index.ts'
import { type PluginContext, refuse } from './context.ts'
import { requireNode, throwIfRefused, writeFields } from './nodes.ts'
import { RANGE_FIELDS, rangeValueFromApi } from './text.ts'
import { effectsFromApi, effectToApi, layoutGridsFromApi, layoutGridToApi } from './values/effects.ts'
import { paintsFromApi, paintsToApi } from './values/paints.ts'

/**
 * Maps the engine's kinds to the names that plugins use. Only `FILL` differs, which plugins call
 * `PAINT`; `styleKindOf` searches the same table in the other direction.
 */
const TYPES = { FILL: 'PAINT', TEXT: 'TEXT', EFFECT: 'EFFECT', GRID: 'GRID' } as const
type Kind = keyof typeof TYPES

/**
 * Remote styles are included, so their properties can be read too. `localStyles` doesn't ask for
 * them.
 */
const requireStyle = (context: PluginContext, id: string): StyleInfo =>
  context.ed.engine.styles(null, { includeRemote: true }).find((style) => style.id === id) ??
  refuse(`The style ${id} does not exist`)

/** Whether text styles have this property. They have all formatting of a text except its fills and links. */
const isTextField = (name: string) =>
  Object.hasOwn(RANGE_FIELDS, name) && name !== 'fills' && name !== 'hyperlink'

export function getStyleProperty(context: PluginContext, id: string, name: string): unknown {
  const style = requireStyle(context, id)
  const node = requireNode(context, id)
  switch (name) {
    case 'name':
    case 'description':
    case 'key':
    case 'remote':
      return style[name]
    case 'type':
      return TYPES[style.styleType as Kind] ?? 'PAINT'
    case 'documentationLinks':
      return []
    case 'paints':
      return paintsToApi(node.fillPaints)
    case 'effects':
      return (node.effects ?? []).map(effectToApi)
    case 'layoutGrids':
      return (node.layoutGrids ?? []).map(layoutGridToApi)
  }
  // Other names are looked up in the stored node as they are. A missing value becomes null, so
  // plugins don't get undefined here.
  if (!isTextField(name)) return (node as unknown as Record<string, unknown>)[name] ?? null
  // Without this check, a paint style would report the defaults of the converters, such as a
  // `fontSize` of 12.
  if (style.styleType !== 'TEXT') return null
  const { field, read } = RANGE_FIELDS[name]
  return read(node[field] as never)
}

function styleFieldsFromApi(propertyName: string, value: unknown, node: NodeRecord): WrittenFields {
  switch (propertyName) {
    case 'name':
    case 'description':
      return { [propertyName]: String(value) }
    case 'paints':
      return { fillPaints: paintsFromApi(value, propertyName, node.fillPaints) }
    case 'effects':
      return { effects: effectsFromApi(value, node) }
    case 'layoutGrids':
      return { layoutGrids: layoutGridsFromApi(value, node.layoutGrids) }
  }
  const known = isTextField(propertyName) ? RANGE_FIELDS[propertyName] : undefined
  // Some text properties can be read but not written, for example `fontWeight`, which is derived
  // from the font's name.
  if (!known?.write) return refuse(`Setting ${propertyName} on a style is not supported in Mirelo yet`)
  return { [known.field]: rangeValueFromApi(known, value, node[known.field]) }
}

export function setStyleProperty(context: PluginContext, id: string, name: string, value: unknown): void {
  requireStyle(context, id)
  // The value is converted before `writeFields` is called, so a value that the converters refuse
  // changes nothing.
  writeFields(context, id, styleFieldsFromApi(name, value, requireNode(context, id)), name)
}

const styleKindOf = (type: unknown): Kind =>
  (Object.keys(TYPES) as Kind[]).find((kind) => TYPES[kind] === type) ??
  refuse(`Unknown kind of style: ${String(type)}`)

export function createStyle(context: PluginContext, type: unknown): { id: string } {
  const kind = styleKindOf(type)
  context.write()
  // The id comes from the command's list of created nodes. An empty list counts as a failure even
  // if the status is OK.
  const { status, created } = context.ed.engine.runCommand('CREATE_STYLE', { type: kind })
  return {
    id: status === OK && created[0] ? created[0] : refuse(`Couldn't create the style (status ${status})`),
  }
}

export function removeStyle(context: PluginContext, id: string): void {
  requireStyle(context, id)
  context.write()
  throwIfRefused(context.ed.engine.command('DELETE_STYLE', { style: id }), 'style')
}

export const localStyles = (context: PluginContext, type: unknown): { id: string }[] =>
  context.ed.engine.styles(styleKindOf(type)).map(({ id }) => ({ id }))
