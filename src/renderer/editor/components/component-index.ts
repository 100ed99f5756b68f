import { type ComponentInfo, type Engine, FieldGroup } from '../../../../engine/index.ts'
import { defaultVariantByPosition } from '../../../shared/components/variants.ts'
import type { EditorController } from '../controller/controller.ts'
import { debounceToMicrotask } from '../controller/hooks.ts'
import { perFileService } from '../file-services.ts'
import { createYielder } from '../session/scheduling.ts'

/** A component or component set of the open file, as lists of assets show it. */
export interface ComponentAsset {
  id: string
  kind: 'component' | 'set'
  name: string
  /** Id of the component to insert and to draw as the preview. For a component set, this is its default variant. */
  target: string
  page: string
  pageName: string
  /** Id of the top-level frame that contains the component, or null if it is directly on the page. */
  frame: string | null
  frameName: string | null
  description?: string
  key?: string
  variantCount?: number
}

interface ListedAsset {
  id: string
  kind: string
  name: string
  description?: string
  key?: string
  componentSetId?: string
  softDeleted?: boolean
  containingFrame?: { pageId: string; pageName: string; frameId?: string; frameName?: string }
}

/** The kinds of fields that affect the list of components. `REST` includes parents, descriptions and keys. */
const LIST_FIELD_GROUPS = FieldGroup.DETAILS | FieldGroup.COMPONENT | FieldGroup.REST

/**
 * How many top-level layers of a page are searched for components in one step. Between two steps, the browser can
 * handle other events.
 */
const LAYERS_PER_SEARCH = 20

const findComponents = (engine: Engine, within?: readonly string[]): ListedAsset[] =>
  (engine.localAssets({ listOnly: true, within }) as unknown as ListedAsset[]).filter(
    ({ kind }) => kind === 'COMPONENT' || kind === 'COMPONENT_SET',
  )

type FileParts = Pick<EditorController, 'engine' | 'store'>

/** Caches the list of the file's own components, and the engine's details about single components and instances. */
class ComponentIndex {
  #version = 0
  #assetsVersion = 0
  #cache: { version: number; assets: ComponentAsset[] } | null = null
  /**
   * Ids of the listed components, their variants and all frames that contain them. Changes of other layers don't affect
   * the list, unless a component is added.
   */
  #watched = new Set<string>()
  #info = new Map<string, ComponentInfo | null>()
  #infoVersion = -1
  readonly #offs: (() => void)[]
  readonly #listeners = new Set<() => void>()
  readonly #assetListeners = new Set<() => void>()

