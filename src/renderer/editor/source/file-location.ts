/*
 * Keeps an open file's metadata, name and location current, and offers the operations on that
 * file. Workspace events enter through #follow, which replaces the stored metadata, tells two
 * groups of listeners and loads the project name again when the project changes. The location is
 * not stored: it is worked out on demand from the metadata, a branch's main file and the folder
 * and project names loaded so far. Names that arrive late are therefore followed by another
 * report. The watch starts in the constructor and lasts until a subclass calls stopWatching.
 */
import {
  type EditorType,
  type FileMeta,
  type FileUi,
  organisationSpaceOf,
  type StoreClient,
  type WorkspaceEvent,
} from '../../../shared/store/index.ts'
import { createDevModeAccess } from './dev-mode.ts'
import type {
  DevModeAccess,
  FileNameAndLocation,
  FileOperations,
  LibraryAccess,
  PreviewOperations,
} from './document-source.ts'
import { createLibraryAccess } from './libraries.ts'
import { Listeners } from './listeners.ts'

type NamedItem = { id: string; name: string }

/** Maximum depth of project folders that are listed below a team. */
const MAX_FOLDER_DEPTH = 10
const DRAFTS = 'Drafts'

/**
 * The name and location of an open file, and the operations on the file. Other pages and the service can change the
 * name and location at any time.
 */
export class FileLocation {
  readonly fileKey: string
  readonly fileOps: FileOperations
  readonly previews: PreviewOperations
  readonly libraries: LibraryAccess
  readonly devMode: DevModeAccess
  readonly plugins: StoreClient['plugins']

  /**
   * Replaced by a new object on a change and not edited in place, because #follow compares object
   * identity to see whether anything changed.
   */
  #meta: FileMeta
  #trashed = false
  #deleted = false
  readonly #folderNames: Map<string, string>
  /** The organisation's project that contains the file, once its name is loaded. */
  #orgFolder: { projectId: string; name: string } | null = null
  /** For a branch: the metadata of its main file, once it is loaded. */
  #mainMeta: FileMeta | null = null
  readonly #metaListeners = new Listeners<FileNameAndLocation>()
  readonly #fileMeta = new Listeners<FileMeta>()
  readonly #endWatch: () => void

  constructor(
    protected readonly store: StoreClient,
    meta: FileMeta,
    folders: readonly NamedItem[],
    main: FileMeta | null = null,
  ) {
    this.fileKey = meta.fileKey
    this.#meta = meta
    this.#mainMeta = main
    this.#folderNames = new Map(folders.map(({ id, name }) => [id, name]))
    this.fileOps = this.#createOperations()
    this.previews = this.#createPreviewOperations()
    this.libraries = createLibraryAccess(store, this)
    this.devMode = createDevModeAccess(store, this.fileKey)
    this.plugins = store.plugins
    this.#endWatch = store.workspace.watch((event) => this.#follow(event))
    // Not awaited, so the constructor can finish at once. Until the name has arrived, the location
    // of a file in a project is an empty string.
    void this.#readOrgFolder()
  }

  get meta(): FileMeta {
    return this.#meta
  }

  get fileName(): string {
    return this.#meta.name
  }

  get editorType(): EditorType {
    return this.#meta.editorType === 'buzz' ? 'buzz' : 'design'
  }

  get hasThumbnail(): boolean {
    return this.#meta.thumbnail != null
  }

