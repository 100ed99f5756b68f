/*
 * Draws the outlines of the built-in brushes as SVG paths. Each entry holds a function that, when
 * called, draws with a new pen and returns the finished path as text. Irregular shapes take their
 * numbers from a generator that starts again from the same seed on each call, so a brush looks the
 * same every time. The order of the `random()` calls is therefore part of a shape: adding,
 * removing or moving one changes whatever is drawn after it.
 */
import type { ScatterStroke } from './option-ranges.ts'
import { formatSvgPath, PathBuilder } from './path-data.ts'

/** A brush that is part of the application. Its outline is 100 units high and runs along the x axis. */
export interface BuiltinBrush {
  readonly key: string
  readonly name: string
  readonly type: 'STRETCH' | 'SCATTER'
  /**
   * Returns the outline as an SVG path. Outlines are generated only when they are needed, so that they don't slow down
   * the editor's start.
   */
  artwork(): string
  /**
   * In the list below, only the scattered brushes have settings.
   */
  readonly settings?: Partial<ScatterStroke>
}

/** Creates a generator of pseudo-random numbers between 0 and 1. The same seed always gives the same numbers. */
function createSeededRandom(seed: number): () => number {
  let state = seed
  return () => {
    // `Math.imul` keeps the low 32 bits exact, where a plain product could be rounded. The mask
    // leaves 31 bits, so the state is never negative. Seed 7 becomes 1282168116, which gives about
    // 0.597.
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff
    return state / 0x7fffffff
  }
}

/** Draws a horizontal strip with uneven upper and lower edges. */
function drawRoughStrip(
  pen: PathBuilder,
  x0: number,
  x1: number,
  top: number,
  bottom: number,
  roughness: number,
  random: () => number,
) {
  // About one step per 20 units: a strip from 0 to 1000 has 50. Very short strips still get two,
  // so that they have one uneven point on each edge.
  const steps = Math.max(2, Math.round((x1 - x0) / 20))
  // The ends stay exact and use up no random number. Other points move by at most half of
  // `roughness`: with 6, a top edge at 3 stays between 0 and 6.
  const edge = (y: number, i: number) => y + (i === 0 || i === steps ? 0 : (random() - 0.5) * roughness)
  pen.moveTo(x0, (top + bottom) / 2)
  for (let i = 0; i <= steps; i++) pen.lineTo(x0 + ((x1 - x0) * i) / steps, edge(top, i))
  // The lower edge runs back from right to left, so that both edges form one closed outline.
  for (let i = steps; i >= 0; i--) pen.lineTo(x0 + ((x1 - x0) * i) / steps, edge(bottom, i))
  pen.close()
}

function drawCircle(pen: PathBuilder, x: number, y: number, radius: number) {
  // With control points at this distance, each of the four curves comes very close to a quarter of
  // a circle.
  const k = radius * 0.5522847498
  pen
    .moveTo(x + radius, y)
    .cubicTo(x + radius, y + k, x + k, y + radius, x, y + radius)
    .cubicTo(x - k, y + radius, x - radius, y + k, x - radius, y)
    .cubicTo(x - radius, y - k, x - k, y - radius, x, y - radius)
    .cubicTo(x + k, y - radius, x + radius, y - k, x + radius, y)
    .close()
}

/**
 * No brush below passes a seed, so they all start from the same random numbers.
 */
const createArtwork =
  (draw: (pen: PathBuilder, random: () => number) => void, seed = 7) =>
  (): string => {
    const pen = new PathBuilder()
    draw(pen, createSeededRandom(seed))
    return formatSvgPath(pen.path(), 1)
  }

