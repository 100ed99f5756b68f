/*
 * Runs chat turns and single questions through Cursor's agent. Here the prompt is the last
 * argument, not stdin, so its length counts towards the limits of the command line. What the agent
 * may do is set by files in a `.cursor` folder that are part of each plan. While parsing, the
 * state tells whether text has already arrived in pieces and which name belongs to which tool
 * call, so lines must be parsed in the order they were printed.
 */
import { join } from 'node:path'
import type { AuthState } from '../../../shared/agents/providers.ts'
import { SECRET_FILES, SECRET_FOLDERS } from '../../../shared/agents/reach/secrets.ts'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { createOneShotPrompt, promptWithHistory } from '../prompts.ts'
import {
  CHAT_SERVER,
  CHAT_SERVER_PROMPT,
  deniedServers,
  mcpHeaders,
  modelArgument,
  objectsIn,
  parseTokenUsage,
  shortToolName,
  summarizeResult,
  textOrEmpty,
} from './parsing.ts'
import type {
  CliPlan,
  CliSpec,
  CliTurn,
  Line,
  OneShotInput,
  OneShotPlan,
  ParseState,
  RunResult,
} from './spec.ts'

const ATTACH_HOW = 'Read them with your file tools; they are in your workspace.'
const FAILED = "Cursor's agent failed."

export const cursorAgent: CliSpec = {
  id: 'cursor-agent',
  label: 'Cursor Agent',
  bins: ['cursor-agent', 'agent'],
  ownServersOf: 'cursor',
  models: ['auto'],
  plan: planTurn,
  parse: parseLine,
  oneShot: planOneShot,
  auth: {
    status: { args: ['status'], parse: parseCursorStatus },
    login: { kind: 'background', args: ['login'] },
    logout: { kind: 'command', args: ['logout'] },
  },
  install: { command: 'curl https://cursor.com/install -fsS | bash', page: 'https://cursor.com/cli' },
}

/** Files of other chats' agents that contain access tokens. */
const TOKEN_FILES = ['mcp.json', 'mcp_config.json', 'server.json', 'keys.json']

/**
 * Returns the permissions for the agent's program. Without them it could read all of the user's files and use all their
 * servers. That is dangerous, because text in other people's designs can influence the agent. `deniedServers` are the
 * servers that it may not use.
 */
function createPermissionsJson(mayReadFiles: boolean, deniedServers: readonly string[]): string {
  const secrets = [
    ...[...SECRET_FILES, ...TOKEN_FILES].map((name) => `Read(**/${name})`),
    ...SECRET_FOLDERS.map((name) => `Read(**/${name}/**)`),
  ]
  // This is the parameter, which hides the imported function of the same name.
  const tools = deniedServers.map((name) => `Mcp(${name}:*)`)
  // Turns run with `--force`, which lets through whatever isn't denied, so this list is the real
  // barrier and `allow` can stay empty. With no attachments and one denied server `x`, it is
  // `Shell(*)`, `Write(**)`, `Read(**)`, `Mcp(x:*)`. With attachments, reading is open except for
  // the secret files.
  const deny = ['Shell(*)', 'Write(**)', ...(mayReadFiles ? secrets : ['Read(**)']), ...tools]
  return JSON.stringify({ permissions: { allow: [], deny } })
}
/**
 * The program looks for its project settings under these names, so they can't be chosen freely.
 */
const PERMISSIONS_FILE = join('.cursor', 'cli.json')
const SERVERS_FILE = join('.cursor', 'mcp.json')

const STREAMING_OPTIONS = ['-p', '--output-format', 'stream-json', '--stream-partial-output']
const modelOption = (model?: string) => {
  const own = modelArgument(cursorAgent, model)
  return own ? ['--model', own] : []
}

/**
 * Doesn't use `request.resume`: each turn sends the history again within the prompt. If that makes
 * the argument too long, planWithinCommandLineLimit calls this again with fewer messages.
 */
function planTurn(turn: CliTurn): CliPlan {
  const { request, mcp } = turn
  // The headers with the access go into the servers file, not into the arguments.
  const server = { url: mcp.url, headers: mcpHeaders(mcp) }
  // Nobody can confirm anything during a turn, so `--force` and `--approve-mcps` answer in
  // advance. They rely on the permissions file being written along with them.
  return {
    args: [
      ...[...STREAMING_OPTIONS, '--force', '--approve-mcps', ...modelOption(request.model)],
      `${CHAT_SERVER_PROMPT}\n\n${promptWithHistory(request, ATTACH_HOW)}`,
    ],
    files: {
      [SERVERS_FILE]: JSON.stringify({ mcpServers: { [CHAT_SERVER]: server } }),
      [PERMISSIONS_FILE]: createPermissionsJson(request.attachments.length > 0, deniedServers(turn)),
    },
  }
}

/**
 * Joined without a separator, because a piece can end in the middle of a word.
 */
const textOfMessage = ({ message }: Line): string =>
  objectsIn(isObject(message) ? message.content : null)
    .map((block) => (block.type === 'text' ? textOrEmpty(block.text) : ''))
    .join('')

