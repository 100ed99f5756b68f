import { LETTER_FIELDS, type NodeChange, type Paint, type TextData } from '../../src/shared/schema/index.ts'
import { SLOT_FIELDS, STYLE_SLOT } from '../../src/shared/styles/styles.ts'
import { nameOf } from '../../src/shared/text/clip.ts'
import { fitted, setCharacters, styleRange, withoutFields } from '../../src/shared/text/text-data.ts'
import type { Doc } from '../doc/doc.ts'
import type { Layer } from '../layer.ts'
import { withFollowedFonts } from './followed-fonts.ts'
import { isAmongTurkish } from './language.ts'

/** Fields that a single run can have for itself. */
export const RUN_FIELDS = [
  ...LETTER_FIELDS,
  'hyperlink',
  'fillPaints',
  'styleIdForFill',
  'styleIdForText',
] as const satisfies readonly (keyof NodeChange)[]

const isRunField = new Set<string>(RUN_FIELDS)

export interface Range {
  from: number
  to: number
}

/** The stretch that style writes mean: asked for by a page, or selected on the canvas. */
export interface StyleTarget {
  /** For the next write only. */
  once: Range | null
  /** The text being edited; a bare caret keeps styles for what is typed next. */
  edit: {
    ref: string
    range: Range
    /** False while an agent or a plugin writes: it means the whole text, wherever the person's cursor stands. */
    readonly isPersons: boolean
    keep(fields: Partial<NodeChange>): void
  } | null
}

const targets = new WeakMap<Doc, StyleTarget>()

export function styleTargetOf(doc: Doc): StyleTarget {
  let target = targets.get(doc)
  if (!target) targets.set(doc, (target = { once: null, edit: null }))
  return target
}

/** The words of a text that style writes mean now; null for the whole. */
function wordsOf(layer: Layer): Range | null {
  const { once, edit } = styleTargetOf(layer.node.doc)
  return once ?? (edit?.ref === layer.id && edit.isPersons ? edit.range : null)
}

const isCaret = ({ from, to }: Range) => from === to

function meanAll(layer: Layer) {
  const { characters = '' } = layer.get('textData') ?? {}
  styleTargetOf(layer.node.doc).once = { from: 0, to: characters.length }
}

/** Has the next style write on a text mean all of it, unless one of the words it would mean has this field for itself. */
export function meanAllBut(layer: Layer, field: 'styleIdForFill' | 'styleIdForText') {
  const words = wordsOf(layer)
  const { characterStyleIDs = [], styleOverrideTable } = layer.get('textData') ?? {}
  if (!words) return
  const ids = new Set(characterStyleIDs.slice(words.from, Math.max(words.to, words.from + 1)))
  if (!styleOverrideTable?.some((run) => ids.has(run.styleID!) && run[field]?.guid)) meanAll(layer)
}

/** A run's value of a field. One with a look of its own doesn't go by the style of the whole text. */
export function runValue<F extends (typeof RUN_FIELDS)[number]>(
  run: Readonly<NodeChange> | undefined,
  field: F,
  layer: Layer,
): NodeChange[F] {
  const slot = field === 'styleIdForText' ? 'text' : field === 'styleIdForFill' ? 'fill' : null
  const isOwn = slot && run && SLOT_FIELDS[slot].some((each) => run[each] !== undefined)
  return run?.[field] ?? (isOwn ? undefined : (layer.get(field) as NodeChange[F]))
}

/** The words that style writes mean, with the run that they begin with; null when those mean the whole text. */
function partOf(layer: Layer) {
  const words = layer.get('textData') ? wordsOf(layer) : null
  const { characters = '', characterStyleIDs, styleOverrideTable } = layer.get('textData') ?? {}
  if (!words || (words.from === 0 && words.to === characters.length)) return null
  const id = characterStyleIDs?.[words.from]
  return { words, run: id ? styleOverrideTable?.find(({ styleID }) => styleID === id) : undefined }
}

/** The fills of the words that style writes mean; null when those mean the whole text. */
export function fillsOfWords(layer: Layer): readonly Paint[] | null {
  const part = partOf(layer)
  return part && (runValue(part.run, 'fillPaints', layer) ?? [])
}

/** How the selected words of a text look where they have a look of their own. */
export function lookOfWords(layer: Layer): Partial<NodeChange> {
  const part = partOf(layer)
  if (!part?.run || isCaret(part.words)) return {}
  return Object.fromEntries(RUN_FIELDS.map((field) => [field, runValue(part.run, field, layer)]))
}

/** Has the next style write on a text mean all of it, unless words are selected. */
export function meanAllAtCaret(layer: Layer) {
  const words = wordsOf(layer)
  if (words && isCaret(words)) meanAll(layer)
}

const OPTICAL_SIZE = 0x6f70737a

