import { type ReactNode, useState } from 'react'
import { IconButton, type IconName, tooltipProps, useT } from '../../design/index.ts'
import { keyOf, useEditor } from '../controller/hooks.ts'
import { moved, useReorder } from './reorder.ts'
import { type RowsOf, useRowSelection } from './selected-rows.ts'
import './form.css'

interface Item {
  visible?: boolean
}

interface RowsProps<Each> {
  /** From the top. */
  items: readonly Each[]
  /** What stands before a row's buttons. */
  main: (item: Each, row: number) => ReactNode
  removeLabel: string
  onToggle: (item: Each, row: number) => void
  onRemove: (item: Each, row: number) => void
  onMove: (from: number, to: number) => void
  /** Below the rows. */
  children?: ReactNode
  /** Whose rows these are, where they can be selected. */
  section?: RowsOf
  'data-paints'?: string
}

/** Rows that are dragged into another order, hidden and removed. */
export function ItemRows<Each extends Item>(props: RowsProps<Each>) {
  const { items, main, removeLabel, onToggle, onRemove, onMove, children, section, ...marks } = props
  const t = useT()
  const reorder = useReorder(onMove)
  const selectable = useRowSelection(section, items.length)
  return (
    <div ref={reorder.container} className="panel-list" {...marks}>
      {items.map((item, row) => (
        <div
          // counted from the bottom: a row added on top leaves the others, and what is anchored to them, alone
          key={items.length - row}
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
            <IconButton icon="24.minus.small" label={removeLabel} onClick={() => onRemove(item, row)} />
          </span>
          {items.length > 1 && <span className="panel-grip" {...reorder.grip(row)} />}
        </div>
      ))}
      {reorder.line !== null && <span className="panel-drop-line" style={{ top: reorder.line }} />}
      {children}
    </div>
  )
}

interface ListProps<Each> extends Pick<RowsProps<Each>, 'data-paints' | 'section'> {
  /** As a layer holds them, the lowest first; null when the layers' lists differ. */
  items: readonly Each[] | null
  main: (item: Each, index: number) => ReactNode
  /** What one item is called in buttons and undo steps; English, in lower case. */
  noun: string
  onWrite: (items: readonly Each[], undoLabel: string) => void
  /** Items are about to get other places: what is open for one of them closes. */
  onShift: () => void
}

/** A layer's paints, effects or guides, the topmost first. */
export function ItemList<Each extends Item>({
  items,
  main,
  noun,
  onWrite,
  onShift,
  ...marks
}: ListProps<Each>) {
  const t = useT()
  const ed = useEditor()
  if (!items) return <p className="panel-list-note">{t('Click + to replace mixed content')}</p>
  if (items.length === 0) return null
  const indexOf = (row: number) => items.length - 1 - row
  const shift = (next: readonly Each[], undoLabel: string) => {
    onShift()
    // places in the list mean other items now
    if (marks.section) ed.ui.set({ propertyRows: null })
    onWrite(next, undoLabel)
  }
  return (
    <ItemRows
      {...marks}
      items={items.toReversed()}
      main={(item, row) => main(item, indexOf(row))}
      removeLabel={t(`Remove ${noun}`)}
      onToggle={(item, row) =>
        onWrite(
          items.with(indexOf(row), { ...item, visible: item.visible === false }),
          noun.charAt(0).toUpperCase() + noun.slice(1),
        )
      }
      onRemove={(_, row) => shift(items.toSpliced(indexOf(row), 1), `Remove ${noun}`)}
      onMove={(from, to) => shift(moved(items, indexOf(from), indexOf(to)), `Reorder ${noun}s`)}
    />
  )
}

interface OpenItem {
  index: number
  anchor: Element
}

/** The item whose settings are open; those of another selection stay closed. */
export function useOpenItem(refs: readonly string[]): [OpenItem | null, (item: OpenItem | null) => void] {
  const key = keyOf(refs)
  const [chosen, setChosen] = useState<{ item: OpenItem | null; key: string } | null>(null)
  return [chosen?.key === key ? chosen.item : null, (item) => setChosen({ item, key })]
}

interface SettingsItemProps {
  icon: IconName
  /** Of the icon's button. */
  label: string
  /** Of the name's button, where its text doesn't say what it is. */
  nameLabel?: string
  /** What the row may be too narrow for. */
  tooltip?: string
  open: boolean
  onToggle: (anchor: Element) => void
  children: ReactNode
}

/** An item's icon and name; both open its settings. */
export const SettingsItem = ({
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
