import type { CommentThread, CommentUser } from '../../../../shared/comments/records.ts'
import type { Point } from '../../../../shared/geometry/matrix.ts'

/** Height of a pin in px. */
export const PIN_HEIGHT = 32

const CLUSTERING = {
  /** Pins that are closer together than this, in px, are combined into one. */
  apart: 36,
  listedAvatars: 9,
  /** Maximum number of avatars on a pin. A number shows how many more people there are. */
  faces: 3,
  /** Fraction of the view that the comments of a combined pin fill after the user has clicked it. */
  fill: 0.7,
  zoomMax: 256,
} as const

/** A thread and its position on the page. */
export interface Pin extends Point {
  thread: CommentThread
}

/** A pin for one or more threads that are close together. Positions are page coordinates multiplied by the zoom. */
export interface PinCluster extends Point {
  threads: CommentThread[]
  points: Point[]
}

/**
 * Combines pins that are close together at the current zoom. The result doesn't depend on the scroll position, so
 * panning is cheap. The thread `separateThreadId`, such as the open thread, is never combined with others.
 */
export function clusterPins(
  pins: readonly Pin[],
  zoom: number,
  separateThreadId: string | null = null,
): PinCluster[] {
  const clusters: PinCluster[] = []
  // A grid whose cells are as wide as the minimum distance. To find all pins that are too close to a given pin, it is
  // enough to search the pin's cell and the 8 cells around it.
  const cells = new Map<string, PinCluster[]>()
  const cellOf = (value: number) => Math.floor(value / CLUSTERING.apart)
  for (const { thread, x, y } of pins) {
    const point = { x: x * zoom, y: y * zoom }
    const column = cellOf(point.x)
    const row = cellOf(point.y)
    let near: PinCluster | undefined
    let least: number = CLUSTERING.apart
    if (thread.id !== separateThreadId)
      for (let at = 0; at < 9; at++)
        for (const cluster of cells.get(`${column - 1 + (at % 3)},${row - 1 + Math.floor(at / 3)}`) ?? []) {
          const distance = distanceOf(cluster.points[0]!, point)
          if (distance < least) [near, least] = [cluster, distance]
        }
    if (near) {
      near.threads.push(thread)
      near.points.push(point)
      continue
    }
    const cluster = { ...point, threads: [thread], points: [point] }
    clusters.push(cluster)
    if (thread.id === separateThreadId) continue
    const cell = `${column},${row}`
    const there = cells.get(cell)
    if (there) there.push(cluster)
    else cells.set(cell, [cluster])
  }
  for (const cluster of clusters) {
    const sum = cluster.points.reduce((all, { x, y }) => ({ x: all.x + x, y: all.y + y }), { x: 0, y: 0 })
    cluster.x = sum.x / cluster.points.length
    cluster.y = sum.y / cluster.points.length
  }
  return clusters
}

const distanceOf = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

/** Returns the people who started these threads, and how many unread threads each of them has started. */
export function threadAuthors(threads: readonly CommentThread[]): { user: CommentUser; unread: number }[] {
  const people = new Map<string, { user: CommentUser; unread: number }>()
  for (const { comments, unread } of threads) {
    const user = comments[0]?.user
    if (!user) continue
    const known = people.get(user.id) ?? { user, unread: 0 }
    people.set(user.id, { user, unread: known.unread + Number(unread) })
  }
  return [...people.values()].slice(0, CLUSTERING.listedAvatars)
}

/** Returns the people whose avatars fit on a pin, and the number of remaining people. */
export const limitAvatars = <T>(people: readonly T[]): { shown: readonly T[]; more: number } => ({
  shown: people.slice(0, CLUSTERING.faces),
  more: Math.max(0, people.length - CLUSTERING.faces),
})

/** Returns the width of a pin in px. Avatars are 24 px wide and overlap by 1 px. */
export function pinWidth(people: number): number {
  const places = Math.max(1, Math.min(people, CLUSTERING.faces)) + Number(people > CLUSTERING.faces)
  return PIN_HEIGHT + 23 * (places - 1)
}

/**
 * Returns the zoom at which the comments of a combined pin fill the view, for a click on that pin. `clusterRadius` is
 * the distance from the pin to its farthest comment, in page units.
 */
export function zoomForCluster(
  clusterRadius: number,
  currentZoom: number,
  viewSize: { width: number; height: number },
): number {
  // Comments at the same position can't be separated. Double the zoom, to show that the click had an effect.
  const wanted =
    clusterRadius > 0
      ? (Math.min(viewSize.width, viewSize.height) * CLUSTERING.fill) / (2 * clusterRadius)
      : currentZoom * 2
  return Math.min(CLUSTERING.zoomMax, Math.max(currentZoom, wanted))
}

const MAX_SORTED_PINS = 100

/** Sorts pins for keyboard navigation. Starts at the top left, and always continues with the nearest remaining pin. */
export function sortPinsByProximity<T extends Point>(pins: readonly T[]): T[] {
  const left = [...pins]
  if (left.length < 2 || left.length > MAX_SORTED_PINS) return left
  const takeLeast = (cost: (pin: T) => number) => {
    const costs = left.map(cost)
    return left.splice(costs.indexOf(Math.min(...costs)), 1)[0]!
  }
  const order = [takeLeast(({ x, y }) => x + y)]
  while (left.length > 0) {
    const last = order.at(-1)!
    order.push(takeLeast((pin) => distanceOf(last, pin)))
  }
  return order
}

const MARGIN = 8

/** Returns the position of a thread's card: as close as possible to `desiredPosition`, but inside the window. */
export function clampCardToWindow(
  desiredPosition: { left: number; top: number },
  cardSize: { width: number; height: number },
  windowSize: { width: number; height: number },
): { left: number; top: number } {
  return {
    left: Math.max(MARGIN, Math.min(desiredPosition.left, windowSize.width - cardSize.width - MARGIN)),
    top: Math.max(MARGIN, Math.min(desiredPosition.top, windowSize.height - cardSize.height - MARGIN)),
  }
}
