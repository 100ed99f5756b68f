import type { LayerInfo } from './layers.ts'

/** Default names that tools, commands and imports give to layers. A number or "copy" may follow. */
const DEFAULT_NAMES = [
  ...['Frame', 'Group', 'Section', 'Slice', 'Component', 'Component set', 'Instance', 'Slot', 'Layer'],
  ...['Rectangle', 'Ellipse', 'Polygon', 'Star', 'Line', 'Arrow', 'Vector', 'Vectorized', 'Text', 'Image'],
  ...['Union', 'Subtract', 'Intersect', 'Exclude', 'Mask group', 'Clip path group', 'Repeat', 'Görsel'],
]
const DEFAULT_NAME_PATTERN = new RegExp(`^(${DEFAULT_NAMES.join('|')})( ?\\d+)?( copy( \\d+)?)*$`, 'iu')

/** Whether a layer still has its default name. An instance with the name of its component counts as named. */
const hasDefaultName = ({ name, autoRename, mainName }: LayerInfo): boolean =>
  autoRename === true || name.trim() === '' || (DEFAULT_NAME_PATTERN.test(name.trim()) && name !== mainName)

/** Whether a layer can be renamed. Variants can't, because their names contain their property values. */
const isRenamable = ({ isVariant }: LayerInfo): boolean => !isVariant

/**
 * Returns the layers that should get a new name. With `includeNamed`, layers that already have a chosen name are
 * included.
 */
export function findLayersToRename(roots: readonly LayerInfo[], includeNamed = false): LayerInfo[] {
  return roots.flatMap((layer) => {
    const { hidden, transparent, locked, inInstance, type, children } = layer
    if (hidden || transparent || locked || inInstance) return []
    const own = isRenamable(layer) && (includeNamed || hasDefaultName(layer)) ? [layer] : []
    return type === 'INSTANCE' ? own : [...own, ...findLayersToRename(children, includeNamed)]
  })
}

/**
 * Groups layers that are in the same position of different top-level layers, such as copies of a card. A model is asked
 * only for the name of the first one, and all others get the same name.
 */
export function groupCorrespondingLayers(candidates: readonly LayerInfo[]): LayerInfo[][] {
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

export const countVisibleLayers = (roots: readonly LayerInfo[]): number =>
  roots.reduce(
    (sum, { hidden, transparent, children }) =>
      sum + (hidden || transparent ? 0 : 1) + countVisibleLayers(children),
    0,
  )
