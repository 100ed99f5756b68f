/*
 * Checks that a copy written with a different schema can still be pasted. One engine makes the
 * copy, which is encoded again with a shortened schema, and a second, separate engine receives it
 * through `pastePayload`.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { OWN_APP, STORED } from '../../../../shared/clipboard/index.ts'
import { encodeOwnCanvas } from '../../../../shared/container/index.ts'
import {
  decodeMessage,
  readBinarySchema,
  SCHEMA_BINARY,
  SchemaCodec,
  writeBinarySchema,
} from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { pastePayload } from './payload.ts'

test('pastes an instance with its layers that was copied in another version of the application', async () => {
  // A component with one layer inside, and an instance of it on its own. Only the instance gets
  // selected and copied.
  const source = testEngine(
    documentOf(
      layer('1:1', '0:2', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '0:1', '!', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  source.setSelection(['1:3'])
  const schema = readBinarySchema(SCHEMA_BINARY)
  // Dropping the last field of `NodeChange` makes this schema differ from the current one.
  schema.find(({ name }) => name === 'NodeChange')!.fields.pop()
  const older = writeBinarySchema(schema)
  const copy = decodeMessage(source.encodeSelectionKiwi()!)
  const archive = encodeOwnCanvas(older, SchemaCodec.fromBinary(older).encode('Message', copy), 1, STORED)
  const engine = testEngine()
  const own = { engine, source: {}, whenFreeAndFieldLeft: async () => true, focusCanvas() {} }
  const ed = own as unknown as EditorController
  // `OWN_APP` selects the conversion for this application's own older copies instead of the one
  // for foreign programs.
  expect(await pastePayload(ed, { kind: 'archive', archive, meta: { app: OWN_APP } }, null)).toBe(true)
  const pasted = engine.readNodes(engine.getSelection().refs, { subtree: true })
  // The second entry shows that the layer inside the component came along, although only the
  // instance was selected.
  expect(pasted.map(({ type }) => type)).toEqual(['INSTANCE', 'ROUNDED_RECTANGLE'])
})
