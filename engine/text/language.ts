import { isText } from '../../src/shared/document/kinds.ts'
import { getLocale } from '../../src/shared/i18n/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/** Letters that only Turkish and its relatives have. In their texts one of twelve letters is one of these. */
const TURKISH = /[ıİğĞşŞ]/g
const SHARE = 1 / 20
/** So many letters tell what language they are in. */
const ENOUGH = 40
/** More texts than on most screens. */
const MOST = 500

function* textsBelow(node: DocNode): Generator<DocNode> {
  if (isText(node.type)) yield node
  for (const child of node.nodes) yield* textsBelow(child)
}

/**
 * Whether a text that doesn't tell by itself is Turkish: as what stands around it is, else as the interface of who writes
 * it.
 */
export function isAmongTurkish({ node }: Layer): boolean {
  for (let up = node.parent; up; up = up.type === 'CANVAS' ? null : up.parent) {
    let [letters, turkish, count] = [0, 0, 0]
    for (const text of textsBelow(up)) {
      if (text === node) continue
      const { characters = '' } = text.get('textData') ?? {}
      letters += characters.match(/\p{L}/gu)?.length ?? 0
      turkish += characters.match(TURKISH)?.length ?? 0
      if (++count === MOST) break
    }
    if (turkish > 0 || letters >= ENOUGH) return turkish > letters * SHARE
  }
  return getLocale() === 'tr'
}
