import { spawn } from 'node:child_process'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { AiError, createCancelledError } from '../../../shared/ai/errors.ts'
import type { AiEvent, AiRunRequest } from '../../../shared/ai/runs.ts'
import type { CliSpec } from '../cli/spec.ts'
import { parseAiRunRequest } from './request.ts'
import { askModel } from './run.ts'

const folders: string[] = []
afterEach(async () => {
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true })
})

/** Runs shell scripts in place of an agent's program, one for each question. */
async function run(scripts: string[], more: Partial<AiRunRequest> = {}, abort?: (stop: () => void) => void) {
  const workDir = await mkdtemp(join(tmpdir(), 'runs-'))
  folders.push(workDir)
  const prompts: string[] = []
  const spec = {
    id: 'agent',
    label: 'Agent',
    oneShot: ({ prompt }) => {
      const script = scripts[prompts.length]!
      prompts.push(prompt)
      return { args: ['-c', script], line: (line) => line }
    },
  } as Partial<CliSpec> as CliSpec
  const events: AiEvent[] = []
  const stop = new AbortController()
  abort?.(() => stop.abort(createCancelledError()))
  await askModel(
    parseAiRunRequest({ runId: 'r', action: 'rewrite', system: 's', prompt: 'p', ...more }),
    {
      refusal: async (action) => (action === 'translate' ? new AiError('over-limit', 'All used') : null),
      resolve: async () => ({ kind: 'cli', providerId: 'agent', spec, path: '/bin/sh' }),
      programs: { spawn, end: (child) => child.kill('SIGKILL'), env: () => process.env },
      takesSchema: async () => false,
      workDir,
      home: workDir,
    },
    (event) => events.push(event),
    stop.signal,
  )
  return { events, prompts, workDir }
}
const line = (step: object) => `echo '${JSON.stringify(step)}'`
const usage = { input: 10, output: 5 }

test('asks the model once to correct a response that doesn’t match', async () => {
  const schema = { required: ['a'] }
  const first = `${line({ delta: '{"b":1}' })}; ${line({ usage, model: 'm' })}`
  const { events, prompts } = await run([first, line({ result: '{"a":1}', usage })], { schema })
  expect(events).toEqual([
    { type: 'status', text: 'Asking Agent…' },
    { type: 'delta', text: '{"b":1}' },
    { type: 'status', text: 'Fixing the answer…' },
    { type: 'usage', usage: { input: 20, output: 10, credits: 1, providerId: 'agent', model: 'm' } },
    { type: 'result', text: '{"a":1}', json: { a: 1 } },
    { type: 'done' },
  ])
  expect(prompts[1]).toContain('answer: missing "a".')
  const again = await run([first, first], { schema })
  expect(again.events.slice(-3)).toMatchObject([{ type: 'usage' }, { code: 'bad-output' }, { type: 'done' }])
})

test.each<[string, Partial<AiRunRequest>, string]>([
  ['echo "rate limit reached" >&2; exit 1', {}, 'rate-limited'],
  ['sleep 5', { timeoutMs: 1000 }, 'timeout'],
  [`exec yes '${JSON.stringify({ delta: 'again '.repeat(500) })}'`, {}, 'bad-output'],
  ['', { action: 'translate' }, 'over-limit'],
])('“%s” ends with a single error', async (script, more, code) => {
  const { events } = await run([script], more)
  expect(events.filter(({ type }) => type === 'done')).toEqual([{ type: 'done' }])
  expect(events.at(-2)).toMatchObject({ type: 'error', code })
})

test('a cancelled run sends no more events, and its folder is deleted', async () => {
  const { events, workDir } = await run(['sleep 5'], {}, (stop) => setTimeout(stop, 300))
  expect(events.slice(1)).toEqual([{ type: 'done', cancelled: true }])
  await expect.poll(() => readdir(workDir)).toEqual([])
})

test('checks requests and leaves out invalid fields', () => {
  const good = { runId: 'r', action: 'rewrite', system: 's', prompt: 'p' }
  const images = Array.from({ length: 9 }, (_, i) => ({ data: i === 0 ? '' : 'AA' }))
  expect(parseAiRunRequest({ ...good, maxOutputTokens: 500_000, timeoutMs: 10, route: {}, images })).toEqual({
    ...good,
    maxOutputTokens: 200_000,
    timeoutMs: 1000,
    images: Array.from({ length: 7 }, () => ({ name: 'image.png', data: 'AA' })),
  })
  expect(() => parseAiRunRequest({ ...good, prompt: 'x'.repeat(400_001) })).toThrow(
    'a system prompt and a prompt',
  )
  expect(() => parseAiRunRequest({ ...good, action: 'dance' })).toThrow('unknown action')
})
