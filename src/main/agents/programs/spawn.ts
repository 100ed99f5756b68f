import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter } from 'node:path'
import { searchPath } from './search.ts'

/** Of an agent in which we may run ourselves: another one would take its settings for its own. */
const FOREIGN =
  /^(?:CLAUDECODE|CLAUDE_PID|CLAUDE_EFFORT|CLAUDE_CODE_.*|CLAUDE_AGENT_SDK_.*|CLAUDE_PREVIEW_.*)$/

const HERE = '127.0.0.1,localhost,::1'

/** What a program is started with. Options of our own Node.js aren't meant for another one. */
export function cliEnv(
  extra: NodeJS.ProcessEnv = {},
  from: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...from, PATH: searchPath(from.HOME, from.PATH).join(delimiter), ...extra }
  // the way to our own server must not lead through a company's proxy
  if (Object.keys(env).some((name) => /^(?:https?|all)_proxy$/i.test(name)))
    env.NO_PROXY = env.no_proxy = [env.NO_PROXY ?? env.no_proxy, HERE].filter(Boolean).join(',')
  const isInside = env.CLAUDECODE !== undefined || env.CLAUDE_CODE_ENTRYPOINT !== undefined
  return Object.fromEntries(
    Object.entries(env).filter(
      ([name]) =>
        !FOREIGN.test(name) && name !== 'NODE_OPTIONS' && !(isInside && name === 'ANTHROPIC_BASE_URL'),
    ),
  )
}

/** Runs a line of a shell. */
export function spawnShell(line: string, options: SpawnOptions = {}): ChildProcess {
  const hidden = { ...options, windowsHide: true }
  if (process.platform === 'win32')
    return spawn(process.env.ComSpec ?? 'cmd.exe', ['/d', '/s', '/c', line], {
      ...hidden,
      windowsVerbatimArguments: true,
    })
  return spawn(SHELL, ['-c', line], hidden)
}

/** Zsh where there is one. */
export const SHELL = existsSync('/bin/zsh') ? '/bin/zsh' : '/bin/sh'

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
function forInterpreter(part: string): string {
  const guarded = (text: string) => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
  return guarded(guarded(part))
}
