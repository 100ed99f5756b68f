/*
 * Provides the parts from which tool bars are built: the bar, its dividers and groups, and the
 * buttons for tools, text and help. The components take their state from props and report presses
 * through callbacks; ToolButton alone keeps some, namely where its menu is open. Main buttons that
 * are disabled stay focusable and ignore the press in their click handler, so that handler has to
 * keep its check.
 */
import { type ComponentProps, type CSSProperties, useState } from 'react'
import { useT } from '../../boot/locale.ts'
import { Divider } from '../basic/Small.tsx'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import { ContextMenu } from '../menus/ContextMenu.tsx'
import type { MenuEntry } from '../menus/menu-entries.ts'
import type { MenuPosition } from '../menus/menu-position.ts'
import { useMenuFocusReturn } from '../overlay/focus.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import './Toolbar.css'

export interface ToolbarProps extends ComponentProps<'div'> {
  /** Whether the bar floats over the canvas. */
  floating?: boolean
  /** Whether this is a smaller bar next to the main one. */
  secondary?: boolean
  /** How far to move a floating bar sideways, in px, so that it stays in the centre of the visible canvas. */
  offset?: number
  label?: string
}

/**
 * The remaining props are spread last and replace the defaults, which is how EditorToolbar puts
 * its own name in data-ds. className and style are taken out first because they are merged
 * instead; a caller's style can override the offset variable.
 */
export function Toolbar({
  floating = false,
  secondary = false,
  offset = 0,
  label,
  className,
  style,
  ...rest
}: ToolbarProps) {
  const t = useT()
  return (
    <div
      role="toolbar"
      aria-label={label ?? t('Tools')}
      data-ds="Toolbar"
      data-floating={floating ? '' : undefined}
      data-secondary={secondary ? '' : undefined}
      className={cx('ds-toolbar', className)}
      style={{ ['--ds-toolbar-offset' as string]: `${offset}px`, ...style } as CSSProperties}
      {...rest}
    />
  )
}

export const ToolbarDivider = () => <Divider orientation="vertical" className="ds-toolbar-divider" />
export const ToolbarGroup = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div role="group" data-ds="ToolbarGroup" className={cx('ds-toolbar-group', className)} {...rest} />
)

export interface ToolButtonProps {
  /** Name by which other code finds the button in the page, as `data-tool`. */
  name?: string
  icon: string
  label: string
  shortcut?: string
  active?: boolean
  onSelect?: () => void
  /** Entries of a menu, which opens with an arrow next to the tool. */
  menu?: readonly MenuEntry[]
  onMenuSelect?: (id: string) => void
  menuLabel?: string
  menuWidth?: number
  disabled?: boolean
  /**
   * Follows `disabled` if left out. Passing it separately allows the menu to work while the tool
   * itself is disabled.
   */
  menuDisabled?: boolean
  forceHover?: boolean
  /**
   * Draws the arrow as if its menu were open. The menu itself isn't rendered by this, since it
   * needs a position.
   */
  forceOpen?: boolean
}

