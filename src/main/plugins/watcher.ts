import { type FSWatcher, watch } from 'node:fs'
import { basename, dirname, join } from 'node:path'

/**
 * How long a file must stay unchanged before its change is reported, in ms. Text editors write a file in several steps.
 */
const QUIET_MS = 200

interface Watched {
  files: string
  watchers: FSWatcher[]
  timer?: NodeJS.Timeout
}

/**
 * Reports changes in the files of plugins that are being developed. Other files in their folders are ignored, since
 * there may be thousands.
 */
export class PluginWatcher {
  #watched = new Map<string, Watched>()
  #changed: (id: string) => void
  #quietMs: number

  constructor(changed: (id: string) => void, quietMs = QUIET_MS) {
    this.#changed = changed
    this.#quietMs = quietMs
  }

  watch(pluginId: string, manifestPath: string, files: readonly string[]): void {
    const paths = files.map((file) => join(dirname(manifestPath), file))
    const key = paths.join('\n')
    if (this.#watched.get(pluginId)?.files === key) return
    this.unwatch(pluginId)
    const watched: Watched = { files: key, watchers: [] }
    const poke = () => {
      clearTimeout(watched.timer)
      watched.timer = setTimeout(() => this.#changed(pluginId), this.#quietMs)
    }
    // Watch the folders instead of the files, because text editors replace a file when they save it.
    for (const folder of new Set(paths.map(dirname))) {
      const names = paths.filter((path) => dirname(path) === folder).map((path) => basename(path))
      try {
        const watcher = watch(folder, { persistent: false }, (_event, name) => {
          if (name === null || names.includes(name)) poke()
        })
        watcher.on('error', () => watcher.close())
        watched.watchers.push(watcher)
      } catch {
        // the folder no longer exists
      }
    }
    this.#watched.set(pluginId, watched)
  }

  unwatch(pluginId: string): void {
    const watched = this.#watched.get(pluginId)
    clearTimeout(watched?.timer)
    for (const watcher of watched?.watchers ?? []) watcher.close()
    this.#watched.delete(pluginId)
  }

  /** Stops watching all plugins except those with the given IDs. */
  watchOnly(ids: readonly string[]): void {
    for (const id of this.#watched.keys()) if (!ids.includes(id)) this.unwatch(id)
  }
}
