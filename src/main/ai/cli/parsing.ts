import { MCP_SERVER_NAME, SYSTEM_PROMPT } from '../../../shared/agents/prompts.ts'
import type { TokenUsage } from '../../../shared/agents/turns.ts'
import { isObject } from '../../../shared/json.ts'
import type { CliSpec, CliTurn } from './spec.ts'

const MOST_SUMMARY = 140
const MOST_MODEL = 300

export const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')
export const objectsIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isObject) : []

export const firstLine = (value: string): string | undefined =>
  value.trim().split('\n')[0]?.trim() || undefined

function summaryInJson(answer = ''): string | undefined {
  if (!answer.startsWith('{')) return undefined
  try {
    return textOrEmpty((JSON.parse(answer) as { summary?: unknown }).summary)
  } catch {
    return undefined
  }
}

/**
 * Returns a tool's result in one line. `content` is a text or a list of items. If its text is a JSON object, the field
 * `summary` is used.
 */
export function summarizeResult(content: unknown): string | undefined {
  const items = textOrEmpty(content)
    ? [textOrEmpty(content)]
    : objectsIn(content).map((item) => textOrEmpty(item.text))
  const words = summaryInJson(items[0]) ?? items.join('\n')
  return firstLine(words)?.slice(0, MOST_SUMMARY)
}

/** Removes the server's prefix from a tool's name, as users don't know it. */
export const shortToolName = (name: string): string =>
  name.replace(new RegExp(`^mcp__${MCP_SERVER_NAME}__`), '')

/**
 * Returns a name as a command-line argument, or undefined if it isn't safe. Pages and agents choose the names of models
 * and conversations, and a name like "--yolo" would count as an option.
 */
export const toSafeArgument = (value: unknown): string | undefined =>
  typeof value === 'string' &&
  value.length <= MOST_MODEL &&
  /^[^-\s\x00-\x1f\x7f][^\x00-\x1f\x7f]*$/.test(value)
    ? value
    : undefined

/** Returns the model for the command line. Undefined if the agent chooses one itself. */
export const modelArgument = (_spec: CliSpec, model: unknown): string | undefined =>
  model === 'default' ? undefined : toSafeArgument(model)
export const effortArgument = ({ efforts }: CliSpec, effort: unknown): string | undefined =>
  efforts?.find((one) => one === effort)

/**
 * The name of our server for agents in chats. Some agents' programs also start the servers from the user's settings.
 * These settings may contain this application under its usual name (`MCP_SERVER_NAME`), with access to all tools and
 * without permission questions. The chat must not use that entry, so its server needs a different name.
 */
export const CHAT_SERVER = 'mirelo'
export const CHAT_SERVER_PROMPT = SYSTEM_PROMPT.replace(
  `"${MCP_SERVER_NAME}" MCP tools`,
  `"${CHAT_SERVER}" MCP tools`,
)
export const deniedServers = ({ otherServers = [] }: Pick<CliTurn, 'otherServers'>): string[] =>
  [...new Set([MCP_SERVER_NAME, ...otherServers])].filter((name) => name !== CHAT_SERVER)

export const mcpHeaders = ({ token }: { token: string }) => ({ Authorization: `Bearer ${token}` })
export const mcpServerEntry = (mcp: { url: string; token: string }) => ({
  // without the type, the program takes the URL for a command
  [MCP_SERVER_NAME]: { type: 'http', url: mcp.url, headers: mcpHeaders(mcp) },
})

const INPUT = [
  'input_tokens',
  'cache_creation_input_tokens',
  'cache_read_input_tokens',
  'cached_input_tokens',
  'cache_read_tokens',
]
const OUTPUT = ['output_tokens', 'reasoning_output_tokens']

export function parseTokenUsage(usage: unknown): TokenUsage | null {
  if (!isObject(usage)) return null
  const sum = (names: readonly string[]) =>
    names.reduce((total, name) => total + (Number.isFinite(usage[name]) ? (usage[name] as number) : 0), 0)
  const [input, output] = [sum(INPUT), sum(OUTPUT)]
  return input + output > 0 ? { input, output } : null
}
