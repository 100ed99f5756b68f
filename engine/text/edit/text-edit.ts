import { invert, transformPoint } from '../../../src/shared/geometry/matrix.ts'
import type { NodeChange, TextData, TextLineData } from '../../../src/shared/schema/index.ts'
import { createPositionMapper } from '../../../src/shared/text/alignment.ts'
import { directionOfParagraph } from '../../../src/shared/text/direction.ts'
import {
  countParagraphs,
  findDifference,
  fitParagraphSettings,
  replaceTextRange,
  styleIdForInsertion,
  styleTextRange,
} from '../../../src/shared/text/edit-text.ts'
import { mergeText } from '../../../src/shared/text/merge-text.ts'
import { isSinglePrice, mayEndInPrice } from '../../../src/shared/text/prices.ts'
import type { ChromePen, InputMode, KeyInput, PointerInput } from '../../core-interfaces.ts'
import { hasLeftPage, isRemoved } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import { toValidFields } from '../../doc/record-values.ts'
import { OK, PointerType } from '../../engine.ts'
import { scrollIntoView } from '../../input/camera.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer, Vector } from '../../layer.ts'
import { UntruncatedText } from '../shown-untruncated.ts'
import { CHARACTER_STYLE_FIELDS, styleTargetOf } from '../style-range.ts'
import { previewComposedText, textLayoutOf } from '../texts.ts'
import {
  caretPositionAt,
  nearestCaret,
  nextGraphemeIndex,
  paragraphRangeAt,
  textRangeBoxes,
  wordRangeAt,
} from './caret-positions.ts'
import { caretAfterRemoteEdit, selectionAfterRemoteEdit, type TypedRun } from './concurrent-caret.ts'
import { type CopyOrigin, isListItem, pasteStyledText, styleNewEmptyLine } from './copied-text.ts'
import { drawCaretAndSelection, type MisspeltRange } from './draw-text-edit.ts'
import { handleKey } from './key-actions.ts'
import { insertTypedText } from './typed-text.ts'

/** Maximum pause in milliseconds between changes that are merged into one undo step. */
const MAX_TYPING_PAUSE_MS = 1000
/** Milliseconds for which the blinking caret is shown, and then hidden. */
const CARET_BLINK_MS = 530
export const NEW_TEXT = 'Add text'
export const TYPED = 'Type'
const EMPTIED = 'Delete text'

/**
 * The state of a text that several users type in at the same time: before the user's typing (`began`), with only the
 * user's changes (`left`), and with the changes of all (`both`).
 */
interface ConcurrentTyping {
  began: TextData
  left: TextData
  both: TextData
  /**
   * The text with only the other users' changes. Computed only while the user types a price, because merging long texts
   * is slow.
   */
  theirs: TextData | null
  /** Caret position in `left`. */
  at: number
  /** Time of the last change by any user. */
  time: number
}

/**
 * The mode in which the user edits a text on the canvas. The caret and selection aren't part of the document, and no
 * undo step stays open while the user doesn't type.
 */
export class TextEdit implements InputMode {
  readonly typing = true
  anchor = 0
  focus = 0
  /** Where a line wraps, whether the caret is at the end of the upper line instead of the start of the lower one. */
  before = false
  /** Alignment that was chosen automatically for a new text, by the direction of its script. */
  private side: 'LEFT' | 'RIGHT' = 'LEFT'
  /** Horizontal position that the caret keeps when it moves up and down through shorter lines. */
  goalX: number | null = null
  marks: MisspeltRange[] = []
  // The style that the user chose at the caret for the characters typed next.
  private pending: Partial<NodeChange> | null = null
  /**
   * The text that an input method is composing. It is shown in place of the selection, which stays in the document
   * until composing ends.
   */
  private composition: {
    text: string
    caret: number
    shown: TextData
    /**
     * For a text inside an instance: its text before composing. It is needed because the instance's layer already
     * returns the composed text.
     */
    base: TextData | null
  } | null = null
  /**
   * The current series of typed changes, which are merged into one undo step. After another user's change (`isParted`),
   * typing continues in a separate step that is undone together with this one.
   */
  private burst = { label: '', at: 0, isParted: false }
  /** The text before the current series of changes, and after its last change. */
  private written: { began: TextData; left: TextData } | null = null
  /**
   * The versions of the text that are needed for merging. Set once other users type in it at the same time as this
   * user.
   */
  private own: ConcurrentTyping | null = null
  /**
   * A selected price such as "6.50": the text and range in which it was selected, and its current range. Another user
   * may delete the price before typing a new one in its place, so the original is needed to follow it.
   */
  private chosen: { text: string; made: [number, number]; now: [number, number] } | null = null
  /** The characters typed without interruption, ending at the caret. */
  private run: TypedRun | null = null
  /** End of the text that another user inserted last, or -1. */
  private theirs = -1
  private seenData: TextData
  private shownAt = 0
  private awake = true
  private drag: { moved?: boolean } | null = null
  /**
   * The text selected by the last click and its unit, such as a word. Dragging or Shift+click extends the selection by
   * the same unit.
   */
  private pressed: { from: number; to: number; unit: number } | null = null
  private over = false
  private readonly shownWhole: UntruncatedText
  private writing = false

