import { Worker } from 'node:worker_threads'
import { type Db, DbError, type Value } from './db.ts'

interface Reply {
  id: number
  rows?: unknown[]
  error?: { kind: DbError['kind']; message: string }
}

/**
 * `cloud.db` in the folder, held by this process alone. The disk is waited for in a worker thread.
 * Reads go by a connection of their own, so they never wait for somebody's transaction.
 */
export async function openSqlite(folder: string, schema: string): Promise<Db> {
  const worker = new Worker(new URL('./sqlite-worker.mjs', import.meta.url), {
    workerData: { folder, schema },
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
  worker.on('message', ({ id, rows, error }: Reply) => {
    const call = waiting.get(id)
    waiting.delete(id)
    if (error) call?.failed(new DbError(error.kind, error.message))
    else call?.done(rows ?? [])
  })
  // an error of the thread itself stays unheard and so ends the process: whoever runs it starts a sound one
  worker.on('exit', () => end(new DbError('other', 'The database is closed')))

  const ask = <T>(on: 'read' | 'write' | 'inside' | 'open' | 'close', sql = '', args: Value[] = []) =>
    new Promise<T[]>((done, failed) => {
      if (ended) return failed(ended)
      const id = ++count
      waiting.set(id, { done: done as (rows: unknown[]) => void, failed })
      worker.postMessage({ id, on, sql, args })
    })

  /** One writer at a time: the next waits here, not in the worker, where it would hold up its own reads. */
  let line: Promise<unknown> = Promise.resolve()
  function inLine<T>(run: () => Promise<T>): Promise<T> {
    const turn = line.then(run)
    line = turn.catch(() => {})
    return turn
  }

  const inside: Db = {
    all: (sql, args) => ask('inside', sql, args),
    tx: (run) => run(inside),
    clock: async () => Date.now(),
    hold: async () => true,
    pretendFull: async () => {},
    close: async () => {},
  }

  const db: Db = {
    all: (sql, args) =>
      /^\s*select\b/i.test(sql) ? ask('read', sql, args) : inLine(() => ask('write', sql, args)),
    tx: (run) =>
      inLine(async () => {
        await ask('write', 'BEGIN IMMEDIATE')
        try {
          const result = await run(inside)
          await ask('inside', 'COMMIT')
          return result
        } catch (error) {
          // a full disk may have rolled back already
          await ask('write', 'ROLLBACK').catch(() => {})
          throw error
        }
      }),
    clock: inside.clock,
    // its file is locked as long as it is open
    hold: async (alone) => alone,
    // never below what it holds already
    pretendFull: async (full) => {
      await db.all(`PRAGMA max_page_count = ${full ? 1 : 4294967294}`)
    },
    close: () =>
      inLine(async () => {
        if (ended) return
        await ask('close')
        await worker.terminate()
      }),
  }
  try {
    await ask('open')
  } catch (error) {
    await worker.terminate()
    throw error
  }
  return db
}
