import { useCallback, useMemo } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { valueIn } from '../../../shared/document/index.ts'
import { sameData } from '../controller/canvas-facades.ts'
import type { EditorController } from '../controller/controller.ts'
import type { EngineStore } from '../controller/engine-store.ts'
import { type External, keyOf, nodesSource, useEditor, useExternal } from '../controller/hooks.ts'
import { LIVELY, type Look, type Shows, UNKNOWN } from './looks.ts'
import { isInstanceLayer } from './sections.ts'

/** A list that is new only when layers come or go, or change in what no drag changes. */
export const WHICH_LAYERS: Shows = {}

export type Layers = readonly NodeRecord[]

/**
 * Some layers as each section of the panel shows them. While a gesture changes nothing that a section shows, it keeps
 * its list, and so isn't drawn again; the list gets the new records all the same, for whoever acts on them later.
 */
export class SectionLayers {
  #layers: Layers = []
  /** The store's reads until then. */
  #read = 0
  readonly #given = new Map<Shows | undefined, NodeRecord[]>()
  readonly #looks = new Map<Look, { layers: Layers; value: unknown }>()
  readonly #listeners = new Set<() => void>()
  #off: (() => void) | null = null

  /** `store`: where the layers come from, if it can say what changed in them. */
  constructor(
    private readonly ed: EditorController,
    private readonly source: External<Layers>,
    private readonly store?: EngineStore,
  ) {}

  /** However many sections listen, the layers are followed once. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    this.#off ??= this.source.subscribe(() => {
      for (const each of [...this.#listeners]) each()
    })
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size > 0) return
      this.#off?.()
      this.#off = null
    }
  }

  /** For a section that `shows` so much of them; without that it gets a new list with every change. */
  of(shows?: Shows): Layers {
    this.#follow()
    let given = this.#given.get(shows)
    if (!given) this.#given.set(shows, (given = [...this.#layers]))
    return given
  }

  #follow() {
    const [before, after] = [this.#layers, this.source.get()]
    if (before === after) return
    this.#layers = after
    const since = this.store?.changedSince(this.#read)
    if (since) this.#read = since.read
    const changed = livelyChanges(before, after, since?.fields ?? null)
    // a field that a variable drives tells what it is worth at the first layer
    const several = after.length > 1 && !after.some((node) => node.parameterConsumptionMap)
    const same = (look: Look) => {
      const was = this.#look(look, before)
      return was !== UNKNOWN && Object.is(was, this.#look(look, after))
    }
    const looksSame = (shows: Shows) => {
      for (const field in shows)
        if (changed?.has(field) && !(several && shows[field as keyof Shows]?.every(same))) return false
      return true
    }
    for (const [shows, given] of this.#given)
      if (changed && shows && looksSame(shows))
        for (let at = 0; at < after.length; at++) given[at] = after[at] as NodeRecord
      else this.#given.delete(shows)
  }

  #look(look: Look, layers: Layers): unknown {
    const known = this.#looks.get(look)
    if (known?.layers === layers) return known.value
    const value = look(layers, this.ed)
    this.#looks.set(look, { layers, value })
    return value
  }
}

/** The layers of a selection, or those inside its groups. */
export function useSectionLayers(ids: readonly string[]): SectionLayers {
  const ed = useEditor()
  return useMemo(() => {
    const { subscribe, get } = nodesSource(ed.store, ids)
    let [read, found]: [ReturnType<typeof get>, Layers] = [[], []]
    const layers = () => {
      const now = get()
      if (now === read) return found
      read = now
      return (found = now.includes(null) ? now.filter((node) => node !== null) : (now as NodeRecord[]))
    }
    return new SectionLayers(ed, { subscribe, get: layers }, ed.store)
  }, [ed, keyOf(ids)])
}

/** Those of one section, by what it shows of them. */
export function useLayersOf(layers: SectionLayers, shows?: Shows): Layers {
  const get = useCallback(() => layers.of(shows), [layers, shows])
  return useExternal(useMemo(() => ({ subscribe: layers.subscribe, get }), [layers, get]))
}

/**
 * The lively fields in which two lists of layers differ; null when anything else does, or may. `maybe`: the fields that
 * can be others, where that is known: to look at all fields of thousands of layers takes long.
 */
function livelyChanges(
  before: Layers,
  after: Layers,
  maybe: readonly string[] | null,
): ReadonlySet<string> | null {
  const fields = new Set<string>()
  let rewritten = false
  /** False for a change that isn't lively. */
  const note = (field: string, old: unknown, value: unknown, now: NodeRecord) => {
    if (value === old || fields.has(field)) return true
    if (sameData(value, old)) {
      // a layer in an instance is put together anew with each change
      rewritten ||= !isInstanceLayer(now)
      return true
    }
    fields.add(field)
    return LIVELY.has(field)
  }
  const noteAll = (was: NodeRecord, now: NodeRecord) => {
    let count = 0
    for (const field in now) {
      const old = valueIn(was, field)
      if (old !== undefined || field in was) count++
      if (!note(field, old, valueIn(now, field), now)) return false
    }
    for (const _ in was) count--
    return count === 0
  }
  const noteField = (field: string) => {
    for (let at = 0; at < after.length && !fields.has(field); at++) {
      const now = after[at] as NodeRecord
      if (!note(field, valueIn(before[at] as NodeRecord, field), valueIn(now, field), now)) return false
    }
    return true
  }
  const only =
    before.length === after.length &&
    (maybe?.every(noteField) ??
      after.every((now, at) => now === before[at] || noteAll(before[at] as NodeRecord, now)))
  // records that were read anew with the same values: something in or around the layers changed
  return only && (fields.size > 0 || rewritten) ? fields : null
}
