/*
 * Tests `runCliProcess` with real shell scripts that play the agent's program, so chunks, exit
 * codes and open streams behave as in use. The output is parsed by the spec of Claude Code.
 */
import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { claudeCode } from './claude-code.ts'
import { runCliProcess } from './run-process.ts'

/** Runs a shell script whose output is read as an agent's response. */
const run = (script: string, stopped = false) =>
  new Promise<{ words: string; error?: string }>((done) => {
    const events: AgentEvent[] = []
    runCliProcess({
      spec: claudeCode,
      path: '/bin/sh',
      plan: { args: ['-c', script] },
      cwd: '/',
      env: {},
      spawn,
      emit: (event) => events.push(event),
      stopped: () => stopped,
      done: (error) =>
        done({
          words: events.map((event) => (event.type === 'text' ? event.delta : '')).join(''),
          ...(error !== undefined && { error }),
        }),
    })
  })

/**
 * The start of a message, cut off inside its text. A test adds the text and the closing `"}]}}`.
 */
const LINE = '{"type":"assistant","message":{"content":[{"type":"text","text":"'

test('joins a character from two chunks, and reads a last line without a line break', async () => {
  // The octal bytes 303 and 266 are “ö” in UTF-8, and the pause makes them arrive separately.
  expect(await run(`printf '%s\\303' '${LINE}'; sleep 0.1; printf '\\266"}]}}'`)).toEqual({ words: 'ö' })
})

// Only the last three lines of stderr are shown. An error that was already emitted as an event
// isn't passed to `done` again.
test.each([
  ['exit 1', 'Claude Code exited (1) without output — is it signed in? Use Sign in in Agent settings.'],
  ['printf "a\\nb\\nc\\nd\\n" >&2; exit 3', 'Claude Code exited (3): b c d'],
  [`echo '{"type":"result","is_error":true,"result":"No"}'; exit 2`, undefined],
  ['exit 0', undefined],
])('%s ends with the error “%s”', async (script, error) => expect((await run(script)).error).toBe(error))

test('reports no error after a stop, and doesn’t wait for processes left running', async () => {
  expect(await run('exit 130', true)).toEqual({ words: '' })
  // The background `sleep` inherits the output and keeps it open, so `close` would take 300
  // seconds. The timeout after `exit` ends the run instead.
  await run('sleep 300 & exit 0')
})
