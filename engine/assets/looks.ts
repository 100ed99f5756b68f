import { sameValue } from '../../src/shared/document/index.ts'
import { isComponentSet } from '../../src/shared/document/kinds.ts'
import { readCollection, readValues } from '../../src/shared/variables/records.ts'
import { mainAround, variantsIn } from '../components/mains.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { shelfOf } from '../variables/shelf.ts'
import { contentText } from './content.ts'

type Look = ReadonlyMap<string, unknown>

/**
 * What decides how an asset shows, in parts: its content, and first values that its set has for it. Of variables and
 * collections each mode is one: no design is in a new mode yet.
 */
function lookOf(asset: DocNode): Look {
  const { rec, parent } = asset
  if (rec.type === 'VARIABLE') return readValues(rec.variableDataValues)
  if (rec.type === 'VARIABLE_SET') {
    const { modes, defaultMode } = readCollection(rec)
    return new Map([['', defaultMode], ...modes.map(({ id, parentMode = '' }) => [id, parentMode] as const)])
  }
  return new Map<string, unknown>([
    ['content', contentText(asset)],
    ['properties', isComponentSet(parent) ? parent!.rec.componentPropDefs : undefined],
  ])
}

const isOther = (before: Look, now: Look) =>
  [...before].some(([part, value]) => !sameValue(value, now.get(part)))

/** Tells which layers look different after assets were changed, wherever those lie. */
export class Looks {
  readonly #before = new Map<DocNode, Look>()

  constructor(private readonly doc: Doc) {}

  /** Notes an asset as it is. Of a set each variant counts for itself. */
  note(asset: DocNode) {
    const shelf = shelfOf(this.doc)
    // most of a library's are used nowhere
    for (const each of isComponentSet(asset) ? variantsIn(asset) : [asset])
      if (!this.#before.has(each) && shelf.users(each.key).length) this.#before.set(each, lookOf(each))
  }

  /** The layers that show some asset which looks different by now, however deep. */
  different(): Set<DocNode> {
    const shelf = shelfOf(this.doc)
    const found = new Set<DocNode>()
    const assets = new Set<DocNode>()
    for (const [asset, before] of this.#before)
      if (asset.page && isOther(before, lookOf(asset))) assets.add(asset)
    for (const asset of assets)
      for (const user of shelf.users(asset.key)) {
        found.add(user)
        // components, styles and other variables take it on to whatever uses them
        assets.add(mainAround(user) ?? user)
      }
    return found
  }
}
