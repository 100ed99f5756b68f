/*
 * Runs small plugin sources in a real `PluginRun` on a test engine and checks what the user is
 * told, what is logged and what changes in the document. `plugin` builds the run and collects that
 * output, but doesn't start it. A test then awaits `start`, and usually `ended`, before it
 * compares the results. Timers are real here, so the waits are chosen to fit the delays in the
 * plugin code and in `PluginRun`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { layer, testEngine } from '../../../../../engine/fixture.ts'
import { NodeHandle } from '../../../machine/codec.ts'
import { findCodeError } from './code-check.ts'
import { PluginRun, type RunEnvironment, type RunSpec } from './run.ts'

const runs: PluginRun[] = []
// Emptying the list keeps a run from being ended again after later tests. Runs that have already
// closed are no problem, because `end` returns at once for them.
afterEach(() => {
  for (const run of runs.splice(0)) run.end()
})

function plugin(code: string, spec: Partial<RunSpec> = {}, more: Partial<RunEnvironment> = {}) {
  const engine = testEngine()
  const { pageId } = engine.getSelection()
  let made = 0
  const told: string[] = []
  const logged: unknown[] = []
  const run: PluginRun = new PluginRun(
    {
      pluginId: 'rows',
      name: 'Rows',
      code,
      ui: {},
      manifest: { id: 'rows', name: 'Rows', api: '1.0.0', main: 'code.js' },
      development: false,
      editorType: 'vuzir',
      ...spec,
    },
    {
      engine: Object.assign(engine, { destroyed: false }),
      // The constructor of `PluginRun` calls this before `run` is assigned, so only the operations
      // themselves may use `run`, not the function that returns them.
      ops: () => ({
        'create.node': () => {
          // Opens the plugin's undo step before the document changes, as `write` requires.
          run.write()
          const id = `1:${100 + made++}`
          engine.applyChanges(
            { type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [layer(id, pageId, `a${made}`)] },
            'user',
          )
          return new NodeHandle(id, 'RECTANGLE')
        },
        'node.find': async () => null,
      }),
      tell: ({ kind, text }) => told.push(`${kind}: ${text}`),
      log: (_level, ...values) => logged.push(...values),
      ...more,
    },
  )
  runs.push(run)
  const count = () => engine.readNode(pageId, { childIds: true })?.childIds?.length ?? 0
  return { run, engine, told, logged, count }
}

// The handler creates two rectangles around an await, and a timer creates the third. The `Drag`
// transaction is opened before the 500 ms timer fires, so the queued timer call has to wait for
// its commit. A single undo then removes all three.
test('changes that a plugin makes over time wait for the user’s drag, and are one undo step', async () => {
  const { run, engine, count, told } = plugin(
    `vuzir.on('run', async ({ command }) => {
      vuzir.createRectangle()
      await vuzir.getNodeByIdAsync('')
      vuzir.createRectangle()
      setTimeout(() => { vuzir.createRectangle(); vuzir.closePlugin(command) }, 500)
    })`,
    { command: 'go' },
  )
  await run.start()
  await vi.waitFor(() => expect(count()).toBe(2))
  engine.txnBegin('Drag')
  await new Promise((resolve) => setTimeout(resolve, 600))
  expect(count()).toBe(2)
  engine.txnCommit()
  await run.ended
  expect([count(), told]).toEqual([3, ['message: go']])
  engine.undo()
  expect(count()).toBe(0)
})

test('a plugin that fails reports the reason, and one with an endless loop is stopped', async () => {
  const broken = plugin('null.x')
  await broken.run.start()
  await broken.run.ended
  expect(broken.told).toEqual([expect.stringMatching(/^failed: TypeError/)])
  // Only the end of the run is checked. A fatal error ends it directly. After any other error it
  // closes too, because a `run` listener no longer counts as something that can wake the plugin
  // once `run` was sent.
  const breaking = plugin(`vuzir.on('run', () => JSON.parse('['.repeat(1e6)))`)
  await breaking.run.start()
  await breaking.run.ended
  const looping = plugin("vuzir.on('run', () => { for (;;); })", {}, { sliceTimeoutMs: 400 })
  await looping.run.start()
  await looping.run.ended
  // A timeout is told to the user but not logged, so `logged` stays empty.
  expect([looping.told, looping.logged]).toEqual([['too-long: The plugin took too long and was stopped'], []])
})

// Most of these loops start in a promise callback or a timer, after the call that led to them
// could have returned. The last one spins inside a built-in function instead of a loop in the
// plugin's code.
test.each([
  '(async () => { await null; for (;;); })()',
  "vuzir.on('run', async () => { await null; for (;;); })",
  'const again = () => Promise.resolve().then(again); again()',
  'setInterval(async () => { await null; for (;;); }, 1)',
  'setTimeout(() => Array.prototype.includes.call({ length: 2 ** 53 - 1 }, 1))',
])('an endless loop stops the plugin: %s', async (code) => {
  const { run, told } = plugin(code, {}, { sliceTimeoutMs: 200 })
  await run.start()
  await run.ended
  // The exact list also shows that the timeout is told once, even if it is noticed in more than
  // one place.
  expect(told).toEqual(['too-long: The plugin took too long and was stopped'])
})

test.each([
  ['the code', 'const main = async () => { await null; null.x }\nmain()'],
  ['a listener', "vuzir.on('run', async () => { await vuzir.getNodeByIdAsync(''); null.x })"],
  ['a timer', 'setTimeout(async () => { await null; null.x }, 5)'],
  ['a message of its window', 'vuzir.ui.onmessage = async () => { await null; null.x }'],
])(
  'an error in an async function of %s is logged with its stack, and ends a plugin that has nothing left to do',
  async (_, code) => {
    const { run, told, logged } = plugin(code)
    await run.start()
    // Only the window case needs this message. The others get it too, which is harmless because
    // `queueVmCall` never throws and gives an empty string once the run has closed.
    void run.queueVmCall('__uiMessage', '{"message":1}')
    await run.ended
    expect(logged).toEqual([expect.stringMatching(/^TypeError: .+\n\s+at .*code\.js:\d/)])
    expect(told).toEqual([expect.stringMatching(/^failed: TypeError/)])
  },
)

// Each case meets one condition under which `failed` keeps the run open: a listener, a window or a
// pending timer. The error is then logged but not told to the user.
test.each([
  ['listens', "vuzir.on('selectionchange', () => {})", {}],
  ['has a window', '', { shows: () => true }],
  ['waits for something', 'setTimeout(() => {}, 1e6)', {}],
])('a plugin that still %s continues after an error', async (_, more, environment) => {
  const { run, told, logged } = plugin(
    `${more};\n(async () => { throw new Error('Once') })()`,
    {},
    environment,
  )
  await run.start()
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect([run.running, told]).toEqual([true, []])
  expect(logged).toEqual([expect.stringMatching(/^Once\n/)])
})

// Each callback works for 350 ms, which is over the 300 ms limit, so a pause of 150 ms follows. In
// 1500 ms that makes about three pauses with up to 30 page ticks each, well above the 20 required.
test('a plugin that is always busy leaves the user time to stop it', async () => {
  const { run } = plugin(
    'for (let i = 0; i < 9; i++) setInterval(() => { const end = Date.now() + 350; while (Date.now() < end); }, 0)',
  )
  await run.start()
  let turns = 0
  const page = setInterval(() => turns++, 5)
  await new Promise((resolve) => setTimeout(resolve, 1500))
  clearInterval(page)
  expect(turns).toBeGreaterThan(20)
  run.stop()
})

test('requests get a response from the plugin, or an error when it ends', async () => {
  const { run } = plugin(
    `vuzir.codegen.on('generate', ({ language }) => language === 'css' ? [{ title: 'A', code: 'b', language }] : new Promise(() => {}))
    vuzir.parameters.on('input', async ({ query, result }) => {
      result.setLoadingMessage('Looking')
      await null
      result.setSuggestions([query])
    })`,
  )
  await run.start()
  const node = new NodeHandle('1:1', 'FRAME')
  expect(await run.generateCode(node, 'css')).toEqual({
    result: [{ title: 'A', code: 'b', language: 'css' }],
  })
  const loading = vi.fn()
  expect(await run.parameterInput('k', 'star', {}, loading)).toMatchObject({
    suggestions: [{ name: 'star' }],
  })
  // The loading message went to the callback and left the request open, so the later suggestions
  // could still resolve it.
  expect(loading.mock.calls).toEqual([['Looking']])
  // The plugin's promise never resolves, so `stop` has to answer this request. It does so before
  // the 3000 ms limit for generating code would give a different error.
  const waiting = run.generateCode(node, 'never')
  run.stop()
  expect(await waiting).toEqual({ result: null, error: 'The plugin was closed' })
  expect(await run.parameterInput('k', '', {}, loading)).toEqual({ error: 'The plugin was closed' })
})

test.each([
  ['2.0.0', 'x', 'Unknown plugin api version "2.0.0"'],
  ['1.0.0', '', 'Code string cannot be empty'],
  ['1.0.0', 'a\n// b\nimport("x")', 'SyntaxError: possible import expression rejected around line 3'],
  ['1.0.0', 'a.import("x"); reimport("y")', null],
  ['1.0.0', '/** @type {import("./vuzir").Node} */\nlet a', null],
])('%s %j', (api, code, refusal) => expect(findCodeError(api, code)).toBe(refusal))
