/**
 * A stand-in for the command-line programs of agents. It is started under an agent's name, logs its arguments and
 * input, plays the steps of a scenario in that agent's output format, and calls tools through a real client.
 * `agent-programs.ts` describes scenarios.
 */
import { spawn } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

const [name, ...args] = process.argv.slice(2)
const folder = process.env.MIRELO_TEST_AGENTS
const log = (entry) =>
  appendFileSync(join(folder, 'log'), `${JSON.stringify({ pid: process.pid, name, ...entry })}\n`)
const scenario = JSON.parse(readFileSync(join(folder, 'scenario.json'), 'utf8'))
const wait = (ms) => new Promise((done) => setTimeout(done, ms))
/** Waits until the test has opened the gate with this name. */
async function passGate(name) {
  while (!existsSync(join(folder, name))) await wait(30)
}
const argument = (flag) => args[args.indexOf(flag) + 1]
const say = (line) => process.stdout.write(`${JSON.stringify(line)}\n`)
const serverIn = (file, own) => {
  if (!existsSync(file)) return null
  const { url, serverUrl, headers } = JSON.parse(readFileSync(file, 'utf8')).mcpServers[own]
  return { url: url ?? serverUrl, headers }
}
const counted = { input_tokens: 1200, output_tokens: 60 }

/**
 * For each agent: its output format, where its arguments name our tool server, and the output of its other commands.
 */
