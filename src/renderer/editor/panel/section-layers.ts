import { useRef } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { SPACING_FIELDS } from '../../../shared/schema/index.ts'
import { sameData } from '../controller/canvas-facades.ts'
import { CORNERS } from './appearance/corners.ts'

/** The fields that gestures change many times a second, by the sections that show them. */
const SHOWN: Readonly<Record<string, readonly (keyof NodeRecord)[]>> = {
  header: ['fillPaints'],
  button: [],
  'boolean-note': [],
  position: ['transform'],
  layout: ['visible', 'transform', 'size', ...SPACING_FIELDS],
  appearance: ['visible', 'opacity', 'cornerRadius', ...CORNERS],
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

type Layers = readonly NodeRecord[]

/**
 * The layers for each section. While a gesture changes only what other sections show, a section keeps the list it
 * has, and so isn't drawn again. One that `SHOWN` doesn't name gets every change.
 */
export function useSectionLayers(nodes: Layers): (section: string) => Layers {
  const kept = useRef({ nodes, given: new Map<string, Layers>() }).current
  if (kept.nodes !== nodes) {
    const changed = changedFields(kept.nodes, nodes)
    kept.nodes = nodes
    for (const section of kept.given.keys())
      if (!changed || (SHOWN[section]?.some((field) => changed.has(field)) ?? true))
        kept.given.delete(section)
  }
  return (section) => {
    if (!kept.given.has(section)) kept.given.set(section, nodes)
    return kept.given.get(section) as Layers
  }
}

/** The lively fields in which two lists of layers differ; null when anything else does, or may. */
function changedFields(before: Layers, after: Layers): ReadonlySet<string> | null {
  const fields = new Set<string>()
  const note = (was: NodeRecord, now: NodeRecord) => {
    let count = 0
    for (const field in now) {
      const old = was[field as keyof NodeRecord]
      const value = now[field as keyof NodeRecord]
      if (old !== undefined || field in was) count++
      // a layer in an instance is put together anew with each change
      if (value === old || fields.has(field) || sameData(value, old)) continue
      if (!LIVELY.has(field)) return false
      fields.add(field)
    }
    for (const _ in was) count--
    return count === 0
  }
  const only =
    before.length === after.length &&
    after.every((now, at) => now === before[at] || note(before[at] as NodeRecord, now))
  // records that were read anew with the same values: something in or around the layers changed
  return only && fields.size > 0 ? fields : null
}
