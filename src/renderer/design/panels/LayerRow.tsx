import { type ComponentProps, type PointerEvent, type ReactNode, useState } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import type { ExitReason } from '../../../shared/design/interaction.ts'
import { size, space } from '../../../shared/design/tokens.ts'
import { truncateText } from '../../../shared/text/truncate.ts'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import { RenameField } from '../fields/RenameField.tsx'
import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/icons.ts'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { textWidth } from '../text-width.ts'
import './rows.css'

/** Height of a row with a thumbnail, in px. */
export const LAYER_ROW_LARGE = 48
/** Side of a layer's thumbnail, in px. */
const LAYER_THUMB = 32
/** Space after a layer's name, in px. */
const LAYER_NAME_END = 8
/**
 * How many characters of a name are shown. Imported files can contain names so long that the browser would need half a
 * minute to lay them out.
 */
const MAX_SHOWN_CHARS = 1000

export interface LayerRowProps extends Omit<ComponentProps<'div'>, 'children' | 'hidden'> {
  id: string
  depth: number
  name: string
  icon: IconName
  iconLabel?: string
  /** Draws an outline of the layer's shape instead of the icon. */
  shape?: { kind: 'ellipse' | 'rectangle'; aspect: number }
  absolute?: boolean
  kind?: 'default' | 'component' | 'instance'
  tone?: 'default' | 'component'
  /** Whether the layer's children are shown; undefined for a layer without children. */
  expanded?: boolean
  selected?: boolean
  selectedAncestor?: boolean
  hovered?: boolean
  strong?: boolean
  locked?: boolean
  hidden?: boolean
  hiddenAncestor?: boolean
  renaming?: boolean
  /** The row's position in a block of adjacent highlighted rows. Only the corners of the block are rounded. */
  run?: 'single' | 'start' | 'middle' | 'end'
  drop?: 'before' | 'after' | 'inside'
  thumbnail?: ReactNode
  onToggleExpand?: (alt: boolean) => void
  onToggleLock?: (event: PointerEvent<HTMLElement>) => void
  onToggleVisible?: (event: PointerEvent<HTMLElement>) => void
  onRename?: (name: string | null, exit: ExitReason) => void
}

interface RowButtons {
  locked?: boolean
  hidden?: boolean
  lock?: boolean
  visible?: boolean
}

/**
 * Returns for how many buttons, such as the lock, to leave space after the name. `rest` is the usual number, and
 * `hover` the number while the pointer is over the row.
 */
function countReservedButtons({ locked, hidden, lock, visible }: RowButtons): {
  rest: number
  hover: number
} {
  if (!lock && !visible) return { rest: 0, hover: 0 }
  return { rest: locked ? 2 : hidden ? 1 : 0, hover: 2 }
}

/**
 * Returns the width in px that a row needs to show its whole name. `nameOrWidth` can also be the measured width of the
 * name.
 */
export function layerRowWidth(depth: number, nameOrWidth: string | number, hasThumbnail = false): number {
  const start = size['row-inset'] + space['1'] + depth * size['layer-indent'] + 16
  const text =
    typeof nameOrWidth === 'number' ? nameOrWidth : textWidth(truncateText(nameOrWidth, MAX_SHOWN_CHARS))
  const end = LAYER_NAME_END + 2 * size.control + size['row-inset']
  return start + (hasThumbnail ? LAYER_THUMB : 16) + space['2'] + text + end
}

