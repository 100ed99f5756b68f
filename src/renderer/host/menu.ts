import { acceleratorLabel } from '../../shared/accelerator.ts'
import type { MenuItemData } from '../../shared/menus.ts'
import { normalizeForSearch } from '../../shared/store/browse.ts'

const mac = /Mac/.test(navigator.platform)
const SUBMENU_DELAY = 100
/** Minimum distance between a menu and the edge of the window, in px. */
const MIN_EDGE_DISTANCE = 4

interface OpenMenuList {
  box: HTMLElement
  items: MenuItemData[]
  rows: HTMLElement[]
  at: number
}

let veil: HTMLElement | null = null
let lists: OpenMenuList[] = []
/**
 * The element that had the focus before the user moved through the menu with the keyboard. It gets the focus back when
 * the menu is closed.
 */
let opener: HTMLElement | null = null
let finish: (pick: string | null) => void = () => {}
let timer = 0

export function showMenu(
  menu: { items: MenuItemData[]; x: number; y: number },
  done: (pick: string | null) => void,
) {
  if (veil) closeMenu(null)
  finish = done
  veil = document.createElement('div')
  veil.className = 'veil'
  // the page below the menu keeps the focus, as it does with a native menu
  veil.addEventListener('mousedown', (event) => {
    event.preventDefault()
    if (event.target === veil) closeMenu(null)
  })
  document.body.append(veil)
  const zoom = Number(getComputedStyle(veil).zoom) || 1
  const [x, y] = [menu.x / zoom, menu.y / zoom]
  openMenuList(menu.items, { left: x, top: y, right: x, bottom: y }, false)
}

function closeMenu(pickedId: string | null) {
  clearTimeout(timer)
  veil?.remove()
  veil = null
  lists = []
  // return the focus before calling `finish`, because the chosen command applies to the element that had it
  opener?.focus({ preventScroll: true })
  opener = null
  finish(pickedId)
  finish = () => {}
}

/** Opens a menu or submenu next to a rectangle. Its coordinates are scaled with the interface, like the menu itself. */
function openMenuList(
  items: MenuItemData[],
  anchor: { left: number; top: number; right: number; bottom: number },
  isSubmenu: boolean,
) {
  const shown = items.filter((item) => item.visible !== false)
  const marks = shown.some(
    (item) => item.checked !== undefined || item.type === 'checkbox' || item.type === 'radio',
  )
  const box = document.createElement('div')
  box.className = 'menu'
  box.role = 'menu'
  const list: OpenMenuList = { box, items: shown, rows: [], at: -1 }
  shown.forEach((item, index) => {
    const row = createMenuItem(item, marks)
    if (item.type !== 'separator') {
      row.addEventListener('mousemove', () => highlightItem(list, index, true))
      row.addEventListener('click', () => chooseItem(list, index))
    }
    list.rows.push(row)
    box.append(row)
  })
  if (shown.length === 0) box.append(Object.assign(document.createElement('div'), { className: 'nothing' }))
  box.addEventListener('mouseleave', () => {
    if (lists.at(-1) === list) highlightItem(list, -1)
  })
  veil?.append(box)

  const { offsetWidth: width, offsetHeight: height } = box
  const { clientWidth = 0, clientHeight = 0 } = veil ?? {}
  const right = anchor.right + width > clientWidth - MIN_EDGE_DISTANCE
  const below = anchor.top + height > clientHeight - MIN_EDGE_DISTANCE
  const x = right ? anchor.left - width : anchor.right
  const y = below
    ? isSubmenu
      ? clientHeight - MIN_EDGE_DISTANCE - height
      : anchor.bottom - height
    : anchor.top
  box.style.left = `${Math.max(MIN_EDGE_DISTANCE, Math.min(x, clientWidth - MIN_EDGE_DISTANCE - width))}px`
  box.style.top = `${Math.max(MIN_EDGE_DISTANCE, y)}px`
  lists.push(list)
}

