import type {
  ExtensionKind,
  PluginApproval,
  PrivatePlugin,
} from '../../shared/cloud/orgs/library-plugin-records.ts'
import type { OrgInfo } from '../../shared/cloud/orgs/records.ts'
import type { FileInfo } from '../../shared/cloud/records.ts'
import type { Answer, RouteName } from '../../shared/cloud/routes.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import type { PluginBundle } from '../../shared/plugins/plugin-manifest.ts'
import {
  listPluginPartNamesOrError,
  MAX_PLUGIN_PART_BYTES,
  splitBundleIntoPartsOrError,
  uiKeyOfPartName,
} from '../../shared/plugins/published-plugin.ts'
import { sha1 } from '../../shared/sha1.ts'
import { type FileSpace, isStoreError, type PluginsEvent, StoreError } from '../../shared/store/index.ts'
import type { Sent } from '../cloud/client.ts'
import type { Log } from '../log.ts'
import type { OrgCloud } from '../orgs/host.ts'
import { SerialQueue } from '../serial-queue.ts'
import { checkPluginRef, type PersonalPlugins } from './personal.ts'

/**
 * Stores the files of plugins for a user, so that the plugins run offline. `path` consists of folder names and a file
 * name.
 */
export interface PluginTexts {
  read(uid: string, path: readonly string[]): Promise<string | null>
  write(uid: string, path: readonly string[], text: string): Promise<void>
}

export interface OrgPluginsHost {
  cloud: Pick<OrgCloud, 'client' | 'userId'>
  personal: PersonalPlugins
  texts: PluginTexts
  /** Returns the signed-in user's organisations, even while offline. */
  orgIds(): Promise<string[]>
  orgInfo(orgId: string): Promise<OrgInfo | null>
  teamWorkspace(teamId: string): Promise<string | null>
  /** Returns the organisation whose rules for plugins apply in a file. */
  spaceOf(fileKey: string): FileSpace | null
  tell(event: PluginsEvent): void
  now(): number
  log: Log
}

interface Part {
  name: string
  sha1: string
  size: number
}
type Published = PrivatePlugin & { parts: Part[] }

/** What the service last returned about an organisation's plugins. */
interface OrgCache {
  v: 1
  plugins?: Published[]
  approved?: Partial<Record<ExtensionKind, PluginApproval[]>>
  /** The workspace of each team, by team id. */
  teams?: Record<string, string | null>
}
/** One published version of a plugin. */
type Version = Pick<Published, 'manifest' | 'parts'>

/**
 * File with an organisation's cached data. It is stored next to the folders of its plugins, whose names are numbers.
 */
const CACHE_FILE = 'plugins.json'
/** How long a list of approved plugins counts as up to date, in ms. */
const APPROVALS_FRESH_MS = 60_000
const MAX_NAME_LENGTH = 100
const MAX_DESCRIPTION_LENGTH = 2000

const invalid = (message: string) => new StoreError('invalid', message)
const isOffline = (error: unknown) => isStoreError(error) && error.code === 'offline'
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const bytesOf = (text: string) => new TextEncoder().encode(text)

/**
 * Manages the plugins that the user's organisations have published, and decides which plugins may run in which files.
 */
export class OrgPlugins {
  readonly #host: OrgPluginsHost
  readonly #keeping = new SerialQueue()
  readonly #approved = new Map<string, { at: number; list: PluginApproval[] }>()
  #uid: string | null = null

  constructor(host: OrgPluginsHost) {
    this.#host = host
  }

