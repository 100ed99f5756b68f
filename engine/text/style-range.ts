import {
  CHARACTER_FIELDS,
  type NodeChange,
  type Paint,
  type TextData,
} from '../../src/shared/schema/index.ts'
import { FIELDS_BY_STYLE_SLOT, STYLE_SLOT } from '../../src/shared/styles/styles.ts'
import {
  fitStyleListsToText,
  removeStyleFields,
  replaceChangedCharacters,
  styleTextRange,
} from '../../src/shared/text/edit-text.ts'
import { layerNameFromText } from '../../src/shared/text/truncate.ts'
import type { Doc } from '../doc/doc.ts'
import type { Layer } from '../layer.ts'
import { withUpdatedFontBindings } from './followed-fonts.ts'
import { isProbablyTurkish } from './turkish.ts'

/** Fields that can have a value of their own for a part of a text. */
export const CHARACTER_STYLE_FIELDS = [
  ...CHARACTER_FIELDS,
  'hyperlink',
  'fillPaints',
  'styleIdForFill',
  'styleIdForText',
] as const satisfies readonly (keyof NodeChange)[]

const isRunField = new Set<string>(CHARACTER_STYLE_FIELDS)

export interface TextRange {
  from: number
  to: number
}

/** The part of a text that the next style change applies to: either set by a caller or selected on the canvas. */
export interface StyleTarget {
  /** A range set by a caller, which applies to the next change only. */
  once: TextRange | null
  /** The text being edited. If only a caret is set, style changes apply to the characters typed next. */
  edit: {
    ref: string
    range: TextRange
    /**
     * Whether the user is making the change. Changes by agents and plugins apply to the whole text, whatever the user
     * has selected.
     */
    readonly isPersons: boolean
    /** Keeps a style for the characters typed next. */
    keep(fields: Partial<NodeChange>): void
  } | null
}

const targets = new WeakMap<Doc, StyleTarget>()

export function styleTargetOf(doc: Doc): StyleTarget {
  let target = targets.get(doc)
  if (!target) targets.set(doc, (target = { once: null, edit: null }))
  return target
}

/** Returns the range of a text that style changes currently apply to, or null for the whole text. */
function styledRangeOf(layer: Layer): TextRange | null {
  const { once, edit } = styleTargetOf(layer.node.doc)
  return once ?? (edit?.ref === layer.id && edit.isPersons ? edit.range : null)
}

const isCaret = ({ from, to }: TextRange) => from === to

function targetWholeText(layer: Layer) {
  const { characters = '' } = layer.get('textData') ?? {}
  styleTargetOf(layer.node.doc).once = { from: 0, to: characters.length }
}

/**
 * Makes the next style change apply to the whole text, unless a style of this kind is set for the selected characters
 * only.
 */
export function targetWholeTextUnlessStyled(layer: Layer, field: 'styleIdForFill' | 'styleIdForText') {
  const words = styledRangeOf(layer)
  const { characterStyleIDs = [], styleOverrideTable } = layer.get('textData') ?? {}
  if (!words) return
  const ids = new Set(characterStyleIDs.slice(words.from, Math.max(words.to, words.from + 1)))
  if (!styleOverrideTable?.some((run) => ids.has(run.styleID!) && run[field]?.guid)) targetWholeText(layer)
}

/**
 * Returns the value of a field for a run of characters. If text or fill properties are set for the run itself, it
 * doesn't inherit the style of the whole text.
 */
export function resolveRunField<F extends (typeof CHARACTER_STYLE_FIELDS)[number]>(
  run: Readonly<NodeChange> | undefined,
  field: F,
  layer: Layer,
): NodeChange[F] {
  const slot = field === 'styleIdForText' ? 'text' : field === 'styleIdForFill' ? 'fill' : null
  const isOwn = slot && run && FIELDS_BY_STYLE_SLOT[slot].some((each) => run[each] !== undefined)
  return run?.[field] ?? (isOwn ? undefined : (layer.get(field) as NodeChange[F]))
}

/** Returns the range that style changes apply to and the run at its start, or null if they apply to the whole text. */
function styledRangeAndRunOf(layer: Layer) {
  const words = layer.get('textData') ? styledRangeOf(layer) : null
  const { characters = '', characterStyleIDs, styleOverrideTable } = layer.get('textData') ?? {}
  if (!words || (words.from === 0 && words.to === characters.length)) return null
  const id = characterStyleIDs?.[words.from]
  return { words, run: id ? styleOverrideTable?.find(({ styleID }) => styleID === id) : undefined }
}

/** Returns the fills of the part of a text that style changes apply to, or null if they apply to the whole text. */
export function fillsOfStyledRange(layer: Layer): readonly Paint[] | null {
  const part = styledRangeAndRunOf(layer)
  return part && (resolveRunField(part.run, 'fillPaints', layer) ?? [])
}

/**
 * Returns the style fields of the selected characters. Returns none if nothing is selected, or if the characters have
 * the style of the whole text.
 */
export function styleOfSelectedText(layer: Layer): Partial<NodeChange> {
  const part = styledRangeAndRunOf(layer)
  if (!part?.run || isCaret(part.words)) return {}
  return Object.fromEntries(
    CHARACTER_STYLE_FIELDS.map((field) => [field, resolveRunField(part.run, field, layer)]),
  )
}

/** Makes the next style change apply to the whole text if there is only a caret and no selection. */
export function targetWholeTextAtCaret(layer: Layer) {
  const words = styledRangeOf(layer)
  if (words && isCaret(words)) targetWholeText(layer)
}

