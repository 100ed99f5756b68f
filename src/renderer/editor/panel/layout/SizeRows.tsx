import { type ReactNode, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isSizedByContent } from '../../../../shared/document/layer-kinds.ts'
import { type Axis, changeSizeLimit, type Sizing, sizingOf } from '../../../../shared/geometry/sizing.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import type { VariableField as FieldName } from '../../../../shared/schema/index.ts'
import {
  formatNumber,
  Icon,
  IconButton,
  type IconName,
  MenuButton,
  type MenuEntry,
  type Mixed,
  NumericInput,
  PropertyRow,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { idsKey, useEditor } from '../../controller/hooks.ts'
import {
  createNumberFieldHandlers,
  editLayers,
  type FieldHandlers,
  type Fields,
  finalChange,
  writeLayerFields,
} from '../handlers.ts'
import { parentLayerOf } from '../hooks.ts'
import { commonNumber, commonValue, idsOf, mixedNumber, roundForPanel } from '../mixed.ts'
import type { ShownFields } from '../shown-fields.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import {
  applySizing,
  canFill,
  canHug,
  canSetSize,
  fieldsWithoutLimits,
  hasSizeLimits,
  hasSizingMenu,
  resizeGroupOrGetFields,
  scaleLayerTo,
  sizeFieldLabels,
  sizeLimitOf,
} from './resize.ts'

interface RowProps {
  nodes: readonly NodeRecord[]
  parents: readonly (NodeRecord | null)[]
}

const ICON_WORD = { x: 'width', y: 'height' } as const
const sizingIcon = (axis: Axis, kind: 'fixed' | 'hug' | 'fill' | 'min' | 'max') =>
  `24.al.${ICON_WORD[axis]}-${kind}` as IconName

const commonSize = (nodes: readonly NodeRecord[], axis: Axis): number | Mixed | null =>
  commonNumber(nodes, (node) => roundForPanel(node.size?.[axis] ?? 0))
const commonSizing = ({ nodes, parents }: RowProps, axis: Axis): Sizing | Mixed | null =>
  commonValue(nodes, (node, at) => sizingOf(node, parents[at], axis))

/**
 * Returns the menu entries for how layers are sized on an axis: fixed, hug contents or fill container. Sizings that no
 * layer supports are left out.
 */
function sizingMenuEntries(props: RowProps, axis: Axis, t: ReturnType<typeof useT>): MenuEntry[] {
  const { nodes, parents } = props
  const size = commonSize(nodes, axis)
  const sizing = commonSizing(props, axis)
  const hug = nodes.map(canHug)
  const fill = nodes.map((node, at) => canFill(node, parents[at] ?? null))
  const value = typeof size === 'number' ? formatNumber(size) : null
  const fixed = {
    x: value === null ? t('Fixed width') : t('Fixed width ({value})', { value }),
    y: value === null ? t('Fixed height') : t('Fixed height ({value})', { value }),
  }
  const entry = (
    mode: Sizing,
    label: string,
    kind: 'fixed' | 'hug' | 'fill',
    disabled = false,
  ): MenuEntry => ({
    id: mode,
    label,
    icon: sizingIcon(axis, kind),
    checked: sizing === mode,
    disabled,
  })
  return [
    entry('FIXED', fixed[axis], 'fixed'),
    ...(hug.some(Boolean) ? [entry('HUG', t('Hug contents'), 'hug', !hug.every(Boolean))] : []),
    ...(fill.some(Boolean) ? [entry('FILL', t('Fill container'), 'fill', !fill.every(Boolean))] : []),
  ]
}

interface DimensionsProps extends RowProps {
  onLimit: (axis: Axis) => void
}

function createSizeHandlers(ed: EditorController, nodes: readonly NodeRecord[], axis: Axis): FieldHandlers {
  const handlers = createNumberFieldHandlers(
    ed,
    axis === 'x' ? 'Width' : 'Height',
    idsOf(nodes),
    (node) => node.size?.[axis] ?? 0,
    (node, value, start) =>
      ed.store.tool === 'SCALE'
        ? scaleLayerTo(ed, node, axis, value)
        : resizeGroupOrGetFields(ed, node, parentLayerOf(ed, node), axis, value, start),
    (value) => Math.max(0.01, value),
  )
  // Resizing a group, or any layer with the Scale tool, also resizes the layers inside. Restore the original layers
  // before each new value of a drag, so that these changes don't add up.
  const restoreOriginalLayers = () => {
    if (ed.store.tool === 'SCALE' || nodes.some(isSizedByContent)) ed.cancelEdit()
  }
  return {
    ...handlers,
    onChange(value, info) {
      restoreOriginalLayers()
      handlers.onChange(value, info)
    },
    onScrubBy(offset, info) {
      restoreOriginalLayers()
      handlers.onScrubBy(offset, info)
    },
  }
}

