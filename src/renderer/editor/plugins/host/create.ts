import { type CommandName, type NodeRecord, OK, refusalEnglish } from '../../../../../engine/index.ts'
import { IDENTITY } from '../../../../shared/geometry/matrix.ts'
import { MADE, type MadeKind } from '../../../../shared/look/new-layers.ts'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import { svgToMessage } from '../../../../shared/svg/message.ts'
import type { NodeHandle } from '../../../machine/codec.ts'
import { createNode } from '../../controller/create.ts'
import { tellLeftOut } from '../../controller/drawings.ts'
import type { NodeType } from '../interface/vuzir.d.ts'
import { isObject, num, type PluginContext, refuse } from './context.ts'
import { apiType, aside, handleAt, isPage, mustNode, nodeList, writeFields } from './nodes.ts'
import { insertChild } from './tree.ts'
import { paintToApi } from './values/paints.ts'

const AREA = { x: 100, y: 100 }

export function create(it: PluginContext, type: NodeType): NodeHandle {
  if (type === 'PAGE') return createPage(it)
  if (!Object.hasOwn(MADE, type)) return refuse(`Cannot create a node of type ${type}`)
  const fields: EngineNodeChange = MADE[type as MadeKind]
  it.write()
  const { engine } = it.ed
  const size = fields.size ?? AREA
  const { x, y } = engine.viewCenter()
  const transform = { ...IDENTITY, m02: Math.round(x - size.x / 2), m12: Math.round(y - size.y / 2) }
  const page = engine.getSelection().pageId
  const failure = `Couldn't create a ${type.toLowerCase()}`
  const guid = createNode(it.ed, page, { ...fields, size, transform }, (status) =>
    refuse(`${failure} (status ${status})`),
  )
  return handleAt(it, guid) ?? refuse(failure)
}

function createPage(it: PluginContext): NodeHandle {
  let made: string | undefined
  aside(it, [], () => {
    made = it.ed.engine.runCommand('CREATE_PAGE').created[0]
  })
  return handleAt(it, made) ?? refuse("Couldn't create a page")
}

/**
 * Runs a command that creates a node, and returns the node's id. The user's selection, page and view stay unchanged.
 */
function made(
  it: PluginContext,
  refs: readonly string[],
  command: CommandName,
  args: Readonly<Record<string, unknown>>,
  failure: string,
): string {
  let id: string | undefined
  aside(it, refs, () => {
    id = it.ed.engine.runCommand(command, { refs, ...args }).created[0]
  })
  return id ?? refuse(failure)
}

function placed(it: PluginContext, id: string, parent: unknown, index: unknown): NodeHandle | null {
  if (typeof parent === 'string') insertChild(it, parent, id, num(index, -1))
  return handleAt(it, id)
}

export function group(it: PluginContext, nodes: unknown, parent: unknown, index: unknown) {
  const refs = nodeList(it, nodes, 'group')
  if (typeof parent !== 'string') return refuse('in group: Second argument must be a parent node')
  mustNode(it, parent, [])
  return placed(it, made(it, refs, 'GROUP', {}, "Couldn't group these nodes"), parent, index)
}

export function booleanOperation(
  it: PluginContext,
  operation: 'UNION' | 'SUBTRACT' | 'INTERSECT' | 'EXCLUDE',
  nodes: unknown,
  parent: unknown,
  index: unknown,
) {
  const name = operation.toLowerCase()
  const refs = nodeList(it, nodes, name)
  if (typeof parent === 'string') mustNode(it, parent, [])
  const id = made(it, refs, `BOOLEAN_${operation}`, { wrap: true }, `Couldn't ${name} these nodes`)
  return placed(it, id, parent, index)
}

const NEVER_COMPONENTS: readonly string[] = ['SYMBOL', 'INSTANCE', 'CANVAS', 'DOCUMENT']

export function createComponentFromNode(it: PluginContext, id: string) {
  const node = mustNode(it, id, [])
  if (NEVER_COMPONENTS.includes(node.type)) refuse(`Cannot create a component from a ${apiType(node)}`)
  const failure = "Couldn't create a component from this node"
  return handleAt(it, made(it, [id], 'CREATE_COMPONENT', { mode: 'SINGLE' }, failure))
}

export function combineAsVariants(it: PluginContext, nodes: unknown, parent: unknown, index: unknown) {
  const refs = nodeList(it, nodes, 'combineAsVariants')
  if (refs.some((id) => mustNode(it, id, []).type !== 'SYMBOL'))
    refuse('in combineAsVariants: Every node must be a component')
  if (typeof parent === 'string') mustNode(it, parent, [])
  const id = made(it, refs, 'COMBINE_AS_VARIANTS', {}, "Couldn't combine these components")
  return placed(it, id, parent, index)
}

export function createInstance(it: PluginContext, id: string) {
  if (mustNode(it, id, []).type !== 'SYMBOL') refuse("createInstance: the node isn't a component")
  const parent = it.ed.engine.getSelection().pageId
  const args = { main: id, x: 0, y: 0, parent }
  return handleAt(it, made(it, [], 'INSERT_INSTANCE', args, "Couldn't create an instance"))
}

