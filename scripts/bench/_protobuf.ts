// Prepares the document schema for protobufjs, a library that our own format is compared with. Uses generated code,
// which is the fastest way that protobufjs offers.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { MODEL } from '../../src/shared/schema/index.ts'
import { parseSchema } from '../schema/parse.ts'

const SCALAR: Record<string, string> = { byte: 'uint32', int: 'sint32', uint: 'uint32', int64: 'sint64' }
const folder = fileURLToPath(new URL('node_modules/.cache/mirelo', import.meta.url))
const schema = new URL('../../schema/document', import.meta.url)

export interface ProtobufType {
  fromObject(value: object): object
  encode(value: object): { finish(): Uint8Array }
  decode(bytes: Uint8Array): object
}

/** Generates the code for protobufjs, and returns its type for a whole document message. */
export async function buildProtobufMessageType(): Promise<ProtobufType> {
  mkdirSync(folder, { recursive: true })
  writeFileSync(`${folder}/document.proto`, generateProtoSource())
  const pbjs = fileURLToPath(new URL('node_modules/protobufjs-cli/bin/pbjs', import.meta.url))
  const flags = ['--no-verify', '--no-delimited', '--no-comments', '--force-number']
  const out = ['-o', `${folder}/document.mjs`, `${folder}/document.proto`]
  execFileSync(process.execPath, [pbjs, '-t', 'static-module', '-w', 'es6', ...flags, ...out])
  return (await import(pathToFileURL(`${folder}/document.mjs`).href)).document.Message
}

function generateProtoSource(): string {
  const lines = ['syntax = "proto2";', 'package document;']
  for (const { name, kind, fields } of parseSchema(readFileSync(schema, 'utf8'))) {
    lines.push(`${kind === 'ENUM' ? 'enum' : 'message'} ${name} {`)
    for (const field of fields) {
      if (field.retired) continue
      if (kind === 'ENUM') {
        lines.push(`  ${name}_${field.name} = ${field.value};`)
        continue
      }
      const isBytes = field.type === 'byte' && field.isArray
      const type = isBytes ? 'bytes' : (SCALAR[field.type!] ?? field.type)
      const packed = field.isArray && type !== 'string' && !isRecord(field.type!) ? ' [packed = true]' : ''
      lines.push(
        `  ${field.isArray && !isBytes ? 'repeated' : 'optional'} ${type} ${field.name} = ${field.value}${packed};`,
      )
    }
    lines.push('}')
  }
  return lines.join('\n')
}

const isRecord = (type: string) => MODEL.has(type) && MODEL.definition(type).kind !== 'ENUM'

/**
 * Converts a record to the form that protobufjs expects. There, the values of enumerations start with the name of their
 * type.
 */
export function toProtobufRecord(typeName: string, value: unknown): unknown {
  const { byName } = MODEL.definition(typeName)
  const result: Record<string, unknown> = {}
  for (const [name, part] of Object.entries(value as object)) {
    const { type, isArray } = byName.get(name)!
    const convert = (x: unknown) => {
      if (!MODEL.has(type!)) return x
      return MODEL.definition(type!).kind === 'ENUM' ? `${type}_${x}` : toProtobufRecord(type!, x)
    }
    result[name] = isArray && type !== 'byte' ? (part as unknown[]).map(convert) : convert(part)
  }
  return result
}
