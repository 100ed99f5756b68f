/**
 * All groups of requests that the store handles. Each entry names the interface, the type of its events, and for each
 * method whether the request may be repeated. The store, its clients and the pages use this table. To add a group,
 * write its interface, add an entry here and implement it in `src/store`.
 */
import type { NotificationEvent } from '../notifications/notification-types.ts'
import type { AiRepository } from './ai.ts'
import type { AnalyticsRepository } from './analytics.ts'
import type { BranchEvent, BranchesRepository } from './branches.ts'
import type { BrandsRepository } from './brands.ts'
import type { ChatsRepository } from './chats.ts'
import type { CommentsEvent, CommentsRepository } from './comments.ts'
import type { DraftsEvent, DraftsRepository } from './drafts.ts'
import { type Family, family, NOT_REPEATABLE, REPEATABLE } from './family.ts'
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

/**
 * There is deliberately no type annotation here: with `Record<string, Family>`, the names of the
 * groups would be lost and the types derived below would accept any string. Each `family` call
 * requires a mark for every method of its interface, so the compiler reports a method that is
 * missing here or that the interface doesn't have. At run time an entry holds only these marks.
 * The groups of `ORG_FAMILIES` are spread first, so an entry below with the same name would
 * replace one of them.
 */
const FAMILIES = {
  ...ORG_FAMILIES,
  files: family<FilesRepository>({
    open: NOT_REPEATABLE,
    subscribe: NOT_REPEATABLE,
    unsubscribe: NOT_REPEATABLE,
    close: NOT_REPEATABLE,
    reattach: NOT_REPEATABLE,
    append: NOT_REPEATABLE,
    saveSnapshot: NOT_REPEATABLE,
    flush: REPEATABLE,
    setUiState: REPEATABLE,
    setUndoHistory: NOT_REPEATABLE,
    saveThumbnail: REPEATABLE,
    listVersions: REPEATABLE,
    createVersion: NOT_REPEATABLE,
    updateVersion: NOT_REPEATABLE,
    openVersion: NOT_REPEATABLE,
    duplicateVersion: NOT_REPEATABLE,
    restoreDiff: REPEATABLE,
    importLocalCopy: NOT_REPEATABLE,
    importFigBytes: NOT_REPEATABLE,
    exportLocalCopy: NOT_REPEATABLE,
    needsPlainDocument: REPEATABLE,
    givePlainDocument: REPEATABLE,
    details: NOT_REPEATABLE,
    missingImages: NOT_REPEATABLE,
    exportFigBytes: NOT_REPEATABLE,
  }),
  workspace: family<WorkspaceRepository, WorkspaceEvent>({
    getWorkspace: REPEATABLE,
    getPrefs: REPEATABLE,
    listFolders: REPEATABLE,
    listFiles: REPEATABLE,
    getFile: REPEATABLE,
    recordViewed: REPEATABLE,
    createFile: NOT_REPEATABLE,
    duplicateFile: NOT_REPEATABLE,
    renameFile: NOT_REPEATABLE,
    moveFiles: NOT_REPEATABLE,
    setEditorType: NOT_REPEATABLE,
    setStarred: NOT_REPEATABLE,
    trash: NOT_REPEATABLE,
    restore: NOT_REPEATABLE,
    emptyTrash: NOT_REPEATABLE,
    deleteForever: NOT_REPEATABLE,
    removeFromRecents: NOT_REPEATABLE,
    folderContents: REPEATABLE,
    createFolder: NOT_REPEATABLE,
    updateFolder: NOT_REPEATABLE,
    updateWorkspace: NOT_REPEATABLE,
    setBrowsePrefs: NOT_REPEATABLE,
  }),
  blobs: family<BlobsRepository, { arrived: string[] }>({
    put: REPEATABLE,
    has: REPEATABLE,
    get: REPEATABLE,
  }),
  store: family<ProcessRepository>({
    info: REPEATABLE,
    flushAll: REPEATABLE,
    shutdown: NOT_REPEATABLE,
  }),
  libraries: family<LibrariesRepository, LibraryEvent>({
    listAvailable: REPEATABLE,
    getRecord: REPEATABLE,
    getVersion: REPEATABLE,
    previewPublish: REPEATABLE,
    publish: NOT_REPEATABLE,
    unpublish: NOT_REPEATABLE,
    setEnabled: NOT_REPEATABLE,
    getPayloads: REPEATABLE,
    diff: REPEATABLE,
  }),
  analytics: family<AnalyticsRepository>({
    record: NOT_REPEATABLE,
    orgOverview: REPEATABLE,
    overview: REPEATABLE,
    actions: REPEATABLE,
    usage: REPEATABLE,
    modes: REPEATABLE,
    csv: REPEATABLE,
  }),
  search: family<SearchRepository>({
    upsert: NOT_REPEATABLE,
    remove: NOT_REPEATABLE,
    versions: NOT_REPEATABLE,
    query: NOT_REPEATABLE,
    thumb: NOT_REPEATABLE,
    stats: NOT_REPEATABLE,
    clear: NOT_REPEATABLE,
  }),
  cloud: family<DraftsRepository, DraftsEvent>({
    status: REPEATABLE,
    refresh: REPEATABLE,
    cacheInfo: REPEATABLE,
    setCacheLimit: NOT_REPEATABLE,
    clearCache: REPEATABLE,
    bringAll: REPEATABLE,
  }),
  multiplayer: family<MultiplayerRepository, MultiplayerEvent>({
    setSession: NOT_REPEATABLE,
    owners: REPEATABLE,
    status: REPEATABLE,
    fileState: REPEATABLE,
    share: NOT_REPEATABLE,
    listRemote: REPEATABLE,
    openShared: NOT_REPEATABLE,
    takeOpenIntent: NOT_REPEATABLE,
    unlockFile: NOT_REPEATABLE,
    setLinkPassword: NOT_REPEATABLE,
    transferOwnership: NOT_REPEATABLE,
    signal: NOT_REPEATABLE,
    members: REPEATABLE,
    people: REPEATABLE,
    fileInfo: REPEATABLE,
    setViewersCanCopy: NOT_REPEATABLE,
    requestEdit: NOT_REPEATABLE,
    requests: NOT_REPEATABLE,
    answerRequest: NOT_REPEATABLE,
    setLinkAccess: NOT_REPEATABLE,
    updateLink: NOT_REPEATABLE,
    invite: NOT_REPEATABLE,
    removeMember: NOT_REPEATABLE,
    fileReport: NOT_REPEATABLE,
    fileActivity: NOT_REPEATABLE,
    exclusions: REPEATABLE,
    exclude: NOT_REPEATABLE,
    include: NOT_REPEATABLE,
    presence: NOT_REPEATABLE,
    restRender: NOT_REPEATABLE,
    restAnswer: NOT_REPEATABLE,
    uploads: REPEATABLE,
    retryUpload: NOT_REPEATABLE,
    cancelUpload: NOT_REPEATABLE,
  }),
  previews: family<PreviewsRepository>({
    status: NOT_REPEATABLE,
    list: NOT_REPEATABLE,
    publish: NOT_REPEATABLE,
    stop: NOT_REPEATABLE,
    sweepExpired: NOT_REPEATABLE,
    exportHtml: NOT_REPEATABLE,
  }),
  chats: family<ChatsRepository>({
    list: REPEATABLE,
    save: REPEATABLE,
    remove: REPEATABLE,
    unusedAttachments: REPEATABLE,
    gone: REPEATABLE,
  }),
  comments: family<CommentsRepository, CommentsEvent>({
    list: REPEATABLE,
    add: NOT_REPEATABLE,
    edit: NOT_REPEATABLE,
    remove: NOT_REPEATABLE,
    setResolved: NOT_REPEATABLE,
    setRead: NOT_REPEATABLE,
    react: NOT_REPEATABLE,
    move: NOT_REPEATABLE,
    mentionable: REPEATABLE,
  }),
  notifications: family<NotificationsRepository, NotificationEvent>({
    list: REPEATABLE,
    markRead: NOT_REPEATABLE,
    prefs: REPEATABLE,
    setPrefs: NOT_REPEATABLE,
    answer: NOT_REPEATABLE,
  }),
  branches: family<BranchesRepository, BranchEvent>({
    create: NOT_REPEATABLE,
    list: REPEATABLE,
    get: REPEATABLE,
    rename: NOT_REPEATABLE,
    archive: NOT_REPEATABLE,
    restore: NOT_REPEATABLE,
    mainStatus: REPEATABLE,
    preview: NOT_REPEATABLE,
    openSide: NOT_REPEATABLE,
    applyUpdate: NOT_REPEATABLE,
    merge: NOT_REPEATABLE,
    requestReview: NOT_REPEATABLE,
    answerReview: NOT_REPEATABLE,
    withdrawReview: NOT_REPEATABLE,
    closeReview: NOT_REPEATABLE,
    undoMerge: NOT_REPEATABLE,
  }),
  plugins: family<PluginsRepository, PluginsEvent>({
    local: REPEATABLE,
    setSaved: NOT_REPEATABLE,
    ranRecently: NOT_REPEATABLE,
    listPrivate: REPEATABLE,
    bundle: REPEATABLE,
    publish: NOT_REPEATABLE,
    removePrivate: NOT_REPEATABLE,
    approved: REPEATABLE,
    allowed: REPEATABLE,
    request: NOT_REPEATABLE,
    admin: REPEATABLE,
    approve: NOT_REPEATABLE,
    unapprove: NOT_REPEATABLE,
    answer: NOT_REPEATABLE,
  }),
  devMode: family<DevModeRepository, DevModeEvent>({
    devResources: NOT_REPEATABLE,
    addDevResource: NOT_REPEATABLE,
    editDevResource: NOT_REPEATABLE,
    removeDevResource: NOT_REPEATABLE,
    codeConnect: NOT_REPEATABLE,
    setCodeConnect: NOT_REPEATABLE,
    removeCodeConnect: NOT_REPEATABLE,
    reportStatus: NOT_REPEATABLE,
    viewed: NOT_REPEATABLE,
    setStatusNotifications: NOT_REPEATABLE,
    prototypeMembers: NOT_REPEATABLE,
    invitePrototype: NOT_REPEATABLE,
    removePrototype: NOT_REPEATABLE,
  }),
  ai: family<AiRepository, 'skills'>({
    record: NOT_REPEATABLE,
    balance: REPEATABLE,
    history: REPEATABLE,
    skills: REPEATABLE,
    saveSkill: NOT_REPEATABLE,
    removeSkill: REPEATABLE,
    defaultSkillsOff: REPEATABLE,
    setDefaultSkillOn: REPEATABLE,
  }),
  brands: family<BrandsRepository, string>({
    list: REPEATABLE,
    get: REPEATABLE,
    find: REPEATABLE,
    saveBrand: NOT_REPEATABLE,
    removeBrand: REPEATABLE,
    saveProduct: NOT_REPEATABLE,
    removeProduct: REPEATABLE,
    addImage: NOT_REPEATABLE,
    removeImage: REPEATABLE,
    image: REPEATABLE,
  }),
}

