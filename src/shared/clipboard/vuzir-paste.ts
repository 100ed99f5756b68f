// Prepares layers copied in another design application for pasting: removes references to components, layers
// and library assets that weren't copied along.
import { mapNestedValues, type ReplaceValue } from '../document/schema-values.ts'
import {
  ASSET_BOOKKEEPING,
  type ClipboardSelectionRegion,
  type GuidText,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  type Paint,
} from '../schema/index.ts'
import type { ClipboardMeta } from './read.ts'

export interface VuzirPasteReport {
  /** Number of instances that became frames, because their component wasn't copied along. */
  detached: number
  /** Hashes of the images used as fills and strokes. The clipboard doesn't contain the images themselves. */
  images: string[]
  /** Key of the file in the other application from which the layers were copied. */
  fileKey?: string
}

/**
 * Prefix for file keys of the other application. It keeps them from being mistaken for keys of our own files.
 */
export const VUZIR_FILE_KEY_PREFIX = 'vuzir:'

/**
 * Fields that identify an asset in the other application's libraries. They are removed, because a pasted
 * asset is a new one.
 */
const IDENTITY_FIELDS: ReadonlySet<string> = new Set([...ASSET_BOOKKEEPING, 'sourceLibraryKey', 'editInfo'])
const OF_INSTANCES: ReadonlySet<string> = new Set([
  'symbolData',
  'componentPropAssignments',
  'derivedSymbolData',
  'overriddenSymbolID',
])
const VISITED: ReadonlySet<string> = new Set(['Paint', 'Hyperlink'])

const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
const omitFields = (node: NodeChange, names: ReadonlySet<string>): NodeChange =>
  Object.fromEntries(Object.entries(node).filter(([name]) => !names.has(name)))

export function prepareVuzirPaste(
  message: Message,
  meta: ClipboardMeta | null = null,
): { message: Message; report: VuzirPasteReport } {
  const source = message.nodeChanges ?? []
  const there = source.filter(({ guid, phase }) => guid && phase !== 'REMOVED')
  const copied = new Set(there.map(({ guid }) => guidKey(guid!)))
  const mains = new Set(there.filter(({ type }) => type === 'SYMBOL').map(({ guid }) => guidKey(guid!)))
  const images = new Set<string>()
  let detached = 0

  const visit: ReplaceValue = (def, value) => {
    if (def === 'Hyperlink') {
      const target = value.guid as NodeChange['guid']
      // remove a link to a layer that wasn't copied, because the layer's id may belong to another layer in this
      // document
      return target && !copied.has(guidKey(target)) ? undefined : value
    }
    const { imageThumbnail, ...paint } = value as Paint
    if (paint.type !== 'IMAGE') return value
    if (paint.image?.hash?.length) images.add(hex(paint.image.hash))
    return imageThumbnail ? paint : value
  }
  const nodeChanges = source.map((change) => {
    let node = omitFields(change, IDENTITY_FIELDS)
    const main = node.symbolData?.symbolID
    if (node.type === 'INSTANCE' && !(main && mains.has(guidKey(main)))) {
      node = { ...omitFields(node, OF_INSTANCES), type: 'FRAME' }
      detached++
    }
    return mapNestedValues(MODEL, 'NodeChange', node, VISITED, visit) as NodeChange
  })

  const regions = (message.clipboardSelectionRegions ?? []).filter(
    ({ parent, nodes }) => parent && nodes?.length,
  )
  const fileKey = meta?.fileKey || message.pasteFileKey || undefined
  return {
    message: {
      ...message,
      nodeChanges,
      clipboardSelectionRegions: regions.length > 0 ? regions : selectionRegionsOf(nodeChanges),
      pasteFileKey: `${VUZIR_FILE_KEY_PREFIX}${message.pasteFileKey || meta?.fileKey || 'clipboard'}`,
      isCut: false,
    },
    report: { detached, images: [...images], ...(fileKey && { fileKey }) },
  }
}

/** Returns a selection region for each visible page, with the page's top-level layers. */
function selectionRegionsOf(nodes: NodeChange[]): ClipboardSelectionRegion[] {
  const pages = new Set(
    nodes.flatMap(({ type, guid, internalOnly }) =>
      type === 'CANVAS' && guid && !internalOnly ? [guidKey(guid)] : [],
    ),
  )
  const regions = new Map<GuidText, ClipboardSelectionRegion>()
  for (const { guid, parentIndex, phase } of nodes) {
    const parent = parentIndex && guidKey(parentIndex.guid)
    if (!guid || !parent || phase === 'REMOVED' || !pages.has(parent)) continue
    const region = regions.get(parent)
    if (region) region.nodes!.push(guid)
    else
      regions.set(parent, {
        parent: parentIndex.guid,
        nodes: [guid],
        enclosingFrameOffset: { x: 0, y: 0 },
      })
  }
  return [...regions.values()]
}
