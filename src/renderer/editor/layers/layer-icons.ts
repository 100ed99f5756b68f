import { isAutoLayoutMode, isRectangle } from '../../../shared/document/layer-kinds.ts'
import type { IconName } from '../../design/index.ts'
import type { LayerDetails, LayerRow, LayerTree } from '../controller/layer-tree.ts'

/** How the list of layers shows each type of layer: its icon, name, shape and colour. */

export type LayerRowDetails = Pick<LayerRow, 'type'> &
  Partial<Pick<LayerRow, 'group' | 'stateGroup'>> &
  Partial<LayerDetails>

/** Returns a layer's row in the layer tree together with its details, or null if there is no such layer. */
export function rowWithDetails(tree: LayerTree, id: string | null | undefined): LayerRowDetails | null {
  const row = id ? tree.nodes.get(id) : undefined
  return row ? { ...row, ...tree.details.of(row.id) } : null
}

const isComponentSetRow = (parent: LayerRowDetails | null | undefined) =>
  parent?.type === 'FRAME' && parent.stateGroup === true

type IconAndType = [icon: IconName, kind: string]

const BY_TYPE: ReadonlyMap<string, IconAndType> = new Map<string, IconAndType>([
  ['SECTION', ['16.section', 'Section']],
  ['TRANSFORM', ['16.repeat', 'Transform group']],
  ['TEXT_PATH', ['16.text-path', 'Text on path']],
  ['ELLIPSE', ['16.ellipse', 'Ellipse']],
  ['TEXT', ['16.text', 'Text']],
  ['LINE', ['16.line', 'Line']],
  ['VECTOR', ['16.vector', 'Vector']],
  ['STAR', ['16.star', 'Star']],
  ['REGULAR_POLYGON', ['16.polygon', 'Polygon']],
  ['INSTANCE', ['16.instance', 'Instance']],
])
const BY_BOOLEAN_OPERATION: ReadonlyMap<string | undefined, IconAndType> = new Map<string, IconAndType>([
  ['SUBTRACT', ['16.boolean.subtract', 'Subtract']],
  ['INTERSECT', ['16.boolean.intersect', 'Intersect']],
  ['XOR', ['16.boolean.exclude', 'Exclude']],
])
const MEDIA = { VIDEO: ['16.play', 'Video'], IMAGE: ['16.image', 'Image'] } as const satisfies Record<
  string,
  IconAndType
>

function frameIcon({ slot, stackMode, stackWrap }: LayerRowDetails): IconName {
  if (slot) return '16.slot'
  if (stackMode === 'HORIZONTAL')
    return stackWrap === 'WRAP' ? '16.autolayout.wrap' : '16.autolayout.horizontal'
  if (stackMode === 'VERTICAL') return '16.autolayout.vertical'
  return stackMode === 'GRID' ? '16.autolayout.grid' : '16.frame'
}

const frameKind = ({ slot, stackMode }: LayerRowDetails) =>
  slot ? 'Slot' : isAutoLayoutMode(stackMode) ? 'Auto layout' : 'Frame'

function iconAndTypeOf(row: LayerRowDetails, parent?: LayerRowDetails | null): IconAndType {
  if (row.mask) return ['16.mask', 'Mask']
  if (row.group) return ['16.group', 'Group']
  if (row.stateGroup) return ['16.component', 'Component']
  if (row.type === 'FRAME') return [frameIcon(row), frameKind(row)]
  if (row.type === 'BOOLEAN_OPERATION')
    return BY_BOOLEAN_OPERATION.get(row.booleanOperation) ?? ['16.boolean.union', 'Union']
  if (row.type === 'SYMBOL')
    return isComponentSetRow(parent) ? ['16.variant', 'Variant'] : ['16.component', 'Component']
  const known = BY_TYPE.get(row.type)
  if (known) return known
  const [icon, kind] = row.media ? MEDIA[row.media] : (['16.rectangle', 'Rectangle'] as const)
  return [isRectangle(row.type) ? icon : '16.rectangle', kind]
}

export const editorLayerIcon = (row: LayerRowDetails, parent?: LayerRowDetails | null): IconName =>
  iconAndTypeOf(row, parent)[0]

/** Returns the English name of a layer's type. Translate it with `t` before showing it. */
export const layerTypeName = (row: LayerRowDetails, parent?: LayerRowDetails | null): string =>
  iconAndTypeOf(row, parent)[1]

/**
 * Returns the shape of a plain rectangle or ellipse, which the list of layers draws instead of an icon. Undefined for
 * other layers.
 */
export function layerIconShape(
  row: LayerRowDetails,
): { kind: 'ellipse' | 'rectangle'; aspect: number } | undefined {
  if (row.mask || !row.aspect) return undefined
  if (row.type === 'ELLIPSE') return { kind: 'ellipse', aspect: row.aspect }
  return isRectangle(row.type) && !row.media ? { kind: 'rectangle', aspect: row.aspect } : undefined
}

/** Returns the colours of a layer's row. Components, instances and the layers inside instances stand out. */
export const layerRowColors = (row: LayerRow) =>
  ({
    kind:
      row.type === 'SYMBOL' || row.stateGroup
        ? 'component'
        : row.type === 'INSTANCE'
          ? 'instance'
          : 'default',
    tone: row.derived ? 'component' : 'default',
  }) as const

/** Whether a layer's name is bold, as it is for frames, sections and components directly on the page. */
export const isBoldRow = ({ type, group }: LayerRow, depth: number) =>
  depth === 0 && ((type === 'FRAME' && !group) || type === 'SECTION' || type === 'SYMBOL')
