import type {
  FontVariation,
  Hyperlink,
  Number as Length,
  NodeChange,
  TextCase,
  TextData,
  TextLineData,
} from '../../src/shared/schema/index.ts'
import type { Fields } from '../layer.ts'
import type { Feature } from './harfbuzz.ts'

/** Anything that answers a text layer's fields. */
export interface TextSource {
  get<K extends keyof Fields>(field: K): Fields[K]
}

/** How the characters of one run look, as far as their places depend on it. */
export interface RunStyle {
  /** Entry of the style table, 0 for the layer's own. */
  id: number
  family: string
  style: string
  size: number
  variations?: readonly FontVariation[]
  ownOpticalSize: boolean
  lineHeight: Length
  /** Pixels after every cluster. */
  spacing: number
  textCase: TextCase
  features: readonly Feature[]
  featureKey: string
  decoration: Decoration | null
  link: Hyperlink | null
}

export interface Decoration {
  under: boolean
  kind: 'SOLID' | 'DOTTED' | 'DASHED' | 'WAVY'
  /** Pixels; null = the font's own. */
  thickness: number | null
  offset: number | null
  skipInk: boolean
}

/** Everything that decides where a text's glyphs stand, apart from its box. */
export interface TextSpec {
  characters: string
  styles: readonly RunStyle[]
  /** Runs in order: first character and index into `styles`. */
  runs: readonly { from: number; style: number }[]
  paragraphs: readonly TextLineData[]
  align: 'LEFT' | 'CENTER' | 'RIGHT' | 'JUSTIFIED'
  alignVertical: 'TOP' | 'CENTER' | 'BOTTOM'
  wrap: 'AUTO' | 'BALANCE' | 'PRETTY'
  trim: boolean
  /** Cut with an ellipsis after this many lines; 0 = as many as fit; null = never. */
  maxLines: number | null
  paragraphSpacing: number
  paragraphIndent: number
  listSpacing: number
}

/** Layer fields that `textSpec` reads: while none of them changes, a text keeps its lines. */
export const TEXT_LAYOUT_FIELDS = [
  'textData',
  'fontName',
  'fontSize',
  'fontVariations',
  'detachOpticalSizeFromFontSize',
  'lineHeight',
  'letterSpacing',
  'textCase',
  'toggledOnOTFeatures',
  'toggledOffOTFeatures',
  'fontVariantNumericFigure',
  'fontVariantNumericSpacing',
  'fontVariantNumericFraction',
  'fontVariantOrdinal',
  'fontVariantSlashedZero',
  'textDecoration',
  'textDecorationStyle',
  'textDecorationThickness',
  'textUnderlineOffset',
  'textDecorationSkipInk',
  'hyperlink',
  'textAlignHorizontal',
  'textAlignVertical',
  'textWrapStyle',
  'leadingTrim',
  'textTruncation',
  'maxLines',
  'paragraphSpacing',
  'paragraphIndent',
  'listSpacing',
  'textPathStart',
  'vectorData',
] as const satisfies readonly (keyof Fields)[]

const NO_LINES: readonly TextLineData[] = []

export function textSpec(layer: TextSource): TextSpec {
  const data: TextData = layer.get('textData') ?? {}
  const characters = data.characters ?? ''
  const own = runStyle(0, (field) => layer.get(field))
  const styles = [own]
  const runs: { from: number; style: number }[] = [{ from: 0, style: 0 }]
  const ids = data.characterStyleIDs
  if (ids?.length) {
    const index = new Map<number, number>([[0, 0]])
    for (const entry of data.styleOverrideTable ?? []) {
      if (!entry.styleID || index.has(entry.styleID)) continue
      index.set(entry.styleID, styles.length)
      styles.push(runStyle(entry.styleID, (field) => entry[field as keyof NodeChange] ?? layer.get(field)))
    }
    let last = 0
    for (let i = 0; i <= ids.length && i < characters.length; i++) {
      const style = index.get(ids[i] ?? 0) ?? 0
      if (style === last) continue
      if (i === 0) runs.length = 0
      runs.push({ from: i, style })
      last = style
    }
  }
  return {
    characters,
    styles,
    runs,
    paragraphs: data.lines ?? NO_LINES,
    align: layer.get('textAlignHorizontal') ?? 'LEFT',
    alignVertical: layer.get('textAlignVertical') ?? 'TOP',
    wrap: layer.get('textWrapStyle') ?? 'AUTO',
    trim: layer.get('leadingTrim') === 'CAP_HEIGHT',
    maxLines: layer.get('textTruncation') === 'ENDING' ? Math.max(0, layer.get('maxLines') ?? 0) : null,
    paragraphSpacing: layer.get('paragraphSpacing') ?? 0,
    paragraphIndent: layer.get('paragraphIndent') ?? 0,
    listSpacing: layer.get('listSpacing') ?? 0,
  }
}