const PROGRAMS = {
  claude: {
    isTurn: args.includes('stream-json'),
    server: () => (args.includes('--mcp-config') ? serverIn(argument('--mcp-config'), 'quorix') : null),
    session: () => (args.includes('--resume') ? argument('--resume') : argument('--session-id')),
    begin: (session) =>
      say({
        type: 'system',
        subtype: 'init',
        session_id: session,
        model: 'opus-4-1',
        mcp_servers: [{ name: 'quorix', status: 'connected' }],
      }),
    text(words) {
      const event = { type: 'content_block_delta', delta: { type: 'text_delta', text: words } }
      say({ type: 'stream_event', event })
    },
    call(id, tool, input) {
      const content = [{ type: 'tool_use', id, name: `mcp__quorix__${tool}`, input }]
      say({ type: 'assistant', message: { content } })
    },
    result(id, content, isError) {
      const block = { type: 'tool_result', tool_use_id: id, content, is_error: isError }
      say({ type: 'user', message: { content: [block] } })
    },
    end(words) {
      say({ type: 'result', subtype: 'success', result: words, usage: counted })
    },
    commands: {
      'auth status': () =>
        signedIn()
          ? { loggedIn: true, email: 'ada@example.com', subscriptionType: 'max' }
          : { loggedIn: false },
      '-p /usage': () => ({
        local_command: 'usage',
        is_error: false,
        result:
          'Current session: 12% used · resets 5pm (Europe/Istanbul)\nCurrent week (all models): 104% used',
      }),
      '--version': () => '2.1.0 (Claude Code)',
    },
    signIn: 'auth login',
    signOut: 'auth logout',
  },
  codex: {
    isTurn: args[0] === 'exec',
    server() {
      const setting = (name) => {
        const found = args.find((each) => each.startsWith(`mcp_servers.quorix.${name}=`))
        return found && JSON.parse(found.slice(found.indexOf('=') + 1))
      }
      const token = process.env[setting('bearer_token_env_var')]
      return setting('url') ? { url: setting('url'), headers: { Authorization: `Bearer ${token}` } } : null
    },
    session: () => (args.includes('resume') ? argument('resume') : 'h1'),
    begin: (session) => say({ type: 'thread.started', thread_id: session }),
    text: (words) => say({ type: 'item.completed', item: { id: 'm', type: 'agent_message', text: words } }),
    call(id, tool, input) {
      const item = {
        id,
        type: 'mcp_tool_call',
        server: 'quorix',
        tool,
        arguments: input,
        status: 'in_progress',
      }
      say({ type: 'item.started', item })
    },
    result(id, content, isError) {
      const error = isError ? { message: content[0]?.text } : null
      const item = {
        id,
        type: 'mcp_tool_call',
        server: 'quorix',
        tool: called.get(id),
        result: { content },
        error,
      }
      say({ type: 'item.completed', item })
    },
    end: () => say({ type: 'turn.completed', usage: { ...counted, cached_input_tokens: 200 } }),
    commands: { 'login status': () => (signedIn() ? 'Logged in using ChatGPT' : 'Not logged in') },
    signIn: 'login',
    signOut: 'logout',
  },
  agy: {
    isTurn: args.includes('stream-json'),
    input: () => argument('-p'),
    server: () => serverIn('.agents/mcp_config.json', 'mirelo'),
    session: () => (args.includes('--conversation') ? argument('--conversation') : 'c1'),
    begin(session) {
      const file = join(process.env.HOME, '.gemini/config/projects', `${argument('--project')}.json`)
      log({ project: JSON.parse(readFileSync(file, 'utf8')), at: file })
      say({ event: 'init', conversation_id: session, init: { model: argument('--model') } })
    },
    text: (words) => step('s', { step_type: 'agent_response', text_delta: words }),
    call: (id, tool, input) =>
      step(id, {
        step_type: 'tool',
        state: 'ACTIVE',
        tool_name: 'call_mcp_tool',
        tool_info: { parameters: { ToolName: tool, Arguments: input } },
      }),
    result: (id, content, isError) =>
      step(id, {
        step_type: 'tool',
        state: isError ? 'ERROR' : 'DONE',
        tool_name: 'call_mcp_tool',
        tool_info: { output: content[0]?.text },
      }),
    end: (words) => say({ event: 'result', result: { status: 'SUCCESS', response: words, usage: counted } }),
    commands: { models: () => 'gemini-3.1-pro-high\tGemini 3.1 Pro (High)', '-p /usage': () => ({}) },
  },
  'cursor-agent': {
    isTurn: args.includes('stream-json'),
    input: () => args.at(-1),
    server: () => serverIn('.cursor/mcp.json', 'mirelo'),
    session: () => 'u1',
    begin: (session) => say({ type: 'system', subtype: 'init', session_id: session, model: 'auto' }),
    text(words) {
      const message = { content: [{ type: 'text', text: words }] }
      // this agent streams a text in parts and then sends the whole text again
      say({ type: 'assistant', timestamp_ms: 1, message })
      say({ type: 'assistant', message })
    },
    call(id, tool, input) {
      const mcpToolCall = { args: { toolName: tool, args: JSON.stringify(input) } }
      say({ type: 'tool_call', subtype: 'started', call_id: id, tool_call: { mcpToolCall } })
    },
    result(id, content, isError) {
      const result = isError ? { error: content[0]?.text } : { success: { content } }
      const mcpToolCall = { args: { toolName: called.get(id) }, result }
      say({ type: 'tool_call', subtype: 'completed', call_id: id, tool_call: { mcpToolCall } })
    },
    end: (words) => say({ type: 'result', is_error: false, result: words, usage: counted }),
    commands: { status: () => (signedIn() ? 'Logged in as ada@example.com' : 'Not logged in') },
    signIn: 'login',
    signOut: 'logout',
  },
}
/** The name of the tool of each call, by the call's id. */
const called = new Map()
const step = (index, more) =>
  say({ event: 'step_update', step_update: { conversation_id: 'c1', step_index: index, ...more } })

/** The latest result of each tool, by the tool's name. Later results are merged into earlier ones. */
const answers = {}
/** The texts of the message and of all tool results so far. */
const heard = []
function remember(tool, text) {
  heard.push(text)
  try {
    const answer = JSON.parse(text)
    answers[tool] = Array.isArray(answer) ? answer : { ...answers[tool], ...answer }
  } catch {
    // the result is plain text, not JSON
  }
}
/**
 * Fills in placeholders in the arguments of a call: `{{tool.field.0}}` is a value from a tool's result, and
 * `{{/pattern/}}` is the match in the texts so far.
 */
function filled(value) {
  if (typeof value === 'string') {
    const [, pattern, path] = /^\{\{(?:\/(.+)\/|(.+))\}\}$/.exec(value) ?? []
    if (pattern) {
      const found = new RegExp(pattern).exec(heard.join('\n'))?.[1]
      return /^-?\d+$/.test(found) ? Number(found) : found
    }
    return path ? path.split('.').reduce((all, part) => all?.[part], answers) : value
  }
  if (Array.isArray(value)) return value.map(filled)
  if (typeof value !== 'object' || !value) return value
  return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, filled(each)]))
}

