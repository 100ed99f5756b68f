/*
 * Maps a layer to the kind of asset it is, with the first matching test deciding.
 */
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import type { DocNode } from '../doc/node.ts'
import type { AssetKind } from '../engine.ts'

export function assetKindOf(node: DocNode): AssetKind | null {
  const { rec } = node
  if (rec.type === 'SYMBOL') return 'COMPONENT'
  if (isComponentSet(node)) return 'COMPONENT_SET'
  if (rec.type === 'VARIABLE') return 'VARIABLE'
  if (rec.type === 'VARIABLE_SET') return 'VARIABLE_COLLECTION'
  // For null, `assetKeyOf` computes no key and returns only one that the record already stores.
  return isStyleNode(rec) ? 'STYLE' : null
}
