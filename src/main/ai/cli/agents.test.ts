/*
 * Runs the specs of the command-line agents on made-up turns and made-up output, without starting
 * a program. One half of the checks concerns plans: the arguments, the files to write and the
 * permissions in them. The other half concerns parsing, where lines of output go through a spec's
 * parser and the resulting events are compared. The helpers below build a turn, parse a list of
 * lines as one run, and pick the texts or errors out of the events.
 */
import { expect, test } from 'vitest'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { parseAntigravityModels, parseAntigravityUsage } from './antigravity-account.ts'
import { parseCodexStatus } from './codex.ts'
import { exceedsCommandLineLimit, planWithinCommandLineLimit } from './command-line-limits.ts'
import { parseCursorStatus } from './cursor-agent.ts'
import type { CliTurn, Line } from './spec.ts'
import { CLI_SPECS, findCliSpec } from './specs.ts'

/**
 * Fields in the argument replace those of the request only, so a test that needs another field of
 * the turn, such as otherServers, has to spread the result. The folder's name contains "#", which
 * would begin a fragment if it were put into a file URL without escaping.
 */
const turn = (more: object = {}): CliTurn => ({
  request: {
    chatId: 'c',
    providerId: 'x',
    prompt: 'Hello',
    history: [],
    attachments: [],
    skills: [],
    context: { fileName: 'F', pageName: 'P', selection: [] },
    connectors: [],
    ...more,
  },
  mcp: { url: 'http://127.0.0.1:1/mcp', token: 'tok' },
  cwd: '/data/a#b/c',
  sessionId: 's',
  mcpConfigPath: '/data/a#b/c/mcp.json',
  home: '/home/ada',
})
/**
 * Parses the lines as one run. They share one state, because parsers remember tool names and
 * streamed text from line to line, so a test must pass related lines in a single call.
 */
const read = (id: string, lines: Line[]): AgentEvent[] => {
  const state = { tools: new Map<string, string>(), streamed: false }
  return lines.flatMap((line) => findCliSpec(id)!.parse(line, state))
}
/**
 * Other events count as empty text, so the result is exactly what a reader of the answer would
 * see, including blank lines between parts.
 */
const words = (events: AgentEvent[]) =>
  events.map((event) => (event.type === 'text' ? event.delta : '')).join('')
const errors = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'error' ? event.message : []))

// The loop covers every spec, so an agent added to the list is checked too.
test('no command line contains the access token, or a name that looks like an option', () => {
  for (const spec of CLI_SPECS) {
    // Each of these values would be read as an option if it were passed on unchanged.
    const { args } = spec.plan(turn({ model: '--yolo', effort: '-x', resume: '-r' }))
    // Joining with spaces lets the pattern check an option together with its value, as in
    // "--conversation -r". The word boundary after "tok" keeps ordinary words such as "token" in a
    // prompt from matching.
    expect(args.join(' ')).not.toMatch(/tok\b|--yolo|-x\b|(?:resume|conversation) -r/)
  }
})

// The list of other servers includes "mirelo", the chat's own server. It must not be denied, or
// the agent would lose the design tools.
test('denies agents in chats the tools of the user’s own servers', () => {
  const own = { ...turn(), otherServers: ['quorix', 'bank', 'mirelo'] }
  // The entries of passing are also keys of files, which is how the permissions are found here.
  const { files, passing } = findCliSpec('antigravity')!.plan(own)
  const { deny } = JSON.parse(files![passing![0]!]!).permissionGrants.permissionGrants
  // The rules for servers come before the fixed ones, so "command(*)" is third after two servers.
  expect(deny.slice(0, 3)).toEqual(['mcp(quorix/*)', 'mcp(bank/*)', 'command(*)'])
  const cursor = findCliSpec('cursor-agent')!.plan(own)
  const rights = JSON.parse(cursor.files!['.cursor/cli.json']!).permissions.deny
  expect(rights.slice(-2)).toEqual(['Mcp(quorix:*)', 'Mcp(bank:*)'])
  expect(Object.keys(JSON.parse(cursor.files!['.cursor/mcp.json']!).mcpServers)).toEqual(['mirelo'])
  expect(cursor.args.at(-1)).toContain('"mirelo" MCP tools')
})