  get location(): string {
    const { space, folderId } = this.place
    // The project ID is compared because #orgFolder can still hold the previous project after a
    // move. An empty string then stands for a name that isn't known yet, so the header doesn't
    // show a wrong project.
    if (space?.projectId) return this.#orgFolder?.projectId === space.projectId ? this.#orgFolder.name : ''
    // An organisation file outside any project ends up as Drafts, as does a file without a folder
    // or with a folder whose name isn't known.
    return (!space && folderId && this.#folderNames.get(folderId)) || DRAFTS
  }

  fileSpace(): { orgId: string; teamId: string | null } | null {
    const space = organisationSpaceOf(this.#meta, this.#mainMeta)
    return space ? { orgId: space.orgId, teamId: space.teamId } : null
  }

  async orgName(orgId: string): Promise<string | null> {
    const orgs = await this.#orgs()
    return orgs.find((org) => org.id === orgId)?.name ?? null
  }

  onMetaChanged(listener: (meta: FileNameAndLocation) => void): () => void {
    return this.#metaListeners.add(listener)
  }

  /** Calls the listener whenever any metadata of the file changes. */
  onFileMeta(listener: (meta: FileMeta) => void): () => void {
    return this.#fileMeta.add(listener)
  }

  async rename(name: string): Promise<void> {
    const renamed = await this.store.workspace.renameFile(this.fileKey, name)
    // While the call was under way, the watch may already have applied the new name and reported
    // it. Comparing with the current name avoids a second report.
    if (renamed.name === this.#meta.name) return
    this.#meta = { ...this.#meta, name: renamed.name }
    this.#reportChange()
  }

  /** Stops listening to changes of the workspace. */
  protected stopWatching(): void {
    this.#endWatch()
  }

  /**
   * The file that this one has its layers and assets from. For a branch, this is the main file, of which it is a copy.
   * For all other files, it is the file itself.
   */
  get origin(): FileMeta {
    const main = this.#mainMeta
    // The key is compared because the metadata can name another main file than the one loaded.
    // Until the right one is loaded, the branch stands in for its own main file.
    return main && main.fileKey === this.#meta.branch?.mainFileKey ? main : this.#meta
  }

  /** The file whose location counts as the location of this one. A branch is always where its main file is. */
  get place(): FileMeta {
    return this.#meta.space ? this.#meta : this.origin
  }

  #orgs(): Promise<{ id: string; name: string; role?: string }[]> {
    return this.store.orgs.list().catch(() => [])
  }

  #reportChange() {
    this.#metaListeners.emit({
      fileName: this.fileName,
      location: this.location,
      folderId: this.#meta.folderId,
      trashed: this.#trashed,
      deleted: this.#deleted,
    })
  }

  #follow(event: WorkspaceEvent) {
    // Both values must be read before the event is applied, because place is derived from the
    // metadata that the event may replace.
    const before = this.#meta
    const projectBefore = this.place.space?.projectId
    const changed = this.#applyToMeta(event)
    const isOfMain = event.type === 'file.updated' && event.file.fileKey === this.#mainMeta?.fileKey
    // Updated before the listeners run, because they can read origin and place, which depend on
    // it.
    if (isOfMain) this.#mainMeta = { ...event.file }
    if (this.#meta !== before || isOfMain) this.#fileMeta.emit(this.#meta)
    if (changed) this.#reportChange()
    if (this.place.space?.projectId !== projectBefore) void this.#readOrgFolder()
  }

  /** Updates the metadata after an event. Returns whether something has changed that the header shows. */
  #applyToMeta(event: WorkspaceEvent): boolean {
    const meta = this.#meta
    switch (event.type) {
      case 'folder.created':
      case 'folder.updated':
      case 'folder.restored': {
        const { id, name } = event.folder
        // Returning early for an unchanged name keeps repeated folder events from causing reports.
        // A new name is stored even for other folders, as the file may move there later.
        if (this.#folderNames.get(id) === name) return false
        this.#folderNames.set(id, name)
        return id === this.place.folderId
      }
      case 'file.updated':
      case 'file.restored': {
        if (event.file.fileKey !== this.fileKey) return false
        this.#meta = { ...event.file }
        const restored = event.type === 'file.restored' && this.#trashed
        if (event.type === 'file.restored') this.#trashed = false
        return restored || event.file.name !== meta.name || event.file.folderId !== meta.folderId
      }
      case 'file.renamed':
        if (event.fileKey !== this.fileKey || event.name === meta.name) return false
        this.#meta = { ...meta, name: event.name }
        return true
      case 'file.moved': {
        const { fileKey, folderId } = event
        if (fileKey !== this.fileKey) return false
        this.#meta = { ...meta, folderId }
        // A folder with an unknown name would show up as Drafts for a moment. So the report is
        // left to #readFolders, which sends it after it has asked for the names.
        if (!folderId || this.#folderNames.has(folderId)) return true
        void this.#readFolders()
        return false
      }
      case 'file.trashed': {
        if (event.fileKey !== this.fileKey || this.#trashed) return false
        this.#trashed = true
        return true
      }
      case 'file.deleted':
        if (event.fileKey !== this.fileKey) return false
        this.#deleted = true
        return true
      default:
        return false
    }
  }

  async #readFolders() {
    const folders = await this.store.workspace.listFolders().catch(() => null)
    for (const { id, name } of folders ?? []) this.#folderNames.set(id, name)
    // Runs even if the list couldn't be read, because the move that led here hasn't been reported
    // yet.
    this.#reportChange()
  }

  async #readOrgFolder(): Promise<void> {
    const main = this.#meta.branch?.mainFileKey
    // First stage, for a branch without a space of its own: its place is known only after the main
    // file was read. After that, the call starts over, skips this block and looks up the project.
    if (main && !this.#meta.space && this.#mainMeta?.fileKey !== main) {
      const read = await this.store.workspace.getFile(main).catch(() => null)
      // Stop if the file now has another main file. Also stop if the main file couldn't be read, because the call below
      // would request it again without end.
      if (read?.fileKey !== main || this.#meta.branch?.mainFileKey !== main) return
      this.#mainMeta = read
      this.#reportChange()
      return this.#readOrgFolder()
    }
    const projectId = this.place.space?.projectId
    if (!projectId || this.#orgFolder?.projectId === projectId) return
    const project = await this.store.projects.get(projectId).catch(() => null)
    // The file may have moved during the request, and then the name belongs to a project that it
    // has left.
    if (!project || this.place.space?.projectId !== projectId) return
    this.#orgFolder = { projectId, name: project.name }
    this.#reportChange()
  }

  #createOperations(): FileOperations {
    const { fileKey } = this
    const { workspace, files, projects } = this.store
    const named = (meta: FileMeta) => ({ fileKey: meta.fileKey, name: meta.name })
    return {
      fileKey,
      duplicate: async () => named(await workspace.duplicateFile(fileKey)),
      folders: async () => {
        // Read when the function is called and not once up front, because an event can replace the
        // metadata, including the space.
        const { space } = this.#meta
        const folders = space
          ? await listOrgProjects(this.store, space.orgId)
          : (await workspace.listFolders()).filter((folder) => !folder.trashedAt)
        return [{ id: null, name: DRAFTS }, ...folders.map(({ id, name }) => ({ id, name }))]
      },
      newFolder: (name) => workspace.createFolder({ name }),
      moveTo: (folderId) => {
        const { space } = this.#meta
        return space
          ? projects.moveFiles([space.key], { projectId: folderId })
          : workspace.moveFiles([fileKey], folderId)
      },
      branch: async (name) => {
        const copy = await workspace.duplicateFile(fileKey)
        return named(await workspace.renameFile(copy.fileKey, `${this.fileName} / ${name}`))
      },
      duplicateAs: async (options) => named(await workspace.duplicateFile(fileKey, options)),
      setEditorType: async (editorType) => {
        const changed = await workspace.setEditorType(fileKey, editorType)
        // Takes over just the editor type, because events may have updated the other fields during
        // the call.
        this.#meta = { ...this.#meta, editorType: changed.editorType }
      },
      canChangeKind: () => !this.#meta.space && !this.#meta.branch,
      setUiStateOf: (key: string, patch: Partial<FileUi>) => files.setUiState(key, patch),
    }
  }

  #createPreviewOperations(): PreviewOperations {
    const { fileKey } = this
    const { previews } = this.store
    return {
      fileKey,
      status: () => previews.status(),
      list: () => previews.list(fileKey),
      publish: (snapshot, options) => previews.publish(fileKey, { snapshot, options }),
      stop: (previewId) => previews.stop(previewId),
    }
  }
}

