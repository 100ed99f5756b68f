import { type ColorTriple, rgbToOklab } from '../../src/shared/design/color.ts'
import type { EnginePixels, TracedShapes, TraceOptions } from '../engine.ts'
import { type Contour, pathFromContours } from '../geom/contour.ts'
import type { Point } from '../geom/smooth-curve.ts'
import { fitBorderCurves } from './traced-borders.ts'

const MOST_LOOPS = 3000
const MOST_POINTS = 20_000
/** Areas with fewer pixels than this are merged into a neighbouring area. */
const SPECK = 16
const NONE = 255

/**
 * Traces an image as shapes of a single colour each, the largest first. Each shape extends slightly under the next, so
 * that no gaps show. If there are too many shapes or points, the image is traced at a lower resolution and `exceeded`
 * is true.
 */
export function tracePixels(image: EnginePixels, options: TraceOptions): TracedShapes {
  const full = scaleToFullOpacity(image)
  const first = traceWithinLimits(full, options)
  if (first) return { layers: first, exceeded: false }
  let [small, scale] = [halveResolution(full), 2]
  for (;;) {
    const layers = traceWithinLimits(small, options, small.width <= 64)
    if (layers) {
      for (const l of layers) l.path = { ...l.path, points: l.path.points.map((v) => v * scale) }
      return { layers, exceeded: true }
    }
    small = halveResolution(small)
    scale *= 2
  }
}

/** Returns the opacity of the most opaque pixel, from 0 to 1. This is taken as the opacity of the whole layer. */
export function maxOpacityOf({ pixels }: EnginePixels): number {
  let most = 0
  for (let i = 3; i < pixels.length && most < 255; i += 4) most = Math.max(most, pixels[i])
  return most / 255
}

/**
 * Scales the opacity of all pixels so that the most opaque one becomes fully opaque. Otherwise a faint layer would be
 * taken for transparent and not be traced.
 */
function scaleToFullOpacity(image: EnginePixels): EnginePixels {
  const strength = maxOpacityOf(image)
  if (strength === 0 || strength === 1) return image
  const pixels = image.pixels.slice()
  for (let i = 3; i < pixels.length; i += 4) pixels[i] = Math.round(pixels[i] / strength)
  return { ...image, pixels }
}

function traceWithinLimits(
  image: EnginePixels,
  options: TraceOptions,
  ignoreLimits = false,
): TracedShapes['layers'] | null {
  const { width, height } = image
  const { labels, palette } = quantizeColors(image, options)
  mergeSpecks(labels, width, height)
  const sizes = new Float64Array(palette.length)
  for (const label of labels) if (label !== NONE) sizes[label]++
  const order = [...palette.keys()].filter((i) => sizes[i] > 0).sort((a, b) => sizes[b] - sizes[a])
  const rank = new Int16Array(256).fill(-1)
  order.forEach((label, i) => {
    rank[label] = i
  })
  const found: { label: number; loops: Point[][] }[] = []
  let [count, points] = [0, 0]
  const bordersOf = createBorderTracer(labels, width, height, rank)
  for (const label of order) {
    const loops = bordersOf(label)
    count += loops.length
    for (const loop of loops) points += loop.length
    // Check the limits before fitting curves, which takes most of the time.
    if (!ignoreLimits && (count > MOST_LOOPS || points > MOST_POINTS * 40)) return null
    found.push({ label, loops })
  }
  const layers: TracedShapes['layers'] = []
  let anchors = 0
  for (const { label, loops } of found) {
    const contours: Contour[] = []
    for (const loop of loops) {
      const curves = fitBorderCurves(loop, width, height)
      if (curves.length > 1) contours.push({ curves, closed: true, x: curves[0].x0, y: curves[0].y0 })
    }
    if (contours.length === 0) continue
    const path = pathFromContours(contours, true)
    layers.push({ color: palette[label], path })
    anchors += path.verbs.length
    if (!ignoreLimits && anchors > MOST_POINTS) return null
  }
  return layers
}

function halveResolution({ pixels, width, height }: EnginePixels): EnginePixels {
  const w = Math.max(1, width >> 1)
  const h = Math.max(1, height >> 1)
  const out = new Uint8ClampedArray(w * h * 4)
  let to = 0
  for (let y = 0; y < h; y++) {
    const top = y * 2 * width
    const bottom = Math.min(height - 1, y * 2 + 1) * width
    for (let x = 0; x < w; x++) {
      const left = x * 2
      const right = Math.min(width - 1, left + 1)
      for (let c = 0; c < 4; c++) {
        const upper = pixels[(top + left) * 4 + c] + pixels[(top + right) * 4 + c]
        out[to++] = (upper + pixels[(bottom + left) * 4 + c] + pixels[(bottom + right) * 4 + c]) / 4
      }
    }
  }
  return { pixels: out, width: w, height: h }
}

