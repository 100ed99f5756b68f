/** The main process's own small JSON files in the user-data folder. */
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'

export class DataFolder {
  readonly path: string
  constructor(path: string) {
    this.path = path
  }

  /** A missing or damaged file gives nothing. */
  readJson(name: string): unknown {
    try {
      return JSON.parse(readFileSync(join(this.path, name), 'utf8'))
    } catch {
      return undefined
    }
  }

  /** `write` for what the user can do without: a failure is only logged. */
  writeAtomic(name: string, value: unknown) {
    try {
      this.write(name, value)
    } catch (error) {
      console.warn(`${name} couldn't be written:`, error)
    }
  }

  /** Readers see the old file or the new one, also after a power cut. A failure keeps the old one. */
  write(name: string, value: unknown, mode?: number) {
    const path = join(this.path, name)
    mkdirSync(dirname(path), { recursive: true })
    const file = openSync(`${path}.tmp`, 'w', mode)
    try {
      // one that was left behind keeps the mode it had
      if (mode !== undefined) fchmodSync(file, mode)
      const bytes = Buffer.from(JSON.stringify(value))
      for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameSync(`${path}.tmp`, path)
  }
}
