import { Worker } from 'node:worker_threads'
import { type Db, DbError, type Value } from './db.ts'

interface WorkerReply {
  id: number
  rows?: unknown[]
  error?: { kind: DbError['kind']; message: string }
}

/**
 * Opens the database `cloud.db` in a folder. No other process can use it at the same time. A worker thread accesses the
 * disk, so that this thread is never blocked. Queries have their own connection, so that they never wait for a
 * transaction.
 */
export async function openSqlite(folder: string, schemaSql: string): Promise<Db> {
  const worker = new Worker(new URL('./sqlite-worker.mjs', import.meta.url), {
    workerData: { folder, schema: schemaSql },
    execArgv: [],
  })
  const waiting = new Map<number, { done: (rows: unknown[]) => void; failed: (error: Error) => void }>()
  let count = 0
  let ended: Error | null = null

  function end(error: Error) {
    ended ??= error
    for (const { failed } of waiting.values()) failed(error)
    waiting.clear()
  }
  worker.on('message', ({ id, rows, error }: WorkerReply) => {
    const call = waiting.get(id)
    waiting.delete(id)
    if (error) call?.failed(new DbError(error.kind, error.message))
    else call?.done(rows ?? [])
  })
  // An error in the worker isn't handled here. It ends the process, which can then be started again.
  worker.on('exit', () => end(new DbError('other', 'The database is closed')))

  const sendToWorker = <T>(
    on: 'read' | 'write' | 'inside' | 'open' | 'close',
    sql = '',
    args: Value[] = [],
  ) =>
    new Promise<T[]>((done, failed) => {
      if (ended) return failed(ended)
      const id = ++count
      waiting.set(id, { done: done as (rows: unknown[]) => void, failed })
      worker.postMessage({ id, on, sql, args })
    })

  /**
   * Settles when the last write or transaction has ended, because only one can run at a time. The next one waits here.
   * If it waited in the worker, it would block queries, too.
   */
  let line: Promise<unknown> = Promise.resolve()
  function runInOrder<T>(run: () => Promise<T>): Promise<T> {
    const turn = line.then(run)
    line = turn.catch(() => {})
    return turn
  }

  const inside: Db = {
    all: (sql, args) => sendToWorker('inside', sql, args),
    tx: (run) => run(inside),
    clock: async () => Date.now(),
    reserve: async () => true,
    pretendFull: async () => {},
    close: async () => {},
  }

  const db: Db = {
    all: (sql, args) =>
      /^\s*select\b/i.test(sql)
        ? sendToWorker('read', sql, args)
        : runInOrder(() => sendToWorker('write', sql, args)),
    tx: (run) =>
      runInOrder(async () => {
        await sendToWorker('write', 'BEGIN IMMEDIATE')
        try {
          const result = await run(inside)
          await sendToWorker('inside', 'COMMIT')
          return result
        } catch (error) {
          // SQLite may have rolled the transaction back already because of a full disk.
          await sendToWorker('write', 'ROLLBACK').catch(() => {})
          throw error
        }
      }),
    clock: inside.clock,
    // The open file is locked for all other processes, so the database can't be shared.
    reserve: async (alone) => alone,
    // With a limit of 1 page, the database can't grow any more. SQLite never sets the limit below the current size.
    pretendFull: async (full) => {
      await db.all(`PRAGMA max_page_count = ${full ? 1 : 4294967294}`)
    },
    close: () =>
      runInOrder(async () => {
        if (ended) return
        await sendToWorker('close')
        await worker.terminate()
      }),
  }
  try {
    await sendToWorker('open')
  } catch (error) {
    await worker.terminate()
    throw error
  }
  return db
}