const OPTICAL_SIZE = 0x6f70737a

/**
 * Resets manually set axis values, such as a weight, when another style of a variable font is chosen. Otherwise the new
 * style wouldn't be visible. The optical size is kept.
 */
function withoutCustomAxes(layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> {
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

/**
 * Returns the names of the style references that a change removes from runs of characters. This happens if a style is
 * detached, or if one of its properties is set directly.
 */
function detachedStyleFields(fields: Partial<NodeChange>): string[] {
  return (['text', 'fill'] as const).flatMap((slot) => {
    const { field } = STYLE_SLOT[slot]
    const typed = !(field in fields) && FIELDS_BY_STYLE_SLOT[slot].some((each) => each in fields)
    return typed || (fields[field] && !fields[field].guid) ? [field] : []
  })
}

/**
 * Applies fields that are set on a whole text to all of its runs, by removing the values that are set for single runs.
 * Of a font, only the part `fontPart` is applied: with 'family', a bold word stays bold in the new family. Returns the
 * new text data, or undefined if no run has separate values for these fields.
 */
export function applyFieldsToAllRuns(
  layer: Layer,
  fields: Partial<NodeChange>,
  fontPart: 'family' | 'style',
): TextData | undefined {
  const data = layer.get('textData')
  const { fontName, ...others } = fields
  const names = [
    ...Object.keys(others).filter((field) => isRunField.has(field)),
    ...detachedStyleFields(fields),
  ]
  const runs = data?.styleOverrideTable ?? []
  if (!runs.some((run) => (fontName && run.fontName) || names.some((name) => name in run))) return undefined
  const rest = removeStyleFields<NodeChange, TextData>(data!, names)
  if (!fontName) return rest
  const styleOverrideTable = rest.styleOverrideTable?.map((run) =>
    run.fontName
      ? { ...run, fontName: { ...run.fontName, [fontPart]: fontName[fontPart], postscript: '' } }
      : run,
  )
  return { ...rest, styleOverrideTable }
}

const isCased = (run: Partial<NodeChange>) => (run.textCase ?? 'ORIGINAL') !== 'ORIGINAL'

/**
 * Returns the field that stores whether a text is Turkish, if the text's case is changed. With this field, all users
 * see the same letters.
 */
function textLanguageFields(layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> {
  const { characters = '', styleOverrideTable = [] } = fields.textData ?? layer.get('textData') ?? {}
  const textCase = 'textCase' in fields ? fields.textCase : layer.get('textCase')
  if (!/i/i.test(characters) || ![{ textCase }, ...styleOverrideTable].some(isCased)) return {}
  const textLanguage = isProbablyTurkish(layer) ? 'tr' : undefined
  return textLanguage === (layer.get('textLanguage') || undefined) ? {} : { textLanguage }
}

/** Fields that can determine the font of a whole text. */
const FONT_SOURCES = ['fontName', 'styleIdForText', 'parameterConsumptionMap'] as const

/**
 * Completes the fields written to a text layer: applies style changes to the selected range, keeps the styles of runs,
 * and updates the layer's automatic name.
 */
export function completeTextFields(
  doc: Doc,
  layer: Layer,
  writtenFields: Partial<NodeChange>,
): Partial<NodeChange> {
  const fields = withoutCustomAxes(layer, writtenFields)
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
    data = result.textData = replaceChangedCharacters(old, data.characters)
  else if (data) data = result.textData = fitStyleListsToText(data)
  const styled = Object.keys(fields).filter((field) => isRunField.has(field))
  if (styled.length && !data) {
    const target = styleTargetOf(doc)
    const { once, edit } = target
    const range = styledRangeOf(layer)
    target.once = null
    const length = (old.characters ?? '').length
    const ended = detachedStyleFields(fields)
    const own = {
      ...Object.fromEntries(styled.map((field) => [field, fields[field as keyof NodeChange]])),
      ...Object.fromEntries(ended.map((field) => [field, undefined])),
    }
    if (range && range.from === range.to && !once && length > 0) {
      edit?.keep(own)
      for (const field of styled) delete result[field as keyof NodeChange]
    } else if (range && (range.from > 0 || range.to < length)) {
      const base = Object.fromEntries(CHARACTER_STYLE_FIELDS.map((field) => [field, layer.get(field)]))
      result.textData = styleTextRange<NodeChange, TextData>(old, base, range.from, range.to, own)
      for (const field of styled) delete result[field as keyof NodeChange]
    } else if (old.styleOverrideTable?.length) {
      result.textData = removeStyleFields<NodeChange, TextData>(old, [...styled, ...ended])
    }
  }
  if (result.textData) {
    const before = Object.fromEntries(FONT_SOURCES.map((field) => [field, layer.get(field)]))
    const after = { ...before, ...result }
    // A text that is detached from its style keeps following the font variable of that style
    if (!after.styleIdForText?.guid && !fields.fontName) after.styleIdForText = layer.get('styleIdForText')
    result.textData = withUpdatedFontBindings(doc, result.textData, before, after)
  }
  if ('textCase' in fields || result.textData) Object.assign(result, textLanguageFields(layer, result))
  if (layer.get('autoRename')) {
    if (data?.characters !== undefined && fields.name === undefined) {
      const name = layerNameFromText(data.characters)
      if (name) result.name = name
    } else if (fields.name !== undefined && !data && fields.autoRename === undefined)
      result.autoRename = false
  }
  return result
}
