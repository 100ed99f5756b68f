import { type FSWatcher, watch } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/** An editor writes a file in several steps, in ms. */
const QUIET_MS = 200

interface Watched {
  files: string
  watchers: FSWatcher[]
  timer?: NodeJS.Timeout
}

/** Tells when the files of plugins in development change. Only their own: folders may hold thousands of others. */
export class PluginWatcher {
  #watched = new Map<string, Watched>()
  #changed: (id: string) => void
  #quietMs: number

  constructor(changed: (id: string) => void, quietMs = QUIET_MS) {
    this.#changed = changed
    this.#quietMs = quietMs
  }

  watch(id: string, manifestPath: string, files: readonly string[]): void {
    const paths = files.map((file) => join(dirname(manifestPath), file))
    const key = paths.join('\n')
    if (this.#watched.get(id)?.files === key) return
    this.unwatch(id)
    const watched: Watched = { files: key, watchers: [] }
    const poke = () => {
      clearTimeout(watched.timer)
      watched.timer = setTimeout(() => this.#changed(id), this.#quietMs)
    }
    // editors replace files: only their folder stays
    for (const folder of new Set(paths.map(dirname))) {
      const names = paths.filter((path) => dirname(path) === folder).map((path) => basename(path))
      try {
        const watcher = watch(folder, { persistent: false }, (_event, name) => {
          if (name === null || names.includes(name)) poke()
        })
        watcher.on('error', () => watcher.close())
        watched.watchers.push(watcher)
      } catch {
        // the folder has gone
      }
    }
    this.#watched.set(id, watched)
  }

  unwatch(id: string): void {
    const watched = this.#watched.get(id)
    clearTimeout(watched?.timer)
    for (const watcher of watched?.watchers ?? []) watcher.close()
    this.#watched.delete(id)
  }

  /** Forgets those that aren't among the ids any more. */
  keep(ids: readonly string[]): void {
    for (const id of this.#watched.keys()) if (!ids.includes(id)) this.unwatch(id)
  }
}
