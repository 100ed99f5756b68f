import { t } from '../../../../shared/i18n/index.ts'
import type { DevelopmentPlugin, PluginCalls, TemplateId } from '../../../../shared/plugins/plugin-calls.ts'
import {
  addRecentPlugin,
  isSamePlugin,
  type PersonalLists,
  type PluginReference,
  withPluginSaved,
} from '../../../../shared/plugins/plugin-lists.ts'
import {
  type PluginBundle,
  type PluginManifest,
  parseManifest,
  reasonPluginCannotRun,
  supportedEditorsOf,
} from '../../../../shared/plugins/plugin-manifest.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { perFileService } from '../../file-services.ts'
import {
  isPluginStorageKey,
  type PluginPrefs,
  readPluginLists,
  readPluginPreferences,
  savePluginLists,
  savePluginPreferences,
} from '../../plugins/plugin-preferences.ts'
import type { PluginRun, RunSpec } from '../../plugins/run/run.ts'
import type { PluginEntry, PluginLists, PluginService } from '../../plugins/service.ts'
import { PluginUiStore } from '../../plugins/windows/ui-store.ts'
import {
  loadOrganisationPlugins,
  loadPublishedPlugin,
  mayRunPluginOrExplain,
  NO_ORGANISATION_PLUGINS,
  type OrganisationPlugins,
} from './organisation-plugins.ts'

export interface RunOptions {
  parameters?: Record<string, unknown>
  awaitParameters?: boolean
  mode?: RunSpec['mode']
}
interface PluginsState extends PluginLists, PluginPrefs, OrganisationPlugins {
  running: readonly { runId: string; ref: PluginReference }[]
  /** Whether the dialog "Create a plugin" is open. */
  creating: boolean
  /** Whether the list of plugins in development is open. */
  managing: boolean
  /** Whether the documentation of the plugin interface is open. */
  documented: boolean
}
interface StartedRun {
  run: PluginRun
  ref: PluginReference
  command: string
  mode?: RunSpec['mode']
}

const LOADING_MS = 1200
const NEEDS_DESKTOP = 'Developing plugins needs the desktop app'

const errorTextOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
const showError = (message: string) => void showToast({ kind: 'error', message })

/** The plugins of one open file: the available plugins, and the running plugins. */
export class Plugins implements PluginService {
  readonly ui = new PluginUiStore()
  readonly #ed: EditorController
  readonly #desktop: PluginCalls | null
  #state: PluginsState
  #listeners = new Set<() => void>()
  #runs = new Map<string, StartedRun>()
  /**
   * The plugins' manifests, by the `id` in their `PluginReference`. For plugins in development, this id differs from
   * the one in the manifest.
   */
  #manifests = new Map<string, PluginManifest>()
  #off = () => {}
  #unwatch = () => {}
  #disposed = false
  #refreshes = 0

