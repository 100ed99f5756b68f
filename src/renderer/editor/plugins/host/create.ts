/*
 * Carries out the plugin calls that create, copy and import nodes, edit component properties, and
 * read or move the view. The creating functions share a path: check the arguments, run an engine
 * command, take the id of what it made, and look up a handle for it. Commands that depend on the
 * selection run under a temporary one. Failures found on the way end in `refuse`, so the plugin's
 * own call throws.
 */
import { type CommandName, formatErrorMessage, type NodeRecord, OK } from '../../../../../engine/index.ts'
import { IDENTITY_MATRIX } from '../../../../shared/geometry/matrix.ts'
import { NEW_LAYER_DEFAULTS, type NewLayerType } from '../../../../shared/look/new-layer-defaults.ts'
import type { EngineNodeChange } from '../../../../shared/schema/index.ts'
import { svgToMessage } from '../../../../shared/svg/message.ts'
import type { NodeHandle } from '../../../machine/codec.ts'
import { createNode } from '../../controller/create-layers.ts'
import { showSkipped } from '../../controller/svg-import.ts'
import type { NodeType } from '../interface/vuzir.d.ts'
import { isObject, numberOr, type PluginContext, refuse } from './context.ts'
import {
  apiType,
  findHandle,
  isPage,
  requireNode,
  requireNodeIds,
  runWithTemporarySelection,
  writeFields,
} from './nodes.ts'
import { insertChild } from './tree.ts'
import { paintToApi } from './values/paints.ts'

const DEFAULT_SIZE = { x: 100, y: 100 }

export function createNodeOfType(context: PluginContext, type: NodeType): NodeHandle {
  if (type === 'PAGE') return createPage(context)
  // Looks at own keys only, so an inherited name such as 'toString' is refused as well. This comes
  // before `write`, which an unsupported type therefore never reaches.
  if (!Object.hasOwn(NEW_LAYER_DEFAULTS, type)) return refuse(`Cannot create a node of type ${type}`)
  const fields: EngineNodeChange = NEW_LAYER_DEFAULTS[type as NewLayerType]
  context.write()
  const { engine } = context.ed
  const size = fields.size ?? DEFAULT_SIZE
  const { x, y } = engine.viewCenter()
  // Puts the middle of the node at the middle of the view, in whole units: a centre of (500, 300)
  // and a size of 100 by 100 give the corner (450, 250).
  const transform = { ...IDENTITY_MATRIX, m02: Math.round(x - size.x / 2), m12: Math.round(y - size.y / 2) }
  const page = engine.getSelection().pageId
  const failure = `Couldn't create a ${type.toLowerCase()}`
  // Size and transform follow the spread so that they win over the type's defaults.
  const guid = createNode(context.ed, page, { ...fields, size, transform }, (status) =>
    refuse(`${failure} (status ${status})`),
  )
  return findHandle(context, guid) ?? refuse(failure)
}

function createPage(context: PluginContext): NodeHandle {
  let made: string | undefined
  runWithTemporarySelection(context, [], () => {
    made = context.ed.engine.runCommand('CREATE_PAGE').created[0]
  })
  return findHandle(context, made) ?? refuse("Couldn't create a page")
}

/**
 * Runs a command that creates a node, and returns the node's id. The user's selection, page and view stay unchanged.
 */
function runCreateCommand(
  context: PluginContext,
  nodeIds: readonly string[],
  command: CommandName,
  args: Readonly<Record<string, unknown>>,
  failureMessage: string,
): string {
  // Filled inside the callback. It stays undefined if the command creates nothing, and that
  // becomes the failure message; of several created nodes, the first one counts.
  let id: string | undefined
  runWithTemporarySelection(context, nodeIds, () => {
    id = context.ed.engine.runCommand(command, { refs: nodeIds, ...args }).created[0]
  })
  return id ?? refuse(failureMessage)
}

function insertAndGetHandle(
  context: PluginContext,
  id: string,
  optionalParentId: unknown,
  index: unknown,
): NodeHandle | null {
  // Without a parent id the node stays where the command put it. An index that isn't a finite
  // number is passed on as -1.
  if (typeof optionalParentId === 'string') insertChild(context, optionalParentId, id, numberOr(index, -1))
  return findHandle(context, id)
}

export function groupNodes(context: PluginContext, nodeIds: unknown, parentId: unknown, index: unknown) {
  // Nodes and parent are checked before anything is grouped, so a bad parent id doesn't leave a
  // group behind. Unlike in the functions below, the parent is required here.
  const refs = requireNodeIds(context, nodeIds, 'group')
  if (typeof parentId !== 'string') return refuse('in group: Second argument must be a parent node')
  requireNode(context, parentId, [])
  return insertAndGetHandle(
    context,
    runCreateCommand(context, refs, 'GROUP', {}, "Couldn't group these nodes"),
    parentId,
    index,
  )
}

