import { TOOL_BY_NAME } from './tools/index.ts'

type Args = Record<string, unknown>

const isListOrObjectSchema = (schema: { type?: unknown } | undefined) =>
  schema?.type === 'array' || schema?.type === 'object'

/**
 * Parses arguments that a model wrongly wrote as JSON text instead of a list or an object. This happens before the user
 * is asked for permission, so that the question shows what the tool will really do.
 */
export function parseStringifiedArgs(toolName: string, args: Args): Args {
  const { properties = {} } = TOOL_BY_NAME.get(toolName)?.inputSchema ?? {}
  const isWritten = ([key, value]: [string, unknown]) =>
    typeof value === 'string' && /^\s*[[{]/.test(value) && isListOrObjectSchema(properties[key])
  const written = Object.entries(args).filter(isWritten)
  if (written.length === 0) return args
  try {
    return {
      ...args,
      ...Object.fromEntries(written.map(([key, value]) => [key, JSON.parse(value as string)])),
    }
  } catch {
    // keep invalid JSON as it is: the tool itself reports the error to the agent
    return args
  }
}
