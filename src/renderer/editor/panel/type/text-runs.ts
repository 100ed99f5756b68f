import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { DEFAULTS } from '../../../../shared/schema/index.ts'
import type { NumericInputProps } from '../../../design/index.ts'
import { applyScrubOffset } from '../../../design/numbers/stepping.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { editLayers, type Fields, finalChange } from '../handlers.ts'

const { fontName, fontSize, lineHeight, letterSpacing } = DEFAULTS.NodeChange

/** The default formatting, for everything that neither the characters nor their text layer define. */
const DEFAULT_FORMATTING = {
  fontName,
  fontSize,
  fontVariations: [],
  detachOpticalSizeFromFontSize: false,
  lineHeight,
  letterSpacing,
  textCase: 'ORIGINAL',
  textDecoration: 'NONE',
  textDecorationThickness: undefined,
  textUnderlineOffset: undefined,
  toggledOnOTFeatures: [],
  toggledOffOTFeatures: [],
} as const satisfies Partial<NodeRecord>
type FormattingField = keyof typeof DEFAULT_FORMATTING
const FORMATTING_FIELDS = Object.keys(DEFAULT_FORMATTING) as FormattingField[]

/** The formatting of characters. Every field that has a default is set. */
export type CharacterFormatting = Pick<NodeRecord, FormattingField>

const mergeFormatting = (base: CharacterFormatting, own: Partial<NodeRecord>): CharacterFormatting => {
  const letters: Record<string, unknown> = { ...base }
  for (const field of FORMATTING_FIELDS) if (own[field] != null) letters[field] = own[field]
  return letters
}

interface Run {
  from: number
  to: number
  /** Formatting of the run's characters. Runs with equal formatting share one object. */
  letters: CharacterFormatting
}

/**
 * Splits a text into runs of equally formatted characters. While the text is being edited, only the selected characters
 * count. If there is only a caret, returns the formatting of the next typed character.
 */
export function selectedTextRuns(engine: Engine, node: NodeRecord): Run[] {
  const { characters = '', characterStyleIDs: ids, styleOverrideTable: table } = node.textData ?? {}
  const { textEdit } = engine
  const edit = textEdit?.active && textEdit.ref === node.guid ? textEdit : null
  const [from, to] = edit
    ? ([edit.selStart ?? 0, edit.selEnd ?? 0].sort((a, b) => a - b) as [number, number])
    : [0, characters.length]
  const whole = mergeFormatting(DEFAULT_FORMATTING as unknown as CharacterFormatting, node)
  if (edit && from === to)
    return [
      {
        from,
        to,
        letters: mergeFormatting(whole, engine.textRangeStyle(node.guid, { from, to })?.values ?? {}),
      },
    ]
  if (!ids?.length || !table?.length) return [{ from, to, letters: whole }]
  const known = new Map<number, CharacterFormatting>([[0, whole]])
  const runs: Run[] = []
  let last = -1
  for (let at = from; at < to; at++) {
    const id = ids[at] ?? 0
    if (id === last) continue
    let letters = known.get(id)
    if (!letters)
      known.set(id, (letters = mergeFormatting(whole, table.find(({ styleID }) => styleID === id) ?? {})))
    const before = runs.at(-1)
    if (before) before.to = at
    runs.push({ from: at, to, letters })
    last = id
  }
  return runs.length > 0 ? runs : [{ from, to, letters: whole }]
}

/** Returns all different kinds of formatting that occur in the selected characters. */
export const distinctFormattings = (engine: Engine, nodes: readonly NodeRecord[]): Set<CharacterFormatting> =>
  new Set(nodes.flatMap((node) => selectedTextRuns(engine, node).map(({ letters }) => letters)))

/**
 * Changes the formatting of every run in the selected texts. `fieldsOf` returns the new fields for a run's current
 * formatting. All changes during one drag are a single undo step.
 */
export const editSelectedTextRuns = (
  ed: EditorController,
  undoLabel: string,
  info: Pick<ChangeInfo, 'final'>,
  layerIds: readonly string[],
  fieldsOf: (letters: CharacterFormatting, at: { ref: string; from: number }) => Fields,
): boolean =>
  editLayers(ed, undoLabel, info, layerIds, ({ guid }, start) => {
    const writes = selectedTextRuns(ed.engine, start).map((run) => ({
      run,
      fields: fieldsOf(run.letters, { ref: guid, from: run.from }),
    }))
    const [first, ...others] = writes
    if (others.every(({ fields }) => isEquivalentEngineValue(fields, first?.fields))) return first?.fields
    // write the first run's fields to the whole text, then the fields of the other runs to their characters
    ed.engine.setProps([guid], first?.fields ?? {})
    for (const { run, fields } of others) {
      ed.engine.setStyleRange({ from: run.from, to: run.to })
      ed.engine.setProps([guid], fields)
    }
    return null
  })

/**
 * Returns handlers for a number field that shows "Mixed", because the value differs within or between texts. They
 * change the value of each run relative to its current value.
 */
export function createNumberHandlersPerRun(
  ed: EditorController,
  undoLabel: string,
  layerIds: readonly string[],
  readNumber: (letters: CharacterFormatting) => number,
  fieldsFor: (value: number, letters: CharacterFormatting) => Fields,
): Pick<NumericInputProps, 'onStep' | 'onExpression' | 'onScrubBy'> {
  const each = (info: ChangeInfo, next: (value: number) => number) =>
    void editSelectedTextRuns(ed, undoLabel, info, layerIds, (letters) =>
      fieldsFor(next(readNumber(letters)), letters),
    )
  return {
    onStep: (delta) => each(finalChange('step'), (value) => value + delta),
    onExpression: (rule, info) => each(info, rule),
    onScrubBy: (offset, info) => each(info, (value) => applyScrubOffset(value, offset)),
  }
}
