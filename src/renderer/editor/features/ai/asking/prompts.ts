/**
 * The instructions for the models. Their wording was tested with real answers, so don't change it without testing it
 * again.
 */

export interface PromptPair {
  /**
   * The role, the rules and the required form of the answer, which don't depend on the layers.
   */
  system: string
  prompt: string
}

/**
 * `taskSentence` turns each kind into one sentence of the instructions, so a new kind needs a
 * branch there.
 */
export type TextTask =
  | { kind: 'rewrite'; prompt: string }
  | { kind: 'shorten' }
  /** `language` is the English name of the language. */
  | { kind: 'translate'; language: string }

/**
 * The model has to repeat `id` in its answer, because `parseLayerTexts` and `parsePartialTexts`
 * ignore entries whose id wasn't requested.
 */
export interface TextToChange {
  id: string
  characters: string
}

const INTRODUCTION =
  'You help in a design tool. Answer with one JSON object and nothing else. Write in the language of the request, else of the texts around.'
/**
 * Puts the introduction before the rules and separates them with blank lines, so each rule is a
 * paragraph of its own.
 */
export const systemPrompt = (...rules: string[]): string => [INTRODUCTION, ...rules].join('\n\n')

/**
 * Writing texts as JSON strings keeps each on one line and shows where it ends: a line break
 * becomes "\n" and a quote becomes "\"".
 */
const quote = JSON.stringify
/**
 * Gives one line for each text, for example: 1:2: "Sign up".
 */
const textLines = (texts: readonly TextToChange[]) =>
  texts.map(({ id, characters }) => `${id}: ${quote(characters)}`).join('\n')

/**
 * The limit of 60 characters is the same as `MAX_LAYER_NAME`, to which `cleanName` shortens longer
 * names. The form of the answer matters too: `parsePartialNames` finds an entry only if it has
 * "id" first, then "name", and nothing else. With another order, no names would appear while the
 * answer is arriving.
 */
export const renamePrompt = (outline: string): PromptPair => ({
  system: systemPrompt(
    'Task: rename layers the way a careful designer would. Names are short (1–4 words, at most 60 characters), describe the layer\'s role or content ("Header", "Sign up button", "Avatar", "Product card"), use sentence case, and never repeat the layer type alone ("Frame", "Group").',
    "A text layer's name is its role, not its whole text. An image's name says what the image is for. Siblings that repeat take the same name.",
    'Answer {"names": [{"id", "name"}]} with one entry for every layer marked [rename], and none for the others.',
  ),
  prompt: `Layers (indented by nesting):\n${outline}`,
})

/**
 * After the two checks, only a translation is left, which is why `language` can be read without a
 * third check.
 */
function taskSentence(task: TextTask): string {
  if (task.kind === 'rewrite')
    return `Rewrite each text as asked: ${quote(task.prompt)}. Keep its meaning unless asked otherwise.`
  if (task.kind === 'shorten')
    return 'Shorten each text: keep its meaning and tone, use fewer words. A text that is already one or two words stays as it is.'
  return `Translate each text to ${task.language}. Keep names of products and people, numbers, and line breaks.`
}

/**
 * The answer has the same form as for `replaceContentPrompt`, so the same parsers read both. "id"
 * has to come before "characters", because `parsePartialTexts` looks for the start of a text in
 * that order.
 */
export const editTextsPrompt = (
  task: TextTask,
  texts: readonly TextToChange[],
  context: string,
): PromptPair => ({
  system: systemPrompt(
    `Task: ${taskSentence(task)}`,
    "Keep each text's role: a button stays a button label, a heading stays a heading. Keep line breaks where the text has them.",
    'Answer {"texts": [{"id", "characters"}]} with one entry for every text listed.',
  ),
  prompt: `Texts:\n${textLines(texts)}\n\nWhere they are:\n${context}`,
})

/**
 * Returns the instructions for replacing placeholder texts. Texts in one of the `distinctGroups` have to differ.
 * `usedTexts` contains texts that earlier requests have already used for such a group.
 */
export function replaceContentPrompt(
  texts: readonly TextToChange[],
  distinctGroups: readonly (readonly string[])[],
  context: string,
  topic: string,
  usedTexts: readonly { ids: readonly string[]; values: readonly string[] }[] = [],
): PromptPair {
  // An empty list gives an empty string instead of a heading with nothing below it. The filter at
  // the end then removes that paragraph.
  const lines = (heading: string, all: readonly string[]) =>
    all.length > 0 ? [heading, ...all].join('\n') : ''
  // The groups are listed by the ids of their layers, such as "1:2, 1:3", and the used texts
  // follow the ids of their group. Both lists tell the model in advance what `parseLayerTexts`
  // enforces later: it refuses an answer if two texts of a group are equal or one was already
  // used.
  const paragraphs = [
    topic.trim() && `What the content is about: ${quote(topic.trim())}`,
    `Texts:\n${textLines(texts)}`,
    lines(
      'Groups (must differ):',
      distinctGroups.map((ids) => ids.join(', ')),
    ),
    lines(
      'Taken already (use none of them again):',
      usedTexts.map(
        ({ ids, values }) => `${ids.join(', ')}: ${values.map((value) => quote(value)).join(', ')}`,
      ),
    ),
    `Where they are:\n${context}`,
  ]
  // Paragraphs that are empty, such as a blank topic, are dropped here, so no extra blank lines
  // remain between the others.
  return {
    system: systemPrompt(
      "Task: replace placeholder content with realistic content that fits the design: names, titles, prices, dates, messages, descriptions. Match each text's role and roughly its length.",
      'Texts in the same group are repeated layers (list items, cards): give each a different, plausible value.',
      'Answer {"texts": [{"id", "characters"}]} with one entry for every text listed.',
    ),
    prompt: paragraphs.filter(Boolean).join('\n\n'),
  }
}

/**
 * The names of the actions have to match `INTERACTION_ACTIONS`. CLOSE and BACK have no
 * destination, so the schema doesn't require `destinationId`.
 */
export const interactionsPrompt = (
  screens: readonly { id: string; name: string }[],
  outline: string,
): PromptPair => ({
  system: systemPrompt(
    'Task: prototype the flow between these screens. For each layer a person would click to go somewhere (buttons, links, tabs, list rows, cards) add an interaction: NAVIGATE to the screen it leads to; OVERLAY to open a screen that shows above the current one (a menu, a dialog, a sheet); CLOSE for the close or cancel button of a screen opened as an overlay; BACK for back arrows and Cancel on full screens.',
    "Only use the listed screens as destinations; never navigate a screen to itself. Layers marked [button?] are likely buttons; leave out layers marked [has interaction] (they are connected already) and layers that don't lead anywhere.",
    'Answer {"interactions": [{"sourceId", "trigger": "ON_CLICK", "action": "NAVIGATE" | "OVERLAY" | "CLOSE" | "BACK", "destinationId"}]} (destinationId for NAVIGATE and OVERLAY).',
  ),
  prompt: `Screens: ${screens.map(({ id, name }) => `${id} ${quote(name)}`).join(', ')}\n\nLayers:\n${outline}`,
})
