/*
 * Changes and searches the tree of nodes for plugins, resizes and scales layers, and stores data
 * of plugins in nodes. Functions that change something first read the node and check the
 * arguments, and then write through `writeFields` or an engine command. Commands are preceded by
 * `context.write()`, and a refused status becomes an error for the plugin. Groups take a separate
 * path when resizing, because their size follows from their children. Plugin data of all owners is
 * in one list per node, so setters rebuild this list and keep the entries of others.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { WORKFLOW_PLUGIN_ID } from '../../../../shared/dev/statuses.ts'
import { isSizedByContent } from '../../../../shared/document/layer-kinds.ts'
import { sizingChanges, sizingOf } from '../../../../shared/geometry/sizing.ts'
import { layerToCss } from '../../../../shared/look/layer-css.ts'
import { SOCIAL_PLUGIN_ID } from '../../../../shared/social/post-data.ts'
import type { NodeHandle } from '../../../machine/codec.ts'
import { BUTTON_PLUGIN } from '../../links/navigation-buttons.ts'
import type { NodeType } from '../interface/vuzir.d.ts'
import { isNumber, isObject, type PluginContext, refuse } from './context.ts'
import {
  ancestors,
  apiType,
  DOCUMENT_ID,
  isPage,
  parentOf,
  requireNode,
  TYPE_FIELDS,
  throwIfRefused,
  toNodeHandle,
  writeFields,
} from './nodes.ts'

/**
 * Moves a node into a parent. An `index` of -1, or one beyond the end, puts the node in front of the parent's other
 * children.
 */
export function insertChild(context: PluginContext, parentId: string, childId: string, index = -1): void {
  const parent = requireNode(context, parentId, ['parentIndex'], true)
  const child = requireNode(context, childId, [])
  if (isPage(child)) refuse('Cannot move a page into a node')
  // The ancestors of the new parent must not contain the child. Otherwise the child would become
  // part of its own subtree, which would no longer be connected to a page.
  if (parentId === childId || [...ancestors(context, parent)].some(({ guid }) => guid === childId))
    refuse('Cannot move a node into itself or its descendants')
  // The child itself isn't counted, as it may already be in this parent. In a parent with a, b and
  // c, moving a leaves two others, so an index of 5 or -1 becomes 2, and 1.7 becomes 1.
  const others = (parent.childIds ?? []).filter((id) => id !== childId).length
  const at = index < 0 || index > others ? others : Math.floor(index)
  context.write()
  // A result of 0 means that the engine moved nothing, and the plugin has to learn about that.
  if (context.ed.engine.moveNodes([childId], parentId, at, { keepLocal: true }) === 0)
    refuse(`Cannot move node ${childId} into ${apiType(parent)} ${parentId}`)
}

export function removeNode(context: PluginContext, id: string): void {
  const { engine } = context.ed
  const node = requireNode(context, id, [])
  if (id === DOCUMENT_ID) refuse('Cannot remove the document')
  // A document keeps at least one page.
  if (isPage(node) && engine.pages().length <= 1) refuse('Cannot remove the last page of a document')
  context.write()
  // Pages have a command of their own. Other nodes are removed by a change message with the phase
  // `REMOVED`, sent as a change of the user.
  const status = isPage(node)
    ? engine.command('DELETE_PAGE', { page: id })
    : engine.applyChanges(
        {
          type: 'NODE_CHANGES',
          sessionID: context.ed.source.sessionID ?? 1,
          nodeChanges: [{ guid: id, phase: 'REMOVED' }],
        },
        'user',
      )
  throwIfRefused(status, 'parent')
}

interface Criteria {
  types?: readonly NodeType[]
  pluginData?: { keys?: readonly string[] }
  sharedPluginData?: { namespace: string; keys?: readonly string[] }
}

/**
 * Ids under which the application itself stores data in documents. A plugin that uses one of these ids can't search for
 * this data.
 */
const RESERVED_PLUGIN_IDS: readonly string[] = [BUTTON_PLUGIN, SOCIAL_PLUGIN_ID, WORKFLOW_PLUGIN_ID]

