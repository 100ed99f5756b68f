import { type ArgumentValues, anything, flag, list, oneOf, optional, text } from '../calls/arguments.ts'
import { type CallsOf, defineCallGroup, typed } from '../calls/call-group.ts'
import type { PluginBundle, PluginManifest } from './plugin-manifest.ts'

/** A plugin in development that the user created or imported on this computer. */
export interface DevelopmentPlugin {
  /** Path of the plugin's manifest. */
  path: string
  id: string
  name: string
  /** In milliseconds since 1970. */
  addedAt: number
}
interface ImportedPlugin {
  plugin: DevelopmentPlugin
  manifest: PluginManifest
  warnings: string[]
}
export type ImportAnswer = ImportedPlugin | { cancelled: true }

const TEMPLATE_IDS = ['default', 'run-once', 'custom-ui', 'inspect', 'codegen'] as const
export type TemplateId = (typeof TEMPLATE_IDS)[number]

const runArguments = { runId: text() }
/** The domains that a running plugin may access. */
const accessArguments = {
  ...runArguments,
  allowedDomains: list(text()),
  devAllowedDomains: optional(list(text())),
  dev: flag(),
}
export type RunAccess = ArgumentValues<typeof accessArguments>
export interface FetchAnswer {
  status: number
  statusText: string
  headers: Record<string, string>
  body: Uint8Array
}
const storageArguments = {
  pluginId: text(),
  op: oneOf('get', 'set', 'delete', 'keys'),
  key: optional(text()),
  value: optional(anything()),
}
export type StorageCall = ArgumentValues<typeof storageArguments>

/** Functions of the main process that the editor calls for plugins. */
export const pluginCalls = defineCallGroup('plugins', ['editor'], {
  listDevelopment: { result: typed<DevelopmentPlugin[]>() },
  importManifest: { result: typed<ImportAnswer>() },
  removeDevelopment: { args: { id: text() } },
  read: { args: { id: text() }, result: typed<PluginBundle>() },
  newPlugin: { args: { name: text(), template: oneOf(...TEMPLATE_IDS) }, result: typed<ImportAnswer>() },
  beginRun: { args: accessArguments },
  endRun: { args: runArguments },
  openUi: { args: { ...accessArguments, html: text() }, result: typed<{ url: string }>() },
  closeUi: { args: runArguments },
  fetch: {
    args: { ...runArguments, url: text(), init: optional(anything()) },
    result: typed<FetchAnswer>(),
  },
  storage: { args: storageArguments, result: typed<unknown>() },
  openConsole: {},
  /**
   * Sent when the files of a plugin in development have changed, or without an id when the list of these plugins has
   * changed.
   */
  onChanged: { event: typed<{ id: string | null }>() },
})
export type PluginCalls = CallsOf<typeof pluginCalls>