function parseLine(line: Line, state: ParseState): AgentEvent[] {
  if (line.type === 'system' && line.subtype === 'init' && typeof line.session_id === 'string')
    return [
      {
        type: 'session',
        resume: line.session_id,
        ...(textOrEmpty(line.model) && { model: textOrEmpty(line.model) }),
      },
    ]
  if (line.type === 'assistant') {
    const delta = textOfMessage(line)
    if (!delta) return []
    // a complete message repeats the text that has already arrived in pieces
    const isRepeated = line.timestamp_ms === undefined && state.streamed
    // Lines with `timestamp_ms` are pieces. For "Do", "ne" and then a complete "Done", the first
    // two are shown, the third is dropped and the flag is cleared, so the next complete message is
    // shown again.
    state.streamed = line.timestamp_ms !== undefined
    return isRepeated ? [] : [{ type: 'text', delta }]
  }
  if (line.type === 'tool_call') return parseToolCallLine(line, state)
  if (line.type !== 'result') return []
  const usage = parseTokenUsage(line.usage)
  const spent: AgentEvent[] = usage ? [{ type: 'usage', usage }] : []
  if (!line.is_error) return spent
  const why = textOrEmpty(line.result) || t(FAILED)
  // Kept broad on purpose of matching: `authenticat` covers both "authenticate" and
  // "authentication". The program's words stay in the message, so the user sees the cause even if
  // the guess is too wide.
  const isOut = /not (?:logged|signed) in|authenticat|login/i.test(why)
  const message = isOut
    ? t('{agent} isn’t signed in on this computer ({why}). Sign in from Agent settings.', {
        agent: cursorAgent.label,
        why,
      })
    : why
  return [...spent, { type: 'error', message }]
}

function parseToolCallLine(line: Line, state: ParseState): AgentEvent[] {
  // Text after a tool call is new. Without this, a complete message could be taken for a repeat of
  // the pieces before the call.
  state.streamed = false
  const id = textOrEmpty(line.call_id) || `c${state.tools.size}`
  const { name, args, result } = readToolCall(line)
  if (line.subtype === 'started') {
    state.tools.set(id, name)
    return [{ type: 'tool', id, name, args, state: 'running' }]
  }
  const { error, rejected, success } = isObject(result) ? result : {}
  // A rejected call gets a fixed word as its reason, while an error can be a string or an object
  // with a message. If neither gives words, the summary is left out but the state is still
  // `error`.
  const failure = error || (rejected ? 'Rejected' : null)
  const summary = failure
    ? textOrEmpty(failure) || (isObject(failure) ? textOrEmpty(failure.message) : '')
    : summarizeResult(isObject(success) ? success.content : null)
  return [
    {
      type: 'tool',
      id,
      name: state.tools.get(id) ?? name,
      state: failure ? 'error' : 'done',
      ...(summary && { summary }),
    },
  ]
}

/** Reads name, arguments and result of a tool call. Each kind of call has a different format. */
function readToolCall({ tool_call: call }: Line): { name: string; args?: unknown; result?: unknown } {
  // The call is an object whose first key names its kind. For `{ mcpToolCall: { args: { toolName:
  // 'get_selection', args: { a: 1 } } } }`, the name comes from `toolName` and the arguments are
  // the inner `args`. If no name is given, the key without `ToolCall` serves, so `readToolCall`
  // becomes `read`; a line without a call gives `tool`.
  const [kind, value] = Object.entries(isObject(call) ? call : {})[0] ?? ['tool', {}]
  const body = isObject(value) ? value : {}
  const given = isObject(body.args) ? body.args : {}
  const name =
    textOrEmpty(given.toolName) ||
    textOrEmpty(given.name) ||
    textOrEmpty(body.name) ||
    kind.replace(/ToolCall$/, '')
  const args = given.args ?? given.arguments ?? body.arguments
  return {
    name: shortToolName(name),
    args: typeof args === 'string' ? parseJsonOrKeep(args) : args,
    result: body.result,
  }
}

/**
 * Arguments that aren't valid JSON are kept as text, so that one odd call doesn't stop the
 * parsing.
 */
function parseJsonOrKeep(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return json
  }
}

/**
 * `streamed` belongs to this plan, so a plan serves only one run of the program. The `*` denies
 * the tools of all servers, and files can be read only if there are images.
 */
function planOneShot(input: OneShotInput): OneShotPlan {
  let streamed = false
  return {
    args: [...STREAMING_OPTIONS, ...modelOption(input.model), createOneShotPrompt(input)],
    files: { [PERMISSIONS_FILE]: createPermissionsJson(Boolean(input.images?.length), ['*']) },
    line(line) {
      if (line.type === 'assistant') {
        const delta = textOfMessage(line)
        const isPiece = line.timestamp_ms !== undefined
        // Decided before the flag is updated. Unlike in parseLine the flag is never cleared: after
        // the first piece, all complete messages count as repeats. The final answer doesn't depend
        // on this, as it comes from the result line.
        const isNew = isPiece || !streamed
        streamed ||= isPiece
        return delta && isNew ? { delta } : {}
      }
      if (line.type !== 'result') return {}
      if (line.is_error) return { error: textOrEmpty(line.result) || FAILED }
      const usage = parseTokenUsage(line.usage)
      return { result: textOrEmpty(line.result), ...(usage && { usage }) }
    },
  }
}

const EMAIL = /[\w.+-]+@[\w-]+(?:\.[\w-]+)+/

export function parseCursorStatus({ code, stdout, stderr }: RunResult): AuthState {
  const said = `${stdout}\n${stderr}`
  // Checked before the positive words, because "not logged in" contains "logged in" and
  // "unauthenticated" contains "authenticated". Both outputs are searched, so it doesn't matter
  // which one the program writes to.
  const isOut = /not logged in|not signed in|not authenticated|unauthenticated/i.test(said)
  if (isOut || code !== 0 || !/logged in|signed in|authenticated/i.test(said)) return { state: 'signed-out' }
  const account = EMAIL.exec(said)?.[0]
  return { state: 'connected', ...(account && { account }) }
}