  constructor(private readonly ed: FileParts) {
    const { engine, store } = ed
    const tell = debounceToMicrotask(() => callListeners(this.#listeners))
    const tellAssets = debounceToMicrotask(() => callListeners(this.#assetListeners))
    const bump = () => {
      this.#version++
      tell()
    }
    const bumpAssets = () => {
      this.#assetsVersion++
      tellAssets()
    }
    this.#offs = [
      engine.on('DOCUMENT_CHANGED', bump),
      engine.on('PEER_CHANGED', bump),
      engine.on('COMPONENTS_CHANGED', ({ refs }) => {
        bump()
        // only rebuild the list if a listed component has changed, or if a component may have been added
        if (!this.#cache || refs.some((ref) => this.#watched.has(ref) || this.#isMainOrDeleted(ref)))
          bumpAssets()
      }),
      engine.on('STRUCTURE_CHANGED', ({ parents }) => {
        if (!parents || parents.some((id) => this.#watched.has(id))) bumpAssets()
      }),
      engine.on('NODES_CHANGED', ({ refs, fieldGroupMask }) => {
        if (fieldGroupMask.some((mask) => mask & FieldGroup.COMPONENT)) this.#info.clear()
        if (refs.some((ref, i) => (fieldGroupMask[i] ?? 255) & LIST_FIELD_GROUPS && this.#watched.has(ref)))
          bumpAssets()
      }),
      store.subscribe('structure', bump),
      store.subscribe('pages', () => {
        bump()
        bumpAssets()
      }),
    ]
  }

  #isMainOrDeleted(ref: string): boolean {
    const type = this.ed.engine.readNode(ref, { fields: [] })?.type
    return type === 'SYMBOL' || type === undefined
  }

  /**
   * Returns the engine's component details for a layer, cached until the document changes. Null if the layer doesn't
   * exist, undefined once the file is closed.
   */
  componentInfo(id: string): ComponentInfo | null | undefined {
    const { engine } = this.ed
    if (engine.destroyed) return undefined
    if (this.#infoVersion !== this.#version) {
      this.#info.clear()
      this.#infoVersion = this.#version
    }
    let known = this.#info.get(id)
    if (known === undefined) this.#info.set(id, (known = engine.componentInfo(id)))
    return known
  }

  assets(): ComponentAsset[] {
    if (this.#cache?.version !== this.#assetsVersion)
      this.#cache = { version: this.#assetsVersion, assets: this.#read() }
    return this.#cache.assets
  }

  /** Like `assets()`, but searches the file in small pieces, so that the page stays responsive in a large file. */
  async loadAssets(): Promise<ComponentAsset[]> {
    const { engine } = this.ed
    if (engine.destroyed || this.#cache?.version === this.#assetsVersion) return this.assets()
    const [version, assetsVersion] = [this.#version, this.#assetsVersion]
    const rest = createYielder()
    const found: ListedAsset[] = []
    for (const { guid } of engine.pages()) {
      const layers = engine.readNode(guid, { fields: [], childIds: true })?.childIds ?? []
      for (let at = 0; at < layers.length; at += LAYERS_PER_SEARCH) {
        found.push(...findComponents(engine, layers.slice(at, at + LAYERS_PER_SEARCH)))
        await rest()
        if (engine.destroyed) return []
      }
    }
    const assets = this.#read(found)
    // if the document has changed during the search, the list may be incomplete, so don't cache it
    if (version === this.#version) this.#cache = { version: assetsVersion, assets }
    return assets
  }

  /** Returns the list entry for a component, or for its component set if it is a variant. */
  assetOf(component: string): ComponentAsset | null {
    const id = this.componentInfo(component)?.main?.set ?? component
    return this.assets().find((asset) => asset.id === id) ?? null
  }

  #read(all = findComponents(this.ed.engine)): ComponentAsset[] {
    const { engine } = this.ed
    if (engine.destroyed) return []
    this.#watch(all.map(({ id }) => id))
    const live = all.filter(({ softDeleted, containingFrame }) => !softDeleted && containingFrame)
    const variants = live.filter(({ componentSetId }) => componentSetId)
    const places = new Map(
      engine
        .readNodes(
          variants.map(({ id }) => id),
          { fields: ['transform'] },
        )
        .map(({ guid, transform }) => [guid, transform]),
    )
    return live.flatMap((asset): ComponentAsset[] => {
      if (asset.componentSetId) return []
      const { id, name, description, key } = asset
      const { pageId, pageName, frameId = null, frameName = null } = asset.containingFrame!
      const common = {
        id,
        name,
        page: pageId,
        pageName,
        frame: frameId,
        frameName,
        ...(description && { description }),
        ...(key && { key }),
      }
      if (asset.kind === 'COMPONENT') return [{ ...common, kind: 'component', target: id }]
      const own = variants.filter(({ componentSetId }) => componentSetId === id)
      const first = defaultVariantByPosition(
        own.map((each) => ({ id: each.id, transform: places.get(each.id) })),
      )
      return first ? [{ ...common, kind: 'set', target: first.id, variantCount: own.length }] : []
    })
  }

  /**
   * Remembers the listed components and all frames that contain them, up to the page. Changes of these layers rebuild
   * the list.
   */
  #watch(ids: readonly string[]) {
    const watched = new Set<string>()
    for (let level = ids; level.length > 0; ) {
      const rows = this.ed.engine
        .readNodes(level, { fields: ['parentIndex'] })
        .filter(({ type, guid }) => type !== 'CANVAS' && !watched.has(guid))
      for (const { guid } of rows) watched.add(guid)
      level = [...new Set(rows.flatMap(({ parentIndex }) => parentIndex?.guid ?? []))]
    }
    this.#watched = watched
  }

  readonly subscribe = (listener: () => void) => addListener(this.#listeners, listener)
  readonly getVersion = (): number => this.#version
  readonly subscribeAssets = (listener: () => void) => addListener(this.#assetListeners, listener)
  readonly getAssetsVersion = (): number => this.#assetsVersion

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    this.#listeners.clear()
    this.#assetListeners.clear()
    this.#info.clear()
  }
}

export const componentIndexOf = perFileService((ed: FileParts) => new ComponentIndex(ed))

function addListener(listeners: Set<() => void>, listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function callListeners(listeners: ReadonlySet<() => void>) {
  for (const listener of [...listeners]) listener()
}
