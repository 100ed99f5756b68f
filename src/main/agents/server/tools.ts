/*
 * Decides which tools a session is offered, whether it may call a given one, and runs the call.
 * Listing and access checks draw on the same sources, which are the host's own tools, the
 * manager's tools of the chat and the host's extra tools, and in both the chat's denied names win.
 * callTool itself checks only the turn and the file, while access is what findToolAccessError
 * answers.
 */
import { createErrorResult } from '../../../shared/agents/tool-call.ts'
import type { AgentTool } from '../../../shared/agents/tools/index.ts'
import type { McpHost, ToolRunResult } from './mcp-host.ts'
import type { Session } from './sessions.ts'

/**
 * A tool with any value in `only` is dropped for chat sessions. A session without a chat gets the
 * host's whole list.
 */
const offeredTools = ({ tools }: McpHost, { chat }: Session): AgentTool[] =>
  tools.filter(({ only }) => only === undefined || chat === null)

const managerToolsOf = ({ chat }: Session) => (chat?.role === 'manager' ? (chat.managerTools ?? []) : [])

/**
 * If the extra tools fail to load, they count as none, so the host's own tools can still be listed
 * and called.
 */
const extraToolsOf = (host: McpHost, session: Session) => host.extraTools(session).catch(() => [])

export async function listTools(host: McpHost, session: Session): Promise<object[]> {
  const denied = session.chat?.denied ?? []
  const own = offeredTools(host, session)
    .filter(({ name }) => !denied.includes(name))
    .map(({ name, title, description, inputSchema, onlyReads = false, destroys = false, only }) => ({
      name,
      title,
      description,
      inputSchema,
      annotations:
        only === 'outside'
          ? { title, readOnlyHint: false }
          : { title, readOnlyHint: onlyReads, destructiveHint: destroys },
    }))
  const given = [...managerToolsOf(session), ...(await extraToolsOf(host, session))]
  return [
    ...own,
    ...given
      .filter(({ name }) => !denied.includes(name))
      .map(({ name, title, description, inputSchema, onlyReads }) => ({
        name,
        ...(title ? { title } : {}),
        description,
        inputSchema,
        ...(onlyReads && { annotations: { readOnlyHint: true } }),
      })),
  ]
}

/**
 * Returns why a session can't call a tool, or null if it can. "unknown" means that the tool isn't offered to this
 * session.
 */
export async function findToolAccessError(
  host: McpHost,
  session: Session,
  name: string,
): Promise<ToolRunResult | 'unknown' | null> {
  // This comes before the other checks, so a denied name stays denied even if it is also a
  // manager's tool or a gated one.
  if (session.chat?.denied?.includes(name))
    return createErrorResult(
      `${name} isn't one of your tools: it is another team member's job. Say what is needed in your answer instead.`,
    )
  const named = (tool: { name: string }) => tool.name === name
  if (managerToolsOf(session).some(named)) return null
  // A session whose chat holds this manager's tool has already returned above. Others get an
  // explanation here instead of "unknown".
  if (host.isManagerTool(name))
    return createErrorResult(
      `${name} is the manager's tool: a task can't call it. Do the work you were given with the design tools.`,
    )
  // In a chat, a gated tool passes even if it isn't in the offered list.
  if (session.chat && host.isGated?.(name)) return null
  if (offeredTools(host, session).some(named) || (await extraToolsOf(host, session)).some(named)) return null
  return 'unknown'
}

export async function callTool(
  host: McpHost,
  session: Session,
  name: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<ToolRunResult> {
  const { chat } = session
  // an agent that is still running after its turn could make changes that the user can't see or stop
  if (chat && chat.turnId === null)
    return createErrorResult("This chat's answer is over: nothing runs between messages.")
  // The first call binds the session to the file that is active then. Later calls stay with that
  // file, whichever one is active by that time.
  session.fileKey ??= host.activeFileKey()
  const { fileKey } = session
  // tools that don't need a file also work while it is closed, so that the client can open it again
  if (!host.tools.find((tool) => tool.name === name)?.withoutFile) {
    // A name that isn't among the host's own tools, such as an extra tool, also needs an open
    // file.
    if (fileKey === null)
      return createErrorResult(
        'No design file is open in Mirelo. Open a file (list_files, then file_action open) or create one (create_file with open: true) and try again.',
      )
    if (!host.isOpen(fileKey))
      return createErrorResult(
        'The file this session works on is closed. Open it again (or start a new session) and try again.',
      )
  }
  if (fileKey !== null) host.report(fileKey, name)
  const call = { turnId: chat?.turnId ?? null, client: session.client, session: session.id, name, args }
  const result: ToolRunResult = await host.runTool(fileKey, call, signal).catch(createErrorResult)
  // Outside chats, a tool that opens a file moves the session to it for the next calls. A chat
  // keeps its file.
  if (!chat && result.opened) session.fileKey = result.opened
  return result
}
