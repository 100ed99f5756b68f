/*
 * Describes how Antigravity is started and how its output is read, both for turns of a chat and
 * for single prompts. Each plan includes a project file with the agent's folder and permissions,
 * and names it with the --project option. Chats may use the app's MCP server and can be resumed,
 * while single prompts get no MCP tools and have a line parser of their own. The program's answers
 * about models, sign-in and usage are parsed elsewhere and only connected here.
 */
import { createHash } from 'node:crypto'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isObject } from '../../../shared/json.ts'
import { explainGoogleError } from '../images/google-errors.ts'
import { createOneShotPrompt, promptWithContext, promptWithHistory } from '../prompts.ts'
import {
  parseAntigravityModels,
  parseAntigravityStatus,
  parseAntigravityUsage,
} from './antigravity-account.ts'
import { errorMessageIn, parseLine } from './antigravity-stream.ts'
import {
  CHAT_SERVER,
  CHAT_SERVER_PROMPT,
  deniedServers,
  mcpHeaders,
  modelArgument,
  parseTokenUsage,
  textOrEmpty,
  toSafeArgument,
} from './parsing.ts'
import type { CliPlan, CliSpec, CliTurn, Line, OneShotInput, OneShotPlan, OneShotStep } from './spec.ts'

export const AGY_DEFAULT_MODEL = 'gemini-3.8-flash-medium'
/**
 * Sent only at the start of a conversation. It tells the agent in words what the project file
 * enforces, so that it doesn't waste steps on calls that would be denied.
 */
const AGY_NOTE =
  'You work in a folder that holds nothing but the files attached to this chat. The design is not in it: use the MCP tools. Commands, web pages and other folders are closed to you, so don’t try them. Answer in the chat, not in files.'
const ATTACH_HOW = 'Look at each with view_file (it shows images and PDFs); they are in your workspace.'
/**
 * These rules apply to chats and to single prompts alike. Rules for MCP servers are added by each
 * plan, because they differ.
 */
const DENIED = ['command(*)', 'unsandboxed(*)', 'read_url(*)', 'execute_url(*)']

const antigravityHome = (home: string) => join(home, '.gemini', 'antigravity-cli')

export const antigravity: CliSpec = {
  id: 'antigravity',
  label: 'Antigravity (Google AI)',
  note: 'Google’s agent with your Google AI plan — Gemini models and image generation.',
  bins: ['agy'],
  ownServersOf: 'antigravity',
  models: [
    AGY_DEFAULT_MODEL,
    'gemini-3.8-flash-high',
    'gemini-3.8-flash-low',
    'gemini-3.1-pro-high',
    'gemini-3.1-pro-low',
  ],
  // The command that checks the sign-in also lists the models, so no second run is needed. Null
  // means that this output gave no list.
  modelsFromStatus: ({ code, stdout }) =>
    code === 0 ? parseAntigravityModels(stdout, AGY_DEFAULT_MODEL) : null,
  plan: planTurn,
  parse: parseLine,
  oneShot: planOneShot,
  // The session becomes part of a path, so it may only contain word characters and hyphens. One
  // such as "../x" gives no folders at all.
  imageDirs: (session, home) =>
    /^[\w-]+$/.test(session) ? [join(antigravityHome(home), 'brain', session)] : [],
  usage: { args: ['-p', '/usage', '--output-format', 'json'], parse: parseAntigravityUsage },
  auth: {
    status: {
      args: ['models'],
      parse: (result, env) => parseAntigravityStatus(result, env, join(antigravityHome(env.home), 'log')),
    },
    login: {
      kind: 'terminal',
      args: [],
      note: 'Antigravity opens in Terminal: sign in with your Google account in the browser, then type /quit.',
    },
    logout: { kind: 'terminal', args: [], note: 'Antigravity opens in Terminal: type /logout, then /quit.' },
  },
  install: {
    command: 'curl -fsSL https://antigravity.google/cli/install.sh | bash',
    page: 'https://antigravity.google/docs/cli/install',
  },
}

interface Project {
  name: string
  /** The only folder that the agent can access. */
  folder: string
  allow: string[]
  deny: string[]
}

/**
 * Creates the settings file from which the program reads its permissions. There is one for each working directory, so
 * that chats can't see each other's files.
 */
