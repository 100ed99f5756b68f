/*
 * Turns loosely typed input into requests about an organisation's libraries and unwraps the
 * replies. The two parsers rebuild their result from checked fields, so a key they don't know
 * never reaches the service. The repository runs list queries and settings through them while it
 * builds a call, whereas ids and keys go into the path parameters as given. It holds no state
 * besides the client.
 */
import type { LibraryQuery, LibrarySettingInput } from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { LIBRARY_EDITOR_TYPES } from '../../../shared/cloud/orgs/records.ts'
import type { Query } from '../../../shared/cloud/routes.ts'
import { isObject } from '../../../shared/json.ts'
import { invalidInputError } from '../../workspace/rules.ts'
import type { LibraryCloud } from './host.ts'

const MAX_SEARCH_CHARACTERS = 256
/**
 * An empty string fails too, so one check covers both missing and blank fields.
 */
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/**
 * Converts a page's query for an organisation's libraries to the service's parameters. Invalid and empty fields are
 * left out.
 */
export function parseLibraryQuery(input: unknown): Query<'GET /orgs/:org/libraries'> {
  const { text, workspaceId, teamId, approved, enabledByDefault } = isObject(input) ? input : {}
  // Trimming comes before cutting, so leading spaces don't use up the 256 characters. A text of
  // only spaces becomes '' and is then left out.
  const wanted = isText(text) ? text.trim().slice(0, MAX_SEARCH_CHARACTERS) : ''
  // Spreading `false` or '' adds no property, so a failed check leaves the key out instead of
  // setting it to undefined. A flag that is `false` is dropped like a missing one.
  return {
    ...(wanted && { text: wanted }),
    ...(isText(workspaceId) && { workspace: workspaceId }),
    ...(isText(teamId) && { team: teamId }),
    ...(approved === true && { approved: '1' }),
    ...(enabledByDefault === true && { default: '1' }),
  }
}

/**
 * Checks new settings for a library. Invalid settings are left out. But an invalid `scope`, which says to whom the
 * settings apply, is an error.
 */
export function parseLibrarySettings(input: unknown): LibrarySettingInput {
  const { scope, approved, defaults, defaultModes } = isObject(input) ? input : {}
  const { type, id } = isObject(scope) ? scope : {}
  if (type !== 'org' && type !== 'workspace' && type !== 'team') throw invalidInputError('bad scope')
  if (!isText(id)) throw invalidInputError(`bad ${type} id`)
  // `null` is accepted besides true and false, so it is passed on and not treated as missing.
  const isSwitch = (value: unknown): value is boolean | null => value === null || typeof value === 'boolean'
  const cleaned: LibrarySettingInput = { scope: { type, id } }
  if (typeof approved === 'boolean') cleaned.approved = approved
  // Goes through the known editor types, not the input's own keys, so unknown keys fall away.
  if (isObject(defaults))
    cleaned.defaults = Object.fromEntries(
      LIBRARY_EDITOR_TYPES.flatMap((each) => (isSwitch(defaults[each]) ? [[each, defaults[each]]] : [])),
    )
  // One bad entry is dropped without losing the others. If all are bad, an empty array is still
  // sent, whereas a value that isn't an array leaves the field out.
  if (Array.isArray(defaultModes))
    cleaned.defaultModes = defaultModes.flatMap((mode) => {
      const { collectionKey, modeId } = isObject(mode) ? mode : {}
      const isSound = typeof collectionKey === 'string' && (modeId === null || typeof modeId === 'string')
      return isSound ? [{ collectionKey, modeId }] : []
    })
  return cleaned
}

/** Lists an organisation's libraries and changes their settings. Used by the admin console and by teams. */
export const createOrgLibrariesRepository = ({ client }: Pick<LibraryCloud, 'client'>) => ({
  list: async (org: string, query?: LibraryQuery) =>
    (await client.call('GET /orgs/:org/libraries', { params: { org }, query: parseLibraryQuery(query) }))
      .libraries ?? [],
  get: async (org: string, library: string) =>
    (await client.call('GET /orgs/:org/libraries/:library', { params: { org, library } })).library,
  // The settings are parsed while the call's arguments are built, so a bad scope rejects before a
  // request is made.
  updateSettings: async (org: string, library: string, input: LibrarySettingInput) =>
    (
      await client.call('PUT /orgs/:org/libraries/:library/settings', {
        params: { org, library },
        body: parseLibrarySettings(input),
      })
    ).library,
  async setScope(key: string, scope: 'team' | 'org') {
    // The type holds only at compile time, so the value is checked again when the code runs.
    if (scope !== 'team' && scope !== 'org') throw invalidInputError('bad scope')
    return (await client.call('PATCH /libraries/:key', { params: { key }, body: { scope } })).library
  },
  teamLibraries: async (team: string) =>
    (await client.call('GET /teams/:team/libraries', { params: { team } })).libraries ?? [],
})
