import type { NodeRecord } from '../../../../../../engine/index.ts'
import { layerTypeForAgents } from '../../../../../shared/agents/schema/layers/types.ts'
import { isComponentSet, isInstance } from '../../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../../controller/controller.ts'

export interface Font {
  family: string
  style: string
}

/** The properties of a layer that AI actions use, with all its children. */
export interface LayerInfo {
  id: string
  type: string
  name: string
  hidden: boolean
  /** Whether the layer's opacity is 0. */
  transparent: boolean
  locked: boolean
  width: number
  height: number
  /** The characters of a text layer. */
  text?: string
  /** Whether the name of a text layer still follows its characters. */
  autoRename?: boolean
  font?: Font
  runFonts?: Font[]
  imageFill: boolean
  /** For an instance, the name of its main component. */
  mainName?: string
  /** Whether the layer is a variant, whose name consists of its property values. */
  isVariant: boolean
  inInstance: boolean
  /**
   * Id of the top-level layer that contains this layer, or of the layer itself if it is directly on the page. Null if
   * it isn't on any page.
   */
  top: string | null
  /** The names of all layers that lead from the top-level layer to this one. Copies of a layer have the same path. */
  path: string
  /** The child layers, topmost first. */
  children: LayerInfo[]
}

export interface LayerPosition {
  top: string | null
  path: string[]
  inInstance: boolean
}

type Engine = EditorController['engine']
type Editor = { engine: Engine }

const FIELDS = [
  ...['name', 'visible', 'opacity', 'locked', 'size', 'fillPaints', 'resizeToFit', 'isStateGroup'],
  ...['textData', 'autoRename', 'fontName', 'symbolData', 'overriddenSymbolID', 'parentIndex'],
]
const MAX_DEPTH = 200

/**
 * Adds to each name how many earlier names are equal, such as "Icon#1" for the second icon. The children of a layer and
 * of its copy therefore get the same unique names.
 */
function makeNamesUnique(names: readonly string[]): string[] {
  const counts = new Map<string, number>()
  return names.map((name) => {
    const before = counts.get(name) ?? 0
    counts.set(name, before + 1)
    return `${name}#${before}`
  })
}

/** Returns the path of a layer below its top-level layer, and whether it is inside an instance. */
export function locateInLayerTree({ engine }: Editor, id: string): LayerPosition {
  const path: string[] = []
  let inInstance = false
  let current = engine.readNode(id, { fields: ['name', 'parentIndex'] })
  for (let level = 0; current && level < MAX_DEPTH; level++) {
    const parent = engine.readNode(current.parentIndex?.guid ?? '', {
      fields: ['name', 'parentIndex'],
      childIds: true,
    })
    if (!parent) break
    if (parent.type === 'CANVAS') return { top: current.guid, path, inInstance }
    inInstance ||= isInstance(parent)
    const ids = (parent.childIds ?? []).toReversed()
    const names = new Map(engine.readNodes(ids, { fields: ['name'] }).map((node) => [node.guid, node.name]))
    path.unshift(makeNamesUnique(ids.map((each) => names.get(each) ?? ''))[ids.indexOf(current.guid)] ?? '')
    current = parent
  }
  return { top: null, path: [], inInstance }
}

const fontOf = (font: { family?: string; style?: string } | undefined): Font | undefined =>
  font?.family ? { family: font.family, style: font.style || 'Regular' } : undefined

/**
 * Reads layers with all their children. A layer that is inside another layer of the list is returned only as part of
 * that layer.
 */
export function readLayers({ engine }: Editor, refs: readonly string[]): LayerInfo[] {
  const nodes = new Map<string, NodeRecord>()
  const mains = new Map<string, string>()
  const roots = refs.flatMap((ref) => {
    if (nodes.has(ref)) return []
    const read = engine.readNodes([ref], { fields: FIELDS, subtree: true, childIds: true })
    for (const node of read) nodes.set(node.guid, node)
    return read.slice(0, 1)
  })
  const mainName = (node: NodeRecord): string => {
    const id = node.overriddenSymbolID ?? node.symbolData?.symbolID
    if (!id) return ''
    const known = mains.get(id) ?? engine.readNode(id, { fields: ['name'] })?.name ?? ''
    mains.set(id, known)
    return known
  }
  const infoOf = (node: NodeRecord, place: LayerPosition, isVariant: boolean): LayerInfo => {
    const { textData, fillPaints = [], size } = node
    const inside = (node.childIds ?? []).toReversed().flatMap((id) => nodes.get(id) ?? [])
    const steps = makeNamesUnique(inside.map(({ name = '' }) => name))
    const font = fontOf(node.fontName)
    const runFonts = textData?.styleOverrideTable?.flatMap(({ fontName }) => fontOf(fontName) ?? []) ?? []
    return {
      id: node.guid,
      type: layerTypeForAgents(node),
      name: node.name ?? '',
      hidden: node.visible === false,
      transparent: node.opacity === 0,
      locked: node.locked === true,
      width: size?.x ?? 0,
      height: size?.y ?? 0,
      ...(node.type === 'TEXT' && {
        text: textData?.characters ?? '',
        autoRename: node.autoRename === true,
        ...(font && { font }),
        ...(runFonts.length > 0 && { runFonts }),
      }),
      imageFill: fillPaints.some(({ type, visible }) => type === 'IMAGE' && visible !== false),
      ...(isInstance(node) && { mainName: mainName(node) }),
      isVariant,
      inInstance: place.inInstance,
      top: place.top,
      path: place.path.join('/'),
      children: inside.map((child, i) =>
        infoOf(
          child,
          {
            top: place.top,
            path: [...place.path, steps[i]!],
            inInstance: place.inInstance || isInstance(node),
          },
          isComponentSet(node),
        ),
      ),
    }
  }
  return roots
    .filter(({ parentIndex }) => !nodes.has(parentIndex?.guid ?? ''))
    .map((root) => {
      const parent = engine.readNode(root.parentIndex?.guid ?? '', { fields: ['isStateGroup'] })
      return infoOf(root, locateInLayerTree({ engine }, root.guid), isComponentSet(parent))
    })
}