  constructor(ed: EditorController, desktop = desktopPluginCalls()) {
    this.#ed = ed
    this.#desktop = desktop
    const lists = { development: [], ...NO_ORGANISATION_PLUGINS, ...readPluginLists() }
    this.#state = {
      ...lists,
      ...readPluginPreferences(),
      running: [],
      creating: false,
      managing: false,
      documented: false,
    }
    if (desktop)
      this.#off = desktop.onChanged(
        ({ id }) => void (id === null ? this.refresh() : this.reloadChangedPlugin(id)),
      )
    window.addEventListener('storage', this.#follow)
    const unwatch = ed.source.plugins?.watch(
      ({ what }) => void (what === 'org' ? this.refresh() : this.#readStoredLists()),
    )
    this.#unwatch = unwatch ?? this.#unwatch
    void this.refresh()
    void this.#readStoredLists()
  }

  /** Adopts changes to the user's lists and settings that were made in the editor of another file. */
  readonly #follow = ({ key }: StorageEvent) => {
    if (isPluginStorageKey(key)) this.#set({ ...readPluginLists(), ...readPluginPreferences() })
  }

  get = (): PluginsState => this.#state
  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
  #set(patch: Partial<PluginsState>) {
    this.#state = { ...this.#state, ...patch }
    for (const listener of [...this.#listeners]) listener()
  }

  /**
   * Whether plugins can be developed here. This needs the desktop app, because browsers can't read the plugins' files.
   */
  get canDevelop(): boolean {
    return this.#desktop !== null
  }
  entries = (): PluginEntry[] => [...this.#state.development, ...this.#state.organization]
  manifestOf = (id: string): PluginManifest | null => this.#manifests.get(id) ?? null

  async refresh(): Promise<void> {
    const turn = ++this.#refreshes
    const organisation = loadOrganisationPlugins(this.#ed.source, this.#manifests)
    const found = (await this.#desktop?.listDevelopment().catch(() => [])) ?? []
    const development = await Promise.all(found.map((each) => this.#developmentEntry(each)))
    // ignore this result if `refresh` has been called again in the meantime
    const isNewest = () => !this.#disposed && turn === this.#refreshes
    if (isNewest()) this.#set({ development })
    // the organisation's plugins may load slowly, so the plugins in development are already shown before that
    const lists = await organisation
    if (isNewest()) this.#set(lists)
  }

  /**
   * Reads the user's saved and recent plugins from the store. Until the store responds, menus show the copy in the
   * browser's local storage.
   */
  async #readStoredLists(): Promise<void> {
    const lists = await this.#ed.source.plugins?.local().catch(() => null)
    if (lists && !this.#disposed) this.#take(lists)
  }
  #take(lists: PersonalLists) {
    this.#set(lists)
    savePluginLists(lists)
  }

  async #developmentEntry({ id, name, path }: DevelopmentPlugin): Promise<PluginEntry> {
    const source = { type: 'development', path } as const
    let manifest = this.manifestOf(id)
    let disabled: string | null = null
    try {
      manifest ??= (await this.#desktop!.read({ id })).manifest
      this.#manifests.set(id, manifest)
      disabled = reasonPluginCannotRun(manifest)
    } catch (error) {
      disabled = errorTextOf(error)
    }
    const editorTypes = manifest ? supportedEditorsOf(manifest) : (['vuzir'] as const)
    return { ref: { id, name, kind: 'plugin', source, editorTypes }, disabled }
  }

  // ---------------------------------------------------------------- running

  async #load(ref: PluginReference): Promise<{ ref: PluginReference; bundle: PluginBundle }> {
    if (ref.source.type !== 'development') return loadPublishedPlugin(this.#ed.source.plugins, ref)
    if (!this.#desktop) throw new Error(NEEDS_DESKTOP)
    return { ref, bundle: await this.#desktop.read({ id: ref.id }) }
  }

  /** Runs a plugin. Returns null if it couldn't be started; a toast has then told the user why. */
  async run(pluginRef: PluginReference, command = '', options: RunOptions = {}): Promise<PluginRun | null> {
    const again = () => void this.run(pluginRef, command, options)
    if (!(await mayRunPluginOrExplain(this.#ed.source, pluginRef, this.manifestOf(pluginRef.id), again)))
      return null
    let loaded: { ref: PluginReference; bundle: PluginBundle }
    try {
      loaded = await this.#load(pluginRef)
    } catch (error) {
      showError(t('Couldn’t load {name}: {error}', { name: pluginRef.name, error: t(errorTextOf(error)) }))
      return null
    }
    const { ref, bundle } = loaded
    const development = ref.source.type === 'development'
    const parsed = parseManifest(bundle.manifest, { development })
    const reason =
      'errors' in parsed ? `${ref.name}: ${parsed.errors[0]}` : reasonPluginCannotRun(parsed.manifest)
    if ('errors' in parsed || reason !== null) {
      showError(t(reason ?? ''))
      return null
    }
    const { manifest } = parsed
    if (this.#disposed) return null
    this.#manifests.set(ref.id, manifest)
    const pages = this.#ed.engine.pages().length
    if (!manifest.documentAccess && pages > 1)
      showToast({ message: t('Loading {n} pages', { n: pages }), duration: LOADING_MS })
    return this.#start(ref, command, {
      // Published plugins are identified by the id that they have in the organisation. The id in their manifest could
      // belong to another plugin, and they would then get access to its stored data.
      pluginId: development ? manifest.id : ref.id,
      name: manifest.name,
      manifest,
      code: bundle.code,
      ui: bundle.ui,
      development,
      developerVm: development && this.#state.developerVm,
      command,
      // plugins that are only made for Dev Mode have the limitations of that mode in all other modes, too
      editorType:
        this.#ed.ui.get().mode === 'dev' || !supportedEditorsOf(manifest).includes('vuzir') ? 'dev' : 'vuzir',
      ...options,
    })
  }

  async #start(ref: PluginReference, command: string, spec: RunSpec): Promise<PluginRun | null> {
    // loaded on demand, because most users open files without running plugins
    const [{ createPluginEnvironment }, { PluginRun }] = await Promise.all([
      import('../../plugins/environment.ts'),
      import('../../plugins/run/run.ts'),
    ])
    if (this.#disposed) return null
    const environment = createPluginEnvironment(this.#ed, this.#desktop, this.ui, spec)
    const run = new PluginRun(spec, {
      ...environment,
      onEnd: (ended) => {
        environment.onEnd(ended)
        this.#runs.delete(ended.id)
        this.#set({ running: this.#state.running.filter(({ runId }) => runId !== ended.id) })
      },
    })
    this.#runs.set(run.id, { run, ref, command, mode: spec.mode })
    const running = [...this.#state.running, { runId: run.id, ref }]
    // code generators are started by Dev Mode, not by the user, so they don't belong in the list of recent plugins
    if (spec.mode === 'codegen') this.#set({ running })
    else {
      const lists = addRecentPlugin(this.#state, ref)
      this.#set({ running, ...lists, last: { ref, command } })
      savePluginLists(lists)
      savePluginPreferences(this.#state)
      this.#ed.source.plugins?.ranRecently(ref).catch(() => {})
    }
    try {
      await run.start()
      return run
    } catch {
      return null
    }
  }

  runLast(): void {
    const { last } = this.#state
    if (last) void this.run(last.ref, last.command)
  }

  /**
   * Called when the files of a plugin in development have changed. If the plugin is running, it is restarted, unless
   * the user has turned that off.
   */
  async reloadChangedPlugin(pluginId: string): Promise<void> {
    this.#manifests.delete(pluginId)
    void this.refresh()
    if (!this.#state.hotReload) return
    for (const { run, ref, command, mode } of [...this.#runs.values()]) {
      if (ref.id !== pluginId || ref.source.type !== 'development') continue
      run.stop()
      await run.ended
      // code generators are restarted by the panel that shows their code
      if (mode !== 'codegen') await this.run(ref, command, { mode })
    }
  }

  stopAll(): void {
    for (const { run } of [...this.#runs.values()]) run.stop()
  }

  // ---------------------------------------------------------------- the user's lists and settings

  isSaved = (ref: PluginReference): boolean => this.#state.saved.some((each) => isSamePlugin(each, ref))
  setSaved(ref: PluginReference, on: boolean): void {
    this.#take(withPluginSaved(this.#state, ref, on))
    this.#ed.source.plugins?.setSaved(ref, on).catch(() => {})
  }
  toggle(preference: 'hotReload' | 'developerVm'): void {
    this.#set({ [preference]: !this.#state[preference] })
    savePluginPreferences(this.#state)
  }
  open(dialog: 'creating' | 'managing' | 'documented', on = true): void {
    this.#set({ [dialog]: on && this.canDevelop })
  }

  // ---------------------------------------------------------------- development

  async importDevelopmentPlugin(): Promise<void> {
    if (!this.#desktop) return void showToast({ message: t(NEEDS_DESKTOP) })
    try {
      await this.#adoptNewPlugin(this.#desktop.importManifest())
    } catch (error) {
      showError(t(errorTextOf(error)))
    }
  }

  /** Creates a plugin from a template. Returns false if the user cancels or an error occurs. */
  async createPlugin(name: string, template: TemplateId): Promise<boolean> {
    if (!this.#desktop) return false
    try {
      return await this.#adoptNewPlugin(this.#desktop.newPlugin({ name, template }))
    } catch (error) {
      showError(t(errorTextOf(error)))
      return false
    }
  }

  async #adoptNewPlugin(asked: ReturnType<PluginCalls['importManifest']>): Promise<boolean> {
    const answer = await asked
    if ('cancelled' in answer) return false
    const { plugin, manifest, warnings } = answer
    this.#manifests.set(plugin.id, manifest)
    for (const warning of warnings) console.warn(`${plugin.name}: ${warning}`)
    await this.refresh()
    return true
  }

  async removeDevelopmentPlugin(pluginId: string): Promise<void> {
    await this.#desktop?.removeDevelopment({ id: pluginId }).catch(() => {})
    this.#manifests.delete(pluginId)
    await this.refresh()
  }

  /**
   * Publishes a plugin in development to the file's organisation. Returns whether it worked; errors are shown in a
   * toast.
   */
  async publish({ id, name, source }: PluginReference): Promise<boolean> {
    const { plugins } = this.#ed.source
    const orgId = this.#ed.source.fileSpace?.()?.orgId
    if (!this.#desktop || !plugins || !orgId || source.type !== 'development') return false
    try {
      const bundle = await this.#desktop.read({ id })
      const { version } = await plugins.publish(orgId, bundle, { developmentPath: source.path, name })
      showToast({ message: t('Published version {version} of {name}', { version, name }) })
      return true
    } catch (error) {
      showError(t(errorTextOf(error)))
      return false
    }
  }
  async unpublish({ id }: PluginReference): Promise<void> {
    await this.#ed.source.plugins?.removePrivate(id).catch((error) => showError(t(errorTextOf(error))))
  }

  openConsole(): void {
    this.#desktop?.openConsole().catch(() => {})
  }

  dispose(): void {
    this.#disposed = true
    this.#off()
    this.#unwatch()
    window.removeEventListener('storage', this.#follow)
    for (const { run } of [...this.#runs.values()]) void run.close()
  }
}

function desktopPluginCalls(): PluginCalls | null {
  const bridge = window.quorix
  return bridge?.role === 'editor' ? bridge.plugins : null
}

export const editorPluginsOf = perFileService((ed: EditorController) => new Plugins(ed))
