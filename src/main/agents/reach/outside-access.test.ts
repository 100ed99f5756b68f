/*
 * Drives tool calls through a real OutsideAccess with mocked needs, and checks the answer to the
 * agent, what the handler receives and what is logged. The settings, the capabilities forced off
 * and the log entries are module variables that the needs read or write at the time of a call. A
 * test therefore changes the rules by assigning to them, even while a question is open. Before
 * each test they are reset and a new hub is created, whose call counts start at zero. The last
 * test covers AccessLog alone, with a real file.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ReachCapability } from '../../../shared/agents/reach/access.ts'
import { REACH_LIMITS } from '../../../shared/agents/reach/limits.ts'
import { DEFAULT_REACH_SETTINGS } from '../../../shared/agents/reach/settings.ts'
import { createErrorResult, createTextResult, textOfResult } from '../../../shared/agents/tool-call.ts'
import { type AccessEntry, AccessLog } from './access-log.ts'
import { OutsideAccess, type OutsideAccessNeeds, type OutsideCallContext } from './outside-access.ts'

let settings = DEFAULT_REACH_SETTINGS
let forcedOff: ReachCapability[]
let logged: AccessEntry[]
const runner = vi.fn(async (_: string, _args: object, _context: OutsideCallContext) =>
  createTextResult('read'),
)
const ask = vi.fn<OutsideAccessNeeds['ask']>(async () => ({ allow: true }))
let hub: OutsideAccess
/**
 * All calls share this one object, because the hub counts calls by the identity of the turn and
 * not by its id.
 */
const turn = { id: 'turn', chatId: 'chat', fileKey: 'file' }
const caller = () => ({ turn, agent: 'Agent', signal: new AbortController().signal })
const call = async (name = 'read_file', args: Record<string, unknown> = { path: 'a.txt' }) =>
  textOfResult(await hub.call(caller(), name, args))

beforeEach(() => {
  settings = DEFAULT_REACH_SETTINGS
  forcedOff = []
  logged = []
  // The reset also drops one-time answers that a failed test left unused. They would otherwise
  // reach the next test.
  runner.mockReset().mockResolvedValue(createTextResult('read'))
  ask.mockReset().mockResolvedValue({ allow: true })
  hub = new OutsideAccess({
    settings: async () => settings,
    forcedOff: async () => forcedOff,
    ask,
    now: () => 7,
    // Builds new objects instead of changing the current ones, because `settings` starts as the
    // shared defaults and a change to those would leak into later tests.
    setPolicy: async (capability, policy) => {
      settings = { ...settings, policies: { ...settings.policies, [capability]: policy } }
    },
    log: async (entry) => logged.push(entry),
    runners: { files: runner, apps: runner },
  })
})
afterEach(() => vi.useRealTimers())

const ENTRY = {
  at: 7,
  capability: 'files',
  tool: 'read_file',
  target: 'a.txt',
  chatId: 'chat',
  fileKey: 'file',
  agent: 'Agent',
}

test('asks each time until the user answers “always”, and logs each access', async () => {
  // The second question fails instead of being answered, which counts as a refusal.
  ask.mockResolvedValueOnce({ allow: false }).mockRejectedValueOnce(new Error('gone'))
  const no = "The owner didn't allow read_file (a.txt). Don't call it again for this request."
  expect([await call(), await call()]).toEqual([no, no])
  expect(runner).not.toHaveBeenCalled()
  ask.mockResolvedValueOnce({ allow: true, remember: true })
  expect([await call(), await call()]).toEqual(['read', 'read'])
  // Two refusals and one approval make three. The fourth call doesn't ask, because `remember` has
  // set the policy to 'allow'.
  expect(ask).toHaveBeenCalledTimes(3)
  expect(ask.mock.calls[0]!.slice(0, 2)).toEqual([
    'turn',
    {
      tool: 'read_file',
      args: { path: 'a.txt' },
      access: { capability: 'files', action: 'read a file on this computer', target: 'a.txt' },
    },
  ])
  expect(logged).toEqual(['denied', 'denied', 'ok', 'ok'].map((outcome) => ({ ...ENTRY, outcome })))
})

test('neither offers nor runs tools that the user, an organisation or this build has turned off', async () => {
  expect(await hub.on()).toEqual(['files', 'apps'])
  settings = { ...settings, policies: { ...settings.policies, files: 'off' } }
  forcedOff = ['apps']
  expect(await hub.listAvailableTools()).toEqual([])
  const off = 'is turned off. The owner can turn it on in Agent settings › Access.'
  expect(await call()).toBe(`Read local file ${off}`)
  // A capability without a handler gets the same answer as one that the user has turned off.
  expect(await call('open_web_page', { url: 'https://a.example/?q=1' })).toBe(`Open web page ${off}`)
  expect(await call('capture_app_window', {})).toBe('See app window is turned off by your organization.')
  expect(runner).not.toHaveBeenCalled()
  // For a web page, the log holds only the host, without the path and the query.
  expect(logged.map(({ outcome, target }) => [outcome, target])).toEqual([
    ['refused', 'a.txt'],
    ['refused', 'a.example'],
    ['refused', 'a window you pick'],
  ])
})

