import type {
  ExtensionKind,
  PluginApproval,
  PluginRequest,
  PrivatePlugin,
} from '../cloud/orgs/library-plugin-records.ts'
import type { ApprovalInput, PluginAnswer, PluginWish } from '../cloud/orgs/plugins.ts'
import type { PersonalLists, PluginReference } from '../plugins/plugin-lists.ts'
import type { PluginBundle } from '../plugins/plugin-manifest.ts'

/** The plugins that the user has saved, and the plugins that were used recently. */
export interface PersonalPluginsRepository {
  local(): Promise<PersonalLists>
  setSaved(ref: PluginReference, saved: boolean): Promise<void>
  ranRecently(ref: PluginReference): Promise<void>
}

/** Whether a plugin may run in a file, and if not, why. */
export type PluginPermission =
  | { ok: true }
  | { ok: false; reason: 'guest' | 'unknown' }
  | { ok: false; reason: 'approval'; canRequest: boolean }

/** Plugins that members have published to their organisations, and the approval of plugins there. */
export interface OrgPluginsRepository {
  /** Lists the organisation's own plugins. Without a connection, returns the list that was loaded last. */
  listPrivate(orgId: string): Promise<PrivatePlugin[]>
  bundle(pluginId: string, version: number): Promise<PluginBundle>
  /** Publishes a plugin. If one from the same folder was published before, this becomes its new version. */
  publish(
    orgId: string,
    bundle: PluginBundle,
    meta: { developmentPath?: string; name?: string; description?: string },
  ): Promise<PrivatePlugin>
  removePrivate(pluginId: string): Promise<void>
  /** Lists the plugins that admins have approved for all members. */
  approved(orgId: string, kind: ExtensionKind): Promise<PluginApproval[]>
  allowed(fileKey: string, ref: PluginReference): Promise<PluginPermission>
  request(orgId: string, wish: PluginWish): Promise<PluginRequest>
  admin(
    orgId: string,
    kind: ExtensionKind,
  ): Promise<{ approved: PluginApproval[]; requests: PluginRequest[]; private: PrivatePlugin[] }>
  approve(orgId: string, input: ApprovalInput): Promise<void>
  unapprove(orgId: string, pluginId: string, workspaceId?: string, kind?: ExtensionKind): Promise<void>
  answer(orgId: string, requestId: string, answer: PluginAnswer): Promise<PluginRequest>
}
export type PluginsRepository = PersonalPluginsRepository & OrgPluginsRepository
export type PluginsEvent = { what: 'local' } | { what: 'org'; orgId: string }
