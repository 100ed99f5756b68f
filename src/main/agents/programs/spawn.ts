import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { delimiter } from 'node:path'
import { searchPath } from './search.ts'

/** Of an agent in which we may run ourselves: another one would take its settings for its own. */
const FOREIGN =
  /^(?:CLAUDECODE|CLAUDE_PID|CLAUDE_EFFORT|CLAUDE_CODE_.*|CLAUDE_AGENT_SDK_.*|CLAUDE_PREVIEW_.*)$/

/** What a program is started with. Options of our own Node.js aren't meant for another one. */
export function cliEnv(
  extra: NodeJS.ProcessEnv = {},
  from: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...from, PATH: searchPath(from.HOME, from.PATH).join(delimiter), ...extra }
  const isInside = env.CLAUDECODE !== undefined || env.CLAUDE_CODE_ENTRYPOINT !== undefined
  return Object.fromEntries(
    Object.entries(env).filter(
      ([name]) =>
        !FOREIGN.test(name) && name !== 'NODE_OPTIONS' && !(isInside && name === 'ANTHROPIC_BASE_URL'),
    ),
  )
}

export function spawnCli(program: string, args: readonly string[], options: SpawnOptions = {}): ChildProcess {
  const hidden = { ...options, windowsHide: true }
  if (process.platform !== 'win32' || !/\.(?:cmd|bat)$/i.test(program)) return spawn(program, args, hidden)
  const line = [program, ...args].map((part) => forInterpreter(quoted(part))).join(' ')
  const shell = process.env.ComSpec ?? 'cmd.exe'
  return spawn(shell, ['/d', '/s', '/c', `"${line}"`], { ...hidden, windowsVerbatimArguments: true })
}

/** As programs on Windows take their command line apart again. */
export const quoted = (part: string): string =>
  `"${part.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, '$1$1')}"`

/** Script files read their line a second time, so each sign is guarded twice. */
export function forInterpreter(part: string): string {
  const guarded = (text: string) => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
  return guarded(guarded(part))
}
