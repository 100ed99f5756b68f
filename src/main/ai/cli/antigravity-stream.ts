/*
 * Translates the JSON lines that Antigravity prints during a turn into the app's events. Lines
 * must be passed in order and with the same state, because later updates of a step may leave out
 * its tool's name or path. Updates of steps become text or tool events, and the final result
 * becomes token usage and, if the turn failed, an error. Unknown kinds of lines and steps give no
 * events.
 */
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { explainGoogleError } from '../images/google-errors.ts'
import { firstLine, objectsIn, parseTokenUsage, textOrEmpty } from './parsing.ts'
import type { Line, ParseState } from './spec.ts'

/** Tools with which the agent organises its work, such as a to-do list. Their calls aren't shown to users. */
const INTERNAL_TOOLS: ReadonlySet<string> = new Set([
  ...['task_boundary', 'notify_user', 'update_plan', 'write_todos', 'manage_task', 'list_resources'],
  ...['read_resource', 'command_status'],
])
/** The agent's file tools. Their calls aren't shown if they only concern the agent's own folders. */
const FILE_TOOLS: ReadonlySet<string> = new Set([
  ...['view_file', 'view_file_outline', 'list_dir', 'find_by_name', 'grep_search', 'write_to_file'],
  ...['replace_file_content', 'multi_replace_file_content'],
])
const OWN_FOLDER = '/.gemini/antigravity-cli/'

/**
 * Returns an empty object for anything that isn't an object, so that callers can read nested
 * fields without checking each level.
 */
const objectIn = (of: unknown, name: string): Record<string, unknown> => {
  const value = isObject(of) ? of[name] : null
  return isObject(value) ? value : {}
}

/** Returns the error message in a line of output. The error is a text or an object with a message. */
export const errorMessageIn = ({ error }: Record<string, unknown>): string =>
  textOrEmpty(error) || (isObject(error) ? textOrEmpty(error.message) : '')

export function parseLine(line: Line, state: ParseState): AgentEvent[] {
  if (line.event === 'init') {
    const [resume, model] = [textOrEmpty(line.conversation_id), textOrEmpty(objectIn(line, 'init').model)]
    // Without a conversation's id there is nothing to resume, so no session is reported, even if
    // the model is known.
    return resume ? [{ type: 'session', resume, ...(model && { model }) }] : []
  }
  if (line.event === 'step_update') return parseStep(objectIn(line, 'step_update'), state)
  if (line.event === 'result') return parseResult(objectIn(line, 'result'))
  return []
}

function parseStep(update: Record<string, unknown>, state: ParseState): AgentEvent[] {
  // Identifies the step across its updates, for example "c1:3", and links the running event to the
  // one that ends it.
  const id = `${update.conversation_id ?? ''}:${update.step_index ?? ''}`
  if (update.step_type === 'agent_response') return toTextEvents(id, textOrEmpty(update.text_delta), state)
  if (update.step_type !== 'tool' && update.step_type !== 'subagent') return []
  const known = state.tools.get(id)
  // An empty name marks a step as hidden. This must be checked before the tool is worked out
  // again, because a later update without the path would look like an ordinary file call.
  if (known === '') return []
  const tool = toolOfStep(update)
  // The name from the first update is kept, even if a later one has none or a different one.
  const name = known ?? (tool.hidden ? '' : tool.name)
  state.tools.set(id, name)
  if (!name) return []
  const info = objectIn(update, 'tool_info')
  if (update.state === 'ACTIVE') return [{ type: 'tool', id, name, args: tool.args, state: 'running' }]
  if (update.state === 'ERROR') {
    // Only the first line is used, since the summary has to be short. The tool's output stands in
    // if there is no error message.
    const failure = firstLine(errorMessageIn(info) || textOrEmpty(info.output))
    const summary = failure && explainGoogleError(failure)
    return [{ type: 'tool', id, name, state: 'error', ...(summary && { summary }) }]
  }
  // Any other state gives no event, but the step's name has been remembered by now.
  if (update.state !== 'DONE') return []
  const summary = update.step_type === 'subagent' ? undefined : firstLine(textOrEmpty(info.output))
  return [{ type: 'tool', id, name, state: 'done', ...(summary && { summary }) }]
}

