/*
 * Reads and writes the characters and formatting of texts for plugins, for a range as well as for
 * a whole text. `RANGE_FIELDS` connects each property of the plugin interface with a stored field
 * and its converters, and both directions go through this table. The engine tells which values a
 * range has and which of them are mixed. Writing to a range depends on state in the engine: the
 * style range is set, the fields are written, and the range is cleared again. Changes of
 * characters instead replace the text data as a whole.
 */
import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { isText } from '../../../../shared/document/layer-kinds.ts'
import { applyPartialWrite } from '../../../../shared/document/partial-writes.ts'
import { requireNumber, requireOneOf } from '../../../../shared/properties/index.ts'
import { MODEL } from '../../../../shared/schema/index.ts'
import { replaceTextRange } from '../../../../shared/text/edit-text.ts'
import { MIXED } from '../../../machine/codec.ts'
import { type PluginContext, refuse, undefinedOnApiError, validatePropertyValue } from './context.ts'
import { requireNode, writeFields } from './nodes.ts'
import { paintsFromApi, paintsToApi } from './values/paints.ts'
import {
  decorationColorFromApi,
  decorationColorToApi,
  fontNameFromApi,
  fontNameToApi,
  fontWeightOf,
  hyperlinkFromApi,
  hyperlinkToApi,
  letterSpacingFromApi,
  letterSpacingToApi,
  lineHeightFromApi,
  lineHeightToApi,
  metricToApi,
  underlineMetricFromApi,
} from './values/texts.ts'

type Field = keyof NodeRecord & keyof WrittenFields
/**
 * How one property maps to the document. Two properties can share a stored field: `fontName` and
 * `fontWeight` both read `fontName`.
 */
interface RangeField {
  field: Field
  // the parameters are `never`, so that one list can contain functions for fields of different types
  read(value: never): unknown
  /**
   * Missing for properties that plugins can only read. Setters for ranges and styles refuse those.
   */
  write?(value: unknown, old: never): unknown
}
/**
 * Checks that both converters fit the type of the field before the cast drops this type. Entries
 * of the table should be made with this function, since `RangeField` alone accepts converters for
 * any field.
 */
const rangeField = <Name extends Field>(
  field: Name,
  read: (value: NodeRecord[Name]) => unknown,
  write?: (value: unknown, old: NodeRecord[Name]) => unknown,
): RangeField => ({ field, read, write }) as RangeField

const enumParser =
  <Name extends string>(property: string, names: readonly Name[]) =>
  (value: unknown): Name =>
    validatePropertyValue(property, () => requireOneOf(value, names))
/**
 * The second argument is the lower limit, so sizes below 1 are refused.
 */
const parseFontSize = (value: unknown) => validatePropertyValue('fontSize', () => requireNumber(value, 1))

/** Formatting that can differ between parts of a text, by the names of the plugin interface. */
export const RANGE_FIELDS: Readonly<Record<string, RangeField>> = {
  fontName: rangeField('fontName', fontNameToApi, (value) => fontNameFromApi(value)),
  fontWeight: rangeField('fontName', (font) => fontWeightOf(font?.style)),
  fontSize: rangeField('fontSize', (value) => value ?? 12, parseFontSize),
  lineHeight: rangeField('lineHeight', lineHeightToApi, lineHeightFromApi),
  letterSpacing: rangeField('letterSpacing', letterSpacingToApi, letterSpacingFromApi),
  textCase: rangeField(
    'textCase',
    (value) => value ?? 'ORIGINAL',
    enumParser('textCase', ['ORIGINAL', 'UPPER', 'LOWER', 'TITLE', 'SMALL_CAPS', 'SMALL_CAPS_FORCED']),
  ),
  textDecoration: rangeField(
    'textDecoration',
    (value) => value ?? 'NONE',
    enumParser('textDecoration', ['NONE', 'UNDERLINE', 'STRIKETHROUGH']),
  ),
  textDecorationStyle: rangeField(
    'textDecorationStyle',
    (value) => value ?? 'SOLID',
    enumParser('textDecorationStyle', ['SOLID', 'DOTTED', 'WAVY']),
  ),
  textDecorationOffset: rangeField('textUnderlineOffset', metricToApi, (value) =>
    underlineMetricFromApi(value, 'textDecorationOffset'),
  ),
  textDecorationThickness: rangeField('textDecorationThickness', metricToApi, (value) =>
    underlineMetricFromApi(value, 'textDecorationThickness'),
  ),
  textDecorationColor: rangeField('textDecorationFillPaints', decorationColorToApi, decorationColorFromApi),
  textDecorationSkipInk: rangeField('textDecorationSkipInk', (value) => value ?? false, Boolean),
  textWrapStyle: rangeField('textWrapStyle', (value) => value ?? 'AUTO'),
  fills: rangeField('fillPaints', paintsToApi, (value, old) => paintsFromApi(value, 'fills', old)),
  hyperlink: rangeField('hyperlink', hyperlinkToApi, hyperlinkFromApi),
}

