import { type ChildProcess, execFileSync, type SpawnOptions, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { spawnCli } from './spawn.ts'

/** How long a program has between being asked and its end. */
const PATIENCE_MS = 2500
const isWindows = process.platform === 'win32'
/** What makes a program the first of a group. */
export const GROUP = { detached: !isWindows } as const

/** Stands in the environment of all that a program starts, also of what its shell has let go. */
const MARK = 'MIRELO_STARTED_BY'
const marks = new WeakMap<ChildProcess, string>()

const running = new Set<ChildProcess>()
/** Groups that a program had detached, until they are surely gone. */
const ending = new Set<number>()
process.on('exit', () => {
  for (const child of running) signal(child, 'SIGKILL')
  for (const group of ending) signalGroup(group, 'SIGKILL')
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
  const mark = randomUUID()
  const env = { ...(options.env ?? process.env), [MARK]: mark }
  const child = followGroup(spawnCli(program, args, { ...options, env, ...GROUP }))
  marks.set(child, `${MARK}=${mark}`)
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

/** Ends what it has detached as well: a server that an agent started must not outlive its owner's "Stop". */
export function endWithDetached(child: ChildProcess): void {
  // once the program has ended nobody can tell whose they were
  const groups = running.has(child) ? detachedBy(child) : []
  endGroup(child)
  for (const group of groups) {
    ending.add(group)
    signalGroup(group, 'SIGINT')
  }
  setTimeout(() => {
    for (const group of groups) {
      signalGroup(group, 'SIGKILL')
      ending.delete(group)
    }
  }, PATIENCE_MS).unref()
}

/** Of all programs with their environments. */
const LISTING = ['axeww', '-o', 'pid=,ppid=,pgid=,args=']
const MOST_LISTED = 256 * 2 ** 20

/** The groups of all that comes from a program, without its own. */
function detachedBy(child: ChildProcess): number[] {
  // there a program ends with all that it has started
  if (isWindows) return []
  const own = child.pid!
  const mark = marks.get(child)
  let list = ''
  try {
    list = execFileSync('ps', LISTING, { encoding: 'utf8', timeout: PATIENCE_MS, maxBuffer: MOST_LISTED })
  } catch {
    // without it the program's own group ends all the same
  }
  const all = list.split('\n').map((line) => {
    const [pid = 0, parent = 0, group = 0] = line.trim().split(/\s+/, 3).map(Number)
    return { pid, parent, group, isMarked: mark !== undefined && line.includes(mark) }
  })
  const family = new Set([own])
  // the list has no order: a child may stand before its parent
  for (let size = 0; size < family.size; ) {
    size = family.size
    for (const { pid, parent } of all) if (family.has(parent)) family.add(pid)
  }
  const kin = all.filter(({ pid }) => family.has(pid)).map(({ group }) => group)
  const letGo = all.filter(({ group, isMarked }) => isMarked && !kin.includes(group))
  const persons = new Set(letGo.filter(({ pid }) => hasWindows(pid)).map(({ group }) => group))
  const groups = [...kin, ...letGo.map(({ group }) => group).filter((group) => !persons.has(group))]
  return [...new Set(groups)].filter((group) => group > 1 && group !== own)
}

/** A browser or an editor that was opened for the person is theirs, with all that they do in it. */
function hasWindows(pid: number): boolean {
  try {
    return /\/lib(?:X11|xcb|wayland-client)\.so/.test(readFileSync(`/proc/${pid}/maps`, 'latin1'))
  } catch {
    // elsewhere what opens windows is started by the system, and bears no mark
    return false
  }
}

type Signal = 'SIGINT' | 'SIGTERM' | 'SIGKILL'

function signal(child: ChildProcess, name: Signal): void {
  if (!isWindows) return signalGroup(child.pid!, name)
  // nothing there is interrupted from outside, and a program's end leaves what it has started
  const args = ['/pid', String(child.pid), '/t', '/f']
  spawnCli('taskkill', args, { stdio: 'ignore' }).on('error', () => {})
}

function signalGroup(group: number, name: Signal): void {
  try {
    process.kill(-group, name)
  } catch {
    // it has ended by itself
  }
}
