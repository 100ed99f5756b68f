import type { ChildProcess, SpawnOptions } from 'node:child_process'
import { spawnCli } from './spawn.ts'

/** How long a program has between the interrupt and its end. */
const PATIENCE_MS = 3000
const isWindows = process.platform === 'win32'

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
  const child = spawnCli(program, args, { ...options, detached: !isWindows })
  return asGroup(child)
}

/** For a program that was started as the first of a group. */
export function asGroup(child: ChildProcess): ChildProcess {
  if (child.pid === undefined) return child
  running.add(child)
  child.once('exit', () => {
    running.delete(child)
    if (!isWindows) signal(child, 'SIGKILL')
  })
  return child
}

/** Asks it to end, and sees to it. */
export function endGroup(child: ChildProcess): void {
  if (!running.has(child)) return
  signal(child, 'SIGINT')
  setTimeout(() => running.has(child) && signal(child, 'SIGKILL'), PATIENCE_MS).unref()
}

function signal(child: ChildProcess, name: 'SIGINT' | 'SIGKILL'): void {
  try {
    if (!isWindows) process.kill(-child.pid!, name)
    // nothing there is interrupted from outside, and a program's end leaves what it has started
    else
      spawnCli('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' }).on('error', () => {})
  } catch {
    // it has ended by itself
  }
}