/**
 * Converts a value that a plugin sets to the document's format. The stored value may have details that plugins can't
 * see. These are kept unless the plugin changes the value.
 */
export function rangeValueFromApi(
  { field, read, write }: RangeField,
  value: unknown,
  storedValue: unknown,
): unknown {
  // Callers have to pass a property that can be written. The stored value is given to the
  // converter too, because some converters, such as the one for fills, need it.
  const given = write!(value, storedValue as never)
  // This is what the document would get if the plugin set exactly the value that it read.
  // Comparing it with `given` shows what the plugin really changed. If the converter refuses the
  // value that was read, there is nothing to compare with, but the write itself must not fail
  // because of that.
  const untouched = undefinedOnApiError(() => write!(read(storedValue as never), storedValue as never))
  // Without a stored value there are no hidden details to keep, so the converted value is used as
  // it is.
  return storedValue === undefined
    ? given
    : applyPartialWrite(
        MODEL.definition('NodeChange').byName.get(field)!.type!,
        storedValue,
        untouched,
        given,
      )
}

/**
 * Builds method names for messages: `fontSize` gives `getRangeFontSize`.
 */
const capital = (name: string) => name[0].toUpperCase() + name.slice(1)
const charactersOf = ({ textData }: NodeRecord) => textData?.characters ?? ''

/**
 * Ranges must contain at least one character. In 'one two', 4 to 7 is valid, while 4 to 4 and 4 to
 * 8 are refused. An empty text has no valid range at all, so callers that accept empty texts must
 * handle them first.
 */
function requireTextRange(node: NodeRecord, start: unknown, end: unknown): { from: number; to: number } {
  if (!isText(node.type)) refuse('Expected a text node')
  const { length } = charactersOf(node)
  const valid = Number.isInteger(start) && Number.isInteger(end) && (start as number) >= 0
  if (!valid || (start as number) >= (end as number) || (end as number) > length)
    refuse(`Expected 0 <= start < end <= ${length}, got start=${String(start)} end=${String(end)}`)
  return { from: start as number, to: end as number }
}

/** Properties that plugins can request for a part of a text, although they only exist for the whole text. */
const WHOLE_TEXT_PROPERTIES: Readonly<Record<string, (node: NodeRecord) => unknown>> = {
  // The first four entries are constants that don't depend on the node. The last three read the
  // node and use 0 if nothing is stored.
  textStyleId: () => '',
  fillStyleId: () => '',
  listOptions: () => ({ type: 'NONE' }),
  indentation: () => 0,
  listSpacing: ({ listSpacing = 0 }) => listSpacing,
  paragraphIndent: ({ paragraphIndent = 0 }) => paragraphIndent,
  paragraphSpacing: ({ paragraphSpacing = 0 }) => paragraphSpacing,
}

type RangeStyle = ReturnType<PluginContext['ed']['engine']['textRangeStyle']>

function rangeStyleValue(node: NodeRecord, style: RangeStyle, { field, read }: RangeField): unknown {
  // Without an answer from the engine there is no single value to report, so this counts as mixed
  // too.
  if (!style || style.mixed.includes(field)) return MIXED
  return read(storedRangeValue(node, style, field) as never)
}

/**
 * The value in the range wins over the value of the whole node, which applies where the range has
 * none of its own. For a mixed field the result is undefined, and `rangeValueFromApi` then writes
 * the new value without merging it into one of the old ones.
 */
const storedRangeValue = (node: NodeRecord, style: RangeStyle, field: Field): unknown =>
  style?.mixed.includes(field)
    ? undefined
    : ((style?.values as NodeRecord | undefined)?.[field] ?? node[field])

export function getTextRangeProperty(
  context: PluginContext,
  id: string,
  propertyName: string,
  start: unknown,
  end: unknown,
): unknown {
  const node = requireNode(context, id)
  const range = requireTextRange(node, start, end)
  // Only the table's own entries count. A plain lookup would also find inherited names such as
  // `toString`.
  const known = Object.hasOwn(RANGE_FIELDS, propertyName) ? RANGE_FIELDS[propertyName] : undefined
  if (known) return rangeStyleValue(node, context.ed.engine.textRangeStyle(id, range), known)
  if (Object.hasOwn(WHOLE_TEXT_PROPERTIES, propertyName)) return WHOLE_TEXT_PROPERTIES[propertyName](node)
  // Bindings to variables are reported as absent instead of as an error.
  return propertyName.startsWith('boundVariable:')
    ? null
    : refuse(`getRange${capital(propertyName)} is not supported in Mirelo yet`)
}

