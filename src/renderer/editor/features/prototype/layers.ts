/*
 * Finds the layers that an interaction can lead to, reading them from the engine.
 * `useDestinations` chooses a search by the kind of action: frames of the page, variants of a
 * component set, layers to scroll to, or layers with a video. The searches other than the one for
 * frames start at the source layer and walk up through `ancestorsOf`, either to the nearest
 * component set or to the outermost layer, whose subtree is then searched.
 */
import { useMemo } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  isComponent,
  isComponentSet,
  isFrame,
  isInner,
  isInstance,
  isLayer,
} from '../../../../shared/document/kinds.ts'
import { type ActionKind, isVideoAction } from '../../../../shared/prototype/actions.ts'
import { variantValueText } from '../../../../shared/prototype/interactions.ts'
import type { PrototypeStartingPoint } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { BUT_PLACES, useCurrentPage, useDocumentVersion, useEditor } from '../../controller/hooks.ts'

/** What interactions can lead to. */

export interface PageFrame {
  guid: string
  name: string
  type: string
  /** The flow that starts here. */
  flow: PrototypeStartingPoint | null
  /**
   * Result of `isComponentSet`, not a copy of the node's field of the same name. `useDestinations`
   * uses it to leave out component sets.
   */
  isStateGroup: boolean
}

export interface Destination {
  value: string
  label: string
}

/**
 * Limits how deep `pageFrames` follows sections inside sections. The page has depth 0, so sections
 * are entered down to depth 32.
 */
const MOST_SECTIONS = 32
/**
 * Guarantees that the walk up the parents ends, even if they formed a loop.
 */
const MOST_ANCESTORS = 256
/**
 * Limits the lists of video layers and scroll targets, which come from a whole subtree.
 */
const MOST_LISTED = 300

const FRAME_FIELDS = ['name', 'type', 'prototypeStartingPoint', 'resizeToFit', 'isStateGroup']

/** The page's frames, components and instances, those in sections among them, from the back. */
export function pageFrames({ engine }: Pick<EditorController, 'engine'>, page: string): PageFrame[] {
  if (engine.destroyed) return []
  const found: PageFrame[] = []
  // Adds the frames directly under `parent` and goes into sections only, so frames inside other
  // frames aren't listed. Frames of a section appear at the section's place in the order.
  const enter = (parent: string, depth: number) => {
    const ids = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
    for (const node of engine.readNodes(ids, { fields: FRAME_FIELDS })) {
      if (node.type === 'SECTION') {
        if (depth < MOST_SECTIONS) enter(node.guid, depth + 1)
      } else if (isFrame(node))
        found.push({
          guid: node.guid,
          name: node.name ?? '',
          type: node.type,
          flow: node.prototypeStartingPoint ?? null,
          isStateGroup: isComponentSet(node),
        })
    }
  }
  enter(page, 0)
  return found
}

export function usePageFrames(page: string): PageFrame[] {
  const ed = useEditor()
  // `ed` stays the same object when the document is edited, so the version is what makes the memo
  // read the frames again.
  const version = useDocumentVersion(BUT_PLACES)
  return useMemo(() => (version < 0 ? [] : pageFrames(ed, page)), [ed, page, version])
}

/**
 * `variantsFor` also reads the source layer and main components with these fields: `parentIndex`
 * leads to the set, and `symbolData` from an instance to its main component.
 */
const ANCESTOR_FIELDS = ['name', 'type', 'parentIndex', 'isStateGroup', 'resizeToFit', 'symbolData']

/** The layers around a layer, its parent first; the page isn't one. */
export function ancestorsOf({ engine }: Pick<EditorController, 'engine'>, layer: string): NodeRecord[] {
  const found: NodeRecord[] = []
  let id = engine.readNode(layer, { fields: ['parentIndex'] })?.parentIndex?.guid
  while (id && found.length < MOST_ANCESTORS) {
    const node = engine.readNode(id, { fields: ANCESTOR_FIELDS })
    // Ends at the page, which isn't a layer, or at a parent that can't be read.
    if (!node || !isLayer(node.type)) break
    found.push(node)
    id = node.parentIndex?.guid
  }
  return found
}

