import { type PathData, Pen } from '../../src/shared/look/path.ts'
import { contoursOf, curveAt, directionAt } from './contour.ts'

/** A straight piece of an edge, from left to right, on a grid of whole numbers; upright ones run down. */
interface Edge {
  ax: number
  ay: number
  bx: number
  by: number
  /** How much more often the area below it is gone round than the one above it */
  turns: number
}

/** Products of two such numbers are still exact. */
const LARGEST = 2 ** 22

/**
 * The edge of all that a path and some pieces cover, by straight pieces. The drawing library joins areas in a fraction of the
 * time, but loses some where many edges touch, as those of a line's parts do. Each contour of the pieces is an area,
 * and neighbours follow each other.
 */
export function coveredBy(path: PathData, pieces: PathData): PathData {
  const [whole, parts] = [pointsOf(path), pointsOf(pieces)]
  const furthest = [...whole, ...parts].reduce(
    (far, loop) => loop.reduce((most, v) => Math.max(most, Math.abs(v)), far),
    1,
  )
  const scale = 2 ** Math.floor(Math.log2(LARGEST / furthest))
  const onGrid = (loops: readonly number[][]) => loops.map((loop) => loop.map((v) => Math.round(v * scale)))
  const pen = new Pen()
  for (const loop of joined([...onGrid(whole), ...joinedByHalves(onGrid(parts))])) {
    pen.move(loop[0]! / scale, loop[1]! / scale)
    for (let i = 2; i < loop.length; i += 2) pen.line(loop[i]! / scale, loop[i + 1]! / scale)
    pen.close()
  }
  return pen.path()
}

const joined = (loops: readonly number[][]): number[][] => loopsOf(borders(apart(edgesOf(loops))))

/** Most edges vanish where neighbours meet, and the time grows with the square of their number. */
function joinedByHalves(loops: readonly number[][]): number[][] {
  if (loops.length <= 8) return joined(loops)
  const half = loops.length >> 1
  return joined([...joinedByHalves(loops.slice(0, half)), ...joinedByHalves(loops.slice(half))])
}

/** Radians that a straight piece of a curve stands for, at most. */
const BEND = 0.04

function pointsOf(path: PathData): number[][] {
  return contoursOf(path).flatMap(({ curves }) => {
    if (curves.length === 0) return []
    const points = [curves[0]!.x0, curves[0]!.y0]
    for (const c of curves) {
      const [ax, ay] = directionAt(c, 0)
      const [mx, my] = directionAt(c, 0.5)
      const [bx, by] = directionAt(c, 1)
      const turn = Math.acos(Math.min(1, ax * mx + ay * my)) + Math.acos(Math.min(1, mx * bx + my * by))
      const steps = c.straight ? 1 : Math.max(1, Math.ceil(turn / BEND))
      for (let i = 1; i <= steps; i++) points.push(...curveAt(c, i / steps))
    }
    return [points]
  })
}

function edgesOf(loops: readonly number[][]): Edge[] {
  const edges: Edge[] = []
  for (const loop of loops) {
    let [x, y] = [loop.at(-2)!, loop.at(-1)!]
    for (let i = 0; i < loop.length; i += 2) {
      const [nx, ny] = [loop[i]!, loop[i + 1]!]
      add(edges, x, y, nx, ny, 1)
      x = nx
      y = ny
    }
  }
  return edges
}

function add(edges: Edge[], ax: number, ay: number, bx: number, by: number, turns: number) {
  if (ax < bx || (ax === bx && ay < by)) edges.push({ ax, ay, bx, by, turns })
  else if (ax !== bx || ay !== by) edges.push({ ax: bx, ay: by, bx: ax, by: ay, turns: -turns })
}

