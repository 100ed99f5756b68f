import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { type ImportAnswer, TEMPLATE_IDS, type TemplateId } from '../../shared/plugins/calls.ts'
import type { Dialogs, Platform, View } from '../platform/types.ts'
import { ClientStorage } from './client-storage.ts'
import { DevelopmentPlugins } from './development.ts'
import { pluginFetch } from './fetch.ts'
import { loadManifest, PluginFileError, watchedFiles } from './files.ts'
import { PluginRuns } from './runs.ts'
import { templateFiles } from './templates.ts'
import { PluginWatcher } from './watcher.ts'

type Arguments = Record<string, unknown>
const record = (value: unknown): Arguments =>
  typeof value === 'object' && value !== null ? (value as Arguments) : {}

/** Does for the editors' plugins what their pages can't: files, requests, storage, and pages of their own. */
export function startPlugins(
  platform: Platform,
  dialogs: Pick<Dialogs, 'open' | 'folder'>,
): { stop(): void } {
  const { channels, app } = platform
  const folder = join(app.paths.userData, 'plugins')
  const runs = new PluginRuns()
  const development = new DevelopmentPlugins(folder)
  const storage = new ClientStorage(join(folder, 'storage'))
  /** Null: the list. */
  const tell = (id: string | null) => {
    for (const view of platform.views()) if (view.role === 'editor') view.push('plugins:changed', { id })
  }
  const watcher = new PluginWatcher((id) => {
    tell(id)
    // it may name other files now
    void followFiles()
  })
  platform.frames.serve((id) => runs.page(id))

  async function followFiles() {
    const list = await development.list()
    watcher.keep(list.map(({ id }) => id))
    for (const { id, path } of list) {
      const files = await loadManifest(path).then(
        ({ manifest }) => watchedFiles(manifest),
        () => ['manifest.json'],
      )
      watcher.watch(id, path, files)
    }
  }
  const followLater = () => void followFiles().catch((error) => console.warn('[plugins]', error))

  async function add(path: string) {
    const added = await development.add(path)
    tell(null)
    followLater()
    return added
  }

  async function importManifest(view: View): Promise<ImportAnswer> {
    const [path] = await dialogs.open(view.window, {
      title: t('Import new plugin from manifest'),
      button: t('Open'),
      filters: [{ name: t('Plugin manifest'), extensions: ['json'] }],
    })
    return path ? add(path) : { cancelled: true }
  }

  async function newPlugin(view: View, given: Arguments): Promise<ImportAnswer> {
    const name = typeof given.name === 'string' ? given.name.trim().slice(0, 100) : ''
    if (!name) throw new Error('plugins:new-plugin: a name')
    const template = given.template as TemplateId
    if (!TEMPLATE_IDS.includes(template)) throw new Error('plugins:new-plugin: an unknown template')
    const path = await dialogs.folder(view.window, { title: t('Save plugin as'), button: t('Save') })
    if (path === null) return { cancelled: true }
    const place = join(path, name.replace(/[/\\:*?<>|"]/g, '-'))
    const there = await readdir(place).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return []
      return ['a file']
    })
    if (there.some((file) => file !== '.DS_Store'))
      throw new PluginFileError(
        t('“{name}” already exists and isn’t an empty folder', { name: basename(place) }),
      )
    await mkdir(place, { recursive: true })
    for (const [file, text] of Object.entries(templateFiles(template, name)))
      await writeFile(join(place, file), text, { flag: 'wx' })
    return add(join(place, 'manifest.json'))
  }

  const handle = <Answer>(name: string, run: (view: View, arg: Arguments) => Answer | Promise<Answer>) =>
    channels.handle(`plugins:${name}`, ['editor'], (view, arg) => run(view, record(arg)))
  handle('list-development', async () => {
    followLater()
    return development.list()
  })
  handle('import-manifest', importManifest)
  handle('remove-development', async (_view, { id }) => {
    await development.remove(String(id))
    tell(null)
    followLater()
  })
  handle('read', (_view, { id }) => development.read(String(id)))
  handle('new-plugin', newPlugin)
  handle('begin-run', (view, arg) => void runs.begin(view, arg))
  handle('end-run', (view, { runId }) => runs.end(view, runId))
  handle('open-ui', (view, arg) => ({ url: platform.frames.address(runs.openUi(view, arg)) }))
  handle('close-ui', (view, { runId }) => runs.closeUi(view, runId))
  handle('fetch', (view, { runId, url, init }) =>
    pluginFetch(runs.ownedBy(view, runId).domains, url, init, {
      ownPort: Number(new URL(platform.frames.address('a')).port),
    }),
  )
  handle('storage', (_view, call) => storage.call(call))
  handle('open-console', (view) => view.toggleDevTools())
  return { stop: () => watcher.keep([]) }
}