export function ToolButton({
  name,
  icon,
  label,
  shortcut,
  active = false,
  onSelect,
  menu,
  onMenuSelect,
  menuLabel,
  menuWidth,
  disabled = false,
  menuDisabled = disabled,
  forceHover = false,
  forceOpen = false,
}: ToolButtonProps) {
  const t = useT()
  const { button: chevron, onPointerDown, giveBack } = useMenuFocusReturn()
  // Holds the menu's position in the window and also says whether it is open: null means closed.
  // The position is measured once, on opening.
  const [at, setAt] = useState<MenuPosition | null>(null)
  const open = forceOpen || at !== null
  const menuName = menuLabel ?? t('{label} options', { label })
  // Used both by the arrow and by the menu's onClose, so that either way of closing goes through
  // giveBack.
  const close = () => {
    setAt(null)
    giveBack()
  }
  // The menu's anchor is the arrow's left edge, 4 px above its top: an arrow at left 300 and top
  // 700 gives x 300 and y 696. If the arrow isn't in the page, nothing opens.
  const toggle = () => {
    const box = chevron.current?.getBoundingClientRect()
    if (at) close()
    else if (box) setAt({ x: box.left, y: box.top - 4 })
  }
  // The tool and its arrow are separate buttons, so choosing the tool never opens the menu. The
  // tool is marked with aria-disabled and keeps its tooltip reachable, whereas the arrow uses the
  // real disabled attribute. While the menu is open, the arrow has no pointer-down handler, and
  // its click closes the menu.
  return (
    <span data-ds="ToolButton" data-tool={name} data-active={active ? '' : undefined} className="ds-tool">
      <button
        type="button"
        aria-label={label}
        aria-pressed={active}
        aria-keyshortcuts={shortcut}
        aria-disabled={disabled || undefined}
        data-hover={forceHover ? '' : undefined}
        className="ds-tool-main"
        onClick={() => !disabled && onSelect?.()}
        {...tooltipProps(label, shortcut, 'top')}
      >
        <Icon name={icon} />
      </button>
      {menu && (
        <button
          ref={chevron}
          type="button"
          aria-label={menuName}
          aria-haspopup="menu"
          aria-expanded={open}
          data-open={open ? '' : undefined}
          disabled={menuDisabled}
          className="ds-tool-menu"
          onPointerDown={at ? undefined : onPointerDown}
          onClick={toggle}
        >
          <Icon name={open ? '16.chevron.up.small' : '16.chevron.down.small'} />
        </button>
      )}
      {menu && at && (
        <ContextMenu
          at={at}
          above
          dropdown
          width={menuWidth}
          label={menuName}
          entries={menu}
          ignore={chevron}
          onSelect={(id) => onMenuSelect?.(id)}
          onClose={close}
        />
      )}
    </span>
  )
}

export interface ToolTextButtonProps extends Omit<ComponentProps<'button'>, 'onSelect' | 'children'> {
  icon: string
  label: string
  shortcut?: string
  active?: boolean
  /** Whether the button opens a menu. It has no pressed state then. */
  chevron?: boolean
  /**
   * Fixed width in px. Left out, the style sheet and the content decide.
   */
  width?: number
  onSelect?: () => void
}

export function ToolTextButton({
  icon,
  label,
  shortcut,
  active = false,
  disabled = false,
  chevron = false,
  width,
  onSelect,
  className,
  ...rest
}: ToolTextButtonProps) {
  // The label is already visible, so a tooltip is added only when there is a shortcut to show.
  // Props in `rest` come last, so a style passed in replaces the one that carries the width.
  return (
    <button
      type="button"
      data-ds="ToolTextButton"
      data-active={active ? '' : undefined}
      aria-pressed={chevron ? undefined : active}
      aria-disabled={disabled || undefined}
      className={cx('ds-tool-text', className)}
      style={{ width }}
      onClick={() => !disabled && onSelect?.()}
      {...(shortcut && tooltipProps(label, shortcut, 'top'))}
      {...rest}
    >
      <Icon name={icon} />
      {label}
      {chevron && <Icon name="16.chevron.down" />}
    </button>
  )
}

export function HelpButton({
  onClick,
  inline = false,
  label,
}: {
  onClick: () => void
  /** Whether the button is part of a row. Otherwise it floats in the corner of the window. */
  inline?: boolean
  label?: string
}) {
  const t = useT()
  // One text serves as both accessible name and tooltip, since the button shows just an icon.
  const name = label ?? t('Help and resources')
  return (
    <button
      type="button"
      data-ds="HelpButton"
      data-inline={inline ? '' : undefined}
      aria-label={name}
      className="ds-help"
      onClick={onClick}
      {...tooltipProps(name, undefined, 'top', 'end')}
    >
      <Icon name="24.help" />
    </button>
  )
}
