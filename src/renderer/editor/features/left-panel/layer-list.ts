import { flushSync } from 'react-dom'
import type { IconName } from '../../../design/index.ts'
import { layerRowExtent, onFontsLoaded } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import {
  ancestorsOf,
  type DropTarget,
  detailsWindow,
  isAbsolute,
  openedFor,
  type Run,
  stickyBlocks,
  toggledRows,
  type VisibleRow,
  visibleRows,
} from '../../controller/layer-rows.ts'
import type { LayerTree } from '../../controller/layer-tree.ts'
import {
  editorLayerIcon,
  isStrongRow,
  layerColors,
  layerKind,
  layerShape,
  lookOf,
} from '../../layers/kinds.ts'
import { whenIdle } from '../../session/idle.ts'
import { thumbnailNode } from '../../session/thumbnail.ts'

/** All that a row shows; the same object while none of it changed. */
export interface RowLook {
  depth: number
  name: string
  icon: IconName
  /** In English. */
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
  run: Run
  drop: DropTarget['position'] | undefined
}

const MEASURED_AT_ONCE = 150
const MEASURE_MS = 30

/**
 * The layers list's state beside React: each row reads its own look and draws again only when that changed, so
 * that selecting, hovering and renaming cost the same in a list of ten layers and of ten thousand.
 */
export class LayerList {
  tree: LayerTree
  rows: readonly VisibleRow[] = []
  sticky: ReturnType<typeof stickyBlocks> = () => null
  /** In px; grows while names are measured in idle moments. */
  width = 0
  /** The row that the list brings into view. */
  revealed: { index: number } | null = null
  drop: DropTarget | null = null
  /** What rows show instead of their names. */
  texts: ReadonlyMap<string, string> = new Map()

  #expanded: ReadonlySet<string> | null = null
  #selection = new Set<string>()
  #thumbnail: string | null = null
  #own: readonly string[] | null = null
  /** Something was selected elsewhere, and the list has not gone there yet. */
  #behind = false
  #toReveal = false
  #unfolding = false
  /** Rows that are open for the selection alone. */
  readonly #lent = new Set<string>()
  #frame = 0
  #stopMeasuring = () => {}
  readonly #looks = new Map<string, RowLook>()
  /** By row, the looks that were worked out since the last change: React asks for each several times. */
  readonly #current = new Map<string, RowLook | null>()
  /** Where rows stood when they were last drawn, and how far the last one that was looked for had moved. */
  readonly #indexes = new Map<string, number>()
  #moved = 0
  readonly #listeners = new Set<() => void>()
  readonly #offs: (() => void)[]