  constructor(
    readonly it: EngineInstance,
    private found: Layer,
    /** Where the user clicked, in the text's own coordinates; null selects the whole text. */
    at: Vector | null,
    /** Whether the text was created for this edit. It is removed without a trace if nothing is typed. */
    private readonly isNew = false,
  ) {
    this.seenData = this.data
    this.shownWhole = new UntruncatedText(it.doc)
    this.shownWhole.showText(this.layer)
    this.focus = at ? nearestCaret(this.layout, this.text, at.x, at.y).index : this.text.length
    this.anchor = at ? this.focus : 0
    it.select([found.id])
    const isPersons = () => !it.isProgramActing && (it.steps.open !== 'run' || this.writing)
    styleTargetOf(it.doc).edit = {
      ref: found.id,
      range: { from: 0, to: 0 },
      get isPersons() {
        return isPersons()
      },
      keep: (fields) => this.keepForNextCharacters(fields),
    }
    this.refreshAndNotify()
  }

  /** The edited layer. It is looked up on each use, because an instance recreates its layers with every change. */
  get layer(): Layer {
    this.found = this.it.doc.layer(this.found.id) ?? this.found
    return this.found
  }
  get data(): TextData {
    return this.composition?.base ?? this.layer.get('textData') ?? {}
  }
  get text(): string {
    return this.data.characters ?? ''
  }
  private get seen(): string {
    return this.seenData.characters ?? ''
  }
  /** The text including what an input method is composing. */
  get shownText(): string {
    return (this.composition?.shown ?? this.data).characters ?? ''
  }
  get from() {
    return Math.min(this.anchor, this.focus)
  }
  get to() {
    return Math.max(this.anchor, this.focus)
  }
  get selected(): string {
    return this.text.slice(this.from, this.to)
  }
  get busy() {
    return false
  }
  get composing() {
    return this.composition !== null
  }
  get dragging() {
    return this.drag?.moved === true
  }
  get layout() {
    return textLayoutOf(this.layer)
  }

  // ---------------------------------------------------------------- writing

  /** Writes a change to the text. Changes of the same kind in quick succession are merged into one undo step. */
  writeChange(label: string, fields: Partial<NodeChange>, startsNewStep = false) {
    const { steps } = this.it
    const now = Date.now()
    const { burst } = this
    const goesOn = !startsNewStep && burst.label === label && now - burst.at < MAX_TYPING_PAUSE_MS
    const joins = goesOn && !burst.isParted
    const began = (joins && this.written?.began) || this.data
    this.writing = true
    try {
      // If another undo step is open, for example that of a running plugin, the change becomes part of that step
      if (steps.txnBeginRun(label, joins, goesOn) === OK) {
        steps.write?.setVisibleFields(this.layer, fields)
        steps.txnCommit()
      } else this.it.write(label, (write) => write.setVisibleFields(this.layer, fields))
    } finally {
      this.writing = false
    }
    this.burst = { label, at: now, isParted: false }
    this.written = { began, left: this.data }
    this.own = null
    this.chosen = null
    this.theirs = -1
    this.followTextChange()
  }

