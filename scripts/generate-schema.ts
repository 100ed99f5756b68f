// Generates the code for reading and writing documents, their types and tables of their fields from `schema/document`.
// The files are in `src/shared/schema`.
import { readFileSync, writeFileSync } from 'node:fs'
import { codecModule } from './schema/codec.ts'
import { parseSchema } from './schema/parse.ts'
import { tablesModule } from './schema/tables.ts'
import { engineTypes, schemaTypes } from './schema/types.ts'

const projectFile = (path: string) => new URL(`../${path}`, import.meta.url)
const definitions = parseSchema(readFileSync(projectFile('schema/document'), 'utf8'))

for (const [file, text] of [
  ['types', schemaTypes(definitions)],
  ['engine-types', engineTypes(definitions)],
  ['codec', codecModule(definitions)],
  ['tables', tablesModule(definitions)],
]) {
  writeFileSync(projectFile(`src/shared/schema/${file}.generated.ts`), text)
}
console.log(`${definitions.length} definitions`)