function createPluginDataFilter(
  context: PluginContext,
  { pluginData, sharedPluginData }: Criteria,
): (node: NodeRecord) => boolean {
  // Data with an empty value counts as absent, as it does in `getPluginDataKeys`. Without a list
  // of keys, any key of the owner matches; an empty list matches nothing.
  const has = (owner: string, keys: unknown) => (node: NodeRecord) =>
    node.pluginData?.some(
      ({ pluginID, key, value }) =>
        pluginID === owner && !!value && (!Array.isArray(keys) || keys.includes(key)),
    ) ?? false
  const tests: ((node: NodeRecord) => boolean)[] = []
  if (isObject(pluginData))
    tests.push(
      RESERVED_PLUGIN_IDS.includes(context.pluginId) ? () => false : has(context.pluginId, pluginData.keys),
    )
  if (isObject(sharedPluginData) && sharedPluginData.namespace)
    tests.push(has(`shared:${sharedPluginData.namespace}`, sharedPluginData.keys))
  // A node must meet both criteria if both are given.
  return (node) => tests.every((test) => test(node))
}

/**
 * Returns all nodes inside a node as JSON, from back to front and with parents before their children. Because there can
 * be tens of thousands, they are read at once and returned as lists of ids, types and names instead of node objects.
 */
export function findDescendantsAsJson(context: PluginContext, id: string, criteria: Criteria | null): string {
  const { engine } = context.ed
  // The document isn't read as a node itself. Its pages are the starting points instead, and
  // unlike another starting node they belong to the result.
  const pages = id === DOCUMENT_ID ? engine.pages().map(({ guid }) => guid) : null
  if (!pages) requireNode(context, id, [])
  const { types } = criteria ?? {}
  const wanted = Array.isArray(types) ? new Set<string>(types) : null
  const fits =
    criteria && (criteria.pluginData || criteria.sharedPluginData)
      ? createPluginDataFilter(context, criteria)
      : null
  const skips = context.flags.skipInvisibleInstanceChildren === true
  // Since a search can cover the whole document, fields that only some searches need are read only
  // for those.
  const fields = [
    ...TYPE_FIELDS,
    'name',
    ...(fits ? ['pluginData'] : []),
    ...(skips ? ['visible', 'parentIndex'] : []),
  ]
  const nodes = engine.readNodes(pages ?? [id], { fields, subtree: true, rough: true, glance: true })
  /** Ids of instances and of the layers inside them. */
  const inside = new Set<string>()
  /** ids of hidden layers in instances, and of the layers inside them */
  const hidden = new Set<string>()
  const found = { ids: [] as string[], types: [] as string[], names: [] as string[] }
  for (const node of nodes) {
    if (skips) {
      const parent = node.parentIndex?.guid ?? ''
      // This relies on parents coming before their children: when a layer is reached, its parent
      // is already in the sets. An instance adds itself, then its children find it there, and so
      // on down to nested layers.
      if (inside.has(parent) || node.type === 'INSTANCE') inside.add(node.guid)
      // The parent must be inside an instance, so a hidden frame elsewhere is still found, and so
      // is a hidden instance that isn't in another one. Layers below a hidden layer are skipped
      // even if they are visible themselves.
      if (hidden.has(parent) || (inside.has(parent) && node.visible === false)) {
        hidden.add(node.guid)
        continue
      }
    }
    // Only the contents are wanted, so the starting node is left out.
    if (!pages && node.guid === id) continue
    const type = apiType(node)
    if (wanted && !wanted.has(type)) continue
    if (fits && !fits(node)) continue
    found.ids.push(node.guid)
    found.types.push(type)
    found.names.push(node.name ?? '')
  }
  return JSON.stringify(found)
}

// ---------------------------------------------------------------- sizes

