import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { until } from './application.ts'

/** What an agent does in an answer, one after the other. */
export type Step =
  | { wait: number }
  /** Until a gate is open. */
  | { until: string }
  | { say: string }
  /** Onto its output as it is. */
  | { raw: string }
  /** Keeps the names of the tools that it is offered. */
  | { tools: true }
  /** "{{tool.field.0}}" stands for what a tool has answered, "{{/pattern/}}" for what it or the message said there. */
  | { call: string; args?: object }
  /** From here on it takes no notice of interrupts, and has programs of its own that don't either, one of them detached. */
  | { stubborn: true }
  | { exit: number; error?: string }

export interface Scenario {
  /** By words of the message. */
  turns?: Record<string, Step[]>
  signInMs?: number
}

/** A line of what the programs kept: a turn's start has `args`, `input`, `cwd`, `files`, `server` and `env`. */
export type Kept = Record<string, any> & { pid: number; name: string }

/** Programs with agents' names, in a folder for the PATH of the application. */
export class AgentPrograms {
  readonly bin: string
  readonly env: Record<string, string>
  readonly #folder: string
  #gates = 0

  constructor(folder: string) {
    this.#folder = folder
    this.bin = join(folder, 'bin')
    mkdirSync(this.bin, { recursive: true })
    this.env = { MIRELO_TEST_AGENTS: folder }
    this.play({})
  }

  install(name: string, where = this.bin): void {
    const program = join(import.meta.dirname, 'agent-program.mjs')
    mkdirSync(where, { recursive: true })
    writeFileSync(join(where, name), `#!/bin/sh\nexec '${process.execPath}' '${program}' ${name} "$@"\n`)
    chmodSync(join(where, name), 0o755)
  }

  remove(name: string, where = this.bin): void {
    rmSync(join(where, name))
  }

  signIn(name: string, isIn = true): void {
    const account = join(this.#folder, `${name}.account`)
    if (isIn) writeFileSync(account, '')
    else rmSync(account, { force: true })
  }

  /** A step that lasts until the test opens it, however long a busy machine takes for what is done meanwhile. */
  gate(): { step: Step; open(): void } {
    const name = `gate-${++this.#gates}`
    return { step: { until: name }, open: () => writeFileSync(join(this.#folder, name), '') }
  }

  play(scenario: Scenario): void {
    const file = join(this.#folder, 'scenario.json')
    // a program that starts just now must not read half of it
    writeFileSync(`${file}.new`, JSON.stringify({ turns: {}, ...scenario }))
    renameSync(`${file}.new`, file)
  }

  kept(): Kept[] {
    const log = join(this.#folder, 'log')
    if (!existsSync(log)) return []
    return (
      readFileSync(log, 'utf8')
        .split('\n')
        // the last line may still be on its way
        .slice(0, -1)
        .map((line) => JSON.parse(line))
    )
  }

  /** The last start of an agent for a message with these words. */
  startOf(words: string): Kept | undefined {
    return this.kept().findLast(({ input }) => input?.includes(words))
  }

  started(words: string): Promise<Kept> {
    return until(`the agent's start for “${words}”`, () => this.startOf(words))
  }
}

export const isAlive = (pid: number) => {
  try {
    // what has ended and wasn't collected yet is a "Z"
    return !/^\d+ \(.*\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}
