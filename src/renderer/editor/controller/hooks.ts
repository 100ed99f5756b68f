import { createContext, useContext, useMemo, useSyncExternalStore } from 'react'
import {
  type Camera,
  COLOR_GROUPS,
  DETAIL_GROUPS,
  type Engine,
  type EngineEvent,
  type NodeRecord,
  type PageRow,
  type UndoState,
} from '../../../../engine/index.ts'
import { EditorContext, type EditorController } from './controller.ts'
import type { EngineStore, EngineTopic } from './engine-store.ts'
import type { LayerTree } from './layer-tree.ts'
import type { Store } from './store.ts'
import type { EditorUiState } from './ui-state.ts'

/** How components follow the editor. Each answers the same object while nothing it shows changed. */

/** The controller of the open file. Only for components inside the editor. */
export function useEditor(): EditorController {
  const ed = useContext(EditorContext)
  if (!ed) throw new Error('useEditor: no file is open here')
  return ed
}

export function useStoreSlice<T extends object, R>(store: Store<T>, select: (value: T) => R): R {
  return useSyncExternalStore(store.subscribe, () => select(store.get()))
}

/** A part of the editor's UI state. `select` must answer a kept value, not make a new object. */
export function useUi<R>(select: (ui: EditorUiState) => R): R {
  return useStoreSlice(useEditor().ui, select)
}

// ---------------------------------------------------------------- the engine's state

export function useTopic<R>(store: EngineStore, topic: EngineTopic, read: (store: EngineStore) => R): R {
  const subscribe = useMemo(() => (listener: () => void) => store.subscribe(topic, listener), [store, topic])
  return useSyncExternalStore(subscribe, () => read(store))
}

export const useCamera = (store: EngineStore): Camera => useTopic(store, 'camera', (s) => s.camera)
export const useCurrentPage = (store: EngineStore): string => useTopic(store, 'page', (s) => s.page)
export const useUndoState = (store: EngineStore): UndoState => useTopic(store, 'undo', (s) => s.undo)
export const useEngineSelection = (store: EngineStore): EngineStore['selection'] =>
  useTopic(store, 'selection', (s) => s.selection)

/** A source for `useSyncExternalStore`. */
export interface External<T> {
  subscribe(listener: () => void): () => void
  get(): T
}

/**
 * Around what follows the selection a little later than the canvas. While the one it shows is past, it hears of
 * no change: it would draw old layers with new facts, and all again a frame later.
 */
export const ShownSelection = createContext<{ isPast(): boolean } | null>(null)

export function useExternal<T>({ subscribe, get }: External<T>): T {
  const shown = useContext(ShownSelection)
  const read = useMemo(() => {
    if (!shown) return get
    let kept = get()
    return () => (shown.isPast() ? kept : (kept = get()))
  }, [get, shown])
  return useSyncExternalStore(subscribe, read)
}

/** Counts up with every change of the topics. */
export function topicsSource(store: EngineStore, topics: readonly EngineTopic[]): External<number> {
  let version = 0
  return {
    subscribe(listener) {
      const offs = topics.map((topic) =>
        store.subscribe(topic, () => {
          version++
          listener()
        }),
      )
      return () => offs.forEach((off) => void off())
    },
    get: () => version,
  }
}

export function useTopics(store: EngineStore, ...topics: EngineTopic[]): number {
  return useExternal(useMemo(() => topicsSource(store, topics), [store, topics.join()]))
}

/** The pages; a new list only when one came, went, moved or got another name. */
function pagesSource(store: EngineStore, engine: Engine): External<PageRow[]> {
  let seen: { pages: unknown; structure: number } | undefined
  let key = ''
  let kept: PageRow[] = []
  const topics = topicsSource(store, ['pages', 'structure'])
  return {
    subscribe: topics.subscribe,
    get() {
      if (seen?.pages === store.pages && seen.structure === store.structure) return kept
      seen = { pages: store.pages, structure: store.structure }
      const pages = engine.destroyed ? [] : engine.pages()
      const next = pages.map(({ guid, name }) => `${guid}\0${name}`).join('\u0001')
      if (next !== key) [key, kept] = [next, pages]
      return kept
    },
  }
}

