/*
 * Finds an agent's command-line program, asks it whether the user is signed in, and runs its own
 * commands to sign in or out. A sign-in runs either as a child process that opens the browser or
 * in a terminal window, and signIn returns without waiting for its end. Callers learn the outcome
 * by asking for the status again: while a sign-in is open the status is "signing-in", and the
 * first "connected" closes it. The map of open sign-ins is what links these calls.
 */
import type { ChildProcess } from 'node:child_process'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import type { AuthState } from '../../../shared/agents/providers.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { CliSpec } from '../../ai/cli/spec.ts'
import { findCliSpec } from '../../ai/cli/specs.ts'
import { cliPath } from './find-program.ts'
import { runProgram } from './run-program.ts'
import { createProgramEnvironment, spawnProgram } from './spawn.ts'
import { type CommandWords, runInTerminalWindow } from './terminal.ts'

const STATUS_MS = 10_000
/** How long the user may take to sign in, in ms. */
const SIGN_IN_MS = 10 * 60_000
/**
 * Number of characters kept from the output of a sign-in command.
 */
const OUTPUT_KEPT = 8000

interface SignIn {
  /** The program's sign-in command, while it waits for the user to sign in in the browser. */
  child?: ChildProcess
  /**
   * The end of the command's output, searched for the sign-in link. Stays empty for a terminal
   * sign-in, whose output isn't read.
   */
  out: string
  at: number
  /**
   * Set only for a terminal sign-in, where it also marks the entry as waiting, since there is no
   * child process to watch.
   */
  note?: string
}

export interface ProgramFolders {
  /** Folder for private files, such as scripts to run in a terminal window. Only this user can read it. */
  folder: string
  /** Working directory of agents' programs. */
  work: string
}

/** Signs the user in to agents' programs and out of them, with the programs' own commands. */
export class ProgramAccounts {
  /** The models that each program listed when it was last asked for its status. */
  readonly models = new Map<string, { models: string[]; labels: Record<string, string> }>()
  readonly #places: ProgramFolders
  readonly #signIns = new Map<string, SignIn>()

  constructor(places: ProgramFolders) {
    this.#places = places
  }

  async status(providerId: string): Promise<AuthState> {
    const found = await this.#findProgram(providerId)
    return 'state' in found ? found : this.cliAuthStatus(found.spec, found.path)
  }

