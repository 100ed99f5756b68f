import type { NodeRecord } from '../../../../../engine/index.ts'
import { isComponentSet, isGroup, isShape, isText } from '../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { toLayerDetails } from '../../controller/layer-tree.ts'
import type { FindFilter } from '../../controller/ui-state.ts'
import type { LayerRowDetails } from '../../layers/layer-icons.ts'

/** A layer with everything that is needed to search for it and list it. */
export interface SearchableLayer extends LayerRowDetails {
  id: string
  page: string
  type: string
  name: string
  /** The characters of a text layer. Missing for other layers. */
  text?: string
  /** Name of the parent layer. Missing for layers directly on the page. */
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

/** Number of sibling layers that are read together, including everything inside them. */
const SIBLINGS_PER_PART = 20
/** Maximum number of layers to read at once. If siblings contain more, they are read one by one. */
const MAX_LAYERS_PER_PART = 1000

/**
 * Returns a page's layers in depth-first order, in several parts. This way, the caller can let the browser handle user
 * input between two parts.
 */
export function* readPageInParts(
  { engine }: Pick<EditorController, 'engine'>,
  page: string,
): Generator<SearchableLayer[]> {
  const names = new Map<string, string>()
  const rows = (nodes: readonly NodeRecord[]) => {
    for (const { guid, name } of nodes) names.set(guid, name ?? '')
    return nodes.map((node) => searchableLayerOf(node, page, names))
  }
  function* inside(container: string): Generator<SearchableLayer[]> {
    const ids = engine.readNodes([container], { fields: [], childIds: true, rough: true })[0]?.childIds ?? []
    for (let at = 0; at < ids.length; ) {
      const some = ids.slice(at, at + SIBLINGS_PER_PART)
      const nodes = engine.readNodes(some, {
        fields: [...FIELDS],
        subtree: true,
        rough: true,
        glance: true,
        limit: MAX_LAYERS_PER_PART,
      })
      if (nodes.length < MAX_LAYERS_PER_PART) {
        yield rows(nodes)
        at += some.length
        continue
      }
      // Because of the limit, some layers inside the last sibling may be missing. Read this sibling again with the next
      // part.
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

export const readPageForFind = (ed: Pick<EditorController, 'engine'>, page: string): SearchableLayer[] =>
  [...readPageInParts(ed, page)].flat()

function searchableLayerOf(
  node: NodeRecord,
  pageId: string,
  layerNames: ReadonlyMap<string, string>,
): SearchableLayer {
  const around = node.parentIndex?.guid
  return {
    ...toLayerDetails(node),
    id: node.guid,
    page: pageId,
    type: node.type ?? 'NONE',
    group: isGroup(node),
    ...(isComponentSet(node) && { stateGroup: true as const }),
    ...(isText(node.type) && { text: node.textData?.characters ?? '' }),
    ...(around && around !== pageId && { parent: layerNames.get(around) ?? '' }),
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

/** Returns the filter to which a layer belongs. Layers with "other" are never found. */
export function searchCategoryOf({ type, stateGroup, media }: LayerRowDetails): FindFilter | 'other' {
  if (isText(type)) return 'text'
  if (stateGroup) return 'component'
  if (isShape(type)) return media ? 'image' : 'shape'
  return FILTERS[type] ?? 'other'
}
