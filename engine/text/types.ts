/**
 * What a laid-out text is made of. Painters draw it, hit tests and the caret read it, exports turn it
 * into outlines or text elements. All lengths are in the layer's own space: x right, y down.
 */

import type { PathData } from '../../src/shared/look/path.ts'

/** One font file (or one member of a collection), parsed once and shared by every style that uses it. */
export interface Face {
  /** Stable within the module: caches key on it. */
  readonly id: number
  readonly bytes: Uint8Array
  /** Which member of a collection; 0 for an ordinary file. */
  readonly index: number
  readonly family: string
  readonly style: string
  readonly upem: number
  readonly metrics: FaceMetrics
  readonly axes: readonly Axis[]
  readonly named: readonly NamedInstance[]
  readonly features: readonly string[]
  /** One of the faces that ship with the application: every installation has it. */
  readonly builtIn: boolean
}

/** In em, distances from the baseline; `descent` and `underlineOffset` are positive below it. */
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
  /** By axis, in the order of `Face.axes`. */
  values: readonly number[]
}

/** A face at fixed axis values: what glyph ids, advances and outlines belong to. */
export interface FaceInstance {
  /** Small whole number, stable within the module. */
  readonly id: number
  readonly face: Face
  /** By axis, in the order of `face.axes`; empty for a static face. */
  readonly axes: readonly number[]
  /** A letter by its glyph, in em, where the font itself is missing. */
  readonly outlined?: (glyph: number) => PathData
}

/** Glyphs of one instance, size and character style that follow one another on one line. */
export interface GlyphRun {
  instance: FaceInstance
  /** Font size in pixels. */
  size: number
  /** Entry of the text's style table; 0 is the layer's own style. Paints are looked up by it. */
  style: number
  /** Its characters in the text. */
  from: number
  to: number
  ids: Uint16Array
  /** Where the pen stands before the first glyph. */
  x: number
  /** Where each glyph is drawn, x and y in turn. */
  positions: Float32Array
  /** Per glyph: the width it moves the pen by, letter spacing included. */
  advances: Float32Array
  /** Per glyph: first UTF-16 index of its cluster in the text. */
  clusters: Uint32Array
  /** Per glyph, in radians; only texts on a path have it. */
  rotations: Float32Array | null
  line: number
  /** How deep it lies in text of the other direction, by the rules of Unicode; odd ones run right to left. */
  level: number
  /** Part of a list marker or an ellipsis: drawn, but no characters of the text. */
  added: boolean
  /** What it shows, where that isn't in the text: what was added, or letters in another case. Stored texts don't know. */
  says?: string
  /** Per glyph: where its cluster begins in that. */
  signs?: Uint32Array
}

export interface TextLine {
  /** First character, and the first one that is no longer on this line (its line break included). */
  from: number
  to: number
  x: number
  /** Without the spaces that hang over its end. */
  width: number
  top: number
  height: number
  baseline: number
  ascent: number
  /** Index of the paragraph. */
  paragraph: number
  rtl: boolean
  /** The last line of its paragraph. */
  last: boolean
}

export type DecorationKind = 'SOLID' | 'DOTTED' | 'DASHED' | 'WAVY'

/** A piece of an underline or a strike through. */
export interface TextDecorationBox {
  x: number
  y: number
  width: number
  /** Thickness of the line. A wave swings one thickness above and below this box. */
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
  /** The extent of the lines: the box of a text that takes its size from its words. */
  width: number
  height: number
  lines: readonly TextLine[]
  /** In painting order. */
  runs: readonly GlyphRun[]
  decorations: readonly TextDecorationBox[]
  links: readonly LinkBox[]
  /** First character replaced by the ellipsis; -1 when the text is whole. */
  truncatedAt: number
  /** Texts on a path: where a point of the straight line lies, and how the path runs there. */
  bent?: (x: number) => { x: number; y: number; dx: number; dy: number; rise: number } | null
  /** Some of it is set in another family because its own isn't there (yet). */
  substituted: boolean
}