  /** With a `root`, only what lies in that layer. */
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
        this.#behind = !same(this.#own, store.selection.refs)
        later()
        if (!this.#behind) return
        this.#own = null
        // a jump draws every row anew: the canvas doesn't wait for that
        ed.frameQueue.add(this.#jump)
      }),
      store.subscribe('hover', later),
      // names in letters that no row had before load their part of the face first
      onFontsLoaded(() => this.#measure()),
      ui.subscribe(() => {
        const before = shown
        shown = ui.get()
        if (this.#unfolding) return
        const { expanded, renaming } = shown
        // closed by hand: opened again, it stays so
        if (expanded !== before.expanded)
          for (const id of this.#lent) if (!expanded.has(id)) this.#lent.delete(id)
        // at once: the next key already belongs to the name's field
        if (renaming !== before.renaming && renaming?.kind === 'layer') this.reveal(renaming.id)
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

  /** Selects from the list itself, which then stays where it is scrolled to. */
  select(refs: readonly string[]): void {
    // rows among which a hand is at work don't close once nothing is selected any more
    if (this.#lent.size > 0) for (const id of this.#around(refs)) this.#lent.delete(id)
    this.#own = refs
    this.ed.engine.setSelection(refs)
  }

  setDrop(drop: DropTarget | null): void {
    if (drop?.row === this.drop?.row && drop?.position === this.drop?.position) {
      this.drop = drop
      return
    }
    this.drop = drop
    this.#tell()
  }

  setTexts(texts: ReadonlyMap<string, string>): void {
    if (texts === this.texts) return
    this.texts = texts
    this.#tell()
  }

  /** Opens what layers lie in. Those dropped on a slot lie in its content, which is another row than the slot's. */
  unfoldTo(ids: readonly string[]): void {
    const around = this.#around(ids)
    for (const id of around) this.#lent.delete(id)
    const { expanded } = this.ed.ui.get()
    if ([...around].some((id) => !expanded.has(id))) this.#unfold(new Set([...expanded, ...around]))
    this.update()
  }

  /** Brings a layer's row into view, whatever it lies in. */
  reveal(id: string): void {
    this.unfoldTo([id])
    const index = this.indexOf(id)
    if (index < 0) return
    this.revealed = { index }
    this.#tell()
  }

  readonly #jump = () => {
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
    const away = moved && !this.#toReveal ? this.#wentAway() : []
    this.#toReveal ||= away.length > 0
    // the containers of what was selected on the canvas open
    if (this.#toReveal) {
      const around = this.#around(away.length > 0 ? away : ed.store.selection.refs)
      this.#unfold(openedFor(around, ed.ui.get().expanded, this.#lent))
    }
    const { expanded } = ed.ui.get()
    const known = this.tree
    this.tree = tree
    const restructured = tree.page !== known.page || tree.structure !== known.structure || !this.#expanded
    if (restructured || expanded !== this.#expanded) {
      const before = restructured ? null : this.#expanded
      this.#expanded = expanded
      this.rows =
        (before && toggledRows(tree, this.rows, before, expanded)) ?? visibleRows(tree, expanded, this.root)
      this.sticky = stickyBlocks(this.rows)
      this.#thumbnail = thumbnailNode(ed)
      this.#measure()
    }
    this.#selection = new Set(ed.store.selection.refs)
    if (this.#toReveal) {
      const index = this.rows.findIndex(({ id }) => this.#selection.has(id))
      // a layer that was just drawn may not be in the tree yet
      if (index >= 0 || this.#selection.size === 0) this.#toReveal = false
      if (index >= 0) this.revealed = { index }
    }
    this.#tell()
  }

  /** The selected layers that had rows, if some of them were moved into closed containers. Others were folded away by hand. */
  #wentAway(): string[] {
    const selected = new Set(this.ed.store.selection.refs)
    const rows = this.rows.filter(({ id }) => selected.has(id)).map(({ id }) => id)
    const { expanded } = this.ed.ui.get()
    return [...this.#around(rows)].some((id) => !expanded.has(id)) ? rows : []
  }

  #around(ids: readonly string[]): Set<string> {
    const tree = this.ed.getTree()
    tree.nodes.prefetch(ids)
    const around = new Set(ids.flatMap((id) => ancestorsOf(tree, id)))
    around.delete(this.ed.store.page)
    return around
  }

  #unfold(expanded: ReadonlySet<string>) {
    const { ui } = this.ed
    if (expanded === ui.get().expanded) return
    // whoever unfolds goes on to update the list
    this.#unfolding = true
    ui.set({ expanded })
    this.#unfolding = false
  }

  #highlighted(id: string | undefined): boolean {
    return id !== undefined && (this.#selection.has(id) || this.#inside(id))
  }

  /** Lies in a selected layer. */
  #inside(id: string): boolean {
    if (this.#selection.size === 0) return false
    return ancestorsOf(this.tree, id).some((above) => this.#selection.has(above))
  }

  /** Highlighted rows that touch are drawn as one block. */
  #runAt(index: number): Run {
    const before = this.#highlighted(this.rows[index - 1]?.id)
    const after = this.#highlighted(this.rows[index + 1]?.id)
    return before ? (after ? 'middle' : 'end') : after ? 'start' : 'single'
  }

  #tell() {
    this.#current.clear()
    for (const listener of [...this.#listeners]) listener()
  }

  isSelected(id: string): boolean {
    return this.#selection.has(id)
  }

  /** The layer of a row that is about to be drawn. */
  idAt(rows: readonly VisibleRow[], index: number): string {
    const { id } = rows[index]
    this.#indexes.set(id, index)
    return id
  }

  /** −1 without a row. Rows in view move together, so the list is searched for one of them only. */
  indexOf(id: string): number {
    const { rows } = this
    const was = this.#indexes.get(id) ?? 0
    if (rows[was]?.id === id) return was
    const index =
      rows[was + this.#moved]?.id === id ? was + this.#moved : rows.findIndex((row) => row.id === id)
    if (index < 0) return index
    this.#moved = index - was
    this.#indexes.set(id, index)
    return index
  }

  look(id: string): RowLook | null {
    let look = this.#current.get(id)
    if (look === undefined) this.#current.set(id, (look = this.#lookAt(this.indexOf(id))))
    return look
  }

  #lookAt(index: number): RowLook | null {
    const shown = this.rows[index]
    const row = shown && this.tree.nodes.get(shown.id)
    if (!shown || !row) return null
    const { tree, ed } = this
    const { id, depth } = shown
    if (!tree.details.has(id)) tree.details.prefetch(detailsWindow(this.rows, index))
    const details = tree.details.of(id)
    const look = { ...row, ...details }
    const parent = lookOf(tree, row.parent)
    const cover = id === this.#thumbnail
    const shape = cover ? undefined : layerShape(look)
    const { renaming } = ed.ui.get()
    const editing = renaming?.kind === 'layer' && renaming.id === id
    const selected = this.#selection.has(id)
    const inside = this.#inside(id)
    const next: RowLook = {
      depth,
      name: editing ? details.name : (this.texts.get(id) ?? details.name),
      icon: cover ? '16.thumbnail' : editorLayerIcon(look, parent),
      kindLabel: layerKind(look, parent),
      shape: shape?.kind,
      aspect: shape?.aspect ?? 1,
      absolute: isAbsolute(tree, row),
      ...layerColors(row),
      expanded: shown.expandable ? shown.expanded : undefined,
      selected,
      selectedAncestor: inside,
      hovered: ed.store.hover === id,
      strong: isStrongRow(row, depth),
      locked: details.locked,
      hidden: !details.visible,
      hiddenAncestor: details.visible && ancestorsOf(tree, id).some((up) => !tree.details.of(up).visible),
      derived: row.derived === true,
      renaming: editing,
      run: selected || inside ? this.#runAt(index) : 'single',
      drop: this.drop?.row === id ? this.drop.position : undefined,
    }
    const kept = this.#looks.get(id)
    if (kept && (Object.keys(next) as (keyof RowLook)[]).every((key) => kept[key] === next[key])) return kept
    if (kept && kept.name !== next.name) this.#widenFor(next)
    if (this.#looks.size > 500) this.#looks.clear()
    this.#looks.set(id, next)
    return next
  }

  /** A new name may be longer than all that were measured. */
  #widenFor({ depth, name }: RowLook) {
    const width = Math.ceil(layerRowExtent(depth, name))
    if (width <= this.width) return
    // rows ask for their looks while they are drawn
    requestAnimationFrame(() => {
      this.width = Math.max(this.width, width)
      this.#tell()
    })
  }

  /** Finds the widest row without holding up a frame. */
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
        widest = Math.max(widest, layerRowExtent(depth, names[i] ?? ''))
      at += part.length
      if (at < rows.length) this.#stopMeasuring = whenIdle(go, MEASURE_MS)
      const width = Math.ceil(at < rows.length ? Math.max(widest, this.width) : widest)
      if (width === this.width) return
      this.width = width
      this.#tell()
    }
    this.#stopMeasuring = whenIdle(go, MEASURE_MS)
  }
}

const same = (a: readonly string[] | null, b: readonly string[]) =>
  a?.length === b.length && a.every((id, i) => id === b[i])
