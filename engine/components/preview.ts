/*
 * Runs `writeShown` against an object that collects fields instead of storing them, keeps the
 * result for `top` in `pretended`, and reports `top` as changed.
 */
import type { NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { Layer } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { InnerLayer } from './inner.ts'
import { pretended } from './instances.ts'
import { writeShown } from './write.ts'

/** Shows new field values on a layer inside an instance without storing them in a record. Null ends the preview. */
export function preview(layer: Layer, fields: Partial<NodeChange> | null) {
  if (!(layer instanceof InnerLayer)) return
  const { top } = layer
  const doc = top.doc
  // The former preview goes first in both cases: new fields replace it as a whole, and null leaves
  // none.
  pretended.delete(top)
  if (fields) {
    let record: Partial<NodeChange> = {}
    const noted = {
      doc,
      set(node: DocNode, more: Partial<NodeChange>) {
        if (node === top) record = { ...record, ...more }
      },
      saw() {},
    }
    writeShown(noted as unknown as Write, layer, fields, false)
    pretended.set(top, record)
  }
  // Values already noted in `before` are kept, except `symbolData`, which is taken from the record
  // again.
  const before = { ...doc.recent.get(top)?.before, symbolData: top.rec.symbolData }
  doc.recent.set(top, { ...doc.recent.get(top), before })
  doc.touch(top, FieldGroup.COMPONENT | FieldGroup.TEXT | FieldGroup.LAYOUT)
}
