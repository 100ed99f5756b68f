/*
 * Turns a chat turn into a command line for Claude Code, and the lines the program prints into
 * chat events. `planTurn` puts the prompt on stdin and the server's address and token in a config
 * file. The printed lines must go through `parseLine` in order and with the same state, which
 * remembers the names of tool calls by id and whether text has arrived in pieces. The init line
 * yields the session id that a later turn hands back as `resume`. Single questions and the usage
 * command have their own planners and parsers in neighbouring files.
 */
import { MCP_SERVER_NAME, SYSTEM_PROMPT } from '../../../shared/agents/prompts.ts'
import type { AuthState } from '../../../shared/agents/providers.ts'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { promptWithContext, promptWithHistory } from '../prompts.ts'
import { planClaudeOneShot } from './claude-one-shot.ts'
import { parseClaudeRateLimits, parseClaudeUsage } from './claude-usage.ts'
import {
  effortArgument,
  mcpServerEntry,
  modelArgument,
  objectsIn,
  parseTokenUsage,
  shortToolName,
  summarizeResult,
  textOrEmpty,
  toSafeArgument,
} from './parsing.ts'
import type { CliPlan, CliSpec, CliTurn, Line, ParseState, RunResult } from './spec.ts'

const ATTACH_HOW = 'Look at each with your Read tool (it shows images and PDFs).'

export const claudeCode: CliSpec = {
  id: 'claude-code',
  label: 'Claude Code',
  bins: ['claude'],
  models: ['default', 'opus', 'sonnet', 'haiku'],
  efforts: ['high', 'low', 'medium', 'xhigh', 'max'],
  plan: planTurn,
  parse: parseLine,
  // This module and claude-one-shot.ts import each other. That works because each uses the other's
  // exports only when a function runs, not while the modules load.
  oneShot: (input) => planClaudeOneShot(claudeCode, input),
  usage: {
    // the program handles "/usage" itself, so it needs no model, conversation or server
    args: [
      '-p',
      '/usage',
      '--output-format',
      'json',
      '--no-session-persistence',
      '--strict-mcp-config',
      '--tools',
      '',
    ],
    parse: parseClaudeUsage,
  },
  auth: {
    status: { args: ['auth', 'status', '--json'], parse: parseClaudeStatus },
    login: { kind: 'background', args: ['auth', 'login', '--claudeai'] },
    logout: { kind: 'command', args: ['auth', 'logout'] },
  },
  install: {
    command: 'curl -fsSL https://claude.ai/install.sh | bash',
    page: 'https://code.claude.com/docs/en/setup',
  },
}

/**
 * Builds the command line for a chat turn. The agent gets our tools and can read the attached files, but no other
 * files, and has no shell or web access.
 */
function planTurn({ request, mcp, mcpConfigPath, sessionId, attachmentsDir }: CliTurn): CliPlan {
  const model = modelArgument(claudeCode, request.model)
  const effort = effortArgument(claudeCode, request.effort)
  // An id that looks like an option, such as `--dangerous`, gives no value here, and the turn then
  // starts a new session. The arguments and stdin must both follow this checked value, not
  // `request.resume`: otherwise a new session could miss the history, or a resumed one could get
  // it twice.
  const resume = toSafeArgument(request.resume)
  // in this program's permissions, an absolute path starts with two slashes
  const reads = attachmentsDir && `Read(/${attachmentsDir.replace(/\/+$/, '')}/**)`
  // Nobody can confirm a tool call during the turn, so what may run is settled here: `--tools`
  // limits the built-in tools, and `--allowedTools` names our server and, with attachments, their
  // folder. planWithinCommandLineLimit may call this several times with a shorter history, so
  // building a plan must not have side effects.
  return {
    args: [
      ...['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'],
      ...['--mcp-config', mcpConfigPath, '--strict-mcp-config'],
      ...['--tools', reads ? 'Read' : ''],
      ...['--allowedTools', `mcp__${MCP_SERVER_NAME}`, ...(reads ? [reads] : [])],
      ...['--permission-mode', 'dontAsk', '--append-system-prompt', SYSTEM_PROMPT],
      ...(model ? ['--model', model] : []),
      ...(effort ? ['--effort', effort] : []),
      ...(resume ? ['--resume', resume] : ['--session-id', sessionId]),
    ],
    stdin: resume ? promptWithContext(request, ATTACH_HOW) : promptWithHistory(request, ATTACH_HOW),
    files: { [mcpConfigPath]: JSON.stringify({ mcpServers: mcpServerEntry(mcp) }) },
  }
}

/**
 * Fields of a line can have any type, so each is checked before it is used. Kinds of lines that
 * aren't listed give no events.
 */
function parseLine(line: Line, state: ParseState): AgentEvent[] {
  switch (line.type) {
    case 'system':
      return line.subtype === 'init' ? parseInit(line) : []
    case 'stream_event':
      return parseStreamEvent(isObject(line.event) ? line.event : {}, state)
    case 'assistant':
      return parseMessage(contentBlocksOf(line), state)
    case 'user':
      return contentBlocksOf(line).flatMap((block): AgentEvent[] => {
        // Results of tools arrive in user lines and carry only the id of the call. The name comes
        // from the map that parseMessage filled when the call started.
        const id = textOrEmpty(block.tool_use_id)
        if (block.type !== 'tool_result' || !id) return []
        const summary = summarizeResult(block.content)
        return [
          {
            type: 'tool',
            id,
            name: state.tools.get(id) ?? 'tool',
            state: block.is_error ? 'error' : 'done',
            ...(summary && { summary }),
          },
        ]
      })
    case 'rate_limit_event': {
      const windows = parseClaudeRateLimits(line.rate_limit_info)
      return windows.length > 0 ? [{ type: 'limits', windows }] : []
    }
    case 'result':
      return parseResult(line)
    default:
      return []
  }
}

