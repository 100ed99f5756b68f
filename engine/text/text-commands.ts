/*
 * Swaps fonts in the document and passes spelling ranges to the text edit in progress. A font
 * replacement covers the given layers with their descendants, or the whole document if none are
 * given. It looks at three places: a text's own font, the style overrides of its runs, and the
 * overrides an instance holds in its symbol data. For the whole document it also changes the
 * variables that supply font families. All changes of one replacement happen inside a single
 * `write`, which the variable step relies on.
 */
import { layerRefs, list, members, number, optional, text } from '../../src/shared/calls/arguments.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import type { FontName, NodeChange } from '../../src/shared/schema/index.ts'
import { withValueInMode } from '../../src/shared/variables/values.ts'
import { defineCommand } from '../commands/command.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Variable } from '../variables/asset-registry.ts'
import { TextEdit } from './edit/text-edit.ts'
import { fontFamilyVariablesOf } from './font-variables.ts'
import { fontKey } from './fonts.ts'

const font = members({ family: text(), style: text(), postscript: optional(text()) })

export const textCommands: Hooks['commands'] = {
  REPLACE_FONTS: defineCommand(
    'Replace fonts',
    { refs: layerRefs, fonts: list(members({ from: font, to: font })) },
    (it, { fonts: given, refs: among }) => {
      // Keyed by family and style together, so replacing the regular style leaves the bold one
      // alone. If a font is listed twice, the later entry wins.
      const fonts = new Map(given.map(({ from, to }) => [fontKey(from.family, from.style), to]))
      const replaced = (font?: FontName): FontName | null => {
        const to = font && fonts.get(fontKey(font.family, font.style))
        return to ? { family: to.family, style: to.style, postscript: '' } : null
      }
      const nodes: Iterable<DocNode> = among
        ? among.flatMap((ref) => [...withDescendants(it.doc.node(ref))])
        : [...it.doc.all()]
      it.write('Replace fonts', (write) => {
        // A variable can also be bound to layers outside the chosen ones, so variables change only
        // when the whole document is meant.
        if (!among) replaceFontsInVariables(it, given)
        for (const node of nodes) {
          const { symbolData } = node.rec
          const overrides = symbolData?.symbolOverrides ?? []
          if (isText(node.get('type'))) {
            const fields = withReplacedFonts(
              { fontName: node.get('fontName'), textData: node.rec.textData },
              replaced,
            )
            if (fields) write.set(node, fields)
          } else if (overrides.some((entry) => withReplacedFonts(entry, replaced))) {
            // An entry without a font to replace gets null here, and spreading null adds nothing,
            // so it keeps its values and its place in the list.
            const symbolOverrides = overrides.map((entry) => ({
              ...entry,
              ...withReplacedFonts(entry, replaced),
            }))
            write.set(node, { symbolData: { ...symbolData, symbolOverrides } })
          }
        }
      })
    },
  ),
  SET_SPELLING_MARKS: defineCommand(
    undefined,
    { ranges: list(list(number()), '[from, to] in the text being edited; none clears') },
    (it, { ranges }) => {
      if (!(it.mode instanceof TextEdit)) return
      // Each call replaces the earlier marks, which is why an empty list clears them.
      it.mode.marks = ranges as [number, number][]
      it.redraw()
    },
  ),
}

/**
 * Replaces the fonts of a layer, a run of text or an instance's override. Returns only the changed fields, or null if
 * none of its fonts is to be replaced.
 */
function withReplacedFonts(
  { fontName, textData }: NodeChange,
  replacementFor: (font?: FontName) => FontName | null,
): Partial<NodeChange> | null {
  const font = replacementFor(fontName)
  const table = textData?.styleOverrideTable ?? []
  // Decides whether `textData` is returned at all. If just the layer's own font matches, the
  // result is `fontName` alone and the runs stay untouched.
  const inRuns = table.some((entry) => replacementFor(entry.fontName))
  if (!font && !inRuns) return null
  const styleOverrideTable = table.map((entry) => ({ ...entry, ...withReplacedFonts(entry, replacementFor) }))
  return { ...(font && { fontName: font }), ...(inRuns && { textData: { ...textData, styleOverrideTable } }) }
}

/**
 * Family variables hold no style, so only families are compared. With A Regular to B and A Bold to
 * C, a variable holding A becomes B, because the first match wins.
 */
type Replacement = Readonly<Record<'from' | 'to', Pick<FontName, 'family'>>>

/**
 * Replaces font families in the variables that texts use. Skips variables from libraries, because the library's next
 * update would restore the old family.
 */
function replaceFontsInVariables(engine: EngineInstance, replacements: readonly Replacement[]) {
  // A set, so a variable that many texts share is changed once.
  const variables = new Set<Variable>()
  const note = (fields: NodeChange) => {
    for (const variable of fontFamilyVariablesOf(engine, fields)) variables.add(variable)
    fields.textData?.styleOverrideTable?.forEach(note)
  }
  for (const { rec } of engine.doc.all()) {
    if (isText(rec.type)) note(rec)
    rec.symbolData?.symbolOverrides?.forEach(note)
  }
  for (const { id, type, values } of variables) {
    const node = engine.doc.node(id)
    if (!node || node.rec.sourceLibraryKey) continue
    let variableDataValues = node.rec.variableDataValues
    for (const [mode, value] of values) {
      // Values that aren't literals give null, which equals no family name, so they are kept.
      const family = value.kind === 'literal' ? String(value.value).toLowerCase() : null
      const found = replacements.find(({ from }) => from.family?.toLowerCase() === family)
      if (found)
        variableDataValues = withValueInMode(variableDataValues, type, mode, {
          kind: 'literal',
          value: found.to.family!,
        })
    }
    // The reference changes only if some mode matched, so variables without a match cause no
    // write.
    if (variableDataValues !== node.rec.variableDataValues)
      engine.steps.write!.set(node, { variableDataValues })
  }
}

function* withDescendants(node: DocNode | null): Iterable<DocNode> {
  if (!node) return
  yield node
  for (const child of node.nodes) yield* withDescendants(child)
}
