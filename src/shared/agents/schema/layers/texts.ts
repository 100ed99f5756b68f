import { isText } from '../../../document/layer-kinds.ts'
import { isObject } from '../../../json.ts'
import {
  type Layer,
  type LayerProperty,
  rejectValue,
  requireNumber,
  requireOneOf,
} from '../../../properties/index.ts'
import { DEFAULTS, MODEL } from '../../../schema/index.ts'
import { replaceChangedCharacters } from '../../../text/edit-text.ts'
import { truncateText } from '../../../text/truncate.ts'
import { MAX_SHOWN_TEXT, requireTextWithinLimit } from '../limits.ts'

type Units = 'RAW' | 'PIXELS' | 'PERCENT'
interface Measure {
  value: number
  units: Units
}
const { fontName: USUAL_FONT, fontSize: USUAL_SIZE } = DEFAULTS.NodeChange

const LINE_HEIGHT = 'a number (px), "150%" or "auto"'
const NUMBER = String.raw`(\d+\.?\d*|\.\d+)`
const HEIGHT = new RegExp(`^${NUMBER}(%|px)?$`)
const SPACING = new RegExp(`^(-?)${NUMBER}(%|px)?$`)

/**
 * Line heights below this are rejected unless they are whole numbers. For 1.5, the agent probably meant a factor, as in
 * CSS. With 1.5 pixels, all lines would overlap.
 */
const LEAST_FRACTION = 4

/** Parses a line height: pixels, a percentage of the font size, or "auto" for the font's own line height. */
export function parseLineHeight(value: unknown): Measure {
  const px = (height: unknown): Measure =>
    typeof height === 'number' && Number.isFinite(height) && height >= 0
      ? { value: requireNumber(height), units: 'PIXELS' }
      : rejectValue(LINE_HEIGHT)
  if (isObject(value)) {
    const unit = String(value.unit ?? '').toUpperCase()
    if (unit === 'AUTO') return { value: 100, units: 'PERCENT' }
    return unit === 'PERCENT' ? { value: px(value.value).value / 100, units: 'RAW' } : px(value.value)
  }
  if (typeof value !== 'string') return px(value)
  const text = value.trim().toLowerCase()
  if (text === 'auto') return { value: 100, units: 'PERCENT' }
  const [, digits, unit] = HEIGHT.exec(text) ?? rejectValue(LINE_HEIGHT)
  return unit === '%' ? { value: px(Number(digits)).value / 100, units: 'RAW' } : px(Number(digits))
}

export function parseLetterSpacing(value: unknown): Measure {
  const wanted = 'a number (px) or "2%"'
  if (typeof value === 'number' && Number.isFinite(value))
    return { value: requireNumber(value), units: 'PIXELS' }
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  const [, sign, digits, unit] = SPACING.exec(text) ?? rejectValue(wanted)
  return { value: requireNumber(Number(`${sign}${digits}`)), units: unit === '%' ? 'PERCENT' : 'PIXELS' }
}

const roundToFourDecimals = (value: number) => Math.round(value * 10_000) / 10_000

function formatLineHeight({ value = 100, units }: Partial<Measure> = {}): unknown {
  if (units === 'PIXELS') return roundToFourDecimals(value)
  if (units === 'RAW') return `${roundToFourDecimals(value * 100)}%`
  // here the percentage is relative to the font's own line height. Only files from other programs contain such values
  return value === 100 ? 'auto' : `${roundToFourDecimals(value)}%`
}

const formatLetterSpacing = ({ value = 0, units }: Partial<Measure> = {}): unknown =>
  units === 'PIXELS' || value === 0 ? roundToFourDecimals(value) : `${roundToFourDecimals(value)}%`

const requireText = ({ type }: Layer) => (isText(type) ? null : 'only for text layers')
const enumNames = (definition: string) => [...MODEL.definition(definition).byName.keys()]
const STRING = { type: 'string' }

/**
 * Number of characters that identify a passage of a text. An agent that writes so many of them again must have read the
 * passage.
 */
const PASSAGE_LENGTH = 100
/**
 * Length of the pieces by which a changed text is recognised, in characters. They are short enough to find some even if
 * a word was changed in each line.
 */
const PIECE_LENGTH = 20
/**
 * If a new text is longer than the visible part by this factor, the agent must have known the rest of the old text,
 * too.
 */
const MUCH_LONGER = 1.2

/** Whether a text is a changed or shortened version of `visiblePart`, the part of the old text that agents see. */
function isEditOfVisiblePart(visiblePart: string, newText: string): boolean {
  if (newText.endsWith(visiblePart.slice(-PASSAGE_LENGTH))) return true
  if (newText.length > visiblePart.length * MUCH_LONGER) return false
  if (newText.startsWith(visiblePart.slice(0, PASSAGE_LENGTH))) return true
  const pieces = visiblePart.match(new RegExp(`[^]{${PIECE_LENGTH}}`, 'g')) ?? []
  return pieces.filter((piece) => newText.includes(piece)).length > pieces.length / 2
}

/**
 * Whether a new text shows that the agent knows more of the old text than `visiblePart`, the part that agents usually
 * see.
 */