  /**
   * Updates spelling marks after the text has changed. Returns the changed range and a function that converts old
   * indexes to new ones.
   */
  private followTextChange() {
    const { seen, text } = this
    const { from, to, end } = findDifference(seen, text)
    const follow = createPositionMapper(seen, text)
    if (from < to || from < end)
      this.marks = this.marks.filter(([a, b]) => b < from || a > to).map(([a, b]) => [follow(a), follow(b)])
    this.seenData = this.data
    return { follow, end, isWritten: from < end }
  }

  /** Undoes or redoes a step and moves the caret behind the restored text. */
  undoOrRedo(isRedo: boolean): boolean {
    const { it } = this
    this.endTypingSeries()
    const done = it.steps.undo(0, isRedo)
    if (this.over) return done
    if (!it.doc.layer(this.layer.id) || it.selection[0] !== this.layer.id) it.setMode(null)
    else {
      it.updateDerivedState()
      if (this.seen === this.text) this.refreshAndNotify()
      else this.moveCaretTo(this.followTextChange().end)
    }
    return done
  }

  endTypingSeries() {
    this.burst.label = ''
    this.written = null
    this.own = null
  }

  /**
   * Types into a price that another user is changing at the same time. Keeps this user's price as a whole, because
   * mixing the digits of both users would result in a price that neither of them entered. Returns false for any other
   * text, which is then typed normally.
   */
  typeIntoConcurrentPrice(text: string): boolean {
    const { own, from, to } = this
    if (!own || from < to || this.pending || Date.now() - own.time >= MAX_TYPING_PAUSE_MS) return false
    if (!mayEndInPrice((own.left.characters ?? '').slice(0, own.at) + text)) return false
    const left = replaceTextRange(own.left, own.at, own.at, text)
    const at = own.at + text.length
    const theirs = own.theirs ?? mergeText(own.left, own.both, own.began)
    this.writeChange(TYPED, { textData: mergeText(own.began, theirs, left) })
    this.own = { ...own, left, theirs, at, time: Date.now() }
    this.moveCaretTo(createPositionMapper(left.characters!, this.text)(at))
    return true
  }

  replaceSelection(text: string, label = TYPED) {
    const { from, to } = this
    if (!text && from === to) return
    this.writeAndMoveCaret(text ? label : EMPTIED, this.withReplacedRange(from, to, text), from, text)
  }

  private writeAndMoveCaret(label: string, textData: TextData, from: number, text: string) {
    const { run } = this
    const breaks = text.includes('\n')
    this.writeChange(label, { textData, ...this.alignmentFor(textData) }, breaks)
    if (breaks) this.endTypingSeries()
    const to = from + text.length
    this.moveCaretTo(to)
    this.run = text ? { from: run?.to === from ? run.from : from, to } : null
  }

  /** Replaces the selection with copied text and its styles. */
  paste(copiedText: TextData, origin: CopyOrigin) {
    this.stopComposing()
    const { from, to, data, layer } = this
    this.endTypingSeries()
    this.writeAndMoveCaret(
      'Paste',
      pasteStyledText(layer, data, from, to, copiedText, origin),
      from,
      copiedText.characters ?? '',
    )
    this.endTypingSeries()
  }

  /**
   * Returns the alignment for a new text: to the right for right-to-left scripts. Returns nothing once the user has
   * chosen an alignment.
   */
  private alignmentFor(data: TextData): Partial<NodeChange> {
    const align = this.layer.get('textAlignHorizontal') ?? 'LEFT'
    if (!this.isNew || align !== this.side) return {}
    const begins = directionOfParagraph((data.characters ?? '').split('\n', 1)[0])
    const side = begins === 'RTL' ? 'RIGHT' : begins === 'LTR' ? 'LEFT' : align
    if (side === align) return {}
    this.side = side
    return { textAlignHorizontal: side }
  }

  /**
   * The style of the characters typed next, as far as it differs from the layer's style. It consists of the style of
   * the neighbouring text and of what the user has chosen at the caret.
   */
  get nextStyle(): Partial<NodeChange> {
    const id = styleIdForInsertion(this.data, this.from, this.to)
    return { ...this.data.styleOverrideTable?.find(({ styleID }) => id && styleID === id), ...this.pending }
  }

