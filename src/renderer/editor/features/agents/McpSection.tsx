/*
 * Adds a row to the panel with the number of MCP connections, a tooltip that explains it, and a
 * button that opens the agent settings. Everything comes from two slices of the agents' state, and
 * nothing is rendered while agents aren't available.
 */
import { tp } from '../../../../shared/i18n/index.ts'
import { IconButton, PanelSection, tooltipProps, useT } from '../../../design/index.ts'
import { agentsOf } from '../../agents/index.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import { openAgentSettings } from './settings/open-settings.ts'

/** A section of the page's panel that shows how many external programs are connected to the file through MCP. */
export function McpSection() {
  const t = useT()
  const ed = useEditor()
  const { state } = agentsOf(ed)
  const isThere = useStoreSlice(state, ({ available }) => available)
  const { url, connections } = useStoreSlice(state, ({ mcp }) => mcp)
  if (!isThere) return null
  // A program can hold several connections. Three connections from two programs count as three,
  // but the tooltip names each program once.
  const clients = [...new Set(connections.map(({ client }) => client))]
  // Without clients the joined text is empty, so the tooltip falls back to the server's address
  // or, without one, to its being off.
  const about =
    clients.map((client) => t('MCP in {client}', { client })).join(', ') ||
    (url ? t('MCP server at {url}', { url }) : t("The MCP server isn't running"))
  return (
    <PanelSection
      title="MCP"
      empty
      actions={
        <>
          <span className="agent-connections" {...tooltipProps(about)}>
            {tp(connections.length, '{n} connection', '{n} connections')}
          </span>
          <IconButton
            icon="24.agents"
            label={t('Set up agents for MCP')}
            onClick={() => openAgentSettings(ed)}
          />
        </>
      }
    />
  )
}
