/*
 * Implements the host through which the branch service reaches documents, versions, the workspace
 * and libraries. Most methods pass a call on to one of these, and changes to workspace records go
 * through the workspace's queue. The code here also owns the layout of the `branch` folder, where
 * a record and one or more base versions lie side by side. Base files are found by name alone, so
 * the functions that write, read and scan them must agree on the naming.
 */
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes, NodeTable } from '../../shared/document/index.ts'
import { type FileMeta, isFileKey } from '../../shared/store/index.ts'
import type { Clock } from '../clock.ts'
import {
  atomicWrite,
  createDurableFolder,
  fallbackIfMissing,
  linkOrCopy,
  readJsonOrNull,
  renameWithRetries,
  writeJsonAtomic,
} from '../disk/atomic-files.ts'
import { decodeInCurrentSchema, encodeSnapshot, readSnapshotFile } from '../disk/snapshot-file.ts'
import type { FileOperationsOnDisk } from '../file-operations.ts'
import type { Documents } from '../files/documents.ts'
import type { Timers } from '../files/file-store.ts'
import type { LibraryFiles } from '../libraries/library-files.ts'
import type { LocalLibraries } from '../libraries/local-libraries.ts'
import type { Log } from '../log.ts'
import type { WorkspaceDirs } from '../workspace/load-from-disk.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { newFileKey, newFileRecord } from '../workspace/rules.ts'
import type { BranchFileInput, BranchHost, StoredBranch } from './host.ts'
import { findPublishedVersion } from './published-version.ts'

interface BranchParts {
  dirs: WorkspaceDirs
  ws: WorkspaceModel
  documents: Documents
  libraries: LocalLibraries
  libraryStorage: LibraryFiles
  operations: Pick<FileOperationsOnDisk, 'deleteItems' | 'newFiles'>
  clock: Clock
  log: Log
  timers: Timers
}

const RECORD = 'branch.json'
/**
 * Without a number the name is `base.kiwi`, and with 12 it is `base-12.kiwi`. The pattern in
 * `blobIdsInBranchBases` must match each name made here, or images that are still needed would be
 * missing from its result.
 */
const baseName = (mainSeq?: number) => (mainSeq === undefined ? 'base.kiwi' : `base-${mainSeq}.kiwi`)

/**
 * Returns the ids of all images in the base versions of branches. These images must be kept for later merges, even if
 * no document contains them any more.
 */
export async function blobIdsInBranchBases(dirs: WorkspaceDirs): Promise<Set<string>> {
  const refs = new Set<string>()
  for (const fileKey of (await readdir(dirs.files)).filter(isFileKey)) {
    const folder = join(dirs.files, fileKey, 'branch')
    // An ordinary file has no `branch` folder and so adds nothing.
    for (const name of await readdir(folder).catch(fallbackIfMissing<string[]>([]))) {
      // Skips the record and also leftovers such as `base-12.kiwi.new`, which may be incomplete.
      if (!/^base(-\d+)?\.kiwi$/.test(name)) continue
      // A base that can't be read makes the whole scan fail. Skipping it would return a set that
      // lacks its images, and they could then be deleted as unused.
      const message = decodeInCurrentSchema(await readSnapshotFile(join(folder, name)))
      for (const id of messageImageHashes(message)) refs.add(id)
    }
  }
  return refs
}

/**
 * Connects the branch service with the workspace folder. A branch's record and base versions are in the folder `branch`
 * next to its document.
 */