  private withReplacedRange(from: number, to: number, text: string): TextData {
    const next = replaceTextRange(this.data, from, to, text)
    if (!text) return next
    const end = from + text.length
    if (!this.pending) return styleNewEmptyLine(next, end)
    const base = Object.fromEntries(CHARACTER_STYLE_FIELDS.map((field) => [field, this.layer.get(field)]))
    return styleNewEmptyLine(styleTextRange<NodeChange, TextData>(next, base, from, end, this.pending), end)
  }

  private keepForNextCharacters(fields: Partial<NodeChange>) {
    const before = this.pending
    this.it.steps.write?.onCancel(() => {
      this.pending = before
      if (this.it.mode === this) this.refreshAndNotify()
    })
    // Commands pass references as strings, which must be converted for the document
    this.pending = { ...before, ...toValidFields(fields) }
    this.refreshAndNotify()
  }

  remove(from: number, to: number) {
    if (from === to) return
    const { run } = this
    this.writeChange(EMPTIED, { textData: replaceTextRange(this.data, from, to, '') })
    this.moveCaretTo(from)
    this.run = run && run.to === to && run.from < from ? { from: run.from, to: from } : null
  }

  /** Changes the settings of the selected paragraphs, such as their list level. */
  updateSelectedParagraphs(label: string, change: (line: TextLineData) => TextLineData) {
    const { data, text } = this
    const [first, last] = this.paragraphIndexesOf(this.from, this.to)
    const plain: TextLineData = { lineType: 'PLAIN', indentationLevel: 0 }
    const lines = fitParagraphSettings(data.lines?.length ? data.lines : [plain], countParagraphs(text))
    const next = lines.map((line, i) => (i >= first && i <= last ? change(line) : line))
    this.writeChange(label, { textData: { ...data, lines: next } }, true)
    this.refreshAndNotify()
  }

  private paragraphIndexesOf(from: number, to: number) {
    return [from, to].map((at) => countParagraphs(this.text.slice(0, at)) - 1)
  }

  /** Whether any paragraph in a range is part of a list. The range is the selection by default. */
  isInList(from = this.from, to = this.to): boolean {
    const [first, last] = this.paragraphIndexesOf(from, to)
    return this.data.lines?.slice(first, last + 1).some(isListItem) ?? false
  }

  // ---------------------------------------------------------------- caret

  moveCaretTo(index: number, { extend = false, before = false, keepX = false } = {}) {
    this.focus = Math.max(0, Math.min(this.text.length, index))
    if (!extend) this.anchor = this.focus
    this.pressed = null
    this.pending = null
    this.before = before
    if (!keepX) this.goalX = null
    this.refreshAndNotify()
    this.scrollToCaret()
  }

  /** Scrolls the view if the caret is outside it. */
  private scrollToCaret() {
    if (this.over || this.drag) return
    const { x, y, width, height } = this.caretScreenBox()
    const { zoom } = this.it.camera
    scrollIntoView(this.it, { ...this.it.toPage(x, y), width: width / zoom, height: height / zoom })
  }

  selectRange(from: number, to: number) {
    this.anchor = from
    this.focus = to
    this.before = false
    this.goalX = null
    this.pressed = null
    this.pending = null
    this.endTypingSeries()
    this.refreshAndNotify()
  }

  /**
   * Updates everything that depends on the text or the caret: the view, the layout and the page, which is notified of
   * the selection. Call this after each change.
   */
  refreshAndNotify() {
    if (this.over) return
    const { it, layer } = this
    it.updateDerivedState()
    this.shownWhole.showText(layer)
    const target = styleTargetOf(it.doc).edit
    if (target) target.range = { from: this.from, to: this.to }
    this.shownAt = Date.now()
    this.awake = true
    const caretRectCss = this.caretScreenBox()
    it.emit({
      type: 'TEXT_EDIT',
      active: true,
      ref: layer.id,
      selStart: this.from,
      selEnd: this.to,
      caretRectCss,
      composing: this.composing,
    })
    it.redraw()
  }