export function resizeNode(
  context: PluginContext,
  id: string,
  width: unknown,
  height: unknown,
  appliesConstraints = true,
): void {
  const node = requireNode(context, id)
  // A line can be flat: its height may be 0 and its width may be 0 as well, while other nodes need
  // at least 0.01 in both directions.
  const line = node.type === 'LINE'
  const valid =
    isNumber(width) &&
    isNumber(height) &&
    (width >= 0.01 || (line && width >= 0)) &&
    (height >= 0.01 || (line && height === 0))
  if (!valid) return refuse('in resize: Expected width and height to be numbers ≥ 0.01')
  const old = node.size ?? { x: 0, y: 0 }
  // Only directions that really change lose their automatic sizing. If a text of 300 by 20 fills
  // its column and is resized to 150 by 20, its width becomes fixed, but its height keeps its
  // mode.
  const changes = { x: width !== old.x, y: height !== old.y }
  if (isSizedByContent(node))
    return resizeGroup(context, id, { ...(changes.x && { width }), ...(changes.y && { height }) })
  const parent = parentOf(context, node)
  const fields: Record<string, unknown> = { size: { x: width, y: height } }
  // A layer that fills its parent or hugs its contents would get its old size back with the next
  // layout, so the mode has to change together with the size.
  for (const axis of ['x', 'y'] as const)
    if (changes[axis] && sizingOf(node, parent, axis) !== 'FIXED')
      Object.assign(fields, sizingChanges(node, parent, axis, 'FIXED').node)
  writeFields(context, id, fields, 'resize', { keepChildren: !appliesConstraints })
}

/** Resizes a group by scaling its children, because a group is always as large as its contents. */
function resizeGroup(context: PluginContext, id: string, newSize: { width?: number; height?: number }): void {
  // Resizing a group to the size it already has writes nothing.
  if (Object.keys(newSize).length === 0) return
  context.write()
  throwIfRefused(context.ed.engine.command('RESIZE_GROUPS', { refs: [id], ...newSize }), 'resize')
}

export function scaleNode(context: PluginContext, id: string, scale: unknown): void {
  // Only the lower limit is checked here. Whether a large factor is acceptable is up to the
  // command, whose status is checked below.
  if (!isNumber(scale) || scale < 0.01) return refuse('in rescale: Expected scale ≥ 0.01')
  requireNode(context, id, [])
  context.write()
  throwIfRefused(context.ed.engine.command('SCALE_LAYERS', { refs: [id], factor: scale }), 'rescale')
}

export function findTopLevelFrame(context: PluginContext, id: string): NodeHandle | null {
  const node = requireNode(context, id, ['parentIndex'])
  if (isPage(node)) return null
  // The path from the node outwards is reversed, so that it starts at the page. For a text in
  // frame F on page P it is P, F, text, and `top` is F. For a node directly on the page, `top` is
  // the node itself.
  const [page, top] = [node, ...ancestors(context, node)].reverse()
  if (!page || !isPage(page) || !top) return null
  // Other kinds of layers directly on a page, such as a lone text, give null.
  return ['FRAME', 'SYMBOL', 'INSTANCE', 'SECTION'].includes(top.type) ? toNodeHandle(top) : null
}

