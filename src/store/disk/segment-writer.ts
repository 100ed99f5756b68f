import {
  closeSync,
  fdatasync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { encodeHeader, HEADER_SIZE, type SegmentHeader } from './journal.ts'

const dataSync = promisify(fdatasync)

/** Appends frames to one segment. Nobody else writes to it. */
export class SegmentWriter {
  /** Written, but perhaps not on disk yet. */
  #unsynced: Uint8Array[] = []
  /** A sync failed: the system may have dropped what it couldn't write, and would say nothing the next time. */
  #doubtful = false
  #syncing: Promise<void> | null = null
  /** Bytes of a frame that couldn't be written whole may lie behind `size`. */
  #torn = false
  #fd: number | null
  /** Called once the segment was taken away or replaced, and is there again: the files beside it may be others, too. */
  whenBack = () => {}

  private constructor(
    readonly path: string,
    readonly header: SegmentHeader,
    fd: number,
    public size: number,
    public frames: number,
  ) {
    this.#fd = fd
  }

  static create(path: string, header: SegmentHeader): SegmentWriter {
    makeFolder(path)
    const fd = openSync(path, 'ax+', 0o644)
    try {
      writeWhole(fd, encodeHeader(header))
    } catch (error) {
      closeSync(fd)
      throw error
    }
    return new SegmentWriter(path, header, fd, HEADER_SIZE, 0)
  }

  /** Goes on with a segment, after cutting off what isn't sound. */
  static async reopen(
    path: string,
    header: SegmentHeader,
    goodLength: number,
    frames: number,
  ): Promise<SegmentWriter> {
    await cutSegment(path, goodLength)
    return new SegmentWriter(path, header, openSync(path, 'a+'), goodLength, frames)
  }

  get unsynced(): boolean {
    return this.#unsynced.length > 0
  }

  /** The disk didn't take what it was given last. */
  get failing(): boolean {
    return this.#doubtful
  }

  /** Writes all frames whole or none: half of one would hide every frame behind it. */
  append(...frames: Uint8Array[]): void {
    const fd = this.#fd
    if (fd === null) throw new Error('the segment is closed')
    this.#mend(fd)
    const bytes = frames.length > 1 ? Buffer.concat(frames) : frames[0]!
    try {
      writeWhole(fd, bytes)
    } catch (error) {
      this.#torn = true
      try {
        this.#mend(fd)
      } catch {}
      throw error
    }
    this.size += bytes.length
    this.frames += frames.length
    this.#unsynced.push(bytes)
  }

  #mend(fd: number) {
    if (!this.#torn) return
    ftruncateSync(fd, this.size)
    this.#torn = false
  }

  /** Resolves when everything appended before the call is on disk. */
  async sync(): Promise<void> {
    while (this.#syncing) await this.#syncing
    if (this.#fd === null) return
    this.#comeBack()
    const covered = this.#unsynced.length
    if (covered === 0) return
    if (this.#doubtful) this.#writeAgain()
    this.#syncing = dataSync(this.#fd).then(() => {
      this.#unsynced.splice(0, covered)
      this.#doubtful = false
    })
    try {
      await this.#syncing
    } catch (error) {
      this.#doubtful = true
      throw error
    } finally {
      this.#syncing = null
    }
  }

  /**
   * A scanner, a synchroniser or a person can take the file away while it is written to. What is appended then
   * reaches a file without a name, which is gone once it is closed: so it gets its name back.
   */
  #comeBack() {
    const old = this.#fd!
    const own = fstatSync(old)
    const there = statSync(this.path, { throwIfNoEntry: false })
    // some network disks number a file anew each time
    if (there && (there.ino === own.ino || there.size === own.size)) return
    this.#doubtful = true
    const bytes = Buffer.allocUnsafe(this.size)
    for (let at = 0; at < bytes.length; ) {
      const read = readSync(old, bytes, at, bytes.length - at, at)
      if (read === 0) throw new Error(`${this.path} was cut off`)
      at += read
    }
    if (there) renameSync(this.path, `${this.path}.dropped`)
    else makeFolder(this.path)
    const fd = openSync(this.path, 'ax+', 0o644)
    try {
      writeWhole(fd, bytes)
    } catch (error) {
      closeSync(fd)
      rmSync(this.path, { force: true })
      throw error
    }
    this.#fd = fd
    closeSync(old)
    this.whenBack()
  }

  #writeAgain() {
    const bytes = Buffer.concat(this.#unsynced)
    // the own descriptor writes at the end alone
    const fd = openSync(this.path, 'r+')
    try {
      writeWhole(fd, bytes, this.size - bytes.length)
    } finally {
      closeSync(fd)
    }
  }

  async close(): Promise<void> {
    try {
      await this.sync().catch(() => this.sync())
    } finally {
      const fd = this.#fd
      this.#fd = null
      if (fd !== null) {
        try {
          this.#mend(fd)
        } finally {
          closeSync(fd)
        }
      }
    }
  }
}

/** The file's own folder alone: with more than that gone, its disk may not be there. */
function makeFolder(path: string) {
  try {
    mkdirSync(dirname(path))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

/** At the end of the file unless told where. */
function writeWhole(fd: number, bytes: Uint8Array, position?: number) {
  for (let at = 0; at < bytes.length; ) {
    at += writeSync(fd, bytes, at, bytes.length - at, position === undefined ? null : position + at)
  }
}

export async function cutSegment(path: string, goodLength: number): Promise<void> {
  const file = await open(path, 'r+')
  try {
    if ((await file.stat()).size !== goodLength) {
      await file.truncate(goodLength)
      await file.datasync()
    }
  } finally {
    await file.close()
  }
}
