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

/**
 * The fields of a text layer that determine its text and style. Variables and styles are already replaced by their
 * values.
 */
export type TextSource = Readonly<Partial<NodeChange>>

/** The style of a run of characters: everything that affects the layout, but not the colour. */
export interface RunStyle {
  /** ID of the entry in the text's style table; 0 is the style of the whole layer. */
  id: number
  family: string
  style: string
  size: number
  variations?: readonly FontVariation[]
  ownOpticalSize: boolean
  lineHeight: Length
  /** Letter spacing in pixels, added after each cluster. */
  spacing: number
  textCase: TextCase
  /**
   * Set if the text's language is Turkish, which has special rules for changing the case of "i". If absent, the letters
   * of the paragraph determine whether these rules apply.
   */
  turkish?: true
  features: readonly Feature[]
  featureKey: string
  decoration: Decoration | null
  link: Hyperlink | null
}

export interface Decoration {
  under: boolean
  kind: 'SOLID' | 'DOTTED' | 'DASHED' | 'WAVY'
  /** Thickness of the line in pixels. Null uses the font's own value. */
  thickness: number | null
  /** Distance from the baseline to the underline in pixels. Null uses the font's own value. */
  offset: number | null
  skipInk: boolean
}

/** The text and all settings that determine its layout, except the size of its box. */
export interface TextSpec {
  characters: string
  styles: readonly RunStyle[]
  /** Where each run of characters starts, and the index of its style in `styles`. */
  runs: readonly { from: number; style: number }[]
  paragraphs: readonly TextLineData[]
  align: 'LEFT' | 'CENTER' | 'RIGHT' | 'JUSTIFIED'
  alignVertical: 'TOP' | 'CENTER' | 'BOTTOM'
  wrap: 'AUTO' | 'BALANCE' | 'PRETTY'
  trim: boolean
  /**
   * Number of lines after which the text is truncated with an ellipsis. 0 shows as many lines as fit into the box; null
   * never truncates.
   */
  maxLines: number | null
  paragraphSpacing: number
  paragraphIndent: number
  listSpacing: number
}

/** Layer fields that `textSpecOf` reads. If none of them changes, the layout stays valid. */
export const TEXT_LAYOUT_FIELDS = [
  'textData',
  'fontName',
  'fontSize',
  'fontVariations',
  'detachOpticalSizeFromFontSize',
  'lineHeight',
  'letterSpacing',
  'textCase',
  'textLanguage',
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

export function textSpecOf(source: TextSource): TextSpec {
  const data: TextData = source.textData ?? {}
  const characters = data.characters ?? ''
  const own = runStyleOf(0, source)
  const styles = [own]
  const runs: { from: number; style: number }[] = [{ from: 0, style: 0 }]
  const ids = data.characterStyleIDs
  if (ids?.length) {
    const index = new Map<number, number>([[0, 0]])
    for (const entry of data.styleOverrideTable ?? []) {
      if (!entry.styleID || index.has(entry.styleID)) continue
      index.set(entry.styleID, styles.length)
      styles.push(runStyleOf(entry.styleID, { ...source, ...withoutAbsent(entry) }))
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
    align: source.textAlignHorizontal ?? 'LEFT',
    alignVertical: source.textAlignVertical ?? 'TOP',
    wrap: source.textWrapStyle ?? 'AUTO',
    trim: source.leadingTrim === 'CAP_HEIGHT',
    maxLines: source.textTruncation === 'ENDING' ? Math.max(0, source.maxLines ?? 0) : null,
    paragraphSpacing: source.paragraphSpacing ?? 0,
    paragraphIndent: source.paragraphIndent ?? 0,
    listSpacing: source.listSpacing ?? 0,
  }
}

/** Creates the layout settings for a label or other text that belongs to no layer. */
export const specForLabel = (characters: string, fields: TextSource = {}): TextSpec =>
  textSpecOf({ textData: { characters }, ...fields })

const withoutAbsent = (entry: NodeChange) =>
  Object.fromEntries(Object.entries(entry).filter(([, value]) => value != null))

const AUTOMATIC: Length = { value: 100, units: 'PERCENT' }

function runStyleOf(id: number, run: TextSource): RunStyle {
  const font = run.fontName
  const size = Math.max(1, run.fontSize ?? 12)
  const spacing = toPixels(run.letterSpacing, size) ?? 0
  const features = openTypeFeaturesOf(run, spacing !== 0)
  return {
    id,
    family: font?.family || 'Inter',
    style: font?.style || 'Regular',
    size,
    variations: run.fontVariations,
    ownOpticalSize: run.detachOpticalSizeFromFontSize ?? false,
    lineHeight: run.lineHeight ?? AUTOMATIC,
    spacing,
    textCase: run.textCase ?? 'ORIGINAL',
    features,
    featureKey: features.length ? features.map((f) => `${f.tag}${f.value}`).join() : '',
    decoration: decorationOf(run, size),
    link: linkOf(run.hyperlink),
    ...(run.textLanguage === 'tr' && { turkish: true }),
  }
}

/**
 * Converts a length, such as a line height, letter spacing or underline thickness, to pixels. Returns null if none is
 * set.
 */
export function toPixels(length: Length | undefined, fontSize: number): number | null {
  if (!length) return null
  if (length.units === 'PIXELS') return length.value
  if (length.units === 'PERCENT') return (length.value / 100) * fontSize
  return length.value * fontSize
}

function openTypeFeaturesOf(run: TextSource, hasLetterSpacing: boolean): Feature[] {
  const features: Feature[] = []
  // Turn off ligatures, which would join letters that are meant to be spaced
  if (hasLetterSpacing) features.push({ tag: 'liga', value: 0 }, { tag: 'clig', value: 0 })
  if (run.fontVariantNumericFigure === 'LINING') features.push(enabledFeature('lnum'))
  if (run.fontVariantNumericFigure === 'OLDSTYLE') features.push(enabledFeature('onum'))
  if (run.fontVariantNumericSpacing === 'TABULAR') features.push(enabledFeature('tnum'))
  if (run.fontVariantNumericSpacing === 'PROPORTIONAL') features.push(enabledFeature('pnum'))
  if (run.fontVariantNumericFraction === 'DIAGONAL') features.push(enabledFeature('frac'))
  if (run.fontVariantOrdinal) features.push(enabledFeature('ordn'))
  if (run.fontVariantSlashedZero) features.push(enabledFeature('zero'))
  // Add the user's own choice of features last: if a feature is listed twice, the shaper uses the last value
  for (const name of run.toggledOffOTFeatures ?? [])
    if (name.length === 4) features.push({ tag: name.toLowerCase(), value: 0 })
  for (const name of run.toggledOnOTFeatures ?? [])
    if (name.length === 4) features.push(enabledFeature(name.toLowerCase()))
  return features
}

const enabledFeature = (tag: string): Feature => ({ tag, value: 1 })

function decorationOf(run: TextSource, size: number): Decoration | null {
  const line = run.textDecoration
  if (line !== 'UNDERLINE' && line !== 'STRIKETHROUGH') return null
  const under = line === 'UNDERLINE'
  const own = (length: Length | undefined) => (length?.units === 'RAW' ? null : toPixels(length, size))
  return {
    under,
    kind: under ? (run.textDecorationStyle ?? 'SOLID') : 'SOLID',
    thickness: under ? own(run.textDecorationThickness) : null,
    offset: under ? own(run.textUnderlineOffset) : null,
    skipInk: under && (run.textDecorationSkipInk ?? false),
  }
}

function linkOf(link: Hyperlink | undefined): Hyperlink | null {
  return link && (link.guid || link.url) ? link : null
}
