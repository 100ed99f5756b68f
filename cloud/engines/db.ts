export type Value = string | number | Uint8Array | boolean | null

/**
 * A database. One SQL text serves all: `$1`, whole numbers, text, bytes, ON CONFLICT, RETURNING; neither lists
 * nor JSON operators. Yes and no are stored as 1 and 0.
 */
export interface Db {
  all<T = Record<string, unknown>>(sql: string, args?: Value[]): Promise<T[]>
  /**
   * All or nothing; use only `t` inside. Statements sent without waiting in between run in their order. It may run
   * again from the start, so what it does beside `t` must bear that.
   */
  tx<T>(run: (t: Db) => Promise<T>): Promise<T>
  /** The time by which all processes of the service go, in ms. */
  clock(): Promise<number>
  /**
   * Holds the database until this process ends, for itself or together with others who say the same. False while
   * somebody else has it.
   */
  hold(alone: boolean): Promise<boolean>
  /** For /dev: whether it says that the disk has no room left. */
  pretendFull(full: boolean): Promise<void>
  close(): Promise<void>
}

export class DbError extends Error {
  /** met: another transaction changed the same. away: the database can't be reached. */
  readonly kind: 'unique' | 'full' | 'locked' | 'met' | 'away' | 'other'
  constructor(kind: DbError['kind'], message: string) {
    super(message)
    this.kind = kind
  }
}

export const one = async <T>(rows: Promise<T[]>): Promise<T | undefined> => (await rows)[0]

/** `($2, $3, $4)` for a list of three behind one other value. */
export const places = (count: number, from = 1): string =>
  `(${Array.from({ length: count }, (_, i) => `$${from + i}`).join(', ')})`
