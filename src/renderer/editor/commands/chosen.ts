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
  /** Inside an instance. */
  derived: boolean
  autoLayout: boolean
}

/** The first of a large selection speak for all. */
const MOST = 2000
const FIELDS = ['parentIndex', 'resizeToFit', 'isStateGroup', 'stackMode']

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

const readChosen = (engine: Engine, refs: readonly string[]): Chosen[] =>
  engine.readNodes(refs, { fields: FIELDS }).map(facts)

/** Every selected layer, where each counts. */
export function allChosen(ed: EditorController): readonly Chosen[] {
  const { refs } = ed.store.selection
  return refs.length > MOST ? readChosen(ed.engine, refs) : chosen(ed)
}

function facts(node: NodeRecord): Chosen {
  const { type, resizeToFit, isStateGroup, stackMode } = node
  return {
    id: node.guid,
    type,
    resizeToFit,
    isStateGroup,
    parent: node.parentIndex?.guid ?? '',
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