export function applyBooleanOperation(
  context: PluginContext,
  operation: 'UNION' | 'SUBTRACT' | 'INTERSECT' | 'EXCLUDE',
  nodeIds: unknown,
  parentId: unknown,
  index: unknown,
) {
  const name = operation.toLowerCase()
  const refs = requireNodeIds(context, nodeIds, name)
  if (typeof parentId === 'string') requireNode(context, parentId, [])
  // The operation completes the command's name, so 'UNION' runs 'BOOLEAN_UNION', while the
  // lower-case form serves the messages.
  const id = runCreateCommand(
    context,
    refs,
    `BOOLEAN_${operation}`,
    { wrap: true },
    `Couldn't ${name} these nodes`,
  )
  return insertAndGetHandle(context, id, parentId, index)
}

/**
 * These are the engine's names for types, in which a component is a 'SYMBOL'. The refusal below
 * translates them with `apiType` for the plugin.
 */
const NEVER_COMPONENTS: readonly string[] = ['SYMBOL', 'INSTANCE', 'CANVAS', 'DOCUMENT']

export function createComponentFromNode(context: PluginContext, id: string) {
  const node = requireNode(context, id, [])
  if (NEVER_COMPONENTS.includes(node.type)) refuse(`Cannot create a component from a ${apiType(node)}`)
  const failure = "Couldn't create a component from this node"
  return findHandle(context, runCreateCommand(context, [id], 'CREATE_COMPONENT', { mode: 'SINGLE' }, failure))
}

export function combineAsVariants(
  context: PluginContext,
  nodeIds: unknown,
  parentId: unknown,
  index: unknown,
) {
  const refs = requireNodeIds(context, nodeIds, 'combineAsVariants')
  // Looks at the whole list first, so one wrong node refuses the call before the command runs.
  if (refs.some((id) => requireNode(context, id, []).type !== 'SYMBOL'))
    refuse('in combineAsVariants: Every node must be a component')
  if (typeof parentId === 'string') requireNode(context, parentId, [])
  const id = runCreateCommand(context, refs, 'COMBINE_AS_VARIANTS', {}, "Couldn't combine these components")
  return insertAndGetHandle(context, id, parentId, index)
}

export function createInstance(context: PluginContext, componentId: string) {
  if (requireNode(context, componentId, []).type !== 'SYMBOL')
    refuse("createInstance: the node isn't a component")
  // The instance goes to the origin of the current page, whichever page holds the component.
  const parent = context.ed.engine.getSelection().pageId
  const args = { main: componentId, x: 0, y: 0, parent }
  return findHandle(
    context,
    runCreateCommand(context, [], 'INSERT_INSTANCE', args, "Couldn't create an instance"),
  )
}

/** Duplicates a node. The copy has exactly the same position. */
export function cloneNode(context: PluginContext, id: string) {
  const node = requireNode(context, id, ['transform'])
  const page = isPage(node)
  // Pages have a command of their own. Other nodes are duplicated under a temporary selection, and
  // both ways yield a list of ids.
  const copies = page
    ? [runCreateCommand(context, [], 'DUPLICATE_PAGE', { page: id }, "Couldn't clone this node")]
    : runWithTemporarySelection(context, [id], () =>
        context.ed.engine.command('DUPLICATE', { refs: [id], keepsSize: true }),
      )
  const [copy] = copies
  // Getting the original's id back counts as a failure; otherwise the lines below would write to
  // the original and return it as its own copy.
  if (!copy || copy === id) return refuse("Couldn't clone this node")
  // Writes back the transform that was read before duplicating, whatever place the command chose.
  // A page has no place to restore.
  if (!page) writeFields(context, copy, { transform: node.transform ?? IDENTITY_MATRIX }, 'clone')
  return findHandle(context, copy)
}

export function createNodeFromSvg(context: PluginContext, svg: unknown) {
  const { engine } = context.ed
  const { message, skipped } = svgToMessage(String(svg), undefined, {
    frame: true,
    colorProfile: engine.colorProfile,
  })
  if (!message) return refuse('Failed to parse the SVG')
  // Skipped SVG parts are reported after this has succeeded, so a failed import shows just its
  // error. The identity matrix then moves the frame to its parent's origin.
  const [frame] = runWithTemporarySelection(context, [], () => engine.paste(message, { inPlace: true }))
  if (!frame) return refuse('Failed to import the SVG')
  showSkipped(skipped)
  writeFields(context, frame, { transform: IDENTITY_MATRIX }, 'transform')
  return findHandle(context, frame)
}

// ---------------------------------------------------------------- component properties

const STORED_TYPES: Readonly<Record<string, string>> = { BOOLEAN: 'BOOL' }

function runCommandOrThrow(
  context: PluginContext,
  command: CommandName,
  args: object,
  failureMessage: string,
) {
  // Asks for permission to change the document before the command runs. If the command fails, the
  // engine's own error is preferred; otherwise the text reads like 'addComponentProperty: refused
  // (status 3)'.
  context.write()
  const { status, error } = context.ed.engine.runCommand(command, { ...args })
  if (status !== OK) refuse(error ? formatErrorMessage(error) : `${failureMessage} (status ${status})`)
}

