/*
 * Guards the schema generators from two sides: the checked-in files must equal what the generators
 * return for the current schema, and the parser must reject definitions that can't be encoded.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { generateCodec } from './codec.ts'
import { parseSchema } from './parse.ts'
import { generateSchemaTables } from './tables.ts'
import { generateEngineTypes, generateSchemaTypes } from './types.ts'

it('finds the generated files as the schema says (else run `npx tsx scripts/generate-schema.ts`)', () => {
  const definitions = parseSchema(readFileSync('schema/document', 'utf8'))
  for (const [name, text] of [
    ['types', generateSchemaTypes(definitions)],
    ['engine-types', generateEngineTypes(definitions)],
    ['codec', generateCodec(definitions)],
    ['tables', generateSchemaTables(definitions)],
  ]) {
    // Comparing to a boolean first keeps a failure short: it shows the file's name instead of a
    // diff of two long texts.
    expect(readFileSync(`src/shared/schema/${name}.generated.ts`, 'utf8') === text, name).toBe(true)
  }
})

it('refuses a schema that would make a broken codec', () => {
  for (const [text, why] of [
    ['message A {\n  uint a = 1;\n  uint b = 1;\n}', 'a number occurs twice'],
    ['message A {\n  Nothing a = 1;\n}', 'no type Nothing'],
    ['message A {\n  uint a = 0;\n}', 'ids start at 1'],
    ['enum A {\n  uint a = 1;\n}', 'not a field'],
  ]) {
    // A string given to toThrow only has to occur in the message, so the line number in front of
    // it doesn't matter.
    expect(() => parseSchema(text)).toThrow(why)
  }
})