function createMenuItem(item: MenuItemData, hasMarkColumn: boolean): HTMLElement {
  const row = document.createElement('div')
  if (item.type === 'separator') {
    row.className = 'separator'
    row.role = 'separator'
    return row
  }
  row.className = 'item'
  row.role =
    item.type === 'radio' ? 'menuitemradio' : item.type === 'checkbox' ? 'menuitemcheckbox' : 'menuitem'
  row.dataset.id = item.id ?? ''
  row.tabIndex = -1
  // screen readers should read only the name, not the keyboard shortcut next to it
  row.ariaLabel = item.label ?? ''
  if (item.checked !== undefined) row.ariaChecked = String(item.checked)
  if (item.enabled === false) row.ariaDisabled = 'true'
  if (item.submenu) row.ariaHasPopup = 'menu'
  const part = (className: string, content: string) => {
    const span = document.createElement('span')
    span.className = className
    span.textContent = content
    row.append(span)
  }
  if (hasMarkColumn) part(item.checked ? 'mark checked' : 'mark', '')
  part('label', item.label ?? '')
  if (item.submenu) part('more', '')
  else if (item.accelerator) part('keys', item.keys ?? acceleratorLabel(item.accelerator, mac))
  return row
}

function highlightItem(list: OpenMenuList, index: number, byPointer = false) {
  const depth = lists.indexOf(list)
  if (index === list.at && (index === -1 || lists.length <= depth + 1 || byPointer)) return
  clearTimeout(timer)
  list.rows[list.at]?.classList.remove('at')
  list.at = index
  const closeDeeper = () => {
    for (const deeper of lists.splice(depth + 1)) deeper.box.remove()
  }
  if (index === -1) return
  list.rows[index]?.classList.add('at')
  list.rows[index]?.scrollIntoView({ block: 'nearest' })
  if (!byPointer) {
    focusCurrentItem(list)
    return closeDeeper()
  }
  timer = window.setTimeout(() => {
    closeDeeper()
    openSubmenu(list, index)
  }, SUBMENU_DELAY)
}

/**
 * Focuses the current item, so that screen readers read it. Only the keyboard does this: when the mouse moves over an
 * item, the page keeps the focus, as it does with a native menu.
 */
function focusCurrentItem({ rows, at }: OpenMenuList) {
  opener ??= document.activeElement as HTMLElement | null
  rows[at]?.focus({ preventScroll: true })
}

function openSubmenu(list: OpenMenuList, index: number): boolean {
  const item = list.items[index]
  if (!item?.submenu || item.enabled === false) return false
  const { box, rows } = list
  const row = rows[index]!
  // open the submenu so that its first item is level with this row
  const top = box.offsetTop + row.offsetTop - box.scrollTop - rows[0]!.offsetTop
  const left = box.offsetLeft
  openMenuList(item.submenu, { left, right: left + box.offsetWidth, top, bottom: top }, true)
  return true
}

function chooseItem(list: OpenMenuList, index: number) {
  const item = list.items[index]
  if (!item || item.enabled === false || item.type === 'separator') return
  if (!item.submenu) return closeMenu(item.id ?? null)
  clearTimeout(timer)
  const depth = lists.indexOf(list)
  if (lists.length > depth + 1) return
  openSubmenu(list, index)
}

/** Handles a key press for the open menu. Returns false if no menu is open. */
export function handleMenuKey(key: string): boolean {
  const list = lists.at(-1)
  if (!veil || !list) return false
  const step = (by: number) => {
    const able = list.items.flatMap((item, i) =>
      item.type === 'separator' || item.enabled === false ? [] : [i],
    )
    const place = able.indexOf(list.at)
    const next = place === -1 ? (by > 0 ? 0 : able.length - 1) : (place + by + able.length) % able.length
    if (able.length > 0) highlightItem(list, able[next]!)
  }
  if (key === 'ArrowDown') step(1)
  else if (key === 'ArrowUp') step(-1)
  else if (key === 'ArrowRight' || ((key === 'Enter' || key === ' ') && list.items[list.at]?.submenu)) {
    if (openSubmenu(list, list.at)) handleMenuKey('ArrowDown')
  } else if (key === 'ArrowLeft' && lists.length > 1) closeSubmenu()
  else if (key === 'Enter' || key === ' ') chooseItem(list, list.at)
  else if (key === 'Escape' || key === 'Tab') {
    if (lists.length > 1) closeSubmenu()
    else closeMenu(null)
  } else if (key.length === 1) highlightItemByLetter(list, key)
  return true
}

function closeSubmenu() {
  lists.pop()?.box.remove()
  focusCurrentItem(lists.at(-1)!)
}

function highlightItemByLetter(list: OpenMenuList, letter: string) {
  const wanted = normalizeForSearch(letter)
  const order = list.items.map((_, i) => (list.at + 1 + i) % list.items.length)
  const found = order.find((i) => {
    const item = list.items[i]!
    return item.enabled !== false && normalizeForSearch(item.label ?? '').startsWith(wanted)
  })
  if (found !== undefined) highlightItem(list, found)
}
