import { readdir, rename, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import {
  type FileMeta,
  type FolderRecord,
  isFileKey,
  type WorkspacePrefs,
  type WorkspaceRecord,
} from '../../shared/store/index.ts'
import type { Clock, HlcClock } from '../clock.ts'
import { createDurableFolder, readJsonWithBackup, writeJsonWithBackup } from '../disk/atomic-files.ts'
import type { Log } from '../log.ts'
import { WorkspaceModel, type WorkspaceWriter } from './model.ts'
import { defaultPrefs, isFolderId, newFileRecord, newFolderRecord, newWorkspaceRecord } from './rules.ts'

/**
 * Name of a file that marks the folder of a new file as incomplete, until the workspace has a record of it. After a
 * crash, folders with this mark are deleted.
 */
export const UNFINISHED_MARK = 'unfinished'

export interface WorkspaceDirs {
  root: string
  /** Temporary files, which get their final name when they are complete. */
  tmp: string
  files: string
  folders: string
  blobs: string
  libraries: string
  schemas: string
  /** Folders that are deleted in the background. */
  trashPending: string
}

export const workspaceDirs = (root: string): WorkspaceDirs => ({
  root,
  tmp: join(root, 'tmp'),
  files: join(root, 'files'),
  folders: join(root, 'folders'),
  blobs: join(root, 'blobs'),
  libraries: join(root, 'libraries'),
  schemas: join(root, 'schemas'),
  trashPending: join(root, '.trash-pending'),
})

export interface LoadOptions {
  dirs: WorkspaceDirs
  hlc: HlcClock
  clock: Clock
  log: Log
  teamName?: string
  /** Restores the record of a file from its document. Returns null if the document can't be read either. */
  rebuildMeta: (fileKey: string) => Promise<{ name: string; createdAt: number } | null>
}

const READ_ATTEMPTS = 3
const READ_PAUSE_MS = 100

/** Loads the workspace's records and repairs them if possible. Records that can't be read aren't deleted. */
export async function loadWorkspace(options: LoadOptions): Promise<WorkspaceModel> {
  const { dirs, hlc, clock, log } = options
  for (const dir of Object.values(dirs)) await createDurableFolder(dir)
  const writer = createDiskWriter(dirs)

  const workspace = await readOrSetAsideRecord<WorkspaceRecord>(join(dirs.root, 'workspace.json'), log)
  const prefs = await readOrSetAsideRecord<WorkspacePrefs>(join(dirs.root, 'prefs.json'), log)
  const folders = await loadFolders(dirs, log)
  const files = await loadFileRecords(options)
  const model = new WorkspaceModel({
    workspace: { ...newWorkspaceRecord(clock.now(), options.teamName), ...workspace },
    prefs: { ...defaultPrefs(), ...prefs },
    folders: folders.values(),
    files,
    clock,
    hlc,
    writer,
  })
  if (!workspace) await writer.workspace(model.workspace)
  if (!prefs) await writer.prefs(model.prefs)
  for (const record of [model.workspace, ...model.folders.values(), ...model.files.values()]) {
    for (const stamp of Object.values(record._clk ?? {})) hlc.observe(stamp)
  }
  await moveOrphansToTop(model, writer, log)
  return model
}

function createDiskWriter(dirs: WorkspaceDirs): WorkspaceWriter {
  const write = (path: string, record: unknown) => writeJsonWithBackup(dirs.tmp, path, record)
  return {
    workspace: (record) => write(join(dirs.root, 'workspace.json'), record),
    prefs: (record) => write(join(dirs.root, 'prefs.json'), record),
    folder: (record) => write(join(dirs.folders, `${record.id}.json`), record),
    async removeFolder(id) {
      const path = join(dirs.folders, `${id}.json`)
      // delete the backup first; if only the backup were left after a crash, the folder would come back
      await rm(`${path}.bak`, { force: true })
      await rm(path, { force: true })
    },
    async file(record) {
      const dir = join(dirs.files, record.fileKey)
      await write(join(dir, 'meta.json'), record)
      await rm(join(dir, UNFINISHED_MARK), { force: true })
    },
  }
}

/**
 * Reads a record or its backup. Tries again after an error, so that a temporary problem with the disk doesn't look like
 * a lost record.
 */
async function readRecordOrBackup<T>(
  path: string,
  log: Log,
  isValid?: (record: T) => boolean,
): Promise<T | null> {
  for (let attempt = 1; ; attempt++) {
    try {
      const read = await readJsonWithBackup<T>(path, isValid)
      if (read?.fromBackup) {
        const name = basename(path)
        log('warn', `${name} was unreadable; using ${name}.bak`)
      }
      return read?.value ?? null
    } catch (error) {
      if (attempt === READ_ATTEMPTS) throw error
      await new Promise((resolve) => setTimeout(resolve, READ_PAUSE_MS))
    }
  }
}

/**
 * Reads a record, or returns null if it is missing or damaged. The caller then creates a new one. A damaged file is
 * renamed and kept.
 */
async function readOrSetAsideRecord<T>(path: string, log: Log): Promise<T | null> {
  const record = await readRecordOrBackup<T>(path, log)
  if (!record) await setAside(path)
  return record
}

async function setAside(path: string) {
  await rename(path, `${path}.damaged`).catch(() => {})
}

async function loadFolders(dirs: WorkspaceDirs, log: Log): Promise<Map<string, FolderRecord>> {
  const folders = new Map<string, FolderRecord>()
  const names = new Set(
    (await readdir(dirs.folders))
      .filter((name) => /\.json(\.bak)?$/.test(name))
      .map((name) => name.replace(/\.bak$/, '')),
  )
  for (const name of names) {
    const path = join(dirs.folders, name)
    const isOwn = ({ id }: FolderRecord) => isFolderId(id) && name === `${id}.json`
    const folder = await readRecordOrBackup<FolderRecord>(path, log, isOwn)
    if (folder) {
      // fields that the record lacks get their default values
      folders.set(folder.id, { ...newFolderRecord(folder.id), ...folder })
    } else {
      log('warn', `setting aside corrupt folder record ${name}`)
      await setAside(path)
    }
  }
  return folders
}

async function loadFileRecords(options: LoadOptions): Promise<FileMeta[]> {
  const keys = (await readdir(options.dirs.files)).filter(isFileKey)
  const files: FileMeta[] = []
  // read 16 records at a time, because reading thousands one after another would delay the start
  const next = keys.values()
  const read = async () => {
    for (const fileKey of next) {
      try {
        const meta = await loadOrRebuildFileRecord(options, fileKey)
        if (meta) files.push(meta)
      } catch (error) {
        options.log('error', `the record of file ${fileKey} can't be read now; skipped`, error)
      }
    }
  }
  await Promise.all(Array.from({ length: 16 }, read))
  return files
}

async function loadOrRebuildFileRecord(options: LoadOptions, fileKey: string): Promise<FileMeta | null> {
  const { dirs, log } = options
  const path = join(dirs.files, fileKey, 'meta.json')
  const meta = await readRecordOrBackup<FileMeta>(path, log, (record) => record.fileKey === fileKey)
  const unfinished = join(dirs.files, fileKey, UNFINISHED_MARK)
  if (meta) {
    await rm(unfinished, { force: true })
    return { ...newFileRecord(fileKey, t('Untitled'), null, 0), ...meta }
  }
  if (await stat(unfinished).catch(() => null)) {
    log('warn', `removing ${fileKey}, which was never finished`)
    await rm(join(dirs.files, fileKey), { recursive: true, force: true })
    return null
  }
  const rebuilt = await options.rebuildMeta(fileKey)
  if (!rebuilt) {
    log('error', `file ${fileKey} has neither a readable meta.json nor a readable snapshot; skipped`)
    return null
  }
  log('warn', `rebuilt meta.json of ${fileKey} as "${rebuilt.name}"`)
  await setAside(path)
  const made = newFileRecord(fileKey, rebuilt.name, null, rebuilt.createdAt)
  await writeJsonWithBackup(dirs.tmp, path, made)
  return made
}

/** Moves folders and files to the top level if their parent folder no longer exists. */
async function moveOrphansToTop(model: WorkspaceModel, writer: WorkspaceWriter, log: Log) {
  for (const folder of model.folders.values()) {
    if (folder.parentId === null || model.folders.has(folder.parentId)) continue
    log('warn', `folder ${folder.id} lost its parent; moving it to the top level`)
    folder.parentId = null
    await writer.folder(folder)
  }
  for (const file of model.files.values()) {
    if (file.folderId === null || model.folders.has(file.folderId)) continue
    log('warn', `file ${file.fileKey} lost its folder; moving it to Drafts`)
    file.folderId = null
    await writer.file(file)
  }
}
