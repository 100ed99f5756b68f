import type { WrittenFields } from '../../../../../../engine/index.ts'
import { isInner } from '../../../../../shared/document/kinds.ts'
import { isObject } from '../../../../../shared/json.ts'
import type { TextData } from '../../../../../shared/schema/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import { sameData } from '../../../controller/canvas-facades.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** What an answer has replaced so far. */
interface Replaced {
  was: TextData
  /** Its name follows its words. */
  follows: boolean
  /** What stands there in the meantime: whoever finds other words lets them be. */
  now: string
}

type Kept = Pick<EditorController['source'], 'setUiState'>
type Writes = Pick<EditorController, 'engine'>

const textOf = ({ engine }: Writes, id: string) =>
  engine.readNode(id, { fields: ['textData'] })?.textData as TextData | undefined

/** A text as it was before; of an instance it goes by its component again, unless it said something of its own. */
export function putBackText(ed: Writes, id: string, { was, follows }: Pick<Replaced, 'was' | 'follows'>) {
  const { engine } = ed
  if (isInner(id)) {
    engine.setProps([id], { textData: null, ...(follows && { name: null }) })
    if (sameData(textOf(ed, id) ?? {}, was)) return
  }
  engine.setProps([id], { textData: was } as WrittenFields)
}

/** Kept beside the file while an answer comes, so that a crash leaves no half sentence in it. */
export class Unfinished {
  readonly #texts: Record<string, Replaced> = {}

  constructor(private readonly source: Kept) {}

  note(id: string, text: Replaced): void {
    // a picture within the letters can't be kept as text
    if (sameData(JSON.parse(JSON.stringify(text.was)), text.was)) this.#texts[id] = text
  }

  keep(): void {
    this.source.setUiState?.({ unfinishedTexts: { ...this.#texts } }, { now: true })
  }

  over(): void {
    if (Object.keys(this.#texts).length > 0)
      this.source.setUiState?.({ unfinishedTexts: null }, { now: true })
  }
}

/** Takes back what an answer had begun when the application ended without a word. */
export function putBackUnfinished(ed: EditorController): void {
  const kept = ed.source.uiState?.unfinishedTexts
  if (!isObject(kept) || ed.ui.get().viewOnly) return
  const texts = Object.entries(kept as Record<string, Replaced>).filter(
    ([id, { was, now }]) => isObject(was) && textOf(ed, id)?.characters === now,
  )
  try {
    if (texts.length > 0)
      agentsOf(ed).turns.putBack('AI', () => {
        for (const [id, text] of texts) putBackText(ed, id, text)
      })
  } catch (error) {
    // the next opening tries again
    return console.warn('ai: texts weren’t put back', error)
  }
  ed.source.setUiState?.({ unfinishedTexts: null }, { now: true })
}