export function setTextRangeProperty(
  context: PluginContext,
  id: string,
  propertyName: string,
  start: unknown,
  end: unknown,
  value: unknown,
): void {
  const { engine } = context.ed
  const node = requireNode(context, id)
  const range = requireTextRange(node, start, end)
  const known = Object.hasOwn(RANGE_FIELDS, propertyName) ? RANGE_FIELDS[propertyName] : undefined
  if (!known?.write) return refuse(`setRange${capital(propertyName)} is not supported in Mirelo yet`)
  // The old value has to be read for this range and not from the node, since details of the whole
  // text's value could otherwise end up in a part that had a different one.
  const old = storedRangeValue(node, engine.textRangeStyle(id, range), known.field)
  // Conversion can throw, so it happens before the engine's style range is set.
  const fields = { [known.field]: rangeValueFromApi(known, value, old) }
  context.write()
  // From here on, `writeFields` applies to the range only. The engine keeps this state between
  // calls, so it must be cleared even if writing fails. Otherwise a later change to a text would
  // be limited to the same characters.
  engine.setStyleRange(range)
  try {
    writeFields(context, id, fields, propertyName)
  } finally {
    engine.setStyleRange(null)
  }
}

/** Returns a property of the whole text. It is mixed if parts of the text have different values. */
export function getWholeTextProperty(
  context: PluginContext,
  node: NodeRecord,
  propertyName: string,
): unknown {
  const { length } = charactersOf(node)
  // Without overrides no part can differ from the node, so its own field is the answer and the
  // engine isn't asked. An empty text has to take this path as well, because it has no range to
  // ask about.
  if (!length || !node.textData?.styleOverrideTable?.length)
    return RANGE_FIELDS[propertyName].read(node[RANGE_FIELDS[propertyName].field] as never)
  return rangeStyleValue(
    node,
    context.ed.engine.textRangeStyle(node.guid, { from: 0, to: length }),
    RANGE_FIELDS[propertyName],
  )
}

/** Sets a property for the whole text. This replaces different values in parts of the text. */
export function setWholeTextProperty(
  context: PluginContext,
  node: NodeRecord,
  propertyName: string,
  value: unknown,
): void {
  const { length } = charactersOf(node)
  // Writing only the node's field would leave the overrides in place. Sizes 12 and 20 become 10
  // everywhere because the value is set for the range from 0 to the end.
  if (length && node.textData?.styleOverrideTable?.length)
    return setTextRangeProperty(context, node.guid, propertyName, 0, length, value)
  const known = RANGE_FIELDS[propertyName]
  writeFields(
    context,
    node.guid,
    { [known.field]: rangeValueFromApi(known, value, node[known.field]) },
    propertyName,
  )
}

/** Maximum length of a text that plugins can write. Laying out a longer text would take too long. */
const MAX_TEXT_LENGTH = 1_000_000

/**
 * Null and undefined become an empty text. The length counts UTF-16 units, and a total of exactly
 * 1,000,000 is still allowed: 999,998 existing characters leave room for 2 more, not 3.
 */
export function requireTextWithinLimit(value: unknown, existingLength = 0): string {
  const characters = String(value ?? '')
  return characters.length + existingLength <= MAX_TEXT_LENGTH
    ? characters
    : refuse(`in set_characters: A text holds at most ${MAX_TEXT_LENGTH} characters`)
}

function replaceCharacters(
  context: PluginContext,
  node: NodeRecord,
  from: number,
  to: number,
  characters: string,
): void {
  // Insertion and deletion are both replacements: equal `from` and `to` insert, and empty
  // `characters` delete. The formatting is stored in the same text data, so it has to be adjusted
  // together with the characters.
  const textData = replaceTextRange(node.textData ?? {}, from, to, characters)
  writeFields(context, node.guid, { textData }, 'characters')
}

export function insertCharacters(
  context: PluginContext,
  id: string,
  start: unknown,
  characters: unknown,
): void {
  const node = requireNode(context, id)
  if (!isText(node.type)) refuse('Expected a text node')
  const { length } = charactersOf(node)
  // `requireTextRange` can't be used here, because a start equal to the length is valid and
  // appends to the text. This is also how an empty text gets its first characters.
  if (!Number.isInteger(start) || (start as number) < 0 || (start as number) > length)
    refuse(`Expected 0 <= start <= ${length}`)
  replaceCharacters(
    context,
    node,
    start as number,
    start as number,
    requireTextWithinLimit(characters, length),
  )
}

