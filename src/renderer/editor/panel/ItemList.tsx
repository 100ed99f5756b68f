import type { ReactNode } from 'react'
import { IconButton, type IconName, tooltipProps, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { moveItem, useReorder } from './reorder.ts'
import { type SelectableList, useRowSelectionProps } from './selected-rows.ts'
import './form.css'

interface Item {
  visible?: boolean
}

interface ItemRowsProps<Each> {
  /** The items from top to bottom. */
  items: readonly Each[]
  /**
   * An identifier for each item, which stays the same when the list changes. `useOpenItem` returns these identifiers.
   */
  names: readonly number[]
  /** Renders the part of a row that comes before its buttons. */
  main: (item: Each, row: number) => ReactNode
  removeLabel: string
  onToggle: (item: Each, row: number) => void
  onRemove: (item: Each, row: number) => void
  onMove: (from: number, to: number) => void
  /** Content below the rows. */
  children?: ReactNode
  /** The section to which the rows belong. Without it, rows can't be selected. */
  section?: SelectableList
  'data-paints'?: string
}

/** A list whose rows can be reordered, hidden and removed. */
export function ItemRows<Each extends Item>(props: ItemRowsProps<Each>) {
  const { items, names, main, removeLabel, onToggle, onRemove, onMove, children, section, ...marks } = props
  const t = useT()
  const ed = useEditor()
  // Deselect the rows when one of them is moved or removed, so that the next key press applies to the layer.
  const leaveRows = () => void (section && ed.ui.set({ propertyRows: null }))
  const reorder = useReorder((from, to) => {
    leaveRows()
    onMove(from, to)
  })
  const selectable = useRowSelectionProps(section, items.length)
  return (
    <div ref={reorder.container} className="panel-list" {...marks}>
      {items.map((item, row) => (
        <div
          // The key identifies the item, not its position. When the list changes, text that is being typed and open
          // popovers therefore stay with their item.
          key={names[row]}
          className="panel-item"
          data-reorder-row=""
          data-dim={item.visible === false ? '' : undefined}
          data-dragging={reorder.dragging === row ? '' : undefined}
          {...selectable(row)}
        >
          {main(item, row)}
          <span className="panel-item-actions">
            <IconButton
              icon={item.visible === false ? '24.hidden.small' : '24.eye.small'}
              label={t('Toggle visibility')}
              onClick={() => onToggle(item, row)}
            />
            <IconButton
              icon="24.minus.small"
              label={removeLabel}
              onClick={() => {
                leaveRows()
                onRemove(item, row)
              }}
            />
          </span>
          {items.length > 1 && <span className="panel-grip" {...reorder.grip(row)} />}
        </div>
      ))}
      {reorder.line !== null && <span className="panel-drop-line" style={{ top: reorder.line }} />}
      {children}
    </div>
  )
}

interface ItemListProps<Each> extends Pick<ItemRowsProps<Each>, 'data-paints' | 'section' | 'names'> {
  /** The items in the layer's own order, the lowest first. Null if the selected layers have different lists. */
  items: readonly Each[] | null
  main: (item: Each, index: number) => ReactNode
  /** What an item is called in buttons and undo steps. In English and lower case. */
  noun: string
  onWrite: (items: readonly Each[], undoLabel: string) => void
}

/** Lists the paints, effects or guides of the selected layers, the topmost first. */
export function ItemList<Each extends Item>({
  items,
  names,
  main,
  noun,
  onWrite,
  ...marks
}: ItemListProps<Each>) {
  const t = useT()
  if (!items) return <p className="panel-list-note">{t('Click + to replace mixed content')}</p>
  if (items.length === 0) return null
  const indexOf = (row: number) => items.length - 1 - row
  return (
    <ItemRows
      {...marks}
      items={items.toReversed()}
      names={names.toReversed()}
      main={(item, row) => main(item, indexOf(row))}
      removeLabel={t(`Remove ${noun}`)}
      onToggle={(item, row) =>
        onWrite(
          items.with(indexOf(row), { ...item, visible: item.visible === false }),
          noun.charAt(0).toUpperCase() + noun.slice(1),
        )
      }
      onRemove={(_, row) => onWrite(items.toSpliced(indexOf(row), 1), `Remove ${noun}`)}
      onMove={(from, to) => onWrite(moveItem(items, indexOf(from), indexOf(to)), `Reorder ${noun}s`)}
    />
  )
}

interface SettingsItemProps {
  icon: IconName
  /** The label of the button with the icon. */
  label: string
  /** The label of the button with the name, in case its text alone isn't clear. */
  nameLabel?: string
  /** A tooltip with the full text, in case the row is too narrow for it. */
  tooltip?: string
  open: boolean
  onToggle: (anchor: Element) => void
  children: ReactNode
}

/** The icon and the name of an item. Both are buttons that open its settings. */
export const ItemSettingsButtons = ({
  icon,
  label,
  nameLabel,
  tooltip,
  open,
  onToggle,
  children,
}: SettingsItemProps) => (
  <span className="panel-item-main">
    <IconButton
      icon={icon}
      label={label}
      aria-expanded={open}
      onClick={(event) => onToggle(event.currentTarget)}
    />
    <button
      type="button"
      className="panel-item-name"
      aria-label={nameLabel}
      {...(tooltip && tooltipProps(tooltip))}
      onClick={({ currentTarget }) => onToggle(currentTarget.previousElementSibling ?? currentTarget)}
    >
      {children}
    </button>
  </span>
)