export function addComponentProperty(
  context: PluginContext,
  componentId: string,
  name: string,
  type: string,
  defaultValue: unknown,
): string {
  const args = { ref: componentId, name, type: STORED_TYPES[type] ?? type, defaultValue, plugin: true }
  runCommandOrThrow(context, 'ADD_COMPONENT_PROPERTY', args, 'addComponentProperty: refused')
  // Reads the component again because the name for plugins comes from the engine. If several
  // properties share the name, the last one is taken; if none is found, the given name is
  // returned.
  const { properties = [] } = context.ed.engine.componentInfo(componentId) ?? {}
  return properties.findLast((each) => each.name === name)?.apiName ?? name
}

/**
 * 'Size#12:3' gives '12:3'. Without a '#', `lastIndexOf` returns -1, the slice starts at 0 and the
 * whole key is the id.
 */
const propertyIdOf = (key: string) => key.slice(key.lastIndexOf('#') + 1)

export function editComponentProperty(
  context: PluginContext,
  componentId: string,
  key: string,
  changes: unknown,
): string {
  // Changes that aren't an object count as empty. Below, only undefined is left out, so a default
  // value of false or an empty text still reaches the engine.
  const { name, defaultValue } = isObject(changes) ? changes : {}
  const args = {
    ref: componentId,
    prop: propertyIdOf(key),
    ...(name !== undefined && { name: String(name) }),
    ...(defaultValue !== undefined && { defaultValue }),
  }
  runCommandOrThrow(context, 'EDIT_COMPONENT_PROPERTY', args, 'editComponentProperty: refused')
  return key
}

export function setInstanceProperties(context: PluginContext, instanceId: string, values: unknown): void {
  const { properties = [] } = context.ed.engine.componentInfo(instanceId) ?? {}
  // Sets one property per command, in the order of the object's keys. The first unknown key or
  // refused value stops the loop before the rest.
  for (const [key, value] of Object.entries(isObject(values) ? values : {})) {
    const [name] = key.split('#')
    // The id decides first, so a key still works after its property was renamed. The part before
    // '#' is the fallback, which also lets a plugin pass a plain name such as 'Size'.
    const property =
      properties.find(({ id }) => id === propertyIdOf(key)) ?? properties.find((each) => each.name === name)
    if (!property) return refuse(`Could not find a component property with name: '${key}'`)
    const failure = `setProperties: ${key} = ${JSON.stringify(value)} was refused`
    runCommandOrThrow(
      context,
      'SET_COMPONENT_PROPERTY',
      { ref: instanceId, prop: property.id, value },
      failure,
    )
  }
}

export const mainComponent = (context: PluginContext, id: string): NodeHandle | null => {
  // Separates two cases: an unknown id is refused here, while a node without a main component goes
  // on to the lookup with no id.
  requireNode(context, id, [])
  return findHandle(context, context.ed.engine.componentInfo(id)?.main?.ref)
}

// ---------------------------------------------------------------- the view and the selection

export function getViewport(context: PluginContext) {
  const { engine, canvas } = context.ed
  const center = engine.viewCenter()
  const { zoom } = engine.getCamera()
  // Dividing by the zoom turns pixels into document units: 1280 pixels at zoom 2 span 640 units,
  // 320 to each side of the centre. A zoom of 0 counts as 1 to avoid dividing by it, and fixed
  // sizes serve when there is no canvas.
  const width = (canvas?.clientWidth ?? 1280) / (zoom || 1)
  const height = (canvas?.clientHeight ?? 800) / (zoom || 1)
  return { center, zoom, bounds: { x: center.x - width / 2, y: center.y - height / 2, width, height } }
}

export function setViewportProperty(context: PluginContext, property: string, value: unknown): void {
  const { engine } = context.ed
  const { center, zoom } = getViewport(context)
  // The engine sets centre and zoom together, so the one that isn't being changed is passed with
  // its current value. In a new centre, a missing coordinate becomes 0.
  const to = isObject(value) ? { x: numberOr(value.x), y: numberOr(value.y) } : center
  // Zoom never goes below 0.01, and a value that isn't a finite number keeps the current zoom.
  engine.centerOn(to.x, to.y, property === 'zoom' ? Math.max(0.01, numberOr(value, zoom)) : zoom)
}

export function getSelectionColors(context: PluginContext) {
  const { engine } = context.ed
  const { refs } = engine.getSelection()
  if (refs.length === 0) return null
  const nodes = engine.readNodes(refs, { fields: ['fillPaints', 'strokePaints'], subtree: true })
  const all = nodes.flatMap(({ fillPaints = [], strokePaints = [] }: NodeRecord) => [
    ...fillPaints,
    ...strokePaints,
  ])
  // A paint without a type counts as solid; gradients and images are left out.
  const paints = all.filter(({ type = 'SOLID' }) => type === 'SOLID').map(paintToApi)
  // Uses the JSON text as the key, so paints with equal contents collapse into one, at the place
  // where the first of them stood.
  return { paints: [...new Map(paints.map((paint) => [JSON.stringify(paint), paint])).values()], styles: [] }
}
