/*
 * Converts between a text's layout and the record of glyph outlines that is stored with a
 * document. On the way out, the layout is flattened into glyphs that point to outline blobs, along
 * with lines, decorations and font data. On the way in, the blobs are decoded into one list of
 * outlines, and a layout is built whose glyph ids are indexes into that list. Such a layout is
 * marked as substituted, which makes the outward path return the stored record instead of deriving
 * a new one.
 */
import { styleWeight } from '../../src/shared/fonts/match.ts'
import { decodePath, encodePath, type PathData } from '../../src/shared/look/path.ts'
import type { Baseline, DerivedTextData, FontMetaData, Glyph } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import { glyphOutline, outlinedInstance, textLayoutOf } from './texts.ts'
import type { Face, FaceInstance, GlyphRun, TextDecorationBox, TextLayout, TextLine } from './types.ts'

/**
 * A text's layout with the outlines of its letters, for copies that are opened where its fonts are missing. Texts
 * in the faces that ship with the application have none: every installation sets those itself.
 */
export function derivedText(layer: Layer): DerivedTextData | null {
  const layout = textLayoutOf(layer)
  // What was drawn from outlines is handed on as it came
  if (layout.substituted) return layer.get('derivedTextData') ?? null
  // One run in another face is enough to store the whole text, built-in runs included. A text
  // without runs also ends here, since every() is true for an empty list.
  if (layout.runs.every((run) => run.instance.face.builtIn)) return null
  const { doc } = layer.node as DocNode
  const blobs = new Map<string, number>()
  const blobOf = ({ instance }: GlyphRun, glyph: number) => {
    // A glyph number means something only within its instance, so both form the key. Size is left
    // out because it is stored per glyph: an "a" at 12 and at 20 in one instance share a blob.
    const key = `${instance.id}:${glyph}`
    let blob = blobs.get(key)
    if (blob === undefined) blobs.set(key, (blob = doc.addBlob(encodePath(glyphOutline(instance, glyph)))))
    return blob
  }
  const glyphs: Glyph[] = []
  // Keyed by the face object, so a face used by several runs is described once, in order of first
  // use.
  const faces = new Map<Face, FontMetaData>()
  for (const run of layout.runs) {
    const { face } = run.instance
    if (!faces.has(face)) faces.set(face, metaOf(face))
    run.ids.forEach((id, i) => {
      // Positions hold x and y in turn, so glyph 2 reads indexes 4 and 5. Glyphs that the layout
      // added stand for no character and get no firstCharacter, by which runOf recognises them
      // again.
      glyphs.push({
        commandsBlob: blobOf(run, id),
        position: { x: run.positions[i * 2], y: run.positions[i * 2 + 1] },
        advance: run.advances[i],
        fontSize: run.size,
        styleID: run.style,
        firstCharacter: run.added ? undefined : run.clusters[i],
        ...(run.rotations && { rotation: run.rotations[i] }),
      })
    })
  }
  // Baselines cover every line, but derivedLines only those that end a paragraph: a paragraph
  // wrapped onto three lines gives three baselines and one direction.
  return {
    layoutSize: { x: layout.width, y: layout.height },
    baselines: layout.lines.map(baselineOf),
    glyphs,
    // boxes can't follow a path
    decorations: (layout.bent ? [] : layout.decorations).map(({ x, y, width: w, height: h, style }) => ({
      rects: [{ x, y, w, h }],
      styleID: style,
    })),
    fontMetaData: [...faces.values()],
    truncationStartIndex: layout.truncatedAt,
    truncatedHeight: layout.truncatedAt < 0 ? -1 : layout.height,
    derivedLines: layout.lines
      .filter((line) => line.last)
      .map(({ rtl }) => ({ directionality: rtl ? 'RTL' : 'LTR' })),
  }
}

function metaOf({ family, style, metrics }: Face): FontMetaData {
  const { weight, italic } = styleWeight(style)
  return {
    key: { family, style, postscript: '' },
    fontLineHeight: metrics.ascent + metrics.descent + metrics.lineGap,
    fontStyle: italic ? 'ITALIC' : 'NORMAL',
    fontWeight: weight,
  }
}

/**
 * The inverse of lineOf: position.y is the baseline, while lineY is the top of the line. A field
 * added to one has to be added to the other.
 */
const baselineOf = ({ x, baseline, width, top, height, ascent, from, to }: TextLine): Baseline => ({
  position: { x, y: baseline },
  width,
  lineY: top,
  lineHeight: height,
  lineAscent: ascent,
  firstCharacter: from,
  endCharacter: to,
})

