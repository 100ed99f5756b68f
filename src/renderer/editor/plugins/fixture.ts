import type { PluginCommands, PluginLists, PluginReference, PluginRun, PluginService } from './service.ts'

/**
 * The type decides the source: a development plugin with the id 'a' points to '/a/manifest.json',
 * a private one to an organization and a version.
 */
export const createTestPluginRef = (
  id: string,
  name: string,
  type: 'development' | 'private' = 'private',
): PluginReference => ({
  id,
  name,
  kind: 'plugin',
  source: type === 'private' ? { type, orgId: 'org', version: 1 } : { type, path: `/${id}/manifest.json` },
  editorTypes: ['vuzir'],
})

/** Returns a plugin service for tests. Instead of running plugins, it records in `ran` which ones were started. */
export function createFakePluginService(
  lists: Partial<PluginLists>,
  manifests: Readonly<Record<string, PluginCommands>> = {},
  runResult: PluginRun | null = null,
): PluginService & { ran: [id: string, command: string | undefined][] } {
  // The given lists come last and replace the empty ones, so a test names just those it needs.
  const all: PluginLists = {
    development: [],
    organization: [],
    orgName: null,
    saved: [],
    recents: [],
    ...lists,
  }
  const ran: [string, string | undefined][] = []
  return {
    ran,
    get: () => all,
    subscribe: () => () => {},
    entries: () => [...all.development, ...all.organization],
    manifestOf: (id) => manifests[id] ?? null,
    // Compares by identity: an equal copy of a saved reference isn't saved.
    isSaved: (ref) => all.saved.includes(ref),
    setSaved: () => {},
    async run(ref, command) {
      // Happens before the promise is returned, so a test can check `ran` without awaiting.
      ran.push([ref.id, command])
      return runResult
    },
  }
}
