import type { WrittenFields } from '../../../../../engine/index.ts'
import { boundVariableIds } from '../../../../shared/variables/records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { postIdsContaining } from '../../social/board.ts'
import { writeAndRenamePosts } from '../../social/post-names.ts'
import { createSearchPattern, type FindOptions, type FindResult, findMatches } from './search.ts'

/** A replacement in a text. The characters from `from` to `to` (exclusive) were replaced by `length` new ones. */
export interface TextChange {
  from: number
  to: number
  length: number
}

export function replaceText(
  text: string,
  query: string,
  replacement: string,
  options: FindOptions,
): { text: string; edits: TextChange[] } {
  const pattern = createSearchPattern(query, options)
  const ranges = pattern ? findMatches(text, pattern) : []
  let replaced = ''
  let at = 0
  for (const [from, to] of ranges) {
    replaced += text.slice(at, from) + replacement
    at = to
  }
  const edits = ranges.map(([from, to]) => ({ from, to, length: replacement.length }))
  return { text: replaced + text.slice(at), edits }
}

/**
 * Returns the style ids of a text's characters after replacements. New characters get the style of the first character
 * that they replace.
 */
export function adjustCharacterStyleIds(
  styleIds: readonly number[] | undefined,
  textChanges: readonly TextChange[],
): number[] | undefined {
  if (!styleIds?.length) return styleIds && []
  const next: number[] = []
  let at = 0
  const keep = (to: number) => {
    for (; at < to; at++) next.push(styleIds[at] ?? 0)
  }
  for (const { from, to, length } of textChanges) {
    keep(from)
    for (let i = 0; i < length; i++) next.push(styleIds[from] ?? 0)
    at = to
  }
  keep(styleIds.length)
  while (next.at(-1) === 0) next.pop()
  return next
}

export interface ReplaceRequest extends FindOptions {
  query: string
  replaceWith: string
}

/**
 * Returns how deeply a layer is nested in instances: 1 outside of instances, 2 inside an instance, 3 inside a nested
 * one.
 */
const instanceDepthOf = (id: string) => id.split(';').length

export interface ReplaceResult {
  /** Number of layers whose text has changed. */
  changed: number
  /**
   * Number of texts that come from a variable and therefore stay unchanged. Changing the variable would affect other
   * layers, too.
   */
  driven: number
}

/**
 * Replaces the matches in all results that were found by their text, as one undo step. Results that were found by their
 * name stay unchanged.
 */
export function replaceInLayers(
  ed: EditorController,
  { query, replaceWith, ...options }: ReplaceRequest,
  results: readonly FindResult[],
): ReplaceResult {
  const refs = results.filter(({ inText }) => inText).map(({ id }) => id)
  if (refs.length === 0 || !query) return { changed: 0, driven: 0 }
  const fields = ['textData', 'parameterConsumptionMap']
  const read = (some: readonly string[]) => ed.engine.readNodes(some, { fields, rough: true })
  const before = new Map(read(refs).map(({ guid, textData }) => [guid, textData?.characters]))
  let [changed, driven] = [0, 0]
  const replace = (some: readonly string[]) => {
    const writes: { refs: string[]; fields: WrittenFields }[] = []
    for (const { guid, textData, ...node } of read(some)) {
      if (boundVariableIds(node).has('TEXT_DATA')) {
        driven++
        continue
      }
      const characters = textData?.characters
      if (characters !== before.get(guid)) {
        // This text is part of an instance, and has already changed with the component.
        changed++
        continue
      }
      const { text, edits } = replaceText(characters ?? '', query, replaceWith, options)
      if (text === characters || edits.length === 0) continue
      const characterStyleIDs = adjustCharacterStyleIds(textData?.characterStyleIDs, edits)
      const next = { ...textData, characters: text, ...(characterStyleIDs && { characterStyleIDs }) }
      writes.push({ refs: [guid], fields: { textData: next } })
    }
    if (writes.length > 0) ed.engine.setEach(writes)
    changed += writes.length
  }
  ed.batch(refs.length > 1 ? 'Replace all' : 'Replace', () => {
    // Start with layers that aren't inside instances. If the text of a component changes, its instances change with it
    // and need no override.
    const depths = new Set(refs.map(instanceDepthOf))
    writeAndRenamePosts(ed, postIdsContaining(ed, refs), () => {
      for (const depth of [...depths].sort((a, b) => a - b))
        replace(refs.filter((ref) => instanceDepthOf(ref) === depth))
    })
  })
  return { changed, driven }
}
