/*
 * Measures the content of an instance by running the layout solver on its layer tree. Widths and
 * heights are stored in the shared content, so equal instances are measured once.
 */
import type { Layer } from '../layer.ts'
import type { ContentMeasure } from '../layout/layout-cell.ts'
import { LayoutSolver } from '../layout/layout-solver.ts'
import { measuringEnvironment } from '../layout/run-layout.ts'
import type { InstanceContent } from './instance-content.ts'

/**
 * Returns the measurements that layout needs to size an instance by its content. They are cached in `content`, which
 * equal instances share.
 */
export const contentMeasurements = (content: InstanceContent): ContentMeasure =>
  new ContentMeasurements(content)

class ContentMeasurements implements ContentMeasure {
  constructor(private readonly content: InstanceContent) {}

  private get root(): Layer {
    return this.content.layerTreeForMeasuring.root
  }

  width() {
    const { content } = this
    // A negative width means that it hasn't been measured yet. Zero is a valid result and is kept.
    if (content.naturalWidth < 0)
      content.naturalWidth = new LayoutSolver(measuringEnvironment).naturalWidth(this.root)
    return content.naturalWidth
  }

  height(width: number) {
    const { naturalHeights } = this.content
    // Heights are stored per width, as wrapping content gets taller when narrower. Comparing with
    // undefined lets a height of 0 count as measured.
    let height = naturalHeights.get(width)
    if (height === undefined)
      naturalHeights.set(
        width,
        (height = new LayoutSolver(measuringEnvironment).naturalHeight(this.root, width)),
      )
    return height
  }

  baseline(width: number, height: number) {
    // Solved again on every call, without a cache.
    return new LayoutSolver(measuringEnvironment).firstBaseline(this.root, width, height)
  }
}
