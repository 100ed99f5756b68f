import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { waitUntil } from './application.ts'

/** One step of a fake agent's response to a message. The steps run one after another. */
export type Step =
  | { wait: number }
  /** Waits until the test opens the gate with this name. `FakeAgentPrograms.gate` creates such steps. */
  | { until: string }
  | { say: string }
  /** Writes this text to the output without any formatting. */
  | { raw: string }
  /** Logs the names of the tools that the server offers. */
  | { tools: true }
  /**
   * Calls a tool. `args` may contain placeholders: `{{tool.field.0}}` is replaced by a value from an earlier result of
   * this tool, and `{{/pattern/}}` by a match in the message or in earlier results.
   */
  | { call: string; args?: object }
  /**
   * From this step on, the program ignores interrupts. It also starts two processes that ignore them, one of them
   * detached.
   */
  | { stubborn: true }
  | { exit: number; error?: string }

export interface Scenario {
  /** The steps for each message. The key is a text that the message contains. */
  turns?: Record<string, Step[]>
  /** The gate that a sign-in waits for, as if the user had to confirm it in the browser first. */
  signIn?: { until: string }
}

/**
 * An entry in the log that the fake programs write. The entry for the start of a turn also has `args`, `input`, `cwd`,
 * `files`, `server` and `env`.
 */
export type LogEntry = Record<string, any> & { pid: number; name: string }

/**
 * Installs fake agent programs in a folder. They have the names of the real programs, so the application starts them if
 * the folder is in its `PATH`.
 */
export class FakeAgentPrograms {
  readonly bin: string
  readonly env: Record<string, string>
  readonly #folder: string
  #gates = 0

  constructor(folder: string) {
    this.#folder = folder
    this.bin = join(folder, 'bin')
    mkdirSync(this.bin, { recursive: true })
    this.env = { MIRELO_TEST_AGENTS: folder }
    this.setScenario({})
  }

  install(name: string, binFolder = this.bin): void {
    const program = join(import.meta.dirname, 'agent-program.mjs')
    mkdirSync(binFolder, { recursive: true })
    writeFileSync(join(binFolder, name), `#!/bin/sh\nexec '${process.execPath}' '${program}' ${name} "$@"\n`)
    chmodSync(join(binFolder, name), 0o755)
  }

  remove(name: string, binFolder = this.bin): void {
    rmSync(join(binFolder, name))
  }

  setSignedIn(name: string, isSignedIn = true): void {
    const account = join(this.#folder, `${name}.account`)
    if (isSignedIn) writeFileSync(account, '')
    else rmSync(account, { force: true })
  }

  /** Returns a step that lasts until the test calls `open`. Unlike a fixed delay, it works on machines of any speed. */
  gate(): { step: { until: string }; open(): void } {
    const name = `gate-${++this.#gates}`
    return { step: { until: name }, open: () => writeFileSync(join(this.#folder, name), '') }
  }

  setScenario(scenario: Scenario): void {
    const file = join(this.#folder, 'scenario.json')
    // Rename the finished file into place, so that a program that is just starting never reads half of it
    writeFileSync(`${file}.new`, JSON.stringify({ turns: {}, ...scenario }))
    renameSync(`${file}.new`, file)
  }

  readLog(): LogEntry[] {
    const log = join(this.#folder, 'log')
    if (!existsSync(log)) return []
    return (
      readFileSync(log, 'utf8')
        .split('\n')
        // the last line may be incomplete
        .slice(0, -1)
        .map((line) => JSON.parse(line))
    )
  }

  /** Returns the log entry of the latest program start for a message that contains these words. */
  findStart(words: string): LogEntry | undefined {
    return this.readLog().findLast(({ input }) => input?.includes(words))
  }

  started(words: string): Promise<LogEntry> {
    return waitUntil(`the agent's start for “${words}”`, () => this.findStart(words))
  }
}

export const isProcessAlive = (pid: number) => {
  try {
    // "Z" is the state of a process that has ended but still has an entry in the process table
    return !/^\d+ \(.*\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}