export function nodeCss(context: PluginContext, id: string): Record<string, string> {
  const node = requireNode(context, id)
  const parent = parentOf(context, node, ['stackMode'])
  // Comments are removed first, because a colon or semicolon in them would be taken for a part of
  // a declaration.
  const css = layerToCss(node as never, parent as never).replace(/\/\*[\s\S]*?\*\//g, '')
  const declarations = css.split(/;\s*/).flatMap((line): [string, string][] => {
    // Only the first colon separates the name from the value, so values may contain colons. Pieces
    // without a name are dropped, and of two declarations with the same name the last one counts.
    const colon = line.indexOf(':')
    return colon > 0 ? [[line.slice(0, colon).trim(), line.slice(colon + 1).trim()]] : []
  })
  return Object.fromEntries(declarations)
}

// ---------------------------------------------------------------- plugin data

const MAX_DATA_BYTES = 100 * 1024

function requireValidNamespace(namespace: string): void {
  if (namespace.length < 3) refuse('The namespace must be at least 3 characters')
  if (namespace.length > 1000) refuse('The namespace can be at most 1000 characters')
  if (!/^[A-Za-z0-9_.]*$/.test(namespace))
    refuse('The namespace can only consist of alphanumeric characters, _ or .')
}

function pluginDataOwner(context: PluginContext, namespace: string | null): string {
  if (namespace === null) return context.pluginId
  requireValidNamespace(namespace)
  // The prefix separates shared data from a plugin's own. The plugin's id isn't part of this
  // owner, so different plugins that use the same namespace share their entries.
  return `shared:${namespace}`
}

const pluginDataOf = (context: PluginContext, id: string) =>
  requireNode(context, id, ['pluginData']).pluginData ?? []

export function getPluginData(
  context: PluginContext,
  id: string,
  namespace: string | null,
  key: string,
): string {
  const owner = pluginDataOwner(context, namespace)
  // A missing entry reads as an empty text, just like one that was deleted by setting an empty
  // value.
  return (
    pluginDataOf(context, id).find((each) => each.pluginID === owner && each.key === String(key))?.value ?? ''
  )
}

export function getPluginDataKeys(context: PluginContext, id: string, namespace: string | null): string[] {
  const owner = pluginDataOwner(context, namespace)
  return pluginDataOf(context, id).flatMap(({ pluginID, key, value }) =>
    pluginID === owner && key && value ? [key] : [],
  )
}

export function setPluginData(
  context: PluginContext,
  id: string,
  namespace: string | null,
  keyGiven: unknown,
  valueGiven: unknown,
): void {
  const owner = pluginDataOwner(context, namespace)
  const key = String(keyGiven)
  const value = String(valueGiven ?? '')
  // The key, the value and the namespace count together, in UTF-8 bytes: 'é' counts as 2, although
  // it is one character.
  const bytes = new TextEncoder().encode(key + value + (namespace ?? '')).length
  if (bytes > MAX_DATA_BYTES) refuse('This pluginData entry exceeds 100 kB per entry limit.')
  const old = pluginDataOf(context, id)
  const others = old.filter((each) => each.pluginID !== owner || each.key !== key)
  // An empty value deletes the entry. If there is none, nothing is written.
  if (!value && others.length === old.length) return
  // A changed entry moves to the end of the list, so the order of the keys isn't stable.
  const next = value ? [...others, { pluginID: owner, key, value }] : others
  writeFields(context, id, { pluginData: next }, 'pluginData')
}

export function getRelaunchData(context: PluginContext, id: string): Record<string, string> {
  const entries = requireNode(context, id, ['pluginRelaunchData']).pluginRelaunchData ?? []
  return Object.fromEntries(
    entries
      .filter(({ pluginID, isDeleted }) => pluginID === context.pluginId && !isDeleted)
      .map(({ command, message }) => [command ?? '', message ?? '']),
  )
}

export function setRelaunchData(context: PluginContext, id: string, data: unknown): void {
  if (!isObject(data)) return refuse('in setRelaunchData: Expected an object {command: description}')
  // If the manifest has no `relaunchButtons`, the set is empty and any command is refused. An
  // empty object still passes.
  const known = new Set(context.manifest.relaunchButtons?.map(({ command }) => command))
  for (const command of Object.keys(data))
    if (!known.has(command))
      refuse(`in setRelaunchData: The command "${command}" isn't in the manifest's relaunchButtons`)
  const old = requireNode(context, id, ['pluginRelaunchData']).pluginRelaunchData ?? []
  const own = Object.entries(data).map(([command, message]) => ({
    pluginID: context.pluginId,
    command,
    message: String(message ?? ''),
    isDeleted: false,
  }))
  // The new data replaces all earlier entries of this plugin, so commands that aren't in `data`
  // disappear and `{}` removes all of them. Entries of other plugins stay and come first.
  const next = [...old.filter(({ pluginID }) => pluginID !== context.pluginId), ...own]
  writeFields(context, id, { pluginRelaunchData: next }, 'relaunchData')
}
