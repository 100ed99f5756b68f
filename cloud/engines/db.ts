export type Value = string | number | Uint8Array | boolean | null

/**
 * A database: SQLite or PostgreSQL. SQL must work in both, so use `$1` for values, ON CONFLICT and RETURNING, but no
 * arrays and no JSON operators. Booleans are stored as 1 and 0.
 */
export interface Db {
  all<T = Record<string, unknown>>(sql: string, args?: Value[]): Promise<T[]>
  /**
   * Runs a transaction, which is committed completely or not at all. Inside `run`, use only `t`. Statements that are
   * sent without waiting run in their order. After a conflict with another transaction, `run` is called again, so
   * everything that it does outside the database must be repeatable.
   */
  tx<T>(run: (t: Db) => Promise<T>): Promise<T>
  /** Returns the current time in ms, by a clock that all processes of the service share. */
  clock(): Promise<number>
  /**
   * Reserves the database until this process ends. If `alone` is true, no other process may use it. Otherwise, it is
   * shared with other processes that don't need it alone. Returns false if another process prevents this.
   */
  reserve(alone: boolean): Promise<boolean>
  /** Simulates a full disk. Used by the test routes under `/dev`. */
  pretendFull(full: boolean): Promise<void>
  close(): Promise<void>
}

export class DbError extends Error {
  /** "met" is a conflict with another transaction, "away" means that the database can't be reached. */
  readonly kind: 'unique' | 'full' | 'locked' | 'met' | 'away' | 'other'
  constructor(kind: DbError['kind'], message: string) {
    super(message)
    this.kind = kind
  }
}

export const firstRow = async <T>(rows: Promise<T[]>): Promise<T | undefined> => (await rows)[0]

/** Returns the placeholders for a list of values, for example `($2, $3, $4)`. */
export const placeholders = (count: number, from = 1): string =>
  `(${Array.from({ length: count }, (_, i) => `$${from + i}`).join(', ')})`