export function LayerRow({
  id,
  depth,
  name,
  icon,
  iconLabel,
  shape,
  absolute = false,
  kind = 'default',
  tone = 'default',
  expanded,
  selected = false,
  selectedAncestor = false,
  hovered = false,
  strong = false,
  locked = false,
  hidden = false,
  hiddenAncestor = false,
  renaming = false,
  run = 'single',
  drop,
  thumbnail,
  onToggleExpand,
  onToggleLock,
  onToggleVisible,
  onRename,
  className,
  style,
  ...rest
}: LayerRowProps) {
  const tail = renaming
    ? { rest: 0, hover: 0 }
    : countReservedButtons({ locked, hidden, lock: Boolean(onToggleLock), visible: Boolean(onToggleVisible) })
  // Create the buttons only where they are visible, because the list can be long.
  const [entered, setEntered] = useState(false)
  const cells = entered || hovered || locked || hidden
  return (
    <div
      role="treeitem"
      data-ds="LayerRow"
      data-id={id}
      data-kind={kind === 'default' ? undefined : kind}
      data-tone={tone === 'component' ? tone : undefined}
      data-size={thumbnail ? 'large' : undefined}
      data-strong={strong ? '' : undefined}
      data-selected-ancestor={selectedAncestor && !selected ? '' : undefined}
      data-hover={hovered ? '' : undefined}
      data-run={selected || selectedAncestor ? run : undefined}
      data-drop={drop}
      data-hidden={hidden ? '' : hiddenAncestor ? 'inherited' : undefined}
      aria-level={depth + 1}
      aria-selected={selected}
      aria-expanded={expanded}
      className={cx('ds-layer', className)}
      style={{
        ...style,
        ['--depth' as string]: depth,
        ['--tail-rest' as string]: tail.rest,
        ['--tail-hover' as string]: tail.hover,
      }}
      {...rest}
      onPointerEnter={(event) => {
        setEntered(true)
        rest.onPointerEnter?.(event)
      }}
    >
      {expanded === undefined ? (
        <span className="ds-layer-disclosure" />
      ) : (
        <DisclosureButton expanded={expanded} onToggle={onToggleExpand} />
      )}
      <span
        data-layer-thumb={thumbnail ? '' : undefined}
        data-layer-icon={thumbnail ? undefined : ''}
        className="ds-layer-icon"
        {...(iconLabel && { role: 'img', 'aria-label': iconLabel, ...tooltipProps(iconLabel) })}
      >
        {thumbnail ?? (shape ? <ShapeGlyph {...shape} /> : <Icon name={icon} />)}
        {absolute && (
          <span data-layer-absolute="" className="ds-layer-absolute">
            <Icon name="16.absolute-corners" />
          </span>
        )}
      </span>
      {renaming ? (
        <RenameField
          value={name}
          allowEmpty
          className="ds-layer-rename"
          onDone={(next, exit) => onRename?.(next, exit)}
        />
      ) : (
        <span data-layer-name="" className="ds-layer-name">
          {truncateText(name, MAX_SHOWN_CHARS)}
        </span>
      )}
      {!renaming && cells && (onToggleLock || onToggleVisible) && (
        <span className="ds-layer-tail">
          {onToggleLock ? (
            <LockOrHideButton kind="lock" on={locked} onPress={onToggleLock} />
          ) : (
            <span className="ds-cell" />
          )}
          {onToggleVisible && <LockOrHideButton kind="visible" on={hidden} onPress={onToggleVisible} />}
        </span>
      )}
    </div>
  )
}

function DisclosureButton({ expanded, onToggle }: { expanded: boolean; onToggle?: (alt: boolean) => void }) {
  const t = useT()
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={t(expanded ? STRINGS.collapse : STRINGS.expand)}
      aria-expanded={expanded}
      className="ds-layer-disclosure"
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation()
        onToggle?.(event.altKey)
      }}
    >
      <Icon name="16.chevron.right" />
    </button>
  )
}

const TOGGLES = {
  lock: { on: '16.lock.locked', off: '16.lock.unlocked', label: STRINGS.toggleLocking },
  visible: { on: '16.hidden', off: '16.visible', label: STRINGS.toggleVisibility },
} as const

/**
 * A row's button for locking or hiding a layer. It reacts as soon as it is pressed. The user can then drag over other
 * rows to lock or hide their layers, too.
 */
function LockOrHideButton({
  kind,
  on,
  onPress,
}: {
  kind: keyof typeof TOGGLES
  on: boolean
  onPress: (event: PointerEvent<HTMLElement>) => void
}) {
  const t = useT()
  const look = TOGGLES[kind]
  return (
    <button
      type="button"
      tabIndex={-1}
      data-cell={kind}
      data-on={on ? '' : undefined}
      aria-pressed={on}
      aria-label={t(look.label)}
      className="ds-cell"
      onPointerDown={(event) => {
        event.stopPropagation()
        if (event.button === 0) onPress(event)
      }}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <Icon name={on ? look.on : look.off} />
    </button>
  )
}

/** Draws a small outline of the layer's shape, in its proportions. */
function ShapeGlyph({ kind, aspect }: { kind: 'ellipse' | 'rectangle'; aspect: number }) {
  const a = aspect > 0 && Number.isFinite(aspect) ? aspect : 1
  const w = Math.max(1, a >= 1 ? 9 : 9 * a)
  const h = Math.max(1, a >= 1 ? 9 / a : 9)
  return (
    <span data-layer-shape={kind} className="ds-layer-shape">
      <svg width={10} height={10} fill="none" stroke="currentColor" aria-hidden>
        {kind === 'ellipse' ? (
          <ellipse cx={5} cy={5} rx={w / 2} ry={h / 2} />
        ) : (
          <rect x={5 - w / 2} y={5 - h / 2} width={w} height={h} />
        )}
      </svg>
    </span>
  )
}