/**
 * Maximum length of a size and the word after it, for example "80" and "Hug". If they are longer, an icon replaces the
 * word, because the field is too narrow.
 */
const MAX_LABEL_LENGTH = 6

/**
 * Fields for the width and height, each with a menu for how the size is determined: fixed, hug contents or fill
 * container.
 */
export function DimensionsRow({ nodes, parents, onLimit }: DimensionsProps) {
  const t = useT()
  const ed = useEditor()
  const labels = sizeFieldLabels(nodes, parents)
  const menu = hasSizingMenu(nodes, parents)
  const [binding, setBinding] = useState<Axis | null>(null)
  const closed = nodes.some((node, at) => !canSetSize(node, parents[at] ?? null))
  // a group is always as large as its contents, so binding its size to a variable would have no effect
  const takesVariable = !nodes.some(isSizedByContent)
  const resizable = () => nodes.every((node, at) => canHug(node) || canFill(node, parents[at] ?? null))
  const field = (axis: Axis) => {
    const sizing = commonSizing({ nodes, parents }, axis)
    const size = commonSize(nodes, axis)
    const word = sizing === 'HUG' ? t('Hug') : sizing === 'FILL' ? tx('sizing', 'Fill') : null
    return (
      <VariableBindableField
        key={axis}
        nodes={nodes}
        fields={[axis === 'x' ? 'WIDTH' : 'HEIGHT']}
        prefix={axis === 'x' ? 'W' : 'H'}
        disabled={!takesVariable}
        button={!menu}
        open={binding === axis}
        onOpenChange={(anchor) => anchor || setBinding(null)}
      >
        <NumericInput
          className="size-field"
          label={t(labels[axis])}
          prefix={axis === 'x' ? 'W' : 'H'}
          min={0}
          disabled={closed || (axis === 'y' && nodes.every(({ type }) => type === 'LINE'))}
          value={size}
          {...createSizeHandlers(ed, nodes, axis)}
        />
        {menu && (
          <SizingMenu
            axis={axis}
            face={
              word &&
              (typeof size === 'number' ? formatNumber(size) : t('Mixed')).length + word.length >
                MAX_LABEL_LENGTH ? (
                <Icon name={sizingIcon(axis, sizing === 'HUG' ? 'hug' : 'fill')} label={word} />
              ) : (
                <>
                  {word && <span>{word}</span>}
                  <Icon name="16.chevron.down.small" />
                </>
              )
            }
            entries={() => [
              ...sizingMenuEntries({ nodes, parents }, axis, t),
              ...(takesVariable || resizable() ? (['-'] as const) : []),
              ...(resizable()
                ? [
                    {
                      id: 'limits',
                      label: axis === 'x' ? t('Min and max width') : t('Min and max height'),
                      icon: sizingIcon(axis, 'min'),
                    },
                  ]
                : []),
              ...(takesVariable
                ? [{ id: 'variable', label: t('Apply variable…'), icon: '24.variable.small' } as const]
                : []),
            ]}
            onPick={(id) => {
              if (id === 'limits') onLimit(axis)
              else if (id === 'variable') setBinding(axis)
              else applySizing(ed, nodes, parents, axis, id as Sizing)
            }}
          />
        )}
      </VariableBindableField>
    )
  }
  return (
    <PropertyRow label={t(labels.row)} action={<ProportionsToggle nodes={nodes} />}>
      <span className="design-cell size-cell">{field('x')}</span>
      <span className="design-cell size-cell">{field('y')}</span>
    </PropertyRow>
  )
}
DimensionsRow.shows = {
  size: [(nodes) => commonSize(nodes, 'x'), (nodes) => commonSize(nodes, 'y')],
} satisfies ShownFields

interface SizingMenuProps {
  axis: Axis
  /** Content of the menu's button: how the layer is sized, or only an arrow if the size is fixed. */
  face: ReactNode
  entries: () => readonly MenuEntry[]
  onPick: (id: string) => void
}

