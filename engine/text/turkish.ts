import { isText } from '../../src/shared/document/layer-kinds.ts'
import { getLocale } from '../../src/shared/i18n/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/**
 * Letters that occur only in Turkish and related languages. About one in twelve letters of a Turkish text is one of
 * them.
 */
const TURKISH = /[ıİğĞşŞ]/g
/** Minimum share of Turkish letters that makes a text count as Turkish. */
const MIN_TURKISH_SHARE = 1 / 20
/** Number of letters that is enough to tell whether the surrounding texts are Turkish. */
const ENOUGH_LETTERS = 40
/** Maximum number of letters to read. More wouldn't make the result more certain. */
const MAX_LETTERS = 2000
/**
 * Maximum number of layers to read. A page may have hundreds of thousands, and the language is checked after each typed
 * letter.
 */
const MAX_LAYERS = 3000

/**
 * Whether a text is probably Turkish, judging by the texts around it. If these are too short, the language of the
 * user's interface decides. In Turkish, the capital of "i" is "İ" and not "I".
 */
export function isProbablyTurkish({ node }: Layer): boolean {
  for (let up = node.parent; up; up = up.type === 'CANVAS' ? null : up.parent) {
    const { letters, turkish } = countTurkishLetters(up, node)
    if (turkish > 0 || letters >= ENOUGH_LETTERS) return turkish > letters * MIN_TURKISH_SHARE
  }
  return getLocale() === 'tr'
}

function countTurkishLetters(top: DocNode, excluded: DocNode) {
  const seen = { letters: 0, turkish: 0 }
  let left = MAX_LAYERS
  const read = (node: DocNode) => {
    if (isText(node.type) && node !== excluded) {
      const { characters = '' } = node.get('textData') ?? {}
      seen.letters += characters.match(/\p{L}/gu)?.length ?? 0
      seen.turkish += characters.match(TURKISH)?.length ?? 0
    }
    for (const child of node.nodes) {
      if (seen.letters >= MAX_LETTERS || left-- <= 0) return
      read(child)
    }
  }
  read(top)
  return seen
}
