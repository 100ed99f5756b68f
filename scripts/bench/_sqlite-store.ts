// A store that keeps changes and documents in SQLite, for comparison with our own. Clients use both in the same way.
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { SCHEMA_BINARY } from '../../src/shared/schema/index.ts'
import { Emitter, type FileChange, type OpenedFile } from '../../src/shared/store/index.ts'
import { openParentChannel } from '../../src/store/channel.ts'
import { formatHlc } from '../../src/store/clock.ts'
import { type ServedStore, StoreServer } from '../../src/store/server.ts'
import { fillMissingRepositories } from '../../src/store/unavailable.ts'
import { newFileRecord } from '../../src/store/workspace/rules.ts'
import { TABLES } from './_sqlite-tables.ts'

/**
 * Each call for a file ends in one of two statements: `open` reads the snapshot and the rows after
 * it, and `append` adds a row and then emits it. The database calls are synchronous, so a call
 * holds up the thread until SQLite is done.
 */
function createSqliteStore(folder: string): ServedStore {
  const database = new Database(join(folder, 'store.sqlite'))
  database.pragma('journal_mode = WAL')
  // In WAL mode, NORMAL syncs at checkpoints and not at each commit. A commit survives the death
  // of the process, but a power cut can undo the latest ones.
  database.pragma('synchronous = NORMAL')
  // With automatic checkpoints off, no append has to pay for one. The timer below makes them
  // instead, and PASSIVE doesn't wait for readers or writers.
  database.pragma('wal_autocheckpoint = 0')
  database.exec(TABLES)
  setInterval(() => database.pragma('wal_checkpoint(PASSIVE)'), 1000)
  const insert = database.prepare('insert into frames values (?, ?, ?, ?, ?, ?, ?, ?)')
  // Holds the last number given out for each file. Only `open` can start an entry, so it must run
  // before the first `append` to that file.
  const heads = new Map<string, number>()
  const fileChanges = new Emitter<FileChange>()
  const files = {
    async open(fileKey: string): Promise<OpenedFile> {
      const snapshot = database.prepare('select seq, message from snapshots where file = ?').get(fileKey) as
        | { seq: number; message: Buffer }
        | undefined
      const journal = database
        .prepare('select seq, kind, message from frames where file = ? order by seq')
        .all(fileKey) as OpenedFile['journal']
      // The last row wins, then the snapshot. A snapshot at 5 with rows 6 to 8 gives 8, and an
      // unknown file gives 0, so its first change gets number 1.
      const headSeq = journal.at(-1)?.seq ?? snapshot?.seq ?? 0
      heads.set(fileKey, headSeq)
      return {
        meta: newFileRecord(fileKey, 'Peer', null, Date.now()),
        mode: 'edit',
        sessionID: 1048577,
        schema: SCHEMA_BINARY,
        snapshot: snapshot?.message ?? new Uint8Array(),
        snapshotSeq: snapshot?.seq ?? 0,
        derivedDataVersion: 0,
        journal,
        headSeq,
        ui: null,
        recovery: null,
      }
    },
    async append(
      fileKey: string,
      batch: { sessionID: number; batchSeq: number; kind: 'edit'; message: Buffer },
    ) {
      // There is no `await` between reading the head and storing it, so two overlapping calls
      // can't take the same number.
      const seq = heads.get(fileKey)! + 1
      const hlc = formatHlc(Date.now(), 0, 1)
      const { sessionID, batchSeq, kind, message } = batch
      insert.run(fileKey, seq, sessionID, batchSeq, kind, hlc, Date.now(), message)
      heads.set(fileKey, seq)
      // Reached only when the insert didn't throw, so listeners hear only of changes that are in
      // the table.
      fileChanges.emit({ fileKey, seq, sessionID, batchSeq, kind, message })
      return { seq, hlc }
    },
    async close() {},
  }
  return {
    api: () =>
      fillMissingRepositories({
        files,
        workspace: {},
        blobs: {},
        store: { shutdown: async () => {} },
      } as never),
    workspaceEvents: new Emitter(),
    serviceEvents: new Emitter(),
    fileChanges,
    changesAfter: async () => ({ changes: [], complete: true, headSeq: 0 }),
    endSessionsOf: async () => {},
    log: () => {},
  }
}

const parent = openParentChannel()
let server: StoreServer | null = null
parent.listen({
  init(init, mainPort) {
    server = new StoreServer(createSqliteStore(init.workspaceDir), {
      generation: init.generation,
      onShutdown: () => process.exit(0),
    })
    server.connect(mainPort, 'main')
    // `StoreHost.start` waits for this message before it returns.
    parent.post({ type: 'ready', wid: 'peer', generation: init.generation })
  },
  port: (role, port) => server?.connect(port, role),
  locale() {},
})
