import { spawnSync } from 'node:child_process'
import { closeSync, mkdtempSync, openSync, rmSync, statfsSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Creates a small disk in memory, to test the store on a full disk. Returns null if the user doesn't have the rights to
 * mount one.
 */
export function createSmallDisk(megabytes: number) {
  const path = mkdtempSync(join(tmpdir(), 'mirelo-small-'))
  const mount = spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${megabytes}m`, 'tmpfs', path])
  if (mount.status !== 0) {
    rmSync(path, { recursive: true })
    return null
  }
  const ballast = join(path, 'ballast')
  return {
    path,
    /** Fills the disk until only this many bytes are free. */
    fill(leave: number) {
      rmSync(ballast, { force: true })
      const { bavail, bsize } = statfsSync(path)
      const file = openSync(ballast, 'w')
      try {
        writeSync(file, new Uint8Array(Math.max(0, bavail * bsize - leave)))
      } catch {
      } finally {
        closeSync(file)
      }
    },
    free: () => rmSync(ballast, { force: true }),
    remove() {
      spawnSync('umount', [path])
      rmSync(path, { recursive: true, force: true })
    },
  }
}
