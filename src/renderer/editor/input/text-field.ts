import { type Engine, type EngineEvent, KEY_HANDLED, OK } from '../../../../engine/index.ts'
import { normalizePastedText } from '../../../shared/clipboard/normalize-text.ts'
import { isSpreadsheetHtml } from '../../../shared/clipboard/table.ts'
import { modifierFlagsOf } from './keys.ts'
import { warnIfTextTooLong } from './long-text.ts'

export interface TextFieldOptions {
  /** Called for keys that the engine doesn't handle. Returns true if the key was used. */
  onTextKey?(event: KeyboardEvent): boolean
  /**
   * Called before plain text is pasted. Returns true if the text was used in another way, for example to add a link to
   * the selected text.
   */
  onTextPaste?(text: string): boolean
  /**
   * Returns the key of the open file. It is copied along with formatted text, because text from another file can't keep
   * all of its formatting.
   */
  fileKey?(): string | null
}

/** The clipboard type for copied text with its formatting. Other applications ignore it and use the plain text. */
const FORMATTED_TEXT_TYPE = 'application/x-mirelo-words'

/**
 * Parses copied text with its formatting. Returns null if it is invalid, because any web page can put such data on the
 * clipboard.
 */
function parseJsonOrNull(json: string) {
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}

/**
 * A hidden text field at the caret of the text that is being edited on the canvas. Typing, input methods and the
 * clipboard then work as in any other field. The field itself never changes: it passes keys and text to the engine.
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
      // A blinking caret would make the browser draw new frames, although the field is invisible.
      caretColor: 'transparent',
      pointerEvents: 'none',
      whiteSpace: 'pre',
      fontSize: '12px',
      zIndex: '0',
    })
    this.element = field
    field.addEventListener('keydown', (event) => this.#key(event))
    field.addEventListener('keyup', (event) => {
      if (engine.key('up', event.code, event.key, modifierFlagsOf(event)) & KEY_HANDLED)
        event.preventDefault()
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
    field.addEventListener('paste', (event) => this.#onPaste(event))
    document.body.append(field)
  }

  /** Moves the field to the caret and focuses it. Input methods then open their windows at the caret. */
  moveToCaretAndFocus(event: EngineEvent<'TEXT_EDIT'>, canvas: HTMLCanvasElement) {
    const caret = event.caretRectCss ?? { x: 0, y: 0, height: 1 }
    const box = canvas.getBoundingClientRect()
    this.element.style.left = `${Math.round(box.left + caret.x)}px`
    this.element.style.top = `${Math.round(box.top + caret.y)}px`
    this.element.style.height = `${Math.max(1, Math.round(caret.height))}px`
    this.focus()
  }

  get isFocused() {
    return document.activeElement === this.element
  }

  focus() {
    if (!this.isFocused) this.element.focus({ preventScroll: true })
  }

  remove() {
    this.element.remove()
  }

  #key(event: KeyboardEvent) {
    if (event.isComposing || this.#composing || event.keyCode === 229) return
    const used =
      this.engine.key('down', event.code, event.key, modifierFlagsOf(event), event.repeat) & KEY_HANDLED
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
    // If no text is selected, leave the clipboard as it is.
    if (!text) return
    event.preventDefault()
    event.clipboardData?.setData('text/plain', text)
    const words = this.engine.copiedWords()
    const file = this.options.fileKey?.() ?? null
    if (words) event.clipboardData?.setData(FORMATTED_TEXT_TYPE, JSON.stringify({ ...words, file }))
  }

  #onPaste(event: ClipboardEvent) {
    event.preventDefault()
    event.stopPropagation()
    const data = event.clipboardData
    const text = normalizePastedText(data?.getData('text/plain') ?? '')
    if (!data || !text || warnIfTextTooLong(text) || this.options.onTextPaste?.(text)) return
    if (this.#pasteFormattedText(data.getData(FORMATTED_TEXT_TYPE), text)) return
    // The text of a copied spreadsheet cell ends with a line break, which isn't part of its content.
    this.engine.textInput(isSpreadsheetHtml(data.getData('text/html')) ? text.replace(/\n$/, '') : text)
  }

  #pasteFormattedText(copied: string, text: string): boolean {
    const { file, ref, textData } = parseJsonOrNull(copied) ?? {}
    // Ignore the copied formatting if its text differs from the plain text. Another application may have changed only
    // the plain text on the clipboard.
    if (!textData || normalizePastedText(String(textData.characters)) !== text) return false
    const isHere = file === (this.options.fileKey?.() ?? null)
    return this.engine.pasteWords({ ref: isHere ? ref : null, textData }) === OK
  }
}
