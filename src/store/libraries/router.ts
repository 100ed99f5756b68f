import { t } from '../../shared/i18n/index.ts'
import { isLocalLibraryKey, type LibrariesRepository, StoreError } from '../../shared/store/index.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import type { LocalLibraries } from './local.ts'

/** Keys of another form than a file's name an organisation's libraries, which wait for their service. */
export function routedLibraries(local: LocalLibraries, workspace: WorkspaceModel): LibrariesRepository {
  const here = (key: unknown) => {
    if (typeof key !== 'string') throw new StoreError('invalid', 'bad library key')
    if (!isLocalLibraryKey(key))
      throw new StoreError('unavailable', "An organization's libraries aren't available yet")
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
      // one that is there already can always go
      if (!enabled || isLocalLibraryKey(key) || workspace.getMeta(fileKey).space)
        return (enabled ? here(key) : local).setEnabled(fileKey, key, enabled)
      const message = t('Organization libraries can be used only in files of that organization')
      throw new StoreError('forbidden', message, { code: 'org_library_local_file' })
    },
  }
}
