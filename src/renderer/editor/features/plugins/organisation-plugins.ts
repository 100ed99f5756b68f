/** Lists, checks and loads the plugins that members have published to the open file's organisation. */
import type { PrivatePlugin } from '../../../../shared/cloud/orgs/library-plugin-records.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { PluginReference } from '../../../../shared/plugins/plugin-lists.ts'
import {
  type PluginBundle,
  type PluginManifest,
  parseManifest,
  reasonPluginCannotRun,
  supportedEditorsOf,
} from '../../../../shared/plugins/plugin-manifest.ts'
import { isStoreError } from '../../../../shared/store/index.ts'
import { showToast } from '../../../design/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { PluginEntry } from '../../plugins/service.ts'

type Source = EditorController['source']

export interface OrganisationPlugins {
  organization: readonly PluginEntry[]
  orgName: string | null
  /** What the cloud service stores about each published plugin, by the plugin's id. */
  published: ReadonlyMap<string, PrivatePlugin>
}
export const NO_ORGANISATION_PLUGINS: OrganisationPlugins = {
  organization: [],
  orgName: null,
  published: new Map(),
}

/** Reads the published plugins of the file's organisation, and adds their manifests to `manifestCache`. */
export async function loadOrganisationPlugins(
  source: Pick<Source, 'fileSpace' | 'plugins' | 'orgName'>,
  manifestCache: Map<string, PluginManifest>,
): Promise<OrganisationPlugins> {
  const { plugins } = source
  const orgId = source.fileSpace?.()?.orgId
  if (!orgId || !plugins) return NO_ORGANISATION_PLUGINS
  const [all, orgName] = await Promise.all([
    plugins.listPrivate(orgId).catch(() => []),
    Promise.resolve(source.orgName?.(orgId) ?? null).catch(() => null),
  ])
  const own = all.filter(({ kind }) => kind === 'plugin')
  const organization = own.map(({ id, name, version, manifest }): PluginEntry => {
    const parsed = parseManifest(manifest)
    const sound = 'errors' in parsed ? null : parsed.manifest
    if (sound) manifestCache.set(id, sound)
    return {
      ref: {
        id,
        name,
        kind: 'plugin',
        source: { type: 'private', orgId, version },
        editorTypes: sound ? supportedEditorsOf(sound) : ['vuzir'],
      },
      disabled: 'errors' in parsed ? (parsed.errors[0] ?? '') : reasonPluginCannotRun(parsed.manifest),
    }
  })
  return { organization, orgName, published: new Map(own.map((plugin) => [plugin.id, plugin])) }
}

/**
 * Checks whether a plugin may run in the file. If it may not, a toast says why. Where possible, the toast offers to try
 * again or to ask an admin for approval.
 */
export async function mayRunPluginOrExplain(
  source: Pick<Source, 'fileKey' | 'fileSpace' | 'plugins'>,
  ref: PluginReference,
  manifest: PluginManifest | null,
  onRetry: () => void,
): Promise<boolean> {
  const { plugins } = source
  const orgId = source.fileSpace?.()?.orgId
  const isForeign = orgId !== undefined && ref.source.type === 'private' && ref.source.orgId !== orgId
  const answer = await plugins?.allowed(source.fileKey ?? '', ref).catch(() => null)
  if (answer?.ok || (!answer && !isForeign)) return true
  if (!answer || answer.reason === 'unknown') {
    showToast({
      kind: 'error',
      message: t('Couldn’t check whether {name} may run in this file', { name: ref.name }),
      action: { label: t('Try again'), onAction: onRetry },
    })
    return false
  }
  if (answer.reason === 'guest') {
    showToast({ kind: 'error', message: t("Guests can't run this organization's plugins") })
    return false
  }
  const ask = async () => {
    const { id: pluginId, kind, name } = ref
    // the request includes the manifest, in which admins see what the plugin can access
    const known =
      manifest ?? (await loadPublishedPlugin(plugins, ref).catch(() => null))?.bundle.manifest ?? null
    const wish = { pluginId, kind, name, manifest: known as never, reason: '' }
    if (await runOrShowError(async () => plugins?.request(orgId ?? '', wish)))
      showToast({ message: t('Asked your admins to approve {name}', { name }) })
  }
  showToast({
    kind: 'error',
    message: t('Your organization only allows approved plugins'),
    ...(answer.reason === 'approval' &&
      answer.canRequest &&
      orgId && { action: { label: t('Ask for approval'), onAction: () => void ask() } }),
  })
  return false
}

/**
 * Loads the current version of a published plugin. `ref` contains the version that the user ran last, which may be
 * older.
 */
export async function loadPublishedPlugin(
  plugins: Source['plugins'],
  ref: PluginReference,
): Promise<{ ref: PluginReference; bundle: PluginBundle }> {
  const { id, source } = ref
  if (!plugins || source.type !== 'private') throw new Error('Private plugins need the workspace')
  const load = async (version: number) => {
    const bundle = await plugins.bundle(id, version)
    return { ref: { ...ref, source: { ...source, version } }, bundle }
  }
  // null if the list can't be loaded, which doesn't mean that the plugin was removed
  const published = await plugins.listPrivate(source.orgId).catch(() => null)
  const current = published?.find((plugin) => plugin.id === id)
  if (published && !current) throw new Error('Your organization removed it')
  const version = current?.version ?? source.version
  try {
    return await load(version)
  } catch (error) {
    const newer = isStoreError(error) && (error.detail as { current?: unknown } | undefined)?.current
    // if the service says which version is current, load that one; otherwise, for example offline, load the version
    // that ran last on this device
    const other = typeof newer === 'number' ? newer : source.version
    if (other === version) throw error
    return load(other).catch(() => {
      throw error
    })
  }
}
