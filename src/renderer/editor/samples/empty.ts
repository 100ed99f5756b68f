import type { EngineMessage } from '../../../shared/schema/index.ts'
import { at, documentNode, internalCanvas, message, node, page, position, solidFill } from './build.ts'

export const EMPTY_DOCUMENT: EngineMessage = message([
  documentNode(),
  page('0:1', 'Page 1', 0),
  internalCanvas(),
])

const PAGES = ['Cover', 'Work', 'About', 'Contact', 'Components', 'Icons', 'Archive', 'Playground']

/** A typical file, with several pages and one frame. */
export const REFERENCE_DOCUMENT: EngineMessage = message([
  documentNode(),
  ...PAGES.map((name, i) => page(i === 0 ? '0:1' : `1:${i + 10}`, name, i, i === 0 ? 0x232323 : undefined)),
  internalCanvas(),
  node({
    guid: '1:1',
    type: 'FRAME',
    name: 'Frame 1',
    parentIndex: { guid: '0:1', position: position(0) },
    transform: at(0, 0),
    size: { x: 437, y: 305 },
    fillPaints: solidFill(0xffffff),
    strokePaints: solidFill(0x000000),
    strokeWeight: 1,
    strokeAlign: 'INSIDE',
  }),
])