function buildProjectFile(home: string, cwd: string, { name, folder, allow, deny }: Project) {
  // The same working directory gives the same id each time, so a later turn replaces the file
  // instead of adding another. The id has to match in the file's name, its content and the
  // --project option.
  const id = `mirelo-${createHash('sha256').update(cwd).digest('hex').slice(0, 16)}`
  const project = {
    id,
    name,
    // as a file URL, because paths may contain special characters
    projectResources: { resources: [{ folderUri: pathToFileURL(folder).href }] },
    permissionGrants: { permissionGrants: { allow, deny } },
    v2Migrated: true,
  }
  const path = join(home, '.gemini', 'config', 'projects', `${id}.json`)
  return { id, path, text: JSON.stringify(project, null, 2) }
}

function planTurn(turn: CliTurn): CliPlan {
  const { request, mcp, cwd, home, attachmentsDir } = turn
  // An id that could be read as an option isn't passed on. The turn then starts a new
  // conversation, and its prompt contains the history instead.
  const resume = toSafeArgument(request.resume)
  // A resumed conversation already knows the earlier messages and the notes, so it only gets the
  // new prompt with its context.
  const prompt = resume
    ? promptWithContext(request, ATTACH_HOW)
    : [CHAT_SERVER_PROMPT, AGY_NOTE, promptWithHistory(request, ATTACH_HOW)].join('\n\n')
  // With attachments, the agent's folder is the parent of the one that holds them; otherwise it is
  // the working directory.
  const project = buildProjectFile(home, cwd, {
    name: 'Mirelo chats',
    folder: attachmentsDir ? dirname(attachmentsDir) : cwd,
    allow: [`mcp(${CHAT_SERVER}/*)`],
    deny: [...deniedServers(turn).map((name) => `mcp(${name}/*)`), ...DENIED],
  })
  // The address and headers go into a file, because the command line must not contain the access
  // token.
  const server = { serverUrl: mcp.url, headers: mcpHeaders(mcp) }
  return {
    args: [
      ...['-p', prompt, '--output-format', 'stream-json'],
      ...['--model', modelArgument(antigravity, request.model) ?? AGY_DEFAULT_MODEL, '--project', project.id],
      ...(resume ? ['--conversation', resume] : []),
    ],
    files: {
      [join('.agents', 'mcp_config.json')]: JSON.stringify({ mcpServers: { [CHAT_SERVER]: server } }),
      [project.path]: project.text,
    },
    passing: [project.path],
  }
}

/**
 * Plans a single prompt outside any chat. Nothing is allowed and every MCP server is denied, so
 * the agent can only answer from the prompt.
 */
function planOneShot(input: OneShotInput): OneShotPlan {
  const { cwd, home, schema } = input
  const project = buildProjectFile(home, cwd, {
    name: 'Mirelo AI',
    folder: cwd,
    allow: [],
    deny: ['mcp(*)', ...DENIED],
  })
  // As the usage query shows, a prompt can be a slash command, so these are turned off here for
  // text that happens to begin with a slash. A schema is optional and makes the program return
  // structured output.
  return {
    args: [
      ...['-p', createOneShotPrompt(input), '--output-format', 'stream-json'],
      ...['--model', modelArgument(antigravity, input.model) ?? AGY_DEFAULT_MODEL],
      ...['--project', project.id, '--disable-slash-commands'],
      ...(schema ? ['--json-schema', JSON.stringify(schema)] : []),
    ],
    files: { [project.path]: project.text },
    passing: [project.path],
    line: parseOneShotLine,
  }
}

/**
 * Returns what one line adds to the answer: the model, a piece of text, or the final result. No
 * state is needed, because steps aren't separated and tools aren't reported.
 */
function parseOneShotLine(line: Line): OneShotStep {
  const { event, init, step_update: step, result } = line
  if (event === 'init')
    return isObject(init) && textOrEmpty(init.model) ? { model: textOrEmpty(init.model) } : {}
  if (event === 'step_update' && isObject(step))
    return step.step_type === 'agent_response' && textOrEmpty(step.text_delta)
      ? { delta: textOrEmpty(step.text_delta) }
      : {}
  if (event !== 'result' || !isObject(result)) return {}
  const usage = parseTokenUsage(result.usage)
  // Added to failures too, since a failed prompt can also have used tokens.
  const spent = usage ? { usage } : {}
  if (result.status !== undefined && result.status !== 'SUCCESS') {
    const failure = explainGoogleError(errorMessageIn(result))
    return { ...spent, error: failure || `Antigravity stopped (${textOrEmpty(result.status)}).` }
  }
  const json = result.structured_output
  // Compares with null only, so that structured values such as 0 or false still count. The result
  // is then the same value as JSON text.
  if (json != null) return { ...spent, json, result: JSON.stringify(json) }
  return { ...spent, result: textOrEmpty(result.response) }
}