/**
 * A missing message, or content that isn't a list, gives an empty list, so callers can go through
 * the blocks without further checks.
 */
const contentBlocksOf = ({ message }: Line) => objectsIn(isObject(message) ? message.content : null)

function parseInit({ session_id, model, mcp_servers }: Line): AgentEvent[] {
  const events: AgentEvent[] = []
  if (typeof session_id === 'string')
    events.push({
      type: 'session',
      resume: session_id,
      ...(textOrEmpty(model) && { model: textOrEmpty(model) }),
    })
  const own = objectsIn(mcp_servers).find(({ name }) => name === MCP_SERVER_NAME)
  // Only a server that is listed with another status leads to an error; one that isn't listed at
  // all passes silently. The session event has been added by then, so the conversation can be
  // resumed in either case.
  if (own && own.status !== 'connected')
    events.push({
      type: 'error',
      message: t("Claude Code couldn't connect to the design tools ({status}).", {
        status: textOrEmpty(own.status),
      }),
    })
  return events
}

function parseStreamEvent({ type, delta }: Record<string, unknown>, state: ParseState): AgentEvent[] {
  // Pieces of an earlier message must not hide the text of the one that starts now.
  if (type === 'message_start') state.streamed = false
  if (
    type !== 'content_block_delta' ||
    !isObject(delta) ||
    delta.type !== 'text_delta' ||
    !textOrEmpty(delta.text)
  )
    return []
  // Set only for a piece that has text. After an empty piece, the complete message is still the
  // only source of the words.
  state.streamed = true
  return [{ type: 'text', delta: textOrEmpty(delta.text) }]
}

/** Converts a complete message to events. Leaves out its text if that has already arrived in pieces. */
function parseMessage(blocks: Record<string, unknown>[], state: ParseState): AgentEvent[] {
  const events = blocks.flatMap((block): AgentEvent[] => {
    const words = textOrEmpty(block.text)
    // The notice about a missing login is skipped here because parseResult turns it into an error
    // that says what to do.
    if (block.type === 'text' && words && !state.streamed && !/^not logged in/i.test(words))
      return [{ type: 'text', delta: words }]
    const id = textOrEmpty(block.id)
    if (block.type !== 'tool_use' || !id) return []
    const name = shortToolName(textOrEmpty(block.name))
    // Must happen before the result arrives, since the result doesn't repeat the name.
    state.tools.set(id, name)
    return [{ type: 'tool', id, name, args: block.input, state: 'running' }]
  })
  // Cleared only after all blocks, so that every text block of this message is judged by the same
  // flag.
  state.streamed = false
  return events
}

function parseResult(line: Line): AgentEvent[] {
  const usage = parseTokenUsage(line.usage)
  // Usage comes first and doesn't depend on success: a failed response may have used tokens too.
  const events: AgentEvent[] = usage ? [{ type: 'usage', usage }] : []
  const failure = findFailure(line)
  if (!failure) return events
  const message =
    'signedOut' in failure
      ? t('Claude Code isn’t signed in on this computer. Sign in from Agent settings, then try again.')
      : (failure.text ?? t('Claude Code stopped ({reason}).', { reason: failure.reason }))
  return [...events, { type: 'error', message }]
}

/** Returns why a response has failed, or null if it hasn't. */
export function findFailure(line: Line): { signedOut: true } | { text?: string; reason: string } | null {
  const subtype = textOrEmpty(line.subtype)
  // Either sign is enough. A line with subtype `error_max_turns` counts as failed even if
  // `is_error` is missing.
  if (!line.is_error && !subtype.startsWith('error')) return null
  const words = textOrEmpty(line.result)
  if (/not logged in|\/login/i.test(words)) return { signedOut: true }
  // `text` is left out when empty, not set to an empty string, so that `??` in the callers moves
  // on to the reason.
  return { ...(words && { text: words }), reason: subtype || textOrEmpty(line.terminal_reason) }
}

/**
 * Goes by the printed JSON and ignores the exit code. Unreadable output counts as signed out, with
 * a detail that sets it apart from a plain "not logged in" answer.
 */
export function parseClaudeStatus({ stdout }: RunResult): AuthState {
  let status: unknown
  try {
    status = JSON.parse(stdout)
  } catch {
    status = null
  }
  if (!isObject(status))
    return { state: 'signed-out', detail: t("Couldn't read “{command}”", { command: 'claude auth status' }) }
  if (!status.loggedIn) return { state: 'signed-out' }
  const kind = textOrEmpty(status.subscriptionType)
  // A type of `max` becomes "Claude Max". Without a subscription, the login method is shown as the
  // program names it.
  const subscription = kind
    ? `Claude ${kind[0]!.toUpperCase()}${kind.slice(1)}`
    : textOrEmpty(status.authMethod)
  // Empty parts are removed first, so that no separator is left over when the type or the
  // organization is missing.
  const plan = [subscription, textOrEmpty(status.orgName)].filter(Boolean).join(' · ')
  const account = textOrEmpty(status.email)
  return { state: 'connected', ...(account && { account }), ...(plan && { plan }) }
}