function SizingMenu({ axis, face, entries, onPick }: SizingMenuProps) {
  const t = useT()
  const ed = useEditor()
  return (
    <MenuButton
      className="size-menu"
      label={axis === 'x' ? t('Horizontal resizing') : t('Vertical resizing')}
      overField=".size-cell"
      entries={entries}
      onSelect={(id) => {
        onPick(id)
        ed.focusCanvas()
      }}
    >
      {face}
    </MenuButton>
  )
}

function ProportionsToggle({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  return (
    <ToggleIconButton
      icon="24.aspect"
      label={t('Constrain proportions')}
      pressed={commonValue(nodes, (node) => node.proportionsConstrained === true) ?? false}
      onPressedChange={(on) =>
        ed.setProps(idsOf(nodes), { proportionsConstrained: on }, 'Constrain proportions')
      }
    />
  )
}

// ---------------------------------------------------------------- min and max

/**
 * Returns the axes for which the panel shows the min and max size. These are the axes on which a layer has a limit, and
 * those for which `open` was called while the same layers were selected.
 */
export function useAxesWithLimits(nodes: readonly NodeRecord[]): {
  axes: Axis[]
  open: (axis: Axis) => void
} {
  const key = idsKey(idsOf(nodes))
  const [opened, setOpened] = useState<{ key: string; axes: readonly Axis[] }>({ key, axes: [] })
  const added = opened.key === key ? opened.axes : []
  const axes = (['x', 'y'] as const).filter(
    (axis) => added.includes(axis) || nodes.some((node) => hasSizeLimits(node, axis)),
  )
  return { axes, open: (axis) => setOpened({ key, axes: [...added, axis] }) }
}

interface LimitSpec {
  which: 'min' | 'max'
  label: string
  placeholder: string
  bound: FieldName
}
const LIMIT_FIELDS: Record<Axis, readonly LimitSpec[]> = {
  x: [
    { which: 'min', label: 'Min width', placeholder: 'Min W', bound: 'MIN_WIDTH' },
    { which: 'max', label: 'Max width', placeholder: 'Max W', bound: 'MAX_WIDTH' },
  ],
  y: [
    { which: 'min', label: 'Min height', placeholder: 'Min H', bound: 'MIN_HEIGHT' },
    { which: 'max', label: 'Max height', placeholder: 'Max H', bound: 'MAX_HEIGHT' },
  ],
}

export function SizeLimitRow({ axis, nodes }: { axis: Axis; nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const remove = axis === 'x' ? 'Remove min and max width' : 'Remove min and max height'
  return (
    <PropertyRow
      label={axis === 'x' ? t('Min and max width') : t('Min and max height')}
      action={
        <IconButton
          icon="24.minus.small"
          tone="secondary"
          label={t(remove)}
          onClick={() =>
            ed.batch(remove, () =>
              writeLayerFields(ed, refs, (node) => ({ ...fieldsWithoutLimits(node, axis) })),
            )
          }
        />
      }
    >
      {LIMIT_FIELDS[axis].map(({ which, label, placeholder, bound }) => {
        const limits = nodes.map((node) => sizeLimitOf(node, which, axis))
        const none = limits.every((limit) => limit === null)
        const set = (node: NodeRecord, value: number | null, start = node): Fields => {
          const fields = changeSizeLimit(start, which, axis, value)
          if (!canSetSize(node, parentLayerOf(ed, node))) return { [`${which}Size`]: fields[`${which}Size`] }
          // an earlier value of the same drag may have resized the layer, so restore its original size
          const shrunk = node.size?.[axis] !== start.size?.[axis]
          return shrunk ? { size: start.size, ...fields } : { ...fields }
        }
        return (
          <VariableBindableField key={which} nodes={nodes} fields={[bound]} prefix={sizingIcon(axis, which)}>
            <NumericInput
              label={t(label)}
              placeholder={t(placeholder)}
              prefix={sizingIcon(axis, which)}
              min={0}
              value={none ? null : mixedNumber(limits.map((limit) => limit ?? 0))}
              {...createNumberFieldHandlers(
                ed,
                label,
                refs,
                // If no limit is set, arrow keys and dragging start from a value that has no effect: 0 for the min
                // size, and the layer's current size for the max size.
                (node) => sizeLimitOf(node, which, axis) ?? (which === 'min' ? 0 : (node.size?.[axis] ?? 0)),
                set,
              )}
              onClear={() => void editLayers(ed, label, finalChange('type'), refs, (node) => set(node, null))}
            />
          </VariableBindableField>
        )
      })}
    </PropertyRow>
  )
}
