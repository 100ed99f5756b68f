import { useCallback, useMemo } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { valueIn } from '../../../shared/document/index.ts'
import { SPACING_FIELDS } from '../../../shared/schema/index.ts'
import { sameData } from '../controller/canvas-facades.ts'
import type { EditorController } from '../controller/controller.ts'
import type { EngineStore } from '../controller/engine-store.ts'
import { type External, keyOf, nodesSource, useEditor, useExternal } from '../controller/hooks.ts'
import { RADIUS_FIELDS } from './appearance/corners.ts'
import { LOOKS, type Look, UNKNOWN } from './looks.ts'
import { isInstanceLayer } from './sections.ts'

const PADDING_FIELDS = SPACING_FIELDS.filter((field) => field.includes('Padding'))

/** The fields that gestures change many times a second, by the sections, and rows of sections, that show them. */
const SHOWN: Readonly<Record<string, readonly (keyof NodeRecord)[]>> = {
  /** Which sections there are. */
  list: [],
  header: ['fillPaints'],
  button: [],
  'boolean-note': [],
  position: ['transform'],
  layout: [],
  'layout.size': ['size'],
  'layout.gap': ['stackSpacing', 'stackCounterSpacing'],
  'layout.grid': ['size', ...SPACING_FIELDS],
  'layout.padding': PADDING_FIELDS,
  'layout.spacing': ['visible', 'transform', 'size'],
  appearance: ['visible', 'opacity', ...RADIUS_FIELDS],
  mask: [],
  typography: [],
  fill: ['fillPaints'],
  stroke: ['strokePaints', 'strokeWeight'],
  effects: ['effects', 'fillPaints'],
  'selection-colors': ['visible', 'fillPaints', 'strokePaints'],
  'layout-guide': [],
}
/** `editInfo`: every step stamps the frames it touched. Names and locks show in the layers list alone. */
const LIVELY = new Set<string>(['editInfo', 'name', 'autoRename', 'locked', ...Object.values(SHOWN).flat()])

export type Layers = readonly NodeRecord[]

/**
 * Some layers as each section of the panel shows them. While a gesture changes nothing that a section shows, it keeps
 * its list, and so isn't drawn again; the list gets the new records all the same, for whoever acts on them later.
 */
export class SectionLayers {
  #layers: Layers = []
  /** The store's reads until then. */
  #read = 0
  readonly #given = new Map<string, NodeRecord[]>()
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

  /** A section that `SHOWN` doesn't name gets a new list with every change. */
  of(section: string): Layers {
    this.#follow()
    let given = this.#given.get(section)
    if (!given) this.#given.set(section, (given = [...this.#layers]))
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
    const looksSame = (section: string, field: string) =>
      !changed?.has(field) || (several && LOOKS[section]?.[field]?.every(same))
    for (const [section, given] of this.#given)
      if (changed && SHOWN[section]?.every((field) => looksSame(section, field)))
        for (let at = 0; at < after.length; at++) given[at] = after[at] as NodeRecord
      else this.#given.delete(section)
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

/** Those of one section. */
export function useLayersOf(layers: SectionLayers, section: string): Layers {
  const get = useCallback(() => layers.of(section), [layers, section])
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
