import { copyFile, readFile, rename } from 'node:fs/promises'
import { isObject } from '../../shared/json.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { writeFileAtomically } from '../fonts/file-access.ts'

type JsonObject = Record<string, unknown>

interface FileFormat {
  isValid(value: unknown): boolean
  /** JSON text to read if the file is missing. */
  empty: string
  /** JSON text to write in place of an unreadable file. Without it, the file is moved away and counts as missing. */
  broken?: string
  indent?: number
}

/** A JSON file that only the user can read. Changes run one after another, each based on the latest content. */
export class PrivateFile<Content = JsonObject> {
  readonly path: string
  /** Emits the new content after each change, so that everything that displays it can follow. */
  readonly changed = new Emitter<Content>()
  readonly #kind: FileFormat
  #queue: Promise<unknown> = Promise.resolve()

  constructor(path: string, kind: FileFormat = { isValid: isObject, empty: '{}' }) {
    this.path = path
    this.#kind = kind
  }

  read(): Promise<Content> {
    return this.#runInTurn(() => this.#read())
  }

  change(update: (now: Content) => Content): Promise<Content> {
    return this.#runInTurn(async () => {
      const next = update(await this.#read())
      await writeFileAtomically(this.path, JSON.stringify(next, null, this.#kind.indent))
      this.changed.emit(next)
      return next
    })
  }

  #runInTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = this.#queue.then(work)
    this.#queue = run.catch(() => {})
    return run
  }

  async #read(): Promise<Content> {
    const text = await readFile(this.path, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return this.#kind.empty
      throw error
    })
    const value = parseJsonOrUndefined(text)
    if (this.#kind.isValid(value)) return value as Content
    // keep a copy: the next change would overwrite what the user may still be able to repair
    const { broken } = this.#kind
    if (broken === undefined) await rename(this.path, `${this.path}.broken`)
    else {
      await copyFile(this.path, `${this.path}.broken`)
      await writeFileAtomically(this.path, broken)
    }
    console.warn(`[agents] ${this.path} couldn't be read and is kept as ${this.path}.broken`)
    return JSON.parse(broken ?? this.#kind.empty)
  }
}

function parseJsonOrUndefined(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
