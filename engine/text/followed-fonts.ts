import type { NodeChange, TextData, VariableDataMapEntry } from '../../src/shared/schema/index.ts'
import { styleIdOf } from '../../src/shared/styles/styles.ts'
import { withoutFields } from '../../src/shared/text/text-data.ts'
import { boundVariable } from '../../src/shared/variables/records.ts'
import type { Doc } from '../doc/doc.ts'
import { shelfOf } from '../variables/shelf.ts'

type Fields = Readonly<Partial<NodeChange>>
type Bindings = NodeChange['parameterConsumptionMap']

const PARTS = { FONT_FAMILY: 'family', FONT_STYLE: 'style' } as const
const isOfFont = (field: string | undefined): field is keyof typeof PARTS => !!field && field in PARTS

/** What gives a text its family and style, by itself or through its text style. */
function fontBindings(doc: Doc, text: Fields) {
  const style = styleIdOf(text, 'text')
  const given = style ? shelfOf(doc).style(style)?.rec.parameterConsumptionMap : undefined
  const found = (bindings: Bindings) =>
    (bindings?.entries ?? []).filter(
      ({ variableField, variableData }) => isOfFont(variableField) && boundVariable(variableData),
    )
  const own = found(text.parameterConsumptionMap)
  const isOwn = new Set(own.map(({ variableField }) => variableField))
  return [...own, ...found(given).filter(({ variableField }) => !isOwn.has(variableField))]
}

/**
 * The words of a text that goes from one font, as these fields say it, to another or keeps its own. Words with a font of
 * their own go by the variables of the whole text for the part that they share with it: a bold word stays bold in the
 * family of each mode.
 */
export function withFollowedFonts(doc: Doc, data: TextData, before: Fields, after = before): TextData {
  if (!data.styleOverrideTable?.length) return data
  const bindings = fontBindings(doc, after)
  const ofText = new Set([...fontBindings(doc, before), ...bindings].map(variableOf))
  if (!ofText.size) return data
  const styleOverrideTable = data.styleOverrideTable.map((run) => {
    const { parameterConsumptionMap: old, ...rest } = run
    // a text style of their own says it all
    if (styleIdOf(run, 'text') || !(old || run.fontName)) return run
    const others = (old?.entries ?? []).filter(
      (entry) => !isOfFont(entry.variableField) || (run.fontName && !ofText.has(variableOf(entry))),
    )
    const followed = bindings.filter(({ variableField }) => {
      const part = PARTS[variableField as keyof typeof PARTS]
      const isOwn = others.some((entry) => entry.variableField === variableField)
      return !isOwn && run.fontName && run.fontName[part] === after.fontName?.[part]
    })
    const entries = [...others, ...followed]
    return entries.length ? { ...rest, parameterConsumptionMap: { entries } } : rest
  })
  const next = { ...data, styleOverrideTable }
  return styleOverrideTable.some(saysNothing) ? withoutFields<NodeChange, TextData>(next, []) : next
}

const variableOf = ({ variableData }: VariableDataMapEntry) => boundVariable(variableData)
const saysNothing = (run: Fields) => Object.keys(run).length < 2
