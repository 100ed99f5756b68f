/*
 * Defines two constant documents: one with nothing on its page, and one with eight pages and a
 * single frame. Both are built once, when the module loads, and share the root and the internal
 * page layout of the node builders.
 */
import type { EngineMessage } from '../../../shared/schema/index.ts'
import {
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
  sortKeyAt,
  translateTo,
} from './node-builders.ts'

/**
 * Even an empty document needs the root, a page to show and the internal page.
 */
export const EMPTY_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0),
  createInternalPage(),
])

/**
 * The first name gets the id "0:1", the parent of the frame below. The others get "1:11" to
 * "1:17", which stay clear of the frame's own "1:1".
 */
const PAGES = ['Cover', 'Work', 'About', 'Contact', 'Components', 'Icons', 'Archive', 'Playground']

/** A typical file, with several pages and one frame. */
export const REFERENCE_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  ...PAGES.map((name, i) =>
    createPage(i === 0 ? '0:1' : `1:${i + 10}`, name, i, i === 0 ? 0x232323 : undefined),
  ),
  createInternalPage(),
  createNode({
    guid: '1:1',
    type: 'FRAME',
    name: 'Frame 1',
    parentIndex: { guid: '0:1', position: sortKeyAt(0) },
    transform: translateTo(0, 0),
    size: { x: 437, y: 305 },
    fillPaints: solidFill(0xffffff),
    strokePaints: solidFill(0x000000),
    strokeWeight: 1,
    strokeAlign: 'INSIDE',
  }),
])
