/*
 * Builds and changes the stored form of a connector, and checks whatever comes from outside before
 * it gets in. A new record starts enabled, without tools or policies, and its transport is reduced
 * to known fields. Tool lists and policies arrive later as unknown values: unusable entries are
 * dropped silently, while a bad name or transport throws. Nothing here writes to disk, and a
 * changed record is a new object, so the caller has to store it.
 */
import { randomUUID } from 'node:crypto'
import type { ConnectorTransport, ToolPolicy } from '../../../shared/agents/connectors.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'

/** A connector as it is stored on disk. */
export interface ConnectorRecord {
  id: string
  name: string
  transport: ConnectorTransport
  enabled: boolean
  /** The tools that the server listed last. */
  tools: ServerTool[]
  policies: Record<string, ToolPolicy>
}

export interface ServerTool {
  name: string
  description?: string
  inputSchema?: object
}

const MOST_NAME = 60
const MOST_TEXT = 2000
const MOST_ARGS = 50
const MOST_POLICY_NAME = 200
export const MAX_TOOLS = 200
const TOOL_NAME = /^[\w.-]{1,64}$/
/**
 * Typed as unknown values so that includes() accepts unchecked input, while satisfies still checks
 * the entries against ToolPolicy.
 */
const POLICIES: readonly unknown[] = ['allow', 'ask', 'off'] satisfies ToolPolicy[]

export function createConnector({ name, transport }: { name: string; transport: unknown }): ConnectorRecord {
  const own = name.trim().slice(0, MOST_NAME)
  if (!own) throw new Error(t('A connector needs a name.'))
  return {
    id: `con_${randomUUID().slice(0, 8)}`,
    name: own,
    transport: parseTransport(transport),
    enabled: true,
    tools: [],
    policies: {},
  }
}

function parseTransport(rawTransport: unknown): ConnectorTransport {
  const { kind, url, command, args } = isObject(rawTransport) ? rawTransport : {}
  if (kind === 'http') {
    const address = String(url ?? '').trim()
    // The pattern demands the two slashes and rules out inner spaces, since URL.canParse alone
    // would also accept "http:example.com".
    if (!/^https?:\/\/\S+$/i.test(address) || !URL.canParse(address))
      throw new Error(t('A server URL like {example}', { example: 'https://example.com/mcp' }))
    return { kind, url: address }
  }
  if (kind !== 'stdio') throw new Error(t('A server URL or a command.'))
  const program = String(command ?? '')
    .trim()
    .slice(0, MOST_TEXT)
  if (!program) throw new Error(t('A command to start the server.'))
  // Anything but an array counts as no arguments, and those after the first 50 are dropped.
  const list = Array.isArray(args) ? args.slice(0, MOST_ARGS) : []
  return { kind, command: program, args: list.map((arg) => String(arg).slice(0, MOST_TEXT)) }
}

/** Parses a server's list of tools. Tools with invalid names are dropped, and long descriptions are cut. */
export function parseTools(list: unknown): ServerTool[] {
  return (Array.isArray(list) ? list : []).flatMap((tool) => {
    if (!isObject(tool) || typeof tool.name !== 'string' || !TOOL_NAME.test(tool.name)) return []
    const { name, description, inputSchema } = tool
    const words = typeof description === 'string' ? description.slice(0, MOST_TEXT) : ''
    return [{ name, ...(words && { description: words }), ...(isObject(inputSchema) && { inputSchema }) }]
  })
}

/**
 * A tool without an entry is 'ask'. Object.hasOwn keeps a tool named "constructor" from finding
 * the member that objects inherit.
 */
export const policyOf = ({ policies }: ConnectorRecord, tool: string): ToolPolicy =>
  Object.hasOwn(policies, tool) ? policies[tool]! : 'ask'

export function withPolicies(record: ConnectorRecord, newPolicies: unknown): ConnectorRecord {
  // Merges entry by entry: { search: 'off', send: 'maybe' } over { search: 'ask', list: 'allow' }
  // gives { search: 'off', list: 'allow' }.
  const valid = Object.entries(isObject(newPolicies) ? newPolicies : {}).filter(
    (entry): entry is [string, ToolPolicy] =>
      POLICIES.includes(entry[1]) && entry[0].length <= MOST_POLICY_NAME,
  )
  return { ...record, policies: { ...record.policies, ...Object.fromEntries(valid) } }
}
