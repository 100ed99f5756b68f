/** Reads and writes the main process's small JSON files in the user-data folder. */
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

  /** Parses a JSON file. Returns undefined if it is missing or damaged. */
  readJson(name: string): unknown {
    try {
      return JSON.parse(readFileSync(join(this.path, name), 'utf8'))
    } catch {
      return undefined
    }
  }

  /** Like `writeJson`, but only logs errors. For data that the user can do without. */
  tryWriteJson(name: string, value: unknown) {
    try {
      this.writeJson(name, value)
    } catch (error) {
      console.warn(`${name} couldn't be written:`, error)
    }
  }

  /**
   * Replaces a JSON file atomically: readers see the old or the new content, even after a power failure. If writing
   * fails, it throws and the old file stays.
   */
  writeJson(name: string, value: unknown, mode?: number) {
    const path = join(this.path, name)
    mkdirSync(dirname(path), { recursive: true })
    const file = openSync(`${path}.tmp`, 'w', mode)
    try {
      // the mode above only applies to a new file, and a crash may have left a temporary file with another mode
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
