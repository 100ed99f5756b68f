import type { LayerInfo } from './layers.ts'

/** What tools, commands and imports call layers, with a number or "copy" after it or not. */
const GIVEN = [
  ...['Frame', 'Group', 'Section', 'Slice', 'Component', 'Component set', 'Instance', 'Slot', 'Layer'],
  ...['Rectangle', 'Ellipse', 'Polygon', 'Star', 'Line', 'Arrow', 'Vector', 'Vectorized', 'Text', 'Image'],
  ...['Union', 'Subtract', 'Intersect', 'Exclude', 'Mask group', 'Clip path group', 'Repeat', 'Görsel'],
]
const GIVEN_NAME = new RegExp(`^(${GIVEN.join('|')})( ?\\d+)?( copy( \\d+)?)*$`, 'iu')

/** Nobody chose the name. An instance that is called like its component goes by it. */
const hasDefaultName = ({ name, autoRename, mainName }: LayerInfo): boolean =>
  autoRename === true || name.trim() === '' || (GIVEN_NAME.test(name.trim()) && name !== mainName)

/** Variants' names are their values. */
const renamable = ({ isVariant }: LayerInfo): boolean => !isVariant

/** The layers that want a name; `anyway`: also those that have one. */
export function renameCandidates(roots: readonly LayerInfo[], anyway = false): LayerInfo[] {
  return roots.flatMap((layer) => {
    const { hidden, transparent, locked, inInstance, type, children } = layer
    if (hidden || transparent || locked || inInstance) return []
    const own = renamable(layer) && (anyway || hasDefaultName(layer)) ? [layer] : []
    return type === 'INSTANCE' ? own : [...own, ...renameCandidates(children, anyway)]
  })
}

/** Copies under different layers of the page share a name: the first of each group is asked about. */
export function matchGroups(candidates: readonly LayerInfo[]): LayerInfo[][] {
  const groups: LayerInfo[][] = []
  const byPlace = new Map<string, LayerInfo[]>()
  for (const layer of candidates) {
    const key = layer.top && layer.path && `${layer.path}\n${layer.type}`
    const known = key ? byPlace.get(key) : undefined
    if (known && !known.some(({ top }) => top === layer.top)) {
      known.push(layer)
      continue
    }
    const group = [layer]
    groups.push(group)
    if (key && !known) byPlace.set(key, group)
  }
  return groups
}

/** How many layers people see of the trees. */
export const countShown = (roots: readonly LayerInfo[]): number =>
  roots.reduce(
    (sum, { hidden, transparent, children }) => sum + (hidden || transparent ? 0 : 1) + countShown(children),
    0,
  )
