import type { WrittenFields } from '../../../../../../engine/index.ts'
import type { TextData } from '../../../../../shared/schema/index.ts'
import { replaceTextRange, replaceWholeText } from '../../../../../shared/text/edit-text.ts'
import { EngineBusy } from '../../../agents/turns/turns.ts'
import type { EditorController } from '../../../controller/controller.ts'
import type { LayerInfo } from '../reading/layers.ts'
import {
  captureOriginalText,
  type OriginalText,
  restoreText,
  type TextOriginalsStore,
} from './restore-after-crash.ts'

/** How often texts are written to their layers while they are arriving, in ms. */
const WRITE_INTERVAL_MS = 120

export interface TextTarget {
  layer: LayerInfo
  /** The characters to replace. */
  text: string
  /** The position of these characters, if they are only a part of the layer's text. */
  range?: readonly [start: number, end: number]
}

/**
 * Runs a function that writes to the document. All its writes form one undo step. Writes with `aside` create no undo
 * step.
 */
export type WriteStep = (write: () => void, aside?: boolean) => void

const replaceCharacters = (old: TextData, characters: string, range?: TextTarget['range']): TextData =>
  range ? replaceTextRange(old, range[0], range[1], characters) : replaceWholeText(old, characters)

/** Writes texts to their layers while the model's answer is still arriving. */
export class TextStream {
  isCrossed = false
  #isOver = false
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #pending = new Map<string, string>()
  readonly #final = new Map<string, string>()
  readonly #written = new Map<string, string>()
  readonly #originals = new Map<string, OriginalText>()
  /** The complete text of each layer after the last write. */
  readonly #textsAfterWrite = new Map<string, string>()
  /** Layers whose text a user has changed while the response was arriving. These texts aren't overwritten. */
  readonly #lost = new Set<string>()

  constructor(
    private readonly ed: Pick<EditorController, 'engine'>,
    private readonly write: WriteStep,
    private readonly targets: ReadonlyMap<string, TextTarget>,
    private readonly unfinished?: TextOriginalsStore,
  ) {}

  /** Adds the texts that have arrived so far. They are written a little later. The last text may be incomplete. */
  update(textsById: ReadonlyMap<string, string>): void {
    for (const [id, value] of textsById)
      if (!this.#final.has(id) && this.#written.get(id) !== value) this.#pending.set(id, value)
    this.#schedule()
  }

  /** Adds complete texts, which won't change any more. They are written a little later. */
  queueFinalTexts(textsById: ReadonlyMap<string, string>): void {
    for (const [id, value] of textsById) {
      this.#final.set(id, value)
      this.#pending.set(id, value)
    }
    this.#schedule()
  }

  #schedule() {
    if (this.#pending.size === 0 || this.#isOver) return
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      // if the user has changed the document, write nothing more here; if the answer gets complete,
      // `finishAndCountChanges` writes all texts at once
      if (this.isCrossed) return
      try {
        this.#flush()
      } catch (error) {
        // the engine is busy, so try again later; `finishAndCountChanges` reports all other errors
        if (error instanceof EngineBusy) this.#schedule()
      }
    }, WRITE_INTERVAL_MS)
  }

  end(): void {
    this.#isOver = true
    clearTimeout(this.#timer)
    this.#pending.clear()
  }

  #read(id: string): TextData | null {
    const node = this.ed.engine.readNode(id, { fields: ['textData'] })
    return node && ((node.textData ?? {}) as TextData)
  }

  /** Writes the texts that have arrived since the last write. */
  #flush() {
    if (this.#pending.size === 0) return
    const values = new Map(this.#pending)
    const said = new Map<string, string>()
    this.write(() => {
      for (const [id, value] of values) {
        const target = this.targets.get(id)
        const now = target && !this.#lost.has(id) && this.#read(id)
        if (!now) continue
        if ((now.characters ?? '') !== (this.#textsAfterWrite.get(id) ?? target.layer.text)) {
          this.#lost.add(id)
          continue
        }
        const original =
          this.#originals.get(id) ?? captureOriginalText(this.ed, id, now, target.layer.autoRename === true)
        this.#originals.set(id, original)
        const textData = replaceCharacters(target.range ? original.was : now, value, target.range)
        this.ed.engine.setProps([id], { textData } as WrittenFields)
        said.set(id, textData.characters ?? '')
      }
    })
    for (const [id, now] of said) {
      this.#textsAfterWrite.set(id, now)
      this.unfinished?.addOriginal(id, { ...this.#originals.get(id)!, now })
    }
    this.unfinished?.saveOriginals()
    for (const [id, value] of values) {
      this.#written.set(id, value)
      if (this.#pending.get(id) === value) this.#pending.delete(id)
    }
  }

  finishAndCountChanges(): number {
    if (this.isCrossed && this.#originals.size > 0) {
      // restore the original texts first, so that undo never leads back to an incomplete text
      this.#restoreTexts()
      for (const [id, { was }] of this.#originals) this.#textsAfterWrite.set(id, was.characters ?? '')
      for (const [id, value] of this.#final) this.#pending.set(id, value)
    }
    this.#flush()
    this.end()
    this.unfinished?.clearOriginals()
    return [...this.#final].filter(([id, value]) => {
      const target = this.targets.get(id)
      return target && this.#textsAfterWrite.has(id) && !this.#lost.has(id) && value !== target.text
    }).length
  }

  /** Restores the layers' original texts, except for texts that a user has changed since then. */
  #restoreTexts() {
    for (const [id, said] of this.#textsAfterWrite)
      if (this.#read(id)?.characters !== said) this.#lost.add(id)
    const own = [...this.#originals].filter(([id]) => !this.#lost.has(id))
    if (own.length > 0)
      this.write(() => {
        for (const [id, original] of own) restoreText(this.ed, id, original)
      }, this.isCrossed)
  }

  /**
   * Restores the original texts after a cancellation or an error. Never throws: texts that can't be restored now are
   * restored when the file is opened again.
   */
  restore(): void {
    try {
      this.#restoreTexts()
      this.unfinished?.clearOriginals()
    } catch (error) {
      console.warn('ai: texts weren’t put back', error)
    }
  }
}
