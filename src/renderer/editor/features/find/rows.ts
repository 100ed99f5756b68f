import type { NodeRecord } from '../../../../../engine/index.ts'
import { isComponentSet, isGroup, isShape, isText } from '../../../../shared/document/kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { detailsOf } from '../../controller/layer-tree.ts'
import type { FindFilter } from '../../controller/ui-state.ts'
import type { LayerLook } from '../../layers/kinds.ts'

/** A layer as it can be searched for. */
export interface FindRow extends LayerLook {
  id: string
  page: string
  type: string
  name: string
  /** Of text layers alone. */
  text?: string
  /** The name of the layer around it; absent directly on the page. */
  parent?: string
}

const FIELDS = [
  'name',
  'parentIndex',
  'textData',
  'resizeToFit',
  'isStateGroup',
  'fillPaints',
  'stackMode',
  'stackWrap',
  'isSlot',
  'mask',
  'booleanOperation',
] satisfies (keyof NodeRecord)[]

/** So many layers next to each other are read at a time, with all that lies in them ... */
const BESIDE = 20
/** ... unless that is more than this: what lies in such a container is read by itself. */
const MOST = 1000

/** A page's layers in depth-first order, in parts, so that a large page doesn't hold up the hands. */
export function* pageParts({ engine }: Pick<EditorController, 'engine'>, page: string): Generator<FindRow[]> {
  const names = new Map<string, string>()
  const rows = (nodes: readonly NodeRecord[]) => {
    for (const { guid, name } of nodes) names.set(guid, name ?? '')
    return nodes.map((node) => rowOf(node, page, names))
  }
  function* inside(container: string): Generator<FindRow[]> {
    const ids = engine.readNodes([container], { fields: [], childIds: true, rough: true })[0]?.childIds ?? []
    for (let at = 0; at < ids.length; ) {
      const some = ids.slice(at, at + BESIDE)
      const nodes = engine.readNodes(some, {
        fields: [...FIELDS],
        subtree: true,
        rough: true,
        glance: true,
        limit: MOST,
      })
      if (nodes.length < MOST) {
        yield rows(nodes)
        at += some.length
        continue
      }
      // the last one that was begun may lack layers
      const begun = new Set(some)
      const cut = nodes.findLastIndex(({ guid }) => begun.has(guid))
      if (cut > 0) {
        yield rows(nodes.slice(0, cut))
        at = ids.indexOf(nodes[cut]!.guid, at)
      } else {
        yield rows(nodes.slice(0, 1))
        yield* inside(ids[at]!)
        at++
      }
    }
  }
  yield* inside(page)
}

export const readPageForFind = (ed: Pick<EditorController, 'engine'>, page: string): FindRow[] =>
  [...pageParts(ed, page)].flat()

function rowOf(node: NodeRecord, page: string, names: ReadonlyMap<string, string>): FindRow {
  const around = node.parentIndex?.guid
  return {
    ...detailsOf(node),
    id: node.guid,
    page,
    type: node.type ?? 'NONE',
    group: isGroup(node),
    ...(isComponentSet(node) && { stateGroup: true as const }),
    ...(isText(node.type) && { text: node.textData?.characters ?? '' }),
    ...(around && around !== page && { parent: names.get(around) ?? '' }),
  }
}

const FILTERS: Readonly<Record<string, FindFilter>> = {
  FRAME: 'frame',
  GROUP: 'frame',
  SECTION: 'frame',
  BOOLEAN_OPERATION: 'shape',
  SYMBOL: 'component',
  INSTANCE: 'instance',
}

/** What a layer counts as in the list of filters; "other" is never searched for. */
export function filterOf({ type, stateGroup, media }: LayerLook): FindFilter | 'other' {
  if (isText(type)) return 'text'
  if (stateGroup) return 'component'
  if (isShape(type)) return media ? 'image' : 'shape'
  return FILTERS[type] ?? 'other'
}
