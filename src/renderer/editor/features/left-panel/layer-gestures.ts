import type { PointerEvent as ReactPointerEvent } from 'react'
import { OK } from '../../../../../engine/index.ts'
import { isToggleModifier } from '../../../../shared/design/interaction.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { motionDuration, showToast } from '../../../design/index.ts'
import {
  ancestorsOf,
  type DropTarget,
  draggedLayers,
  findDropTarget,
  layersInRange,
  rowToOpenWhileDragging,
  toggleInSelection,
} from '../../controller/layer-rows.ts'
import { EdgeScroll } from '../../layers/edge-scroll.ts'
import { selectOnPressOrTap, trackPointer } from '../../layers/track-pointer.ts'
import type { LayerList } from './layer-list.ts'

/** How far the pointer must move, in px, before a press on a row becomes a drag. */
export const DRAG_THRESHOLD = 4
const HOVER_EXPAND_MS = 500
const GLIDE_MS = 300

export const openRow = (list: LayerList, id: string) => {
  const { ui } = list.ed
  if (!ui.get().expanded.has(id)) ui.set(({ expanded }) => ({ expanded: new Set([...expanded, id]) }))
}

/** Opens or closes a row. If `withDescendants` is true, also all rows inside it. */
export function toggleLayerExpanded(list: LayerList, layerId: string, withDescendants: boolean): void {
  const expanded = new Set(list.ed.ui.get().expanded)
  const opens = !expanded.has(layerId)
  const change = (at: string) => {
    const row = list.tree.nodes.get(at)
    if (!row || row.children.length === 0) return
    if (opens) expanded.add(at)
    else expanded.delete(at)
    if (withDescendants) for (const child of row.children) change(child)
  }
  change(layerId)
  list.ed.ui.set({ expanded })
}

/** A position in the list of layers. */
interface RowPosition {
  /** Index of the row. Below the last one, it is the number of rows. */
  index: number
  /** Vertical position within the row, from 0 (top) to 1 (bottom). */
  fraction: number
  /** Whether this is the top-level row that stays visible above its contents while they scroll. */
  stuck: boolean
}

/**
 * Handles the pointer in the list of layers: selects rows, drags layers to another position, and locks or hides several
 * layers in one drag.
 */
export class LayerGestures {
  #end: (() => void) | null = null
  /** The list's position in the window. It is measured once per gesture. */
  #box: DOMRect | null = null

  constructor(
    private readonly list: LayerList,
    private readonly view: () => HTMLElement | null,
    private readonly rowHeight: () => number,
  ) {}

  get active(): boolean {
    return this.#end !== null
  }

  /** Ends a running gesture, because the list is about to be removed. */
  stop(): void {
    this.#end?.()
  }

  press(event: ReactPointerEvent, id: string): void {
    if (event.button !== 0) return
    selectOnPressOrTap(event, () => this.#selectPressed(event, id))
  }

  #selectPressed(event: ReactPointerEvent, id: string) {
    const { list } = this
    const { ed, tree, rows } = list
    const { refs } = ed.store.selection
    const toggles = isToggleModifier(event)
    const icon = (event.target as Element).closest('[data-layer-icon]')
    if (icon && !event.shiftKey && !toggles) {
      this.#selectOnly(id)
      ed.engine.command('ZOOM_TO_SELECTION', { animate: motionDuration(GLIDE_MS) })
      return
    }
    let deferred = false
    if (event.shiftKey) {
      const { anchor } = ed.ui.get()
      // A range normally starts at the anchor, the row that was last clicked without Shift. If the anchor isn't
      // selected any more, the selection was changed with keys or on the canvas, and the range starts at that
      // selection.
      const holds = anchor !== null && [anchor, ...ancestorsOf(tree, anchor)].some((id) => refs.includes(id))
      const from = holds ? anchor : (refs[0] ?? null)
      list.select(layersInRange(tree, rows, from, id))
    } else if (toggles) {
      list.select(toggleInSelection(tree, refs, id))
      ed.ui.set({ anchor: id })
    } else if (refs.includes(id)) deferred = true
    else this.#selectOnly(id)
    // On a touch screen, don't start a drag, because moving the finger scrolls the list.
    if (event.pointerType !== 'touch') this.#follow(event, id, deferred)
    else if (deferred) this.#selectOnly(id)
  }

