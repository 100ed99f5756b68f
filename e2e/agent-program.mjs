/**
 * Plays agents' programs, by the name under which it is started. It keeps what it was given, does what its scenario says
 * in the program's own words, and calls tools as a real client does. `agent-programs.ts` says what a scenario holds.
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
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'

const [name, ...args] = process.argv.slice(2)
const folder = process.env.MIRELO_TEST_AGENTS
const log = (entry) =>
  appendFileSync(join(folder, 'log'), `${JSON.stringify({ pid: process.pid, name, ...entry })}\n`)
const scenario = JSON.parse(readFileSync(join(folder, 'scenario.json'), 'utf8'))
const wait = (ms) => new Promise((done) => setTimeout(done, ms))
const argument = (flag) => args[args.indexOf(flag) + 1]
const say = (line) => process.stdout.write(`${JSON.stringify(line)}\n`)

/** How each program speaks, where it finds our server, and what its commands answer. */
const PROGRAMS = {
  claude: {
    isTurn: args.includes('stream-json'),
    server: () => {
      const { url, headers } = JSON.parse(readFileSync(argument('--mcp-config'), 'utf8')).mcpServers.quorix
      return { url, headers }
    },
    session: () => (args.includes('--resume') ? argument('--resume') : argument('--session-id')),
    begin: (session) =>
      say({
        ...{ type: 'system', subtype: 'init', session_id: session, model: 'opus-4-1' },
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
      const usage = { input_tokens: 1200, output_tokens: 60 }
      say({ type: 'result', subtype: 'success', result: words, usage })
    },
    commands: {
      'auth status': () =>
        signedIn()
          ? { loggedIn: true, email: 'ada@example.com', subscriptionType: 'max' }
          : { loggedIn: false },
      '-p /usage': () => ({
        ...{ local_command: 'usage', is_error: false },
        result:
          'Current session: 12% used · resets 5pm (Europe/Istanbul)\nCurrent week (all models): 104% used',
      }),
      '--version': () => '2.1.0 (Claude Code)',
    },
    signIn: 'auth login',
    signOut: 'auth logout',
  },
}

/** A file says who is signed in, for all that are started. */
const account = join(folder, `${name}.account`)
const signedIn = () => existsSync(account)

const program = PROGRAMS[name]
const line = args.join(' ')
const starts = (command) => line.startsWith(command)

if (program.isTurn) await turn()
else if (starts(program.signIn)) {
  console.log(`Browser didn't open? Use https://example.com/sign-in?from=${name}`)
  await wait(scenario.signInMs ?? 300)
  writeFileSync(account, '')
} else if (starts(program.signOut)) rmSync(account, { force: true })
else {
  log({ command: args })
  const answer = Object.entries(program.commands).find(([command]) => starts(command))?.[1]()
  if (answer === undefined) {
    console.error(`unknown: ${line}`)
    process.exit(2)
  }
  console.log(typeof answer === 'string' ? answer : JSON.stringify(answer))
}

async function turn() {
  let input = ''
  for await (const chunk of process.stdin) input += chunk
  const files = readdirSync('.')
  const modes = Object.fromEntries(files.map((file) => [file, statSync(file).mode & 0o777]))
  const { url, headers } = program.server()
  log({ args, input, cwd: process.cwd(), files: modes, server: { url, headers }, env: process.env })
  const message = Object.keys(scenario.turns).find((words) => input.includes(words))
  const client = new Client({ name, version: '1' })
  const connected = client
    .connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
    .catch((error) => log({ failed: error.message }))
  program.begin(program.session())
  let [said, calls] = ['', 0]
  for (const step of scenario.turns[message] ?? []) {
    if (step.wait) await wait(step.wait)
    if (step.say) {
      program.text(step.say)
      said += step.say
    }
    if (step.raw) process.stdout.write(step.raw)
    if (step.tools) {
      await connected
      log({ tools: (await client.listTools()).tools.map((tool) => tool.name) })
    }
    if (step.call) {
      await connected
      const id = `t${++calls}`
      program.call(id, step.call, step.args ?? {})
      const answer = await client
        .callTool({ name: step.call, arguments: step.args ?? {} }, undefined, { timeout: 600_000 })
        .catch((error) => ({ content: [{ type: 'text', text: error.message }], isError: true }))
      log({
        call: step.call,
        text: answer.content.map((item) => item.text).join('\n'),
        isError: !!answer.isError,
      })
      program.result(id, answer.content, !!answer.isError)
    }
    if (step.stubborn) {
      process.on('SIGINT', () => log({ interrupted: true }))
      const own = spawn('/bin/sh', ['-c', 'trap "" INT TERM; sleep 300'], { stdio: 'inherit' })
      log({ started: own.pid })
    }
    if (step.exit !== undefined) {
      if (step.error) process.stderr.write(step.error)
      process.exit(step.exit)
    }
  }
  program.end(said)
  await connected
  await client.close()
  process.exit(0)
}