/** Duplicates a node. The copy has exactly the same position. */
export function cloneNode(it: PluginContext, id: string) {
  const node = mustNode(it, id, ['transform'])
  const page = isPage(node)
  const copies = page
    ? [made(it, [], 'DUPLICATE_PAGE', { page: id }, "Couldn't clone this node")]
    : aside(it, [id], () => it.ed.engine.command('DUPLICATE', { refs: [id], keepsSize: true }))
  const [copy] = copies
  if (!copy || copy === id) return refuse("Couldn't clone this node")
  if (!page) writeFields(it, copy, { transform: node.transform ?? IDENTITY }, 'clone')
  return handleAt(it, copy)
}

export function createNodeFromSvg(it: PluginContext, svg: unknown) {
  const { engine } = it.ed
  const { message, skipped } = svgToMessage(String(svg), undefined, {
    frame: true,
    colorProfile: engine.colorProfile,
  })
  if (!message) return refuse('Failed to parse the SVG')
  const [frame] = aside(it, [], () => engine.paste(message, { inPlace: true }))
  if (!frame) return refuse('Failed to import the SVG')
  tellLeftOut(skipped)
  writeFields(it, frame, { transform: IDENTITY }, 'transform')
  return handleAt(it, frame)
}

// ---------------------------------------------------------------- component properties

const STORED_TYPES: Readonly<Record<string, string>> = { BOOLEAN: 'BOOL' }

function componentCommand(it: PluginContext, command: CommandName, args: object, failure: string) {
  it.write()
  const { status, error } = it.ed.engine.runCommand(command, { ...args })
  if (status !== OK) refuse(error ? refusalEnglish(error) : `${failure} (status ${status})`)
}

export function addComponentProperty(
  it: PluginContext,
  ref: string,
  name: string,
  type: string,
  defaultValue: unknown,
): string {
  const args = { ref, name, type: STORED_TYPES[type] ?? type, defaultValue, plugin: true }
  componentCommand(it, 'ADD_COMPONENT_PROPERTY', args, 'addComponentProperty: refused')
  const { properties = [] } = it.ed.engine.componentInfo(ref) ?? {}
  return properties.findLast((each) => each.name === name)?.apiName ?? name
}

const idIn = (key: string) => key.slice(key.lastIndexOf('#') + 1)

export function editComponentProperty(it: PluginContext, ref: string, key: string, changes: unknown): string {
  const { name, defaultValue } = isObject(changes) ? changes : {}
  const args = {
    ref,
    prop: idIn(key),
    ...(name !== undefined && { name: String(name) }),
    ...(defaultValue !== undefined && { defaultValue }),
  }
  componentCommand(it, 'EDIT_COMPONENT_PROPERTY', args, 'editComponentProperty: refused')
  return key
}

export function setProperties(it: PluginContext, ref: string, values: unknown): void {
  const { properties = [] } = it.ed.engine.componentInfo(ref) ?? {}
  for (const [key, value] of Object.entries(isObject(values) ? values : {})) {
    const [name] = key.split('#')
    const property =
      properties.find(({ id }) => id === idIn(key)) ?? properties.find((each) => each.name === name)
    if (!property) return refuse(`Could not find a component property with name: '${key}'`)
    const failure = `setProperties: ${key} = ${JSON.stringify(value)} was refused`
    componentCommand(it, 'SET_COMPONENT_PROPERTY', { ref, prop: property.id, value }, failure)
  }
}

export const mainComponent = (it: PluginContext, id: string): NodeHandle | null => {
  mustNode(it, id, [])
  return handleAt(it, it.ed.engine.componentInfo(id)?.main?.ref)
}

// ---------------------------------------------------------------- the view and the selection

export function viewport(it: PluginContext) {
  const { engine, canvas } = it.ed
  const center = engine.viewCenter()
  const { zoom } = engine.getCamera()
  const width = (canvas?.clientWidth ?? 1280) / (zoom || 1)
  const height = (canvas?.clientHeight ?? 800) / (zoom || 1)
  return { center, zoom, bounds: { x: center.x - width / 2, y: center.y - height / 2, width, height } }
}

export function setViewport(it: PluginContext, name: string, value: unknown): void {
  const { engine } = it.ed
  const { center, zoom } = viewport(it)
  const to = isObject(value) ? { x: num(value.x), y: num(value.y) } : center
  engine.centerOn(to.x, to.y, name === 'zoom' ? Math.max(0.01, num(value, zoom)) : zoom)
}

export function selectionColors(it: PluginContext) {
  const { engine } = it.ed
  const { refs } = engine.getSelection()
  if (refs.length === 0) return null
  const nodes = engine.readNodes(refs, { fields: ['fillPaints', 'strokePaints'], subtree: true })
  const all = nodes.flatMap(({ fillPaints = [], strokePaints = [] }: NodeRecord) => [
    ...fillPaints,
    ...strokePaints,
  ])
  const paints = all.filter(({ type = 'SOLID' }) => type === 'SOLID').map(paintToApi)
  return { paints: [...new Map(paints.map((paint) => [JSON.stringify(paint), paint])).values()], styles: [] }
}
