/**
 * All groups of requests that the store handles. Each entry names the interface, the type of its events, and for each
 * method whether the request may be repeated. The store, its clients and the pages use this table. To add a group,
 * write its interface, add an entry here and implement it in `src/store`.
 */
import type { NotificationEvent } from '../notifications/records.ts'
import type { AiRepository } from './ai.ts'
import type { AnalyticsRepository } from './analytics.ts'
import type { BranchEvent, BranchesRepository } from './branches.ts'
import type { BrandsRepository } from './brands.ts'
import type { ChatsRepository } from './chats.ts'
import type { CommentsEvent, CommentsRepository } from './comments.ts'
import type { DraftsEvent, DraftsRepository } from './drafts.ts'
import { AGAIN, type Family, family, ONCE } from './family.ts'
import type { LibraryEvent } from './libraries.ts'
import type { MultiplayerEvent, MultiplayerRepository } from './multiplayer.ts'
import type { NotificationsRepository } from './notifications.ts'
import { ORG_FAMILIES } from './org-families.ts'
import type { PluginsEvent, PluginsRepository } from './plugins.ts'
import type { PreviewsRepository } from './previews.ts'
import type { WorkspaceEvent } from './records.ts'
import type {
  BlobsRepository,
  DevModeEvent,
  DevModeRepository,
  FilesRepository,
  LibrariesRepository,
  ProcessRepository,
  WorkspaceRepository,
} from './repositories.ts'
import type { SearchRepository } from './search.ts'

const FAMILIES = {
  ...ORG_FAMILIES,
  files: family<FilesRepository>({
    open: ONCE,
    subscribe: ONCE,
    unsubscribe: ONCE,
    close: ONCE,
    reattach: ONCE,
    append: ONCE,
    saveSnapshot: ONCE,
    flush: AGAIN,
    setUiState: AGAIN,
    setUndoHistory: ONCE,
    saveThumbnail: AGAIN,
    listVersions: AGAIN,
    createVersion: ONCE,
    updateVersion: ONCE,
    openVersion: ONCE,
    duplicateVersion: ONCE,
    restoreDiff: AGAIN,
    importLocalCopy: ONCE,
    importFigBytes: ONCE,
    exportLocalCopy: ONCE,
    needsPlainDocument: AGAIN,
    givePlainDocument: AGAIN,
    details: ONCE,
    missingImages: ONCE,
    exportFigBytes: ONCE,
  }),
  workspace: family<WorkspaceRepository, WorkspaceEvent>({
    getWorkspace: AGAIN,
    getPrefs: AGAIN,
    listFolders: AGAIN,
    listFiles: AGAIN,
    getFile: AGAIN,
    recordViewed: AGAIN,
    createFile: ONCE,
    duplicateFile: ONCE,
    renameFile: ONCE,
    moveFiles: ONCE,
    setEditorType: ONCE,
    setStarred: ONCE,
    trash: ONCE,
    restore: ONCE,
    emptyTrash: ONCE,
    deleteForever: ONCE,
    removeFromRecents: ONCE,
    folderContents: AGAIN,
    createFolder: ONCE,
    updateFolder: ONCE,
    updateWorkspace: ONCE,
    setBrowsePrefs: ONCE,
  }),
  blobs: family<BlobsRepository, { arrived: string[] }>({
    put: AGAIN,
    has: AGAIN,
    get: AGAIN,
  }),
  store: family<ProcessRepository>({
    info: AGAIN,
    flushAll: AGAIN,
    shutdown: ONCE,
  }),
  libraries: family<LibrariesRepository, LibraryEvent>({
    listAvailable: AGAIN,
    getRecord: AGAIN,
    getVersion: AGAIN,
    previewPublish: AGAIN,
    publish: ONCE,
    unpublish: ONCE,
    setEnabled: ONCE,
    getPayloads: AGAIN,
    diff: AGAIN,
  }),
  analytics: family<AnalyticsRepository>({
    record: ONCE,
    orgOverview: AGAIN,
    overview: AGAIN,
    actions: AGAIN,
    usage: AGAIN,
    modes: AGAIN,
    csv: AGAIN,
  }),
  search: family<SearchRepository>({
    upsert: ONCE,
    remove: ONCE,
    versions: ONCE,
    query: ONCE,
    thumb: ONCE,
    stats: ONCE,
    clear: ONCE,
  }),
  cloud: family<DraftsRepository, DraftsEvent>({
    status: AGAIN,
    refresh: AGAIN,
    cacheInfo: AGAIN,
    setCacheLimit: ONCE,
    clearCache: AGAIN,
    bringAll: AGAIN,
  }),
  multiplayer: family<MultiplayerRepository, MultiplayerEvent>({
    setSession: ONCE,
    owners: AGAIN,
    status: AGAIN,
    fileState: AGAIN,
    share: ONCE,
    listRemote: AGAIN,
    openShared: ONCE,
    takeOpenIntent: ONCE,
    unlockFile: ONCE,
    setLinkPassword: ONCE,
    transferOwnership: ONCE,
    signal: ONCE,
    members: AGAIN,
    people: AGAIN,
    fileInfo: AGAIN,
    setViewersCanCopy: ONCE,
    requestEdit: ONCE,
    requests: ONCE,
    answerRequest: ONCE,
    setLinkAccess: ONCE,
    updateLink: ONCE,
    invite: ONCE,
    removeMember: ONCE,
    fileReport: ONCE,
    fileActivity: ONCE,
    exclusions: AGAIN,
    exclude: ONCE,
    include: ONCE,
    presence: ONCE,
    restRender: ONCE,
    restAnswer: ONCE,
    uploads: AGAIN,
    retryUpload: ONCE,
    cancelUpload: ONCE,
  }),
  previews: family<PreviewsRepository>({
    status: ONCE,
    list: ONCE,
    publish: ONCE,
    stop: ONCE,
    sweepExpired: ONCE,
    exportHtml: ONCE,
  }),
  chats: family<ChatsRepository>({
    list: AGAIN,
    save: AGAIN,
    remove: AGAIN,
    unusedAttachments: AGAIN,
    gone: AGAIN,
  }),
  comments: family<CommentsRepository, CommentsEvent>({
    list: AGAIN,
    add: ONCE,
    edit: ONCE,
    remove: ONCE,
    setResolved: ONCE,
    setRead: ONCE,
    react: ONCE,
    move: ONCE,
    mentionable: AGAIN,
  }),
  notifications: family<NotificationsRepository, NotificationEvent>({
    list: AGAIN,
    markRead: ONCE,
    prefs: AGAIN,
    setPrefs: ONCE,
    answer: ONCE,
  }),
  branches: family<BranchesRepository, BranchEvent>({
    create: ONCE,
    list: AGAIN,
    get: AGAIN,
    rename: ONCE,
    archive: ONCE,
    restore: ONCE,
    mainStatus: AGAIN,
    preview: ONCE,
    openSide: ONCE,
    applyUpdate: ONCE,
    merge: ONCE,
    requestReview: ONCE,
    answerReview: ONCE,
    withdrawReview: ONCE,
    closeReview: ONCE,
    undoMerge: ONCE,
  }),
  plugins: family<PluginsRepository, PluginsEvent>({
    local: AGAIN,
    setSaved: ONCE,
    ranRecently: ONCE,
    listPrivate: AGAIN,
    bundle: AGAIN,
    publish: ONCE,
    removePrivate: ONCE,
    approved: AGAIN,
    allowed: AGAIN,
    request: ONCE,
    admin: AGAIN,
    approve: ONCE,
    unapprove: ONCE,
    answer: ONCE,
  }),
  devMode: family<DevModeRepository, DevModeEvent>({
    devResources: ONCE,
    addDevResource: ONCE,
    editDevResource: ONCE,
    removeDevResource: ONCE,
    codeConnect: ONCE,
    setCodeConnect: ONCE,
    removeCodeConnect: ONCE,
    reportStatus: ONCE,
    viewed: ONCE,
    setStatusNotifications: ONCE,
    prototypeMembers: ONCE,
    invitePrototype: ONCE,
    removePrototype: ONCE,
  }),
  ai: family<AiRepository, 'skills'>({
    record: ONCE,
    balance: AGAIN,
    history: AGAIN,
    skills: AGAIN,
    saveSkill: ONCE,
    removeSkill: AGAIN,
    defaultSkillsOff: AGAIN,
    setDefaultSkillOn: AGAIN,
  }),
  brands: family<BrandsRepository, string>({
    list: AGAIN,
    get: AGAIN,
    find: AGAIN,
    saveBrand: ONCE,
    removeBrand: AGAIN,
    saveProduct: ONCE,
    removeProduct: AGAIN,
    addImage: ONCE,
    removeImage: AGAIN,
    image: AGAIN,
  }),
}

