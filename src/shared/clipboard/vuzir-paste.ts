// A copy made in the other program, made ready for a document that has none of what stayed there.
import { type MapHook, mapValue } from '../document/values.ts'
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
  /** Instances that became frames, since their component didn't come along. */
  detached: number
  /** Hashes of the pictures painted with, whose bytes no clipboard carries. */
  images: string[]
  /** The file over there that was copied from. */
  fileKey?: string
}

/** Before the other program's file keys, so that none passes for one of ours. */
export const VUZIR_FILE_KEY_PREFIX = 'vuzir:'

/** What tells an asset of a library over there; here it is a new one. */
const IDENTITY_FIELDS: ReadonlySet<string> = new Set([...ASSET_BOOKKEEPING, 'sourceLibraryKey', 'editInfo'])
const OF_INSTANCES: ReadonlySet<string> = new Set([
  'symbolData',
  'componentPropAssignments',
  'derivedSymbolData',
  'overriddenSymbolID',
])
const VISITED: ReadonlySet<string> = new Set(['Paint', 'Hyperlink'])

const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
const without = (node: NodeChange, names: ReadonlySet<string>): NodeChange =>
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

  const visit: MapHook = (def, value) => {
    if (def === 'Hyperlink') {
      const target = value.guid as NodeChange['guid']
      // the layer stayed over there, and its id may be another layer's here
      return target && !copied.has(guidKey(target)) ? undefined : value
    }
    const { imageThumbnail, ...paint } = value as Paint
    if (paint.type !== 'IMAGE') return value
    if (paint.image?.hash?.length) images.add(hex(paint.image.hash))
    return imageThumbnail ? paint : value
  }
  const nodeChanges = source.map((change) => {
    let node = without(change, IDENTITY_FIELDS)
    const main = node.symbolData?.symbolID
    if (node.type === 'INSTANCE' && !(main && mains.has(guidKey(main)))) {
      node = { ...without(node, OF_INSTANCES), type: 'FRAME' }
      detached++
    }
    return mapValue(MODEL, 'NodeChange', node, VISITED, visit) as NodeChange
  })

  const regions = (message.clipboardSelectionRegions ?? []).filter(
    ({ parent, nodes }) => parent && nodes?.length,
  )
  const fileKey = meta?.fileKey || message.pasteFileKey || undefined
  return {
    message: {
      ...message,
      nodeChanges,
      clipboardSelectionRegions: regions.length > 0 ? regions : regionsOf(nodeChanges),
      pasteFileKey: `${VUZIR_FILE_KEY_PREFIX}${message.pasteFileKey || meta?.fileKey || 'clipboard'}`,
      isCut: false,
    },
    report: { detached, images: [...images], ...(fileKey && { fileKey }) },
  }
}

/** One for each page that people see, with what lies on it. */
function regionsOf(nodes: NodeChange[]): ClipboardSelectionRegion[] {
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
