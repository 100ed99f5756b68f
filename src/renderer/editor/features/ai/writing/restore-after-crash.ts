import type { NodeRecord, WrittenFields } from '../../../../../../engine/index.ts'
import { isIdInsideInstance } from '../../../../../shared/document/layer-kinds.ts'
import { isObject } from '../../../../../shared/json.ts'
import type { TextData } from '../../../../../shared/schema/index.ts'
import { agentsOf } from '../../../agents/index.ts'
import { isEquivalentEngineValue } from '../../../controller/canvas-facades.ts'
import type { EditorController } from '../../../controller/controller.ts'

type Binding = NonNullable<NonNullable<NodeRecord['parameterConsumptionMap']>['entries']>[number]

export interface OriginalText {
  was: TextData
  /** Whether the layer's name follows its characters. */
  follows: boolean
  /** The binding to a variable that provided the text. Writing a text removes the binding. */
  binding?: Binding
}

/**
 * A text that an unfinished answer has replaced. `now` is the text written so far. If the layer contains another text,
 * a user has changed it, and the original isn't restored.
 */
interface ReplacedText extends OriginalText {
  now: string
}
interface ReplacedName {
  was: { name: string; autoRename?: boolean }
  now: string
}

type WithUiState = Pick<EditorController['source'], 'setUiState'>
type WithEngine = Pick<EditorController, 'engine'>

const textDataOf = ({ engine }: WithEngine, id: string) =>
  engine.readNode(id, { fields: ['textData'] })?.textData as TextData | undefined

const bindingsOf = ({ engine }: WithEngine, id: string) =>
  engine.readNode(id, { fields: ['parameterConsumptionMap'] })?.parameterConsumptionMap?.entries ?? []
const isTextBinding = ({ variableField }: Binding) => variableField === 'TEXT_DATA'

export const captureOriginalText = (
  ed: WithEngine,
  id: string,
  textData: TextData,
  nameFollowsText: boolean,
): OriginalText => {
  const binding = bindingsOf(ed, id).find(isTextBinding)
  return { was: textData, follows: nameFollowsText, ...(binding && { binding }) }
}

/**
 * Restores the original text of a layer. In an instance, the override is removed so that the text follows its component
 * again, unless the text already differed before.
 */
export function restoreText(ed: WithEngine, id: string, { was, follows, binding }: OriginalText) {
  const { engine } = ed
  const entries = binding && [...bindingsOf(ed, id).filter((each) => !isTextBinding(each)), binding]
  if (isIdInsideInstance(id)) {
    engine.setProps([id], {
      textData: null,
      ...(follows && { name: null }),
      ...(binding && { parameterConsumptionMap: null }),
    })
    const isBound = !entries || isEquivalentEngineValue(bindingsOf(ed, id), entries)
    if (isBound && isEquivalentEngineValue(textDataOf(ed, id) ?? {}, was)) return
  }
  engine.setProps([id], {
    textData: was,
    ...(entries && { parameterConsumptionMap: { entries } }),
  } as WrittenFields)
}

type Entry = ReplacedText | ReplacedName

/**
 * Saves the original values next to the document while an answer is arriving. If the application crashes, they can be
 * restored when the file is opened again.
 */
class OriginalsStore<Replaced extends Entry> {
  readonly #replaced: Record<string, Replaced> = {}

  constructor(
    private readonly source: WithUiState,
    private readonly key: 'unfinishedTexts' | 'unfinishedNames',
  ) {}

  addOriginal(id: string, replaced: Replaced): void {
    // leave out texts with binary data, because JSON can't store it
    if (isEquivalentEngineValue(JSON.parse(JSON.stringify(replaced.was)), replaced.was))
      this.#replaced[id] = replaced
  }

  saveOriginals(): void {
    this.source.setUiState?.({ [this.key]: { ...this.#replaced } }, { now: true })
  }

  clearOriginals(): void {
    if (Object.keys(this.#replaced).length > 0) this.source.setUiState?.({ [this.key]: null }, { now: true })
  }
}

export type TextOriginalsStore = OriginalsStore<ReplacedText>
export type NameOriginalsStore = OriginalsStore<ReplacedName>
export const createTextOriginalsStore = (source: WithUiState): TextOriginalsStore =>
  new OriginalsStore(source, 'unfinishedTexts')
export const createNameOriginalsStore = (source: WithUiState): NameOriginalsStore =>
  new OriginalsStore(source, 'unfinishedNames')

/** Restores texts and names that were left incomplete when the application crashed during an AI action. */
export function revertUnfinishedEdits(ed: EditorController): void {
  const { uiState } = ed.source
  if (ed.ui.get().viewOnly) return
  const kept = <Replaced extends Entry>(key: string, now: (id: string) => string | undefined) =>
    Object.entries((isObject(uiState?.[key]) ? uiState[key] : {}) as Record<string, Replaced>).filter(
      ([id, replaced]) => isObject(replaced.was) && now(id) === replaced.now,
    )
  const nameOf = (id: string) => ed.engine.readNode(id, { fields: ['name'] })?.name
  const texts = kept<ReplacedText>('unfinishedTexts', (id) => textDataOf(ed, id)?.characters)
  const names = kept<ReplacedName>('unfinishedNames', nameOf)
  try {
    if (texts.length + names.length > 0)
      agentsOf(ed).turns.discardAction('AI', () => {
        for (const [id, text] of texts) restoreText(ed, id, text)
        ed.engine.setEach(names.map(([id, { was }]) => ({ refs: [id], fields: was })))
      })
  } catch (error) {
    // keep the saved values, so that they are restored when the file is opened the next time
    return console.warn('ai: what wasn’t finished wasn’t put back', error)
  }
  if (uiState?.unfinishedTexts || uiState?.unfinishedNames)
    ed.source.setUiState?.({ unfinishedTexts: null, unfinishedNames: null }, { now: true })
}