/**
 * The union of all group names, including those from `ORG_FAMILIES`, such as `projects` and
 * `orgs`. It follows the table, so a new entry extends it without a change here.
 */
export type RepositoryName = keyof typeof FAMILIES
/**
 * The cast is needed because `Object.keys` is typed as returning `string[]`. The names from
 * `ORG_FAMILIES` come first, then the others in the order of the table.
 */
export const FAMILY_NAMES = Object.keys(FAMILIES) as RepositoryName[]
/**
 * Reads the two types that `family` attached to an entry. `of` is optional, so its type includes
 * undefined. `NonNullable` removes that, since otherwise the condition would fail and the result
 * would be `never` for every group. For `comments`, the result is `{ repository:
 * CommentsRepository; event: CommentsEvent }`.
 */
type TypesOf<N extends RepositoryName> =
  NonNullable<(typeof FAMILIES)[N]['of']> extends () => infer T ? T : never
/**
 * Picks the interface out of that pair. For `cloud` this gives `DraftsRepository`, so the name of
 * a group needn't match the name of its interface.
 */
type RepositoryOf<N extends RepositoryName> = TypesOf<N> extends { repository: infer R } ? R : never
/** The type of the events that a group sends to its listeners, or `never` if it has none. */
export type EventOf<N extends RepositoryName> = TypesOf<N> extends { event: infer E } ? E : never

