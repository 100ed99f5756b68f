import type { CodeConnectMapping } from '../../shared/dev/connect/mapping.ts'
import { parseMapping } from '../../shared/dev/hand-off/mappings.ts'
import { filterAndSortResources, validateLinkUrl } from '../../shared/dev/hand-off/resources.ts'
import type { DevResourceRecord } from '../../shared/dev/resource.ts'
import { isObject } from '../../shared/json.ts'
import type { PrototypeMember } from '../../shared/store/index.ts'

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** The functions of the cloud service's client that are needed for links and code mappings of layers. */
export interface DevModeCloud {
  /** Returns a file's key at the service, or null if it isn't shared. */
  roomKey(fileKey: string): string | null
  /** Returns the key of the local copy of a shared file, or null if there is none. */
  localCopyOf(roomKey: string): string | null
  call(method: Method, path: string, body?: unknown): Promise<unknown>
  /** Listens for changes by other users. */
  onChange(listener: (fileKey: string, what: 'resources' | 'codeConnect') => void): () => void
}

export const NO_CLOUD: DevModeCloud = {
  roomKey: () => null,
  localCopyOf: () => null,
  call: async () => ({}),
  onChange: () => () => {},
}

/**
 * Maximum length of the layer ids in a URL, in characters. If they are longer, the links of all layers are requested
 * and filtered here.
 */
const MAX_URL_ID_CHARACTERS = 8000
const encodePathPart = encodeURIComponent

/**
 * Returns functions that read and change the links and code mappings in a shared file. `roomKey` is the file's key at
 * the service.
 */
export function createSharedRecordsClient(cloud: DevModeCloud, roomKey: string) {
  const call = async (method: Method, path: string, body?: unknown): Promise<Record<string, unknown>> => {
    const answer = await cloud.call(method, `/files/${encodePathPart(roomKey)}/${path}`, body)
    return isObject(answer) ? answer : {}
  }
  const list = async <T>(path: string, name: string): Promise<T[]> => {
    const { [name]: found } = await call('GET', path)
    return Array.isArray(found) ? found : []
  }
  return {
    async links(ids: readonly string[] | null): Promise<DevResourceRecord[]> {
      if (!ids) return list('dev-resources', 'devResources')
      const asked = encodePathPart(ids.join(','))
      if (asked.length > MAX_URL_ID_CHARACTERS)
        return filterAndSortResources(await list('dev-resources', 'devResources'), ids)
      return list(`dev-resources?nodeIds=${asked}`, 'devResources')
    },
    async addLink(input: { nodeId: string; name?: unknown; url: unknown }) {
      const name = typeof input.name === 'string' ? input.name : ''
      const body = { nodeId: input.nodeId, name, url: validateLinkUrl(input.url) }
      return (await call('POST', 'dev-resources', body)).devResource as DevResourceRecord
    },
    async editLink(id: string, { name, url }: { name?: unknown; url?: unknown }) {
      const body = {
        ...(name !== undefined && { name }),
        ...(url !== undefined && { url: validateLinkUrl(url) }),
      }
      return (await call('PATCH', `dev-resources/${encodePathPart(id)}`, body))
        .devResource as DevResourceRecord
    },
    removeLink: (id: string) => call('DELETE', `dev-resources/${encodePathPart(id)}`),
    mappings: () => list<CodeConnectMapping>('code-connect', 'mappings'),
    setMapping: async (mapping: unknown) =>
      (await call('PUT', 'code-connect', parseMapping(mapping))).mapping as CodeConnectMapping,
    removeMapping: (nodeId: string, label: string) =>
      call('DELETE', `code-connect/${encodePathPart(nodeId)}?label=${encodePathPart(label)}`),
    reportStatus: (report: unknown) => call('POST', 'dev-status', report),
    viewed: () => call('POST', 'dev-status/viewed'),
    notify: (notify: boolean) => call('PUT', 'dev-status/notify', { ...(notify && { notify }) }),
    players: () => list<PrototypeMember>('prototype-members', 'members'),
    invite: (email: string) => call('PUT', 'prototype-members', { email }),
    uninvite: (email: string) => call('DELETE', `prototype-members/${encodePathPart(email)}`),
  }
}
