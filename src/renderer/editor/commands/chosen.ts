import { type Engine, FieldGroup, type NodeRecord } from '../../../../engine/index.ts'
import { isFlow, isText } from '../../../shared/document/kinds.ts'
import type { EditorController } from '../controller/controller.ts'

/** What menus need to know of a selected layer. */
export interface Chosen {
  id: string
  type: NodeRecord['type']
  resizeToFit?: boolean
  isStateGroup?: boolean
  parent: string
  /** A variant of a set. */
  inSet: boolean
  /** How the layout around it places it; absent for one that lies freely. */
  flow?: string
  /** Inside an instance. */
  derived: boolean
  autoLayout: boolean
}

/** The first of a large selection speak for all. */
const MOST = 2000
const FIELDS = ['parentIndex', 'resizeToFit', 'isStateGroup', 'stackMode', 'stackPositioning']

interface Kept {
  refs: readonly string[] | null
  nodes: Chosen[]
}
const kept = new WeakMap<Engine, Kept>()

/** The selected layers, read again only when the selection or what kind of layers they are changed. */
export function chosen(ed: EditorController): readonly Chosen[] {
  const { engine, store } = ed
  if (engine.destroyed) return []
  let known = kept.get(engine)
  if (!known) {
    const fresh: Kept = { refs: null, nodes: [] }
    kept.set(engine, (known = fresh))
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
    known.nodes = readChosen(engine, refs.slice(0, MOST))
  }
  return known.nodes
}

function readChosen(engine: Engine, refs: readonly string[]): Chosen[] {
  const nodes = engine.readNodes(refs, { fields: FIELDS })
  const around = [...new Set(nodes.flatMap(({ parentIndex }) => parentIndex?.guid ?? []))]
  const parents = new Map(engine.readNodes(around, { fields: FIELDS }).map((node) => [node.guid, node]))
  return nodes.map((node) => facts(node, parents.get(node.parentIndex?.guid ?? '')))
}

/** Every selected layer, where each counts. */
export function allChosen(ed: EditorController): readonly Chosen[] {
  const { refs } = ed.store.selection
  return refs.length > MOST ? readChosen(ed.engine, refs) : chosen(ed)
}

function facts(node: NodeRecord, parent: NodeRecord | undefined): Chosen {
  const { type, resizeToFit, isStateGroup, stackMode, stackPositioning } = node
  const isPlaced = isFlow(parent?.stackMode) && stackPositioning !== 'ABSOLUTE'
  return {
    id: node.guid,
    type,
    resizeToFit,
    isStateGroup,
    parent: node.parentIndex?.guid ?? '',
    inSet: parent?.isStateGroup === true,
    flow: isPlaced ? parent?.stackMode : undefined,
    derived: node.derived === true,
    autoLayout: isFlow(stackMode),
  }
}

export const some = (ed: EditorController): boolean => ed.store.selection.refs.length > 0
export const several = (ed: EditorController): boolean => ed.store.selection.refs.length > 1

/** Every selected text. */
export const selectedTexts = ({ engine, selection }: EditorController): string[] =>
  engine
    .readNodes(selection, { fields: [] })
    .filter(({ type }) => isText(type))
    .map(({ guid }) => guid)
