import { isText } from '../../src/shared/document/kinds.ts'
import { getLocale } from '../../src/shared/i18n/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/** Letters that only Turkish and its relatives have. In their texts one of twelve letters is one of these. */
const TURKISH = /[ıİğĞşŞ]/g
const SHARE = 1 / 20
/** So many letters tell what language they are in. */
const ENOUGH = 40
/** More letters than on most screens: further ones wouldn't tell more. */
const MOST = 2000
/** A page may hold hundreds of thousands, and each typed letter asks. */
const MOST_LAYERS = 3000

/**
 * Whether a text that doesn't tell by itself is Turkish: as what stands around it is, else as the interface of who writes
 * it.
 */
export function isAmongTurkish({ node }: Layer): boolean {
  for (let up = node.parent; up; up = up.type === 'CANVAS' ? null : up.parent) {
    const { letters, turkish } = lettersBelow(up, node)
    if (turkish > 0 || letters >= ENOUGH) return turkish > letters * SHARE
  }
  return getLocale() === 'tr'
}

function lettersBelow(top: DocNode, except: DocNode) {
  const seen = { letters: 0, turkish: 0 }
  let left = MOST_LAYERS
  const read = (node: DocNode) => {
    if (isText(node.type) && node !== except) {
      const { characters = '' } = node.get('textData') ?? {}
      seen.letters += characters.match(/\p{L}/gu)?.length ?? 0
      seen.turkish += characters.match(TURKISH)?.length ?? 0
    }
    for (const child of node.nodes) {
      if (seen.letters >= MOST || left-- <= 0) return
      read(child)
    }
  }
  read(top)
  return seen
}
