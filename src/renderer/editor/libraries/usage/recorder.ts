import { type LayerReferences, layerReferencesOf } from '../../../../shared/library-usage/references.ts'
import { guidKey, type NodeChange } from '../../../../shared/schema/index.ts'
import { type CopyLookup, countAssetUsage, countKey, type UsageCount } from './counting.ts'

export interface AssetUsageLookup extends CopyLookup {
  /** Call this when the file's copies of library assets have changed. */
  invalidate(): void
  /** Returns the styles, variables and components to which some layers currently refer. */
  read(ids: readonly string[]): { id: string; refs: LayerReferences }[]
}

const DEBOUNCE_MS = 2000
const MAX_PRIMED_LAYERS = 500
const MAX_KNOWN_LAYERS = 50_000

/** Counts which library assets the user inserts and detaches. The figures are passed on after a short delay. */
export class LibraryUsageRecorder {
  /**
   * The styles, variables and components that each layer used when it was last seen. They are needed for comparison,
   * because a change contains only the new ones.
   */
  readonly #known = new Map<string, LayerReferences>()
  #pending = new Map<string, UsageCount>()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly world: AssetUsageLookup,
    private readonly sink: (rows: UsageCount[]) => void,
    private readonly debounceMs = DEBOUNCE_MS,
  ) {}

  /**
   * Remembers which styles, variables and components the selected layers use, because these layers are likely to be
   * changed next.
   */
  rememberReferences(ids: readonly string[]): void {
    const own = ids.filter((id) => !id.startsWith('I')).slice(0, MAX_PRIMED_LAYERS)
    if (own.length > 0) for (const { id, refs } of this.world.read(own)) this.#known.set(id, refs)
  }

  /** Counts the library assets in a group of changes, and returns the figures. */
  recordBatch(changeKind: string, changes: readonly NodeChange[], undoLabel = ''): UsageCount[] {
    if (changes.some((change) => change.sourceLibraryKey !== undefined)) this.world.invalidate()
    const counted = changeKind === 'edit' ? countAssetUsage(changes, undoLabel, this.#known, this.world) : []
    this.#follow(changes)
    for (const row of counted) {
      const key = countKey(row)
      const before = this.#pending.get(key)
      this.#pending.set(key, before ? { ...row, count: before.count + row.count } : row)
    }
    if (counted.length > 0) this.#timer ??= setTimeout(() => this.flush(), this.debounceMs)
    return counted
  }

  #follow(changes: readonly NodeChange[]) {
    for (const change of changes) {
      if (!change.guid) continue
      const id = guidKey(change.guid)
      if (change.phase === 'REMOVED') {
        this.#known.delete(id)
        continue
      }
      const isNew = change.phase === 'CREATED'
      const refs = layerReferencesOf(change, isNew)
      const old = isNew ? undefined : this.#known.get(id)
      this.#known.set(id, {
        ...old,
        ...refs,
        styles: { ...old?.styles, ...refs.styles },
        vars: { ...old?.vars, ...refs.vars },
      })
    }
    if (this.#known.size > MAX_KNOWN_LAYERS) this.#known.clear()
  }

  flush(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (this.#pending.size === 0) return
    const rows = [...this.#pending.values()]
    this.#pending = new Map()
    this.sink(rows)
  }

  dispose(): void {
    this.flush()
    this.#known.clear()
  }
}
