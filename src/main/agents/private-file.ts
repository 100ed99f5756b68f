import { readFile, rename } from 'node:fs/promises'
import { isObject } from '../../shared/json.ts'
import { writeWhole } from '../fonts/disk.ts'

type Content = Record<string, unknown>

/** A JSON file for the user alone. Changes go one after another, each made from the newest state. */
export class PrivateFile {
  readonly path: string
  #queue: Promise<unknown> = Promise.resolve()

  constructor(path: string) {
    this.path = path
  }

  read(): Promise<Content> {
    return this.#inTurn(() => this.#read())
  }

  change(to: (now: Content) => Content): Promise<Content> {
    return this.#inTurn(async () => {
      const next = to(await this.#read())
      await writeWhole(this.path, JSON.stringify(next))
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
      if (error.code === 'ENOENT') return '{}'
      throw error
    })
    const value = parsed(text)
    if (isObject(value)) return value
    // the next write would end what somebody may still repair
    await rename(this.path, `${this.path}.broken`)
    console.warn(`[agents] ${this.path} couldn't be read and is kept as ${this.path}.broken`)
    return {}
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
