import { spawnSync } from 'node:child_process'
import { closeSync, mkdtempSync, openSync, rmSync, statfsSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A disk of a few megabytes in memory; null where this user may not make one. */
export function smallDisk(megabytes: number) {
  const path = mkdtempSync(join(tmpdir(), 'mirelo-small-'))
  const mount = spawnSync('mount', ['-t', 'tmpfs', '-o', `size=${megabytes}m`, 'tmpfs', path])
  if (mount.status !== 0) {
    rmSync(path, { recursive: true })
    return null
  }
  const ballast = join(path, 'ballast')
  return {
    path,
    /** Leaves this many bytes free. */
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
