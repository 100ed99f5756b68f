import { useMemo } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  isComponent,
  isComponentSet,
  isFrame,
  isIdInsideInstance,
  isInstance,
  isLayer,
} from '../../../../shared/document/layer-kinds.ts'
import { type ActionKind, isVideoAction } from '../../../../shared/prototype/actions.ts'
import { variantValuesLabel } from '../../../../shared/prototype/interactions.ts'
import type { PrototypeStartingPoint } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { ALL_BUT_GEOMETRY, useCurrentPage, useDocumentVersion, useEditor } from '../../controller/hooks.ts'

/** A frame, component or instance that is directly on the page or in a section. */
export interface PageFrame {
  guid: string
  name: string
  type: string
  /** The flow that starts at this frame, if any. */
  flow: PrototypeStartingPoint | null
  isStateGroup: boolean
}

/** A layer that an action can lead to. `value` is its id. */
export interface Destination {
  value: string
  label: string
}

const MAX_SECTION_DEPTH = 32
const MAX_ANCESTORS = 256
const MAX_DESTINATIONS = 300

const FRAME_FIELDS = ['name', 'type', 'prototypeStartingPoint', 'resizeToFit', 'isStateGroup']

/** Returns the page's frames, components and instances, including those in sections, from back to front. */
export function findPageFrames({ engine }: Pick<EditorController, 'engine'>, pageId: string): PageFrame[] {
  if (engine.destroyed) return []
  const found: PageFrame[] = []
  const enter = (parent: string, depth: number) => {
    const ids = engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
    for (const node of engine.readNodes(ids, { fields: FRAME_FIELDS })) {
      if (node.type === 'SECTION') {
        if (depth < MAX_SECTION_DEPTH) enter(node.guid, depth + 1)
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
  enter(pageId, 0)
  return found
}

export function usePageFrames(pageId: string): PageFrame[] {
  const ed = useEditor()
  const version = useDocumentVersion(ALL_BUT_GEOMETRY)
  return useMemo(() => (version < 0 ? [] : findPageFrames(ed, pageId)), [ed, pageId, version])
}

const ANCESTOR_FIELDS = ['name', 'type', 'parentIndex', 'isStateGroup', 'resizeToFit', 'symbolData']

/** Returns the ancestors of a layer, from its parent outwards. The page isn't included. */
export function ancestorsOf({ engine }: Pick<EditorController, 'engine'>, layerId: string): NodeRecord[] {
  const found: NodeRecord[] = []
  let id = engine.readNode(layerId, { fields: ['parentIndex'] })?.parentIndex?.guid
  while (id && found.length < MAX_ANCESTORS) {
    const node = engine.readNode(id, { fields: ANCESTOR_FIELDS })
    if (!node || !isLayer(node.type)) break
    found.push(node)
    id = node.parentIndex?.guid
  }
  return found
}

/**
 * Whether a layer is directly on the page or in a section. If such a layer is a frame, it's a screen of the prototype.
 */
export const isTopLevelLayer = (ed: EditorController, layer: string): boolean =>
  ancestorsOf(ed, layer).every(({ type }) => type === 'SECTION')

/**
 * Returns the variants that an action can change a layer to. These are the variants of the layer's own component set.
 * If the layer isn't a variant, its nearest ancestor that is one is used.
 */
export function variantDestinations(ed: EditorController, sourceLayerId: string): Destination[] {
  const { engine } = ed
  const own = engine.readNode(sourceLayerId, { fields: ANCESTOR_FIELDS })
  for (const node of own ? [own, ...ancestorsOf(ed, sourceLayerId)] : []) {
    const main = isComponent(node)
      ? node
      : isInstance(node) && node.symbolData?.symbolID
        ? engine.readNode(node.symbolData.symbolID, { fields: ANCESTOR_FIELDS })
        : null
    const parent = main?.parentIndex?.guid
    const set = parent ? engine.readNode(parent, { fields: ['type', 'isStateGroup'], childIds: true }) : null
    if (!set || !isComponentSet(set)) continue
    return engine
      .readNodes(set.childIds ?? [], { fields: ['name'] })
      .map(({ guid, name = '' }) => ({ value: guid, label: variantValuesLabel(name) }))
  }
  return []
}

export const hasVideoFill = ({ fillPaints }: Pick<NodeRecord, 'fillPaints'>): boolean =>
  fillPaints?.some(({ type }) => type === 'VIDEO') === true

function readScreenLayers(ed: EditorController, source: string, fields: string[]) {
  const top = ancestorsOf(ed, source).at(-1)?.guid ?? source
  return { top, nodes: ed.engine.readNodes([top], { fields, subtree: true, glance: true }) }
}

const toDestination = ({ guid, name = '' }: NodeRecord): Destination => ({ value: guid, label: name })

export function videoDestinations(ed: EditorController, source: string): Destination[] {
  const { nodes } = readScreenLayers(ed, source, ['name', 'fillPaints'])
  return nodes.filter(hasVideoFill).slice(0, MAX_DESTINATIONS).map(toDestination)
}

/**
 * Returns the layers of the same screen that an action can scroll to. If there are too many to list, layers inside
 * instances are left out.
 */
export function scrollDestinations(ed: EditorController, sourceLayerId: string): Destination[] {
  const { top, nodes } = readScreenLayers(ed, sourceLayerId, ['name'])
  const layers = nodes.filter(({ guid }) => guid !== top)
  const own =
    layers.length > MAX_DESTINATIONS ? layers.filter(({ guid }) => !isIdInsideInstance(guid)) : layers
  return own.slice(0, MAX_DESTINATIONS).map(toDestination)
}

/** Returns the layers that an action of the given kind can lead to. */
export function useActionDestinations(sourceLayerId: string, actionKind: ActionKind): Destination[] {
  const ed = useEditor()
  const frames = usePageFrames(useCurrentPage(ed.store))
  return useMemo(() => {
    if (actionKind === 'NAVIGATE' || actionKind === 'OVERLAY' || actionKind === 'SWAP')
      return frames
        .filter(({ isStateGroup }) => !isStateGroup)
        .map(({ guid, name }) => ({ value: guid, label: name }))
    if (actionKind === 'CHANGE_TO') return variantDestinations(ed, sourceLayerId)
    if (actionKind === 'SCROLL_TO') return scrollDestinations(ed, sourceLayerId)
    return isVideoAction(actionKind) ? videoDestinations(ed, sourceLayerId) : []
  }, [ed, frames, sourceLayerId, actionKind])
}
