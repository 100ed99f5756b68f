/*
 * Loads each built-in sample into a test engine and checks its fields, its tree and its encoded
 * form.
 */
import { expect, test } from 'vitest'
import { toValidFields } from '../../../../engine/doc/record-values.ts'
import { testEngine } from '../../../../engine/fixture.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { CAPTURE_VECTOR_POINTS, encodePolygon } from './capture.ts'
import { builtInSample } from './index.ts'

/**
 * Samples are checked only if they are listed here, so a new one needs its name added.
 */
const NAMES = [
  'reference',
  'empty',
  'types',
  'capture',
  'paints',
  'components',
  'variables',
  'prototype',
  'text',
  'design-system',
  'motion',
  'anything',
]

test('built-in documents have only fields of the schema, and all their layers are on a page', () => {
  for (const name of NAMES) {
    const { document } = builtInSample(name)
    for (const { phase, ...fields } of document.nodeChanges)
      expect(() => toValidFields(fields), `${name} ${fields.guid}`).not.toThrow()
    const engine = testEngine(document)
    // The root has no page of its own, so it is left out of the check.
    const loose = [...engine.it.doc.all()].filter((node) => !node.page && node.type !== 'DOCUMENT')
    expect(
      loose.map(({ key }) => key),
      name,
    ).toEqual([])
    // Each node change must end up as one node, both in the engine and after encoding and
    // decoding.
    expect(engine.it.doc.size, name).toBe(document.nodeChanges.length)
    expect(decodeMessage(engine.encodeDocumentKiwi()).nodeChanges).toHaveLength(document.nodeChanges.length)
  }
  expect(builtInSample(null).fileName).toBe('Sample file')
  // `atob` returns one character per byte, so this is the byte length.
  expect(atob(encodePolygon(CAPTURE_VECTOR_POINTS))).toHaveLength(156)
})