/** A text as a layer with these fields would be set. */
export function specOf(characters: string, fields: Partial<Fields> = {}): TextSpec {
  const all: Partial<Fields> = { textData: { characters }, ...fields }
  return textSpec({ get: (field) => all[field] as never })
}

/** An entry's fields and a layer's have the same types, which a generic can't say here. */
type ReadField = (field: keyof Fields) => any

function runStyle(id: number, get: ReadField): RunStyle {
  const font = get('fontName')
  const size = Math.max(1, get('fontSize') ?? 12)
  const spacing = pixels(get('letterSpacing'), size) ?? 0
  const features = featuresOf(get, spacing !== 0)
  return {
    id,
    family: font?.family || 'Inter',
    style: font?.style || 'Regular',
    size,
    variations: get('fontVariations'),
    ownOpticalSize: get('detachOpticalSizeFromFontSize') ?? false,
    lineHeight: get('lineHeight') ?? { value: 100, units: 'PERCENT' },
    spacing,
    textCase: get('textCase') ?? 'ORIGINAL',
    features,
    featureKey: features.map((f) => `${f.tag}${f.value}`).join(),
    decoration: decorationOf(get, size),
    link: linkOf(get('hyperlink')),
  }
}

/** A length in pixels; null where it is left to the font. */
export function pixels(length: Length | undefined, size: number): number | null {
  if (!length) return null
  if (length.units === 'PIXELS') return length.value
  if (length.units === 'PERCENT') return (length.value / 100) * size
  return length.value * size
}

function featuresOf(get: ReadField, spaced: boolean): Feature[] {
  const on = new Map<string, number>()
  // Spaced letters must not grow together
  if (spaced) for (const tag of ['liga', 'clig']) on.set(tag, 0)
  if (get('fontVariantNumericFigure') === 'LINING') on.set('lnum', 1)
  if (get('fontVariantNumericFigure') === 'OLDSTYLE') on.set('onum', 1)
  if (get('fontVariantNumericSpacing') === 'TABULAR') on.set('tnum', 1)
  if (get('fontVariantNumericSpacing') === 'PROPORTIONAL') on.set('pnum', 1)
  if (get('fontVariantNumericFraction') === 'DIAGONAL') on.set('frac', 1)
  if (get('fontVariantOrdinal')) on.set('ordn', 1)
  if (get('fontVariantSlashedZero')) on.set('zero', 1)
  for (const name of get('toggledOffOTFeatures') ?? []) if (name.length === 4) on.set(name.toLowerCase(), 0)
  for (const name of get('toggledOnOTFeatures') ?? []) if (name.length === 4) on.set(name.toLowerCase(), 1)
  return [...on].map(([tag, value]) => ({ tag, value }))
}

function decorationOf(get: ReadField, size: number): Decoration | null {
  const line = get('textDecoration')
  if (line !== 'UNDERLINE' && line !== 'STRIKETHROUGH') return null
  const under = line === 'UNDERLINE'
  const own = (length: Length | undefined) => (length?.units === 'RAW' ? null : pixels(length, size))
  return {
    under,
    kind: under ? (get('textDecorationStyle') ?? 'SOLID') : 'SOLID',
    thickness: under ? own(get('textDecorationThickness')) : null,
    offset: under ? own(get('textUnderlineOffset')) : null,
    skipInk: under && (get('textDecorationSkipInk') ?? false),
  }
}

function linkOf(link: Hyperlink | undefined): Hyperlink | null {
  return link && (link.guid || link.url) ? link : null
}
