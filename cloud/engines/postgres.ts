import pg from 'pg'
import { type Db, DbError, type Value } from './db.ts'
import { migrations } from './migrations.mjs'

/** Maximum number of connections per process. Each runs one transaction at a time. */
const MAX_CONNECTIONS = 20
/** How often a transaction that conflicts with others is tried before it fails. */
const MAX_TRIES = 30
/**
 * How long to wait for a statement's result, in ms. Without this limit, a statement would wait forever if the database
 * server lost power, because the connection doesn't notice that.
 */
const STATEMENT_TIMEOUT_MS = 30_000
/**
 * Maximum number of prepared statements per connection. A statement with a list of values is different for each length
 * of the list, so there could be any number of them.
 */
const MAX_PREPARED_STATEMENTS = 1000
/**
 * Numbers of locks in the database. `tables` is held while tables are created or updated, so that only one process does
 * it. `service` is held by every process that uses the database.
 */
const LOCKS = { tables: 8790, service: 8791 }
/** Makes the database notice within seconds that a process's device has disappeared, and release its lock. */
const KEEP_ALIVE = '-c tcp_keepalives_idle=5 -c tcp_keepalives_interval=2 -c tcp_keepalives_count=3'

const { builtins } = pg.types
const NUMBER_TYPES: number[] = [builtins.INT8, builtins.NUMERIC]
/** Converts values so that queries return the same results as in SQLite. */
const types = {
  getTypeParser(type: number, format?: 'text' | 'binary') {
    if (NUMBER_TYPES.includes(type)) return Number
    if (type === builtins.BOOL) return (text: string) => (text === 't' ? 1 : 0)
    return pg.types.getTypeParser(type, format)
  },
} as pg.CustomTypesConfig

const toPostgresValue = (value: Value) =>
  typeof value === 'boolean'
    ? Number(value)
    : typeof value === 'string'
      ? // PostgreSQL can't store this character in a text.
        value.replaceAll('\0', '\uFFFD')
      : value

/** Error codes for a conflict of two transactions, of which only one could succeed. */
const CONFLICT_CODES = ['40001', '40P01']
const UNIQUE_CODE = '23505'
/**
 * The error for a prepared statement whose table has got another column since, because a newer version of the service
 * has been started.
 */
const CHANGED_TABLE_ERROR = 'cached plan must not change result type'

function errorKindOf(code: string | undefined): DbError['kind'] {
  if (code === UNIQUE_CODE) return 'unique'
  if (code === '53100') return 'full'
  if (code && CONFLICT_CODES.includes(code)) return 'met'
  // the server was shut down or restarted, or can't be reached
  const away = !code || /^(08|57P|53300|E[A-Z]+$)/.test(code)
  return away ? 'away' : 'other'
}

/**
 * Adds a time limit to a statement. The library supports the option `query_timeout`, but its types don't contain it.
 */
const withTimeLimit = (statement: pg.QueryConfig): pg.QueryConfig =>
  Object.assign(statement, { query_timeout: STATEMENT_TIMEOUT_MS })

const toDbError = (error: Error & { code?: string }) =>
  error instanceof DbError ? error : new DbError(errorKindOf(error.code), error.message)

/**
 * Opens a PostgreSQL database, which several processes can use at the same time. Transactions are serializable: after a
 * conflict, one of them runs again from the start. Its effects outside the database must therefore be repeatable.
 */
