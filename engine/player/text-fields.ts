import { isFrame } from '../../src/shared/document/layer-kinds.ts'
import { maskPassword, splitGraphemes } from '../../src/shared/text-rules.ts'
import { boundVariableIds, updatedVariableBindings } from '../../src/shared/variables/records.ts'
import { visibleKindOf } from '../doc/layer-tree.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { caretPositionAt, textRangeBoxes } from '../text/edit/caret-positions.ts'
import { completeTextFields } from '../text/style-range.ts'
import { textLayoutOf } from '../text/texts.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { setVariable } from './actions.ts'
import { hasTrigger } from './hit-testing.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import type { PrototypeRun } from './run.ts'
import { screenStateOf } from './run-state.ts'
import type { PresentField } from './types.ts'

const [TAB, ENTER, ESCAPE] = [9, 13, 27]
const CLICK = new Set(['ON_CLICK', 'ON_DOUBLE_CLICK'] as const)
/** Characters that a number field rejects: all but digits, signs and decimal marks. */
const NOT_OF_NUMBERS = /[^\d.,+-]/g

interface TypingState {
  id: string
  text: string
  from: number
  to: number
  composing: boolean
  /** The variable that the field's text is bound to. The binding is suspended while a number is typed. */
  variable: string | undefined
}

/**
 * Text fields of a running prototype. The web page has the real input element; this class shows its text, selection and
 * caret on the canvas.
 */
export class TextFields {
  #entry: TypingState | null = null
  /** Typed passwords by layer. They aren't part of the run's state, because that is saved. */
  readonly #passwords = new Map<string, { text: string; design: string }>()

  constructor(readonly run: PrototypeRun) {}

  isField(layer: Layer): boolean {
    return layer.get('type') === 'TEXT' && !!layer.get('prototypeTextInput')
  }

