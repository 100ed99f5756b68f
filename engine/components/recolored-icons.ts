import { findOverride, pathKey } from '../../src/shared/components/overrides.ts'
import { deepEqual } from '../../src/shared/document/index.ts'
import { isShape } from '../../src/shared/document/layer-kinds.ts'
import { type GUID, type NodeChange, type Paint, parseGuid } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Write } from '../steps/write.ts'
import { findLayerByPath } from './inner-layer.ts'
import type { ComponentData } from './main-components.ts'
import { contentOf } from './property-values.ts'
import { writeOverrides } from './write-overrides.ts'

type Fields = Partial<NodeChange>

const PAINT_FIELDS = [
  ['fillPaints', 'styleIdForFill'],
  ['strokePaints', 'styleIdForStrokeFill'],
] as const

interface RecoloredIcon {
  /** The path from the outermost instance to the icon. Empty if that instance is the icon. */
  path: readonly GUID[]
  main: ComponentData
  colors: Fields
}

/**
 * Returns the vector shapes of an icon with their keys. Returns null if the component contains anything but shapes and
 * frames, and so isn't an icon.
 */
function iconShapes({ layersByKey }: ComponentData): [key: string, path: DocNode][] | null {
  const paths: [string, DocNode][] = []
  for (const [key, node] of layersByKey) {
    const isWhole = node.type === 'BOOLEAN_OPERATION' || isShape(node.type)
    if (isWhole && node.parent?.type !== 'BOOLEAN_OPERATION') paths.push([key, node])
    else if (!isWhole && node.type !== 'FRAME') return null
  }
  return paths
}

const isPainted = (paints: readonly Paint[]) => paints.some(({ visible }) => visible !== false)

/**
 * Finds icons in an instance whose shapes were all overridden with the same colour. The instance can be an icon itself.
 */
export function findRecoloredIcons(instance: DocNode): RecoloredIcon[] {
  const { symbolData } = instance.rec
  const holders = new Map<string, readonly GUID[]>()
  for (const { guidPath, fillPaints, strokePaints } of symbolData?.symbolOverrides ?? []) {
    const path = guidPath?.guids?.slice(0, -1) ?? []
    if (fillPaints || strokePaints) holders.set(pathKey(path), path)
  }
  return [...holders.values()].flatMap((path) => {
    const holder = path.length ? findLayerByPath(instance, path) : instance
    const main = holder && contentOf(holder)?.main
    const paths = main && iconShapes(main)
    if (!paths) return []
    const colors: Fields = {}
    for (const [field, style] of PAINT_FIELDS) {
      const [first, ...others] = paths
        .filter(([, node]) => isPainted(node.get(field)))
        .map(([key]) => findOverride(symbolData, [...path.map((step) => pathKey([step])), key]) ?? {})
      const isAlike = (each: Fields) => deepEqual([each[field], each[style]], [first![field], first![style]])
      if (first?.[field] && others.every(isAlike)) {
        colors[field] = first[field]
        if (first[style]) colors[style] = first[style]
      }
    }
    return Object.keys(colors).length ? { path, main, colors } : []
  })
}

/**
 * Applies the colour of a recoloured icon to the icon that has replaced it. All shapes of the new icon get the colour,
 * even if it has more of them.
 */
export function recolorSwappedIcon(write: Write, instance: DocNode, { path, main, colors }: RecoloredIcon) {
  const holder = path.length ? findLayerByPath(instance, path) : instance
  const now = holder && contentOf(holder)?.main
  if (!now || now === main) return
  for (const [key, node] of iconShapes(now) ?? []) {
    const layer = findLayerByPath(instance, [...path, parseGuid(key)])
    const own: Fields = {}
    for (const [field, style] of PAINT_FIELDS)
      if (colors[field] && isPainted(node.get(field)))
        Object.assign(own, { [field]: colors[field], ...(colors[style] && { [style]: colors[style] }) })
    if (layer && Object.keys(own).length) writeOverrides(write, layer, own)
  }
}
