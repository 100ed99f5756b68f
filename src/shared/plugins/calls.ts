import { anything, flag, type Given, list, oneOf, optional, text } from '../calls/args.ts'
import { type CallsOf, group, type } from '../calls/group.ts'
import type { PluginBundle, PluginManifest } from './manifest.ts'

/** A plugin in development that the user created or imported on this computer. */
export interface DevelopmentPlugin {
  /** Path of the plugin's manifest. */
  path: string
  id: string
  name: string
  /** In milliseconds since 1970. */
  addedAt: number
}
interface Imported {
  plugin: DevelopmentPlugin
  manifest: PluginManifest
  warnings: string[]
}
export type ImportAnswer = Imported | { cancelled: true }

const TEMPLATE_IDS = ['default', 'run-once', 'custom-ui', 'inspect', 'codegen'] as const
export type TemplateId = (typeof TEMPLATE_IDS)[number]

const run = { runId: text() }
/** The domains that a running plugin may access. */
const access = {
  ...run,
  allowedDomains: list(text()),
  devAllowedDomains: optional(list(text())),
  dev: flag(),
}
export type RunAccess = Given<typeof access>
export interface FetchAnswer {
  status: number
  statusText: string
  headers: Record<string, string>
  body: Uint8Array
}
const storageCall = {
  pluginId: text(),
  op: oneOf('get', 'set', 'delete', 'keys'),
  key: optional(text()),
  value: optional(anything()),
}
export type StorageCall = Given<typeof storageCall>

/** Functions of the main process that the editor calls for plugins. */
export const pluginCalls = group('plugins', ['editor'], {
  listDevelopment: { answers: type<DevelopmentPlugin[]>() },
  importManifest: { answers: type<ImportAnswer>() },
  removeDevelopment: { takes: { id: text() } },
  read: { takes: { id: text() }, answers: type<PluginBundle>() },
  newPlugin: { takes: { name: text(), template: oneOf(...TEMPLATE_IDS) }, answers: type<ImportAnswer>() },
  beginRun: { takes: access },
  endRun: { takes: run },
  openUi: { takes: { ...access, html: text() }, answers: type<{ url: string }>() },
  closeUi: { takes: run },
  fetch: { takes: { ...run, url: text(), init: optional(anything()) }, answers: type<FetchAnswer>() },
  storage: { takes: storageCall, answers: type<unknown>() },
  openConsole: {},
  /**
   * Sent when the files of a plugin in development have changed, or without an id when the list of these plugins has
   * changed.
   */
  onChanged: { tells: type<{ id: string | null }>() },
})
export type PluginCalls = CallsOf<typeof pluginCalls>
