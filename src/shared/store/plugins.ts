import type { ApprovalInput, PluginAnswer, PluginWish } from '../cloud/orgs/plugins.ts'
import type {
  ExtensionKind,
  PluginApproval,
  PluginRequest,
  PrivatePlugin,
} from '../cloud/orgs/shelf-records.ts'
import type { PluginBundle } from '../plugins/manifest.ts'
import type { PersonalLists, PluginRef } from '../plugins/ref.ts'

/** The plugins that somebody saved and ran lately. */
export interface PersonalPluginsRepository {
  local(): Promise<PersonalLists>
  setSaved(ref: PluginRef, saved: boolean): Promise<void>
  ranRecently(ref: PluginRef): Promise<void>
}

/** Whether a plugin may run in a file. */
export type PluginPermission =
  | { ok: true }
  | { ok: false; reason: 'guest' | 'unknown' }
  | { ok: false; reason: 'approval'; canRequest: boolean }

/** Plugins that people published to their organisations, and what may run there. */
export interface OrgPluginsRepository {
  /** Offline, those that were read last. */
  listPrivate(orgId: string): Promise<PrivatePlugin[]>
  bundle(pluginId: string, version: number): Promise<PluginBundle>
  /** A new version of what was published from the same place before, else a new plugin. */
  publish(
    orgId: string,
    bundle: PluginBundle,
    meta: { developmentPath?: string; name?: string; description?: string },
  ): Promise<PrivatePlugin>
  removePrivate(pluginId: string): Promise<void>
  /** What admins approved, for everybody to see. */
  approved(orgId: string, kind: ExtensionKind): Promise<PluginApproval[]>
  allowed(fileKey: string, ref: PluginRef): Promise<PluginPermission>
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
