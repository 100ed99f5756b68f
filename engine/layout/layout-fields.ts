import { SPACING_FIELDS } from '../../src/shared/schema/index.ts'
import { LayoutFields } from '../doc/box-fields.ts'
import type { Layer, NodeChange } from '../layer.ts'

/** The fields that layout reads from every layer. */
const LAYOUT_FIELDS = [
  'type',
  'size',
  'transform',
  'visible',
  'resizeToFit',
  'minSize',
  'maxSize',
  'proportionsConstrained',
  'textAutoResize',
  'stackPositioning',
  'stackChildPrimaryGrow',
  'stackChildAlignSelf',
  'stackMode',
  'stackWrap',
  'stackPrimarySizing',
  'stackCounterSizing',
  'stackPrimaryAlignItems',
  'stackCounterAlignItems',
  'stackCounterAlignContent',
  ...SPACING_FIELDS,
  'bordersTakeSpace',
] as const satisfies readonly (keyof NodeChange)[]

/**
 * The values of the fields that layout reads. Fields that a record doesn't contain are undefined or have their default
 * value.
 */
export type Inputs = Readonly<Pick<NodeChange, (typeof LAYOUT_FIELDS)[number]>>

/**
 * Returns the fields that layout reads from a layer, as properties of one object. Calling `get` for each field takes
 * half of a layout's time.
 */
export function layoutFieldsOf(layer: Layer): Inputs {
  const { visibleRecord } = layer
  if (!visibleRecord) return new FieldReader(layer) as Inputs
  const known = layer.layoutFields
  return known?.of === visibleRecord ? known : (layer.layoutFields = new LayoutFields(visibleRecord))
}

class FieldReader {
  constructor(readonly layer: Layer) {}
}

for (const field of LAYOUT_FIELDS)
  Object.defineProperty(FieldReader.prototype, field, {
    get(this: FieldReader) {
      return this.layer.get(field)
    },
  })
