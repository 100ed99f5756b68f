import { copyFile, readFile, rename } from 'node:fs/promises'
import { isObject } from '../../shared/json.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { writeWhole } from '../fonts/disk.ts'

type Members = Record<string, unknown>

interface FileKind {
  is(value: unknown): boolean
  /** What a missing file says. */
  empty: string
  /** What stands in place of one that can't be read, where that must not be taken for a missing one. */
  broken?: string
  indent?: number
}

/** A JSON file for the user alone. Changes go one after another, each made from the newest state. */
export class PrivateFile<Content = Members> {
  readonly path: string
  /** Whoever shows what it holds follows this: others write it too. */
  readonly changed = new Emitter<Content>()
  readonly #kind: FileKind
  #queue: Promise<unknown> = Promise.resolve()

  constructor(path: string, kind: FileKind = { is: isObject, empty: '{}' }) {
    this.path = path
    this.#kind = kind
  }

  read(): Promise<Content> {
    return this.#inTurn(() => this.#read())
  }

  change(to: (now: Content) => Content): Promise<Content> {
    return this.#inTurn(async () => {
      const next = to(await this.#read())
      await writeWhole(this.path, JSON.stringify(next, null, this.#kind.indent))
      this.changed.emit(next)
      return next
    })
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = this.#queue.then(work)
    this.#queue = run.catch(() => {})
    return run
  }

  async #read(): Promise<Content> {
    const text = await readFile(this.path, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return this.#kind.empty
      throw error
    })
    const value = parsed(text)
    if (this.#kind.is(value)) return value as Content
    // the next write would end what somebody may still repair
    const { broken } = this.#kind
    if (broken === undefined) await rename(this.path, `${this.path}.broken`)
    else {
      await copyFile(this.path, `${this.path}.broken`)
      await writeWhole(this.path, broken)
    }
    console.warn(`[agents] ${this.path} couldn't be read and is kept as ${this.path}.broken`)
    return JSON.parse(broken ?? this.#kind.empty)
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