  /**
   * Returns either the program or a finished "not-installed" state. Callers tell them apart by the
   * member "state", which only the second has.
   */
  async #findProgram(providerId: string): Promise<AuthState | { spec: CliSpec; path: string }> {
    const spec = findCliSpec(providerId)
    if (!spec) return { state: 'not-installed', detail: t('Not a CLI agent') }
    const path = await cliPath(spec)
    if (path) return { spec, path }
    const places = { bin: spec.bins[0]!, dirs: '~/.local/bin, /opt/homebrew/bin, /usr/local/bin' }
    return { state: 'not-installed', detail: t('Looked for “{bin}” on PATH and in {dirs}', places) }
  }

  async cliAuthStatus(spec: CliSpec, programPath: string): Promise<AuthState> {
    const now = await this.#read(spec, programPath)
    const signIn = this.#signIns.get(spec.id)
    if (now.state === 'connected') {
      // Also ends a sign-in command that is still running, since nothing is left to wait for.
      this.#cancelSignIn(spec.id)
      return now
    }
    if (!signIn || !isWaitingForUser(signIn)) return now
    // Takes the first link in the output. The match stops at whitespace, quotes and angle
    // brackets, so a link printed between < and > comes out without them.
    const url = /https:\/\/[^\s"'<>]+/.exec(signIn.out)?.[0]
    return { state: 'signing-in', detail: signInHint(signIn), ...(url && { url }) }
  }

  async #read(spec: CliSpec, path: string): Promise<AuthState> {
    const env = {
      home: homedir(),
      list: (folder: string) => readdir(folder).catch(() => []),
      readFile: (file: string) => readFile(file, 'utf8').catch(() => null),
    }
    const { status, fromFiles } = spec.auth
    // Without a status command the program's files decide; if the spec can't read those either,
    // the program counts as connected.
    if (!status) return fromFiles ? fromFiles(env) : { state: 'connected' }
    const result = await runProgram(path, status.args, { cwd: this.#places.work, ms: STATUS_MS })
    const models = spec.modelsFromStatus?.(result)
    if (models) this.models.set(spec.id, models)
    return status.parse(result, env)
  }

  async signIn(providerId: string): Promise<AuthState> {
    const found = await this.#findProgram(providerId)
    if ('state' in found) return found
    const { spec, path } = found
    const { kind, args, note } = spec.auth.login
    if (kind === 'terminal') {
      const error = await this.#runInTerminal(spec, 'sign-in', [path, ...args], note)
      if (error) return { state: 'signed-out', detail: t("Couldn't open Terminal: {error}", { error }) }
      // Recorded only after the window has opened, so a failed attempt doesn't show as
      // "signing-in".
      this.#signIns.set(spec.id, { out: '', at: Date.now(), ...(note && { note }) })
    } else if (!this.#signIns.get(spec.id)?.child) await this.#startBrowserSignIn(spec.id, path, args)
    return { state: 'signing-in', detail: signInHint(this.#signIns.get(spec.id) ?? {}) }
  }

  /**
   * Starts a program's sign-in in the browser. It doesn't run as a process group, because ending the group would also
   * close the user's browser.
   */
  async #startBrowserSignIn(id: string, path: string, args: readonly string[]): Promise<void> {
    const signIn: SignIn = { out: '', at: Date.now() }
    this.#signIns.set(id, signIn)
    await mkdir(this.#places.work, { recursive: true })
    const child = spawnProgram(path, args, {
      cwd: this.#places.work,
      env: createProgramEnvironment(),
      stdio: 'pipe',
    })
    signIn.child = child
    const timer = setTimeout(() => child.kill(), SIGN_IN_MS).unref()
    const ended = () => {
      clearTimeout(timer)
      // Without a child, this entry no longer counts as waiting, and the status shows what the
      // program itself reports.
      signIn.child = undefined
    }
    // Both events are needed: a program that can't be started emits "error" and may never emit
    // "exit".
    child.on('error', ended)
    child.on('exit', ended)
    // Without a listener, a write error on the closed input would be thrown as an uncaught
    // exception.
    child.stdin?.on('error', () => {})
    for (const stream of [child.stdout, child.stderr])
      stream?.setEncoding('utf8').on('data', (text: string) => {
        // Keeps the end of the output: 7,990 characters and 30 new ones make 8,020, so the first
        // 20 are dropped.
        signIn.out = (signIn.out + text).slice(-OUTPUT_KEPT)
      })
  }

  #runInTerminal({ id }: CliSpec, what: string, command: CommandWords, note = ''): Promise<string | null> {
    // The window shows the note, then an empty line, then runs the program's command.
    return runInTerminalWindow(this.#places, `${id}-${what}`, [['echo', t(note)], ['echo'], command])
  }

  async signOut(providerId: string): Promise<AuthState> {
    const found = await this.#findProgram(providerId)
    if ('state' in found) return found
    const { spec, path } = found
    const { kind, args, note = '' } = spec.auth.logout
    // Comes first, so that a sign-in that is still open can't complete after the sign-out.
    this.#cancelSignIn(spec.id)
    if (kind === 'command') {
      await runProgram(path, args, { cwd: this.#places.work })
      return this.status(providerId)
    }
    const error = await this.#runInTerminal(spec, 'sign-out', [path, ...args], note)
    const detail = error ? t("Couldn't open Terminal: {error}", { error }) : t(note)
    // The window has only just opened, so the status may still be "connected". The note or the
    // error replaces the status's own detail and tells the user how to go on.
    return { ...(await this.status(providerId)), detail }
  }

  /**
   * Forgets a sign-in and ends its command if one is running. A terminal sign-in has no child, so
   * its window stays open.
   */
  #cancelSignIn(id: string): void {
    const { child } = this.#signIns.get(id) ?? {}
    this.#signIns.delete(id)
    child?.kill()
  }

  stop(): void {
    for (const id of [...this.#signIns.keys()]) this.#cancelSignIn(id)
  }
}

/**
 * A browser sign-in waits as long as its command runs. A terminal sign-in waits for a fixed time:
 * after 9 minutes it still counts, after exactly 10 it no longer does.
 */
const isWaitingForUser = ({ child, note, at }: SignIn) =>
  child !== undefined || (note !== undefined && Date.now() - at < SIGN_IN_MS)
const signInHint = ({ note }: { note?: string }) =>
  note ? t(note) : t('Waiting for sign-in in your browser…')
