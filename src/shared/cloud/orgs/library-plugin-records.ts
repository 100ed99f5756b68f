/**
 * Records of the libraries and plugins that an organisation provides to its people. Times are in ms since
 * 1970.
 */
import type { LibraryEditorType, PersonRef } from './records.ts'

export interface LibraryCollection {
  collectionKey: string
  name: string
  /** The collection's modes. The first one is the default. */
  modes: { id: string; name: string }[]
}

export interface Library {
  key: string
  name: string
  teamId: string
  scope: 'team' | 'org'
  status: string
  latestVersion: number
  lastPublishedAt: number
  counts: { components: number; styles: number; variables: number }
  collections: LibraryCollection[]
  insertsLastWeek: number
}

export interface LibraryScope {
  type: 'org' | 'workspace' | 'team'
  id: string
}

export interface LibrarySetting {
  scope: LibraryScope
  scopeName: string
  approved: boolean
  /**
   * Whether the library is enabled by default in each type of file. With null, the setting of the team's workspace or
   * of the organisation applies.
   */
  defaults: Record<LibraryEditorType, boolean | null>
  defaultModes: { collectionKey: string; modeId: string }[]
  updatedAt: number
  updatedBy: PersonRef | null
}

export interface LibrarySummary extends Omit<Library, 'collections'> {
  orgId: string
  teamName: string | null
  workspaceId: string | null
  thumbnailUrl: string | null
  approved: { org: boolean; workspaceIds: string[] }
  defaultIn: { org: LibraryEditorType[]; workspaceIds: string[]; teamIds: string[] }
}

export interface LibraryInfo extends LibrarySummary {
  collections: LibraryCollection[]
  settings: LibrarySetting[]
  canManage: { org: boolean; workspaceIds: string[]; teamIds: string[] }
}

export interface LibraryQuery {
  text?: string
  workspaceId?: string
  teamId?: string
  approved?: boolean
  enabledByDefault?: boolean
}

export interface LibrarySettingInput {
  scope: LibraryScope
  approved?: boolean
  defaults?: Partial<LibrarySetting['defaults']>
  defaultModes?: { collectionKey: string; modeId: string | null }[]
}

export type ExtensionKind = 'plugin' | 'widget'

export interface ExtensionManifest {
  name: string
  id: string
  editorType?: string[]
  permissions?: string[]
  networkAccess?: { allowedDomains: string[]; reasoning?: string }
  capabilities?: string[]
}

export interface PluginApproval {
  orgId: string
  pluginId: string
  kind: ExtensionKind
  name: string
  scope: { type: 'org' } | { type: 'workspace'; id: string }
  addedBy: string
  addedAt: number
}
/** Where a plugin is approved: in the whole organisation or only in some workspaces. */
export type ApprovalScope = { type: 'org' } | { type: 'workspace'; ids: string[] }

export interface PluginRequest {
  id: string
  orgId: string
  pluginId: string
  kind: ExtensionKind
  name: string
  manifest: ExtensionManifest | null
  requestedBy: { id: string; email: string; name: string | null }
  workspaceId: string | null
  reason: string
  state: 'pending' | 'approved' | 'declined'
  declineReason: string
  createdAt: number
  answeredAt: number | null
}

export interface PrivatePlugin {
  id: string
  orgId: string
  kind: ExtensionKind
  name: string
  description: string
  manifest: ExtensionManifest
  version: number
  publishedBy: { id: string; name: string | null }
  createdAt: number
  updatedAt: number
  canManage: boolean
}