function isFullTextKnown(oldText: string, visiblePart: string, newText: string): boolean {
  // the passage around the end of the visible part. An agent can only write it if it knows the whole text
  const seam = oldText.slice(visiblePart.length - PASSAGE_LENGTH / 2, visiblePart.length + PASSAGE_LENGTH / 2)
  if (newText.includes(seam) && !visiblePart.includes(seam)) return true
  return newText.length >= oldText.length && newText.endsWith(oldText.slice(-PASSAGE_LENGTH))
}

/**
 * Returns how many characters of an old text would be lost although the agent may never have seen them. For example,
 * the new text may be a translation of only the visible beginning. Returns 0 if nothing can be lost.
 */
export function countUnseenCharactersLost(oldText: string, newText: string): number {
  const told = truncateText(oldText, MAX_SHOWN_TEXT)
  const isSafe =
    told.length === oldText.length ||
    newText === '' ||
    isFullTextKnown(oldText, told, newText) ||
    isEditOfVisiblePart(told, newText)
  return isSafe ? 0 : oldText.length - told.length
}

/**
 * Returns the end of an old text that has to follow the new one, because the agent saw and changed only the beginning.
 * Returns "" if the new text replaces the whole.
 */
export function unseenEndToKeep(oldText: string, newText: string): string {
  const told = truncateText(oldText, MAX_SHOWN_TEXT)
  if (told.length === oldText.length) return ''
  if (isFullTextKnown(oldText, told, newText) || !isEditOfVisiblePart(told, newText)) return ''
  // agents often omit the space at the end of their text. Restore it, or two words would be joined
  const blank = /\s$/.test(newText) ? '' : /\s*$/.exec(told)![0]
  return blank + oldText.slice(told.length)
}

const textEnumProperty = (
  field: 'textCase' | 'textDecoration',
  definition: string,
  otherwise: string,
): LayerProperty => ({
  fields: [field],
  on: requireText,
  read: (node) => node[field] ?? otherwise,
  toFields: (value) => ({ [field]: requireOneOf(value, enumNames(definition)) }),
  schema: { enum: enumNames(definition) },
})

export const TEXT_PROPERTIES = {
  characters: {
    fields: ['textData'],
    on: requireText,
    read: ({ textData }: Layer) => textData?.characters ?? '',
    toFields(value: unknown, { node, knowsText }: { node: Layer; knowsText?: boolean }) {
      const characters = requireTextWithinLimit(value).replace(/\r\n?/g, '\n')
      const { textData = {} } = node
      const all = knowsText ? characters : characters + unseenEndToKeep(textData.characters ?? '', characters)
      return { textData: replaceChangedCharacters(textData, all) as Layer['textData'] }
    },
    schema: STRING,
  },
  fontFamily: {
    fields: ['fontName'],
    on: requireText,
    read: ({ fontName }: Layer) => fontName?.family ?? USUAL_FONT.family,
    toFields: (value: unknown, { node }: { node: Layer }) => ({
      fontName: {
        ...USUAL_FONT,
        ...node.fontName,
        family: requireTextWithinLimit(value, true).trim(),
        postscript: '',
      },
    }),
    schema: STRING,
  },
  fontStyle: {
    fields: ['fontName'],
    on: requireText,
    read: ({ fontName }: Layer) => fontName?.style ?? USUAL_FONT.style,
    toFields: (value: unknown, { node }: { node: Layer }) => ({
      fontName: {
        ...USUAL_FONT,
        ...node.fontName,
        style: requireTextWithinLimit(value, true).trim(),
        postscript: '',
      },
    }),
    schema: { type: 'string', description: 'e.g. Regular, Semi Bold' },
  },
  fontSize: {
    fields: ['fontSize'],
    on: requireText,
    read: ({ fontSize }: Layer) => fontSize ?? USUAL_SIZE,
    toFields: (value: unknown) => ({ fontSize: requireNumber(value, 1) }),
  },
  lineHeight: {
    fields: ['lineHeight'],
    on: requireText,
    read: ({ lineHeight }: Layer) => formatLineHeight(lineHeight as Measure),
    toFields(value: unknown, { node: { lineHeight } }: { node: Layer }) {
      // keep an unchanged value as it is. A percentage from another program is relative to the font's own line height,
      // which parsing would change
      if (lineHeight && formatLineHeight(lineHeight as Measure) === value) return { lineHeight }
      if (typeof value === 'number' && value < LEAST_FRACTION && value % 1 > 0)
        rejectValue(
          `${value} would be pixels: "${roundToFourDecimals(value * 100)}%" is a share of the font's size`,
        )
      return { lineHeight: parseLineHeight(value) }
    },
    schema: { type: ['number', 'string'], description: 'px, "150%" or "auto"' },
  },
  letterSpacing: {
    fields: ['letterSpacing'],
    on: requireText,
    read: ({ letterSpacing }: Layer) => formatLetterSpacing(letterSpacing as Measure),
    toFields: (value: unknown) => ({ letterSpacing: parseLetterSpacing(value) }),
    schema: { type: ['number', 'string'], description: 'px or "2%"' },
  },
  textCase: textEnumProperty('textCase', 'TextCase', 'ORIGINAL'),
  textDecoration: textEnumProperty('textDecoration', 'TextDecoration', 'NONE'),
} satisfies Record<string, LayerProperty>