/** All repositories, with the methods that callers see. */
export type StoreRepositories = { [N in RepositoryName]: RepositoryOf<N> }
/**
 * The intersection with `string` drops symbol and number keys, so that the result can be used in
 * the template type below.
 */
export type MethodOf<N extends RepositoryName> = keyof StoreRepositories[N] & string
/**
 * Every valid full name, such as `comments.add`. The mapped type first builds the names of each
 * group separately, and the index at the end joins them into one union. This keeps methods with
 * their own group: `comments.publish` is rejected although `libraries.publish` exists. The sets
 * below are created with this type, so a misspelt or renamed method in them is a compile error,
 * while their declared type still allows lookups with any string.
 */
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

/**
 * Flattens the table into one map from full name to mark, so `comments.add` leads to `once` and
 * `comments.list` to `again`. It is built once, when the module is loaded, and doesn't notice
 * later changes to `FAMILIES`. Because it is a map, names that objects inherit, such as
 * `toString`, aren't found by accident. `as const` keeps each pair a tuple, which the constructor
 * of `Map` requires.
 */
const METHODS: ReadonlyMap<string, string> = new Map(
  Object.entries(FAMILIES).flatMap(([name, { methods }]: [string, Family]) =>
    Object.entries(methods).map(([method, repeat]) => [`${name}.${method}`, repeat] as const),
  ),
)

