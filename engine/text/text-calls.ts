/*
 * Answers the engine's calls about text: it lists fonts, reports font metrics, laid-out lines and
 * range styles, and passes typing, pasting and direction changes on. Typing and clipboard calls go
 * to the `TextEdit` that is the engine's current mode, and do nothing or return an empty result or
 * an error code without one. Calls that name a layer go through one lookup that accepts text
 * layers only. The font search keeps its position between calls, so a long document can be read in
 * short steps.
 */
import { deepEqual } from '../../src/shared/document/index.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import { MODEL, type NodeChange, type TextData, toEngineValue } from '../../src/shared/schema/index.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { directionOfText } from '../../src/shared/text/direction.ts'
import { withVisibleStyle } from '../../src/shared/text/visible-styles.ts'
import type { DocNode } from '../doc/node.ts'
import { InvalidValueError, toValidFields } from '../doc/record-values.ts'
import {
  E_INVALID,
  E_NOT_FOUND,
  E_READONLY,
  type FontInfo,
  type FontName,
  OK,
  type TextLayoutInfo,
} from '../engine.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { copyTextRange } from './edit/copied-text.ts'
import { TextEdit } from './edit/text-edit.ts'
import { fontFamiliesIn, fontFamilyVariablesOf } from './font-variables.ts'
import { fontKey } from './fonts.ts'
import { CHARACTER_STYLE_FIELDS, resolveRunField, styleTargetOf } from './style-range.ts'
import { isTextStarted, textLayoutOf, texts } from './texts.ts'

/**
 * An unknown reference and a layer of another kind both give null, so callers can't tell the two
 * apart.
 */
const textLayerOf = (it: EngineInstance, ref: string): Layer | null => {
  const layer = it.doc.layer(ref)
  return layer && isText(layer.get('type')) ? layer : null
}

const currentTextEdit = (it: EngineInstance): TextEdit | null =>
  it.mode instanceof TextEdit ? it.mode : null

interface FontReading {
  /**
   * The document's edit counter when reading began. Reading starts again after an edit, because fonts may have changed.
   */
  edits: number
  /**
   * Position in the lazy walk over the nodes. A node taken from it doesn't come back, so its fonts
   * must be added before a call returns.
   */
  rest: Iterator<DocNode>
  fonts: Map<string, FontName>
}
/**
 * Unfinished searches for the fonts of a document, by its blob store, which is replaced when another file is loaded.
 */
const readings = new WeakMap<object, FontReading>()

/**
 * Returns the fonts used in the document, or null if the time limit `deadline` was reached first. The next call then
 * continues where this one stopped.
 */
function readDocumentFonts(engine: EngineInstance, deadline: number): FontName[] | null {
  const { doc } = engine
  let reading = readings.get(doc.blobs)
  // On the first call `reading` is undefined, which also differs from the edit counter, so this
  // one test covers both a new search and an outdated one.
  if (reading?.edits !== doc.edits)
    reading = { edits: doc.edits, rest: doc.allLazily()[Symbol.iterator](), fonts: new Map() }
  readings.set(doc.blobs, reading)
  const { rest, fonts } = reading
  for (let next = rest.next(); !next.done; next = rest.next()) {
    addFontsOfNode(engine, next.value, fonts)
    // The time is checked after a node is handled, so each call makes progress even if its
    // deadline has passed. If time runs out on the last node, this call returns null and the next
    // one returns the list.
    if (performance.now() >= deadline) return null
  }
  // A finished iterator must not be kept: without this, a later call at the same edit count would
  // go on from its end instead of starting a new walk.
  readings.delete(doc.blobs)
  return [...fonts.values()]
}

