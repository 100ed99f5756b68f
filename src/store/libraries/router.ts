import { isRoomKey } from '../../shared/cloud/keys.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  type FileMeta,
  isLocalLibraryKey,
  type LibrariesRepository,
  type LibraryDiff,
  type LibraryRedirect,
  StoreError,
} from '../../shared/store/index.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import type { LocalLibraries } from './local-libraries.ts'
import { isOfflineError, type OrgLibraries } from './org/libraries.ts'
import { previewOrgPublish, publishToOrg } from './org/publish.ts'

/**
 * Whether a key belongs to a library on this device. If not, it belongs to an organisation's library. Throws for
 * invalid keys.
 */
const isLocalKey = (key: unknown): boolean => {
  if (isLocalLibraryKey(key)) return true
  if (typeof key !== 'string' || !isRoomKey(key)) throw new StoreError('invalid', 'bad library key')
  return false
}

const onlyInOrganisationError = () =>
  new StoreError('forbidden', t('Organization libraries can be used only in files of that organization'), {
    code: 'org_library_local_file',
  })

/**
 * Creates the libraries interface of a store without a cloud service. It only supports local libraries, and throws for
 * the keys of organisations' libraries.
 */
export function createLocalOnlyRouter(local: LocalLibraries): LibrariesRepository {
  const here = (key: unknown) => {
    if (!isLocalKey(key)) throw new StoreError('unavailable', 'Libraries of organizations need the cloud')
    return local
  }
  return {
    listAvailable: (fileKey) => local.listAvailable(fileKey),
    getRecord: async (key) => here(key).getRecord(key),
    getVersion: async (key, version) => here(key).getVersion(key, version),
    previewPublish: async (key, assets) => here(key).previewPublish(key, assets),
    publish: async (request) => here(request?.libraryFileKey).publish(request),
    unpublish: async (key) => here(key).unpublish(key),
    getPayloads: async (key, wants, options) => here(key).getPayloads(key, wants, options),
    diff: async (key, have) => here(key).diff(key, have),
    async setEnabled(fileKey, key, enabled) {
      // An organisation's library that is already enabled can still be disabled.
      if (enabled && !isLocalKey(key)) throw onlyInOrganisationError()
      return local.setEnabled(fileKey, key, enabled)
    },
  }
}

/** Sends each call to the libraries of this device or to those of organisations, depending on the library's key. */
export function createLibraryRouter(
  local: LocalLibraries,
  org: OrgLibraries,
  workspace: WorkspaceModel,
): LibrariesRepository {
  const { host } = org
  /**
   * Enables or disables an organisation's library in a file that belongs to no organisation. It can only be enabled if
   * it has replaced a local library.
   */
  async function follow(fileKey: string, key: string, isOn: boolean): Promise<FileMeta> {
    const file = host.getMeta(fileKey)
    if (!file) throw new StoreError('not-found', t('No such file'))
    const { enabledLibraries: enabled } = file
    const from = local.librariesReplacedBy(key)
    if (isOn && from.length === 0) throw onlyInOrganisationError()
    const gone = isOn ? from : [key]
    const rest = enabled.filter((each) => !gone.includes(each))
    const next = isOn && !rest.includes(key) ? [...rest, key] : rest
    if (next.join() === enabled.join()) return structuredClone(file)
    return workspace.queue.run(() => workspace.patchFile(fileKey, { enabledLibraries: next }))
  }

  /**
   * Compares a file's copies of assets with the local library that they come from. If an organisation's library has
   * replaced the local one, assets that the new library contains are reported as moved.
   */
  async function diffOfMoved(key: string, have: Parameters<LibrariesRepository['diff']>[1]) {
    const diff = await local.diff(key, have)
    const marker = local.replacementOf(key)
    if (!marker || !org.signedIn) return diff
    const latest = await org.getVersion(marker.to).catch((error) => {
      if (isOfflineError(error)) return null
      throw error
    })
    if (!latest) return diff
    const listed = new Set(latest.assets.map((asset) => asset.key))
    const keys = [...new Set(have.map((copy) => copy.key))]
    const there = keys.filter((each) => listed.has(each))
    const moved = there.map(
      (each): LibraryRedirect => ({
        fromLibraryFileKey: key,
        fromKey: each,
        toLibraryFileKey: marker.to,
        toKey: each,
        version: latest.version,
        at: marker.at,
      }),
    )
    const redirected = new Set(there)
    const stays = (each: string) => !redirected.has(each)
    const merged: LibraryDiff = {
      latestVersion: diff.latestVersion,
      updated: diff.updated.filter((asset) => stays(asset.key)),
      removed: [...new Set([...diff.removed, ...keys])].filter(stays),
      moved: [...moved, ...diff.moved.filter(({ fromKey }) => stays(fromKey))],
    }
    return merged
  }

  return {
    listAvailable: async (fileKey) =>
      fileKey && host.placeOf(fileKey) ? org.listAvailable(fileKey) : local.listAvailable(fileKey),
    getRecord: async (key) => (isLocalKey(key) ? local : org).getRecord(key),
    getVersion: async (key, version) => (isLocalKey(key) ? local : org).getVersion(key, version),
    previewPublish: async (key, assets) =>
      isLocalKey(key) ? local.previewPublish(key, assets) : previewOrgPublish(org, key, assets),
    async publish(request) {
      const given = request?.libraryFileKey
      const key = isLocalKey(given) ? (host.getMeta(given)?.space?.key ?? given) : given
      if (isLocalKey(key)) return local.publish(request)
      const version = await publishToOrg(org, { ...request, libraryFileKey: key })
      const copy = host.localCopyOf(key)
      if (copy)
        await local
          .storeReplacement(copy.fileKey, key)
          .catch((error) => host.log('warn', 'libraries: moved.json', error))
      return version
    },
    unpublish: async (key) => (isLocalKey(key) ? local : org).unpublish(key),
    getPayloads: async (key, wants, options) =>
      isLocalKey(key)
        ? local.getPayloads(key, wants, options)
        : org.getPayloads(key, wants, options?.withDependencies === true),
    diff: async (key, have) => (isLocalKey(key) ? diffOfMoved(key, have ?? []) : org.diff(key, have)),
    async setEnabled(fileKey, key, enabled) {
      const isOn = Boolean(enabled)
      if (isLocalKey(key)) return local.setEnabled(fileKey, key, isOn)
      return host.placeOf(fileKey) ? org.setEnabled(fileKey, key, isOn) : follow(fileKey, key, isOn)
    },
  }
}
