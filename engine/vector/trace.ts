import { rgbToOklab, type Triple } from '../../src/shared/design/color.ts'
import type { EnginePixels, Traced, TraceOptions } from '../engine.ts'
import { type Contour, contourPath } from '../geom/contour.ts'
import { fitCurves } from '../geom/fit.ts'
import type { Point } from '../geom/smooth.ts'

const MOST_LOOPS = 3000
const MOST_POINTS = 20_000
/** Areas below this many pixels go to a neighbour. */
const SPECK = 16
const ERROR = 0.8
const NONE = 255

/** Shapes of even colour for a picture, the largest first; each lies a little under the next. */
export function tracePixels(image: EnginePixels, options: TraceOptions): Traced {
  const first = traceAt(image, options)
  if (first) return { layers: first, exceeded: false }
  let [small, scale] = [halved(image), 2]
  for (;;) {
    const layers = traceAt(small, options, small.width <= 64)
    if (layers) {
      for (const l of layers) l.path = { ...l.path, points: l.path.points.map((v) => v * scale) }
      return { layers, exceeded: true }
    }
    small = halved(small)
    scale *= 2
  }
}

function traceAt(image: EnginePixels, options: TraceOptions, anyway = false): Traced['layers'] | null {
  const { width, height } = image
  const { labels, palette } = labelled(image, options)
  withoutSpecks(labels, width, height)
  const sizes = new Float64Array(palette.length)
  for (const label of labels) if (label !== NONE) sizes[label]++
  const order = [...palette.keys()].filter((i) => sizes[i] > 0).sort((a, b) => sizes[b] - sizes[a])
  const rank = new Int16Array(256).fill(-1)
  order.forEach((label, i) => {
    rank[label] = i
  })
  const found: { label: number; loops: Point[][] }[] = []
  let [count, points] = [0, 0]
  for (const label of order) {
    const loops = borders(labels, width, height, label, rank)
    count += loops.length
    for (const loop of loops) points += loop.length
    // known before any curve is fitted, which takes most of the time
    if (!anyway && (count > MOST_LOOPS || points > MOST_POINTS * 40)) return null
    found.push({ label, loops })
  }
  const layers: Traced['layers'] = []
  for (const { label, loops } of found) {
    const contours: Contour[] = []
    for (const loop of loops) {
      const curves = fitCurves([...loop, loop[0]], ERROR)
      if (curves.length > 1) contours.push({ curves, closed: true, x: curves[0].x0, y: curves[0].y0 })
    }
    if (contours.length > 0) layers.push({ color: palette[label], path: contourPath(contours, true) })
  }
  const anchors = layers.reduce((sum, l) => sum + l.path.verbs.length, 0)
  return anyway || anchors <= MOST_POINTS ? layers : null
}

function halved({ pixels, width, height }: EnginePixels): EnginePixels {
  const w = Math.max(1, width >> 1)
  const h = Math.max(1, height >> 1)
  const out = new Uint8ClampedArray(w * h * 4)
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      for (let c = 0; c < 4; c++) {
        const at = (dx: number, dy: number) =>
          pixels[(Math.min(height - 1, y * 2 + dy) * width + Math.min(width - 1, x * 2 + dx)) * 4 + c]
        out[(y * w + x) * 4 + c] = (at(0, 0) + at(1, 0) + at(0, 1) + at(1, 1)) / 4
      }
    }
  }
  return { pixels: out, width: w, height: h }
}

// ---------------------------------------------------------------- colours

type Lab = Triple

/** Pixels whose neighbours look the same, and whether most of the picture is such: a drawing, not a photo. */
function evenness(pixels: Uint8ClampedArray, width: number, height: number) {
  const isEven = new Uint8Array(width * height)
  let [even, seen] = [0, 0]
  const near = (a: number, b: number) =>
    Math.abs(pixels[a] - pixels[b]) < 6 &&
    Math.abs(pixels[a + 1] - pixels[b + 1]) < 6 &&
    Math.abs(pixels[a + 2] - pixels[b + 2]) < 6 &&
    Math.abs(pixels[a + 3] - pixels[b + 3]) < 6
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const i = y * width + x
      const at = i * 4
      if (pixels[at + 3] < 128) continue
      seen++
      const across = near(at, x > 0 ? at - 4 : at) && near(at, x < width - 1 ? at + 4 : at)
      if (
        !across ||
        !near(at, y > 0 ? at - width * 4 : at) ||
        !near(at, y < height - 1 ? at + width * 4 : at)
      )
        continue
      isEven[i] = 1
      even++
    }
  }
  return { isEven, most: even * 2 > seen }
}