/** While this file exists, all instances of this agent count as signed in. */
const account = join(folder, `${name}.account`)
const signedIn = () => existsSync(account)

const program = PROGRAMS[name]
const line = args.join(' ')
const starts = (command) => line.startsWith(command)

const command = Object.entries(program.commands).find(([each]) => starts(each))?.[1]
if (program.isTurn) await turn()
else if (!command && program.signIn && starts(program.signIn)) {
  console.log(`Browser didn't open? Use https://example.com/sign-in?from=${name}`)
  if (scenario.signIn) await passGate(scenario.signIn.until)
  writeFileSync(account, '')
} else if (program.signOut && starts(program.signOut)) rmSync(account, { force: true })
else {
  log({ command: args })
  const answer = command?.() ?? (starts('--version') ? '1.0.0' : starts('--help') ? 'Usage' : undefined)
  if (answer === undefined) {
    console.error(`unknown: ${line}`)
    process.exit(2)
  }
  console.log(typeof answer === 'string' ? answer : JSON.stringify(answer))
}

async function turn() {
  let input = program.input?.() ?? ''
  for await (const chunk of process.stdin) input += chunk
  const files = readdirSync('.')
  const modes = Object.fromEntries(files.map((file) => [file, statSync(file).mode & 0o777]))
  heard.push(input)
  const server = program.server()
  log({ args, input, cwd: process.cwd(), files: modes, server, env: process.env })
  // The user's message is the last paragraph of the input. Skills and notes come before it and may contain the same
  // words
  const asked = input.slice(input.trimEnd().lastIndexOf('\n\n') + 1)
  const wordsIn = (text) => Object.keys(scenario.turns).find((words) => text.includes(words))
  const message = wordsIn(asked) ?? wordsIn(input)
  // Load the client only here: it takes longer than all the rest. On a busy machine, the application would otherwise give
  // up waiting for the account's status, and list the agent as signed out.
  const { Client } = await import('@modelcontextprotocol/sdk/client/index.js')
  const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js')
  const client = new Client({ name, version: '1' })
  // a single question is asked without a tool server
  const connected =
    server &&
    client
      .connect(
        new StreamableHTTPClientTransport(new URL(server.url), { requestInit: { headers: server.headers } }),
      )
      .catch((error) => log({ failed: error.message }))
  program.begin(program.session())
  let [said, calls] = ['', 0]
  for (const todo of scenario.turns[message] ?? []) {
    if (todo.wait) await wait(todo.wait)
    if (todo.until) await passGate(todo.until)
    if (todo.say) {
      program.text(todo.say)
      said += todo.say
    }
    if (todo.raw) process.stdout.write(todo.raw)
    if (todo.tools) {
      await connected
      log({ tools: (await client.listTools()).tools.map((tool) => tool.name) })
    }
    if (todo.call) {
      await connected
      const id = `t${++calls}`
      const given = filled(todo.args ?? {})
      const began = performance.now()
      called.set(id, todo.call)
      program.call(id, todo.call, given)
      const answer = await client
        .callTool({ name: todo.call, arguments: given }, undefined, { timeout: 600_000 })
        .catch((error) => ({ content: [{ type: 'text', text: error.message }], isError: true }))
      log({
        call: todo.call,
        ms: performance.now() - began,
        text: answer.content.map((item) => item.text).join('\n'),
        isError: !!answer.isError,
      })
      for (const { text } of answer.content) if (text) remember(todo.call, text)
      program.result(id, answer.content, !!answer.isError)
    }
    if (todo.stubborn) {
      process.on('SIGINT', () => log({ interrupted: true }))
      const own = spawn('/bin/sh', ['-c', 'trap "" INT TERM; sleep 300'], { stdio: 'inherit' })
      const away = spawn('/bin/sh', ['-c', 'trap "" INT TERM; sleep 300'], {
        stdio: 'ignore',
        detached: true,
      })
      log({ started: own.pid, detached: away.pid })
    }
    if (todo.exit !== undefined) {
      if (todo.error) process.stderr.write(todo.error)
      process.exit(todo.exit)
    }
  }
  program.end(said)
  await connected
  await client.close()
  process.exit(0)
}
