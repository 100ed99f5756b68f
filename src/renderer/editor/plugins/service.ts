import type { PluginReference } from '../../../shared/plugins/plugin-lists.ts'
import type {
  PluginManifest,
  PluginMenuItem,
  PluginParameter,
} from '../../../shared/plugins/plugin-manifest.ts'
import type { EditorController } from '../controller/controller.ts'

export type { PluginMenuItem, PluginParameter, PluginReference }
/** The parts of a plugin's manifest that menus need. */
export type PluginCommands = Pick<PluginManifest, 'menu' | 'parameters'>

/** Gives menus access to plugins. As long as no feature provides this service, menus don't mention plugins. */
export interface PluginService {
  /** Returns all lists of plugins. The result is the identical object until something changes. */
  get(): PluginLists
  subscribe(listener: () => void): () => void
  /** Returns all plugins that can run in this file: first those in development, then those of the organisation. */
  entries(): readonly PluginEntry[]
  /** Returns the plugin's manifest as it was last read, or null if it hasn't been read yet. */
  manifestOf(id: string): PluginCommands | null
  /** Whether the user has added the plugin to "Saved plugins". */
  isSaved(ref: PluginReference): boolean
  setSaved(ref: PluginReference, on: boolean): void
  /** Starts a plugin. Returns null if it didn't start; the user has then already been told why. */
  run(
    ref: PluginReference,
    command?: string,
    options?: { awaitParameters?: boolean },
  ): Promise<PluginRun | null>
}

export interface PluginEntry {
  ref: PluginReference
  /** The reason why the plugin can't run here, in English. Null if it can run. */
  disabled: string | null
}

export interface PluginLists {
  development: readonly PluginEntry[]
  organization: readonly PluginEntry[]
  orgName: string | null
  saved: readonly PluginReference[]
  /** Recently used plugins, the most recent first. */
  recents: readonly PluginReference[]
}

export interface Suggestion {
  name: string
  data?: unknown
}

/** A plugin that was started and is waiting for its parameters. */
export interface PluginRun {
  parameterInput(
    key: string,
    query: string,
    given: Readonly<Record<string, unknown>>,
    onLoading: (message: string) => void,
  ): Promise<{ suggestions?: readonly Suggestion[]; error?: string }>
  submitParameters(values: Readonly<Record<string, unknown>>): void
  stop(): void
}

type Find = (ed: EditorController) => PluginService | null

let findService: Find = () => null

/** Makes plugins available in menus. Returns a function that ends this. */
export function registerPluginServiceLookup(lookup: Find): () => void {
  findService = lookup
  return () => {
    if (findService === lookup) findService = () => null
  }
}

export const pluginsOf = (ed: EditorController): PluginService | null => findService(ed)