// A plan deletes nothing itself: the test checks that the permissions file is the first path in
// passing.
test('Antigravity can access only the chat’s folder, and its permissions are deleted afterwards', () => {
  const plan = findCliSpec('antigravity')!.plan(turn({ resume: 'c1' }))
  const [path] = plan.passing!
  const project = JSON.parse(plan.files![path!]!)
  // This turn has no folder for attachments, so the working directory is the one that is shared,
  // with "#" written as %23.
  expect(project.projectResources.resources).toEqual([{ folderUri: 'file:///data/a%23b/c' }])
  expect(project.permissionGrants.permissionGrants.allow).toEqual(['mcp(mirelo/*)'])
  expect(plan.args.slice(-2)).toEqual(['--conversation', 'c1'])
  // The prompt is the argument after "-p". A resumed conversation has already received the note
  // about the tools in its first turn, so only a new one gets it.
  expect(plan.args[1]).not.toContain('MCP tools')
  expect(findCliSpec('antigravity')!.plan(turn()).args[1]).toContain('"mirelo" MCP tools')
})

/**
 * Updates with the same index belong to one step and get the same event id, such as "c1:3" for
 * index 3.
 */
const step = (index: number, more: object) => ({
  event: 'step_update',
  step_update: { conversation_id: 'c1', step_index: index, ...more },
})
test('separates texts of Antigravity with blank lines and hides its internal tools', () => {
  const view = (path: string) => ({
    step_type: 'tool',
    state: 'ACTIVE',
    tool_name: 'view_file',
    tool_info: { parameters: { AbsolutePath: path } },
  })
  const call = { ToolName: 'create_nodes', Arguments: { a: 1 } }
  // Step 1 arrives in two pieces that must join without a gap. The second update of step 2 has no
  // path, so it can only be hidden because the first one was. Likewise, the second update of step
  // 3 doesn't name its tool, and the name has to come from the state.
  const events = read('antigravity', [
    { event: 'init', conversation_id: 'c1', init: { model: 'gemini' } },
    step(1, { step_type: 'agent_response', text_delta: 'Hel' }),
    step(1, { step_type: 'agent_response', text_delta: 'lo' }),
    step(2, view('/home/ada/.gemini/antigravity-cli/brain/x')),
    step(2, { step_type: 'tool', state: 'DONE', tool_name: 'view_file' }),
    step(3, {
      step_type: 'tool',
      state: 'ACTIVE',
      tool_name: 'call_mcp_tool',
      tool_info: { parameters: call },
    }),
    step(3, { step_type: 'tool', state: 'DONE', tool_info: { output: 'Made\n2' } }),
    step(4, {
      step_type: 'subagent',
      state: 'DONE',
      subagent_info: { subagents: [{ type_name: 'image_x' }] },
    }),
    step(5, { step_type: 'agent_response', text_delta: 'World' }),
  ])
  // The blank line appears once, although three steps without text lie between the two texts.
  expect(words(events)).toBe('Hello\n\nWorld')
  // Step 4 has no running event, because its only update says that it is done.
  expect(events.filter(({ type }) => type === 'tool')).toEqual([
    { type: 'tool', id: 'c1:3', name: 'create_nodes', args: { a: 1 }, state: 'running' },
    { type: 'tool', id: 'c1:3', name: 'create_nodes', state: 'done', summary: 'Made' },
    { type: 'tool', id: 'c1:4', name: 'generate_image', state: 'done' },
  ])
})
// The cases show the order of the rules: a stop by the user, then a failed status, then denied
// actions. Denials count because the response is only a space, a repeated one is named once, and
// "look" stands in for a missing display name. The last case has no status and gives no error, so
// the first error is undefined.
test.each([
  [{ status: 'CANCELED' }, 'Antigravity stopped.'],
  [{ status: 'FAILED' }, 'Antigravity stopped (FAILED).'],
  [
    { status: 'ERROR', error: '{"error":{"code":429,"message":"Resource has been exhausted."}}' },
    'Google’s rate limit: Resource has been exhausted.',
  ],
  [
    {
      status: 'SUCCESS',
      response: ' ',
      denied_actions: [
        { display_name: 'run a command' },
        { display_name: 'run a command' },
        { action: 'look' },
      ],
    },
    'Antigravity wasn’t allowed to run a command, look here.',
  ],
  [{ response: 'Done' }, undefined],
])('converts Antigravity’s result %j to “%s”', (result, message) =>
  expect(errors(read('antigravity', [{ event: 'result', result }]))[0]).toBe(message),
)