/** The layer right on the page or in a section of it: a screen, if it is a frame. */
export const isTopLevel = (ed: EditorController, layer: string): boolean =>
  ancestorsOf(ed, layer).every(({ type }) => type === 'SECTION')

/** The other variants of the set that a layer, or the nearest one around it, belongs to. */
export function variantsFor(ed: EditorController, source: string): Destination[] {
  const { engine } = ed
  const own = engine.readNode(source, { fields: ANCESTOR_FIELDS })
  // Starts with the layer itself and then goes outwards, so the nearest set wins. A layer that no
  // longer exists gives an empty list.
  for (const node of own ? [own, ...ancestorsOf(ed, source)] : []) {
    // A component is used directly and an instance through its main component. Other layers give
    // null and are passed over.
    const main = isComponent(node)
      ? node
      : isInstance(node) && node.symbolData?.symbolID
        ? engine.readNode(node.symbolData.symbolID, { fields: ANCESTOR_FIELDS })
        : null
    const parent = main?.parentIndex?.guid
    const set = parent ? engine.readNode(parent, { fields: ['type', 'isStateGroup'], childIds: true }) : null
    // A component outside a set doesn't end the search. An instance of such a component, placed
    // inside a variant, still finds the set of that variant.
    if (!set || !isComponentSet(set)) continue
    return engine
      .readNodes(set.childIds ?? [], { fields: ['name'] })
      .map(({ guid, name = '' }) => ({ value: guid, label: variantValueText(name) }))
  }
  return []
}

/**
 * Comparing with true turns the undefined of a layer without `fillPaints` into false.
 */
export const hasVideoFill = ({ fillPaints }: Pick<NodeRecord, 'fillPaints'>): boolean =>
  fillPaints?.some(({ type }) => type === 'VIDEO') === true

function inScreen(ed: EditorController, source: string, fields: string[]) {
  // The last ancestor is the outermost one. For a button in a frame in a section that's the
  // section, so its other frames are searched too. A layer directly on the page is its own top.
  const top = ancestorsOf(ed, source).at(-1)?.guid ?? source
  return { top, nodes: ed.engine.readNodes([top], { fields, subtree: true, glance: true }) }
}

const destination = ({ guid, name = '' }: NodeRecord): Destination => ({ value: guid, label: name })

export function videoLayersOf(ed: EditorController, source: string): Destination[] {
  const { nodes } = inScreen(ed, source, ['name', 'fillPaints'])
  return nodes.filter(hasVideoFill).slice(0, MOST_LISTED).map(destination)
}

/** Where the list would be too long, what instances show makes room for the screen's own layers. */
export function scrollTargets(ed: EditorController, source: string): Destination[] {
  const { top, nodes } = inScreen(ed, source, ['name'])
  const layers = nodes.filter(({ guid }) => guid !== top)
  // With 400 layers, 150 of them inside instances, the other 250 are listed. With 280 layers in
  // total, all are kept, including those inside instances.
  const own = layers.length > MOST_LISTED ? layers.filter(({ guid }) => !isInner(guid)) : layers
  return own.slice(0, MOST_LISTED).map(destination)
}

/** What an action of this kind can lead to. */
export function useDestinations(source: string, kind: ActionKind): Destination[] {
  const ed = useEditor()
  // Hooks must run in the same order on each render, so the frames are read even for kinds that
  // don't use them.
  const frames = usePageFrames(useCurrentPage(ed.store))
  // The searches for variants, scroll targets and videos read the engine directly. They run again
  // after an edit only because `frames` is then a new array, so it must stay a dependency.
  return useMemo(() => {
    if (kind === 'NAVIGATE' || kind === 'OVERLAY' || kind === 'SWAP')
      return frames
        .filter(({ isStateGroup }) => !isStateGroup)
        .map(({ guid, name }) => ({ value: guid, label: name }))
    if (kind === 'CHANGE_TO') return variantsFor(ed, source)
    if (kind === 'SCROLL_TO') return scrollTargets(ed, source)
    // Kinds that lead to no layer get an empty list.
    return isVideoAction(kind) ? videoLayersOf(ed, source) : []
  }, [ed, frames, source, kind])
}