  handleOrgChange(orgId: string): void {
    for (const kind of ['plugin', 'widget']) this.#approved.delete(`${orgId}\n${kind}`)
    this.#host.tell({ what: 'org', orgId })
    // load the list now, so that a deleted plugin stops running even if none of the organisation's files is open
    if (this.#host.cloud.userId !== null) this.listPrivate(orgId).catch(() => {})
  }

  /** Called when notifications may have been missed. Any plugin may have been updated or deleted in the meantime. */
  async reloadAfterInterruption(): Promise<void> {
    this.#approved.clear()
    const orgIds = await this.#host.orgIds().catch(() => [])
    for (const orgId of orgIds) this.#host.tell({ what: 'org', orgId })
    for (const orgId of orgIds)
      if ((await this.readOrgCache(orgId).catch(() => null))?.plugins)
        await this.listPrivate(orgId).catch(() => {})
  }

  /**
   * Sends a request to the service. If another user signs in before the response arrives, the response is discarded.
   */
  async ask<R extends RouteName>(route: R, sent: Sent<R>): Promise<Answer<R>> {
    const me = this.#me
    const answer = await this.#host.cloud.client.call(route, sent)
    if (this.#host.cloud.userId !== me) throw new StoreError('stale', 'the account changed meanwhile')
    return answer
  }

  /**
   * Id of the signed-in user. Throws if there is none. Cached approvals are discarded when another user has signed in.
   */
  get #me(): string {
    const uid = this.#host.cloud.userId
    if (uid === null) throw new StoreError('offline', t('Log in to see your organizations'))
    if (uid !== this.#uid) this.#approved.clear()
    this.#uid = uid
    return uid
  }

  async readOrgCache(orgId: string, uid = this.#me): Promise<OrgCache> {
    const text = await this.#host.texts.read(uid, [orgId, CACHE_FILE]).catch(() => null)
    const record = text === null ? null : parseObject<OrgCache>(text)
    return record?.v === 1 ? record : { v: 1 }
  }

  #updateOrgCache(orgId: string, patch: Omit<OrgCache, 'v'>): Promise<void> {
    const me = this.#me
    return this.#keeping.run(async () => {
      const old = await this.readOrgCache(orgId, me)
      const cache = {
        ...old,
        ...patch,
        approved: { ...old.approved, ...patch.approved },
        teams: { ...old.teams, ...patch.teams },
      }
      await this.#host.texts
        .write(me, [orgId, CACHE_FILE], JSON.stringify(cache))
        .catch((error) => this.#host.log('warn', `${orgId}: the plugins cache wasn't kept`, error))
    })
  }

  /** Returns the organisation that published a plugin, according to the cached lists. */
  async #orgOf(pluginId: string): Promise<string | null> {
    for (const orgId of await this.#host.orgIds().catch(() => []))
      if ((await this.readOrgCache(orgId)).plugins?.some(({ id }) => id === pluginId)) return orgId
    return null
  }

  async listPrivate(orgId: string): Promise<PrivatePlugin[]> {
    try {
      const { plugins = [] } = await this.ask('GET /orgs/:org/plugins', { params: { org: orgId } })
      await this.#updateOrgCache(orgId, { plugins })
      return plugins
    } catch (error) {
      const { plugins } = isOffline(error) ? await this.readOrgCache(orgId) : {}
      if (!plugins) throw error
      return plugins
    }
  }

  async loadBundle(pluginId: string, version: number): Promise<PluginBundle> {
    const me = this.#me
    const { texts } = this.#host
    let orgId = await this.#orgOf(pluginId)
    const placeOf = (org: string, name: string) => [org, pluginId, String(version), name.replace(':', '-')]
    const kept = orgId && (await texts.read(me, placeOf(orgId, 'manifest.json')).catch(() => null))
    let known = kept ? parseObject<Version>(kept) : null
    if (!known) {
      const { plugin } = await this.ask('GET /plugins/:id', { params: { id: pluginId } })
      if (plugin.version !== version)
        throw new StoreError(
          'conflict',
          t("Version {version} of {name} isn't the current one", { version, name: plugin.name }),
          { current: plugin.version },
        )
      known = plugin
      orgId = plugin.orgId
    }
    const { manifest, parts } = known
    const names = listPluginPartNamesOrError(manifest as { ui?: string })
    if (typeof names === 'string') throw invalid(names)
    const org = orgId as string
    const bundle: PluginBundle = {
      manifest: manifest as unknown as PluginBundle['manifest'],
      code: '',
      ui: {},
    }
    for (const name of names) {
      const text = await this.#loadPart(me, placeOf(org, name), { pluginId, version, name, parts })
      const key = uiKeyOfPartName(name)
      if (key === null) bundle.code = text
      else bundle.ui[key] = text
    }
    if (!kept) await texts.write(me, placeOf(org, 'manifest.json'), serialiseVersion(known)).catch(() => {})
    return bundle
  }

