import { intlLocale, t } from '../../../../../shared/i18n/index.ts'
import { AI_ACTION_LABEL, type AiTextAction } from '../../../ai/service.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { selectOnTheirPage } from '../../../controller/select.ts'
import { fonts } from '../../../fonts/index.ts'
import { parseLayerTexts, parsePartialTexts } from '../asking/answers.ts'
import {
  editTextsPrompt,
  type PromptPair,
  replaceContentPrompt,
  type TextTask,
  type TextToChange,
} from '../asking/prompts.ts'
import { TEXTS_SCHEMA } from '../asking/schemas.ts'
import { AiActionError } from '../failures.ts'
import { type LayerInfo, readLayers } from '../reading/layers.ts'
import { formatOutline, idsWithMark, splitIntoBatches } from '../reading/outline.ts'
import { findCorrespondingTexts } from '../reading/repeated-texts.ts'
import type { AiRunner, StartOptions } from '../runner.ts'
import { createTextOriginalsStore } from '../writing/restore-after-crash.ts'
import { TextStream, type TextTarget } from '../writing/text-stream.ts'
import { writeAnswerAtomically } from '../writing/whole-or-nothing.ts'

const TEXT_TOOLS_MAX_LAYERS = 100
const TEXT_TOOLS_MAX_CHARACTERS = 40_000

interface TextTargets {
  roots: LayerInfo[]
  targets: TextTarget[]
}

const findTexts = (layers: readonly LayerInfo[]): LayerInfo[] =>
  layers.flatMap((layer) =>
    layer.hidden || layer.locked
      ? []
      : [...(layer.type === 'TEXT' ? [layer] : []), ...findTexts(layer.children)],
  )

const fontKey = ({ family, style }: { family: string; style: string }) => `${family}\n${style}`.toLowerCase()

/**
 * Returns the selected texts, or throws an error for the user if they can't be changed. With `range`, only the selected
 * characters of a text that is being edited are returned. With `single`, only one text may be selected.
 */
function requireSelectedTexts(
  { engine, selection }: Pick<EditorController, 'engine' | 'selection'>,
  { range = false, single = false } = {},
): TextTargets {
  const { textEdit } = engine
  const [from, to] = [textEdit?.selStart ?? 0, textEdit?.selEnd ?? 0]
  const part =
    range && textEdit && from !== to
      ? { id: textEdit.ref, from: Math.min(from, to), to: Math.max(from, to) }
      : null
  const roots = readLayers({ engine }, part ? [part.id] : selection)
  const layers = findTexts(roots)
  const nothing = (message: string) => new AiActionError('nothing-selected', message)
  if (layers.length === 0) throw nothing(t('Select text layers, or frames with text in them.'))
  if (single && layers.length > 1) throw nothing(t('Select a single text layer.'))
  if (layers.length > TEXT_TOOLS_MAX_LAYERS)
    throw new AiActionError('too-large', t('Select up to {n} text layers.', { n: TEXT_TOOLS_MAX_LAYERS }))
  const missing = new Set(fonts.missing().map(fontKey))
  if (
    layers.some(({ font, runFonts = [] }) =>
      [...(font ? [font] : []), ...runFonts].some((each) => missing.has(fontKey(each))),
    )
  )
    throw new AiActionError('missing-fonts')
  const targets = layers.map((layer): TextTarget => {
    const text = layer.text ?? ''
    if (layer.id !== part?.id) return { layer, text }
    const [start, end] = [Math.min(part.from, text.length), Math.min(part.to, text.length)]
    return { layer, text: text.slice(start, end), range: [start, end] }
  })
  const count = targets.reduce((sum, { text }) => sum + text.length, 0)
  if (count > TEXT_TOOLS_MAX_CHARACTERS) {
    const [has, max] = [count, TEXT_TOOLS_MAX_CHARACTERS].map((n) => n.toLocaleString(intlLocale()))
    const message = t('Select less text: {count} / {max} characters.', { count: has!, max: max! })
    throw new AiActionError('too-large', message)
  }
  return { roots, targets }
}

interface TextRun {
  action: AiTextAction
  signal: AbortSignal
  pairOf(texts: readonly TextToChange[], context: string, ids: readonly string[]): PromptPair
  /** Returns the new texts from the model's complete answer, by the ids of their layers. */
  read?(json: unknown, ids: readonly string[]): Map<string, string>
}

