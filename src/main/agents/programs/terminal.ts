/*
 * Writes commands to a script file, makes it executable and opens it in a new terminal window.
 * runInTerminalWindow builds the text for Windows or Unix, saves it, looks up a launcher for the
 * platform and starts that with the script's path. It settles once the launcher has started, so
 * null doesn't tell whether the commands succeeded.
 */
import { spawn } from 'node:child_process'
import { chmod } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { writeFileAtomically } from '../../fonts/file-access.ts'
import { findProgram, programFolders } from './find-program.ts'
import { quoteForWindows, SHELL } from './spawn.ts'

/** A command as a list: the program, then its arguments. */
export type CommandWords = readonly string[]

/** Terminal programs, each with the arguments that come before the command to run. */
const TERMINALS: readonly CommandWords[] = [
  ['x-terminal-emulator', '-e'],
  ['xdg-terminal-exec'],
  ['gnome-terminal', '--'],
  ['konsole', '-e'],
  ['xterm', '-e'],
]

/** Quotes any text as a single argument for a Unix shell. */
const quoteForShell = (word: string): string => `'${word.replaceAll("'", `'\\''`)}'`

/** Opens a terminal window that runs the commands. Returns an error message, or null if that worked. */
export async function runInTerminalWindow(
  { folder, work }: { folder: string; work: string },
  scriptName: string,
  commands: readonly CommandWords[],
): Promise<string | null> {
  try {
    const isWindows = process.platform === 'win32'
    const file = join(folder, 'terminal', `${scriptName}.${isWindows ? 'cmd' : 'command'}`)
    await writeFileAtomically(file, isWindows ? windowsScript(work, commands) : unixScript(work, commands))
    // The Unix terminals get just a path and run it as a program, so the file needs the execute
    // bit before the start.
    await chmod(file, 0o700)
    await startDetached(await findTerminalCommand(file))
    return null
  } catch (error) {
    return (error as Error).message
  }
}

/**
 * Words are quoted one by one, so spaces and dollar signs reach the program unchanged: it's
 * becomes 'it'\''s'.
 */
const unixScript = (work: string, commands: readonly CommandWords[]) =>
  [
    `#!${SHELL}`,
    `export PATH=${quoteForShell(programFolders().join(delimiter))}`,
    `cd ${quoteForShell(work)}`,
    'clear',
    ...commands.map(([program, ...args]) =>
      [program === 'echo' ? 'echo' : quoteForShell(program!), ...args.map(quoteForShell)].join(' '),
    ),
    '',
  ].join('\n')

const windowsScript = (work: string, commands: readonly CommandWords[]) =>
  ['@echo off', `cd /d ${quoteForWindows(work)}`, ...commands.map(windowsLine), 'pause', ''].join('\r\n')
/**
 * Without `call`, a batch file started here would never return, and the later lines and `pause`
 * wouldn't run. Percent signs are doubled because cmd would expand them: 100% becomes "100%%".
 */
const windowsLine = ([program, ...args]: CommandWords) =>
  program === 'echo'
    ? `echo.${args.join(' ').replace(/[\^&|<>%()]/g, '^$&')}`
    : `call ${[program!, ...args].map((word) => quoteForWindows(word).replaceAll('%', '%%')).join(' ')}`

async function findTerminalCommand(scriptPath: string): Promise<CommandWords> {
  if (process.platform === 'darwin') return ['open', scriptPath]
  if (process.platform === 'win32') return [process.env.ComSpec ?? 'cmd.exe', '/c', 'start', '', scriptPath]
  // The order is the preference. If konsole is the first one found, the result is its path, `-e`
  // and the script.
  for (const [program, ...args] of TERMINALS) {
    const path = await findProgram(program!)
    if (path) return [path, ...args, scriptPath]
  }
  throw new Error('no terminal was found')
}

const startDetached = ([program, ...args]: CommandWords) =>
  new Promise<void>((done, fail) => {
    const child = spawn(program!, args, { stdio: 'ignore', detached: true })
    child.on('error', fail)
    child.on('spawn', done)
    // Lets the application quit while the terminal is still open.
    child.unref()
  })