  get caretIndex() {
    return this.composition ? this.from + this.composition.caret : this.focus
  }

  caretScreenBox() {
    const place = caretPositionAt(this.layout, this.shownText, this.caretIndex, this.before)
    const matrix = this.it.doc.pageMatrix(this.layer)
    const { bent } = this.layout
    const on = bent?.(place.x)
    const edge = (y: number) =>
      on
        ? transformPoint(matrix, on.x - on.dy * (y - on.rise), on.y + on.dx * (y - on.rise))
        : transformPoint(matrix, place.x, y)
    const a = edge(place.top)
    const b = edge(place.top + place.height)
    const top = this.it.toScreen(Math.min(a.x, b.x), Math.min(a.y, b.y))
    const end = this.it.toScreen(Math.max(a.x, b.x), Math.max(a.y, b.y))
    return { x: top.x, y: top.y, width: end.x - top.x, height: end.y - top.y }
  }

  // ---------------------------------------------------------------- input

  handleKey(event: KeyInput): boolean {
    if (event.phase !== 'down' || this.composing) return false
    return handleKey(this, event)
  }

  /** Inserts typed or pasted text. An empty string deletes the selection. */
  input(text: string) {
    this.stopComposing()
    if (text && this.typeIntoConcurrentPrice(text)) return
    const pasted = nextGraphemeIndex(text, 0) < text.length
    if (!text) this.replaceSelection('')
    else insertTypedText(this, text, pasted)
  }

  updateComposition(text: string, caretOffset: number) {
    const base = this.layer.containingInstance && this.data
    this.composition = {
      text,
      caret: caretOffset,
      shown: this.withReplacedRange(this.from, this.to, text),
      base,
    }
    previewComposedText(this.it.doc, this.layer, this.composition.shown)
    this.refreshAndNotify()
  }

  private stopComposing() {
    if (!this.composition) return
    previewComposedText(this.it.doc, this.layer, null)
    this.it.updateDerivedState()
    this.composition = null
    // Inside an instance, other users' changes weren't visible during composing, so the caret must be updated now
    const { follow } = this.followTextChange()
    this.anchor = follow(this.anchor)
    this.focus = follow(this.focus)
    this.endTypingSeries()
  }

  endComposition(text: string) {
    if (!this.composition) return
    this.stopComposing()
    this.replaceSelection(text)
    this.endTypingSeries()
    this.pending = null
    this.refreshAndNotify()
  }

  handlePointer(event: PointerInput): boolean {
    const { layer, it } = this
    const inverse = invert(it.doc.pageMatrix(layer))
    const at = transformPoint(inverse, event.page.x, event.page.y)
    if (event.type === PointerType.DOWN) {
      if (event.button !== 0) return false
      if (!this.containsPoint(at, 4 / it.camera.zoom)) {
        it.setMode(null)
        return false
      }
      this.pressAt(at, event)
      return true
    }
    if (event.type === PointerType.MOVE && this.drag) {
      this.drag.moved = true
      this.extendSelectionTo(at)
      return true
    }
    if (event.type === PointerType.UP || event.type === PointerType.CANCEL) {
      const had = this.drag !== null
      this.drag = null
      return had
    }
    return this.drag !== null
  }

  /** Whether a point is in the text's box or on lines that overflow it. */
  private containsPoint({ x, y }: Vector, reach = 0): boolean {
    const { lines, bent } = this.layout
    const { size } = this.layer.laid
    const [first, last] = [lines[0], lines[lines.length - 1]]
    const top = bent ? 0 : Math.min(0, first.top)
    const bottom = bent ? size.y : Math.max(size.y, last.top + last.height)
    return x >= -reach && x <= size.x + reach && y >= top - reach && y <= bottom + reach
  }

