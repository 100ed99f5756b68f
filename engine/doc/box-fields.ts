import { putIn, valueIn } from '../../src/shared/document/index.ts'
import type { NodeChange } from '../layer.ts'

/**
 * What layout reads of a record. Records have their fields in thousands of orders, and finding one anew in each takes
 * longer than what layout does with it; these are all alike.
 */
export class BoxFields {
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

  /** Goes on with a record that differs in these fields alone. */
  follow(rec: Readonly<NodeChange>, changed: object) {
    for (const field in changed) if (field in this) putIn(this, field, valueIn(rec, field))
    this.of = rec
  }

  /** The same for one that differs in its size and place at most. */
  followBox(rec: Readonly<NodeChange>) {
    this.size = rec.size
    this.transform = rec.transform
    this.of = rec
  }
}