  /**
   * Returns one file of a plugin, from the cache or from the service. Throws if its content doesn't match the published
   * hash.
   */
  async #loadPart(
    me: string,
    place: readonly string[],
    { pluginId, version, name, parts }: { pluginId: string; version: number; name: string; parts: Part[] },
  ): Promise<string> {
    const digest = parts?.find((part) => part.name === name)?.sha1
    const isWhole = (bytes: Uint8Array) => sha1(bytes) === digest
    const kept = await this.#host.texts.read(me, place).catch(() => null)
    if (kept !== null && isWhole(bytesOf(kept))) return kept
    const params = { id: pluginId, version: String(version), part: name }
    const { bytes } = await this.#host.cloud.client.bytes('GET /plugins/:id/parts/:version/:part', { params })
    if (!isWhole(bytes)) throw new StoreError('corrupt', t('Its files were changed on the way'))
    const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
    await this.#host.texts
      .write(me, place, text)
      .catch((error) => this.#host.log('warn', `plugin ${pluginId}: a part wasn't cached`, error))
    return text
  }

  async publish(orgId: string, bundle: unknown, meta: unknown): Promise<PrivatePlugin> {
    const parts = splitBundleIntoPartsOrError(bundle)
    if (typeof parts === 'string') throw invalid(parts)
    const { manifest } = bundle as { manifest?: unknown }
    if (!isObject(manifest)) throw invalid('the bundle has no manifest')
    const { developmentPath, name, description } = isObject(meta) ? meta : {}
    const path = typeof developmentPath === 'string' ? developmentPath : ''
    const key = `${orgId}\n${path}`
    const sent = parts.map((part) => ({ ...part, bytes: bytesOf(part.text) }))
    for (const { name, bytes } of sent)
      if (bytes.length > MAX_PLUGIN_PART_BYTES)
        throw new StoreError(
          'too-large',
          name === 'code' ? t("The plugin's code is larger than 10 MB") : t('Its UI is larger than 10 MB'),
        )
    const body = {
      manifest,
      parts: sent.map(({ name, bytes }) => ({ name, sha1: sha1(bytes), size: bytes.length })),
      ...(isText(name) && name.trim() && { name: name.trim().slice(0, MAX_NAME_LENGTH) }),
      ...(typeof description === 'string' && { description: description.slice(0, MAX_DESCRIPTION_LENGTH) }),
    }
    const start = (pluginId?: string) =>
      this.ask('POST /orgs/:org/plugins', {
        params: { org: orgId },
        body: { ...body, ...(pluginId && { pluginId }) },
      })
    const known = path ? await this.#host.personal.publishedPluginId(key) : undefined
    const started = await start(known).catch((error) => {
      // the plugin was deleted at the service, so publish it as a new one
      if (known && isStoreError(error) && error.code === 'not-found') return start()
      throw error
    })
    const { id } = started.plugin
    const version = String(started.version)
    if (path && id !== known) await this.#host.personal.rememberPublishedId(key, id)
    for (const { name, bytes } of sent)
      if (started.missing.includes(name))
        await this.ask('PUT /plugins/:id/parts/:version/:part', {
          params: { id, version, part: name },
          bytes,
        })
    const { plugin } = await this.ask('POST /plugins/:id/versions/:version/commit', {
      params: { id, version },
    })

    const write = (name: string, text: string) =>
      this.#host.texts
        .write(this.#me, [orgId, id, String(plugin.version), name.replace(':', '-')], text)
        .catch(() => {})
    for (const { name, text } of sent) await write(name, text)
    await write('manifest.json', serialiseVersion(plugin))
    this.handleOrgChange(orgId)
    return plugin
  }

  async removePrivate(pluginId: string): Promise<void> {
    const { plugin } = await this.ask('GET /plugins/:id', { params: { id: pluginId } })
    await this.ask('DELETE /plugins/:id', { params: { id: pluginId } })
    await this.#host.personal.forgetDeletedPlugin(pluginId)
    this.handleOrgChange(plugin.orgId)
  }

  /**
   * Returns the plugins that an organisation has approved. Returns null if this device is offline and has no cached
   * list.
   */
  async loadApprovedPlugins(orgId: string, kind: ExtensionKind): Promise<PluginApproval[] | null> {
    const key = `${orgId}\n${kind}`
    void this.#me
    const memo = this.#approved.get(key)
    if (memo && memo.at + APPROVALS_FRESH_MS > this.#host.now()) return memo.list
    try {
      const { approved: list = [] } = await this.ask('GET /orgs/:org/plugins/approved', {
        params: { org: orgId },
        query: { kind },
      })
      this.#approved.set(key, { at: this.#host.now(), list })
      await this.#updateOrgCache(orgId, { approved: { [kind]: list } })
      return list
    } catch (error) {
      if (!isOffline(error)) throw error
      return (await this.readOrgCache(orgId)).approved?.[kind] ?? null
    }
  }

  async #workspaceOf(orgId: string, teamId: string): Promise<string | null> {
    const { teams } = await this.readOrgCache(orgId)
    try {
      const workspace = await this.#host.teamWorkspace(teamId)
      if (teams?.[teamId] !== workspace) await this.#updateOrgCache(orgId, { teams: { [teamId]: workspace } })
      return workspace
    } catch {
      return teams?.[teamId] ?? null
    }
  }

  /**
   * Returns an organisation's rules for a user who isn't a member, or null if the service can't be reached. Such users
   * only receive the rules as part of a file's information.
   */
  async #rulesForFile(key: string): Promise<FileInfo['policy'] | null> {
    const info = await this.ask('GET /files/:key', { params: { key } }).catch(() => null)
    return info?.policy ?? null
  }

  async checkRunPermission(fileKey: unknown, pluginRef: unknown) {
    const { id, kind, source } = checkPluginRef(pluginRef)
    const { cloud, log, spaceOf } = this.#host
    const space = typeof fileKey === 'string' ? spaceOf(fileKey) : null
    const isForeign = source.type === 'private' && source.orgId !== space?.orgId
    const unknown = space && isForeign ? ({ ok: false, reason: 'unknown' } as const) : ({ ok: true } as const)
    // without a signed-in user the service can't be asked, although the organisation's files are still on this device
    if (cloud.userId === null) return unknown
    const infoOf = (orgId: string) => this.#host.orgInfo(orgId).catch(() => null)
    if (source.type === 'private' && (await infoOf(source.orgId))?.role === 'guest')
      return { ok: false, reason: 'guest' } as const
    if (!space || !isForeign) return { ok: true } as const
    const { orgId, teamId, key } = space
    const info = await infoOf(orgId)
    const rules = info?.settings ?? (await this.#rulesForFile(key))
    if (!rules) return unknown
    const rule = kind === 'widget' ? rules.widgetApproval : rules.pluginApproval
    if (rule !== 'approved') return { ok: true } as const
    // users who aren't members can't see which plugins are approved either
    if (!info) return { ok: false, reason: 'approval', canRequest: false } as const

    const workspace = teamId ? await this.#workspaceOf(orgId, teamId) : null
    const approvals = await this.loadApprovedPlugins(orgId, kind).catch((error) => {
      log('warn', `${orgId}: the approved ${kind}s couldn't be read`, error)
      return null
    })
    if (!approvals) return unknown
    const isApproved = approvals.some(
      (one) =>
        one.pluginId === id &&
        one.kind === kind &&
        (one.scope.type === 'org' || (workspace !== null && one.scope.id === workspace)),
    )
    if (isApproved) return { ok: true } as const
    const { settings } = info
    const mayAsk = kind === 'widget' ? settings.widgetRequests : settings.pluginRequests
    const hasAsked = async () => {
      const { requests = [] } = await this.ask('GET /orgs/:org/plugins/requests', {
        params: { org: orgId },
      }).catch(() => ({ requests: [] }))
      return requests.some((one) => one.pluginId === id && one.kind === kind && one.state === 'pending')
    }
    const canRequest = mayAsk && info.role !== 'guest' && !(await hasAsked())
    return { ok: false, reason: 'approval', canRequest } as const
  }
}

function parseObject<T>(text: string): T | null {
  try {
    const value: unknown = JSON.parse(text)
    return isObject(value) ? (value as T) : null
  } catch {
    return null
  }
}
const serialiseVersion = ({ manifest, parts }: Version) => JSON.stringify({ manifest, parts })
