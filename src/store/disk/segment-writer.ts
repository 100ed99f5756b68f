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
import { encodeHeader, HEADER_SIZE, type SegmentHeader } from './journal-format.ts'

const syncFile = promisify(fdatasync)

/** Appends entries (frames) to one segment file of a journal. Nothing else writes to this file. */
export class SegmentWriter {
  /** Entries that were written, but may not be on disk yet. */
  #unsynced: Uint8Array[] = []
  /**
   * Whether the last attempt to force data to disk failed. The system may have discarded that data, and the next
   * attempt would succeed without it.
   */
  #hasSyncFailed = false
  #syncing: Promise<void> | null = null
  /** Whether the file may contain an incomplete entry after `size`. */
  #hasIncompleteEntry = false
  #fd: number | null
  /**
   * Called after the file was deleted or replaced by another program, and then restored. Files next to it may have been
   * replaced too.
   */
  onFileRestored = () => {}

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
    createParentFolder(path)
    const fd = openSync(path, 'ax+', 0o644)
    try {
      writeAllBytes(fd, encodeHeader(header))
    } catch (error) {
      closeSync(fd)
      throw error
    }
    return new SegmentWriter(path, header, fd, HEADER_SIZE, 0)
  }

  /** Continues an existing segment file, after removing its damaged end. */
  static async reopen(
    path: string,
    header: SegmentHeader,
    intactLength: number,
    frameCount: number,
  ): Promise<SegmentWriter> {
    await truncateSegment(path, intactLength)
    return new SegmentWriter(path, header, openSync(path, 'a+'), intactLength, frameCount)
  }

  get hasUnsyncedEntries(): boolean {
    return this.#unsynced.length > 0
  }

  /** Whether the disk failed to save the latest data. */
  get failing(): boolean {
    return this.#hasSyncFailed
  }

  /** Writes either all entries or none. An incomplete entry would make all later ones unreadable. */
  append(...frames: Uint8Array[]): void {
    const fd = this.#fd
    if (fd === null) throw new Error('the segment is closed')
    this.#removeIncompleteEntry(fd)
    const bytes = frames.length > 1 ? Buffer.concat(frames) : frames[0]!
    try {
      writeAllBytes(fd, bytes)
    } catch (error) {
      this.#hasIncompleteEntry = true
      try {
        this.#removeIncompleteEntry(fd)
      } catch {}
      throw error
    }
    this.size += bytes.length
    this.frames += frames.length
    this.#unsynced.push(bytes)
  }

  #removeIncompleteEntry(fd: number) {
    if (!this.#hasIncompleteEntry) return
    ftruncateSync(fd, this.size)
    this.#hasIncompleteEntry = false
  }

  /** Resolves when everything appended before the call is on disk. */
  async sync(): Promise<void> {
    while (this.#syncing) await this.#syncing
    if (this.#fd === null) return
    this.#restoreFile()
    const covered = this.#unsynced.length
    if (covered === 0) return
    if (this.#hasSyncFailed) this.#rewriteUnsynced()
    this.#syncing = syncFile(this.#fd).then(() => {
      this.#unsynced.splice(0, covered)
      this.#hasSyncFailed = false
    })
    try {
      await this.#syncing
    } catch (error) {
      this.#hasSyncFailed = true
      throw error
    } finally {
      this.#syncing = null
    }
  }

  /**
   * Restores the file if a virus scanner, a synchronisation program or a user has deleted or replaced it. Otherwise new
   * entries would go to a file without a name, which is lost when it is closed.
   */
  #restoreFile() {
    const old = this.#fd!
    const own = fstatSync(old)
    const there = statSync(this.path, { throwIfNoEntry: false })
    // Also compare the size, because some network disks give a file a new inode number each time.
    if (there && (there.ino === own.ino || there.size === own.size)) return
    this.#hasSyncFailed = true
    const bytes = Buffer.allocUnsafe(this.size)
    for (let at = 0; at < bytes.length; ) {
      const read = readSync(old, bytes, at, bytes.length - at, at)
      if (read === 0) throw new Error(`${this.path} was cut off`)
      at += read
    }
    if (there) renameSync(this.path, `${this.path}.dropped`)
    else createParentFolder(this.path)
    const fd = openSync(this.path, 'ax+', 0o644)
    try {
      writeAllBytes(fd, bytes)
    } catch (error) {
      closeSync(fd)
      rmSync(this.path, { force: true })
      throw error
    }
    this.#fd = fd
    closeSync(old)
    this.onFileRestored()
  }

  /** Writes all entries again that may not be on disk. */
  #rewriteUnsynced() {
    const bytes = Buffer.concat(this.#unsynced)
    // Open the file a second time, because the writer's own descriptor can only append.
    const fd = openSync(this.path, 'r+')
    try {
      writeAllBytes(fd, bytes, this.size - bytes.length)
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
          this.#removeIncompleteEntry(fd)
        } finally {
          closeSync(fd)
        }
      }
    }
  }
}

/** Creates the file's folder, but not the folder's parents: if these are missing too, the disk may not be connected. */
function createParentFolder(path: string) {
  try {
    mkdirSync(dirname(path))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

/** Writes all bytes, at the end of the file unless a position is given. */
function writeAllBytes(fd: number, bytes: Uint8Array, position?: number) {
  for (let at = 0; at < bytes.length; ) {
    at += writeSync(fd, bytes, at, bytes.length - at, position === undefined ? null : position + at)
  }
}

export async function truncateSegment(path: string, intactLength: number): Promise<void> {
  const file = await open(path, 'r+')
  try {
    if ((await file.stat()).size !== intactLength) {
      await file.truncate(intactLength)
      await file.datasync()
    }
  } finally {
    await file.close()
  }
}
