/*
 * Maps the calls of one connection onto the page's store. Calls that depend on who is editing pass
 * `owner` along, so that sessions belong to the connection that opened them. The rest go to the
 * part of the store that holds the data: `files` for sessions and changes, `documents` for
 * snapshots and versions, and the store itself for work that spans several parts.
 */
import { type FilesRepository, StoreError } from '../../shared/store/index.ts'
import type { Owner } from '../server.ts'
import { refuseOrganisationFile } from '../unavailable.ts'
import { checkUndoHistory } from '../undo-history.ts'
import { flushToDisk } from './records.ts'
import type { StoreInPage } from './store.ts'

/** Creates the interface through which one connection uses files. */
export function createFilesRepository(store: StoreInPage, owner: Owner): FilesRepository {
  const { files, documents, ws } = store
  // Stands in for both calls that need a file path. It is async, so callers get a rejected promise
  // and not an exception.
  const nowhere = async () => {
    throw new StoreError('unavailable', 'A page reaches no files on disk')
  }
  return {
    open: (fileKey, options = { mode: 'view' }) => files.open(fileKey, options, owner),
    subscribe: async (fileKey, fromSeq) => (await files.changesAfter(fileKey, fromSeq)).changes,
    unsubscribe: async () => {},
    close: (fileKey, sessionID) => files.close(fileKey, sessionID, owner),
    reattach: (fileKey, sessionID, lastAcked) => files.reattach(fileKey, sessionID, lastAcked, owner),
    append: async (fileKey, batch) => {
      const ack = await files.append(fileKey, batch, owner)
      // Compaction isn't awaited, so the editor gets its acknowledgement without this delay. The
      // change is already accepted by then, which is why a failed compaction is only logged.
      documents
        .compactIfLong(fileKey)
        .catch((error) => store.log('warn', `${fileKey}: compaction failed`, error))
      return ack
    },
    saveSnapshot: async (fileKey, save) => documents.saveEditorSnapshot(fileKey, save, owner),
    flush: async (fileKey) => files.run(fileKey, () => flushToDisk(store.storage)),
    setUiState: (fileKey, patch) => files.setUiState(fileKey, patch),
    setUndoHistory: async (fileKey, history) => {
      const file = files.getOrCreateFile(ws.getMeta(fileKey).fileKey)
      const { headSeq, bytes } = checkUndoHistory(history)
      // If the check returns no bytes, this clears the history that was kept before. The history
      // is only set on the file object here, not written to storage.
      file.undoHistory = bytes && { headSeq, bytes }
    },
    saveThumbnail: (fileKey, png, size) => store.saveThumbnail(fileKey, png, size),
    listVersions: (fileKey) => documents.listVersions(fileKey),
    createVersion: (fileKey, input) => documents.createVersion(fileKey, input),
    updateVersion: (fileKey, id, patch) => documents.updateVersion(fileKey, id, patch),
    openVersion: (fileKey, id) => documents.openVersion(fileKey, id),
    duplicateVersion: (fileKey, id) => store.duplicateVersion(fileKey, id),
    restoreDiff: (fileKey, id) => documents.createRestoreChange(fileKey, id),
    importLocalCopy: nowhere,
    exportLocalCopy: nowhere,
    // a file is only exported by the page that has it open, and this page converts the document itself
    needsPlainDocument: async () => false,
    givePlainDocument: async (fileKey, plain) =>
      store.convertedDocuments.setConvertedDocument(ws.getMeta(fileKey).fileKey, plain),
    importFigBytes: async (bytes, name, folderId, org) => {
      // Comes before the import, so a refused file leaves no images or records behind.
      refuseOrganisationFile(org)
      return store.importFigBytes(bytes, name, folderId ?? null)
    },
    exportFigBytes: async (fileKey) => ({ bytes: await store.exportFigBytes(fileKey) }),
    details: (fileKey) => store.fileDetails(fileKey),
    missingImages: (fileKey) =>
      files.run(fileKey, async (_, { record }) => {
        const here = await store.blobs.has(record.blobRefs)
        // `has` answers for each reference in turn, so [true, false, true] means that one image is
        // missing.
        return here.filter((each) => !each).length
      }),
  }
}
