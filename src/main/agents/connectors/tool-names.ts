import { createHash } from 'node:crypto'
import { type ConnectorRecord, policyOf, type ServerTool } from './records.ts'

/** Separates the connector's name from the name of its tool, as in "my-notes__search". */
const NAME_SEPARATOR = '__'
const MAX_NAME_LENGTH = 64
const HASH_LENGTH = 6
const MAX_SLUG_LENGTH = 24

export interface ExposedTool {
  name: string
  connector: ConnectorRecord
  tool: ServerTool
}

/** Converts a connector's name to a form that tool names may contain, such as "my-notes". */
export const toConnectorSlug = (name: string): string =>
  name
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/^-+|-+$/g, '') || 'connector'

/**
 * Shortens a tool's name to the maximum length. A shortened name ends with a hash of the full name, so that different
 * names stay different.
 */
const shortenToolName = (name: string): string =>
  name.length <= MAX_NAME_LENGTH
    ? name
    : name.slice(0, MAX_NAME_LENGTH - HASH_LENGTH) +
      createHash('sha256').update(name).digest('hex').slice(0, HASH_LENGTH)

/** Returns the tools that a chat with these connectors can use, by the names under which agents call them. */
export function listExposedTools(
  records: readonly ConnectorRecord[],
  connectorIds: readonly string[],
): Map<string, ExposedTool> {
  const slugs = new Set<string>()
  const exposed = new Map<string, ExposedTool>()
  for (const connector of records) {
    if (!connector.enabled || !connectorIds.includes(connector.id)) continue
    const own = toConnectorSlug(connector.name)
    const slug = slugs.has(own) ? `${own}-${connector.id.slice(-4)}` : own
    slugs.add(slug)
    for (const tool of connector.tools) {
      if (policyOf(connector, tool.name) === 'off') continue
      const name = shortenToolName(`${slug}${NAME_SEPARATOR}${tool.name}`)
      exposed.set(name, { name, connector, tool })
    }
  }
  return exposed
}
