/*
 * Shows a menu at a given position and handles its pointer and keyboard input, including nested
 * submenus. Pointer moves go through `enter`, which highlights a line and opens or closes
 * submenus, while clicks and the Enter key go through `choose`, which either opens a submenu or
 * reports the item's id. A submenu is another `MenuPanel` with the same `onSelect` and `onClose`,
 * so a choice at any depth reaches the same caller. Indexes refer to the cleaned-up list of
 * entries, and must be mapped again when that list changes.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { EDGE } from '../../../shared/design/interaction.ts'
import { timing } from '../../../shared/design/tokens.ts'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import { nextEnabledIndex } from '../lists/roving-focus.ts'
import { createTypeaheadBuffer, findTypeaheadMatch, isSpaceInName } from '../lists/typeahead.ts'
import { restoreFocusIfLost } from '../overlay/focus.tsx'
import type { Point } from '../overlay/position.ts'
import { isChoosable, isItem, type MenuEntry, removeExtraSeparators } from './menu-entries.ts'
import './Menu.css'
import { MenuLine } from './MenuLine.tsx'
import {
  type MenuPlacement,
  type MenuPosition,
  positionMenuPanel,
  shiftOverflowingMenu,
} from './menu-position.ts'

/** How long a submenu stays open while the pointer moves towards it across other lines, in ms. */
const SUBMENU_HOLD_MS = 300

export interface MenuPanelProps extends MenuPlacement {
  at: MenuPosition
  entries: readonly MenuEntry[]
  /**
   * Receives the id of the chosen item. The panel doesn't close itself after that: closing is up
   * to the owner.
   */
  onSelect: (id: string) => void
  onClose: () => void
  /** Closes this submenu and returns to the menu that opened it. */
  onBack?: () => void
  /** Element id of the menu that opened this submenu. */
  parent?: string
  /**
   * Whether the panel takes the focus. It's false for a submenu opened with the pointer, so that
   * keys still go to the parent menu.
   */
  focus?: boolean
  static?: boolean
  /** Id of the entry that is highlighted at first. */
  highlighted?: string
  label?: string
  context?: boolean
  dropdown?: boolean
  flush?: boolean
  className?: string
  minWidth?: number
  width?: number
  head?: (close: () => void) => ReactNode
  onHighlight?: (id: string | null) => void
}

interface OpenSubmenu {
  /** Id of the entry that opened the submenu, and its index at that time. */
  openerId: string
  openedAt: number
  at: MenuPosition
  focus: boolean
}

/** Returns the index of an item that was at `lastIndex` before the menu's entries changed, or -1 if it was removed. */
function indexOfItem(entries: readonly MenuEntry[], id: string | undefined, lastIndex = -1): number {
  const hasId = (entry: MenuEntry | undefined) => isItem(entry) && entry.id === id
  // Trying the old position first keeps the right entry if two share an id. If an entry was
  // inserted before an item at 2, the search finds the item at 3.
  return hasId(entries[lastIndex]) ? lastIndex : entries.findIndex(hasId)
}

