/*
 * Merges two sample documents and a row of colour swatches into one document. The variables
 * document is the base and supplies the message fields, while the components are copied, given new
 * ids and moved down before they join it. The source documents are constants shared with other
 * samples, so the code works on copies and leaves them unchanged.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import { COMPONENTS_DOCUMENT } from './components.ts'
import { createNode, solidFill, sortKeyAt, translateTo } from './node-builders.ts'
import { VARIABLES_DOCUMENT } from './variables.ts'

const SWATCHES = [0x0d99ff, 0x9747ff, 0x14ae5c, 0xffc700, 0xf24822, 0x1e1e1e, 0x8c8c8c, 0xf5f5f5]

/** Creates the document of an invented brand's design system, with colours, text styles, variables and components. */
export function createDesignSystemDocument(): EngineMessage {
  // Ids that the base document already uses. A component node whose id is still among them after
  // the renaming is dropped, so the base document's node wins.
  const own = new Set(VARIABLES_DOCUMENT.nodeChanges.map(({ guid }) => guid))
  // the cards of the variables document already use ids that begin with 2, so give the components other ones
  const moved = (guid: string) => (guid.startsWith('2:') ? `8:${guid.slice(2)}` : guid)
  // The order matters: the root and both pages go first, then ids are renamed, and then the rest
  // is compared with the base. The JSON reviver visits nested strings too, so parentIndex and
  // symbolID follow the new ids: "2:12" becomes "8:12" in both the variant and its instance.
  // Property ids begin with 1 and stay as they are. Just the direct children of the page move down
  // by 260, because deeper layers are placed relative to their parents.
  const components = COMPONENTS_DOCUMENT.nodeChanges
    .filter(({ guid }) => !guid || !['0:0', '0:1', '0:2'].includes(guid))
    .map(
      (change) =>
        JSON.parse(JSON.stringify(change), (_key, value) =>
          typeof value === 'string' && /^2:\d+$/.test(value) ? moved(value) : value,
        ) as EngineNodeChange,
    )
    .filter(({ guid }) => !own.has(guid))
    .map((change) =>
      change.parentIndex?.guid === '0:1' && change.transform
        ? { ...change, transform: { ...change.transform, m12: change.transform.m12 + 260 } }
        : change,
    )
  // A step of 88 leaves 16 between squares of 72. The "x" before the sort key places the swatches
  // after siblings with the plain keys of sortKeyAt, such as "!".
  const swatches = SWATCHES.map((rgb, i) =>
    createNode({
      guid: `4:${i + 1}`,
      type: 'ROUNDED_RECTANGLE',
      name: `Swatch ${i + 1}`,
      parentIndex: { guid: '0:1', position: `x${sortKeyAt(i)}` },
      transform: translateTo(i * 88, 480),
      size: { x: 72, y: 72 },
      cornerRadius: 12,
      fillPaints: solidFill(rgb),
    }),
  )
  return {
    ...VARIABLES_DOCUMENT,
    nodeChanges: [...VARIABLES_DOCUMENT.nodeChanges, ...components, ...swatches],
  }
}
