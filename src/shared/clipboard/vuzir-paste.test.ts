/*
 * Runs `prepareVuzirPaste` on one small copied document and checks the rewritten message together
 * with its report. The helpers build nodes whose ids share one session, so a bare number
 * identifies a node throughout. The assertions pick nodes by array index, so the order of
 * `nodeChanges` matters.
 */
import { expect, test } from 'vitest'
import type { GUID, NodeChange } from '../schema/index.ts'
import { prepareVuzirPaste } from './vuzir-paste.ts'

const id = (localID: number): GUID => ({ sessionID: 9, localID })
/**
 * `node` is spread last so that it can replace the defaults, as layer 5 does with its `REMOVED`
 * phase.
 */
const on = (parent: number, node: NodeChange & { guid: GUID }): NodeChange => ({
  phase: 'CREATED',
  parentIndex: { guid: id(parent), position: '!' },
  ...node,
})
const instance = (localID: number, main: number): NodeChange =>
  on(1, { guid: id(localID), type: 'INSTANCE', symbolData: { symbolID: id(main) } })

test('turns instances without their component into frames, reports images and groups layers by page', () => {
  const hash = new Uint8Array([0xab, 1])
  const paint = { type: 'IMAGE', image: { hash } } as const
  const nodeChanges: NodeChange[] = [
    { guid: id(1), type: 'CANVAS', phase: 'CREATED' },
    { guid: id(2), type: 'CANVAS', phase: 'CREATED' },
    { guid: id(3), type: 'CANVAS', phase: 'CREATED', internalOnly: true },
    on(3, { guid: id(4), type: 'SYMBOL', key: 'there' }),
    on(3, { guid: id(5), type: 'SYMBOL', phase: 'REMOVED' }),
    instance(6, 4),
    instance(7, 5),
    instance(8, 99),
    on(2, {
      guid: id(9),
      type: 'TEXT',
      hyperlink: { guid: id(99) },
      fillPaints: [{ ...paint, imageThumbnail: { hash } }, { type: 'IMAGE' }],
      textData: { styleOverrideTable: [{ styleID: 1, fillPaints: [paint] }] },
    }),
  ]
  // The two file keys differ to show their precedence: the report prefers the key from `meta`, the
  // message its own `pasteFileKey`.
  const { message, report } = prepareVuzirPaste(
    { nodeChanges, isCut: true, pasteFileKey: 'own' },
    { fileKey: 'meta' },
  )
  // Instance 7 refers to a removed component and instance 8 to one that isn't in the list, so two
  // are detached. The hash occurs in two paints but is listed once, and its byte 1 is padded to
  // "01".
  expect(report).toEqual({ detached: 2, images: ['ab01'], fileKey: 'meta' })
  expect(message).toMatchObject({ isCut: false, pasteFileKey: 'vuzir:own' })
  expect(message.nodeChanges!.slice(5, 8).map(({ type }) => type)).toEqual(['INSTANCE', 'FRAME', 'FRAME'])
  expect(message.nodeChanges![7]).not.toHaveProperty('symbolData')
  expect(message.nodeChanges![3]).not.toHaveProperty('key')
  expect(message.nodeChanges![8]).not.toHaveProperty('hyperlink')
  expect(message.nodeChanges![8]!.fillPaints).toEqual([paint, { type: 'IMAGE' }])
  // Component 4 gets no region because its page is `internalOnly`.
  expect(message.clipboardSelectionRegions!.map(({ nodes }) => nodes)).toEqual([
    [id(6), id(7), id(8)],
    [id(9)],
  ])
  expect(prepareVuzirPaste({ nodeChanges: [] })).toMatchObject({
    message: { pasteFileKey: 'vuzir:clipboard' },
    report: { images: [] },
  })
})
