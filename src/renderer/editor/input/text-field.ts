import { type Engine, type EngineEvent, KEY_HANDLED, OK } from '../../../../engine/index.ts'
import { plainText } from '../../../shared/clipboard/plain-text.ts'
import { isSpreadsheetHtml } from '../../../shared/clipboard/table.ts'
import { modifiersOf } from './keys.ts'
import { refusesLength } from './long-text.ts'

export interface TextFieldOptions {
  /** A key the engine left; true when it was taken. */
  onTextKey?(event: KeyboardEvent): boolean
  /** Pasted plain text; true when it was taken. */
  onTextPaste?(text: string): boolean
  /** The open file: words pasted elsewhere can't take all of their look along. */
  fileKey?(): string | null
}

/** Beside the plain text, for this application alone. */
const WORDS_TYPE = 'application/x-mirelo-words'

/** Any page can put something on the clipboard under that name. */
function wordsIn(copied: string) {
  try {
    return JSON.parse(copied)
  } catch {
    return null
  }
}

/**
 * The hidden field that stands at the engine's caret while text is edited, so that typing, input methods and the
 * clipboard work as in any field. Its own editing never acts: keys and text go to the engine.
 */
export class CanvasTextField {
  readonly element: HTMLTextAreaElement
  #composing = false

  constructor(
    readonly engine: Engine,
    readonly options: TextFieldOptions,
  ) {
    const field = document.createElement('textarea')
    field.setAttribute('aria-label', 'Text')
    field.setAttribute('data-canvas-text', '')
    field.setAttribute('autocomplete', 'off')
    field.setAttribute('autocorrect', 'off')
    field.setAttribute('autocapitalize', 'off')
    field.spellcheck = false
    Object.assign(field.style, {
      position: 'fixed',
      width: '1px',
      padding: '0',
      border: '0',
      margin: '0',
      outline: 'none',
      resize: 'none',
      overflow: 'hidden',
      opacity: '0',
      // unseen, it would blink all the same
      caretColor: 'transparent',
      pointerEvents: 'none',
      whiteSpace: 'pre',
      fontSize: '12px',
      zIndex: '0',
    })
    this.element = field
    field.addEventListener('keydown', (event) => this.#key(event))
    field.addEventListener('keyup', (event) => {
      if (engine.key('up', event.code, event.key, modifiersOf(event)) & KEY_HANDLED) event.preventDefault()
    })
    field.addEventListener('beforeinput', (event) => this.#input(event))
    field.addEventListener('compositionstart', () => {
      this.#composing = true
    })
    field.addEventListener('compositionupdate', ({ data }) =>
      engine.textComposition(data, data.length, data.length),
    )
    field.addEventListener('compositionend', ({ data }) => {
      this.#composing = false
      engine.textCompositionEnd(data)
      field.value = ''
    })
    field.addEventListener('copy', (event) => this.#copy(event))
    field.addEventListener('cut', (event) => {
      this.#copy(event)
      engine.textInput('')
    })
    field.addEventListener('paste', (event) => this.#paste(event))
    document.body.append(field)
  }

  /** Puts the field where the caret is, for the windows of input methods. */
  place(event: EngineEvent<'TEXT_EDIT'>, canvas: HTMLCanvasElement) {
    const caret = event.caretRectCss ?? { x: 0, y: 0, height: 1 }
    const box = canvas.getBoundingClientRect()
    this.element.style.left = `${Math.round(box.left + caret.x)}px`
    this.element.style.top = `${Math.round(box.top + caret.y)}px`
    this.element.style.height = `${Math.max(1, Math.round(caret.height))}px`
    this.focus()
  }

  get focused() {
    return document.activeElement === this.element
  }

  focus() {
    if (!this.focused) this.element.focus({ preventScroll: true })
  }

  remove() {
    this.element.remove()
  }

  #key(event: KeyboardEvent) {
    if (event.isComposing || this.#composing || event.keyCode === 229) return
    const used =
      this.engine.key('down', event.code, event.key, modifiersOf(event), event.repeat) & KEY_HANDLED
    if (!used && !this.options.onTextKey?.(event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  #input(event: InputEvent) {
    if (event.isComposing || event.inputType === 'insertCompositionText') return
    event.preventDefault()
    if (event.inputType !== 'insertText' && event.inputType !== 'insertReplacementText') return
    const text = event.data ?? event.dataTransfer?.getData('text/plain') ?? ''
    if (text) this.engine.textInput(text)
  }

  #copy(event: ClipboardEvent) {
    event.stopPropagation()
    const text = this.engine.textSelection()
    // a bare caret leaves the clipboard as it is
    if (!text) return
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
    const words = this.engine.copiedWords()
    const file = this.options.fileKey?.() ?? null
    if (words) event.clipboardData?.setData(WORDS_TYPE, JSON.stringify({ ...words, file }))
  }

  #paste(event: ClipboardEvent) {
    event.preventDefault()
    event.stopPropagation()
    const data = event.clipboardData
    const text = plainText(data?.getData('text/plain') ?? '')
    if (!data || !text || refusesLength(text) || this.options.onTextPaste?.(text)) return
    if (this.#pasteWords(data.getData(WORDS_TYPE), text)) return
    // a cell's text ends its row
    this.engine.textInput(isSpreadsheetHtml(data.getData('text/html')) ? text.replace(/\n$/, '') : text)
  }

  #pasteWords(copied: string, text: string): boolean {
    const { file, ref, textData } = wordsIn(copied) ?? {}
    // another program may have changed the text alone
    if (!textData || plainText(String(textData.characters)) !== text) return false
    const isHere = file === (this.options.fileKey?.() ?? null)
    return this.engine.pasteWords({ ref: isHere ? ref : null, textData }) === OK
  }
}