export function createBranchDiskHost(parts: BranchParts): BranchHost {
  const { dirs, ws, documents, libraries, libraryStorage, operations, clock, log, timers } = parts
  const { store, versions, snapshots, journal } = documents
  const place = (fileKey: string, name = '') => join(dirs.files, fileKey, 'branch', name)

  async function createBranchFile(input: BranchFileInput): Promise<FileMeta> {
    const { fromFileKey, versionId, name, folderId, enabledLibraries, branch, sessions } = input
    const { record, path } = await versions.get(fromFileKey, versionId)
    const { blobRefs, derivedDataVersion } = record
    const fileKey = newFileKey()
    // The document is written before the workspace learns of the file. If the process ends in
    // between, no workspace record points to a document that doesn't exist. The session numbers
    // come from the range that the caller passes in.
    await documents.files.createFromSnapshot(fileKey, path, {
      blobRefs,
      derivedDataVersion,
      nextLocal: sessions.start,
      blockEnd: sessions.end,
    })
    const main = ws.getMeta(fromFileKey)
    const meta = newFileRecord(fileKey, name, folderId, clock.now(), main.editorType)
    const thumbnail = (key: string) => join(dirs.files, key, 'thumbnail.png')
    // The thumbnail is optional. If copying fails, the branch is created without one.
    if (main.thumbnail)
      await copyFile(thumbnail(fromFileKey), thumbnail(fileKey)).then(
        () => (meta.thumbnail = { ...main.thumbnail!, version: 1 }),
        () => {},
      )
    // The file is added together with its `branch` field, so it doesn't appear as an ordinary file
    // for a moment.
    return ws.queue.run(() => ws.addFile({ ...meta, enabledLibraries, branch }))
  }

  return {
    ...timers,
    now: () => clock.now(),
    log,
    user: () => ({ id: ws.account, name: null }),
    // Gives undefined for an unknown file. `BranchRecords` depends on this when it looks up a file
    // that may be gone.
    getMeta: (fileKey) => ws.files.get(fileKey),
    isTrashed: (fileKey) => ws.isInTrash(ws.getMeta(fileKey)),
    allFileRecords: () => ws.files.values(),
    // Asks the disk and not the workspace's records, so a file counts as deleted only once its
    // folder is gone.
    isDeleted: (fileKey) => stat(join(dirs.files, fileKey)).then(() => false, fallbackIfMissing(true)),
    patchMeta: (fileKey, patch) => ws.queue.run(() => ws.patchFile(fileKey, patch)),
    async turnIntoSeparateFile(fileKey) {
      const { newFiles } = operations
      // The folder is checked and the record changed in one task of the queue, so no other queued
      // task can move the folder to Trash in between.
      await ws.queue.run(() => {
        // As a branch, the file was listed in its main file's folder. As a separate file, it would be listed in the
        // folder that its record contains. If that folder is in Trash, move the file out of it.
        const isBuried = ws.isFolderTrashed(ws.getMeta(fileKey).folderId)
        // Fields from `createDraftFields` come last and win over the ones before them. Without a
        // trashed folder, `folderId` is left out of the patch.
        return ws.patchFile(fileKey, {
          branch: null,
          ...(isBuried && { folderId: null }),
          ...newFiles?.createDraftFields(fileKey, fileKey),
        })
      })
      await newFiles?.created(fileKey)
    },
    flush: (fileKey) => store.flush(fileKey),
    headTable: (fileKey) => snapshots.readCurrentTable(fileKey),
    headSeq: (fileKey) => store.lastSeqOf(fileKey),
    addVersion: (fileKey, version) => versions.add(fileKey, version),
    dropVersion: (fileKey, id) => versions.deleteVersion(fileKey, id),
    appendSystem: (fileKey, message, options) => journal.appendStoreChange(fileKey, message, options),
    async batchKindAt(fileKey, seq) {
      // Asks for changes after `seq - 1`, so for 7 the search starts after 6 and can include 7
      // itself. The result is null if there is no change with exactly this number.
      const { changes } = await store.changesAfter(fileKey, seq - 1)
      return changes.find((change) => change.seq === seq)?.kind ?? null
    },
    reserveSessionBlock: (fileKey, size) => store.reserveSessionNumbers(fileKey, size),
    createBranchFile,
    deleteBranchFile: (fileKey) => operations.deleteItems({ files: [fileKey], folders: [] }),
    loadRecord: (fileKey) => readJsonOrNull<StoredBranch>(place(fileKey, RECORD)),
    async saveRecord(record) {
      await createDurableFolder(place(record.branchFileKey))
      await writeJsonAtomic(dirs.tmp, place(record.branchFileKey, RECORD), record)
    },
    // Prepares the file beside its final name and then renames it, so a reader doesn't find a
    // half-copied base. If the base is a link to the version's file, the two share their content,
    // so a base must be replaced as a whole and not edited in place.
    async writeBaseFromVersion(branchFileKey, mainFileKey, versionId, mainSeq) {
      const { path } = await versions.get(mainFileKey, versionId)
      await mkdir(place(branchFileKey), { recursive: true })
      const base = place(branchFileKey, baseName(mainSeq))
      const beside = `${base}.new`
      // An interrupted earlier attempt may have left this file, and a link can't be created over
      // an existing one.
      await rm(beside, { force: true })
      await linkOrCopy(path, beside)
      await renameWithRetries(beside, base)
    },
    // A base with another `mainSeq` has another name and stays as it is.
    async writeBase(branchFileKey, snapshot, mainSeq) {
      await createDurableFolder(place(branchFileKey))
      await atomicWrite(dirs.tmp, place(branchFileKey, baseName(mainSeq)), encodeSnapshot(snapshot))
    },
    // `mainSeq` must be the value with which the base was written, since it selects the file.
    readBase: async (branchFileKey, mainSeq) =>
      NodeTable.fromMessage(
        decodeInCurrentSchema(await readSnapshotFile(place(branchFileKey, baseName(mainSeq)))),
      ),
    async libraryVersionOf(libraryKey, assetKey, versionHash) {
      // An unknown library counts as version 0, and a version that can't be found has no assets.
      // The search therefore gets empty lists in these cases and not errors.
      const latestVersion = libraries.records.get(libraryKey)?.latestVersion ?? 0
      const assetsOf = async (number: number) =>
        ((await libraryStorage.readVersion(libraryKey, number))?.assets ?? []).map((asset) => ({
          key: asset.key,
          version: asset.versionHash,
        }))
      return findPublishedVersion({ latestVersion, assetsOf }, assetKey, versionHash)
    },
  }
}