  #selectOnly(id: string) {
    this.list.select([id])
    this.list.ed.ui.set({ anchor: id })
  }

  #follow(press: ReactPointerEvent, id: string, deferred: boolean) {
    const { list } = this
    const { engine } = list.ed
    const movable = !list.tree.nodes.get(id)?.derived
    let moving: readonly string[] | null = null
    let at = { x: press.clientX, y: press.clientY }
    let toOpen: string | null = null
    let timer: ReturnType<typeof setTimeout> | undefined
    const view = this.view()
    this.#box = null
    const show = () => {
      if (moving) list.setDropTarget(this.#dropTargetAt(at.x, at.y, moving))
    }
    const scroll = view && new EdgeScroll(view, this.rowHeight(), show)
    const expandUnder = () => {
      const place = this.#rowPositionAt(at.x, at.y)
      const row = place && !place.stuck ? list.rows[place.index] : undefined
      const next = row && place ? rowToOpenWhileDragging(row, place.fraction) : null
      if (next === toOpen) return
      clearTimeout(timer)
      toOpen = next
      if (next)
        timer = setTimeout(() => {
          openRow(list, next)
          show()
        }, HOVER_EXPAND_MS)
    }
    const finish = () => {
      clearTimeout(timer)
      scroll?.stop()
      list.setDropTarget(null)
      delete document.documentElement.dataset.cursor
      this.#end = null
    }
    this.#end = trackPointer(press, {
      takesEscape: () => moving !== null,
      move: (event) => {
        const from = { x: press.clientX, y: press.clientY }
        at = { x: event.clientX, y: event.clientY }
        if (!moving) {
          if (!movable || Math.hypot(at.x - from.x, at.y - from.y) <= DRAG_THRESHOLD) return
          moving = draggedLayers(list.tree, list.rows, list.ed.store.selection.refs, id)
          document.documentElement.dataset.cursor = 'grabbing'
          engine.setHover([])
        }
        scroll?.follow(at.y)
        show()
        expandUnder()
      },
      release: (event) => {
        const target = moving && this.#dropTargetAt(event.clientX, event.clientY, moving)
        finish()
        if (!moving) {
          if (deferred) this.#selectOnly(id)
          return
        }
        if (!target) return
        if (engine.moveNodes(moving, target.parent, target.index) <= 0)
          showToast({ message: t("The layers can't go there") })
        else if (target.position === 'inside') list.expandAncestorsOf(moving)
      },
      cancel: finish,
    })
  }

  #rowPositionAt(x: number, y: number): RowPosition | null {
    const view = this.view()
    if (!view) return null
    this.#box ??= view.getBoundingClientRect()
    const box = this.#box
    if (x < box.left || x >= box.right || y < box.top || y >= box.bottom) return null
    const height = this.rowHeight()
    const within = y - box.top
    const exact = (within + view.scrollTop) / height
    const index = Math.min(this.list.rows.length, Math.floor(exact))
    const block = within < height ? this.list.stickyBlockAt(index) : null
    if (block && view.scrollTop > block.start * height && block.end > block.start + 1)
      return { index: block.start, fraction: within / height, stuck: true }
    return { index, fraction: exact - Math.floor(exact), stuck: false }
  }

  #dropTargetAt(x: number, y: number, moving: readonly string[]): DropTarget | null {
    const place = this.#rowPositionAt(x, y)
    const { tree, rows } = this.list
    return place && findDropTarget(tree, rows, place.index, place.fraction, moving)
  }

  /**
   * Locks, unlocks, hides or shows the pressed row, and does the same with every row that the pointer crosses. All this
   * is one undo step.
   */
  startToggleDrag(event: ReactPointerEvent, kind: 'lock' | 'visible', layerId: string): void {
    const { list } = this
    const { engine } = list.ed
    const details = list.tree.details.of(layerId)
    const on = kind === 'lock' ? !details.locked : details.visible
    const label = kind === 'lock' ? (on ? 'Lock' : 'Unlock') : on ? 'Hide' : 'Show'
    if (this.#end || engine.txnBegin(label) !== OK) return
    const done = new Set<string>()
    const set = (at: string) => {
      const row = list.tree.nodes.get(at)
      if (!row || done.has(at)) return
      done.add(at)
      const now = list.tree.details.of(at)
      if (kind === 'visible') {
        if (now.visible === on) engine.setProps([at], { visible: !on })
      } else if (!row.derived && now.locked !== on) engine.setProps([at], { locked: on })
    }
    set(layerId)
    const view = this.view()
    this.#box = null
    let at = { x: event.clientX, y: event.clientY }
    let last: number | null = null
    const cross = () => {
      const place = this.#rowPositionAt(at.x, at.y)
      // A fast pointer skips rows, so include the rows in between. For the row that stays visible at the top this isn't
      // possible, because its neighbours in the list aren't those on the screen.
      const from = place?.stuck ? null : last
      last = place && !place.stuck ? place.index : null
      if (!place) return
      const [first, end] = [Math.min(from ?? place.index, place.index), Math.max(from ?? 0, place.index) + 1]
      for (const row of list.rows.slice(first, end)) set(row.id)
    }
    cross()
    const scroll = view && new EdgeScroll(view, this.rowHeight(), cross)
    const finish = () => {
      scroll?.stop()
      this.#end = null
    }
    this.#end = trackPointer(event, {
      move: (next) => {
        at = { x: next.clientX, y: next.clientY }
        scroll?.follow(at.y)
        cross()
      },
      release: () => {
        finish()
        engine.txnCommit()
      },
      // Always end the undo step. While it is open, nothing else can be changed.
      cancel: (reason) => {
        finish()
        if (engine.destroyed) return
        // On a touch screen, this means that the user is scrolling the list, so discard the changes.
        if (reason === 'escape' || event.pointerType === 'touch') engine.txnCancel()
        else engine.txnCommit()
      },
    })
  }
}
