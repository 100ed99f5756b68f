import { type ChildProcess, execFileSync, type SpawnOptions, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { spawnProgram } from './spawn.ts'

/** How long a program may take to end before it is killed, in ms. */
const PATIENCE_MS = 2500
const isWindows = process.platform === 'win32'
/** Spawn options that start a program in a new process group. */
export const OWN_GROUP = { detached: !isWindows } as const

/**
 * Environment variable that every process started by a program inherits. It identifies these processes even if their
 * parent has already ended.
 */
const MARK_VARIABLE = 'MIRELO_STARTED_BY'
const marks = new WeakMap<ChildProcess, string>()

const runningPrograms = new Set<ChildProcess>()
/** Detached process groups that were asked to end. If the application ends before they do, they are killed. */
const endingGroups = new Set<number>()
process.on('exit', () => {
  for (const child of runningPrograms) sendSignal(child, 'SIGKILL')
  for (const group of endingGroups) sendSignalToGroup(group, 'SIGKILL')
})

/**
 * Shell script that keeps a list of process groups. Each input line adds ("+") or removes ("-") a group. When the input
 * closes, the script kills the remaining groups.
 */
const GUARD_SCRIPT = `left=
while read -r sign group; do
  kept=
  for each in $left; do [ "$each" = "$group" ] || kept="$kept $each"; done
  [ "$sign" = + ] && kept="$kept $group"
  left=$kept
done
for each in $left; do kill -9 "-$each"; done`
let guard: ChildProcess | null = null

/**
 * Reports to a separate guard process that a process group has started ("+") or ended ("-"). If the application is
 * killed, the guard kills the groups that are still running.
 */
function reportToGuard(sign: '+' | '-', groupId: number): void {
  if (isWindows) return
  if (!guard) {
    const started = spawn('/bin/sh', ['-c', GUARD_SCRIPT], {
      detached: true,
      stdio: ['pipe', 'ignore', 'ignore'],
    })
    guard = started
    started.on('error', () => {})
    started.stdin!.on('error', () => {})
    started.once('exit', () => {
      if (guard === started) guard = null
    })
    started.unref()
    ;(started.stdin as Socket).unref()
    // the previous guard has ended: report all running groups to the new one
    for (const { pid } of runningPrograms) if (pid !== groupId) started.stdin!.write(`+ ${pid}\n`)
  }
  guard.stdin!.write(`${sign} ${groupId}\n`)
}

/** Starts a program in a new process group. When the program ends, all other processes in the group are ended too. */
export function spawnInOwnGroup(
  program: string,
  args: readonly string[],
  options: SpawnOptions = {},
): ChildProcess {
  const mark = randomUUID()
  const env = { ...(options.env ?? process.env), [MARK_VARIABLE]: mark }
  const child = endGroupOnAppExit(spawnProgram(program, args, { ...options, env, ...OWN_GROUP }))
  marks.set(child, `${MARK_VARIABLE}=${mark}`)
  if (!isWindows) child.once('exit', () => sendSignal(child, 'SIGKILL'))
  return child
}

/** Ensures that a process group ends with the application, even if the application is killed. */
export function endGroupOnAppExit(child: ChildProcess): ChildProcess {
  const { pid } = child
  if (pid === undefined) return child
  runningPrograms.add(child)
  reportToGuard('+', pid)
  child.once('exit', () => {
    runningPrograms.delete(child)
    reportToGuard('-', pid)
  })
  return child
}

/** Asks a process group to end, and kills it if it doesn't in time. */
export function endGroup(child: ChildProcess, signal: 'SIGINT' | 'SIGTERM' = 'SIGINT'): void {
  if (!runningPrograms.has(child)) return
  sendSignal(child, signal)
  setTimeout(() => runningPrograms.has(child) && sendSignal(child, 'SIGKILL'), PATIENCE_MS).unref()
}

/**
 * Ends a program and also the processes that it has detached, for example a server that an agent has started. Nothing
 * must go on after the user presses "Stop".
 */
export function endWithDetachedProcesses(child: ChildProcess): void {
  // list them first: once the program has ended, its detached processes can't be found any more
  const groups = runningPrograms.has(child) ? findDetachedGroups(child) : []
  endGroup(child)
  for (const group of groups) {
    endingGroups.add(group)
    sendSignalToGroup(group, 'SIGINT')
  }
  setTimeout(() => {
    for (const group of groups) {
      sendSignalToGroup(group, 'SIGKILL')
      endingGroups.delete(group)
    }
  }, PATIENCE_MS).unref()
}

/** Options of `ps` that list all processes with their environment variables. */
const PS_ARGUMENTS = ['axeww', '-o', 'pid=,ppid=,pgid=,args=']
const MOST_LISTED = 256 * 2 ** 20

/** Returns the process groups that a program and its descendants have created, without the program's own. */
function findDetachedGroups(child: ChildProcess): number[] {
  // on Windows, ending a program also ends everything it has started
  if (isWindows) return []
  const own = child.pid!
  const mark = marks.get(child)
  let list = ''
  try {
    list = execFileSync('ps', PS_ARGUMENTS, {
      encoding: 'utf8',
      timeout: PATIENCE_MS,
      maxBuffer: MOST_LISTED,
    })
  } catch {
    // go on without the list: at least the program's own group ends then
  }
  const all = list.split('\n').map((line) => {
    const [pid = 0, parent = 0, group = 0] = line.trim().split(/\s+/, 3).map(Number)
    return { pid, parent, group, isMarked: mark !== undefined && line.includes(mark) }
  })
  const family = new Set([own])
  // the list isn't sorted, and a child process may come before its parent: repeat until no more are found
  for (let size = 0; size < family.size; ) {
    size = family.size
    for (const { pid, parent } of all) if (family.has(parent)) family.add(pid)
  }
  const kin = all.filter(({ pid }) => family.has(pid)).map(({ group }) => group)
  const letGo = all.filter(({ group, isMarked }) => isMarked && !kin.includes(group))
  const persons = new Set(letGo.filter(({ pid }) => hasGuiWindows(pid)).map(({ group }) => group))
  const groups = [...kin, ...letGo.map(({ group }) => group).filter((group) => !persons.has(group))]
  return [...new Set(groups)].filter((group) => group > 1 && group !== own)
}

/** Whether a process has windows. A browser or editor that was opened for the user must stay open. */
function hasGuiWindows(pid: number): boolean {
  try {
    return /\/lib(?:X11|xcb|wayland-client)\.so/.test(readFileSync(`/proc/${pid}/maps`, 'latin1'))
  } catch {
    // only Linux has this file; on macOS the system itself starts programs with windows, so they don't inherit
    // `MARK_VARIABLE`
    return false
  }
}

type Signal = 'SIGINT' | 'SIGTERM' | 'SIGKILL'

function sendSignal(child: ChildProcess, name: Signal): void {
  if (!isWindows) return sendSignalToGroup(child.pid!, name)
  // Windows can't interrupt a program from outside, and doesn't end its child processes without `/t`
  const args = ['/pid', String(child.pid), '/t', '/f']
  spawnProgram('taskkill', args, { stdio: 'ignore' }).on('error', () => {})
}

function sendSignalToGroup(group: number, name: Signal): void {
  try {
    process.kill(-group, name)
  } catch {
    // the group has already ended
  }
}
