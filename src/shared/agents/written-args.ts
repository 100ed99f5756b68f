import { TOOL_BY_NAME } from './tools/index.ts'

type Args = Record<string, unknown>

const isHolder = (schema: { type?: unknown } | undefined) =>
  schema?.type === 'array' || schema?.type === 'object'

/**
 * Models write a list or an object as text now and then. Whoever asks the owner about a call reads it by this, too: what
 * is asked is what is done.
 */
export function readWritten(name: string, args: Args): Args {
  const { properties = {} } = TOOL_BY_NAME.get(name)?.inputSchema ?? {}
  const isWritten = ([key, value]: [string, unknown]) =>
    typeof value === 'string' && /^\s*[[{]/.test(value) && isHolder(properties[key])
  const written = Object.entries(args).filter(isWritten)
  if (written.length === 0) return args
  try {
    return {
      ...args,
      ...Object.fromEntries(written.map(([key, value]) => [key, JSON.parse(value as string)])),
    }
  } catch {
    // the tool says what it wants
    return args
  }
}
