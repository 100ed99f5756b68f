/*
 * Connects the plugin services to the calls that pages make. The development list, the storage,
 * the runs and the file watcher are created once here and shared by the handlers below. Importing
 * or creating a plugin ends in `add`, which saves it, notifies the pages and then updates the
 * watched files. When a watched file changes, the pages are told the plugin's ID and the watches
 * are set up again. The returned `stop` ends the watching.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { type ImportAnswer, pluginCalls, type TemplateId } from '../../shared/plugins/plugin-calls.ts'
import { registerCallHandlers, sendEventToPages } from '../calls.ts'
import type { Dialogs, Platform, View } from '../platform/types.ts'
import { ClientStorage } from './client-storage.ts'
import { DevelopmentPlugins } from './development.ts'
import { fetchForPlugin } from './plugin-fetch.ts'
import { listFilesToWatch, loadManifest, PluginFileError } from './plugin-files.ts'
import { PluginRuns } from './plugin-runs.ts'
import { createPluginFiles } from './templates.ts'
import { PluginWatcher } from './watcher.ts'

/**
 * Starts the services that plugins need from the main process: files, network requests, storage, and pages for their
 * windows.
 */
export function startPlugins(
  platform: Platform,
  dialogs: Pick<Dialogs, 'open' | 'folder'>,
): { stop(): void } {
  const { channels, app } = platform
  const folder = join(app.paths.userData, 'plugins')
  const runs = new PluginRuns()
  const development = new DevelopmentPlugins(folder)
  const storage = new ClientStorage(join(folder, 'storage'))
  /** Notifies the pages that a plugin's files have changed, or with null that the list of plugins has changed. */
  const tellChanged = (id: string | null) =>
    sendEventToPages(platform.views(), pluginCalls, 'onChanged', { id })
  const watcher = new PluginWatcher((id) => {
    tellChanged(id)
    // The manifest may refer to other files now.
    void followFiles()
  })
  // Pages for plugin windows come from `runs`, which looks them up by the ID in the request.
  // `openUi` below stores the HTML there first and then returns its address.
  platform.frames.serve((id) => runs.page(id))

  async function followFiles() {
    const list = await development.list()
    // Drop the watches of plugins that are no longer in the list before setting up those that
    // remain.
    watcher.watchOnly(list.map(({ id }) => id))
    for (const { id, path } of list) {
      // If the manifest can't be loaded, for example while it is half edited, watch just the
      // manifest, so that correcting it is noticed.
      const files = await loadManifest(path).then(
        ({ manifest }) => listFilesToWatch(manifest),
        () => ['manifest.json'],
      )
      watcher.watch(id, path, files)
    }
  }
  // Callers don't wait for the watches, and an error there is only logged, so it can't make an
  // import or a removal fail.
  const followLater = () => void followFiles().catch((error) => console.warn('[plugins]', error))

  async function add(path: string) {
    const added = await development.add(path)
    tellChanged(null)
    followLater()
    return added
  }

  async function importManifest(view: View): Promise<ImportAnswer> {
    const [path] = await dialogs.open(view.window, {
      title: t('Import new plugin from manifest'),
      button: t('Open'),
      filters: [{ name: t('Plugin manifest'), extensions: ['json'] }],
    })
    // A cancelled dialog leaves `path` undefined.
    return path ? add(path) : { cancelled: true }
  }

  async function newPlugin(
    { name: given, template }: { name: string; template: TemplateId },
    view: View,
  ): Promise<ImportAnswer> {
    const name = given.trim().slice(0, 100)
    if (!name) throw new Error('plugins:newPlugin: a name')
    const path = await dialogs.folder(view.window, { title: t('Save plugin as'), button: t('Save') })
    if (path === null) return { cancelled: true }
    // Replace characters that can't be used in folder names on some systems: "A/B: C" becomes
    // "A-B- C". The plugin itself keeps the name as given.
    const place = join(path, name.replace(/[/\\:*?<>|"]/g, '-'))
    // A folder that doesn't exist yet counts as empty. Any other error, such as a file with this
    // name, counts as occupied.
    const there = await readdir(place).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return []
      return ['a file']
    })
    // macOS adds .DS_Store to folders that were opened in the Finder, so a folder with nothing
    // else still counts as empty.
    if (there.some((file) => file !== '.DS_Store'))
      throw new PluginFileError(
        t('“{name}” already exists and isn’t an empty folder', { name: basename(place) }),
      )
    await mkdir(place, { recursive: true })
    // The flag `wx` makes writing fail if the file already exists, so nothing is overwritten even
    // if a file has appeared since the check above.
    for (const [file, text] of Object.entries(createPluginFiles(template, name)))
      await writeFile(join(place, file), text, { flag: 'wx' })
    return add(join(place, 'manifest.json'))
  }

  registerCallHandlers(channels, pluginCalls, {
    async listDevelopment() {
      followLater()
      return development.list()
    },
    importManifest: (_none, view) => importManifest(view),
    async removeDevelopment({ id }) {
      await development.remove(id)
      tellChanged(null)
      followLater()
    },
    read: ({ id }) => development.read(id),
    newPlugin,
    beginRun: (access, view) => void runs.registerOrUpdateRun(view, access),
    endRun: ({ runId }, view) => runs.end(view, runId),
    openUi: (given, view) => ({ url: platform.frames.address(runs.storeUiHtml(view, given)) }),
    closeUi: ({ runId }, view) => runs.closeUi(view, runId),
    // The allowed domains come from the run registered for this view, not from the call, so a
    // request can't bring its own list.
    fetch: ({ runId, url, init }, view) =>
      fetchForPlugin(runs.requireRunOf(view, runId).domains, url, init, {
        ownPort: Number(new URL(platform.frames.address('a')).port),
      }),
    storage: (call) => storage.call(call),
    openConsole: (_none, view) => view.toggleDevTools(),
  })
  return { stop: () => watcher.watchOnly([]) }
}
