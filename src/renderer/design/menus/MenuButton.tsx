/*
 * Renders a button that opens a `ContextMenu` next to it, and closes it again on a second click.
 * The `at` state carries the whole flow: `open` measures the button and stores a position, the
 * menu is rendered as long as there is one, and `closeMenu` sets it back to null.
 * `useMenuFocusReturn` supplies the button's ref, its pointer handler and `giveBack`, which
 * `closeMenu` calls last.
 */
import { type ComponentProps, type ReactNode, useState } from 'react'
import { cx } from '../cx.ts'
import { useMenuFocusReturn } from '../overlay/focus.tsx'
import { tooltipProps } from '../overlay/Tooltip.tsx'
import { ContextMenu } from './ContextMenu.tsx'
import type { MenuEntry } from './menu-entries.ts'
import './Menu.css'
import type { MenuPosition } from './menu-position.ts'

export interface MenuButtonProps extends Omit<ComponentProps<'button'>, 'onSelect'> {
  /** The menu's entries. A function is called while the menu is open, and returns the current ones. */
  entries: readonly MenuEntry[] | (() => readonly MenuEntry[])
  onSelect: (id: string) => void
  children?: ReactNode
  label: string
  placement?: 'bottom' | 'top'
  align?: 'start' | 'center' | 'end'
  gap?: number
  /**
   * Shift in px from the button's right edge. It has an effect only when `align` is `end`.
   */
  alignOffset?: number
  /** Opens the menu above the button when there isn't enough space below. */
  flip?: boolean
  extend?: boolean
  named?: boolean
  flush?: boolean
  /** CSS selector of the field that contains the button. The menu then opens over that field. */
  overField?: string
  overAlign?: 'left' | 'right'
  overOffset?: number
  menuClassName?: string
  menuWidth?: number
  tooltip?: boolean | string
  shortcut?: string
  head?: (close: () => void) => ReactNode
  onHighlight?: (id: string | null) => void
}

export function MenuButton({
  entries,
  onSelect,
  children,
  label,
  placement = 'bottom',
  align = 'start',
  gap = 4,
  alignOffset = 0,
  flip = false,
  extend = false,
  named = false,
  flush = false,
  overField,
  overAlign,
  overOffset,
  menuClassName,
  menuWidth,
  tooltip = false,
  shortcut,
  tabIndex,
  head,
  onHighlight,
  className,
  ...rest
}: MenuButtonProps) {
  const { button, onPointerDown, giveBack } = useMenuFocusReturn()
  // The position also serves as the open state. It's measured at opening only, and isn't updated
  // if the button moves later.
  const [at, setAt] = useState<MenuPosition | null>(null)

  const open = () => {
    const element = button.current
    if (!element) return
    const box = element.getBoundingClientRect()
    const field = overField ? element.closest(overField) : null
    // Centring needs `menuWidth`, otherwise x is the button's left edge. With a button at x 100
    // that is 40 wide and a menu width of 200, x is 100 + 20 - 100 = 20.
    setAt({
      x: align === 'center' && menuWidth ? box.left + box.width / 2 - menuWidth / 2 : box.left,
      y: placement === 'top' ? box.top - 8 : box.bottom + gap,
      over: field ? { rect: field.getBoundingClientRect(), align: overAlign, dy: overOffset } : undefined,
      flipX: align === 'end' ? box.right + alignOffset : undefined,
      flipY: flip && placement !== 'top' ? box.top - gap : undefined,
    })
  }
  const closeMenu = () => {
    setAt(null)
    onHighlight?.(null)
    giveBack()
  }
  // `true` shows the label as the tooltip, and a string replaces it. `false` and an empty string
  // both give undefined, and the shortcut is then left out too.
  const text = tooltip === true ? label : tooltip || undefined
  return (
    <>
      <button
        ref={button}
        data-ds="MenuButton"
        data-open={at ? '' : undefined}
        data-field-menu={overField ? '' : undefined}
        type="button"
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        tabIndex={tabIndex ?? (overField ? -1 : undefined)}
        className={cx('ds-menu-button', className)}
        onPointerDown={at ? undefined : onPointerDown}
        onClick={() => (at ? closeMenu() : open())}
        onKeyDown={(event) => {
          // Only a closed menu below its button opens with this key. Other cases return before
          // `preventDefault`, so the key keeps its normal effect.
          if (event.key !== 'ArrowDown' || at || placement !== 'bottom') return
          event.preventDefault()
          open()
        }}
        {...(at ? undefined : tooltipProps(text, text && shortcut))}
        {...rest}
      >
        {children}
      </button>
      {at && (
        <ContextMenu
          at={at}
          entries={typeof entries === 'function' ? entries() : entries}
          onSelect={onSelect}
          onClose={closeMenu}
          ignore={button}
          above={placement === 'top'}
          keepTop
          extend={extend}
          dropdown={named}
          flush={flush}
          label={named || flush ? label : undefined}
          className={menuClassName}
          width={menuWidth}
          head={head}
          onHighlight={onHighlight}
        />
      )}
    </>
  )
}
