import { MCP_SERVER_NAME, SYSTEM_PROMPT } from '../../../shared/agents/prompts.ts'
import type { AuthState } from '../../../shared/agents/providers.ts'
import type { AgentEvent, TokenUsage } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { createOneShotPrompt, promptWithContext, promptWithHistory } from '../prompts.ts'
import {
  effortArgument,
  modelArgument,
  parseTokenUsage,
  shortToolName,
  summarizeResult,
  textOrEmpty,
  toSafeArgument,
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

const ATTACH_HOW =
  'The pictures among them are in this message. You can’t open other files: ask the user about them if you need to.'
/**
 * Environment variable that passes the access token to the program. On the command line, other users of the device
 * could read the token.
 */
const TOKEN_VARIABLE = 'MIRELO_MCP_TOKEN'
/** Options that run the program without access to files and without a shell. */
const CONFINED_OPTIONS = [
  ...['exec', '--json', '--skip-git-repo-check', '--sandbox', 'read-only', '--disable', 'shell_tool'],
  '--ignore-user-config',
]

export const codex: CliSpec = {
  id: 'codex',
  label: 'Codex',
  bins: ['codex'],
  models: ['default'],
  efforts: ['medium', 'low', 'high', 'xhigh'],
  plan: planTurn,
  parse: parseLine,
  oneShot: planOneShot,
  auth: {
    status: { args: ['login', 'status'], parse: parseCodexStatus },
    login: { kind: 'background', args: ['login'] },
    logout: { kind: 'command', args: ['logout'] },
  },
  install: {
    command: 'npm install -g @openai/codex',
    page: 'https://developers.openai.com/codex/cli',
  },
}

/** Returns the options that set a configuration value, which the program parses as TOML. */
const configOption = (name: string, value: string) => ['-c', `${name}=${JSON.stringify(value)}`]

function modelOptions(request: { model?: string; effort?: string }): string[] {
  const model = modelArgument(codex, request.model)
  const effort = effortArgument(codex, request.effort)
  return [
    ...(model ? ['--model', model] : []),
    ...(effort ? configOption('model_reasoning_effort', effort) : []),
  ]
}

/**
 * Returns the options for attached images. The "=" is needed: without it, the program takes the next argument for
 * another image.
 */
const imageOptions = (paths: readonly string[]) => paths.map((path) => `--image=${path}`)

function planTurn({ request, mcp }: CliTurn): CliPlan {
  const resume = toSafeArgument(request.resume)
  const server = `mcp_servers.${MCP_SERVER_NAME}`
  const images = request.attachments.filter(({ mime }) => mime.startsWith('image/'))
  return {
    args: [
      ...CONFINED_OPTIONS,
      ...configOption(`${server}.url`, mcp.url),
      ...configOption(`${server}.bearer_token_env_var`, TOKEN_VARIABLE),
      // No user can confirm tool calls here. Without this setting, the program would cancel all calls that change
      // something.
      ...configOption(`${server}.default_tools_approval_mode`, 'approve'),
      ...modelOptions(request),
      ...(resume ? ['resume', resume] : []),
      ...imageOptions(images.map(({ path }) => path)),
      '-',
    ],
    stdin: resume
      ? promptWithContext(request, ATTACH_HOW)
      : `${SYSTEM_PROMPT}\n\n${promptWithHistory(request, ATTACH_HOW)}`,
    env: { [TOKEN_VARIABLE]: mcp.token },
  }
}

/** Returns the number of used tokens. Reads only the two totals, which already include cached input and reasoning. */
const parseUsage = (line: Line): TokenUsage | null => {
  const { input_tokens, output_tokens } = isObject(line.usage) ? line.usage : {}
  return parseTokenUsage({ input_tokens, output_tokens })
}

function findFailure({ type, message, error }: Line): string | null {
  const words = textOrEmpty(message) || (isObject(error) ? textOrEmpty(error.message) : textOrEmpty(error))
  if (type === 'turn.failed') return words || 'Codex stopped.'
  // ignore "Reconnecting", which the program reports as an error each time it reconnects by itself
  return type === 'error' && words && !/^reconnecting/i.test(words) ? words : null
}

function parseLine(line: Line, state: ParseState): AgentEvent[] {
  if (line.type === 'thread.started')
    return textOrEmpty(line.thread_id) ? [{ type: 'session', resume: textOrEmpty(line.thread_id) }] : []
  if (line.type === 'turn.completed') {
    const usage = parseUsage(line)
    return usage ? [{ type: 'usage', usage }] : []
  }
  const failure = findFailure(line)
  if (failure !== null) {
    // the program repeats the same error at the end of the turn, so show it only once
    if (state.failure === failure) return []
    state.failure = failure
    return [{ type: 'error', message: signedOutMessage(failure) ?? failure }]
  }
  return isObject(line.item) ? parseItem(line.item, line.type === 'item.completed', state) : []
}

const signedOutMessage = (why: string): string | null =>
  /not logged in|not signed in|\b401\b|codex login/i.test(why)
    ? t('{agent} isn’t signed in on this computer ({why}). Sign in from Agent settings.', {
        agent: codex.label,
        why,
      })
    : null

function parseItem(item: Record<string, unknown>, isCompleted: boolean, state: ParseState): AgentEvent[] {
  if (item.type === 'agent_message') {
    // texts arrive complete, so ignore the events before the end of a message
    if (!isCompleted || !textOrEmpty(item.text)) return []
    const delta = `${state.streamed ? '\n\n' : ''}${textOrEmpty(item.text)}`
    state.streamed = true
    return [{ type: 'text', delta }]
  }
  const id = textOrEmpty(item.id)
  if (item.type !== 'mcp_tool_call' || !id) return []
  const name = shortToolName(textOrEmpty(item.tool)) || 'tool'
  if (!isCompleted) return [{ type: 'tool', id, name, args: item.arguments, state: 'running' }]
  const { error, result, status } = item
  const failure = textOrEmpty(error) || (isObject(error) ? textOrEmpty(error.message) : '')
  const isFailed = failure !== '' || status === 'failed'
  const summary = summarizeResult(failure || (isObject(result) ? result.content : result))
  return [{ type: 'tool', id, name, state: isFailed ? 'error' : 'done', ...(summary && { summary }) }]
}

function planOneShot(input: OneShotInput): OneShotPlan {
  let [said, failure] = ['', '']
  return {
    args: [
      ...[...CONFINED_OPTIONS, '--ephemeral', ...modelOptions(input)],
      ...imageOptions((input.images ?? []).map(({ path }) => path)),
      '-',
    ],
    stdin: createOneShotPrompt(input),
    line(line) {
      const words = findFailure(line)
      if (words !== null) {
        failure = words
        return line.type === 'turn.failed' ? { error: failure } : {}
      }
      if (line.type === 'turn.completed') {
        const usage = parseUsage(line)
        return { result: said, ...(usage && { usage }) }
      }
      const item = isObject(line.item) ? line.item : {}
      if (line.type !== 'item.completed' || item.type !== 'agent_message' || !textOrEmpty(item.text))
        return {}
      const delta = `${said && '\n\n'}${textOrEmpty(item.text)}`
      said += delta
      return { delta }
    },
  }
}

export function parseCodexStatus({ code, stdout, stderr }: RunResult): AuthState {
  const said = `${stdout}\n${stderr}`.trim()
  if (code !== 0 || !/logged in/i.test(said) || /not logged in/i.test(said)) return { state: 'signed-out' }
  const way = /using (?:an? )?([^\n-]*)/i.exec(said)?.[1]?.trim()
  if (!way) return { state: 'connected' }
  const plan = /chatgpt/i.test(way) ? 'ChatGPT' : /^api key/i.test(way) ? 'API key' : way
  return { state: 'connected', plan }
}