function addFontsOfNode(engine: EngineInstance, node: DocNode, fonts: Map<string, FontName>): void {
  // Calls itself for the runs in a text's style table, since each entry can have its own font. The
  // map's key keeps a font that many nodes use from being listed twice.
  const add = (fields: Partial<NodeChange>) => {
    const { family, style } = fields.fontName ?? {}
    if (family && style) fonts.set(fontKey(family, style), { family, style })
    // A font variable counts with all its families, because an instance may show the text in any mode
    for (const variable of fontFamilyVariablesOf(engine, fields))
      for (const other of fontFamiliesIn(variable))
        if (style) fonts.set(fontKey(other, style), { family: other, style })
    for (const entry of fields.textData?.styleOverrideTable ?? []) add(entry)
  }
  if (node.type === 'INSTANCE') for (const entry of node.get('symbolData')?.symbolOverrides ?? []) add(entry)
  else if (isText(node.type) && !isUnusedLibraryStyle(engine, node))
    add(withVisibleStyle({ ...node.rec, fontName: node.get('fontName'), textData: node.get('textData') }))
}

/** Whether a node is a library's text style that no layer uses any more. Such styles stay in the file. */
const isUnusedLibraryStyle = ({ doc }: EngineInstance, { rec, key }: DocNode) =>
  !!rec.sourceLibraryKey && isStyleNode(rec) && !assetRegistryOf(doc).nodesUsing(key).length

