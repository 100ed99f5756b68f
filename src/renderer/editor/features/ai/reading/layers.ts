import type { NodeRecord } from '../../../../../../engine/index.ts'
import { toolType } from '../../../../../shared/agents/schema/layers/types.ts'
import { isComponentSet, isInstance } from '../../../../../shared/document/kinds.ts'
import type { EditorController } from '../../../controller/controller.ts'

export interface Font {
  family: string
  style: string
}

/** A layer as models are told of it, with all that lies in it. */
export interface LayerInfo {
  id: string
  type: string
  name: string
  hidden: boolean
  /** Its opacity is 0. */
  transparent: boolean
  locked: boolean
  width: number
  height: number
  /** Of texts; `autoRename`: the name still follows the characters. */
  text?: string
  autoRename?: boolean
  font?: Font
  runFonts?: Font[]
  imageFill: boolean
  /** Of instances: their component's. */
  mainName?: string
  /** Its name says the values that it stands for. */
  isVariant: boolean
  inInstance: boolean
  /** The layer right on the page that it lies in, or is; null when it lies nowhere. */
  top: string | null
  /** From below `top` down to it. */
  path: string
  /** Topmost first. */
  children: LayerInfo[]
}

export interface LayerPlace {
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
const DEEPEST = 200

/** Equal places in two copies have equal steps: a name, and which one of that name it is. */
function pathSteps(names: readonly string[]): string[] {
  const counts = new Map<string, number>()
  return names.map((name) => {
    const before = counts.get(name) ?? 0
    counts.set(name, before + 1)
    return `${name}#${before}`
  })
}

/** Where a layer lies, counted from the one right on the page. */
export function placeOf({ engine }: Editor, id: string): LayerPlace {
  const path: string[] = []
  let inInstance = false
  let current = engine.readNode(id, { fields: ['name', 'parentIndex'] })
  for (let level = 0; current && level < DEEPEST; level++) {
    const parent = engine.readNode(current.parentIndex?.guid ?? '', {
      fields: ['name', 'parentIndex'],
      childIds: true,
    })
    if (!parent) break
    if (parent.type === 'CANVAS') return { top: current.guid, path, inInstance }
    inInstance ||= isInstance(parent)
    const ids = (parent.childIds ?? []).toReversed()
    const names = new Map(engine.readNodes(ids, { fields: ['name'] }).map((node) => [node.guid, node.name]))
    path.unshift(pathSteps(ids.map((each) => names.get(each) ?? ''))[ids.indexOf(current.guid)] ?? '')
    current = parent
  }
  return { top: null, path: [], inInstance }
}

const fontOf = (font: { family?: string; style?: string } | undefined): Font | undefined =>
  font?.family ? { family: font.family, style: font.style || 'Regular' } : undefined

/** The layers with all that lies in them; one that lies in another of them comes with that one alone. */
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
  const infoOf = (node: NodeRecord, place: LayerPlace, isVariant: boolean): LayerInfo => {
    const { textData, fillPaints = [], size } = node
    const inside = (node.childIds ?? []).toReversed().flatMap((id) => nodes.get(id) ?? [])
    const steps = pathSteps(inside.map(({ name = '' }) => name))
    const font = fontOf(node.fontName)
    const runFonts = textData?.styleOverrideTable?.flatMap(({ fontName }) => fontOf(fontName) ?? []) ?? []
    return {
      id: node.guid,
      type: toolType(node),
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
      return infoOf(root, placeOf({ engine }, root.guid), isComponentSet(parent))
    })
}