type Lab = ColorTriple
const BINS = 2 ** 15

/**
 * Finds the pixels that look like their direct neighbours. `most` is true if more than half of the pixels do, as in a
 * drawing but not in a photo.
 */
function findUniformPixels(pixels: Uint8ClampedArray, width: number, height: number) {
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

/** Chooses a small palette and returns each pixel's index in it. Transparent pixels get `NONE`. */
function quantizeColors({ pixels, width, height }: EnginePixels, options: TraceOptions) {
  const labels = new Uint8Array(width * height).fill(NONE)
  if (options.mode === 'BLACK_WHITE') {
    for (let i = 0; i < labels.length; i++) {
      if (pixels[i * 4 + 3] < 128) continue
      const y = 0.2126 * pixels[i * 4] + 0.7152 * pixels[i * 4 + 1] + 0.0722 * pixels[i * 4 + 2]
      labels[i] = y / 255 < options.threshold ? 0 : 1
    }
    // White areas become shapes too. The shapes are placed over the original image, which would show through gaps.
    const palette: [number, number, number][] = [
      [0, 0, 0],
      [255, 255, 255],
    ]
    return { labels, palette }
  }
  const grey = options.mode === 'GRAYSCALE'
  // Keep 5 bits per colour channel. This merges similar shades, so that the clustering handles thousands of shades
  // instead of millions of pixels.
  const bins = { n: new Float64Array(BINS), rgb: new Float64Array(BINS * 3), even: new Float64Array(BINS) }
  const seen: number[] = []
  const { isEven, most } = findUniformPixels(pixels, width, height)
  const keys = new Int32Array(labels.length).fill(-1)
  for (let i = 0; i < labels.length; i++) {
    if (pixels[i * 4 + 3] < 128) continue
    let r = pixels[i * 4]
    let g = pixels[i * 4 + 1]
    let b = pixels[i * 4 + 2]
    if (grey) r = g = b = Math.round(0.2126 * r + 0.7152 * g + 0.0722 * b)
    const key = ((r >> 3) << 10) | ((g >> 3) << 5) | (b >> 3)
    keys[i] = key
    if (bins.n[key]++ === 0) seen.push(key)
    bins.even[key] += isEven[i]
    bins.rgb[key * 3] += r
    bins.rgb[key * 3 + 1] += g
    bins.rgb[key * 3 + 2] += b
  }
  const shades = seen.map((key) => {
    const n = bins.n[key]
    const [r, g, b] = [bins.rgb[key * 3] / n, bins.rgb[key * 3 + 1] / n, bins.rgb[key * 3 + 2] / n]
    return {
      n,
      // Whether the shade may become a palette colour. In a drawing, a shade that only occurs at the border of two
      // plain areas is a mixture of their colours.
      own: !most || bins.even[key] > 0,
      rgb: [r, g, b] as [number, number, number],
      lab: rgbToOklab({ r: r / 255, g: g / 255, b: b / 255 }),
    }
  })
  const count = Math.max(2, Math.min(32, Math.round(grey ? options.grays : options.colors)))
  const { home, palette } = clusterShades(shades, count)
  const place = new Uint8Array(BINS)
  for (const [i, key] of seen.entries()) place[key] = home[i]
  for (let i = 0; i < labels.length; i++) if (keys[i] >= 0) labels[i] = place[keys[i]]
  return { labels, palette }
}

/** Square of the colour distance below which two shades look the same. */
const SAME_SHADE = 0.02 ** 2

function clusterShades(
  shades: { n: number; own: boolean; rgb: [number, number, number]; lab: Lab }[],
  paletteSize: number,
) {
  const far = (a: Lab, b: Lab) => (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2
  const centres: Lab[] = []
  // Start the palette with the most common shade. Then keep adding the shade that differs most from the palette,
  // weighted by how common it is.
  const missed = new Float64Array(shades.length).fill(Number.POSITIVE_INFINITY)
  while (centres.length < Math.min(paletteSize, shades.length)) {
    let [best, score] = [0, -1]
    shades.forEach((s, i) => {
      if (!s.own) return
      const away = centres.length ? missed[i] : 1
      if (away > SAME_SHADE && away * Math.sqrt(s.n) > score) [best, score] = [i, away * Math.sqrt(s.n)]
    })
    if (score < 0) break
    const centre: Lab = [...shades[best].lab]
    centres.push(centre)
    for (const [i, { lab }] of shades.entries()) missed[i] = Math.min(missed[i], far(centre, lab))
  }
  const home = new Uint8Array(shades.length)
  for (let round = 0; round < 8; round++) {
    const sums = centres.map(() => [0, 0, 0, 0])
    for (const [i, { lab, n }] of shades.entries()) {
      let least = Number.POSITIVE_INFINITY
      for (let k = 0; k < centres.length; k++) {
        const d = far(centres[k], lab)
        if (d >= least) continue
        least = d
        home[i] = k
      }
      const sum = sums[home[i]]
      for (let k = 0; k < 3; k++) sum[k] += lab[k] * n
      sum[3] += n
    }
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

/** Merges areas of only a few pixels into the neighbouring area that they touch most. */
function mergeSpecks(labels: Uint8Array, width: number, height: number): void {
  const seen = new Uint8Array(labels.length)
  /** Pixels of the current area. The neighbours of those from index `next` on haven't been checked yet. */
  const area = new Int32Array(labels.length)
  const around = new Int32Array(256)
  const neighbours: number[] = []
  for (let start = 0; start < labels.length; start++) {
    if (seen[start]) continue
    const label = labels[start]
    let size = 0
    const look = (i: number) => {
      const other = labels[i]
      if (other !== label) {
        if (around[other]++ === 0) neighbours.push(other)
      } else if (!seen[i]) {
        seen[i] = 1
        area[size++] = i
      }
    }
    look(start)
    for (let next = 0; next < size; next++) {
      const i = area[next]
      const x = i % width
      if (x > 0) look(i - 1)
      if (x < width - 1) look(i + 1)
      if (i >= width) look(i - width)
      if (i + width < labels.length) look(i + width)
    }
    if (size < SPECK && neighbours.length > 0) {
      const heir = neighbours.reduce((a, b) => (around[b] > around[a] ? b : a))
      for (let k = 0; k < size; k++) labels[area[k]] = heir
    }
    for (const each of neighbours.splice(0)) around[each] = 0
  }
}

/**
 * Returns a function that finds the outlines of all areas with a label. The points of an outline are the midpoints of
 * pixel edges. Adjacent pixels of shapes that are painted later are included, so that the shapes overlap and no thin
 * gaps show.
 */
function createBorderTracer(
  labels: Uint8Array,
  width: number,
  height: number,
  paintOrder: Int16Array,
): (label: number) => Point[][] {
  const inside = (label: number, x: number, y: number): boolean => {
    if (x < 0 || y < 0 || x >= width || y >= height) return false
    const i = y * width + x
    if (labels[i] === label) return true
    if (paintOrder[labels[i]] <= paintOrder[label]) return false
    return (
      (x > 0 && labels[i - 1] === label) ||
      (x < width - 1 && labels[i + 1] === label) ||
      (y > 0 && labels[i - width] === label) ||
      (y < height - 1 && labels[i + width] === label)
    )
  }
  // Every outline has a top edge, so it is enough to start at these. One pass over the image finds the top edges for
  // all labels.
  const tops: number[][] = Array.from({ length: 256 }, () => [])
  const begin = (label: number, x: number, y: number) => {
    const i = y * width + x
    if (tops[label].at(-1) !== i && inside(label, x, y) && !inside(label, x, y - 1)) tops[label].push(i)
  }
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const i = y * width + x
      const own = labels[i]
      begin(own, x, y)
      if (x > 0 && labels[i - 1] !== own) begin(labels[i - 1], x, y)
      if (x < width - 1 && labels[i + 1] !== own) begin(labels[i + 1], x, y)
      if (y > 0 && labels[i - width] !== own) begin(labels[i - width], x, y)
      if (y < height - 1 && labels[i + width] !== own) begin(labels[i + width], x, y)
    }
  }
  // Outlines are followed along pixel edges, with the area on the right. `done` marks the top edges that were already
  // visited, so that no outline is found twice.
  const done = new Uint8Array((width + 1) * (height + 1))
  return (label) => {
    done.fill(0)
    const loops: Point[][] = []
    for (const start of tops[label]) {
      const x = start % width
      const y = (start - x) / width
      if (done[y * (width + 1) + x]) continue
      const loop: Point[] = []
      let [px, py, dx, dy] = [x, y, 1, 0]
      do {
        if (dx === 1) done[py * (width + 1) + px] = 1
        loop.push([px + dx / 2, py + dy / 2])
        px += dx
        py += dy
        // Check the two pixels ahead, to the left and right of the current direction.
        const left = inside(label, px + (dx + dy - 1) / 2, py + (dy - dx - 1) / 2)
        const right = inside(label, px + (dx - dy - 1) / 2, py + (dy + dx - 1) / 2)
        if (left && right) [dx, dy] = [dy, -dx]
        else if (!right) [dx, dy] = [-dy, dx]
      } while (px !== x || py !== y || dx !== 1 || dy !== 0)
      loops.push(loop)
    }
    return loops
  }
}
