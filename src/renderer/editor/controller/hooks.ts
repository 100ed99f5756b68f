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

/**
 * Hooks with which React components read the state of the editor and are rendered again when it changes. Each hook
 * returns the same object until something in the object has changed.
 */

/** Returns the controller of the open file. Works only in components inside the editor. */
export function useEditor(): EditorController {
  const ed = useContext(EditorContext)
  if (!ed) throw new Error('useEditor: no file is open here')
  return ed
}

export function useStoreSlice<T extends object, R>(store: Store<T>, select: (value: T) => R): R {
  return useSyncExternalStore(store.subscribe, () => select(store.get()))
}

/**
 * Returns a part of the editor's UI state. `select` has to return an existing value: a new object at each call would
 * render the component without end.
 */
export function useUi<R>(select: (ui: EditorUiState) => R): R {
  return useStoreSlice(useEditor().ui, select)
}

// ---------------------------------------------------------------- following the engine

export function useTopic<R>(store: EngineStore, topic: EngineTopic, read: (store: EngineStore) => R): R {
  const subscribe = useMemo(() => (listener: () => void) => store.subscribe(topic, listener), [store, topic])
  return useSyncExternalStore(subscribe, () => read(store))
}

export const useCamera = (store: EngineStore): Camera => useTopic(store, 'camera', (s) => s.camera)
export const useCurrentPage = (store: EngineStore): string => useTopic(store, 'page', (s) => s.page)
export const useUndoState = (store: EngineStore): UndoState => useTopic(store, 'undo', (s) => s.undo)
export const useEngineSelection = (store: EngineStore): EngineStore['selection'] =>
  useTopic(store, 'selection', (s) => s.selection)

/** A value and its change notifications, in the form that React's `useSyncExternalStore` takes. */
export interface ExternalSource<T> {
  subscribe(listener: () => void): () => void
  get(): T
}

/**
 * Context for panels that follow the selection a little later than the canvas. While `isPast()` is true, a panel still
 * shows the previous selection, and `useExternalSource` keeps returning old values to it. Otherwise the panel would be
 * rendered with old layers and new values, and then again.
 */
export const ShownSelection = createContext<{ isPast(): boolean } | null>(null)

export function useExternalSource<T>({ subscribe, get }: ExternalSource<T>): T {
  const shown = useContext(ShownSelection)
  const read = useMemo(() => {
    if (!shown) return get
    let kept = get()
    return () => (shown.isPast() ? kept : (kept = get()))
  }, [get, shown])
  return useSyncExternalStore(subscribe, read)
}

/** Provides a number that increases whenever the store reports a change of one of the topics. */
export function createTopicsVersionSource(
  store: EngineStore,
  topics: readonly EngineTopic[],
): ExternalSource<number> {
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
  return useExternalSource(useMemo(() => createTopicsVersionSource(store, topics), [store, topics.join()]))
}

/** Provides the list of pages. The array is only replaced when a page is added, removed, moved or renamed. */
function createPagesSource(store: EngineStore, engine: Engine): ExternalSource<PageRow[]> {
  let seen: { pages: unknown; structure: number } | undefined
  let key = ''
  let kept: PageRow[] = []
  const topics = createTopicsVersionSource(store, ['pages', 'structure'])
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
  return useExternalSource(useMemo(() => createPagesSource(store, engine), [store, engine]))
}

/**
 * Provides the records of layers, with null for layers that don't exist. The array is only replaced when a record has
 * changed.
 */
export function createNodesSource(
  store: EngineStore,
  ids: readonly string[],
): ExternalSource<(NodeRecord | null)[]> {
  let kept: (NodeRecord | null)[] = []
  let seen = -1
  return {
    // the engine reports a change twice, when it is made and when it is committed; by waiting for both, the records are
    // read only once
    subscribe: (listener) => store.subscribeNodes(ids, debounceToMicrotask(listener)),
    get() {
      if (seen === store.changeCount) return kept
      seen = store.changeCount
      const nodes = store.readNodes(ids)
      if (nodes.length !== kept.length || nodes.some((node, i) => node !== kept[i])) kept = nodes
      return kept
    },
  }
}