export const textCalls = {
  documentFonts: (it) => readDocumentFonts(it, Number.POSITIVE_INFINITY) ?? [],

  // `ms` is a duration from now. Callers repeat the call until the result isn't null; an empty
  // array means that the search is complete and found nothing.
  documentFontsNext: (it, ms) => readDocumentFonts(it, performance.now() + ms),

  fontInfo(_it, family, style): FontInfo | null {
    const face = isTextStarted() ? texts().fonts.boundFace(family, style) : null
    if (!face) return null
    const { metrics } = face
    // Turns the values of the named styles, stored per style, into lists per axis. With styles
    // [400, 100] and [700, 75], axis 0 gets [400, 700] and axis 1 gets [100, 75].
    const axes = face.axes.map((axis, i) => ({
      ...axis,
      instances: face.named.map(({ values }) => values[i]),
    }))
    return {
      axes,
      instances: face.named.map(({ name, values }) => ({ name, values })),
      features: [...face.features],
      lineHeight: metrics.ascent + metrics.descent + metrics.lineGap,
      ascent: metrics.ascent,
      descent: metrics.descent,
      capHeight: metrics.capHeight,
      underlineOffset: metrics.underlineOffset,
      underlineThickness: metrics.underlineThickness,
    }
  },

  textLayout(engine, layerId): TextLayoutInfo | null {
    const layer = textLayerOf(engine, layerId)
    if (!layer || !isTextStarted()) return null
    // Must come before the layout and `layer.laid` are read, or they could describe the state
    // before the latest edit.
    engine.updateDerivedState()
    const layout = textLayoutOf(layer)
    const entries = layer.get('textData')?.styleOverrideTable
    return {
      size: layer.laid.size,
      lines: layout.lines.map(({ top, height, baseline, x, width, from, to }) => ({
        y: top,
        height,
        baseline,
        x,
        width,
        from,
        to,
      })),
      hyperlinkBoxes: layout.links.map(({ x, y, width, height, style }, i) => {
        // A run without a link of its own falls back to the link of the whole layer.
        const entry = entries?.find(({ styleID }) => styleID === style)
        const link = entry?.hyperlink ?? layer.get('hyperlink')
        const own = toEngineValue(MODEL, 'Hyperlink', false, link) as object
        // The ID is only the box's index in this layout, so it isn't a lasting name for a link.
        return { bounds: { x, y, w: width, h: height }, hyperlinkID: i, ...own }
      }),
    }
  },

  textRangeStyle(engine, layerId, { from, to }) {
    const layer = textLayerOf(engine, layerId)
    if (!layer) return null
    const data = layer.get('textData')
    // An empty range still reads one character: from 3 to 3 in a text of 10 gives an end of 4. At
    // the end of the text, from 10 to 10, no character is left and the ID 0 added below stands in.
    const end = Math.min(Math.max(to, from + 1), (data?.characters ?? '').length)
    const ids = new Set<number>()
    for (let i = Math.max(0, from); i < end; i++) ids.add(data?.characterStyleIDs?.[i] ?? 0)
    if (!ids.size) ids.add(0)
    const edit = currentTextEdit(engine)
    // A caret without selected text shows the style that newly typed text would have
    const isCaret = edit?.layer.id === layer.id && from === to && edit.from === from && edit.to === to
    // An ID without a table entry gives undefined, for which `resolveRunField` returns the layer's
    // own value.
    const entries = isCaret
      ? [edit.nextStyle]
      : [...ids].map((id) => data?.styleOverrideTable?.find(({ styleID }) => styleID === id))
    const values: Partial<NodeChange> = {}
    const mixed: string[] = []
    for (const field of CHARACTER_STYLE_FIELDS) {
      const all = entries.map((entry) => resolveRunField(entry, field, layer))
      // Values are compared by content, because fonts and paints are objects. A field that is
      // undefined in all entries appears in neither `values` nor `mixed`.
      if (all.some((value) => !deepEqual(value, all[0]))) mixed.push(field)
      else if (all[0] !== undefined) (values as Record<string, unknown>)[field] = all[0]
    }
    return { values: toEngineValue(MODEL, 'NodeChange', false, values) as never, mixed }
  },

  textSelection: (it) => currentTextEdit(it)?.selected ?? '',
  copiedWords(engine) {
    const edit = currentTextEdit(engine)
    if (!edit?.selected) return null
    const textData = copyTextRange(edit.data, edit.from, edit.to)
    return { ref: edit.layer.id, textData: toEngineValue(MODEL, 'TextData', false, textData) as object }
  },
  pasteWords(engine, { ref, textData }) {
    const edit = currentTextEdit(engine)
    if (!edit) return E_NOT_FOUND
    try {
      // Validation comes before `edit.paste`, so data that it rejects never reaches the text.
      const words = toValidFields({ textData }).textData as TextData
      edit.paste(words, ref === edit.layer.id ? 'text' : ref ? 'file' : 'elsewhere')
      return OK
    } catch (error) {
      if (error instanceof InvalidValueError) return E_INVALID
      throw error
    }
  },
  textInput(it, text) {
    currentTextEdit(it)?.input(text)
  },
  textComposition(it, text, _start, end) {
    currentTextEdit(it)?.updateComposition(text, end)
  },
  textCompositionEnd(it, text) {
    currentTextEdit(it)?.endComposition(text)
  },
  // The range names no layer and takes precedence over the selection. `completeTextFields` clears
  // it when it applies style fields; null drops it earlier.
  setStyleRange(it, range) {
    styleTargetOf(it.doc).once = range
  },
  setTextDirection(engine, layerId, direction) {
    const layer = textLayerOf(engine, layerId)
    if (!layer) return E_NOT_FOUND
    if (engine.readOnly) return E_READONLY
    if (direction !== 'LTR' && direction !== 'RTL') return E_INVALID
    const data = layer.get('textData') ?? {}
    // An empty text counts as one line, so it can store a direction too.
    const count = (data.characters ?? '').split('\n').length
    const lines = Array.from({ length: count }, (_, i) => ({
      ...data.lines?.[i],
      directionalityIntent: direction,
    }))
    const align = layer.get('textAlignHorizontal') ?? 'LEFT'
    // Mirror the alignment, so that text which was aligned to the start of its lines still is in the new direction
    const mirrored = { LEFT: 'RIGHT', RIGHT: 'LEFT', CENTER: 'CENTER', JUSTIFIED: 'JUSTIFIED' } as const
    const before = directionOfText(data)
    // Right-to-left text without a chosen direction may still have the default alignment to the left
    const leftBehind = before === 'RTL' && align === 'LEFT' && data.lines?.[0]?.directionalityIntent !== 'RTL'
    // Choosing the direction that a text already has normally keeps its alignment, so repeating
    // the call doesn't flip it back. In the `leftBehind` case, RTL moves the text to the right,
    // while LTR keeps it on the left, where it already is.
    const turns = leftBehind ? direction === 'RTL' : before !== direction
    engine.write('Text direction', (write) =>
      write.setVisibleFields(layer, {
        textData: { ...data, lines },
        ...(turns && { textAlignHorizontal: mirrored[align] }),
      }),
    )
    return OK
  },
} satisfies Hooks['calls']
