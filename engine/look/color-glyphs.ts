import { extendBox, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { Box, Layer } from '../layer.ts'
import type { GlyphRun } from '../text/text-types.ts'
import { isTextStarted, textLayoutOf, texts } from '../text/texts.ts'

/**
 * Those glyphs of a text run that have colours of their own in the font, such as emoji. They can't be converted to
 * outlines.
 */
export interface ColorGlyphs {
  readonly run: GlyphRun
  /** Indexes of the glyphs in the run. */
  readonly glyphs: readonly number[]
  /** The box around the glyphs, in the layer's coordinates. */
  readonly box: Box
}

export function colorGlyphsOf(layer: Layer): readonly ColorGlyphs[] {
  if (!isTextStarted()) return []
  const { fonts } = texts()
  return textLayoutOf(layer).runs.flatMap((run) => {
    const glyphs: number[] = []
    let box: Box | null = null
    run.ids.forEach((id, i) => {
      const own = fonts.colorGlyphBounds(run.instance, id, run.advances[i] / run.size)
      if (!own) return
      const [c, s] = [Math.cos(run.rotations?.[i] ?? 0), Math.sin(run.rotations?.[i] ?? 0)].map(
        (v) => v * run.size,
      )
      const [x, y] = run.positions.subarray(i * 2, i * 2 + 2)
      const at = transformedBounds(
        { m00: c, m01: -s, m02: x, m10: s, m11: c, m12: y },
        own.x,
        own.y,
        own.width,
        own.height,
      )
      box = box ? extendBox(box, at) : at
      glyphs.push(i)
    })
    return box ? [{ run, glyphs, box }] : []
  })
}

/** Returns a copy of a text run that contains only these glyphs. */
export function pickGlyphsFromRun(run: GlyphRun, glyphIndexes: readonly number[]): GlyphRun {
  const { instance, size, style, from, to, x, line, level, added } = run
  const pick = <T extends Uint16Array | Uint32Array | Float32Array>(list: T, each = 1): T => {
    const picked = new (list.constructor as new (length: number) => T)(glyphIndexes.length * each)
    glyphIndexes.forEach(
      (glyph, i) => void picked.set(list.subarray(glyph * each, (glyph + 1) * each), i * each),
    )
    return picked
  }
  return {
    instance,
    size,
    style,
    from,
    to,
    x,
    line,
    level,
    added,
    ids: pick(run.ids),
    positions: pick(run.positions, 2),
    advances: pick(run.advances),
    clusters: pick(run.clusters),
    rotations: run.rotations && pick(run.rotations),
  }
}
