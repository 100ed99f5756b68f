import type { ChildProcess, SpawnOptions } from 'node:child_process'
import { spawnCli } from './spawn.ts'

/** How long a program has between being asked and its end. */
const PATIENCE_MS = 3000
const isWindows = process.platform === 'win32'
/** What makes a program the first of a group. */
export const GROUP = { detached: !isWindows } as const

const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) signal(child, 'SIGKILL')
})

/** Starts a program of which nothing stays when it ends, whatever it has started itself. */
export function spawnGroup(
  program: string,
  args: readonly string[],
  options: SpawnOptions = {},
): ChildProcess {
  const child = followGroup(spawnCli(program, args, { ...options, ...GROUP }))
  if (!isWindows) child.once('exit', () => signal(child, 'SIGKILL'))
  return child
}

/** Sees to it that a group doesn't outlive the application. */
export function followGroup(child: ChildProcess): ChildProcess {
  if (child.pid === undefined) return child
  running.add(child)
  child.once('exit', () => running.delete(child))
  return child
}

/** Asks it to end, and sees to it. */
export function endGroup(child: ChildProcess, how: 'SIGINT' | 'SIGTERM' = 'SIGINT'): void {
  if (!running.has(child)) return
  signal(child, how)
  setTimeout(() => running.has(child) && signal(child, 'SIGKILL'), PATIENCE_MS).unref()
}

function signal(child: ChildProcess, name: 'SIGINT' | 'SIGTERM' | 'SIGKILL'): void {
  try {
    if (!isWindows) process.kill(-child.pid!, name)
    // nothing there is interrupted from outside, and a program's end leaves what it has started
    else
      spawnCli('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' }).on('error', () => {})
  } catch {
    // it has ended by itself
  }
}
