/*
 * Turns a change to a layer inside an instance into override fields for `top` by running the
 * normal write code against an object that only collects them. The collected record goes into
 * `previewedFields`, and `top` is then reported as changed.
 */
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { Layer } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { InnerLayer } from './inner-layer.ts'
import { previewedFields } from './visible-values.ts'
import { writeVisibleFields } from './write-overrides.ts'

/** Shows new field values on a layer inside an instance without storing them in a record. Null ends the preview. */
export function previewOverride(layer: Layer, fields: Partial<NodeChange> | null) {
  if (!(layer instanceof InnerLayer)) return
  const { top } = layer
  const doc = top.doc
  previewedFields.delete(top)
  if (fields) {
    let record: Partial<NodeChange> = {}
    // Fields set on `top` are merged into `record`, with later values winning, and those set on
    // other nodes are dropped.
    const noted = {
      doc,
      set(node: DocNode, more: Partial<NodeChange>) {
        if (node === top) record = { ...record, ...more }
      },
      noteShownText() {},
    }
    writeVisibleFields(noted as unknown as Write, layer, fields, false)
    previewedFields.set(top, record)
  }
  const before = { ...doc.recentChanges.get(top)?.before, symbolData: top.rec.symbolData }
  doc.recentChanges.set(top, { ...doc.recentChanges.get(top), before })
  doc.markChanged(top, FieldGroup.COMPONENT | FieldGroup.TEXT | FieldGroup.LAYOUT)
}