/** The same edges, each once, cut up where they meet. */
function apart(all: Edge[]): Edge[] {
  let edges = merged(all)
  // a cut lies on the grid, which moves an edge a little: now and then across another one
  for (let pass = 0; pass < 6; pass++) {
    const cuts = new Map<Edge, number[]>()
    const cut = (edge: Edge, x: number, y: number) => {
      if ((x === edge.ax && y === edge.ay) || (x === edge.bx && y === edge.by)) return
      const known = cuts.get(edge)
      if (known) known.push(x, y)
      else cuts.set(edge, [x, y])
    }
    edges.sort((a, b) => a.ax - b.ax)
    for (let i = 0; i < edges.length; i++) {
      const a = edges[i]!
      const [top, bottom] = a.ay < a.by ? [a.ay, a.by] : [a.by, a.ay]
      for (let j = i + 1; j < edges.length && edges[j]!.ax <= a.bx; j++) {
        const b = edges[j]!
        if ((b.ay < top && b.by < top) || (b.ay > bottom && b.by > bottom)) continue
        meet(a, b, cut)
      }
    }
    if (cuts.size === 0) break
    const next: Edge[] = []
    for (const edge of edges) {
      const points = cuts.get(edge)
      if (!points) {
        next.push(edge)
        continue
      }
      const { ax, ay, bx, by, turns } = edge
      const along = (x: number, y: number) => (x - ax) * (bx - ax) + (y - ay) * (by - ay)
      const sorted: [number, number][] = []
      for (let i = 0; i < points.length; i += 2) sorted.push([points[i]!, points[i + 1]!])
      sorted.sort((p, q) => along(...p) - along(...q))
      let [x, y] = [ax, ay]
      for (const [px, py] of [...sorted, [bx, by] as const]) {
        add(next, x, y, px, py, turns)
        x = px
        y = py
      }
    }
    edges = merged(next)
  }
  return edges
}

const sideOf = ({ ax, ay, bx, by }: Edge, x: number, y: number) => (bx - ax) * (y - ay) - (by - ay) * (x - ax)

/** Cuts two edges where they cross; one that passes a corner by a hair goes through it. */
function meet(a: Edge, b: Edge, cut: (edge: Edge, x: number, y: number) => void) {
  const [nearA, nearB] = [HAIR * lengthOf(a), HAIR * lengthOf(b)]
  const [a1, a2] = [sideOf(b, a.ax, a.ay), sideOf(b, a.bx, a.by)]
  if ((a1 > nearB && a2 > nearB) || (a1 < -nearB && a2 < -nearB)) return
  const [b1, b2] = [sideOf(a, b.ax, b.ay), sideOf(a, b.bx, b.by)]
  if ((b1 > nearA && b2 > nearA) || (b1 < -nearA && b2 < -nearA)) return
  let isTouch = false
  const touch = (edge: Edge, x: number, y: number) => {
    if (!isWithin(edge, x, y)) return
    isTouch = true
    cut(edge, x, y)
  }
  if (Math.abs(a1) <= nearB) touch(b, a.ax, a.ay)
  if (Math.abs(a2) <= nearB) touch(b, a.bx, a.by)
  if (Math.abs(b1) <= nearA) touch(a, b.ax, b.ay)
  if (Math.abs(b2) <= nearA) touch(a, b.bx, b.by)
  if (isTouch || a1 > 0 === a2 > 0 || b1 > 0 === b2 > 0) return
  const share = a1 / (a1 - a2)
  const [x, y] = [Math.round(a.ax + (a.bx - a.ax) * share), Math.round(a.ay + (a.by - a.ay) * share)]
  cut(a, x, y)
  cut(b, x, y)
}

/** Of a step of the grid */
const HAIR = 0.75

const lengthOf = ({ ax, ay, bx, by }: Edge) => Math.sqrt((bx - ax) ** 2 + (by - ay) ** 2)

const isWithin = ({ ax, ay, bx, by }: Edge, x: number, y: number) =>
  x >= ax && x <= bx && y >= Math.min(ay, by) && y <= Math.max(ay, by)