export const BUILTIN_BRUSHES: readonly BuiltinBrush[] = [
  {
    key: 'ink',
    name: 'Ink',
    type: 'STRETCH',
    artwork: createArtwork((pen) =>
      pen
        .moveTo(0, 52)
        .cubicTo(180, 8, 420, 0, 620, 0)
        .cubicTo(800, 0, 940, 30, 1000, 50)
        .cubicTo(930, 76, 780, 100, 600, 100)
        .cubicTo(400, 100, 170, 90, 0, 52)
        .close(),
    ),
  },
  {
    key: 'marker',
    name: 'Marker',
    type: 'STRETCH',
    artwork: createArtwork((pen, random) => drawRoughStrip(pen, 0, 1000, 3, 97, 6, random)),
  },
  {
    key: 'charcoal',
    name: 'Charcoal',
    type: 'STRETCH',
    artwork: createArtwork((pen, random) => {
      for (let i = 0; i < 700; i++) {
        // The sum of three random numbers is mostly near 1.5, so the flakes are dense around the
        // middle at 50 and sparse further out.
        const y = 50 + (random() + random() + random() - 1.5) * 62
        const size = 3 + random() * 13
        const x = random() * 980 + 10
        pen
          .moveTo(x, y - size / 2)
          .lineTo(x + size * 1.6, y - size / 5)
          .lineTo(x + size, y + size / 2)
          .lineTo(x - size / 2, y + size / 3)
          .close()
      }
      // Flakes start at x = 2 or later, so these two tiny triangles make the outline reach from 0
      // to 1000.
      pen
        .moveTo(0, 0)
        .lineTo(1, 0)
        .lineTo(1, 1)
        .close()
        .moveTo(999, 99)
        .lineTo(1000, 100)
        .lineTo(999, 100)
        .close()
    }),
  },
  {
    key: 'dry-brush',
    name: 'Dry brush',
    type: 'STRETCH',
    artwork: createArtwork((pen, random) => {
      for (let i = 0; i < 12; i++) {
        // The last strip starts at 92.4 and is at most 7.6 high, which ends at 100 before the
        // roughness is added.
        const y = i * 8.4
        drawRoughStrip(pen, random() * 60, 1000 - random() * 260, y, y + 4 + random() * 3.6, 2.5, random)
      }
      // Strips end at random places between 740 and 1000. This triangle fixes the right end at
      // 1000.
      pen.moveTo(999, 0).lineTo(1000, 0).lineTo(1000, 1).close()
    }),
  },
  {
    key: 'rope',
    name: 'Rope',
    type: 'STRETCH',
    artwork: createArtwork((pen) => {
      // Strands start every 50 units but are about 70 wide, so each overlaps the next.
      for (let x = 0; x < 1000; x += 50) {
        pen
          .moveTo(x, 70)
          .cubicTo(x + 5, 20, x + 35, 0, x + 70, 0)
          .cubicTo(x + 90, 20, x + 60, 100, x + 15, 100)
          .cubicTo(x, 95, x - 3, 85, x, 70)
          .close()
      }
    }),
  },
  {
    key: 'drop',
    name: 'Drop',
    type: 'STRETCH',
    artwork: createArtwork((pen) =>
      pen
        .moveTo(0, 50)
        .cubicTo(400, 45, 750, 0, 900, 0)
        .cubicTo(1030, 0, 1030, 100, 900, 100)
        .cubicTo(750, 100, 400, 55, 0, 50)
        .close(),
    ),
  },
  {
    key: 'spray',
    name: 'Spray',
    type: 'SCATTER',
    artwork: createArtwork((pen, random) => {
      for (let i = 0; i < 40; i++) {
        const angle = random() * Math.PI * 2
        // The square root spreads the drops evenly over the disc; without it they would crowd in
        // the centre. A distance of up to 46 plus a radius of up to 4 stays within 0 to 100.
        const away = Math.sqrt(random()) * 46
        drawCircle(pen, 50 + Math.cos(angle) * away, 50 + Math.sin(angle) * away, 1 + random() * 3)
      }
    }),
    settings: { gap: 0.2, angularJitter: 180, sizeJitter: 0.3 },
  },
  {
    key: 'dots',
    name: 'Dots',
    type: 'SCATTER',
    artwork: createArtwork((pen) => drawCircle(pen, 50, 50, 50)),
    settings: { gap: 1.6 },
  },
  {
    key: 'grass',
    name: 'Grass',
    type: 'SCATTER',
    artwork: createArtwork((pen) => {
      pen.moveTo(14, 100).cubicTo(12, 60, 4, 30, 0, 8).cubicTo(14, 28, 22, 62, 24, 100).close()
      pen.moveTo(18, 100).cubicTo(22, 55, 30, 20, 36, 0).cubicTo(36, 36, 32, 66, 28, 100).close()
    }),
    settings: { gap: 0.6, angularJitter: 12, sizeJitter: 0.5 },
  },
  {
    key: 'leaves',
    name: 'Leaves',
    type: 'SCATTER',
    artwork: createArtwork((pen) =>
      pen.moveTo(0, 50).cubicTo(30, 0, 90, -6, 130, 50).cubicTo(90, 106, 30, 100, 0, 50).close(),
    ),
    settings: { gap: 0.8, wiggle: 0.4, angularJitter: 70, sizeJitter: 0.4 },
  },
  {
    key: 'stars',
    name: 'Stars',
    type: 'SCATTER',
    artwork: createArtwork((pen) => {
      for (let i = 0; i < 10; i++) {
        // Ten points, 36 degrees apart, alternate between radius 50 and 20 and make five tips.
        // Subtracting a quarter turn puts the first tip at the top, at (50, 0).
        const angle = (Math.PI * i) / 5 - Math.PI / 2
        const r = i % 2 ? 20 : 50
        const [x, y] = [50 + Math.cos(angle) * r, 50 + Math.sin(angle) * r]
        if (i) pen.lineTo(x, y)
        else pen.moveTo(x, y)
      }
      pen.close()
    }),
    settings: { gap: 1.2, wiggle: 0.5, angularJitter: 180, sizeJitter: 0.6 },
  },
]

export const findBuiltinBrush = (key: string): BuiltinBrush | undefined =>
  BUILTIN_BRUSHES.find((b) => b.key === key)
