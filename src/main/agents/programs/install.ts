import { delimiter } from 'node:path'
import type { Install, InstallResult } from '../../../shared/agents/providers.ts'
import { t } from '../../../shared/i18n/index.ts'
import { cliPath, programFolders } from './find-program.ts'
import { endGroup, endGroupOnAppExit, OWN_GROUP } from './process-groups.ts'
import { createProgramEnvironment, spawnShell } from './spawn.ts'

const LONGEST_MS = 10 * 60_000
const OUTPUT_KEPT = 4000
const LEFT_OPEN_MS = 1000
/** Matches install commands that need a Unix shell. */
const UNIX_COMMANDS = /\b(?:curl|bash|sh|brew)\b/

/**
 * Returns the command that installs a program on this system. Undefined if there is none; the caller then opens the
 * maker's web page instead. Packages of npm are installed in the user's own folder.
 */
export function installCommandForPlatform({ command }: Pick<Install, 'command'>): string | undefined {
  if (!command) return undefined
  if (process.platform === 'win32') return UNIX_COMMANDS.test(command) ? undefined : command
  return command.replace(
    /^npm (?:install|i) (?:-g|--global) /,
    'npm install --global --prefix "$HOME/.local" ',
  )
}

export interface Installable {
  label: string
  /** Names of the program's executable files. Empty for a model server, which is only installed from its web page. */
  bins: readonly string[]
  install: Install
}

/** Runs the maker's own installer for a program, or opens the maker's web page if the installer can't run here. */
export async function installProgram(
  { label, bins, install: given }: Installable,
  { work, openPage }: { work: string; openPage(url: string): void },
): Promise<InstallResult> {
  const command = installCommandForPlatform(given)
  if (!command) {
    openPage(given.page)
    return { ok: true, opened: 'page' }
  }
  const failed = (error: string): InstallResult => ({
    ok: false,
    error: error
      ? t("Couldn't install {agent}: {error}", { agent: label, error })
      : t("Couldn't install {agent}", { agent: label }),
  })
  const { code, output, error } = await runInstaller(command, work)
  // also check that the program exists: an installer that is piped into a shell can succeed without having installed
  // anything
  if (code === 0 && (await cliPath({ bins }))) return { ok: true, opened: 'installed' }
  return failed(error ?? output.trim().split('\n').slice(-3).join(' '))
}

const runInstaller = (command: string, cwd: string) =>
  new Promise<{ code: number | null; output: string; error?: string }>((done) => {
    let output = ''
    const env = createProgramEnvironment({ PATH: programFolders().join(delimiter) })
    const child = endGroupOnAppExit(spawnShell(command, { cwd, env, stdio: 'pipe', ...OWN_GROUP }))
    const timer = setTimeout(() => endGroup(child), LONGEST_MS).unref()
    const end = (code: number | null, error?: string) => {
      clearTimeout(timer)
      done({ code, output, ...(error !== undefined && { error }) })
    }
    for (const stream of [child.stdout, child.stderr])
      stream?.setEncoding('utf8').on('data', (text: string) => {
        output = (output + text).slice(-OUTPUT_KEPT)
      })
    child.stdin?.on('error', () => {})
    child.stdin?.end('y\n')
    child.on('error', (error) => end(null, error.message))
    child.on('close', (code) => end(code))
    // don't wait for the output to close: the installed program may already be running and keep it open
    child.on('exit', (code) => setTimeout(end, LEFT_OPEN_MS, code).unref())
  })