/** The layout that came with a document, as far as it can be drawn and clicked; null when it says too little. */
export function storedLayout(layer: Layer): TextLayout | null {
  const data = layer.get('derivedTextData')
  if (!data?.glyphs?.length) return null
  const { doc } = layer.node as DocNode
  const { family, style } = layer.get('fontName')
  // Maps blob numbers to indexes in outlines. Glyphs with blobs 7, 9, 7 get the ids 0, 1, 0, and
  // two paths are kept.
  const ids = new Map<number, number>()
  const outlines: PathData[] = []
  // The instance receives the list while it is still empty and the loop fills it, so the list must
  // be appended to and not replaced.
  const instance = outlinedInstance(nameless(family, style), outlines)
  const lines = (data.baselines ?? []).map(lineOf)
  const runs: GlyphRun[] = []
  for (const glyph of data.glyphs) {
    const blob = glyph.commandsBlob
    const bytes = blob === undefined ? null : doc.blob(blob)
    const path = bytes && decodePath(bytes)
    // A glyph that can't be drawn is left out and the others keep their stored places. Blob 0 is
    // valid, hence the comparison with undefined. The check for a position is what allows the cast
    // in runOf.
    if (blob === undefined || !path || !glyph.position) continue
    let id = ids.get(blob)
    if (id === undefined) {
      ids.set(blob, (id = outlines.length))
      outlines.push(path)
    }
    // Every glyph becomes a run of its own, because size, style and rotation are stored per glyph.
    runs.push(runOf(instance, id, glyph, lines))
  }
  return {
    width: data.layoutSize?.x ?? 0,
    height: data.layoutSize?.y ?? 0,
    lines: lines.length ? lines : [lineOf({}, 0)],
    runs,
    decorations: (data.decorations ?? []).flatMap(({ rects = [], styleID = 0 }) =>
      rects.map(({ x, y, w, h }): TextDecorationBox => {
        // The record holds just rectangles and a style, so the remaining fields get fixed values.
        return { x, y, width: w, height: h, kind: 'SOLID', under: true, style: styleID, line: 0 }
      }),
    ),
    links: [],
    truncatedAt: data.truncationStartIndex ?? -1,
    substituted: true,
  }
}

/**
 * A face with a name but no font data; its glyphs are drawn from the outlines. With an upem of 1
 * the metrics are fractions of the font size: at size 20 the ascent is 20 and the descent 5.
 */
const nameless = (family: string, style: string): Face => ({
  id: -1,
  bytes: new Uint8Array(0),
  index: 0,
  family,
  style,
  upem: 1,
  metrics: {
    ascent: 1,
    descent: 0.25,
    lineGap: 0,
    capHeight: 0.7,
    xHeight: 0.5,
    underlineOffset: 0.1,
    underlineThickness: 0.05,
    strikeOffset: 0.3,
    strikeThickness: 0.05,
  },
  axes: [],
  named: [],
  features: [],
  builtIn: false,
})

function lineOf(baseline: Baseline, index: number): TextLine {
  const {
    position,
    width = 0,
    lineY = 0,
    lineHeight = 0,
    lineAscent = 0,
    firstCharacter,
    endCharacter,
  } = baseline
  // Without a position, the baseline is worked out from the top: lineY 24 and lineAscent 18 give
  // 42. The record has no paragraph number or direction per baseline, so each counts as a
  // left-to-right paragraph of its own.
  return {
    from: firstCharacter ?? 0,
    to: endCharacter ?? 0,
    x: position?.x ?? 0,
    width,
    top: lineY,
    height: lineHeight,
    baseline: position?.y ?? lineY + lineAscent,
    ascent: lineAscent,
    paragraph: index,
    rtl: false,
    last: true,
  }
}

function runOf(instance: FaceInstance, id: number, glyph: Glyph, lines: readonly TextLine[]): GlyphRun {
  const { x, y } = glyph.position as { x: number; y: number }
  const first = glyph.firstCharacter ?? 0
  return {
    instance,
    size: glyph.fontSize ?? 12,
    style: glyph.styleID ?? 0,
    from: first,
    to: first + 1,
    ids: Uint16Array.of(id),
    x,
    positions: Float32Array.of(x, y),
    advances: Float32Array.of(glyph.advance ?? 0),
    clusters: Uint32Array.of(first),
    rotations: glyph.rotation ? Float32Array.of(glyph.rotation) : null,
    line: Math.max(
      0,
      lines.findIndex((line) => first >= line.from && first < line.to),
    ),
    rtl: false,
    added: glyph.firstCharacter === undefined,
  }
}