  private pressAt(at: Vector, event: PointerInput) {
    this.endComposition(this.composition?.text ?? '')
    this.endTypingSeries()
    this.drag = {}
    if (event.shift) {
      this.pending = null
      this.goalX = null
      this.extendSelectionTo(at)
      return
    }
    const { index, before } = nearestCaret(this.layout, this.text, at.x, at.y)
    const unit = Math.min(4, Math.max(1, event.clicks))
    const [from, to] = this.clickedRangeAt(index, unit)
    this.pressed = { from, to, unit }
    // Clicking at the caret keeps the style that the user chose for the next characters, for example in a panel
    const isHere = from === to && from === this.from && to === this.to
    if (!isHere) this.pending = null
    this.anchor = from
    this.focus = to
    this.before = before && unit === 1
    this.goalX = null
    this.refreshAndNotify()
  }

  private extendSelectionTo(at: Vector) {
    const { index, before } = nearestCaret(this.layout, this.text, at.x, at.y)
    this.pressed ??= { from: this.anchor, to: this.anchor, unit: 1 }
    const { pressed } = this
    const [from, to] = this.clickedRangeAt(index, pressed.unit)
    const isBefore = from < pressed.from
    this.anchor = isBefore ? pressed.to : pressed.from
    this.focus = isBefore ? from : Math.max(to, pressed.to)
    this.before = before
    this.refreshAndNotify()
  }

  /**
   * Returns the range that a click selects: a double click selects a word, a triple click a paragraph, a fourth click
   * the whole text.
   */
  private clickedRangeAt(index: number, unit: number): [number, number] {
    if (unit === 2) return wordRangeAt(this.text, index)
    if (unit === 3) return paragraphRangeAt(this.text, index)
    return unit === 4 ? [0, this.text.length] : [index, index]
  }

  cursor(event: PointerInput) {
    const at = transformPoint(invert(this.it.doc.pageMatrix(this.layer)), event.page.x, event.page.y)
    return this.containsPoint(at) ? { kind: 'IBEAM' } : null
  }

  /** Selects the misspelt word at a right click, so that a suggestion can replace it. */
  menu(event: PointerInput) {
    const at = transformPoint(invert(this.it.doc.pageMatrix(this.layer)), event.page.x, event.page.y)
    if (!this.containsPoint(at)) {
      // The menu is for another layer, which is selected now, so typing must not continue in this text
      this.it.setMode(null)
      return null
    }
    if (this.composing) return null
    const { index } = nearestCaret(this.layout, this.text, at.x, at.y)
    const mark = this.marks.find(([from, to]) => from <= index && index <= to)
    if (!mark) return null
    this.selectRange(...mark)
    return { misspelled: this.selected }
  }

  // ---------------------------------------------------------------- changes by others

  /** Moves the caret after changes by other users. Ends editing if the text was deleted. */
  outside(nodes: readonly DocNode[]) {
    if (this.writing) return
    if (hasLeftPage(this.it.shownPage, this.layer) || !this.it.doc.layer(this.layer.id)) {
      this.it.setMode(null)
      return
    }
    if (!nodes.length || this.text === this.seen) return
    const { seenData, focus } = this
    const own = this.own ?? { at: focus, began: seenData, left: seenData, ...this.written }
    this.updateSelectionAfterRemoteEdit()
    const burst = { ...this.burst, isParted: true }
    this.endTypingSeries()
    this.burst = burst
    this.own = { ...own, both: this.data, theirs: null, time: Date.now() }
    if (!this.composition) return this.refreshAndNotify()
    this.updateComposition(this.composition.text, this.composition.caret)
  }

  readAnew() {
    const { it, layer } = this
    if (!it.doc.layer(layer.id)) {
      // Close without writing, because the text no longer exists
      this.close()
      it.setMode(null)
      return
    }
    it.select([layer.id])
    this.endTypingSeries()
    this.updateSelectionAfterRemoteEdit()
    this.refreshAndNotify()
  }

