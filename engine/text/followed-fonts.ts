import type { NodeChange, TextData, VariableDataMapEntry } from '../../src/shared/schema/index.ts'
import { styleIdOf } from '../../src/shared/styles/styles.ts'
import { removeStyleFields } from '../../src/shared/text/edit-text.ts'
import { variableIdOfBinding } from '../../src/shared/variables/records.ts'
import type { Doc } from '../doc/doc.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'

type Fields = Readonly<Partial<NodeChange>>
type Bindings = NodeChange['parameterConsumptionMap']

const PARTS = { FONT_FAMILY: 'family', FONT_STYLE: 'style' } as const
const isFontField = (field: string | undefined): field is keyof typeof PARTS => !!field && field in PARTS

/** Returns the variables bound to a text's font family and style, either directly or through its text style. */
function fontVariableBindings(doc: Doc, text: Fields) {
  const style = styleIdOf(text, 'text')
  const given = style ? assetRegistryOf(doc).style(style)?.rec.parameterConsumptionMap : undefined
  const found = (bindings: Bindings) =>
    (bindings?.entries ?? []).filter(
      ({ variableField, variableData }) => isFontField(variableField) && variableIdOfBinding(variableData),
    )
  const own = found(text.parameterConsumptionMap)
  const isOwn = new Set(own.map(({ variableField }) => variableField))
  return [...own, ...found(given).filter(({ variableField }) => !isOwn.has(variableField))]
}

/**
 * Updates the font variable bindings of runs with their own style, when the font of the whole text changes from
 * `before` to `after`. A run stays bound for the part of the font that it shares with the text. For example, a bold
 * word keeps its weight, but its family still follows the variable.
 */
export function withUpdatedFontBindings(doc: Doc, data: TextData, before: Fields, after = before): TextData {
  if (!data.styleOverrideTable?.length) return data
  const bindings = fontVariableBindings(doc, after)
  const ofText = new Set([...fontVariableBindings(doc, before), ...bindings].map(variableIdOf))
  if (!ofText.size) return data
  const styleOverrideTable = data.styleOverrideTable.map((run) => {
    const { parameterConsumptionMap: old, ...rest } = run
    // If a run has a text style, its whole font comes from that style
    if (styleIdOf(run, 'text') || !(old || run.fontName)) return run
    const others = (old?.entries ?? []).filter(
      (entry) => !isFontField(entry.variableField) || (run.fontName && !ofText.has(variableIdOf(entry))),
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
  return styleOverrideTable.some(isEmptyRun) ? removeStyleFields<NodeChange, TextData>(next, []) : next
}

const variableIdOf = ({ variableData }: VariableDataMapEntry) => variableIdOfBinding(variableData)
const isEmptyRun = (run: Fields) => Object.keys(run).length < 2
