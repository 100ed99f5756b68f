/*
 * Keeps the list of imported development plugins in one JSON file and reads their bundles from
 * wherever the user keeps them. The file is read once, on first use, and later calls share that
 * result through a cached promise. A change replaces the cached list at once and then waits its
 * turn to be written, so callers see it before it is on disk.
 */
import { rename } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import type { DevelopmentPlugin } from '../../shared/plugins/plugin-calls.ts'
import {
  createDevelopmentPluginId,
  type PluginBundle,
  type PluginManifest,
} from '../../shared/plugins/plugin-manifest.ts'
import { writeFileAtomically } from '../fonts/file-access.ts'
import { loadManifest, PluginFileError, readBundle, readJsonFile } from './plugin-files.ts'

/**
 * Used to filter the parsed file, so an entry with a missing or wrongly typed field is dropped and
 * the rest of the list survives.
 */
const isEntry = (value: unknown): value is DevelopmentPlugin => {
  const { path, id, name, addedAt } = (value ?? {}) as Record<string, unknown>
  return [path, id, name].every((text) => typeof text === 'string') && typeof addedAt === 'number'
}

/** The list of plugins that are being developed on this device. The last imported plugin comes first. */
export class DevelopmentPlugins {
  readonly #path: string
  #list: Promise<DevelopmentPlugin[]> | null = null
  #writing: Promise<unknown> = Promise.resolve()

  constructor(folder: string) {
    this.#path = join(folder, 'development.json')
  }

  list(): Promise<DevelopmentPlugin[]> {
    if (!this.#list) {
      this.#list = this.#read()
      // If reading fails, try again next time, because the disk may be available then.
      this.#list.catch(() => {
        this.#list = null
      })
    }
    return this.#list
  }

  async #read() {
    const found = await readJsonFile(this.#path)
    if (found && 'value' in found && Array.isArray(found.value)) return found.value.filter(isEntry)
    // Rename the damaged file, so that the next save doesn't replace it and it can still be repaired.
    if (found) await rename(this.#path, `${this.#path}.broken`)
    return []
  }

  async #save(list: DevelopmentPlugin[]): Promise<void> {
    this.#list = Promise.resolve(list)
    const write = () => writeFileAtomically(this.#path, JSON.stringify(list, null, 2))
    // Passing `write` for both outcomes runs the saves one after another, and a failed save
    // doesn't block the next one.
    const written = this.#writing.then(write, write)
    this.#writing = written
    await written
  }

  async add(
    manifestPath: string,
    now = Date.now(),
  ): Promise<{ plugin: DevelopmentPlugin; manifest: PluginManifest; warnings: string[] }> {
    const path = resolve(manifestPath)
    const { manifest, warnings } = await loadManifest(path)
    // The bundle itself isn't used here, but a plugin whose files can't be read is rejected before
    // the list changes.
    await readBundle(path)
    const list = await this.list()
    const id = createDevelopmentPluginId(path)
    const old = list.find((each) => each.id === id)
    // The ID is created from the path, so importing the same manifest again replaces its entry and
    // moves it to the front, but keeps the original `addedAt`.
    const plugin = { path, id, name: manifest.name, addedAt: old?.addedAt ?? now }
    await this.#save([plugin, ...list.filter((each) => each !== old)])
    return { plugin, manifest, warnings }
  }

  async remove(id: string): Promise<void> {
    await this.#save((await this.list()).filter((each) => each.id !== id))
  }

  async read(pluginId: string): Promise<PluginBundle> {
    const entry = (await this.list()).find((each) => each.id === pluginId)
    if (!entry) throw new PluginFileError(t('This development plugin isn’t imported'))
    const bundle = await readBundle(entry.path)
    const { name } = bundle.manifest
    if (name !== entry.name) {
      const list = (await this.list()).map((each) => (each.id === pluginId ? { ...each, name } : each))
      // The new name is only for the list, so the bundle is returned without waiting for this
      // save, and a failed save doesn't make the read fail.
      this.#save(list).catch(() => {})
    }
    return bundle
  }
}