/** Each pixel's place in a small palette; see-through ones have none. */
function labelled({ pixels, width, height }: EnginePixels, options: TraceOptions) {
  const labels = new Uint8Array(width * height).fill(NONE)
  if (options.mode === 'BLACK_WHITE') {
    for (let i = 0; i < labels.length; i++) {
      if (pixels[i * 4 + 3] < 128) continue
      const y = 0.2126 * pixels[i * 4] + 0.7152 * pixels[i * 4 + 1] + 0.0722 * pixels[i * 4 + 2]
      if (y / 255 < options.threshold) labels[i] = 0
    }
    return { labels, palette: [[0, 0, 0]] as [number, number, number][] }
  }
  const grey = options.mode === 'GRAYSCALE'
  // Fifteen bits of colour: nearby shades count together and the clusters see thousands, not millions.
  const bins = new Map<number, { n: number; r: number; g: number; b: number; even: number }>()
  const { isEven, most } = evenness(pixels, width, height)
  const keys = new Int32Array(labels.length).fill(-1)
  for (let i = 0; i < labels.length; i++) {
    if (pixels[i * 4 + 3] < 128) continue
    let r = pixels[i * 4]
    let g = pixels[i * 4 + 1]
    let b = pixels[i * 4 + 2]
    if (grey) r = g = b = Math.round(0.2126 * r + 0.7152 * g + 0.0722 * b)
    const key = ((r >> 3) << 10) | ((g >> 3) << 5) | (b >> 3)
    keys[i] = key
    const bin = bins.get(key)
    const even = isEven[i]
    if (!bin) bins.set(key, { n: 1, r, g, b, even })
    else {
      bin.n++
      bin.even += even
      bin.r += r
      bin.g += g
      bin.b += b
    }
  }
  const shades = [...bins].map(([key, s]) => ({
    key,
    n: s.n,
    // where two plain areas meet, their mix is no colour of its own
    own: !most || s.even > 0,
    rgb: [s.r / s.n, s.g / s.n, s.b / s.n] as [number, number, number],
    lab: rgbToOklab({ r: s.r / s.n / 255, g: s.g / s.n / 255, b: s.b / s.n / 255 }),
  }))
  const count = Math.max(2, Math.min(32, Math.round(grey ? options.grays : options.colors)))
  const { home, palette } = clustered(shades, count)
  const place = new Map(shades.map((s, i) => [s.key, home[i]]))
  for (let i = 0; i < labels.length; i++) if (keys[i] >= 0) labels[i] = place.get(keys[i]) ?? NONE
  return { labels, palette }
}

/** Closer shades, squared, are one to the eye. */
const SAME_SHADE = 0.02 ** 2

