import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { DEFAULTS } from '../../../../shared/schema/index.ts'
import type { NumericInputProps } from '../../../design/index.ts'
import { scrubFrom } from '../../../design/numbers/stepping.ts'
import { sameData } from '../../controller/canvas-facades.ts'
import type { EditorController } from '../../controller/controller.ts'
import { editEach, FINAL, type Fields } from '../handlers.ts'

const { fontName, fontSize, lineHeight, letterSpacing } = DEFAULTS.NodeChange

/** What letters look like of which nothing is said. */
const UNSET = {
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
type LetterField = keyof typeof UNSET
const LETTER_FIELDS = Object.keys(UNSET) as LetterField[]

/** The look of letters; every field is there that has a default. */
export type Letters = Pick<NodeRecord, LetterField>

const over = (base: Letters, own: Partial<NodeRecord>): Letters => {
  const letters: Record<string, unknown> = { ...base }
  for (const field of LETTER_FIELDS) if (own[field] != null) letters[field] = own[field]
  return letters
}

interface Run {
  from: number
  to: number
  /** The same record for runs of one style. */
  letters: Letters
}

/** The stretches of a text that look alike: of its selected words while it is edited, at a bare caret what comes next. */
export function runsOf(engine: Engine, node: NodeRecord): Run[] {
  const { characters = '', characterStyleIDs: ids, styleOverrideTable: table } = node.textData ?? {}
  const { textEdit } = engine
  const edit = textEdit?.active && textEdit.ref === node.guid ? textEdit : null
  const [from, to] = edit
    ? ([edit.selStart ?? 0, edit.selEnd ?? 0].sort((a, b) => a - b) as [number, number])
    : [0, characters.length]
  const whole = over(UNSET as unknown as Letters, node)
  if (edit && from === to)
    return [{ from, to, letters: over(whole, engine.textRangeStyle(node.guid, { from, to })?.values ?? {}) }]
  if (!ids?.length || !table?.length) return [{ from, to, letters: whole }]
  const known = new Map<number, Letters>([[0, whole]])
  const runs: Run[] = []
  let last = -1
  for (let at = from; at < to; at++) {
    const id = ids[at] ?? 0
    if (id === last) continue
    let letters = known.get(id)
    if (!letters) known.set(id, (letters = over(whole, table.find(({ styleID }) => styleID === id) ?? {})))
    const before = runs.at(-1)
    if (before) before.to = at
    runs.push({ from: at, to, letters })
    last = id
  }
  return runs.length > 0 ? runs : [{ from, to, letters: whole }]
}

/** The looks of all letters that are selected, each once for a text. */
export const lettersOf = (engine: Engine, nodes: readonly NodeRecord[]): Set<Letters> =>
  new Set(nodes.flatMap((node) => runsOf(engine, node).map(({ letters }) => letters)))

/** Gives every run what `fieldsOf` makes of its own look, as one value of a gesture. */
export const editRuns = (
  ed: EditorController,
  label: string,
  info: Pick<ChangeInfo, 'final'>,
  refs: readonly string[],
  fieldsOf: (letters: Letters, at: { ref: string; from: number }) => Fields,
): boolean =>
  editEach(ed, label, info, refs, ({ guid }, start) => {
    const writes = runsOf(ed.engine, start).map((run) => ({
      run,
      fields: fieldsOf(run.letters, { ref: guid, from: run.from }),
    }))
    const [first, ...others] = writes
    if (others.every(({ fields }) => sameData(fields, first?.fields))) return first?.fields
    // the first run's look becomes that of all, then the others get their own
    ed.engine.setProps([guid], first?.fields ?? {})
    for (const { run, fields } of others) {
      ed.engine.setStyleRange({ from: run.from, to: run.to })
      ed.engine.setProps([guid], fields)
    }
    return null
  })

/** A number field over letters that differ: each run is stepped, scrubbed and computed from its own value. */
export function perRun(
  ed: EditorController,
  label: string,
  refs: readonly string[],
  get: (letters: Letters) => number,
  set: (value: number, letters: Letters) => Fields,
): Pick<NumericInputProps, 'onStep' | 'onExpression' | 'onScrubBy'> {
  const each = (info: ChangeInfo, next: (value: number) => number) =>
    void editRuns(ed, label, info, refs, (letters) => set(next(get(letters)), letters))
  return {
    onStep: (delta) => each(FINAL('step'), (value) => value + delta),
    onExpression: (rule, info) => each(info, rule),
    onScrubBy: (offset, info) => each(info, (value) => scrubFrom(value, offset)),
  }
}