export function useNodes(ids: readonly string[]): (NodeRecord | null)[] {
  const { store } = useEditor()
  return useExternalSource(useMemo(() => createNodesSource(store, ids), [store, idsKey(ids)]))
}

const keys = new WeakMap<readonly string[], string>()

/**
 * Returns a list of ids as one string. The string is cached, because many components need it for the selection at every
 * step of a drag, and that may be thousands of layers.
 */
export function idsKey(ids: readonly string[]): string {
  if (ids.length < 2) return ids[0] ?? ''
  let key = keys.get(ids)
  if (key === undefined) keys.set(ids, (key = ids.join()))
  return key
}

/** Returns the tree of all layers on the current page. */
export function useLayerTree(): LayerTree {
  const ed = useEditor()
  return useSyncExternalStore(ed.subscribeTree, ed.getTree)
}

// ---------------------------------------------------------------- numbers that increase when the document changes

/**
 * Returns a function that calls `run` once the engine has notified all its listeners. Several calls until then result
 * in only one.
 */
export function debounceToMicrotask(run: () => void): () => void {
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

function createVersionSource(
  ed: EditorController,
  isRelevant: (event: EngineEvent) => boolean,
  defer = false,
): ExternalSource<number> {
  let version = 0
  return {
    subscribe(listener) {
      const tell = defer ? debounceToMicrotask(listener) : listener
      const raise = () => {
        version++
        tell()
      }
      const offs = [
        ed.engine.onAny((event) => {
          if (isRelevant(event)) raise()
        }),
        ed.store.subscribe('structure', raise),
      ]
      return () => offs.forEach((off) => void off())
    },
    get: () => version,
  }
}

/**
 * Mask of all field groups except those for position, size and shape. Panels that show none of these use it, so that
 * dragging a layer doesn't render them.
 */
export const ALL_BUT_GEOMETRY = -4

/**
 * Returns a number that increases after each committed change of the document. While a change is in progress, it only
 * increases if one of the given field groups is affected.
 */
export function useDocumentVersion(groupMask = 255): number {
  const ed = useEditor()
  return useExternalSource(
    useMemo(
      () =>
        createVersionSource(
          ed,
          (event) =>
            event.type === 'DOCUMENT_CHANGED' ||
            (event.type === 'NODES_CHANGED' && event.fieldGroupMask.some((mask) => mask & groupMask)),
          true,
        ),
      [ed, groupMask],
    ),
  )
}

/** An external source that never changes. Hooks use it while they are disabled. */
export const NEVER_CHANGES: ExternalSource<number> = { subscribe: () => () => {}, get: () => 0 }

/**
 * Field groups that decide which colours can be seen: the colours themselves, and whether layers are hidden or masks.
 */
const VISIBLE_COLOR_GROUPS = COLOR_GROUPS | DETAIL_GROUPS

/**
 * Returns a number that increases whenever the visible colours of the document may have changed. It stays 0 unless
 * `enabled` is true.
 */
export function useVisibleColorsVersion(enabled: boolean): number {
  const ed = useEditor()
  return useExternalSource(
    useMemo(
      () =>
        !enabled
          ? NEVER_CHANGES
          : createVersionSource(
              ed,
              (event) =>
                event.type === 'COMPONENTS_CHANGED' ||
                (event.type === 'NODES_CHANGED' &&
                  event.fieldGroupMask.some((mask) => mask & VISIBLE_COLOR_GROUPS)),
            ),
      [ed, enabled],
    ),
  )
}

/**
 * Returns a URL of an image in the document, or of its smaller version if there is one. Null until the image has been
 * read.
 */
export function useImageUrl(hash: string | null, thumbnailHash?: string | null): string | null {
  const { images } = useEditor()
  useSyncExternalStore(images.subscribe, () => images.version)
  return hash ? images.getOrLoadUrl(hash, thumbnailHash) : null
}
