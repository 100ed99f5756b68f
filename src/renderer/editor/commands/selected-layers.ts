import { type Engine, FieldGroup, type NodeRecord } from '../../../../engine/index.ts'
import { isAutoLayoutMode, isText } from '../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../controller/controller.ts'

/** Data about a selected layer that determines which commands menus offer. */
export interface SelectedLayer {
  id: string
  type: NodeRecord['type']
  resizeToFit?: boolean
  isStateGroup?: boolean
  parent: string
  /** Whether the layer is a variant in a component set. */
  inSet: boolean
  /** Type of the auto layout that positions the layer. Missing if the layer is positioned freely. */
  flow?: string
  /** Whether the layer is inside an instance. */
  derived: boolean
  autoLayout: boolean
}

/** Maximum number of selected layers that are read. If more are selected, menus only consider the first ones. */
const MAX_READ = 2000
const FIELDS = ['parentIndex', 'resizeToFit', 'isStateGroup', 'stackMode', 'stackPositioning']

interface CachedSelection {
  refs: readonly string[] | null
  nodes: SelectedLayer[]
}
const cachedSelections = new WeakMap<Engine, CachedSelection>()

/**
 * Returns data about the selected layers, up to `MAX_READ`. The data is cached until the selection changes, or the kind
 * of layers in it.
 */
export function firstSelectedLayers(ed: EditorController): readonly SelectedLayer[] {
  const { engine, store } = ed
  if (engine.destroyed) return []
  let known = cachedSelections.get(engine)
  if (!known) {
    const fresh: CachedSelection = { refs: null, nodes: [] }
    cachedSelections.set(engine, (known = fresh))
    const forget = () => {
      fresh.refs = null
    }
    engine.on('STRUCTURE_CHANGED', forget)
    engine.on('NODES_CHANGED', ({ fieldGroupMask }) => {
      if (fieldGroupMask.some((mask) => mask & (FieldGroup.DETAILS | FieldGroup.COMPONENT))) forget()
    })
  }
  const { refs } = store.selection
  if (known.refs !== refs) {
    known.refs = refs
    known.nodes = readSelectedLayers(engine, refs.slice(0, MAX_READ))
  }
  return known.nodes
}

function readSelectedLayers(engine: Engine, refs: readonly string[]): SelectedLayer[] {
  const nodes = engine.readNodes(refs, { fields: FIELDS })
  const around = [...new Set(nodes.flatMap(({ parentIndex }) => parentIndex?.guid ?? []))]
  const parents = new Map(engine.readNodes(around, { fields: FIELDS }).map((node) => [node.guid, node]))
  return nodes.map((node) => describeSelectedLayer(node, parents.get(node.parentIndex?.guid ?? '')))
}

/** Returns information about all selected layers, for commands that depend on every single one. */
export function allSelectedLayers(ed: EditorController): readonly SelectedLayer[] {
  const { refs } = ed.store.selection
  return refs.length > MAX_READ ? readSelectedLayers(ed.engine, refs) : firstSelectedLayers(ed)
}

function describeSelectedLayer(node: NodeRecord, parent: NodeRecord | undefined): SelectedLayer {
  const { type, resizeToFit, isStateGroup, stackMode, stackPositioning } = node
  const isPlaced = isAutoLayoutMode(parent?.stackMode) && stackPositioning !== 'ABSOLUTE'
  return {
    id: node.guid,
    type,
    resizeToFit,
    isStateGroup,
    parent: node.parentIndex?.guid ?? '',
    inSet: parent?.isStateGroup === true,
    flow: isPlaced ? parent?.stackMode : undefined,
    derived: node.derived === true,
    autoLayout: isAutoLayoutMode(stackMode),
  }
}

export const hasSelection = (ed: EditorController): boolean => ed.store.selection.refs.length > 0
export const hasSeveralSelected = (ed: EditorController): boolean => ed.store.selection.refs.length > 1

export const selectedTextIds = ({ engine, selection }: EditorController): string[] =>
  engine
    .readNodes(selection, { fields: [] })
    .filter(({ type }) => isText(type))
    .map(({ guid }) => guid)