// Pieces of text have a timestamp here, and whole messages don't. A whole message repeats the
// pieces before it, so it may only be shown if nothing has been streamed since the last one.
test('shows Cursor’s text only once, and lets it read files only if some are attached', () => {
  const said = (text: string, timestamp_ms?: number) => ({
    type: 'assistant',
    message: { content: [{ type: 'text', text }] },
    ...(timestamp_ms && { timestamp_ms }),
  })
  // The inner arguments are JSON in a string, but the event must contain them as an object.
  const call = (subtype: string, more: object = {}) => ({
    type: 'tool_call',
    subtype,
    call_id: 'k1',
    tool_call: { mcpToolCall: { args: { toolName: 'get_selection', args: '{"a":1}' }, ...more } },
  })
  // "Do" and "ne" are pieces, and "Done" repeats them, so it must disappear. " and whole" comes
  // without pieces before it, so it must be shown.
  const events = read('cursor-agent', [
    ...[said('Do', 1), said('ne', 2), said('Done'), call('started')],
    ...[call('completed', { result: { rejected: {} } }), said(' and whole')],
    { type: 'result', is_error: true, result: 'Not logged in' },
  ])
  expect(words(events)).toBe('Done and whole')
  expect(events).toContainEqual({
    type: 'tool',
    id: 'k1',
    name: 'get_selection',
    state: 'error',
    summary: 'Rejected',
  })
  expect(events).toContainEqual({
    type: 'tool',
    id: 'k1',
    name: 'get_selection',
    args: { a: 1 },
    state: 'running',
  })
  // The program's own words stay in brackets, so that the cause isn't lost behind the advice to
  // sign in.
  expect(errors(events)).toEqual([
    'Cursor Agent isn’t signed in on this computer (Not logged in). Sign in from Agent settings.',
  ])
  const rights = (more: object) =>
    JSON.parse(findCliSpec('cursor-agent')!.plan(turn(more)).files!['.cursor/cli.json']!).permissions.deny
  // Without attachments there is nothing to read, so all reading is denied. With one, the general
  // rule has to go, and rules for particular folders such as .ssh take its place.
  expect(rights({})).toEqual(['Shell(*)', 'Write(**)', 'Read(**)', 'Mcp(quorix:*)'])
  const attached = rights({ attachments: [{ path: '/a.png', name: 'a', mime: 'image/png' }] })
  expect(attached).toContain('Read(**/.ssh/**)')
  expect(attached).not.toContain('Read(**)')
})

