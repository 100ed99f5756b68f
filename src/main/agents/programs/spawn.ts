import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter } from 'node:path'
import { programFolders } from './find-program.ts'

/**
 * Matches environment variables that an agent sets for the programs it starts. If an agent has started this
 * application, these variables must not be passed on, because another agent would read them as its settings.
 */
const OTHER_AGENTS_VARIABLES =
  /^(?:CLAUDECODE|CLAUDE_PID|CLAUDE_EFFORT|CLAUDE_CODE_.*|CLAUDE_AGENT_SDK_.*|CLAUDE_PREVIEW_.*)$/

const LOCAL_HOSTS = '127.0.0.1,localhost,::1'

/**
 * Returns the environment variables for programs that we start. Options for Node.js are left out, because they are
 * meant for our own process only.
 */
export function createProgramEnvironment(
  extra: NodeJS.ProcessEnv = {},
  baseEnvironment: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {
    ...baseEnvironment,
    PATH: programFolders(baseEnvironment.HOME, baseEnvironment.PATH).join(delimiter),
    ...extra,
  }
  // requests to our own server must not go through a company's proxy
  if (Object.keys(env).some((name) => /^(?:https?|all)_proxy$/i.test(name)))
    env.NO_PROXY = env.no_proxy = [env.NO_PROXY ?? env.no_proxy, LOCAL_HOSTS].filter(Boolean).join(',')
  const isInside = env.CLAUDECODE !== undefined || env.CLAUDE_CODE_ENTRYPOINT !== undefined
  return Object.fromEntries(
    Object.entries(env).filter(
      ([name]) =>
        !OTHER_AGENTS_VARIABLES.test(name) &&
        name !== 'NODE_OPTIONS' &&
        !(isInside && name === 'ANTHROPIC_BASE_URL'),
    ),
  )
}

/** Runs a command line in the system's shell. */
export function spawnShell(commandLine: string, options: SpawnOptions = {}): ChildProcess {
  const hidden = { ...options, windowsHide: true }
  if (process.platform === 'win32')
    return spawn(process.env.ComSpec ?? 'cmd.exe', ['/d', '/s', '/c', commandLine], {
      ...hidden,
      windowsVerbatimArguments: true,
    })
  return spawn(SHELL, ['-c', commandLine], hidden)
}

/** The shell for commands: zsh if it is installed. */
export const SHELL = existsSync('/bin/zsh') ? '/bin/zsh' : '/bin/sh'

export function spawnProgram(
  program: string,
  args: readonly string[],
  options: SpawnOptions = {},
): ChildProcess {
  const hidden = { ...options, windowsHide: true }
  if (process.platform !== 'win32' || !/\.(?:cmd|bat)$/i.test(program)) return spawn(program, args, hidden)
  const line = [program, ...args].map((part) => escapeForCmd(quoteForWindows(part))).join(' ')
  const shell = process.env.ComSpec ?? 'cmd.exe'
  return spawn(shell, ['/d', '/s', '/c', `"${line}"`], { ...hidden, windowsVerbatimArguments: true })
}

/** Quotes an argument for Windows, where each program splits its command line by itself. */
export const quoteForWindows = (part: string): string =>
  `"${part.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, '$1$1')}"`

/**
 * Escapes an argument for the Windows command interpreter. Batch files read their line a second time, so each special
 * character is escaped twice.
 */
function escapeForCmd(part: string): string {
  const guarded = (text: string) => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
  return guarded(guarded(part))
}