export function deleteCharacters(context: PluginContext, id: string, start: unknown, end: unknown): void {
  const node = requireNode(context, id)
  // A range without characters is refused, so deleting from 3 to 3 is an error and not a change
  // without effect.
  const { from, to } = requireTextRange(node, start, end)
  replaceCharacters(context, node, from, to, '')
}

/** Returns the start and end of each run of characters with a common style. */
function styleRunRanges(node: NodeRecord, from: number, to: number): [number, number][] {
  const ids = node.textData?.characterStyleIDs ?? []
  const runs: [number, number][] = []
  for (let start = from; start < to; ) {
    let end = start + 1
    // The list of ids can be shorter than the text, and missing ids count as 0. With the ids [1,
    // 1] and four characters, the runs are 0 to 2 and 2 to 4; without a list, the whole range is
    // one run.
    while (end < to && (ids[end] ?? 0) === (ids[start] ?? 0)) end++
    runs.push([start, end])
    start = end
  }
  return runs
}

interface Segment extends Record<string, unknown> {
  characters: string
  start: number
  end: number
}

export function getStyledSegments(
  context: PluginContext,
  id: string,
  propertyNames: unknown,
  start = 0,
  end = -1,
): Segment[] {
  const node = requireNode(context, id)
  if (!Array.isArray(propertyNames)) return refuse('getStyledTextSegments: expected a list of fields')
  const characters = charactersOf(node)
  // Any negative end, including the default, stands for the end of the text.
  const last = end < 0 ? characters.length : end
  // An empty text or range gives no segments. This comes before `requireTextRange`, which would
  // refuse both.
  if (!characters || last <= start) return []
  requireTextRange(node, start, last)
  // Names that are not in the table are left out of the segments without an error.
  const fields = (propertyNames as string[]).filter((name) => Object.hasOwn(RANGE_FIELDS, name))
  const segments: { from: number; to: number; values: Record<string, unknown>; key: string }[] = []
  for (const [from, to] of styleRunRanges(node, start, last)) {
    // With no known field there is nothing to ask the engine for. All runs then have equal, empty
    // values and merge into a single segment.
    const style = fields.length > 0 ? context.ed.engine.textRangeStyle(id, { from, to }) : null
    const values = Object.fromEntries(
      fields.map((name) => [name, rangeStyleValue(node, style, RANGE_FIELDS[name])]),
    )
    // Runs are split by style id, so neighbours can differ in formatting that the plugin didn't
    // ask for. If the first letter of 'one two' is red and the plugin only asks for `fontSize`,
    // the runs 0 to 1 and 1 to 4 have the same key and become one segment from 0 to 4.
    const key = JSON.stringify(values)
    const before = segments.at(-1)
    if (before?.key === key) before.to = to
    else segments.push({ from, to, values, key })
  }
  return segments.map(({ from, to, values }) => ({
    characters: characters.slice(from, to),
    start: from,
    end: to,
    ...values,
  }))
}

type Font = ReturnType<typeof fontNameToApi>
/**
 * A font is identified by family and style together. Duplicates keep the position of the first
 * one.
 */
const uniqueFonts = (fonts: readonly Font[]): Font[] => [
  ...new Map(fonts.map((font) => [`${font.family}/${font.style}`, font])).values(),
]

export function fontNamesInText(context: PluginContext, id: string): Font[] {
  const { fontName, textData } = requireNode(context, id, ['fontName', 'textData'])
  // Takes the fonts from the table of overrides, without checking which characters use an entry.
  // Entries that don't change the font are skipped, since the font of the whole text is added
  // anyway.
  const own = (textData?.styleOverrideTable ?? []).flatMap((entry) =>
    entry.fontName ? [fontNameToApi(entry.fontName)] : [],
  )
  return uniqueFonts([fontNameToApi(fontName), ...own])
}

/** Styles of the font Inter, which is always available because it comes with the application. */
const INTER_STYLES = [
  'Thin',
  'Light',
  'Regular',
  'Medium',
  'Semi Bold',
  'Bold',
  'Extra Bold',
  'Black',
  'Italic',
  'Bold Italic',
]

export async function listAvailableFonts(context: PluginContext): Promise<{ fontName: Font }[]> {
  const { fonts } = await import('../../fonts/index.ts')
  // If the installed fonts can't be listed, plugins still get the fonts of the document and Inter.
  const installed = await fonts.listFamilies().catch(() => [])
  const all = [
    ...context.ed.engine.documentFonts(),
    ...INTER_STYLES.map((style) => ({ family: 'Inter', style })),
    ...installed.flatMap(({ family, styles }) => styles.map((style) => ({ family, style }))),
  ]
  // Copies just the family and style, so other details of the document's fonts don't reach
  // plugins.
  return uniqueFonts(all.map(({ family, style }) => ({ family, style }))).map((fontName) => ({ fontName }))
}
