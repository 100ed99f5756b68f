// Generates TypeScript files in `src/shared/schema` from the schema `schema/document`: the code for reading and writing
// documents, their types, and tables of their fields.
import { readFileSync, writeFileSync } from 'node:fs'
import { generateCodec } from './schema/codec.ts'
import { parseSchema } from './schema/parse.ts'
import { generateSchemaTables } from './schema/tables.ts'
import { generateEngineTypes, generateSchemaTypes } from './schema/types.ts'

const projectFile = (path: string) => new URL(`../${path}`, import.meta.url)
const definitions = parseSchema(readFileSync(projectFile('schema/document'), 'utf8'))

for (const [file, text] of [
  ['types', generateSchemaTypes(definitions)],
  ['engine-types', generateEngineTypes(definitions)],
  ['codec', generateCodec(definitions)],
  ['tables', generateSchemaTables(definitions)],
]) {
  writeFileSync(projectFile(`src/shared/schema/${file}.generated.ts`), text)
}
console.log(`${definitions.length} definitions`)