export function MenuPanel(props: MenuPanelProps) {
  const { at, onSelect, onClose, onBack, focus = true, onHighlight } = props
  const entries = useMemo(() => removeExtraSeparators(props.entries), [props.entries])
  const id = useId()
  const panel = useRef<HTMLDivElement>(null)
  const [highlighted, setHighlighted] = useState(() => indexOfItem(entries, props.highlighted))
  const [submenu, setSubmenu] = useState<OpenSubmenu | null>(null)
  // Looked up at each render, so it follows the opener when entries move. It's -1 if no submenu is
  // open or if its opener was removed.
  const openIndex = submenu ? indexOfItem(entries, submenu.openerId, submenu.openedAt) : -1
  const hovered = useRef(-1)
  const previousEntries = useRef(entries)
  // If entries are added to or removed from the open menu, the same one stays highlighted. Otherwise the Enter key would
  // run another command.
  useLayoutEffect(() => {
    const before = previousEntries.current
    previousEntries.current = entries
    if (before === entries) return
    // Indexes without an item behind them, such as -1 or that of a heading, stay as they are. The
    // index of a removed item becomes -1.
    const indexAfterChange = (index: number) => {
      const old = before[index]
      return isItem(old) ? indexOfItem(entries, old.id, index) : index
    }
    setHighlighted(indexAfterChange)
    // If another entry is under the pointer now, the next movement highlights it.
    if (indexAfterChange(hovered.current) !== hovered.current) hovered.current = -1
  }, [entries])
  const isOpenerRemoved = submenu !== null && openIndex < 0
  useLayoutEffect(() => {
    if (!isOpenerRemoved) return
    setSubmenu(null)
    restoreFocusIfLost(panel.current)
  }, [isOpenerRemoved])
  // One timer for both delays: before a submenu opens, and while the pointer heads for an open
  // one. Clearing it cancels whichever is running.
  const pending = useRef(0)
  const pointer = useRef<Point | null>(null)
  const type = useRef(createTypeaheadBuffer())
  const columns = useMemo(() => {
    const items = entries.filter(isItem)
    return {
      checks: items.some((item) => item.checked !== undefined && !item.checkEnd),
      icons: items.some((item) => (item.icon && !item.inlineIcon) || item.avatar),
    }
  }, [entries])

  const placing = useRef({ at, how: props })
  // Keeps the latest props for the effects below, which don't run again when those change.
  placing.current = { at, how: props }
  useLayoutEffect(() => {
    const element = panel.current
    if (!element || placing.current.how.static) return
    positionMenuPanel(element, placing.current.at, placing.current.how)
  }, [])
  const first = props.submenu
    ? nextEnabledIndex(entries.length, (index) => isChoosable(entries[index]), -1, 1)
    : -1
  // Also runs when `focus` turns true later: ArrowRight on a submenu that the pointer opened keeps
  // the same panel, and only then moves the focus into it.
  useLayoutEffect(() => {
    if (!focus || placing.current.how.static) return
    panel.current?.focus({ preventScroll: true })
    // A submenu opened with the keyboard starts with its first line highlighted, as in native menus.
    setHighlighted((index) => (index < 0 ? first : index))
  }, [focus])
  useEffect(() => () => clearTimeout(pending.current), [])

  // Used for keyboard movement, where the line may be out of view. An extended menu is shifted
  // instead of scrolled: in a window 800 px high, a line that ends at 770 gives 770 - 752 = 18.
  const highlight = (index: number) => {
    setHighlighted(index)
    const line = panel.current?.querySelector(`[data-menu-index="${index}"]`)
    if (!panel.current || !line) return
    if (!props.extend) return line.scrollIntoView({ block: 'nearest' })
    const below = line.getBoundingClientRect().bottom - (window.innerHeight - 48)
    if (below > 0) shiftOverflowingMenu(panel.current, below)
  }
  const openSubmenu = (index: number, withFocus: boolean) => {
    clearTimeout(pending.current)
    const entry = entries[index]
    const line = panel.current?.querySelector(`[data-menu-index="${index}"]`)?.getBoundingClientRect()
    const box = panel.current?.getBoundingClientRect()
    if (!isItem(entry) || !line || !box) return
    // A submenu that was itself placed to the left of its parent passes that direction on to the
    // next one.
    const leftwards = props.submenu && box.left < at.x
    // `flipX` is the alternative on the other side. If the panel spans x 100 to 300 and the line
    // starts at y 250, the values are x 304, y 242 and flipX 96.
    setSubmenu({
      openerId: entry.id,
      openedAt: index,
      at: { x: box.right + 4, y: line.top - 8, flipX: box.left - 4, leftwards },
      focus: withFocus,
    })
  }
  const choose = (index: number, byKey: boolean) => {
    const entry = entries[index]
    if (!isChoosable(entry)) return
    if (entry.items) openSubmenu(index, byKey)
    else onSelect(entry.id)
  }

  const enter = (index: number) => {
    const entry = entries[index]
    setHighlighted(index)
    const opens = isChoosable(entry) && entry.items
    if (!opens) setSubmenu(null)
    else if (submenu) openSubmenu(index, false)
    else pending.current = window.setTimeout(() => openSubmenu(index, false), timing.submenu)
  }
  const onPointerMove = (event: PointerEvent) => {
    const before = pointer.current
    pointer.current = { x: event.clientX, y: event.clientY }
    const line = (event.target as Element).closest<HTMLElement>('[data-menu-index]')
    if (!line) return
    const index = Number(line.dataset.menuIndex)
    // Moves within the same line must end here. Otherwise they would keep restarting the timer,
    // and the submenu would open only once the pointer rests.
    if (index === hovered.current) return
    hovered.current = index
    const entry = entries[index]
    onHighlight?.(isItem(entry) ? entry.id : null)
    clearTimeout(pending.current)
    // The submenu is rendered outside this element, so this takes the focus back when the pointer
    // returns from it. A field inside the panel keeps its focus.
    if (panel.current?.contains(document.activeElement) === false && !props.static)
      panel.current.focus({ preventScroll: true })
    // If the pointer reaches the submenu in time, `onPointerLeave` cancels the delayed `enter`,
    // and the submenu stays open.
    if (submenu && openIndex !== index && before && isHeadingForSubmenu(id, before, pointer.current))
      pending.current = window.setTimeout(() => enter(index), SUBMENU_HOLD_MS)
    else if (openIndex !== index) enter(index)
    else setHighlighted(index)
  }
  const onPointerLeave = () => {
    hovered.current = -1
    // Don't open or close submenus now: the pointer may have moved into the open one.
    clearTimeout(pending.current)
    if (!submenu && !props.static) setHighlighted(-1)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    // Ignore keys that are pressed in a text field at the top of the menu. The field handles them.
    if (event.target !== panel.current) return
    const entry = entries[highlighted]
    const move = (from: number, step: 1 | -1) => {
      const next = nextEnabledIndex(entries.length, (at) => isChoosable(entries[at]), from, step)
      if (next < 0) return
      setSubmenu(null)
      highlight(next)
      onHighlight?.((entries[next] as { id: string }).id)
    }
    // Null keeps the indexes equal to those of `entries`, while separators, headings and disabled
    // items offer no label to match.
    const labels = entries.map((one) => (isChoosable(one) ? one.label : null))
    // A space that continues a typed name counts as a letter and goes to `default`. Otherwise it
    // chooses the highlighted line.
    switch (isSpaceInName(event.key, type.current.typed(), labels) ? 'letter' : event.key) {
      case 'ArrowDown':
        move(highlighted, 1)
        break
      case 'ArrowUp':
        move(highlighted, -1)
        break
      case 'Home':
        move(-1, 1)
        break
      case 'End':
        move(-1, -1)
        break
      case 'Enter':
      case ' ':
        choose(highlighted, true)
        break
      case 'ArrowRight':
        if (isChoosable(entry) && entry.items) openSubmenu(highlighted, true)
        break
      case 'ArrowLeft':
        onBack?.()
        break
      case 'Escape':
        // Escape leaves one level, whereas Tab closes the whole menu.
        if (onBack) onBack()
        else onClose()
        break
      case 'Tab':
        onClose()
        break
      default: {
        // Block other shortcuts while the menu is open. They would change the document behind it, and take the focus
        // from it.
        if (event.metaKey || event.ctrlKey || event.altKey) break
        // Keys with longer names, such as F5, return before `preventDefault` and keep their normal
        // effect.
        if (event.key.length !== 1) return
        const found = findTypeaheadMatch(labels, type.current(event.key), highlighted)
        if (found >= 0) highlight(found)
      }
    }
    event.preventDefault()
  }

  const inner = entries[openIndex]
  const over = at.over && at.over.align !== 'right'
  // A menu over a field is at least 8 px wider than the field: edges at 200 and 400 give 208. With
  // `align` set to `right`, `props.minWidth` or 156 applies instead.
  const minWidth = over && at.over ? Math.round(at.over.rect.right - at.over.rect.left + 8) : props.minWidth
  return (
    <>
      <div
        ref={panel}
        id={id}
        data-ds="Menu"
        data-static={props.static ? '' : undefined}
        data-menu-parent={props.parent}
        data-theme={props.static ? 'dark' : undefined}
        role="menu"
        aria-label={props.label}
        aria-activedescendant={highlighted >= 0 ? `${id}-${highlighted}` : undefined}
        tabIndex={props.static ? 0 : -1}
        className={cx(
          'ds-menu',
          props.context && 'ds-menu-context',
          (props.dropdown || props.flush) && 'ds-menu-flush',
          props.extend && 'ds-menu-extended',
          props.className,
        )}
        style={{
          minWidth: at.over?.align === 'right' ? (props.minWidth ?? 156) : minWidth,
          width: props.width,
          visibility: props.static ? undefined : 'hidden',
        }}
        onPointerMove={onPointerMove}
        onPointerLeave={onPointerLeave}
        onKeyDown={onKeyDown}
        onClick={(event) => {
          const line = (event.target as Element).closest<HTMLElement>('[data-menu-index]')
          if (line) choose(Number(line.dataset.menuIndex), false)
        }}
        onContextMenu={(event) => event.preventDefault()}
        onWheel={
          props.extend ? (event) => shiftOverflowingMenu(event.currentTarget, event.deltaY) : undefined
        }
      >
        {props.head?.(onClose)}
        {entries.map((entry, index) => (
          <MenuLine
            key={isItem(entry) ? entry.id : `-${index}`}
            id={`${id}-${index}`}
            index={index}
            entry={entry}
            highlighted={index === highlighted && (props.static || isChoosable(entry))}
            open={openIndex === index}
            {...columns}
          />
        ))}
        {props.extend && (
          <div className="ds-menu-below" aria-hidden>
            <Icon name="16.chevron.down" />
          </div>
        )}
      </div>
      {submenu && isItem(inner) && inner.items && (
        <MenuPanel
          key={`${submenu.openedAt} ${submenu.openerId}`}
          submenu
          parent={id}
          at={submenu.at}
          entries={inner.items}
          focus={submenu.focus}
          minWidth={inner.minWidth}
          width={inner.width}
          edges={{ top: EDGE - 1, bottom: inner.edgeBottom ?? EDGE - 1 }}
          label={inner.label}
          onSelect={onSelect}
          onClose={onClose}
          onHighlight={onHighlight}
          onBack={() => {
            setSubmenu(null)
            panel.current?.focus({ preventScroll: true })
          }}
        />
      )}
    </>
  )
}

