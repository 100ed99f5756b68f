import type { PluginBundle, PluginManifest } from './manifest.ts'

/** One that somebody imported or made on this computer. */
export interface DevelopmentPlugin {
  /** Of its manifest. */
  path: string
  id: string
  name: string
  /** In ms. */
  addedAt: number
}
interface Imported {
  plugin: DevelopmentPlugin
  manifest: PluginManifest
  warnings: string[]
}
export type ImportAnswer = Imported | { cancelled: true }

export const TEMPLATE_IDS = ['default', 'run-once', 'custom-ui', 'inspect', 'codegen'] as const
export type TemplateId = (typeof TEMPLATE_IDS)[number]

/** What a run may reach. */
export interface RunAccess {
  runId: string
  allowedDomains: readonly string[]
  devAllowedDomains?: readonly string[]
  dev: boolean
}
export interface FetchAnswer {
  status: number
  statusText: string
  headers: Record<string, string>
  body: Uint8Array
}
export interface StorageCall {
  pluginId: string
  op: 'get' | 'set' | 'delete' | 'keys'
  key?: string
  value?: unknown
}

/** What an editor's page asks of the main process for its plugins. */
export interface PluginCalls {
  listDevelopment(): Promise<DevelopmentPlugin[]>
  importManifest(): Promise<ImportAnswer>
  removeDevelopment(id: string): Promise<void>
  read(id: string): Promise<PluginBundle>
  newPlugin(input: { name: string; template: TemplateId }): Promise<ImportAnswer>
  beginRun(access: RunAccess): Promise<void>
  endRun(runId: string): Promise<void>
  openUi(input: RunAccess & { html: string }): Promise<{ url: string }>
  closeUi(runId: string): Promise<void>
  fetch(input: { runId: string; url: string; init?: unknown }): Promise<FetchAnswer>
  storage(call: StorageCall): Promise<unknown>
  openConsole(): Promise<void>
  /** The files of a plugin in development have changed; without an id, the list of them. */
  onChanged(listener: (changed: { id: string | null }) => void): () => void
}
