import type { PluginManifest, PluginMenuItem, PluginParameter } from '../../../shared/plugins/manifest.ts'
import type { PluginRef } from '../../../shared/plugins/ref.ts'
import type { EditorController } from '../controller/controller.ts'

export type { PluginMenuItem, PluginParameter, PluginRef }
/** What menus show of one. */
export type PluginCommands = Pick<PluginManifest, 'menu' | 'parameters'>

/**
 * What menus and the Actions menu ask of whoever runs plugins. They show nothing of plugins until somebody provides
 * such a service.
 */
export interface PluginService {
  /** The same object while nothing changed. */
  get(): PluginLists
  subscribe(listener: () => void): () => void
  /** All that can be run in this file: development plugins, then the organisation's. */
  entries(): readonly PluginEntry[]
  /** As it was read last. */
  manifestOf(id: string): PluginCommands | null
  /** Whether the person keeps it among "Saved plugins". */
  isSaved(ref: PluginRef): boolean
  setSaved(ref: PluginRef, on: boolean): void
  /** Null when it didn't start; the service has said why. */
  run(ref: PluginRef, command?: string, options?: { awaitParameters?: boolean }): Promise<PluginRun | null>
}

export interface PluginEntry {
  ref: PluginRef
  /** Why it can't run here; English. */
  disabled: string | null
}

export interface PluginLists {
  development: readonly PluginEntry[]
  organization: readonly PluginEntry[]
  orgName: string | null
  saved: readonly PluginRef[]
  /** Most recent first. */
  recents: readonly PluginRef[]
}

export interface Suggestion {
  name: string
  data?: unknown
}

/** One that was started to be given its parameters. */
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

let find: Find = () => null

/** Opens the menus to plugins. Returns what closes them again. */
export function providePlugins(of: Find): () => void {
  find = of
  return () => {
    if (find === of) find = () => null
  }
}

export const pluginsOf = (ed: EditorController): PluginService | null => find(ed)