/**
 * Asks a model about the texts in batches and writes the answers into the layers while they arrive. Returns how many
 * texts have changed.
 */
async function requestAndStreamTexts(
  ai: AiRunner,
  { roots, targets }: TextTargets,
  { action, signal, pairOf, read = parseLayerTexts }: TextRun,
): Promise<number> {
  const byId = new Map(targets.map((target) => [target.layer.id, target]))
  const stream = new TextStream(
    ai.ed,
    ai.createUndoStepWriter(AI_ACTION_LABEL[action]),
    byId,
    createTextOriginalsStore(ai.ed.source),
  )
  return writeAnswerAtomically(ai, stream, signal, async () => {
    for (const batch of splitIntoBatches(roots, ({ id }) => (byId.has(id) ? 'text' : undefined))) {
      const marked = new Set(idsWithMark(batch, 'text'))
      const texts = targets.flatMap(({ layer: { id }, text }) =>
        marked.has(id) ? { id, characters: text } : [],
      )
      if (texts.length === 0) continue
      const ids = texts.map(({ id }) => id)
      const answer = await ai.ask(action, pairOf(texts, formatOutline(batch), ids), TEXTS_SCHEMA, signal, {
        onText: (raw) => stream.update(parsePartialTexts(raw, ids)),
      })
      signal.throwIfAborted()
      stream.queueFinalTexts(read(answer, ids))
    }
  })
}

/**
 * Rewrites, shortens or translates the selected texts. Returns how many layers have changed, or null if the action was
 * refused, cancelled or failed.
 */
export const editTexts = (
  ai: AiRunner,
  task: TextTask,
  { fromPanel = false }: StartOptions,
): Promise<number | null> =>
  ai.runAction(task.kind, fromPanel, async (signal) =>
    requestAndStreamTexts(ai, requireSelectedTexts(ai.ed, { range: true, single: task.kind === 'shorten' }), {
      action: task.kind,
      signal,
      pairOf: (texts, context) => editTextsPrompt(task, texts, context),
    }),
  )

/**
 * Makes sure that repeated layers, such as the titles of cards, get different texts. It remembers the texts of earlier
 * batches, because a later batch could repeat them.
 */
class DistinctTexts {
  readonly #groups: string[][]
  readonly #usedTexts = new Map<string, string>()

  constructor({ roots, targets }: TextTargets) {
    const ids = new Set(targets.map(({ layer }) => layer.id))
    this.#groups = findCorrespondingTexts(roots)
      .map((group) => group.filter((id) => ids.has(id)))
      .filter(({ length }) => length > 1)
  }

  /**
   * Returns the groups of texts in a batch that have to differ, with the texts that earlier batches have already used
   * for each group.
   */
  groupsIn(ids: readonly string[]) {
    const asked = new Set(ids)
    return this.#groups
      .map((group) => ({
        ids: group.filter((id) => asked.has(id)),
        values: group.flatMap((id) => this.#usedTexts.get(id) ?? []),
      }))
      .filter((part) => part.ids.length > (part.values.length > 0 ? 0 : 1))
  }

  read = (json: unknown, ids: readonly string[]): Map<string, string> => {
    const parts = this.groupsIn(ids)
    const groups = parts.map((part) => part.ids)
    const texts = parseLayerTexts(json, ids, groups, (group) => parts[group]!.values)
    for (const [id, text] of texts) this.#usedTexts.set(id, text)
    return texts
  }
}

/**
 * Replaces placeholder texts in the selected layers with content that fits the design. If `refs` is given, selects
 * these layers first.
 */
export const replaceContent = (
  ai: AiRunner,
  topic: string,
  { refs, fromPanel = false }: StartOptions & { refs?: readonly string[] },
): Promise<number | null> =>
  ai.runAction('replace-content', fromPanel, async (signal) => {
    if (refs) selectOnTheirPage(ai.ed, refs)
    const found = requireSelectedTexts(ai.ed)
    const differing = new DistinctTexts(found)
    return requestAndStreamTexts(ai, found, {
      action: 'replace-content',
      signal,
      read: differing.read,
      pairOf(texts, context, ids) {
        const parts = differing.groupsIn(ids)
        const groups = parts.map((part) => part.ids).filter(({ length }) => length > 1)
        const taken = parts.filter(({ values }) => values.length > 0)
        return replaceContentPrompt(texts, groups, context, topic, taken)
      },
    })
  })