/**
 * Returns an organisation's projects to which the user can add files. Every project comes before the projects inside
 * it.
 */
async function listOrgProjects(store: StoreClient, orgId: string): Promise<NamedItem[]> {
  const orgs = await store.orgs.list().catch(() => [])
  const admin = orgs.some((org) => org.id === orgId && org.role === 'admin')
  const folders: NamedItem[] = []
  const walk = async (
    teamId: string,
    parentId: string | null,
    path: string,
    depth: number,
  ): Promise<void> => {
    // The top projects of a team are at depth 1, so projects down to level 10 are listed.
    if (depth > MAX_FOLDER_DEPTH) return
    const projects = await store.projects.list(teamId, parentId).catch(() => [])
    for (const project of projects) {
      if (project.trashedAt) continue
      const name = `${path} / ${project.name}`
      // A project that the user can't edit is left out, but its inner projects are still visited.
      // The path shows where they are: project 'Icons' in 'Web' of team 'Design' is called 'Design
      // / Web / Icons'.
      if (admin || project.me === 'editor') folders.push({ id: project.id, name })
      if (project.folderCount) await walk(teamId, project.id, name, depth + 1)
    }
  }
  for (const team of await store.teams.list(orgId, 'mine')) await walk(team.id, null, team.name, 1)
  return folders
}
