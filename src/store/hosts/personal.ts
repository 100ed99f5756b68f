import type { EditorType, FileMeta } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { cleanEditorType, newFileKey, newMeta } from '../workspace/rules.ts'

/** A draft that the cloud knows and this computer doesn't have yet. */
export interface RemoteDraft {
  name?: string
  createdAt: number
  updatedAt: number
  trashedAt: number | null
  editorType?: EditorType
  cloud: Record<string, unknown>
}

/** What a store does for the personal cloud drafts, each in its own way. */
export interface DraftFiles {
  log: Log
  setTimeout(run: () => void, ms: number): unknown
  clearTimeout(timer: unknown): void
  /** Makes room for a record without a document. */
  makePlace(fileKey: string): Promise<void>
  forget(fileKey: string): Promise<void>
  dropDocument(fileKey: string): Promise<void>
  /** Bytes of the document and the images it refers to. */
  documentSize(fileKey: string): Promise<number>
  isOpen(fileKey: string): boolean
  isLibrary(fileKey: string): boolean
  /** There are versions that nobody else has, from before it was shared. */
  hasOwnPast(fileKey: string): Promise<boolean>
  /** The whole document at its head, as an encoded message. */
  headSnapshot(fileKey: string): Promise<Uint8Array>
  headSeq(fileKey: string): Promise<number>
  load(): Promise<unknown>
  save(state: unknown): Promise<void>
}

/** How far up the folders are looked at: records of another program may form a loop. */
const MOST_LEVELS = 12

/** What the service of the personal cloud drafts works through. */
export type PersonalHost = ReturnType<typeof personalHost>

export function personalHost(ws: WorkspaceModel, files: DraftFiles) {
  const path = (meta: FileMeta) => ws.tree.path(meta.folderId).slice(0, MOST_LEVELS)
  return {
    ...files,
    now: () => ws.clock.now(),
    metas: (): FileMeta[] => structuredClone([...ws.files.values()]),
    getMeta: (fileKey: string): FileMeta | null => structuredClone(ws.files.get(fileKey) ?? null),
    /** What depends on the record as it is by then is a function of it. */
    async patchMeta(
      fileKey: string,
      patch: Partial<FileMeta> | ((now: FileMeta) => Partial<FileMeta> | null),
    ): Promise<void> {
      await ws.queue.run(async () => {
        const now = ws.files.get(fileKey)
        const changes = now && (typeof patch === 'function' ? patch(now) : patch)
        if (changes) await ws.patchFile(fileKey, changes)
      })
    },
    async addRemote(draft: RemoteDraft): Promise<FileMeta> {
      const fileKey = newFileKey()
      await files.makePlace(fileKey)
      const name = draft.name?.trim() || 'Untitled'
      const { createdAt, updatedAt, trashedAt } = draft
      const meta = newMeta(fileKey, name, null, createdAt, cleanEditorType(draft.editorType))
      const cloud = structuredClone(draft.cloud)
      return ws.queue.run(() => ws.addFile({ ...meta, updatedAt, trashedAt, cloud }))
    },
    lastOpened: (fileKey: string): number | null => ws.prefs.viewedAt[fileKey] ?? null,
    trashedAt: (meta: FileMeta): number | null =>
      meta.trashedAt ?? path(meta).find((folder) => folder.trashedAt !== null)?.trashedAt ?? null,
    /** Outermost first. */
    folderPath: (meta: FileMeta): string[] =>
      path(meta)
        .map((folder) => folder.name)
        .reverse(),
    ownerOf(fileKey: string): string | null {
      const file = ws.files.get(fileKey)
      return file ? ws.ownerOf(file) : null
    },
    /** Who goes on working here though their session was lost. */
    absent: (): string | null => ws.absent,
    /** Whoever has an account that was deleted can't be given anything. */
    isDeleted: (uid: string): boolean => ws.deleted.has(uid),
    deleted(uid: string): void {
      ws.deleted.add(uid)
      // lists show its files
      ws.events.emit({ type: 'prefs.updated' })
    },
  }
}