/**
 * Whether the pointer is moving towards the open submenu. That is the case if it is inside the triangle between its
 * previous position and the near edge of the submenu.
 */
function isHeadingForSubmenu(menuId: string, previousPoint: Point, currentPoint: Point): boolean {
  const box = document.querySelector(`[data-menu-parent="${menuId}"]`)?.getBoundingClientRect()
  if (!box) return false
  // The near edge is the left one if the submenu starts to the right of the previous position,
  // otherwise the right one.
  const x = box.left > previousPoint.x ? box.left : box.right
  const corner = (a: Point, b: Point) =>
    (b.x - a.x) * (currentPoint.y - a.y) - (b.y - a.y) * (currentPoint.x - a.x)
  const top = { x, y: box.top }
  const bottom = { x, y: box.bottom }
  const turns = [corner(previousPoint, top), corner(top, bottom), corner(bottom, previousPoint)]
  // Equal signs mean that the point is on the same side of all three edges. From (100, 100) with
  // an edge at x 200 from y 50 to 250, moving to (150, 110) gives 3500, 10000 and 6500, so it's
  // inside. Moving to (100, 130) gives 3000, 20000 and -3000, so it isn't. Both directions of
  // rotation count, since a submenu can lie on either side.
  return turns.every((turn) => turn >= 0) || turns.every((turn) => turn <= 0)
}