export async function openPostgres(databaseUrl: string, schemaSql: string): Promise<Db> {
  const pool = new pg.Pool({
    connectionString: databaseUrl,
    max: MAX_CONNECTIONS,
    types,
    application_name: 'mirelo',
    connectionTimeoutMillis: 10_000,
    options: '-c default_transaction_isolation=serializable',
  })
  // A connection that breaks while it isn't used is simply replaced.
  pool.on('error', () => {})

  const names = new Map<string, string>()
  let named = 0
  function nameOf(sql: string): string | undefined {
    const name = names.get(sql)
    if (name || names.size >= MAX_PREPARED_STATEMENTS) return name
    names.set(sql, `s${named++}`)
    return names.get(sql)
  }
  let full = false
  let holder: pg.Client | undefined
  let closing: Promise<void> | undefined
  const runStatement = async <T>(
    on: pg.Pool | pg.PoolClient,
    sql: string,
    args: Value[] = [],
  ): Promise<T[]> => {
    if (full && !/^\s*(select|delete)\b/i.test(sql)) throw new DbError('full', 'The disk is full')
    const values = args.map(toPostgresValue)
    try {
      return (await on.query(withTimeLimit({ name: nameOf(sql), text: sql, values }))).rows as T[]
    } catch (error) {
      if ((error as Error).message === CHANGED_TABLE_ERROR) {
        names.delete(sql)
        throw new DbError('met', CHANGED_TABLE_ERROR)
      }
      throw toDbError(error as Error)
    }
  }

  async function retryConflicts<T>(run: () => Promise<T>): Promise<T> {
    for (let tries = 1; ; tries++) {
      try {
        return await run()
      } catch (error) {
        const { kind } = toDbError(error as Error)
        // Another transaction may just have added the same row. A second try will find it.
        const met = error instanceof DbError && (kind === 'met' || (kind === 'unique' && tries < 3))
        if (!met || tries === MAX_TRIES) throw error
        await new Promise((done) => setTimeout(done, Math.random() * Math.min(tries * 4, 100)))
      }
    }
  }

  async function runTransaction<T>(run: (t: Db) => Promise<T>): Promise<T> {
    const client = await pool.connect().catch((error) => {
      throw toDbError(error)
    })
    let failed: DbError | undefined
    let broken: Error | undefined
    const lost = (error: Error) => {
      broken = error
    }
    client.on('error', lost)
    /**
     * The last statement of this transaction. The next one waits for it, because a connection runs only one at a time.
     */
    let last: Promise<unknown> = Promise.resolve()
    const inside: Db = {
      ...db,
      all<T>(sql: string, args?: Value[]) {
        const rows = last.then(() => {
          if (failed) throw failed
          return runStatement<T>(client, sql, args)
        })
        last = rows.catch((error: DbError) => {
          failed ??= error
        })
        return rows
      },
      tx: (nested) => nested(inside),
    }
    try {
      await runStatement(client, 'BEGIN')
      const result = await run(inside)
      await last
      // After an error, the transaction can't be committed, even if the caller has caught the error.
      if (failed) throw failed
      await runStatement(client, 'COMMIT')
      return result
    } catch (error) {
      await last
      await client.query(withTimeLimit({ text: 'ROLLBACK' })).catch(lost)
      throw error
    } finally {
      client.off('error', lost)
      client.release(broken)
    }
  }

  const db: Db = {
    all: (sql, args) => retryConflicts(() => runStatement(pool, sql, args)),
    tx: (run) => retryConflicts(() => runTransaction(run)),
    clock: async () =>
      (
        await runStatement<{ now: number }>(
          pool,
          'SELECT floor(extract(epoch FROM clock_timestamp()) * 1000) AS now',
        )
      )[0].now,
    async reserve(alone) {
      const client = new pg.Client({ connectionString: databaseUrl, options: KEEP_ALIVE })
      // If this connection breaks, the lock is lost. This does no harm: if another process takes over a room, the
      // room's `epoch` increases, and this process can't write to it any more.
      client.on('error', () => {})
      await client.connect()
      const lock = alone ? 'pg_try_advisory_lock' : 'pg_try_advisory_lock_shared'
      const { rows } = await client.query(`SELECT ${lock}(${LOCKS.service}) AS held`)
      if (rows[0].held) holder = client
      else await client.end()
      return rows[0].held
    },
    async pretendFull(value) {
      full = value
    },
    close() {
      closing ??= Promise.all([pool.end(), holder?.end()]).then(() => {})
      return closing
    },
  }
  try {
    await createOrMigrateTables(pool, schemaSql)
  } catch (error) {
    await pool.end()
    throw toDbError(error as Error)
  }
  return db
}

async function createOrMigrateTables(pool: pg.Pool, schemaSql: string): Promise<void> {
  const client = await pool.connect()
  try {
    await client.query('BEGIN ISOLATION LEVEL READ COMMITTED')
    await client.query(`SELECT pg_advisory_xact_lock(${LOCKS.tables})`)
    await client.query('CREATE TABLE IF NOT EXISTS schema_version (n BIGINT NOT NULL)')
    const { rows } = await client.query<{ n: number }>('SELECT n FROM schema_version')
    const newest = migrations.length + 1
    const version = rows[0]?.n ?? 0
    if (version > newest) throw new DbError('other', 'The database was written by a newer service.')
    if (version < newest) {
      // Compare texts byte by byte, whatever language the database was created for.
      for (const sql of version === 0 ? [schemaSql] : migrations.slice(version - 1))
        await client.query(sql.replace(/\bTEXT\b/g, 'TEXT COLLATE "C"'))
      await client.query('DELETE FROM schema_version')
      await client.query('INSERT INTO schema_version (n) VALUES ($1)', [newest])
    }
    await client.query('COMMIT')
  } catch (error) {
    await client.query('ROLLBACK').catch(() => {})
    throw error
  } finally {
    client.release()
  }
}
