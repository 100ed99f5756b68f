import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import type { Socket } from 'node:net'
import { spawnCli } from './spawn.ts'

/** How long a program has between being asked and its end. */
const PATIENCE_MS = 2500
const isWindows = process.platform === 'win32'
/** What makes a program the first of a group. */
export const GROUP = { detached: !isWindows } as const

const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) signal(child, 'SIGKILL')
})

/** Reads "+" or "-" and a group on each line, and ends those that are left when nobody writes any more. */
const GUARD = `left=
while read -r sign group; do
  kept=
  for each in $left; do [ "$each" = "$group" ] || kept="$kept $each"; done
  [ "$sign" = + ] && kept="$kept $group"
  left=$kept
done
for each in $left; do kill -9 "-$each"; done`
let guard: ChildProcess | null = null

/** An application that is killed can't end anything itself: a program of its own outlives it for that. */
function tellGuard(sign: '+' | '-', group: number): void {
  if (isWindows) return
  if (!guard) {
    const started = spawn('/bin/sh', ['-c', GUARD], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
    guard = started
    started.on('error', () => {})
    started.stdin!.on('error', () => {})
    started.once('exit', () => {
      if (guard === started) guard = null
    })
    started.unref()
    ;(started.stdin as Socket).unref()
    // another one has ended, and knew them
    for (const { pid } of running) if (pid !== group) started.stdin!.write(`+ ${pid}\n`)
  }
  guard.stdin!.write(`${sign} ${group}\n`)
}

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
  const { pid } = child
  if (pid === undefined) return child
  running.add(child)
  tellGuard('+', pid)
  child.once('exit', () => {
    running.delete(child)
    tellGuard('-', pid)
  })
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