// Two messages are separated by a blank line, and reasoning isn't shown as text. The notice about
// reconnecting isn't an error of the turn, and the failure at the end repeats an error that was
// already reported.
test('shows each message and error of Codex once, and counts cached tokens once', () => {
  const item = (type: string, of: object) => ({ type: `item.${type}`, item: of })
  const tool = { id: 'i0', type: 'mcp_tool_call', server: 'quorix', tool: 'create_nodes' }
  const events = read('codex', [
    { type: 'thread.started', thread_id: 'h1' },
    item('started', { ...tool, arguments: {} }),
    item('completed', { ...tool, result: { content: [{ type: 'text', text: 'Made' }] }, error: null }),
    item('completed', { id: 'i1', type: 'reasoning', text: 'Hm' }),
    item('completed', { id: 'i2', type: 'agent_message', text: 'One' }),
    item('completed', { id: 'i3', type: 'agent_message', text: 'Two' }),
    { type: 'error', message: 'Reconnecting... 1/5' },
    { type: 'error', message: 'It broke' },
    { type: 'turn.failed', error: { message: 'It broke' } },
    { type: 'turn.completed', usage: { input_tokens: 1200, cached_input_tokens: 200, output_tokens: 60 } },
  ])
  expect(words(events)).toBe('One\n\nTwo')
  expect(errors(events)).toEqual(['It broke'])
  expect(events).toContainEqual({
    type: 'tool',
    id: 'i0',
    name: 'create_nodes',
    state: 'done',
    summary: 'Made',
  })
  // The 200 cached tokens are part of the 1200, so the input stays 1200 and doesn't become 1400.
  expect(events.at(-1)).toEqual({ type: 'usage', usage: { input: 1200, output: 60 } })
})

test('parses accounts, models and plans from the output of programs', () => {
  const said = (stdout: string, code = 0) => ({ code, stdout, stderr: '' })
  expect(parseCodexStatus(said('Logged in using ChatGPT'))).toEqual({ state: 'connected', plan: 'ChatGPT' })
  expect(parseCodexStatus(said('Logged in using an API key - sk-***'))).toMatchObject({ plan: 'API key' })
  expect(parseCodexStatus(said('Not logged in'))).toEqual({ state: 'signed-out' })
  // The exit code outweighs the text: a program that fails isn't signed in, whatever it says.
  expect(parseCodexStatus(said('Logged in', 1))).toEqual({ state: 'signed-out' })
  expect(parseCursorStatus(said('✓ Logged in as ada@example.com'))).toMatchObject({
    account: 'ada@example.com',
  })
  expect(parseCursorStatus(said('Not authenticated'))).toEqual({ state: 'signed-out' })
  // The heading has no tab and is left out. The preferred model moves to the front, although it is
  // listed second.
  expect(parseAntigravityModels('MODELS\nx-low\tX (Low)\ny-high\tY (High)', 'y-high')).toEqual({
    models: ['y-high', 'x-low'],
    labels: { 'x-low': 'X (Low)', 'y-high': 'Y (High)' },
  })
  // A quarter remains, so 75% is used. The second window has no fraction, so it must be left out
  // rather than shown as unused.
  const buckets = [
    { window: '5h', remaining_fraction: 0.25, reset_time: '2027-01-01T00:00:00Z' },
    { window: 'x' },
  ]
  const usage = { command: { name: 'usage' }, data: { groups: [{ name: 'Gemini', buckets }] } }
  expect(parseAntigravityUsage(said(JSON.stringify(usage)))).toEqual([
    { label: '5-hour limit', usedPct: 75, group: 'Gemini', resetsAt: Date.UTC(2027, 0, 1) },
  ])
})

test('leaves out a chat’s oldest messages until the command line is short enough', () => {
  // Three messages of 60,000 characters are too much for one command line. The oldest has to go
  // and the newest has to stay; the test leaves open what happens to the middle one.
  const history = ['a', 'b', 'c'].map((sign) => ({ role: 'user' as const, text: sign.repeat(60_000) }))
  const spec = findCliSpec('cursor-agent')!
  const plan = planWithinCommandLineLimit(spec, turn({ history }), 'linux')!
  expect(plan.args.at(-1)).not.toContain('aaa')
  expect(plan.args.at(-1)).toContain('ccc')
  // Here the prompt itself is too long, and there is no history to leave out, so no plan is
  // possible. Each "ş" takes two bytes in UTF-8.
  expect(planWithinCommandLineLimit(spec, turn({ prompt: 'ş'.repeat(500_000) }), 'linux')).toBeNull()
  // The same length is too much on Windows but not on Linux, so the platform has to be passed in.
  expect([
    exceedsCommandLineLimit(['x'.repeat(33_000)], 'win32'),
    exceedsCommandLineLimit(['x'.repeat(33_000)], 'linux'),
  ]).toEqual([true, false])
})
