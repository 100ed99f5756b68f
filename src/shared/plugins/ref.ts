import type { PluginEditor } from './manifest.ts'

/** What lists of saved and recent plugins store about each plugin. */
export interface PluginRef {
  id: string
  name: string
  kind: 'plugin' | 'widget'
  source: { type: 'development'; path: string } | { type: 'private'; orgId: string; version: number }
  editorTypes: readonly PluginEditor[]
}

const MOST_CHARACTERS = 200
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Checks a stored or received reference. Returns an error message if it is invalid. */
export function cleanRef(value: unknown): PluginRef | string {
  const given = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const { id, kind, name } = given
  if (!isText(id) || id.length > MOST_CHARACTERS) return 'a plugin is {id, name, kind, source, editorTypes}'
  if (kind !== 'plugin' && kind !== 'widget') return 'kind is plugin or widget'
  const source = cleanSource(given.source)
  if (!source) return 'source is {type: development, path} or {type: private, orgId, version}'
  const editors = Array.isArray(given.editorTypes) ? given.editorTypes : []
  return {
    id,
    name: (typeof name === 'string' ? name : id).slice(0, MOST_CHARACTERS),
    kind,
    source,
    editorTypes: editors.filter((each) => each === 'vuzir' || each === 'dev'),
  }
}

function cleanSource(value: unknown): PluginRef['source'] | null {
  const { type, path, orgId, version } = (value ?? {}) as Record<string, unknown>
  if (type === 'development') return isText(path) ? { type, path } : null
  const counted = Number.isSafeInteger(version) && (version as number) >= 0
  return type === 'private' && isText(orgId) && counted ? { type, orgId, version: version as number } : null
}

/** Returns a key that doesn't depend on the plugin's version and name. */
const refKey = ({ id, kind, source }: Pick<PluginRef, 'id' | 'kind' | 'source'>): string =>
  `${source.type}:${kind}:${id}`
export const sameRef = (a: PluginRef, b: PluginRef): boolean => refKey(a) === refKey(b)

const RECENTS_MAX = 20

export interface PersonalLists {
  saved: readonly PluginRef[]
  /** Sorted from most to least recently used. */
  recents: readonly PluginRef[]
}

export const refsIn = (value: unknown): PluginRef[] =>
  (Array.isArray(value) ? value : []).map(cleanRef).filter((ref) => typeof ref !== 'string')

const without = (list: readonly PluginRef[], ref: PluginRef) => list.filter((each) => !sameRef(each, ref))

/**
 * Adds a plugin that has been started to the recent ones. Its saved entry is updated as well, because the plugin may
 * have a new name.
 */
export const ran = ({ saved, recents }: PersonalLists, ref: PluginRef): PersonalLists => ({
  saved: saved.map((each) => (sameRef(each, ref) ? ref : each)),
  recents: [ref, ...without(recents, ref)].slice(0, RECENTS_MAX),
})

export const withSaved = ({ saved, recents }: PersonalLists, ref: PluginRef, on: boolean): PersonalLists => ({
  saved: on ? [...without(saved, ref), ref] : without(saved, ref),
  recents,
})
