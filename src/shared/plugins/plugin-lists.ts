import type { PluginEditor } from './plugin-manifest.ts'

/** A plugin in the user's list of saved or recently used plugins. */
export interface PluginReference {
  id: string
  name: string
  kind: 'plugin' | 'widget'
  source: { type: 'development'; path: string } | { type: 'private'; orgId: string; version: number }
  editorTypes: readonly PluginEditor[]
}

const MAX_TEXT_LENGTH = 200
const isNonEmptyString = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Checks a stored or received reference. Returns an error message if it is invalid. */
export function parsePluginReferenceOrError(value: unknown): PluginReference | string {
  const given = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const { id, kind, name } = given
  if (!isNonEmptyString(id) || id.length > MAX_TEXT_LENGTH)
    return 'a plugin is {id, name, kind, source, editorTypes}'
  if (kind !== 'plugin' && kind !== 'widget') return 'kind is plugin or widget'
  const source = parsePluginSource(given.source)
  if (!source) return 'source is {type: development, path} or {type: private, orgId, version}'
  const editors = Array.isArray(given.editorTypes) ? given.editorTypes : []
  return {
    id,
    name: (typeof name === 'string' ? name : id).slice(0, MAX_TEXT_LENGTH),
    kind,
    source,
    editorTypes: editors.filter((each) => each === 'vuzir' || each === 'dev'),
  }
}

function parsePluginSource(value: unknown): PluginReference['source'] | null {
  const { type, path, orgId, version } = (value ?? {}) as Record<string, unknown>
  if (type === 'development') return isNonEmptyString(path) ? { type, path } : null
  const counted = Number.isSafeInteger(version) && (version as number) >= 0
  return type === 'private' && isNonEmptyString(orgId) && counted
    ? { type, orgId, version: version as number }
    : null
}

/** Returns a key that identifies a plugin. It stays the same when the plugin gets a new version or name. */
const pluginReferenceKey = ({ id, kind, source }: Pick<PluginReference, 'id' | 'kind' | 'source'>): string =>
  `${source.type}:${kind}:${id}`
export const isSamePlugin = (a: PluginReference, b: PluginReference): boolean =>
  pluginReferenceKey(a) === pluginReferenceKey(b)

const MAX_RECENT_PLUGINS = 20

export interface PersonalLists {
  saved: readonly PluginReference[]
  /** Sorted from most to least recently used. */
  recents: readonly PluginReference[]
}

export const parsePluginReferences = (value: unknown): PluginReference[] =>
  (Array.isArray(value) ? value : [])
    .map(parsePluginReferenceOrError)
    .filter((ref) => typeof ref !== 'string')

const removePlugin = (list: readonly PluginReference[], ref: PluginReference) =>
  list.filter((each) => !isSamePlugin(each, ref))

/**
 * Adds a plugin that has been started to the recent ones. Its saved entry is updated as well, because the plugin may
 * have a new name.
 */
export const addRecentPlugin = ({ saved, recents }: PersonalLists, ref: PluginReference): PersonalLists => ({
  saved: saved.map((each) => (isSamePlugin(each, ref) ? ref : each)),
  recents: [ref, ...removePlugin(recents, ref)].slice(0, MAX_RECENT_PLUGINS),
})

export const withPluginSaved = (
  { saved, recents }: PersonalLists,
  ref: PluginReference,
  isSaved: boolean,
): PersonalLists => ({
  saved: isSaved ? [...removePlugin(saved, ref), ref] : removePlugin(saved, ref),
  recents,
})
