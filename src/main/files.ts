/** The main process's own small JSON files in the user-data folder. */
import { closeSync, fsyncSync, mkdirSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs'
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

  /** Readers see the old file or the new one, also after a power cut. A failure keeps the old one. */
  writeAtomic(name: string, value: unknown) {
    const path = join(this.path, name)
    try {
      mkdirSync(dirname(path), { recursive: true })
      const file = openSync(`${path}.tmp`, 'w')
      try {
        const bytes = Buffer.from(JSON.stringify(value))
        for (let at = 0; at < bytes.length; ) at += writeSync(file, bytes, at)
        fsyncSync(file)
      } finally {
        closeSync(file)
      }
      renameSync(`${path}.tmp`, path)
    } catch (error) {
      console.warn(`${name} couldn't be written:`, error)
    }
  }
}
