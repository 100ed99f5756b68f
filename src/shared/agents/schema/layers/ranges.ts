import { isObject } from '../../../json.ts'
import { type Layer, type LayerProperty, rejectValue, requireNumber } from '../../../properties/index.ts'
import { styleTextRange } from '../../../text/edit-text.ts'
import { PAINT_PROPERTIES } from './agent-properties.ts'
import { TEXT_PROPERTIES } from './texts.ts'

/** Properties that a range of a text can have. */
const RANGE_PROPERTIES: Readonly<Record<string, LayerProperty>> = {
  fontFamily: TEXT_PROPERTIES.fontFamily,
  fontStyle: TEXT_PROPERTIES.fontStyle,
  fontSize: TEXT_PROPERTIES.fontSize,
  lineHeight: TEXT_PROPERTIES.lineHeight,
  letterSpacing: TEXT_PROPERTIES.letterSpacing,
  textCase: TEXT_PROPERTIES.textCase,
  textDecoration: TEXT_PROPERTIES.textDecoration,
  fills: PAINT_PROPERTIES.fills,
}
const WANTED = `[{start, end, ${Object.keys(RANGE_PROPERTIES).join(', ')}}]`

type TextData = NonNullable<Layer['textData']>
type Entry = NonNullable<TextData['styleOverrideTable']>[number]

const styleEntryAt = ({ characterStyleIDs: ids, styleOverrideTable: table }: TextData, at: number) =>
  table?.find(({ styleID }) => styleID && styleID === ids?.[at])

const applyStyleEntry = (node: Layer, entry: Entry | undefined): Layer => ({ ...node, ...entry }) as Layer

/** Returns the properties in which a range differs from the rest of its text. */
function describeStyleEntry(node: Layer, entry: Entry): Record<string, unknown> {
  const shown = Object.entries(RANGE_PROPERTIES).filter(([, { fields }]) =>
    fields.some((field) => field in entry),
  )
  return Object.fromEntries(shown.map(([name, { read }]) => [name, read(applyStyleEntry(node, entry), null)]))
}

/** Ranges of a text that have another style than the rest. */
export const styledRanges: LayerProperty = {
  fields: ['textData', ...TEXT_PROPERTIES.fontFamily.fields],
  on: TEXT_PROPERTIES.characters.on,
  read(node) {
    const { textData = {} } = node
    const { characters = '', characterStyleIDs: ids = [] } = textData
    const found: Record<string, unknown>[] = []
    for (let start = 0, end = 1; start < characters.length; start = end++) {
      while (end < characters.length && (ids[end] ?? 0) === (ids[start] ?? 0)) end++
      const entry = styleEntryAt(textData, start)
      if (entry) found.push({ start, end, ...describeStyleEntry(node, entry) })
    }
    return found
  },
  toFields(value, { node }) {
    if (!Array.isArray(value)) return rejectValue(WANTED)
    let { textData = {} } = node
    const most = textData.characters?.length ?? 0
    for (const range of value) {
      if (!isObject(range)) return rejectValue(WANTED)
      const { start, end, ...looks } = range
      const [from, to] = [requireNumber(start, 0, most), requireNumber(end, 0, most)]
      const spec = looks as Record<string, unknown>
      let fields = {}
      for (const [name, look] of Object.entries(spec)) {
        const property = Object.hasOwn(RANGE_PROPERTIES, name)
          ? RANGE_PROPERTIES[name]!
          : rejectValue(`${name}: ${WANTED}`)
        const now = { ...applyStyleEntry(node, styleEntryAt(textData, from)), ...fields } as Layer
        fields = { ...fields, ...property.toFields(look, { node: now, parent: null, spec }) }
      }
      textData = styleTextRange(textData, node as unknown as Record<string, unknown>, from, to, fields)
    }
    return { textData }
  },
  schema: {
    type: 'array',
    items: { type: 'object' },
    description: `Words that look otherwise: ${WANTED}; start and end count characters`,
  },
}
