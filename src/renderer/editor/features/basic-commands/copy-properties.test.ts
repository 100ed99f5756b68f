/*
 * Checks that copied properties can be read back from clipboard data and reach the right layers.
 * One test builds the clipboard's HTML by hand for readCopiedProperties; the others select a layer
 * in a test editor, call copyProperties, and then read lastCopy or paste. The selection has to be
 * set before each call, since both commands take their layers from it.
 */
import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../../engine/fixture.ts'
import { STORED } from '../../../../shared/clipboard/index.ts'
import { encodeOwnCanvas } from '../../../../shared/container/index.ts'
import {
  bytesToBase64,
  type Message,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaCodec,
  writeBinarySchema,
} from '../../../../shared/schema/index.ts'
import { clipboardOf } from '../../clipboard/clipboard-state.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { copyProperties, pasteProperties, readCopiedProperties } from './copy-properties.ts'

test('reads properties copied in the other application, with the hashes of images and without styles', async () => {
  const schema = readBinarySchema(SCHEMA_BINARY)
  // One field fewer makes this schema differ from the application's own, so the archive has to be
  // read by the schema that it carries.
  schema.find(({ name }) => name === 'NodeChange')!.fields.pop()
  const theirs = writeBinarySchema(schema)
  const copied: Message = {
    type: 'STYLE',
    sessionID: 0,
    pasteFileKey: 'theirs',
    nodeChanges: [
      {
        guid: { sessionID: 7, localID: 9 },
        parentIndex: { guid: { sessionID: 7, localID: 1 }, position: '!' },
        type: 'TEXT',
        opacity: 0.5,
        fillPaints: [{ type: 'IMAGE', image: { hash: new Uint8Array(20).fill(1) } }],
      },
    ],
  }
  const archive = encodeOwnCanvas(theirs, SchemaCodec.fromBinary(theirs).encode('Message', copied), 1, STORED)
  const html = `<span data-buffer="<!--(vuzir)${bytesToBase64(archive)}(/vuzir)-->"></span>`
  const read = (type: string) => (type === 'text/html' ? html : null)
  const found = await readCopiedProperties(read)
  // Twenty bytes of 1 become forty hex digits. The file key has a prefix in the result but none in
  // the report.
  expect(found).toMatchObject({
    node: { type: 'TEXT', opacity: 0.5, fillPaints: [{ type: 'IMAGE' }] },
    fileKey: 'vuzir:theirs',
    report: { images: ['01'.repeat(20)], fileKey: 'theirs' },
  })
  expect(await readCopiedProperties(() => 'words')).toBeNull()
})

test('copies a visible colour from a text whose words have different colours', async () => {
  const solid = (r: number) => [{ type: 'SOLID' as const, color: { r, g: 0, b: 0, a: 1 } }]
  const run = (styleID: number, r: number) => ({ styleID, fillPaints: solid(r) })
  const text = (guid: string, characterStyleIDs: number[]) =>
    layer(guid, '0:1', guid, {
      type: 'TEXT',
      fillPaints: solid(0),
      textData: { characters: 'a b', characterStyleIDs, styleOverrideTable: [run(1, 1), run(2, 0.5)] },
    })
  // In 1:1 only the space has the text's own colour (style 0), so the first word's red of 1 is
  // expected. In 1:2 the first word itself has style 0, so its red of 0 is.
  const ed = await createTestEditor(documentOf(text('1:1', [1, 0, 2]), text('1:2', [0, 0, 2])))
  for (const [ref, r] of [
    ['1:1', 1],
    ['1:2', 0],
  ] as const) {
    ed.engine.setSelection([ref])
    copyProperties(ed)
    // Set before copyProperties returns, so the test needn't wait for the system's clipboard.
    const { lastCopy } = clipboardOf(ed)
    expect((await readCopiedProperties((type) => lastCopy![type]))?.node.fillPaints).toMatchObject(solid(r))
  }
})

test('pastes properties to the layers that were selected at that time, even if the selection changes meanwhile', async () => {
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', { opacity: 0.5 }),
      layer('1:2', '0:1', '"'),
      layer('1:3', '0:1', '#'),
    ),
  )
  ed.engine.setSelection(['1:1'])
  copyProperties(ed)
  ed.engine.setSelection(['1:2'])
  // Runs up to its first await, by which time it has stored 1:2 as its target; the selection
  // changes only after that.
  const pasting = pasteProperties(ed)
  ed.engine.setSelection(['1:3'])
  await pasting
  expect(ed.engine.readNodes(['1:2', '1:3']).map(({ opacity }) => opacity ?? 1)).toEqual([0.5, 1])
})
