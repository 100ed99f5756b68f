import { type NodeRefs, refsIn } from '../../../../shared/library-usage/references.ts'
import { guidKey, type NodeChange } from '../../../../shared/schema/index.ts'
import { type Copies, countKey, countUsage, type UsageCount } from './counting.ts'

export interface UsageWorld extends Copies {
  /** The file holds other copies now. */
  invalidate(): void
  /** What some layers refer to, as they are now. */
  read(ids: readonly string[]): { id: string; refs: NodeRefs }[]
}

const DEBOUNCE_MS = 2000
const MOST_PRIMED = 500
const MOST_KNOWN = 50_000

/** Counts what the user's edits insert and detach of libraries, and hands it over a little later. */
export class LibraryUsageRecorder {
  /** What layers referred to when they were last seen: a change only says what they refer to now. */
  readonly #known = new Map<string, NodeRefs>()
  #pending = new Map<string, UsageCount>()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly world: UsageWorld,
    private readonly sink: (rows: UsageCount[]) => void,
    private readonly debounceMs = DEBOUNCE_MS,
  ) {}

  /** What is selected is likely to be changed next. */
  prime(ids: readonly string[]): void {
    const own = ids.filter((id) => !id.startsWith('I')).slice(0, MOST_PRIMED)
    if (own.length > 0) for (const { id, refs } of this.world.read(own)) this.#known.set(id, refs)
  }

  /** Answers what the batch counted. */
  onBatch(kind: string, changes: readonly NodeChange[], label = ''): UsageCount[] {
    if (changes.some((change) => change.sourceLibraryKey !== undefined)) this.world.invalidate()
    const counted = kind === 'edit' ? countUsage(changes, label, this.#known, this.world) : []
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
      const refs = refsIn(change, isNew)
      const old = isNew ? undefined : this.#known.get(id)
      this.#known.set(id, {
        ...old,
        ...refs,
        styles: { ...old?.styles, ...refs.styles },
        vars: { ...old?.vars, ...refs.vars },
      })
    }
    if (this.#known.size > MOST_KNOWN) this.#known.clear()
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
