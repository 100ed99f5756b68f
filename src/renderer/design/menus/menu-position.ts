/** Positions a menu's panel once its size is known. */
import { EDGE } from '../../../shared/design/interaction.ts'
import { positionMenu, type Rect, windowSizeOf } from '../overlay/position.ts'

export interface MenuPosition {
  x: number
  y: number
  /** Opens the panel over a field, with the checked line exactly over the field's value. */
  over?: { rect: DOMRect | Rect; align?: 'left' | 'right'; dy?: number }
  /** Where the panel's right edge goes if there isn't enough space to the right of `x`. */
  flipX?: number
  /** Where the panel's bottom edge goes if there isn't enough space below `y`. */
  flipY?: number
  /**
   * Opens the panel to the left if there is enough space. Set for a submenu whose parent menu opened to the left, too.
   */
  leftwards?: boolean
}

export interface MenuPlacement {
  above?: boolean
  keepTop?: boolean
  extend?: boolean
  submenu?: boolean
  edges?: { top: number; bottom: number }
}

/** If there is less space than this below the button, in px, the panel isn't shortened to fit there. */
const MIN_SHORTENED_HEIGHT = 160

const roundedSizeOf = (panel: HTMLElement) => {
  const { width, height } = panel.getBoundingClientRect()
  return { width: Math.ceil(width), height: Math.ceil(height) }
}

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high))

export function positionMenuPanel(
  panel: HTMLElement,
  position: MenuPosition,
  placement: MenuPlacement,
): void {
  const view = windowSizeOf(panel.ownerDocument.defaultView ?? window)
  const edges = placement.edges ?? { top: EDGE, bottom: EDGE }
  const { style } = panel
  style.maxHeight = placement.extend ? 'none' : ''
  // Round up to whole pixels. Otherwise a fraction of a pixel could extend beyond the window.
  const { width, height } = roundedSizeOf(panel)
  const put = (left: number, top: number) => {
    style.left = `${left}px`
    style.top = `${top}px`
    style.visibility = ''
  }

  if (position.over) {
    const { rect, align = 'left', dy = 0 } = position.over
    const checked = panel.querySelector<HTMLElement>('[aria-checked="true"]')
    const top = checked ? rect.top - checked.offsetTop + dy : rect.bottom + 4
    const left = align === 'right' ? rect.right - width : rect.left
    put(
      Math.round(clamp(left, EDGE, view.width - EDGE - width)),
      Math.round(clamp(top, EDGE, view.height - EDGE - height)),
    )
    checked?.scrollIntoView({ block: 'nearest' })
    return
  }
  if (placement.extend) {
    put(positionMenu(position.x, position.y, { width, height }, view, position.flipX).x, position.y)
    panel.dataset.home = String(position.y)
    updateOverflowArrow(panel)
    return
  }
  const x = position.leftwards && position.flipX! - width >= EDGE ? position.flipX! - width : position.x
  const tall = view.height - edges.top - edges.bottom
  if (placement.submenu && panel.scrollHeight > tall) {
    style.maxHeight = `${tall}px`
    put(positionMenu(x, edges.top, { width, height: tall }, view, position.flipX, edges).x, edges.top)
    return
  }
  const room = view.height - EDGE - position.y
  let top = position.y
  let kept = height
  if (placement.above) top = Math.max(EDGE, position.y - height)
  else if (
    position.flipY !== undefined &&
    position.y + height > view.height - 2 * EDGE &&
    position.flipY - height >= EDGE
  )
    top = position.flipY - height
  else if (placement.keepTop && height > room && room >= MIN_SHORTENED_HEIGHT) {
    style.maxHeight = `${room}px`
    kept = room
  }
  // A shortened panel gets a scrollbar, which may make it wider, so measure it again.
  const corner = positionMenu(
    x,
    top,
    { width: roundedSizeOf(panel).width, height: kept },
    view,
    position.flipX,
    edges,
  )
  put(corner.x, corner.y)
}

/** Shows an arrow at the bottom of the window while a panel continues below the window's edge. */
function updateOverflowArrow(panel: HTMLElement): void {
  const view = windowSizeOf(panel.ownerDocument.defaultView ?? window)
  panel.toggleAttribute('data-more', panel.getBoundingClientRect().bottom > view.height - EDGE)
  const bar = panel.querySelector<HTMLElement>('.ds-menu-below')
  if (bar) bar.style.width = `${panel.offsetWidth}px`
}

/** Scrolls a panel that is taller than the window by moving the whole panel. */
export function shiftOverflowingMenu(panel: HTMLElement, distance: number): void {
  const view = windowSizeOf(panel.ownerDocument.defaultView ?? window)
  const box = panel.getBoundingClientRect()
  const home = Number(panel.dataset.home)
  const highest = Math.min(home, view.height - EDGE - box.height)
  panel.style.top = `${clamp(box.top - distance, highest, home)}px`
  updateOverflowArrow(panel)
}
