import type { Layer } from '../layer.ts'
import type { Inside } from '../layout/cell.ts'
import { dryRun } from '../layout/run.ts'
import { Solver } from '../layout/solve.ts'
import type { Content } from './content.ts'

/**
 * Returns the measurements that layout needs to size an instance by its content. They are cached in `content`, which
 * equal instances share.
 */
export const insideOf = (content: Content): Inside => new ContentMeasurements(content)

class ContentMeasurements implements Inside {
  constructor(private readonly content: Content) {}

  private get root(): Layer {
    return this.content.measured.root
  }

  width() {
    const { content } = this
    if (content.naturalWidth < 0) content.naturalWidth = new Solver(dryRun).naturalWidth(this.root)
    return content.naturalWidth
  }

  height(width: number) {
    const { naturalHeights } = this.content
    let height = naturalHeights.get(width)
    if (height === undefined)
      naturalHeights.set(width, (height = new Solver(dryRun).naturalHeight(this.root, width)))
    return height
  }

  baseline(width: number, height: number) {
    return new Solver(dryRun).firstBaseline(this.root, width, height)
  }
}