/** Edges that lie on each other as one; those that cancel each other border nothing. */
function merged(edges: readonly Edge[]): Edge[] {
  const sorted = [...edges].sort((a, b) => a.ax - b.ax || a.ay - b.ay || a.bx - b.bx || a.by - b.by)
  const out: Edge[] = []
  for (const edge of sorted) {
    const last = out.at(-1)
    if (last && last.ax === edge.ax && last.ay === edge.ay && last.bx === edge.bx && last.by === edge.by)
      out[out.length - 1] = { ...last, turns: last.turns + edge.turns }
    else out.push(edge)
  }
  return out.filter(({ turns }) => turns !== 0)
}

/** The edges with something on one side alone, which is on their right. */
function borders(edges: readonly Edge[]): Edge[] {
  const left = edges.reduce((least, { ax }) => Math.min(least, ax), Infinity)
  const right = edges.reduce((most, { bx }) => Math.max(most, bx), -Infinity)
  const strips = Array.from({ length: Math.ceil(Math.sqrt(edges.length)) }, () => [] as Edge[])
  const stripOf = (x: number) =>
    Math.min(strips.length - 1, Math.floor(((x - left) / (right - left)) * strips.length))
  for (const edge of edges) {
    if (edge.ax === edge.bx) continue
    for (let i = stripOf(edge.ax); i <= stripOf(edge.bx); i++) strips[i]!.push(edge)
  }
  const out: Edge[] = []
  for (const edge of edges) {
    const { ax, ay, bx, by, turns } = edge
    const [x, y] = [(ax + bx) / 2, (ay + by) / 2]
    let above = 0
    // for an upright one: what lies on its left
    if (ax === bx) {
      for (const other of edges) {
        const [top, bottom] = other.ay < other.by ? [other.ay, other.by] : [other.by, other.ay]
        if (top > y || bottom <= y) continue
        const side = sideOf(other, x, y)
        const isLeft = other.ay < other.by ? side < 0 : side > 0
        if (isLeft) above += other.ay < other.by ? -other.turns : other.turns
      }
      const beyond = above - turns
      if ((above !== 0) === (beyond !== 0)) continue
      out.push(above ? edge : { ax: bx, ay: by, bx: ax, by: ay, turns })
      continue
    }
    for (const other of strips[stripOf(x)]!)
      if (other.ax <= x && other.bx > x && sideOf(other, x, y) > 0) above += other.turns
    const below = above + turns
    if ((above !== 0) === (below !== 0)) continue
    out.push(below ? edge : { ax: bx, ay: by, bx: ax, by: ay, turns })
  }
  return out
}

function loopsOf(edges: readonly Edge[]): number[][] {
  const leaving = new Map<number, Edge[]>()
  const place = (x: number, y: number) => x * 4 * LARGEST + y
  for (const edge of edges) {
    const at = place(edge.ax, edge.ay)
    const known = leaving.get(at)
    if (known) known.push(edge)
    else leaving.set(at, [edge])
  }
  const next = (edge: Edge): Edge | undefined => {
    const others = leaving.get(place(edge.bx, edge.by))
    if (!others || others.length < 2) return others?.pop()
    // where loops touch each keeps to its own side
    const turnTo = (other: Edge) => {
      const [ux, uy, vx, vy] = [
        edge.bx - edge.ax,
        edge.by - edge.ay,
        other.bx - other.ax,
        other.by - other.ay,
      ]
      return Math.atan2(ux * vy - uy * vx, ux * vx + uy * vy)
    }
    const best = others.reduce((a, b) => (turnTo(b) > turnTo(a) ? b : a))
    others.splice(others.indexOf(best), 1)
    return best
  }
  const loops: number[][] = []
  for (const list of leaving.values())
    while (list.length) {
      const loop: number[] = []
      const first = list.pop()!
      let edge: Edge | undefined = first
      while (edge) {
        loop.push(edge.ax, edge.ay)
        edge = edge.bx === first.ax && edge.by === first.ay ? undefined : next(edge)
      }
      if (loop.length > 4) loops.push(loop)
    }
  return loops
}
