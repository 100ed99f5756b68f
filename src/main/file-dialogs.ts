/*
 * Each method first looks for a prepared answer and otherwise passes the request to the platform's
 * dialogs. All three take from the same queue, so a test must add its answers in the order in
 * which the dialogs will open.
 */
import type { AppWindow, Filter, FolderOptions, Platform, Saved, SaveOptions } from './platform/types.ts'

/** Shows the system's file dialogs. In tests they return prepared paths instead, because no user is present. */
export class FileDialogs {
  #platform: Platform
  readonly preparedPaths: string[][] = []

  constructor(platform: Platform) {
    this.#platform = platform
  }

  /**
   * Undefined means that the real dialog opens, which also happens in a test once the queue is
   * empty.
   */
  #takePreparedPaths(): string[] | undefined {
    return process.env.QUORIX_TEST === '1' ? this.preparedPaths.shift() : undefined
  }

  async open(
    window: AppWindow,
    options: { title: string; button?: string; filters: Filter[]; many?: boolean },
  ): Promise<string[]> {
    return this.#takePreparedPaths() ?? this.#platform.dialogs.open(window, options)
  }

  async save<T>(
    window: AppWindow,
    options: SaveOptions,
    write: (path: string) => Promise<T>,
  ): Promise<Saved<T> | null> {
    const given = this.#takePreparedPaths()
    if (!given) return this.#platform.dialogs.save(window, options, write)
    // An empty list stands for a cancelled dialog: nothing is written and the result is null.
    const [path] = given
    return path ? { path, value: await write(path) } : null
  }

  async folder(window: AppWindow, options: FolderOptions): Promise<string | null> {
    const given = this.#takePreparedPaths()
    return given ? (given[0] ?? null) : this.#platform.dialogs.folder(window, options)
  }
}