export type RepositoryName = keyof typeof FAMILIES
export const FAMILY_NAMES = Object.keys(FAMILIES) as RepositoryName[]
type TypesOf<N extends RepositoryName> =
  NonNullable<(typeof FAMILIES)[N]['of']> extends () => infer T ? T : never
type RepositoryOf<N extends RepositoryName> = TypesOf<N> extends { repository: infer R } ? R : never
/** The type of the events that a group sends to its listeners, or `never` if it has none. */
export type EventOf<N extends RepositoryName> = TypesOf<N> extends { event: infer E } ? E : never

/** All repositories, with the methods that callers see. */
export type StoreRepositories = { [N in RepositoryName]: RepositoryOf<N> }
export type MethodOf<N extends RepositoryName> = keyof StoreRepositories[N] & string
export type StoreMethod = { [N in RepositoryName]: `${N}.${MethodOf<N>}` }[RepositoryName]

/** What opened a connection to the store: the main process, or the page of the home screen or an editor. */
export type StoreRole = 'main' | 'home' | 'editor'

/** Methods that only the main process may call, since they access files outside the store or the user's session. */
const MAIN_ONLY: ReadonlySet<string> = new Set<StoreMethod>([
  'files.importLocalCopy',
  'files.exportLocalCopy',
  'previews.exportHtml',
  'multiplayer.setSession',
  'multiplayer.owners',
])

/**
 * Methods that open or create a document. If the application requires a login, these requests wait until it is known
 * whether the user is logged in, and fail if not.
 */
export const SESSION_METHODS: ReadonlySet<string> = new Set<StoreMethod>([
  'workspace.createFile',
  'workspace.duplicateFile',
  'files.open',
  'files.openVersion',
  'files.duplicateVersion',
  'files.importLocalCopy',
  'files.importFigBytes',
  'projects.createFile',
  'orgs.createDraft',
  'multiplayer.openShared',
  'branches.create',
  'branches.openSide',
])

const METHODS: ReadonlyMap<string, string> = new Map(
  Object.entries(FAMILIES).flatMap(([name, { methods }]: [string, Family]) =>
    Object.entries(methods).map(([method, repeat]) => [`${name}.${method}`, repeat] as const),
  ),
)

export const isKnownMethod = (method: string): boolean => METHODS.has(method)
export const isRepeatable = (method: string): boolean => METHODS.get(method) === AGAIN
export const methodsOf = (name: RepositoryName): string[] => Object.keys(FAMILIES[name].methods)

export function roleMayCall(role: StoreRole, method: string): boolean {
  return role === 'main' || !(MAIN_ONLY.has(method) || method.startsWith('store.'))
}
