/**
 * The layout of a text, used for painting, hit testing, the caret and exports. All lengths are in the layer's
 * coordinates, with y pointing down.
 */

import type { PathData } from '../../src/shared/look/path-data.ts'

/** A font file, or one font of a collection. Text styles with the same font share one `Face`. */
export interface Face {
  /** Unique within the engine module and never changes, so that caches can use it as a key. */
  readonly id: number
  readonly bytes: Uint8Array
  /** Index of the font in a collection; 0 for an ordinary file. */
  readonly index: number
  readonly family: string
  readonly style: string
  /** Units per em: how many units of the font's own coordinates equal the font size. */
  readonly upem: number
  readonly metrics: FaceMetrics
  readonly axes: readonly Axis[]
  readonly named: readonly NamedInstance[]
  readonly features: readonly string[]
  /** Whether the font ships with the application, so that every device has it. */
  readonly builtIn: boolean
}

/**
 * Font metrics in em. Positions are relative to the baseline: `descent` and `underlineOffset` are positive below it,
 * the others above.
 */
export interface FaceMetrics {
  ascent: number
  descent: number
  lineGap: number
  capHeight: number
  xHeight: number
  underlineOffset: number
  underlineThickness: number
  strikeOffset: number
  strikeThickness: number
}

export interface Axis {
  tag: string
  name: string
  min: number
  max: number
  default: number
}

export interface NamedInstance {
  name: string
  /** One value per axis, in the order of `Face.axes`. */
  values: readonly number[]
}

/**
 * A font with fixed axis values, such as a certain weight of a variable font. Glyph widths and outlines differ between
 * the instances of a font.
 */
export interface FaceInstance {
  /** Unique within the engine module and never changes. */
  readonly id: number
  readonly face: Face
  /** One value per axis, in the order of `face.axes`; empty if the font isn't variable. */
  readonly axes: readonly number[]
  /** Returns a glyph's outline in em. Only present if the outlines don't come from a font file. */
  readonly outlined?: (glyph: number) => PathData
}

/** Consecutive glyphs on one line that share a font instance, size and style. */
export interface GlyphRun {
  instance: FaceInstance
  /** Font size in pixels. */
  size: number
  /** ID of the entry in the text's style table, which also has the fills; 0 is the style of the whole layer. */
  style: number
  /** The run's characters in the text: index of the first one, and index after the last one. */
  from: number
  to: number
  ids: Uint16Array
  /** Pen position before the first glyph. */
  x: number
  /** Position at which each glyph is drawn, as x, y, x, y... */
  positions: Float32Array
  /** For each glyph: how far it moves the pen, including letter spacing. */
  advances: Float32Array
  /**
   * For each glyph: index in the text at which its cluster starts. A cluster is a group of characters that are drawn
   * together, such as a letter and its accent.
   */
  clusters: Uint32Array
  /** Rotation of each glyph in radians, for text on a path; otherwise null. */
  rotations: Float32Array | null
  line: number
  /** Embedding level of the Unicode bidirectional algorithm. Text with an odd level runs right to left. */
  level: number
  /** Whether the glyphs belong to a list marker, hyphen or ellipsis and not to characters of the text. */
  added: boolean
  /**
   * The characters that the glyphs show, if they differ from the text: a list marker, or text whose case was changed.
   * Missing for list markers in layouts made from stored outlines.
   */
  says?: string
  /** For each glyph: index in `says` at which its cluster starts. */
  signs?: Uint32Array
}

export interface TextLine {
  /**
   * The line's characters in the text: index of the first one, and index after the last one. Includes the line break at
   * the end.
   */
  from: number
  to: number
  x: number
  /** Width without trailing spaces. */
  width: number
  top: number
  height: number
  baseline: number
  ascent: number
  /** Index of the paragraph in the text. */
  paragraph: number
  rtl: boolean
  /** Whether this is the last line of its paragraph. */
  last: boolean
}

export type DecorationKind = 'SOLID' | 'DOTTED' | 'DASHED' | 'WAVY'

/** A part of an underline or strikethrough. */
export interface TextDecorationBox {
  x: number
  y: number
  width: number
  /** Thickness of the line. A wavy line extends above and below this box by its thickness. */
  height: number
  kind: DecorationKind
  under: boolean
  style: number
  line: number
}

export interface LinkBox {
  x: number
  y: number
  width: number
  height: number
  style: number
  from: number
  to: number
}

export interface TextLayout {
  /** Size of the area that the lines cover. A layer that adapts to its text gets this size. */
  width: number
  height: number
  lines: readonly TextLine[]
  /** Runs of glyphs in painting order. */
  runs: readonly GlyphRun[]
  decorations: readonly TextDecorationBox[]
  links: readonly LinkBox[]
  /** Index of the first character replaced by the ellipsis, or -1 if the text isn't truncated. */
  truncatedAt: number
  /**
   * For text on a path: maps a horizontal position on the text's straight line to a point on the path. `dx` and `dy`
   * are the path's direction at this point. `rise` is the y position on the straight line of text that is placed on the
   * path, for example its baseline.
   */
  bent?: (x: number) => { x: number; y: number; dx: number; dy: number; rise: number } | null
  /** Whether some of the text is shown in a substitute font, because the original font is missing or still loading. */
  substituted: boolean
  /** Whether a better font for characters that the text's own fonts lack is still loading. */
  awaitsFallback: boolean
}
