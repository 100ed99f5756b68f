import { readField, writeField } from '../../src/shared/document/index.ts'
import type { NodeChange } from '../layer.ts'

/**
 * The fields of a record that layout reads, copied into objects that all have the same shape. Records have their fields
 * in thousands of different orders, and looking up the fields there takes longer than the layout itself.
 */
export class LayoutFields {
  type: NodeChange['type']
  size: NodeChange['size']
  transform: NodeChange['transform']
  visible: NodeChange['visible']
  resizeToFit: NodeChange['resizeToFit']
  minSize: NodeChange['minSize']
  maxSize: NodeChange['maxSize']
  proportionsConstrained: NodeChange['proportionsConstrained']
  textAutoResize: NodeChange['textAutoResize']
  stackPositioning: NodeChange['stackPositioning']
  stackChildPrimaryGrow: NodeChange['stackChildPrimaryGrow']
  stackChildAlignSelf: NodeChange['stackChildAlignSelf']
  stackMode: NodeChange['stackMode']
  stackWrap: NodeChange['stackWrap']
  stackPrimarySizing: NodeChange['stackPrimarySizing']
  stackCounterSizing: NodeChange['stackCounterSizing']
  stackPrimaryAlignItems: NodeChange['stackPrimaryAlignItems']
  stackCounterAlignItems: NodeChange['stackCounterAlignItems']
  stackCounterAlignContent: NodeChange['stackCounterAlignContent']
  stackSpacing: NodeChange['stackSpacing']
  stackCounterSpacing: NodeChange['stackCounterSpacing']
  stackHorizontalPadding: NodeChange['stackHorizontalPadding']
  stackVerticalPadding: NodeChange['stackVerticalPadding']
  stackPaddingRight: NodeChange['stackPaddingRight']
  stackPaddingBottom: NodeChange['stackPaddingBottom']
  bordersTakeSpace: NodeChange['bordersTakeSpace']

  constructor(public of: Readonly<Partial<NodeChange>>) {
    this.type = of.type
    this.size = of.size
    this.transform = of.transform
    this.visible = of.visible
    this.resizeToFit = of.resizeToFit
    this.minSize = of.minSize
    this.maxSize = of.maxSize
    this.proportionsConstrained = of.proportionsConstrained
    this.textAutoResize = of.textAutoResize
    this.stackPositioning = of.stackPositioning
    this.stackChildPrimaryGrow = of.stackChildPrimaryGrow
    this.stackChildAlignSelf = of.stackChildAlignSelf
    this.stackMode = of.stackMode
    this.stackWrap = of.stackWrap
    this.stackPrimarySizing = of.stackPrimarySizing
    this.stackCounterSizing = of.stackCounterSizing
    this.stackPrimaryAlignItems = of.stackPrimaryAlignItems
    this.stackCounterAlignItems = of.stackCounterAlignItems
    this.stackCounterAlignContent = of.stackCounterAlignContent
    this.stackSpacing = of.stackSpacing
    this.stackCounterSpacing = of.stackCounterSpacing
    this.stackHorizontalPadding = of.stackHorizontalPadding
    this.stackVerticalPadding = of.stackVerticalPadding
    this.stackPaddingRight = of.stackPaddingRight
    this.stackPaddingBottom = of.stackPaddingBottom
    this.bordersTakeSpace = of.bordersTakeSpace
  }

  /** Updates the fields after the record was replaced. The keys of `changed` are the fields that differ. */
  follow(rec: Readonly<NodeChange>, changed: object) {
    for (const field in changed) if (field in this) writeField(this, field, readField(rec, field))
    this.of = rec
  }

  /** Updates the fields after the record was replaced by a record that differs only in size and transform. */
  updateSizeAndTransform(rec: Readonly<NodeChange>) {
    this.size = rec.size
    this.transform = rec.transform
    this.of = rec
  }
}
