// What the benches use of peers that bring no types.
declare module 'better-sqlite3' {
  interface Statement {
    run(...values: unknown[]): unknown
    get(...values: unknown[]): unknown
    all(...values: unknown[]): unknown[]
  }
  export default class Database {
    constructor(path: string)
    pragma(text: string): unknown
    exec(sql: string): this
    prepare(sql: string): Statement
    transaction(run: () => void): () => void
    close(): this
  }
}