export function usePages(): PageRow[] {
  const { store, engine } = useEditor()
  return useExternal(useMemo(() => pagesSource(store, engine), [store, engine]))
}

/** Records of layers, null for one that isn't there; a new list only when one of them changed. */
export function nodesSource(store: EngineStore, ids: readonly string[]): External<(NodeRecord | null)[]> {
  let kept: (NodeRecord | null)[] = []
  let seen = -1
  return {
    // a write and its commit tell twice; the records are read once, after both
    subscribe: (listener) => store.subscribeNodes(ids, deferredListener(listener)),
    get() {
      if (seen === store.changes) return kept
      seen = store.changes
      const nodes = store.readNodes(ids)
      if (nodes.length !== kept.length || nodes.some((node, i) => node !== kept[i])) kept = nodes
      return kept
    },
  }
}

export function useNodes(ids: readonly string[]): (NodeRecord | null)[] {
  const { store } = useEditor()
  return useExternal(useMemo(() => nodesSource(store, ids), [store, keyOf(ids)]))
}

const keys = new WeakMap<readonly string[], string>()

/** A list of ids as one text. Many ask for that of a selection of thousands, at every step of a drag. */
export function keyOf(ids: readonly string[]): string {
  if (ids.length < 2) return ids[0] ?? ''
  let key = keys.get(ids)
  if (key === undefined) keys.set(ids, (key = ids.join()))
  return key
}

/** The current page's layers. */
export function useLayerTree(): LayerTree {
  const ed = useEditor()
  return useSyncExternalStore(ed.subscribeTree, ed.getTree)
}

// ---------------------------------------------------------------- versions

/** Calls back once, after the engine has told everybody, for any number of calls before. */
export function deferredListener(run: () => void): () => void {
  let due = false
  return () => {
    if (due) return
    due = true
    queueMicrotask(() => {
      due = false
      run()
    })
  }
}

function versionSource(
  ed: EditorController,
  counts: (event: EngineEvent) => boolean,
  defer = false,
): External<number> {
  let version = 0
  return {
    subscribe(listener) {
      const tell = defer ? deferredListener(listener) : listener
      const raise = () => {
        version++
        tell()
      }
      const offs = [
        ed.engine.onAny((event) => {
          if (counts(event)) raise()
        }),
        ed.store.subscribe('structure', raise),
      ]
      return () => offs.forEach((off) => void off())
    },
    get: () => version,
  }
}

/** Every field group but those of sizes and places: a drag on the canvas leaves panels alone that show none. */
export const BUT_PLACES = -4

/** Counts up when the document changes in one of the field groups. */
export function useDocumentVersion(groups = 255): number {
  const ed = useEditor()
  return useExternal(
    useMemo(
      () =>
        versionSource(
          ed,
          (event) =>
            event.type === 'DOCUMENT_CHANGED' ||
            (event.type === 'NODES_CHANGED' && event.fieldGroupMask.some((mask) => mask & groups)),
          true,
        ),
      [ed, groups],
    ),
  )
}

/** What nobody follows. */
export const still: External<number> = { subscribe: () => () => {}, get: () => 0 }

/** The colours themselves, and which layers are hidden or are masks. */
const SEEN_COLORS = COLOR_GROUPS | DETAIL_GROUPS

/** Counts up when colours of the document may have changed; 0 for whoever doesn't `follow` them. */
export function useSelectionColorsVersion(follow: boolean): number {
  const ed = useEditor()
  return useExternal(
    useMemo(
      () =>
        !follow
          ? still
          : versionSource(
              ed,
              (event) =>
                event.type === 'COMPONENTS_CHANGED' ||
                (event.type === 'NODES_CHANGED' && event.fieldGroupMask.some((mask) => mask & SEEN_COLORS)),
            ),
      [ed, follow],
    ),
  )
}

/** The address of a picture of the document, or of its small copy where there is one; null until it is read. */
export function useImageUrl(hash: string | null, small?: string | null): string | null {
  const { images } = useEditor()
  useSyncExternalStore(images.subscribe, () => images.version)
  return hash ? images.urlOf(hash, small) : null
}