function clustered(
  shades: { n: number; own: boolean; rgb: [number, number, number]; lab: Lab }[],
  count: number,
) {
  const far = (a: Lab, b: Lab) => (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2
  const centres: Lab[] = []
  // Seeds: the most common shade, then always the one that the palette misses most.
  while (centres.length < Math.min(count, shades.length)) {
    let [best, score] = [0, -1]
    shades.forEach((s, i) => {
      if (!s.own) return
      const away = centres.length ? Math.min(...centres.map((c) => far(c, s.lab))) : 1
      if (away > SAME_SHADE && away * Math.sqrt(s.n) > score) [best, score] = [i, away * Math.sqrt(s.n)]
    })
    if (score < 0) break
    centres.push([...shades[best].lab])
  }
  const home = new Uint8Array(shades.length)
  for (let round = 0; round < 8; round++) {
    const sums = centres.map(() => [0, 0, 0, 0])
    shades.forEach((s, i) => {
      let least = Infinity
      centres.forEach((c, k) => {
        const d = far(c, s.lab)
        if (d < least) [least, home[i]] = [d, k]
      })
      const sum = sums[home[i]]
      s.lab.forEach((v, k) => {
        sum[k] += v * s.n
      })
      sum[3] += s.n
    })
    sums.forEach((sum, k) => {
      if (sum[3]) centres[k] = [sum[0] / sum[3], sum[1] / sum[3], sum[2] / sum[3]]
    })
  }
  const palette = centres.map((): [number, number, number] => [0, 0, 0])
  const weights = new Float64Array(centres.length)
  shades.forEach((s, i) => {
    weights[home[i]] += s.n
    s.rgb.forEach((v, k) => {
      palette[home[i]][k] += v * s.n
    })
  })
  palette.forEach((c, k) => {
    for (let i = 0; i < 3; i++) c[i] /= weights[k] || 1
  })
  return { home, palette }
}

// ---------------------------------------------------------------- areas

/** Gives areas of a few pixels to whatever surrounds them. */
function withoutSpecks(labels: Uint8Array, width: number, height: number): void {
  const seen = new Uint8Array(labels.length)
  const stack: number[] = []
  for (let start = 0; start < labels.length; start++) {
    if (seen[start]) continue
    const label = labels[start]
    const area: number[] = []
    const around = new Map<number, number>()
    stack.push(start)
    seen[start] = 1
    while (stack.length > 0) {
      const i = stack.pop() as number
      area.push(i)
      const x = i % width
      const next = [x > 0 ? i - 1 : -1, x < width - 1 ? i + 1 : -1, i - width, i + width]
      for (const j of next) {
        if (j < 0 || j >= width * height) continue
        if (labels[j] !== label) around.set(labels[j], (around.get(labels[j]) ?? 0) + 1)
        else if (!seen[j]) {
          seen[j] = 1
          stack.push(j)
        }
      }
    }
    if (area.length >= SPECK || around.size === 0) continue
    const [heir] = [...around].reduce((a, b) => (b[1] > a[1] ? b : a))
    for (const i of area) labels[i] = heir
  }
}

/**
 * The loops round the pixels of one label, as the middles of their edges. Pixels of later layers beside it count
 * in, so that no hairline shows between two shapes.
 */
function borders(
  labels: Uint8Array,
  width: number,
  height: number,
  label: number,
  rank: Int16Array,
): Point[][] {
  const own = rank[label]
  const inside = (x: number, y: number): boolean => {
    if (x < 0 || y < 0 || x >= width || y >= height) return false
    const i = y * width + x
    if (labels[i] === label) return true
    if (rank[labels[i]] <= own) return false
    return (
      (x > 0 && labels[i - 1] === label) ||
      (x < width - 1 && labels[i + 1] === label) ||
      (y > 0 && labels[i - width] === label) ||
      (y < height - 1 && labels[i + width] === label)
    )
  }
  // Walks along pixel edges with the area on the right; only top edges start a loop.
  const done = new Uint8Array((width + 1) * (height + 1))
  const loops: Point[][] = []
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!inside(x, y) || inside(x, y - 1) || done[y * (width + 1) + x]) continue
      const loop: Point[] = []
      let [px, py, dx, dy] = [x, y, 1, 0]
      do {
        if (dx === 1) done[py * (width + 1) + px] = 1
        loop.push([px + dx / 2, py + dy / 2])
        px += dx
        py += dy
        // The pixels ahead, left and right of the way.
        const left = inside(px + (dx + dy - 1) / 2, py + (dy - dx - 1) / 2)
        const right = inside(px + (dx - dy - 1) / 2, py + (dy + dx - 1) / 2)
        if (left && right) [dx, dy] = [dy, -dx]
        else if (!right) [dx, dy] = [-dy, dx]
      } while (px !== x || py !== y || dx !== 1 || dy !== 0)
      loops.push(loop)
    }
  }
  return loops
}
