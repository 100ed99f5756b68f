import { flushSync } from 'react-dom'
import type { IconName } from '../../../design/index.ts'
import { layerRowWidth, onFontsLoaded } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import {
  ancestorsOf,
  type BlockPosition,
  createTopLevelBlockFinder,
  type DropTarget,
  ignoresAutoLayout,
  rowsToReadWith,
  syncExpandedWithSelection,
  updateToggledRows,
  type VisibleRow,
  visibleRows,
} from '../../controller/layer-rows.ts'
import type { LayerTree } from '../../controller/layer-tree.ts'
import {
  editorLayerIcon,
  isBoldRow,
  layerIconShape,
  layerRowColors,
  layerTypeName,
  rowWithDetails,
} from '../../layers/layer-icons.ts'
import { whenIdle } from '../../session/scheduling.ts'
import { chosenThumbnailFrameId } from '../../session/thumbnail.ts'

/**
 * Everything that a row shows. A row gets a new object only if something in it has changed, and is only then rendered
 * again.
 */
export interface RowData {
  depth: number
  name: string
  icon: IconName
  /** Name of the layer's type in English. It is translated when the row is rendered. */
  kindLabel: string
  shape: 'ellipse' | 'rectangle' | undefined
  aspect: number
  absolute: boolean
  kind: 'default' | 'component' | 'instance'
  tone: 'default' | 'component'
  expanded: boolean | undefined
  selected: boolean
  selectedAncestor: boolean
  hovered: boolean
  strong: boolean
  locked: boolean
  hidden: boolean
  hiddenAncestor: boolean
  derived: boolean
  renaming: boolean
  run: BlockPosition
  drop: DropTarget['position'] | undefined
}

const MEASURED_AT_ONCE = 150
const MEASURE_MS = 30

/**
 * The state of the list of layers, which is kept outside of React. Each row only reads the data of its layer, and is
 * only rendered again if this data has changed. Selecting, hovering and renaming therefore take the same time with ten
 * layers as with ten thousand.
 */
export class LayerList {
  tree: LayerTree
  rows: readonly VisibleRow[] = []
  stickyBlockAt: ReturnType<typeof createTopLevelBlockFinder> = () => null
  /** Width of the widest row, in px. It can grow while names are being measured in idle time. */
  width = 0
  /** The row to which the list scrolls. */
  scrollTarget: { index: number } | null = null
  drop: DropTarget | null = null
  /** Texts that rows show instead of the layers' names while a change of names is animated, by layer id. */
  texts: ReadonlyMap<string, string> = new Map()

  #expanded: ReadonlySet<string> | null = null
  #selection = new Set<string>()
  #thumbnail: string | null = null
  #ownSelection: readonly string[] | null = null
  /** Whether something was selected outside the list and the list hasn't scrolled there yet. */
  #behind = false
  #toReveal = false
  #unfolding = false
  /** Ids of rows that were opened only to show a selected layer. They close when the selection changes. */
  readonly #openForSelection = new Set<string>()
  #frame = 0
  #stopMeasuring = () => {}
  readonly #rowData = new Map<string, RowData>()
  /** Caches the data of each row until the next change, because React requests it several times per update. */
  readonly #currentRowData = new Map<string, RowData | null>()
  /** The index of each row when it was last rendered. */
  readonly #indexes = new Map<string, number>()
  /**
   * By how many rows the last row that `indexOf` had to search for had moved. Other rows have usually moved by the same
   * distance.
   */
  #lastShift = 0
  readonly #listeners = new Set<() => void>()
  readonly #offs: (() => void)[]

