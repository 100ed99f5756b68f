/*
 * Turns plugin calls into requests on `line`, passing ids, names and URLs through `text` first. It
 * keeps no state between calls: a run is known only by the `runId` that the caller passes back.
 */
import type { PluginCalls } from '../../shared/plugins/calls.ts'
import type { Line } from './line.ts'
import { text } from './plain.ts'

export const pluginMembers = (line: Line): PluginCalls => ({
  listDevelopment: () => line.request('plugins:list-development'),
  importManifest: () => line.request('plugins:import-manifest'),
  removeDevelopment: (id) => line.request('plugins:remove-development', { id: text(id) }),
  read: (id) => line.request('plugins:read', { id: text(id) }),
  // Destructuring a missing argument throws right here, before a request is sent.
  newPlugin: ({ name, template }) => line.request('plugins:new-plugin', { name: text(name), template }),
  // The spread makes a shallow copy, so undefined becomes an empty object and nested values stay
  // shared.
  beginRun: (access) => line.request('plugins:begin-run', { ...access }),
  endRun: (runId) => line.request('plugins:end-run', { runId: text(runId) }),
  openUi: (input) => line.request('plugins:open-ui', { ...input }),
  closeUi: (runId) => line.request('plugins:close-ui', { runId: text(runId) }),
  fetch: ({ runId, url, init }) =>
    line.request('plugins:fetch', { runId: text(runId), url: text(url), init }),
  storage: (call) => line.request('plugins:storage', { ...call }),
  openConsole: () => line.request('plugins:open-console'),
  onChanged: (run) => line.onPush('plugins:changed', run),
})
