/*
 * Builds a clipboard archive by hand and checks what `propertiesOnClipboard` gets out of it. The
 * archive carries its own schema, which also encodes the message inside it.
 */
import { expect, test } from 'vitest'
import { STORED } from '../../../../shared/clipboard/index.ts'
import { figContainer } from '../../../../shared/container/index.ts'
import {
  bytesToBase64,
  type Message,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaCodec,
  writeBinarySchema,
} from '../../../../shared/schema/index.ts'
import { propertiesOnClipboard } from './properties.ts'

test('a look copied in the other program comes with its pictures named and without its styles', async () => {
  const schema = readBinarySchema(SCHEMA_BINARY)
  // Dropping a field makes this schema differ from the built-in one, as if another version had
  // written the archive.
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
  const archive = figContainer(theirs, SchemaCodec.fromBinary(theirs).encode('Message', copied), 1, STORED)
  const html = `<span data-buffer="<!--(vuzir)${bytesToBase64(archive)}(/vuzir)-->"></span>`
  const read = (type: string) => (type === 'text/html' ? html : null)
  const found = await propertiesOnClipboard(read)
  // Twenty bytes of value 1 become `01` twenty times in hex. The key beside the node has a prefix,
  // while the one in the report is bare.
  expect(found).toMatchObject({
    node: { type: 'TEXT', opacity: 0.5, fillPaints: [{ type: 'IMAGE' }] },
    fileKey: 'vuzir:theirs',
    report: { images: ['01'.repeat(20)], fileKey: 'theirs' },
  })
  // Every flavour returns plain words here, so neither format is recognised.
  expect(await propertiesOnClipboard(() => 'words')).toBeNull()
})
