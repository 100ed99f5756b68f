import { useCallback, useMemo } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { readField } from '../../../shared/document/index.ts'
import { isEquivalentEngineValue } from '../controller/canvas-facades.ts'
import type { EditorController } from '../controller/controller.ts'
import type { EngineStore } from '../controller/engine-store.ts'
import {
  createNodesSource,
  type ExternalSource,
  idsKey,
  useEditor,
  useExternalSource,
} from '../controller/hooks.ts'
import { isInsideInstance } from './sections.ts'
import { type DisplayedValue, FREQUENT_FIELDS, type ShownFields, UNKNOWN } from './shown-fields.ts'

/**
 * For components that don't show any field that changes during a drag. They only get a new list if layers are added or
 * removed, or if another field changes.
 */
export const ONLY_WHICH_LAYERS: ShownFields = {}

export type Layers = readonly NodeRecord[]

/**
 * Provides each section of the panel with its layers. As long as nothing changes that a section shows, it gets the same
 * array and doesn't render. The records in this array are still updated, for event handlers that read them later.
 */
export class SectionLayers {
  #layers: Layers = []
  /**
   * The state of the store's change counter at the last update. With it, the store can tell which fields have changed
   * since.
   */
  #read = 0
  readonly #given = new Map<ShownFields | undefined, NodeRecord[]>()
  readonly #looks = new Map<DisplayedValue, { layers: Layers; value: unknown }>()
  readonly #listeners = new Set<() => void>()
  #off: (() => void) | null = null

  /** `store` is the store from which the layers come, if it can say which of their fields have changed. */
  constructor(
    private readonly ed: EditorController,
    private readonly source: ExternalSource<Layers>,
    private readonly store?: EngineStore,
  ) {}

  /** Adds a listener. All listeners share one subscription to the layers. */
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

  /**
   * Returns the layers for a section. `shownFields` lists what it displays of them. Without this list, the section gets
   * a new array after every change.
   */
  layersFor(shownFields?: ShownFields): Layers {
    this.#follow()
    let given = this.#given.get(shownFields)
    if (!given) this.#given.set(shownFields, (given = [...this.#layers]))
    return given
  }

  #follow() {
    const [before, after] = [this.#layers, this.source.get()]
    if (before === after) return
    this.#layers = after
    const since = this.store?.changedFieldsSince(this.#read)
    if (since) this.#read = since.read
    const changed = changedFieldsIfAllFrequent(before, after, since?.fields ?? null)
    // With a variable, compare the fields themselves instead of what the panel displays. A bound field shows the
    // variable's value in the first layer, and the comparison of displayed values doesn't notice when this changes.
    const several = after.length > 1 && !after.some((node) => node.parameterConsumptionMap)
    const same = (look: DisplayedValue) => {
      const was = this.#look(look, before)
      return was !== UNKNOWN && Object.is(was, this.#look(look, after))
    }
    const looksSame = (shows: ShownFields) => {
      for (const field in shows)
        if (changed?.has(field) && !(several && shows[field as keyof ShownFields]?.every(same))) return false
      return true
    }
    for (const [shows, given] of this.#given)
      if (changed && shows && looksSame(shows))
        for (let at = 0; at < after.length; at++) given[at] = after[at] as NodeRecord
      else this.#given.delete(shows)
  }

  #look(look: DisplayedValue, layers: Layers): unknown {
    const known = this.#looks.get(look)
    if (known?.layers === layers) return known.value
    const value = look(layers, this.ed)
    this.#looks.set(look, { layers, value })
    return value
  }
}

/** Returns an object that provides the panel's sections with the layers that have these ids. */
export function useSectionLayers(layerIds: readonly string[]): SectionLayers {
  const ed = useEditor()
  return useMemo(() => {
    const { subscribe, get } = createNodesSource(ed.store, layerIds)
    let [read, found]: [ReturnType<typeof get>, Layers] = [[], []]
    const layers = () => {
      const now = get()
      if (now === read) return found
      read = now
      return (found = now.includes(null) ? now.filter((node) => node !== null) : (now as NodeRecord[]))
    }
    return new SectionLayers(ed, { subscribe, get: layers }, ed.store)
  }, [ed, idsKey(layerIds)])
}

/** Returns the layers for one section, which renders again when something changes that it shows. */
export function useLayersOf(layers: SectionLayers, shows?: ShownFields): Layers {
  const get = useCallback(() => layers.layersFor(shows), [layers, shows])
  return useExternalSource(useMemo(() => ({ subscribe: layers.subscribe, get }), [layers, get]))
}

/**
 * Returns the names of the changed fields if all of them are in `FREQUENT_FIELDS`. Returns null if anything else has
 * changed or may have. `possiblyChangedFields` lists the only fields that need to be compared, because comparing all
 * fields of thousands of layers is slow. Null means that they are unknown.
 */
function changedFieldsIfAllFrequent(
  before: Layers,
  after: Layers,
  possiblyChangedFields: readonly string[] | null,
): ReadonlySet<string> | null {
  const fields = new Set<string>()
  let rewritten = false
  /** Records a field if its value has changed. Returns false if this field isn't in `FREQUENT_FIELDS`. */
  const note = (field: string, old: unknown, value: unknown, now: NodeRecord) => {
    if (value === old || fields.has(field)) return true
    if (isEquivalentEngineValue(value, old)) {
      // Don't count layers in instances, because they get new objects with each change, even if the values are the
      // same.
      rewritten ||= !isInsideInstance(now)
      return true
    }
    fields.add(field)
    return FREQUENT_FIELDS.has(field)
  }
  const noteAll = (was: NodeRecord, now: NodeRecord) => {
    let count = 0
    for (const field in now) {
      const old = readField(was, field)
      if (old !== undefined || field in was) count++
      if (!note(field, old, readField(now, field), now)) return false
    }
    for (const _ in was) count--
    return count === 0
  }
  const noteField = (field: string) => {
    for (let at = 0; at < after.length && !fields.has(field); at++) {
      const now = after[at] as NodeRecord
      if (!note(field, readField(before[at] as NodeRecord, field), readField(now, field), now)) return false
    }
    return true
  }
  const only =
    before.length === after.length &&
    (possiblyChangedFields?.every(noteField) ??
      after.every((now, at) => now === before[at] || noteAll(before[at] as NodeRecord, now)))
  // If no value has changed, the records were read again because something inside the layers or around them has
  // changed. All sections have to render then.
  return only && (fields.size > 0 || rewritten) ? fields : null
}