/**
 * Only the exact full name matches: `files.open` is known, but `open` and `files` aren't. This
 * says nothing about who may call the method, which `roleMayCall` decides.
 */
export const isKnownMethod = (method: string): boolean => METHODS.has(method)
/**
 * An unknown method has no mark, so the result is false and it counts as a request that must not
 * be sent twice. The result is also false for `files.append`, which `FileSessions` sends again by
 * its own rules.
 */
export const isRepeatable = (method: string): boolean => METHODS.get(method) === REPEATABLE
/**
 * Returns the names without the group, in the order of the table: `blobs` gives `put`, `has` and
 * `get`. Put the group and a dot in front before passing them to the functions above.
 */
export const methodsOf = (name: RepositoryName): string[] => Object.keys(FAMILIES[name].methods)

/**
 * Decides by role alone. It doesn't check that the method exists, so a page gets true for an
 * unknown name such as `files.nothing`, and `isKnownMethod` has to be asked separately. It doesn't
 * consult `SESSION_METHODS` either.
 */
export function roleMayCall(role: StoreRole, method: string): boolean {
  // The main process may call everything. The home screen and the editor are treated alike: they
  // are refused the listed methods and the whole `store` group. For an editor, `files.open` gives
  // true, while `files.importLocalCopy` and `store.info` give false. Testing the prefix means that
  // a method added to the `store` group is closed to pages without being listed. The dot is part
  // of the prefix, so a group whose name merely begins with "store" wouldn't be affected.
  return role === 'main' || !(MAIN_ONLY.has(method) || method.startsWith('store.'))
}
