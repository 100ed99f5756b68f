/*
 * Shows the layers of a page as a tree and turns presses, double-clicks and renames on its rows
 * into selections and edits. `EditorLayers` owns a `LayerList`, which it creates for the editor
 * and root and disposes of when either changes. `LayerListView` subscribes to the rows, width and
 * scroll target of that list, and each `LayerListRow` subscribes to the data of its own layer. All
 * rows share one `LayerGestures` object, so it can tell them whether a gesture is in progress.
 */
import {
  memo,
  type PointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { ExitReason } from '../../../../shared/design/interaction.ts'
import { selectionAfterClick } from '../../../../shared/dev/panel/layers.ts'
import { LAYER_ROW_LARGE, LayerRow, size, useT, VirtualList } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import { LayerThumb } from '../../layers/LayerThumb.tsx'
import { type LayerThumbnails, layerThumbnailsOf } from '../../layers/layer-thumbnails.ts'
import { useAnimatedLayerNames } from '../../layers/rename-animation.ts'
import { selectOnPressOrTap } from '../../layers/track-pointer.ts'
import { nextTask } from '../../session/scheduling.ts'
import { LayerGestures, toggleLayerExpanded } from './layer-gestures.ts'
import { LayerList } from './layer-list.ts'

const LARGE_PAGE = 5000

interface ListProps {
  list: LayerList
  gestures: LayerGestures
  /** Whether the user can only select layers, not move, rename, lock or hide them. */
  still: boolean
  /** Provides images of the layers for their rows. Null if the rows don't show any. */
  thumbs: LayerThumbnails | null
}

/** Lists the current page's layers, frontmost first. If `root` is given, lists only the layers inside it. */
export function EditorLayers({ root }: { root?: string }) {
  const ed = useEditor()
  const [list, setList] = useState<LayerList | null>(null)
  // A layout effect lets a small page get its list before the browser paints, so the panel doesn't
  // flash empty.
  useLayoutEffect(() => {
    let made: LayerList | null = null
    let wanted = true
    const make = () => {
      if (wanted) setList((made = new LayerList(ed, root)))
    }
    // Building the list of a large page takes time, so show the rest of the editor first.
    if (ed.engine.stats().nodes > LARGE_PAGE) void nextTask().then(make)
    else make()
    // Clearing `wanted` keeps a delayed `make` from building a list after the cleanup, when
    // nothing would dispose of it any more. A list that was already built is disposed of here.
    return () => {
      wanted = false
      made?.dispose()
    }
  }, [ed, root])
  return list && <LayerListView list={list} />
}

function LayerListView({ list }: { list: LayerList }) {
  const t = useT()
  const { ed } = list
  const holder = useRef<HTMLDivElement>(null)
  const large = useUi((ui) => ui.mode === 'social')
  const still = useUi((ui) => ui.mode === 'dev' || ui.viewOnly === true)
  const rowHeight = large ? LAYER_ROW_LARGE : size['layer-row']
  // The gestures object is created once per list, so it reads the row height through this ref. A
  // switch between normal and large rows then reaches it without replacing it, which would stop a
  // gesture in progress.
  const height = useRef(rowHeight)
  height.current = rowHeight
  const gestures = useMemo(
    () =>
      new LayerGestures(
        list,
        () => scrollViewportOf(holder.current),
        () => height.current,
      ),
    [list],
  )
  useEffect(() => () => gestures.stop(), [gestures])

  const texts = useAnimatedLayerNames()
  useLayoutEffect(() => list.setAnimatedNames(texts), [list, texts])
  // React compares snapshots by identity, so `list.rows` has to stay the same array until the rows
  // change.
  const rows = useSyncExternalStore(list.subscribe, () => list.rows)
  const width = useSyncExternalStore(list.subscribe, () => list.width)
  const revealed = useSyncExternalStore(list.subscribe, () => list.scrollTarget)
  // A new content width changes how far the rows extend past the panel without necessarily causing
  // a scroll event, so compute the offsets again.
  useLayoutEffect(() => updateScrollOffsetVariables(holder.current), [width])
  useEffect(() => {
    const view = scrollViewportOf(holder.current)
    if (!view) return
    // Resizing the panel changes how much of the rows is visible, so move their buttons to the new edge.
    const follow = new ResizeObserver(() => updateScrollOffsetVariables(holder.current))
    follow.observe(view)
    return () => follow.disconnect()
  }, [])

  const thumbs = large ? layerThumbnailsOf(ed) : null
  const renderRow = useCallback(
    (index: number) => (
      <LayerListRow
        id={list.rememberRowAndGetLayerId(rows, index)}
        list={list}
        gestures={gestures}
        thumbs={thumbs}
        still={still}
      />
    ),
    [list, rows, gestures, thumbs, still],
  )
  return (
    <div
      className="layers"
      ref={holder}
      onPointerLeave={() => !ed.engine.destroyed && ed.engine.setHover([])}
    >
      <VirtualList
        role="tree"
        label={t('Layers')}
        axis="both"
        count={rows.length}
        rowHeight={rowHeight}
        contentWidth={width}
        renderRow={renderRow}
        stickyBlock={list.stickyBlockAt}
        overscan={4}
        rowId={(index) => rows[index].id}
        scrollToIndex={revealed ?? undefined}
        scrollAlign="vuzir"
        // Leave space for the top-level row that stays visible above its contents.
        scrollTopPad={rowHeight}
        onScroll={(event) => updateScrollOffsetVariables(event.currentTarget.closest('.layers'))}
      />
    </div>
  )
}

/**
 * Finds the scrolling element that `VirtualList` renders inside the holder. Null while it isn't
 * mounted, so callers have to check.
 */
const scrollViewportOf = (holder: HTMLElement | null) =>
  holder?.querySelector<HTMLElement>('.ds-scroll-viewport') ?? null

/** Keeps the buttons for locking and hiding at the edge of the panel, even if the rows are wider than the panel. */
function updateScrollOffsetVariables(listElement: HTMLElement | null) {
  const view = scrollViewportOf(listElement)
  if (!listElement || !view) return
  // Negative distances, which can occur while a browser scrolls past the edge, count as 0.
  // Unchanged values aren't written, which spares style updates while scrolling.
  const set = (name: string, px: number) => {
    const value = `${Math.max(0, px)}px`
    if (listElement.style.getPropertyValue(name) !== value) listElement.style.setProperty(name, value)
  }
  // For example, rows 300 px wide in a 240 px viewport scrolled by 20 px leave 300 - 240 - 20 = 40
  // px unseen on the right and 20 px scrolled away on the left.
  set('--unseen', view.scrollWidth - view.clientWidth - view.scrollLeft)
  set('--scrolled', view.scrollLeft)
}

/**
 * With `memo` and a subscription per row, a change to one layer can redraw its row alone. This
 * relies on `getRowData` returning the same object while the row's data is unchanged.
 */
const LayerListRow = memo(function Row({ id, list, gestures, thumbs, still }: ListProps & { id: string }) {
  const t = useT()
  const look = useSyncExternalStore(list.subscribe, () => list.getRowData(id))
  if (!look) return null
  const { ed } = list
  // Whatever remains in `shown` is spread onto `LayerRow`, so fields that need converting or
  // aren't meant for it are taken out here.
  const { shape, aspect, kindLabel, derived, icon, ...shown } = look
  return (
    <LayerRow
      {...shown}
      id={id}
      icon={icon}
      iconLabel={t(kindLabel)}
      shape={shape && { kind: shape, aspect }}
      thumbnail={thumbs ? <LayerThumb thumbs={thumbs} node={id} icon={icon} /> : undefined}
      tabIndex={shown.selected ? 0 : -1}
      onPointerDown={(event) => {
        // In the modes that only allow selecting, a press never starts a move. While the row is
        // being renamed, presses belong to its text field.
        if (still) selectPressedRow(event, list, id)
        else if (!shown.renaming) gestures.press(event, id)
      }}
      onPointerEnter={() => {
        if (!gestures.active && preferenceValue(ed.ui.get(), 'highlightOnHover')) ed.engine.setHover([id])
      }}
      onDoubleClick={(event) => {
        // A double-click on the thumbnail, or anywhere on the row when editing isn't possible,
        // zooms to the layer. On the icon it does nothing here, and elsewhere it starts renaming.
        const at = event.target as Element
        if (still || at.closest('[data-layer-thumb]')) {
          list.select([id])
          ed.engine.command('ZOOM_TO_SELECTION')
        } else if (!at.closest('[data-layer-icon]')) ed.ui.set({ renaming: { kind: 'layer', id } })
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        // A right-click on a selected row keeps the whole selection, so the menu can act on
        // several layers. On another row, it selects that layer alone first.
        if (!shown.selected) {
          list.select([id])
          ed.ui.set({ anchor: id })
        }
        ed.ui.set({ contextMenu: { x: event.clientX, y: event.clientY, canvas: null } })
      }}
      onToggleExpand={(alt) => toggleLayerExpanded(list, id, alt)}
      onToggleLock={still || derived ? undefined : (event) => gestures.startToggleDrag(event, 'lock', id)}
      onToggleVisible={still ? undefined : (event) => gestures.startToggleDrag(event, 'visible', id)}
      onRename={(name, exit) => finishRenaming(list, id, name, exit)}
    />
  )
})

function selectPressedRow(event: PointerEvent, list: LayerList, id: string) {
  if (event.button !== 0) return
  const adding = event.shiftKey || event.metaKey || event.ctrlKey
  selectOnPressOrTap(event, () => list.select(selectionAfterClick(list.ed.selection, id, adding)))
}

/**
 * Stores the new name, if there is one, and decides what is renamed next. A `newName` of null
 * means that the name stays as it is.
 */
function finishRenaming(list: LayerList, id: string, newName: string | null, exit: ExitReason) {
  const { ed } = list
  if (newName !== null && newName !== list.tree.details.of(id).name)
    ed.setProps([id], { name: newName }, 'Rename')
  const index = list.indexOf(id)
  // Tab moves on to the row below and Shift+Tab to the row above. From the first of three rows,
  // Tab renames the row at index 1. Past either end there is no row, so `next` is undefined and
  // renaming ends.
  const next = exit === 'tab' ? list.rows[index + 1] : exit === 'shift-tab' ? list.rows[index - 1] : undefined
  ed.ui.set({ renaming: next ? { kind: 'layer', id: next.id } : null })
  if (exit === 'enter' || exit === 'escape') ed.focusCanvas()
}