/** Another style of a variable font comes with its own weight and width: those set by hand end, or it wouldn't show. */
function withoutAxes(layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> {
  const { fontName, fontVariations } = fields
  const old = layer.get('fontName')
  if (!fontName || fontVariations) return fields
  const runs = layer.get('textData')?.styleOverrideTable ?? []
  const own = layer.get('fontVariations') ?? []
  if (own.length === 0 && !runs.some((run) => run.fontVariations?.length)) return fields
  const same = (font: NodeChange['fontName']) =>
    !font || (font.family === fontName.family && font.style === fontName.style)
  if (same(old) && runs.every((run) => same(run.fontName))) return fields
  return { ...fields, fontVariations: own.filter(({ axisTag }) => axisTag === OPTICAL_SIZE) }
}

/** The styles of runs that end with a write: those that give a typed field its value, and those taken away. */
function endedStyles(fields: Partial<NodeChange>): string[] {
  return (['text', 'fill'] as const).flatMap((slot) => {
    const { field } = STYLE_SLOT[slot]
    const typed = !(field in fields) && SLOT_FIELDS[slot].some((each) => each in fields)
    return typed || (fields[field] && !fields[field].guid) ? [field] : []
  })
}

/**
 * A text whose words all take these fields of their layer; nothing where none has one for itself. Of fonts only what
 * `part` names: a bold word stays bold in another family.
 */
export function takenByWords(
  layer: Layer,
  fields: Partial<NodeChange>,
  part: 'family' | 'style',
): TextData | undefined {
  const data = layer.get('textData')
  const { fontName, ...others } = fields
  const names = [...Object.keys(others).filter((field) => isRunField.has(field)), ...endedStyles(fields)]
  const runs = data?.styleOverrideTable ?? []
  if (!runs.some((run) => (fontName && run.fontName) || names.some((name) => name in run))) return undefined
  const rest = withoutFields<NodeChange, TextData>(data!, names)
  if (!fontName) return rest
  const styleOverrideTable = rest.styleOverrideTable?.map((run) =>
    run.fontName ? { ...run, fontName: { ...run.fontName, [part]: fontName[part], postscript: '' } } : run,
  )
  return { ...rest, styleOverrideTable }
}

const isCased = (run: Partial<NodeChange>) => (run.textCase ?? 'ORIGINAL') !== 'ORIGINAL'

/** Kept with a text whose case is changed: whoever opens the file sees the same letters. */
function languageFor(layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> {
  const { characters = '', styleOverrideTable = [] } = fields.textData ?? layer.get('textData') ?? {}
  const textCase = 'textCase' in fields ? fields.textCase : layer.get('textCase')
  if (!/i/i.test(characters) || ![{ textCase }, ...styleOverrideTable].some(isCased)) return {}
  const textLanguage = isAmongTurkish(layer) ? 'tr' : undefined
  return textLanguage === (layer.get('textLanguage') || undefined) ? {} : { textLanguage }
}

/** What says which font a whole text has. */
const FONT_SOURCES = ['fontName', 'styleIdForText', 'parameterConsumptionMap'] as const

/** What a write on a text means for its record: runs keep their styles, names follow the words. */
export function textFields(doc: Doc, layer: Layer, written: Partial<NodeChange>): Partial<NodeChange> {
  const fields = withoutAxes(layer, written)
  const result = { ...fields }
  const old: TextData = layer.get('textData') ?? {}
  let data = result.textData
  if (
    data &&
    data.characters !== undefined &&
    !data.characterStyleIDs &&
    !data.styleOverrideTable &&
    !data.lines
  )
    data = result.textData = setCharacters(old, data.characters)
  else if (data) data = result.textData = fitted(data)
  const styled = Object.keys(fields).filter((field) => isRunField.has(field))
  if (styled.length && !data) {
    const target = styleTargetOf(doc)
    const { once, edit } = target
    const range = wordsOf(layer)
    target.once = null
    const length = (old.characters ?? '').length
    const ended = endedStyles(fields)
    const own = {
      ...Object.fromEntries(styled.map((field) => [field, fields[field as keyof NodeChange]])),
      ...Object.fromEntries(ended.map((field) => [field, undefined])),
    }
    if (range && range.from === range.to && !once && length > 0) {
      edit?.keep(own)
      for (const field of styled) delete result[field as keyof NodeChange]
    } else if (range && (range.from > 0 || range.to < length)) {
      const base = Object.fromEntries(RUN_FIELDS.map((field) => [field, layer.get(field)]))
      result.textData = styleRange<NodeChange, TextData>(old, base, range.from, range.to, own)
      for (const field of styled) delete result[field as keyof NodeChange]
    } else if (old.styleOverrideTable?.length) {
      result.textData = withoutFields<NodeChange, TextData>(old, [...styled, ...ended])
    }
  }
  if (result.textData) {
    const before = Object.fromEntries(FONT_SOURCES.map((field) => [field, layer.get(field)]))
    const after = { ...before, ...result }
    // a text that leaves its style goes on following the variable of its font
    if (!after.styleIdForText?.guid && !fields.fontName) after.styleIdForText = layer.get('styleIdForText')
    result.textData = withFollowedFonts(doc, result.textData, before, after)
  }
  if ('textCase' in fields || result.textData) Object.assign(result, languageFor(layer, result))
  if (layer.get('autoRename')) {
    if (data?.characters !== undefined && fields.name === undefined) {
      const name = nameOf(data.characters)
      if (name) result.name = name
    } else if (fields.name !== undefined && !data && fields.autoRename === undefined)
      result.autoRename = false
  }
  return result
}