test('applies settings that the user has changed while a question was open', async () => {
  const folders = ['/work/site']
  // Runs between the hub's two reads of the settings, so the handler must get the folders from the
  // second one.
  ask.mockImplementationOnce(async () => {
    settings = { ...settings, files: { folders } }
    return { allow: true }
  })
  expect(await call()).toBe('read')
  expect(runner.mock.calls[0]![2].settings.files.folders).toEqual(folders)
  ask.mockImplementationOnce(async () => {
    settings = { ...settings, policies: { ...settings.policies, files: 'off' } }
    // Even with `remember`, the policy has to stay 'off': the hub checks the new settings before
    // it stores 'allow'.
    return { allow: true, remember: true }
  })
  expect(await call()).toBe('Read local file was turned off meanwhile.')
  expect(settings.policies.files).toBe('off')
  expect(runner).toHaveBeenCalledTimes(1)
})

test('limits the calls of a turn, including parallel and refused ones', async () => {
  const { callsPerTurn } = REACH_LIMITS
  ask.mockResolvedValue({ allow: false })
  // Each call is counted before its question is asked, so refused calls use up the limit too. No
  // await separates reading and storing the count, so parallel calls can't get the same number.
  await Promise.all(Array.from({ length: callsPerTurn }, () => call()))
  ask.mockResolvedValue({ allow: true })
  expect(await call()).toMatch(`That's ${callsPerTurn} calls`)
  // The copied turn is a new object and thus starts its own count.
  expect(textOfResult(await hub.call({ ...caller(), turn: { ...turn, id: 'next' } }, 'read_file', {}))).toBe(
    'read',
  )
})

test('the time limit doesn’t include the time that the user takes to decide', async () => {
  vi.useFakeTimers()
  const limit = REACH_LIMITS.timeoutMs.apps
  let signal: AbortSignal | undefined
  runner.mockImplementation(async (_name, _args, context) => {
    signal = context.signal
    const release = context.holdClock()
    await new Promise((done) => setTimeout(done, limit * 5))
    release()
    // Never settles, so only the time limit can end the call.
    return new Promise(() => {})
  })
  const answer = call('capture_app_window', {})
  // With a limit of 30 s, the clock is held for 150 s and the test advances to 165 s, so only 15 s
  // count. The next 30 s pass the end of the limit at 180 s.
  await vi.advanceTimersByTimeAsync(limit * 5.5)
  expect(signal?.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(limit)
  expect(await answer).toBe('See app window took too long (30 s) and was stopped.')
  expect(signal?.aborted).toBe(true)
  expect(ask).not.toHaveBeenCalled()
})

test('limits the size of results, and logs refusals and failures separately', async () => {
  settings = { ...settings, policies: { ...settings.policies, files: 'allow' } }
  const { text, imageBase64 } = REACH_LIMITS
  const item = { type: 'text' as const, text: 'x' }
  const picture = { type: 'image' as const, data: 'A'.repeat(imageBase64 + 1), mimeType: 'image/png' }
  // One character more than is tolerated: up to 2000 above the limit stay uncut, but a longer text
  // is cut back to the limit itself.
  const long = { type: 'text' as const, text: 'x'.repeat(text + 2001) }
  // 25 items in total, of which the first 20 are kept.
  runner.mockResolvedValueOnce({ content: [picture, long, ...new Array(23).fill(item)], touched: ['1'] })
  const { content, touched } = await hub.call(caller(), 'read_file', {})
  expect([content.length, touched]).toEqual([20, ['1']])
  expect(textOfResult({ content: content.slice(0, 1) })).toBe(
    '(a picture was left out: it is larger than 4 MB)',
  )
  expect(textOfResult({ content: content.slice(1, 2) })).toBe(`${'x'.repeat(text)}\n[… cut]`)
  runner.mockResolvedValueOnce({ content: [] })
  expect(await call()).toBe('(no result)')
  // Both this and the next result are errors. Only the wording about the owner makes the hub log
  // this one as denied.
  runner.mockResolvedValueOnce(createErrorResult("The owner didn't pick a window."))
  runner.mockResolvedValueOnce(createErrorResult('EACCES: permission denied'))
  runner.mockRejectedValueOnce(new Error('broken'))
  await call()
  await call()
  expect(await call()).toBe('Read local file: broken')
  // Skips the entries of the two successful calls above.
  expect(logged.slice(2).map(({ outcome }) => outcome)).toEqual(['denied', 'error', 'error'])
})

test('keeps only the newest log entries, also in the file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-log-'))
  try {
    const path = join(folder, 'access-log.jsonl')
    const log = new AccessLog(path)
    const entry = (at: number): AccessEntry => ({
      at,
      capability: 'files',
      tool: 'read_file',
      target: 'a',
      outcome: 'ok',
    })
    // Appends 2501 entries, 0 to 2500, without waiting for any of them.
    for (let at = 0; at <= REACH_LIMITS.log * 1.25; at++) void log.append(entry(at))
    expect((await log.newestFirst())[0]).toEqual(entry(2500))
    expect((await readFile(path, 'utf8')).trim().split('\n')).toHaveLength(2000)
    const again = await new AccessLog(path).newestFirst()
    // A new instance has only the file to read from. The newest 2000 of the entries up to 2500
    // begin at 501.
    expect([again.length, again.at(-1)!.at]).toEqual([2000, 501])
    await log.clear()
    expect([await log.newestFirst(), await readFile(path, 'utf8')]).toEqual([[], ''])
  } finally {
    await rm(folder, { recursive: true })
  }
})
