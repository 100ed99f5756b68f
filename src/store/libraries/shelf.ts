/*
 * Keeps each local library in its own folder under one directory, with JSON for records and
 * manifests and snapshot files for asset payloads. All paths come from two helpers, so reading,
 * writing and deleting agree on where a file is. Writes create the parent folder and then go
 * through the temporary directory. Nothing is cached, so each call works on the disk as it is.
 */
import { access, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import {
  type AssetVersion,
  isLocalLibraryKey,
  type LibraryRecord,
  type LibraryVersion,
} from '../../shared/store/index.ts'
import { atomicWrite, ensureDir, isMissing, readJsonOrNull, writeJsonAtomic } from '../disk/atomic.ts'
import { currentMessageBytes, encodeSnapshot, readSnapshotFile } from '../disk/snapshot-file.ts'
import type { Log } from '../log.ts'
import type { LibraryShelf } from './local.ts'

/** Libraries in the workspace's folder: `library.json`, `versions/<n>.json`, `assets/<key>/<hash>.kiwi`. */
export class DiskShelf implements LibraryShelf {
  constructor(
    private readonly dir: string,
    private readonly tmpDir: string,
  ) {}

  /**
   * A library whose record can't be read, or names another key than its folder, is logged and left
   * out, so one bad folder doesn't keep the others from loading.
   */
  async load(log: Log): Promise<LibraryRecord[]> {
    const records: LibraryRecord[] = []
    for (const key of (await readdir(this.dir)).filter(isLocalLibraryKey)) {
      const record = await readJsonOrNull<LibraryRecord>(join(this.dir, key, 'library.json'))
      if (record?.libraryFileKey === key) records.push(record)
      else log('warn', `library ${key} has no readable library.json`)
    }
    return records
  }

  /**
   * A new library or version has no folder yet, so the parent, reached with '..', is made before
   * the write.
   */
  async #writeJson(path: string, value: unknown): Promise<void> {
    await ensureDir(join(path, '..'))
    await writeJsonAtomic(this.tmpDir, path, value)
  }

  writeRecord(record: LibraryRecord): Promise<void> {
    return this.#writeJson(join(this.dir, record.libraryFileKey, 'library.json'), record)
  }

  #version(library: string, version: number): string {
    return join(this.dir, library, 'versions', `${version}.json`)
  }

  readVersion(library: string, version: number): Promise<LibraryVersion | null> {
    return readJsonOrNull(this.#version(library, version))
  }

  writeVersion(manifest: LibraryVersion): Promise<void> {
    return this.#writeJson(this.#version(manifest.libraryFileKey, manifest.version), manifest)
  }

  #payload(library: string, { key, versionHash }: AssetVersion): string {
    return join(this.dir, library, 'assets', key, `${versionHash}.kiwi`)
  }

  /**
   * Every failure of access counts as absent, a denied permission as much as a missing file.
   */
  hasPayload(library: string, asset: AssetVersion): Promise<boolean> {
    return access(this.#payload(library, asset)).then(
      () => true,
      () => false,
    )
  }

  /**
   * Null means that the file isn't accessible. If it is there but reading it fails, the error goes
   * to the caller.
   */
  async readPayload(library: string, asset: AssetVersion): Promise<Uint8Array | null> {
    if (!(await this.hasPayload(library, asset))) return null
    return currentMessageBytes(await readSnapshotFile(this.#payload(library, asset)))
  }

  async writePayload(library: string, asset: AssetVersion, message: Uint8Array): Promise<void> {
    const path = this.#payload(library, asset)
    await ensureDir(join(path, '..'))
    await atomicWrite(this.tmpDir, path, encodeSnapshot(message))
  }

  /**
   * The manifest goes first, so an interrupted run leaves payloads that no version lists, not a
   * version whose payloads are gone. Files that are already missing are no error, so the call can
   * be repeated.
   */
  async takeBack(library: string, version: number, payloads: readonly AssetVersion[]): Promise<void> {
    const paths = [this.#version(library, version), ...payloads.map((asset) => this.#payload(library, asset))]
    for (const path of paths) await rm(path, { force: true })
  }

  /**
   * The record library.json stays, so load still finds the library afterwards.
   */
  async clear(library: string): Promise<void> {
    for (const name of ['versions', 'assets']) {
      await rm(join(this.dir, library, name), { recursive: true, force: true })
    }
  }

  /** Blobs that versions and payloads refer to. What can't be read is an error: its images may be needed. */
  async blobRefs(): Promise<Set<string>> {
    const refs = new Set<string>()
    const list = async (...path: string[]) => {
      try {
        return await readdir(join(this.dir, ...path))
      } catch (error) {
        // A library may have no versions or assets folder, for example after clear. Other errors
        // must not look like an empty folder, or references would be lost.
        if (isMissing(error)) return []
        throw error
      }
    }
    for (const library of (await list()).filter(isLocalLibraryKey)) {
      for (const name of await list(library, 'versions')) {
        const manifest = await readJsonOrNull<LibraryVersion>(join(this.dir, library, 'versions', name))
        if (!manifest) throw new Error(`version ${name} of library ${library} can't be read`)
        for (const { thumbnail } of manifest.assets) if (thumbnail) refs.add(thumbnail.sha1)
      }
      for (const key of await list(library, 'assets')) {
        for (const name of await list(library, 'assets', key)) {
          // Removing the ending turns the file name back into the hash, from which readPayload
          // builds the same path again.
          const message = await this.readPayload(library, { key, versionHash: name.replace(/\.kiwi$/, '') })
          for (const id of messageImageHashes(decodeMessage(message!))) refs.add(id)
        }
      }
    }
    return refs
  }
}