  /** If `root` is given, the list contains only the layers inside it. */
  constructor(
    readonly ed: EditorController,
    readonly root?: string,
  ) {
    const { store, ui } = ed
    this.tree = ed.getTree()
    const later = () => {
      this.#frame ||= requestAnimationFrame(() => this.update())
    }
    let shown = ui.get()
    this.#offs = [
      ed.subscribeTree(() => this.#catchUp()),
      store.subscribe('selection', () => {
        this.#toReveal = false
        this.#behind = !hasSameIds(this.#ownSelection, store.selection.refs)
        later()
        if (!this.#behind) return
        this.#ownSelection = null
        // Scrolling to the selected layer renders all rows again, so update the canvas first.
        ed.frameQueue.add(this.#scrollToSelection)
      }),
      store.subscribe('hover', later),
      // Fonts load their characters in parts, so measure the names again when another part has loaded.
      onFontsLoaded(() => this.#measure()),
      ui.subscribe(() => {
        const before = shown
        shown = ui.get()
        if (this.#unfolding) return
        const { expanded, renaming } = shown
        // Rows that were opened automatically close when the selection changes. If the user closes such a row and opens
        // it again, it stays open.
        if (expanded !== before.expanded)
          for (const id of this.#openForSelection) if (!expanded.has(id)) this.#openForSelection.delete(id)
        // Do this immediately, because the next key is already meant for the name's text field.
        if (renaming !== before.renaming && renaming?.kind === 'layer') this.scrollToLayer(renaming.id)
        else if (expanded !== before.expanded || renaming !== before.renaming) this.update()
      }),
    ]
    this.#toReveal = store.selection.refs.length > 0
    this.update()
  }

  dispose(): void {
    for (const off of this.#offs) off()
    this.#behind = false
    cancelAnimationFrame(this.#frame)
    this.#stopMeasuring()
    this.#listeners.clear()
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Selects layers that the user has clicked in the list. The list doesn't scroll then. */
  select(layerIds: readonly string[]): void {
    // Keep the rows open in which the user is selecting layers.
    if (this.#openForSelection.size > 0)
      for (const id of this.#ancestorsOfAll(layerIds)) this.#openForSelection.delete(id)
    this.#ownSelection = layerIds
    this.ed.engine.setSelection(layerIds)
  }

  setDropTarget(drop: DropTarget | null): void {
    if (drop?.row === this.drop?.row && drop?.position === this.drop?.position) {
      this.drop = drop
      return
    }
    this.drop = drop
    this.#notifyListeners()
  }

  setAnimatedNames(namesByLayer: ReadonlyMap<string, string>): void {
    if (namesByLayer === this.texts) return
    this.texts = namesByLayer
    this.#notifyListeners()
  }

  /**
   * Opens all rows that contain these layers. This also includes rows that the caller may not know of: a layer dropped
   * on a slot ends up inside the slot's content, which is a separate row.
   */
  expandAncestorsOf(layerIds: readonly string[]): void {
    const around = this.#ancestorsOfAll(layerIds)
    for (const id of around) this.#openForSelection.delete(id)
    const { expanded } = this.ed.ui.get()
    if ([...around].some((id) => !expanded.has(id))) this.#setExpanded(new Set([...expanded, ...around]))
    this.update()
  }

  /** Scrolls to a layer's row, after opening the rows that contain it. */
  scrollToLayer(id: string): void {
    this.expandAncestorsOf([id])
    const index = this.indexOf(id)
    if (index < 0) return
    this.scrollTarget = { index }
    this.#notifyListeners()
  }

  readonly #scrollToSelection = () => {
    if (this.#behind) flushSync(() => this.#catchUp())
  }

  #catchUp() {
    this.#toReveal ||= this.#behind
    this.#behind = false
    this.update()
  }

  update(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = 0
    const { ed } = this
    if (ed.engine.destroyed) return
    const tree = ed.getTree()
    const moved = tree.page === this.tree.page && tree.structure !== this.tree.structure
    const away = moved && !this.#toReveal ? this.#findLayersMovedIntoClosedRows() : []
    this.#toReveal ||= away.length > 0
    // Open the rows that contain the selected layers.
    if (this.#toReveal) {
      const around = this.#ancestorsOfAll(away.length > 0 ? away : ed.store.selection.refs)
      this.#setExpanded(syncExpandedWithSelection(around, ed.ui.get().expanded, this.#openForSelection))
    }
    const { expanded } = ed.ui.get()
    const known = this.tree
    this.tree = tree
    const restructured = tree.page !== known.page || tree.structure !== known.structure || !this.#expanded
    if (restructured || expanded !== this.#expanded) {
      const before = restructured ? null : this.#expanded
      this.#expanded = expanded
      this.rows =
        (before && updateToggledRows(tree, this.rows, before, expanded)) ??
        visibleRows(tree, expanded, this.root)
      this.stickyBlockAt = createTopLevelBlockFinder(this.rows)
      this.#thumbnail = chosenThumbnailFrameId(ed)
      this.#measure()
    }
    this.#selection = new Set(ed.store.selection.refs)
    if (this.#toReveal) {
      const index = this.rows.findIndex(({ id }) => this.#selection.has(id))
      // A layer that was just drawn may not be in the tree yet. Then try again at the next update.
      if (index >= 0 || this.#selection.size === 0) this.#toReveal = false
      if (index >= 0) this.scrollTarget = { index }
    }
    this.#notifyListeners()
  }

  /**
   * Returns the selected layers if some of them were just moved into closed rows. Ignores layers that had no row
   * before, because the user has closed the row that contains them.
   */
  #findLayersMovedIntoClosedRows(): string[] {
    const selected = new Set(this.ed.store.selection.refs)
    const rows = this.rows.filter(({ id }) => selected.has(id)).map(({ id }) => id)
    const { expanded } = this.ed.ui.get()
    return [...this.#ancestorsOfAll(rows)].some((id) => !expanded.has(id)) ? rows : []
  }

  #ancestorsOfAll(ids: readonly string[]): Set<string> {
    const tree = this.ed.getTree()
    tree.nodes.prefetch(ids)
    const around = new Set(ids.flatMap((id) => ancestorsOf(tree, id)))
    around.delete(this.ed.store.page)
    return around
  }

  #setExpanded(expanded: ReadonlySet<string>) {
    const { ui } = this.ed
    if (expanded === ui.get().expanded) return
    // The caller updates the list, so the listener for `expanded` must not do it as well.
    this.#unfolding = true
    ui.set({ expanded })
    this.#unfolding = false
  }

  #isHighlighted(id: string | undefined): boolean {
    return id !== undefined && (this.#selection.has(id) || this.#isInsideSelected(id))
  }

  #isInsideSelected(id: string): boolean {
    if (this.#selection.size === 0) return false
    return ancestorsOf(this.tree, id).some((above) => this.#selection.has(above))
  }

  /**
   * Adjacent highlighted rows are drawn as one block. Returns whether a row is at the start, in the middle or at the
   * end of its block.
   */
  #highlightRunAt(index: number): BlockPosition {
    const before = this.#isHighlighted(this.rows[index - 1]?.id)
    const after = this.#isHighlighted(this.rows[index + 1]?.id)
    return before ? (after ? 'middle' : 'end') : after ? 'start' : 'single'
  }

  #notifyListeners() {
    this.#currentRowData.clear()
    for (const listener of [...this.#listeners]) listener()
  }

  isSelected(id: string): boolean {
    return this.#selection.has(id)
  }

  /** Returns the layer of a row that is about to be rendered, and remembers the row's index. */
  rememberRowAndGetLayerId(rows: readonly VisibleRow[], index: number): string {
    const { id } = rows[index]
    this.#indexes.set(id, index)
    return id
  }

  /**
   * Returns the index of a layer's row, or -1 if it has none. After a change, visible rows have usually moved by the
   * same distance, so it is enough to search for one of them.
   */
  indexOf(id: string): number {
    const { rows } = this
    const was = this.#indexes.get(id) ?? 0
    if (rows[was]?.id === id) return was
    const index =
      rows[was + this.#lastShift]?.id === id ? was + this.#lastShift : rows.findIndex((row) => row.id === id)
    if (index < 0) return index
    this.#lastShift = index - was
    this.#indexes.set(id, index)
    return index
  }

  getRowData(layerId: string): RowData | null {
    let look = this.#currentRowData.get(layerId)
    if (look === undefined)
      this.#currentRowData.set(layerId, (look = this.#createRowData(this.indexOf(layerId))))
    return look
  }

  #createRowData(index: number): RowData | null {
    const shown = this.rows[index]
    const row = shown && this.tree.nodes.get(shown.id)
    if (!shown || !row) return null
    const { tree, ed } = this
    const { id, depth } = shown
    if (!tree.details.has(id)) tree.details.prefetch(rowsToReadWith(this.rows, index))
    const details = tree.details.of(id)
    const look = { ...row, ...details }
    const parent = rowWithDetails(tree, row.parent)
    const cover = id === this.#thumbnail
    const shape = cover ? undefined : layerIconShape(look)
    const { renaming } = ed.ui.get()
    const editing = renaming?.kind === 'layer' && renaming.id === id
    const selected = this.#selection.has(id)
    const inside = this.#isInsideSelected(id)
    const next: RowData = {
      depth,
      name: editing ? details.name : (this.texts.get(id) ?? details.name),
      icon: cover ? '16.thumbnail' : editorLayerIcon(look, parent),
      kindLabel: layerTypeName(look, parent),
      shape: shape?.kind,
      aspect: shape?.aspect ?? 1,
      absolute: ignoresAutoLayout(tree, row),
      ...layerRowColors(row),
      expanded: shown.expandable ? shown.expanded : undefined,
      selected,
      selectedAncestor: inside,
      hovered: ed.store.hover === id,
      strong: isBoldRow(row, depth),
      locked: details.locked,
      hidden: !details.visible,
      hiddenAncestor: details.visible && ancestorsOf(tree, id).some((up) => !tree.details.of(up).visible),
      derived: row.derived === true,
      renaming: editing,
      run: selected || inside ? this.#highlightRunAt(index) : 'single',
      drop: this.drop?.row === id ? this.drop.position : undefined,
    }
    const kept = this.#rowData.get(id)
    if (kept && (Object.keys(next) as (keyof RowData)[]).every((key) => kept[key] === next[key])) return kept
    if (kept && kept.name !== next.name) this.#widenFor(next)
    if (this.#rowData.size > 500) this.#rowData.clear()
    this.#rowData.set(id, next)
    return next
  }

  /** Makes the list wider if a layer's new name is longer than all others. */
  #widenFor({ depth, name }: RowData) {
    const width = Math.ceil(layerRowWidth(depth, name))
    if (width <= this.width) return
    // This runs while rows are being rendered, when React doesn't allow updates.
    requestAnimationFrame(() => {
      this.width = Math.max(this.width, width)
      this.#notifyListeners()
    })
  }

  /** Finds the widest row. Names are measured in idle time, because that is slow. */
  #measure() {
    this.#stopMeasuring()
    const { rows, tree } = this
    let at = 0
    let widest = 0
    const go = () => {
      if (this.ed.engine.destroyed) return
      const part = rows.slice(at, at + MEASURED_AT_ONCE)
      const names = tree.details.names(part.map(({ id }) => id))
      for (const [i, { depth }] of part.entries())
        widest = Math.max(widest, layerRowWidth(depth, names[i] ?? ''))
      at += part.length
      if (at < rows.length) this.#stopMeasuring = whenIdle(go, MEASURE_MS)
      const width = Math.ceil(at < rows.length ? Math.max(widest, this.width) : widest)
      if (width === this.width) return
      this.width = width
      this.#notifyListeners()
    }
    this.#stopMeasuring = whenIdle(go, MEASURE_MS)
  }
}

const hasSameIds = (a: readonly string[] | null, b: readonly string[]) =>
  a?.length === b.length && a.every((id, i) => id === b[i])
