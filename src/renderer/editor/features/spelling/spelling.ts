import type { EditorBridge } from '../../../../shared/bridge.ts'
import { readDeviceObject, writeDeviceObject } from '../../../device-storage.ts'
import type { EditorController } from '../../controller/controller.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import { perFileService } from '../../file-services.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { checkableWordsOf } from './words.ts'

/** Time in ms to wait after the last change, so that words aren't checked while the user is typing them. */
const CHECK_DELAY_MS = 400
const STORAGE_KEY = 'mirelo-spelling'

/** Returns the words that the user has added to the dictionary on this device. */
function readLearntWords(): Set<string> {
  const { words } = readDeviceObject(STORAGE_KEY)
  return new Set(Array.isArray(words) ? words.filter((word) => typeof word === 'string') : [])
}

/** The desktop app's spell checker. Undefined in the web app, which has no access to it. */
export const desktopSpellChecker = (): EditorBridge['spelling'] | undefined => editorBridge()?.spelling

/** Marks misspelt words in the text that the user is editing. */
class SpellingMarks {
  #due: ReturnType<typeof setTimeout> | undefined
  /** Id of the text layer that is being edited, or null. */
  #ref: string | null = null
  /** Whether the spell check was turned on when the text was last checked. */
  #on: boolean
  readonly #offs: (() => void)[]

  constructor(private readonly ed: EditorController) {
    this.#on = this.#isEnabled
    this.#offs = [
      ed.engine.on('TEXT_EDIT', ({ active, ref }) => {
        const begins = active && ref !== this.#ref
        this.#ref = active ? ref : null
        if (begins) this.check()
      }),
      ed.engine.onAny(({ type }) => {
        if (this.#ref && (type === 'DOCUMENT_CHANGED' || type === 'PEER_CHANGED')) this.check()
      }),
      ed.ui.subscribe(() => {
        if (this.#on === this.#isEnabled) return
        this.#on = this.#isEnabled
        this.check(0)
      }),
    ]
  }

  dispose(): void {
    clearTimeout(this.#due)
    for (const off of this.#offs) off()
  }

  get #isEnabled(): boolean {
    return preferenceValue(this.ed.ui.get(), 'spellCheck')
  }

  /** Checks the text after a delay. Each further call starts the delay again. */
  check(delay = CHECK_DELAY_MS): void {
    clearTimeout(this.#due)
    this.#due = setTimeout(() => void this.#mark(), delay)
  }

  addToDictionary(word: string): void {
    writeDeviceObject(STORAGE_KEY, { words: [...readLearntWords().add(word)] })
    this.check(0)
  }

  #text(): string | undefined {
    const { engine } = this.ed
    if (engine.destroyed || !engine.textEdit?.active) return undefined
    return engine.readNode(engine.textEdit.ref, { fields: ['textData'] })?.textData?.characters
  }

  async #mark(): Promise<void> {
    const ref = this.#ref
    const text = this.#text()
    // text that is still being composed with an input method isn't a word yet
    if (text === undefined || this.ed.engine.textEdit?.composing) return
    const checker = desktopSpellChecker()
    const ranges = checker && this.#isEnabled ? await findMisspelledRanges(text, checker) : []
    // if the text has changed in the meantime, another check is already scheduled
    if (ref === this.#ref && text === this.#text()) this.ed.engine.command('SET_SPELLING_MARKS', { ranges })
  }
}

async function findMisspelledRanges(
  text: string,
  checker: EditorBridge['spelling'],
): Promise<[from: number, to: number][]> {
  const known = readLearntWords()
  const words = checkableWordsOf(text).filter(({ word }) => !known.has(word))
  // also call this without any words, so that the checker loads its dictionaries before they are needed
  const wrong = await checker.misspelled(words.map(({ word }) => word))
  return words.filter((_, i) => wrong[i]).map(({ from, to }) => [from, to])
}

export const spellingMarksOf = perFileService((ed: EditorController) => new SpellingMarks(ed))