  private updateSelectionAfterRemoteEdit() {
    const { anchor, focus, seen, chosen, run } = this
    const isSame = chosen?.now[0] === anchor && chosen.now[1] === focus
    const { text, made } = isSame ? chosen : { text: seen, made: [anchor, focus] as [number, number] }
    const { follow, end, isWritten } = this.followTextChange()
    const { pressed, theirs } = this
    this.theirs = isWritten ? end : -1
    if (pressed) this.pressed = { ...pressed, from: follow(pressed.from), to: follow(pressed.to) }
    this.run = null
    if (made[0] === made[1]) {
      const own = run?.to === focus ? run : null
      this.anchor = this.focus = caretAfterRemoteEdit(seen, this.text, focus, own, theirs)
      const begun = own ? this.focus - (own.to - own.from) : -1
      if (own && begun >= 0) this.run = { from: begun, to: this.focus }
      this.chosen = null
      return
    }
    // A selected price stays selected as a whole, including what others type in its place
    const isPrice = isSinglePrice(text.slice(Math.min(...made), Math.max(...made)))
    const now = isPrice
      ? (made.map(createPositionMapper(text, this.text)) as typeof made)
      : selectionAfterRemoteEdit(text, this.text, made)
    ;[this.anchor, this.focus] = now
    this.chosen = isPrice ? { text, made, now } : null
  }

  /** Moves the page's hidden input field to the caret, so that the input method's window appears there. */
  cameraMoved() {
    this.refreshAndNotify()
  }

  blur() {
    if (this.composition) this.endComposition(this.composition.text)
    this.awake = false
    this.drag = null
    this.it.redraw()
  }

  private close() {
    this.over = true
    styleTargetOf(this.it.doc).edit = null
    this.it.emit({ type: 'TEXT_EDIT', active: false, ref: this.layer.id })
  }

  end() {
    if (this.over) return
    if (this.composition) this.endComposition(this.composition.text)
    this.close()
    const { node } = this.layer
    if (!isRemoved(node)) this.shownWhole.restoreTruncation(this.layer)
    // Remove a text that was emptied, because it would be invisible
    if (!this.text && this.layer === node && !isRemoved(node)) this.removeEmpty(node)
    this.it.redraw()
  }

  /**
   * Removes an empty text in the same undo step that emptied it. Otherwise, undo would first restore a text without
   * characters.
   */
  private removeEmpty(node: DocNode) {
    const { it, burst } = this
    const { steps } = it
    const { undoLabel, redoLabel } = steps.undoState()
    const isUntouched = this.isNew && undoLabel === NEW_TEXT
    if (isUntouched && redoLabel === TYPED) {
      // If the user has undone the typed characters, redo them first, so that they can be restored together with the
      // text
      const { selection } = it
      if (steps.undo()) it.select(selection)
      if (isRemoved(node)) return
    }
    const isEmptied = burst.label === EMPTIED && undoLabel === EMPTIED
    if ((isUntouched || isEmptied) && steps.txnBeginAmend(undoLabel) === OK) {
      steps.write?.remove(node)
      steps.txnCommit()
    } else it.write(EMPTIED, (write) => write.remove(node))
  }

  // ---------------------------------------------------------------- drawing

  private get colorAtCaret() {
    const paints = this.nextStyle.fillPaints ?? this.layer.get('fillPaints')
    return paints.findLast((paint) => paint.visible !== false && paint.type === 'SOLID')?.color ?? null
  }

  private get hasCaret(): boolean {
    return this.awake && (this.composing || this.from === this.to)
  }

  get caretShown(): boolean {
    return this.hasCaret && Math.floor((Date.now() - this.shownAt) / CARET_BLINK_MS) % 2 === 0
  }

  nextFrame(): number | null {
    return this.hasCaret ? CARET_BLINK_MS - ((Date.now() - this.shownAt) % CARET_BLINK_MS) : null
  }

  draw(pen: ChromePen) {
    const text = this.shownText
    drawCaretAndSelection(pen, {
      matrix: this.it.doc.pageMatrix(this.layer),
      size: this.layer.laid.size,
      selection:
        this.from < this.to && !this.composing ? textRangeBoxes(this.layout, text, this.from, this.to) : [],
      composed: this.composition
        ? textRangeBoxes(this.layout, text, this.from, this.from + this.composition.text.length)
        : [],
      marks: this.marks.flatMap(([from, to]) => textRangeBoxes(this.layout, text, from, to)),
      bent: this.layout.bent,
      color: this.colorAtCaret,
      caret: this.caretShown ? caretPositionAt(this.layout, text, this.caretIndex, this.before) : null,
    })
  }
}
