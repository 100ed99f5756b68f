import type { Box, Point } from '../../../../../shared/geometry/matrix.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { BOARD, type BoardLayout, platformName } from '../../../../../shared/social/index.ts'
import { formatName } from '../../../social/format-name.ts'

interface Area extends Point {
  w: number
  h: number
}
/** The container around all posts of one format on a board. All positions and sizes are in page units. */
export interface BoardContainer {
  key: string
  formatId: string
  name: string
  ids: readonly string[]
  frame: Box
  /** The gaps between the columns and between the rows. */
  ring: Area[]
  /** The free cell for the next post. */
  place: Area
  /** Other free cells, and the free parts of cells that their post doesn't fill. */
  empty: Area[]
}

const TOLERANCE = 0.5

/** Returns the containers of a board. `postSizes` contains the size of each post, by its id. */
export function createContainers(
  { sections, places }: BoardLayout,
  postSizes: ReadonlyMap<string, Pick<Box, 'width' | 'height'>>,
): BoardContainer[] {
  const sizeOf = (id: string) => postSizes.get(id) ?? { width: 0, height: 0 }
  const { pad, gap, columns } = BOARD
  return sections.flatMap(({ platform, grids }) =>
    grids.map(({ formatId, ids, x, width, column, next, nextHeight, frame }) => {
      const name =
        grids.length === 1
          ? (platformName(platform) ?? t('Other sizes'))
          : t(formatName(formatId) ?? 'Other size')
      const inner = {
        x: frame.x + pad,
        y: frame.y + pad,
        w: frame.width - 2 * pad,
        h: frame.height - 2 * pad,
      }
      const tops = new Set([...ids.map((id) => places.get(id)?.y ?? inner.y), next.y].map(Math.round))
      const ring = [
        ...Array.from({ length: columns - 1 }, (_, k) => ({
          x: inner.x + (k + 1) * column + k * gap,
          y: inner.y,
          w: gap,
          h: inner.h,
        })),
        ...[...tops]
          .sort((a, b) => a - b)
          .slice(1)
          .map((top) => ({ x: inner.x, y: top - gap, w: inner.w, h: gap })),
      ]
      const empty: Area[] = []
      const [end, edge] = [next.x + column, x + width]
      if (end < edge - TOLERANCE) empty.push({ x: end, y: next.y, w: edge - end, h: nextHeight })
      // height of the tallest post in each row, by the row's position
      const rows = new Map<number, number>()
      for (const id of ids) {
        const top = places.get(id)?.y ?? Number.NaN
        rows.set(top, Math.max(rows.get(top) ?? 0, sizeOf(id).height))
      }
      for (const id of ids) {
        const place = places.get(id)
        if (!place) continue
        const bottom = place.y + rows.get(place.y)!
        const { width: own, height } = sizeOf(id)
        const end = place.y + height
        if (bottom > end + TOLERANCE) empty.push({ x: place.x, y: end, w: column, h: bottom - end })
        // a rotated post makes all columns of its grid wider, so other posts don't fill their cells
        if (column > own + TOLERANCE) empty.push({ x: place.x + own, y: place.y, w: column - own, h: height })
      }
      const place = { ...next, w: column, h: nextHeight }
      return { key: formatId, formatId, name, ids, frame, ring, place, empty }
    }),
  )
}
