import type { Layer } from '../layer.ts'
import type { Inside } from '../layout/cell.ts'
import { dryRun } from '../layout/run.ts'
import { Solver } from '../layout/solve.ts'
import type { Content } from './content.ts'

/** What an instance would like to be, worked out once for all that show the same. */
export function insideOf(content: Content): Inside {
  const root: Layer = content.measured.root
  return {
    width() {
      if (content.naturalWidth < 0) content.naturalWidth = new Solver(dryRun).naturalWidth(root)
      return content.naturalWidth
    },
    height(width) {
      let height = content.naturalHeights.get(width)
      if (height === undefined)
        content.naturalHeights.set(width, (height = new Solver(dryRun).naturalHeight(root, width)))
      return height
    },
    baseline: (width, height) => new Solver(dryRun).firstBaseline(root, width, height),
  }
}