  get #layer(): Layer | null {
    const layer = this.#entry && this.run.it.doc.layer(this.#entry.id)
    return layer && this.isField(layer) && this.run.visibleScreenOf(layer) ? layer : null
  }

  #typeOf(layer: Layer) {
    return layer.get('prototypeTextInput')?.type ?? 'TEXT'
  }

  // ---------------------------------------------------------------- focus

  /**
   * Handles a click. A click on a field, or on a frame that contains just one, starts typing there. Any other click
   * ends typing.
   */
  handleClick(layers: readonly Layer[], _at: Vector): boolean {
    const field = this.#fieldAt(layers)
    if (field) this.#startTyping(field)
    else this.endTyping()
    return field !== null
  }

  #fieldAt(layers: readonly Layer[]): Layer | null {
    for (const layer of layers) {
      if (this.isField(layer)) return layer
      if (hasTrigger(layer, CLICK)) return null
      const isDesign = this.run.visibleScreens.some(({ node }) => node === layer)
      if (isDesign || !isFrame(visibleKindOf(layer))) continue
      const [field, more] = this.#fieldsIn(layer)
      if (field && !more) return field
    }
    return null
  }

  #fieldsIn(layer: Layer): Layer[] {
    if (this.isField(layer)) return [layer]
    return layer.children.flatMap((child) => (child.get('visible') ? this.#fieldsIn(child) : []))
  }

  #startTyping(layer: Layer) {
    if (this.#entry?.id === layer.id) return
    this.endTyping()
    const text = this.#typedTextOf(layer)
    const variable = textVariableOf(layer)
    this.#entry = { id: layer.id, text, from: 0, to: text.length, composing: false, variable }
    this.run.keys.forgetPressedKeys()
    this.run.changed()
  }

  endTyping() {
    const entry = this.#entry
    if (!entry) return
    this.#entry = null
    this.run.runChanges.revertChangesWhere(({ key }) => key === typingKeyOf(entry.id))
    this.run.changed()
  }

  /** Ends typing if the field is no longer visible. */
  endTypingIfHidden() {
    if (this.#entry && !this.#layer) this.endTyping()
  }

  /** Handles a key press while typing. Returns true if the prototype must ignore the key. */
  handleKey(keyCode: number): boolean {
    const layer = this.#layer
    if (!layer) return false
    if (keyCode === TAB) return false
    if (keyCode === ESCAPE || (keyCode === ENTER && this.#typeOf(layer) !== 'MULTI_LINE')) this.endTyping()
    return keyCode !== ENTER
  }

  /**
   * Moves the focus to the next or previous text field of the topmost screen or overlay. Returns false if no field had
   * the focus before and none has it now.
   */
  focusAdjacentField(direction: 1 | -1): boolean {
    const top = this.run.visibleScreens.at(-1)
    const fields = top ? interactiveLayersOf(top.node).fields.filter((layer) => this.isField(layer)) : []
    const at = fields.findIndex(({ id }) => id === this.#entry?.id)
    const next = fields[at < 0 ? (direction > 0 ? 0 : fields.length - 1) : at + direction]
    const was = this.#entry !== null
    if (next) this.#startTyping(next)
    else this.endTyping()
    return was || !!next
  }

  // ---------------------------------------------------------------- text

  /** Returns the text typed into a field so far. The text in the design is only a placeholder. */
  #typedTextOf(layer: Layer): string {
    const design = this.run.visibleScreenOf(layer)
    const kept = design && screenStateOf(this.run.state, design.id).texts[layer.id]
    return this.#passwords.get(layer.id)?.text ?? kept ?? ''
  }

  setTypedText(text: string, selectionStart: number, selectionEnd: number, isComposing: boolean): string {
    const layer = this.#layer
    const entry = this.#entry
    if (!layer || !entry) return ''
    const taken = this.#acceptedTextOf(layer, text, selectionEnd)
    const end = taken.length
    Object.assign(entry, {
      text: taken,
      from: Math.min(selectionStart, end),
      to: Math.min(selectionEnd, end),
      composing: isComposing,
    })
    if (taken !== this.#typedTextOf(layer)) this.setFieldText(layer, taken)
    this.run.changed()
    return taken
  }

  #acceptedTextOf(layer: Layer, text: string, caret: number): string {
    const type = this.#typeOf(layer)
    let taken = type === 'MULTI_LINE' ? text : text.replace(/[\r\n\u2028]/g, '')
    if (type === 'NUMBER') taken = taken.replace(NOT_OF_NUMBERS, '')
    const most = layer.get('prototypeTextInput')?.maxLength ?? 0
    const letters = [...splitGraphemes(taken)].map(({ segment }) => segment)
    const over = letters.length - most
    if (!most || over <= 0) return taken
    // if the text is too long, remove characters that were just inserted, not those after the caret
    const end = [...splitGraphemes(taken.slice(0, caret))].length
    const from = Math.max(0, end - over)
    return [...letters.slice(0, from), ...letters.slice(end)].slice(0, most).join('')
  }

  /** Shows the typed text in the field and sets the variable that it is bound to, so that conditions can read it. */
  setFieldText(layer: Layer, text: string) {
    const { run } = this
    const design = run.visibleScreenOf(layer)
    if (!design) return
    const { texts } = screenStateOf(run.state, design.id)
    const isPassword = this.#typeOf(layer) === 'PASSWORD'
    if (isPassword) this.#passwords.set(layer.id, { text, design: design.id })
    else if (text) texts[layer.id] = text
    else delete texts[layer.id]
    const id = this.#entry?.id === layer.id ? this.#entry.variable : textVariableOf(layer)
    const registry = assetRegistryOf(run.it.doc)
    const variable = id ? registry.variable(id) : undefined
    if (variable && isPassword) registry.passwordVariables.add(variable.id)
    if (variable?.type === 'STRING') return setVariable(run, variable, text)
    if (variable?.type === 'FLOAT') {
      const number = Number(text.replace(',', '.'))
      if (text.trim() && Number.isFinite(number)) setVariable(run, variable, number)
      if (this.#entry?.id === layer.id) this.#showNumberAsTyped(layer, design.id, text)
      return
    }
    const key = `text ${layer.id}`
    // show the placeholder again when the field is empty
    if (!text) return run.runChanges.revertChangesWhere((tag) => tag.key === key)
    const characters = isPassword ? maskPassword(text) : text
    run.runChanges.write({ what: 'text', design: design.id, key }, (write) => {
      write.setVisibleFields(layer, completeTextFields(run.it.doc, layer, { textData: { characters } }))
    })
  }

  /** Shows a number as it was typed until typing ends. The variable's value would turn "1." into "1" at once. */
  #showNumberAsTyped(layer: Layer, design: string, characters: string) {
    const { run } = this
    const parameterConsumptionMap = updatedVariableBindings(fieldsWithBindings(layer), 'TEXT_DATA', null)
    run.runChanges.write({ what: 'text', design, key: typingKeyOf(layer.id) }, (write) => {
      write.setVisibleFields(layer, { parameterConsumptionMap })
      write.setVisibleFields(layer, completeTextFields(run.it.doc, layer, { textData: { characters } }))
    })
  }

  forgetPasswordsOf(design: string) {
    for (const [id, each] of this.#passwords) if (each.design === design) this.#passwords.delete(id)
  }

  // ---------------------------------------------------------------- selection and caret

  /** The selected areas, or the caret if nothing is selected, in the field's own coordinates. */
  get selectionGeometry(): {
    layer: Layer
    boxes: readonly Box[]
    caret: { x: number; y: number; height: number }
  } | null {
    const layer = this.#layer
    const entry = this.#entry
    if (!layer || !entry) return null
    const layout = textLayoutOf(layer)
    const shown = layer.get('textData')?.characters ?? ''
    // a password shows one dot per visible character, which may consist of several code units
    const place = (index: number) =>
      this.#typeOf(layer) === 'PASSWORD' ? [...splitGraphemes(entry.text.slice(0, index))].length : index
    const isEmpty = entry.text === ''
    const [from, to] = isEmpty ? [0, 0] : [place(entry.from), place(entry.to)]
    const caret = caretPositionAt(layout, shown, Math.min(to, shown.length))
    return {
      layer,
      boxes: from === to ? [] : textRangeBoxes(layout, shown, Math.min(from, to), Math.max(from, to)),
      caret: { x: caret.x, y: caret.top, height: caret.height },
    }
  }

  get focusedField(): PresentField | null {
    const { selectionGeometry, run } = this
    const entry = this.#entry
    if (!selectionGeometry || !entry) return null
    const { layer, caret } = selectionGeometry
    const { scale } = run.area
    const { x, y } = run.canvasPositionOf(layer)
    const { size } = layer.laid
    const round = (value: number) => Math.round(value * 100) / 100
    return {
      id: layer.id,
      type: this.#typeOf(layer),
      text: entry.text,
      from: entry.from,
      to: entry.to,
      maxLength: layer.get('prototypeTextInput')?.maxLength ?? 0,
      box: [round(x), round(y), round(size.x * scale), round(size.y * scale)],
      caret: [round(x + caret.x * scale), round(y + caret.y * scale), round(caret.height * scale)],
    }
  }
}

const textVariableOf = (layer: Layer) => boundVariableIds(fieldsWithBindings(layer)).get('TEXT_DATA')
const typingKeyOf = (id: string) => `typed ${id}`

const fieldsWithBindings = (layer: Layer) => ({
  parameterConsumptionMap: layer.get('parameterConsumptionMap'),
})