/** Returns the events for a piece of text. A blank line separates the texts of two steps. */
function toTextEvents(stepId: string, delta: string, state: ParseState): AgentEvent[] {
  // Returns before the state changes, so that an empty piece doesn't count as the start of a new
  // text.
  if (!delta) return []
  // For example, "Hel" and "lo" of step 1 are joined directly, while "World" of step 5 gets a
  // blank line first.
  const isNext = state.textStep !== undefined && state.textStep !== stepId && state.streamed
  state.textStep = stepId
  // Here the flag tells whether a separator is still needed: a text that ends with a blank line
  // already has one.
  state.streamed = !delta.endsWith('\n\n')
  return [...(isNext ? [{ type: 'text', delta: '\n\n' } as const] : []), { type: 'text', delta }]
}

function toolOfStep(update: Record<string, unknown>): { name: string; args?: unknown; hidden: boolean } {
  const info = objectIn(update, 'tool_info')
  const given = objectIn(info, 'parameters')
  const name = textOrEmpty(update.tool_name) || textOrEmpty(info.name) || 'tool'
  // Calls to MCP servers are wrapped in one general tool, so the real name and arguments are taken
  // from its parameters. These calls are never hidden.
  if (name === 'call_mcp_tool')
    return { name: textOrEmpty(given.ToolName) || 'tool', args: given.Arguments, hidden: false }
  if (update.step_type === 'subagent') {
    // Only the first subagent gives the step its name. A type such as "image_x" becomes
    // "generate_image".
    const kind = textOrEmpty(objectsIn(objectIn(update, 'subagent_info').subagents)[0]?.type_name)
    return { name: /image/i.test(kind) ? 'generate_image' : kind || 'subagent', hidden: false }
  }
  const path =
    textOrEmpty(given.AbsolutePath) || textOrEmpty(given.DirectoryPath) || textOrEmpty(given.SearchPath)
  // The added slash makes the folder itself match as well as what is in it, and replacing
  // backslashes makes Windows paths match.
  const isOwn = `${path.replaceAll('\\', '/')}/`.includes(OWN_FOLDER)
  return { name, args: given, hidden: INTERNAL_TOOLS.has(name) || (FILE_TOOLS.has(name) && isOwn) }
}

function parseResult(result: Record<string, unknown>): AgentEvent[] {
  const usage = parseTokenUsage(result.usage)
  // Usage is reported before the error, so that a failed turn still counts its tokens.
  const events: AgentEvent[] = usage ? [{ type: 'usage', usage }] : []
  const message = findErrorMessage(result)
  return message ? [...events, { type: 'error', message }] : events
}

function findErrorMessage(result: Record<string, unknown>): string | null {
  const { status } = result
  if (status === 'CANCELED' || status === 'INTERRUPTED') return t('Antigravity stopped.')
  // A result without a status isn't treated as a failure, so it goes on to the check for denied
  // actions.
  if (status !== undefined && status !== 'SUCCESS')
    return (
      explainGoogleError(errorMessageIn(result)) ||
      t('Antigravity stopped ({status}).', { status: textOrEmpty(status) })
    )
  const denied = objectsIn(result.denied_actions).map(
    ({ display_name: name, action }) => textOrEmpty(name) || textOrEmpty(action),
  )
  // Denied actions only matter if the agent gave no answer. Otherwise it has found another way,
  // and an error would be misleading.
  if (textOrEmpty(result.response).trim() || denied.length === 0) return null
  const actions = [...new Set(denied)].join(', ')
  return t('Antigravity wasn’t allowed to {actions} here.', { actions })
}
