import type { EditorBridge } from '../../../../shared/bridge.ts'
import { keepRecord, keptRecord } from '../../../kept.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pref } from '../../controller/preferences.ts'
import { perFile } from '../../per-file.ts'
import { editorBridge } from '../../route/adoption.ts'
import { wordsOf } from './words.ts'

/** Nobody types on for so long, in ms. */
const DELAY = 400
const KEPT = 'mirelo-spelling'

/** The words that a person has added, on this machine. */
function learnt(): Set<string> {
  const { words } = keptRecord(KEPT)
  return new Set(Array.isArray(words) ? words.filter((word) => typeof word === 'string') : [])
}

/** Absent in a plain browser. */
export const spellChecker = (): EditorBridge['spelling'] | undefined => editorBridge()?.spelling

/** Keeps the marks under misspelt words of the text that is being edited. */
class Spelling {
  #due: ReturnType<typeof setTimeout> | undefined
  /** The text being edited, or whether marks were wanted when it was last checked. */
  #ref: string | null = null
  #on: boolean
  readonly #offs: (() => void)[]

  constructor(private readonly ed: EditorController) {
    this.#on = this.#wanted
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
        if (this.#on === this.#wanted) return
        this.#on = this.#wanted
        this.check(0)
      }),
    ]
  }

  dispose(): void {
    clearTimeout(this.#due)
    for (const off of this.#offs) off()
  }

  get #wanted(): boolean {
    return pref(this.ed.ui.get(), 'spellCheck')
  }

  /** Marks anew once the hands rest. */
  check(delay = DELAY): void {
    clearTimeout(this.#due)
    this.#due = setTimeout(() => void this.#mark(), delay)
  }

  learn(word: string): void {
    keepRecord(KEPT, { words: [...learnt().add(word)] })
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
    // what an input method composes is no word yet
    if (text === undefined || this.ed.engine.textEdit?.composing) return
    const checker = spellChecker()
    const ranges = checker && this.#wanted ? await misspelledRanges(text, checker) : []
    // whoever typed on has asked for another check
    if (ref === this.#ref && text === this.#text()) this.ed.engine.command('SET_SPELLING_MARKS', { ranges })
  }
}

async function misspelledRanges(
  text: string,
  checker: EditorBridge['spelling'],
): Promise<[from: number, to: number][]> {
  const known = learnt()
  const words = wordsOf(text).filter(({ word }) => !known.has(word))
  // asked for no words, it reads its dictionaries
  const wrong = await checker.misspelled(words.map(({ word }) => word))
  return words.filter((_, i) => wrong[i]).map(({ from, to }) => [from, to])
}

export const spellingOf = perFile((ed: EditorController) => new Spelling(ed))
