/*
 * Plays random actions against a real workspace store and a simple model of it, then compares the
 * two after every step. Each action calls the store and makes the same change in the model, so a
 * difference shows up right after the action that caused it. Both sides describe their lists as
 * rows of text in one shared format. File contents are costlier to read, so only files noted as
 * touched are opened and compared. Restarting closes the store and opens it again over the same
 * storage, while the model lives on.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { currentToast, dismissToast } from '../../src/renderer/design/overlay/toasts.ts'
import { FolderIndex } from '../../src/renderer/home/folders.ts'
import type { HomeTargets } from '../../src/renderer/home/items.ts'
import { filterDroppableItems, moveToFolder, moveToTrash } from '../../src/renderer/home/moves.ts'
import { NodeTable } from '../../src/shared/document/index.ts'
import { decodeMessage, encodeMessage, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import type { StoreRepositories } from '../../src/shared/store/index.ts'
import { createDevStore } from '../../src/store/page/dev-store.ts'
import { memoryStorage } from '../../src/store/page/storage.ts'
import { LocalStore } from '../../src/store/root.ts'
import { Fault, type PropertyTest } from './law.ts'

/** One action in Home. `which` and `where` (0 to 1) pick among the files and folders that exist at that time. */
interface Step {
  act: string
  which: number
  where: number
}

interface Case {
  /** Whether the workspace is stored on disk, as in the application, or in the memory of a page. */
  isOnDisk: boolean
  steps: Step[]
}

interface File {
  name: string
  /**
   * Null stands for Drafts, the place of files outside all folders.
   */
  folder: string | null
  isTrashed: boolean
  isStarred: boolean
  /**
   * Names of the frames drawn in the file. Other layers aren't tracked.
   */
  layers: string[]
  versions: { id: string; layers: string[] }[]
}
interface Folder {
  name: string
  parent: string | null
  /**
   * Set only on a folder that was itself moved to Trash. Folders and files inside it keep their
   * own flags and count as hidden through their ancestors.
   */
  isTrashed: boolean
}

interface OpenWorkspace {
  api: StoreRepositories
  end(): Promise<void>
}

/** Creates a workspace that can be closed and opened repeatedly, like an application that restarts. */
async function createTestWorkspace(
  isOnDisk: boolean,
): Promise<{ open(): Promise<OpenWorkspace>; end(): Promise<void> }> {
  if (!isOnDisk) {
    // Created outside `open`, so that a store opened later finds what the earlier one wrote.
    const storage = memoryStorage()
    return {
      async open() {
        const store = createDevStore({ storage, seed: false })
        await store.ready
        return { api: store.client as unknown as StoreRepositories, end: async () => store.close() }
      },
      end: async () => {},
    }
  }
  // Each case on disk gets its own new directory. `open` can run repeatedly on it, and only the
  // outer `end` deletes it.
  const workspaceDir = await mkdtemp(join(tmpdir(), 'home-'))
  return {
    async open() {
      const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
      return { api: store.api({}), end: () => store.shutdown() }
    },
    end: () => rm(workspaceDir, { recursive: true, force: true }),
  }
}

/** The expected state of the workspace: the folder, name and layers of each file. */
class ExpectedWorkspace {
  files = new Map<string, File>()
  folders = new Map<string, Folder>()

  /** Whether a folder or one of its ancestors is in Trash. */
  isFolderInTrash(id: string | null): boolean {
    // Every id must be in the map. Deleting a folder therefore has to delete its subfolders from
    // the map too, or this lookup fails for them.
    const folder = id === null ? null : this.folders.get(id)!
    return !!folder && (folder.isTrashed || this.isFolderInTrash(folder.parent))
  }
  /**
   * A folder counts as inside itself, so deleting `top` also matches `top`. Null, the top level,
   * is inside no folder.
   */
  isInsideFolder(id: string | null, top: string): boolean {
    return id !== null && (id === top || this.isInsideFolder(this.folders.get(id)!.parent, top))
  }
  readonly isShown = ({ folder, isTrashed }: File) => !isTrashed && !this.isFolderInTrash(folder)

  /** Returns the expected rows of Home's lists as text, for example 'file KEY NAME in Trash'. */
  describeExpectedLists(): string[] {
    const rows: string[] = []
    // Only the outermost folder in Trash gets a row. If A is in Trash and contains B, B has no
    // row, even if B was moved to Trash before A.
    for (const [id, { name, parent, isTrashed }] of this.folders)
      if (!this.isFolderInTrash(id)) rows.push(`folder ${id} ${name} in ${parent}`)
      else if (isTrashed && !this.isFolderInTrash(parent)) rows.push(`folder ${id} ${name} in Trash`)
    for (const [key, file] of this.files) {
      // A file with its own flag is listed in Trash wherever its folder is. A file that is hidden
      // only by its folder gets no row at all.
      if (file.isTrashed) rows.push(`file ${key} ${file.name} in Trash`)
      if (!this.isShown(file)) continue
      rows.push(`file ${key} ${file.name} in ${file.folder}`, `file ${key} found`)
      if (file.isStarred) rows.push(`file ${key} starred`)
    }
    for (const id of this.folders.keys()) {
      // Counts only files directly in the folder, not those in subfolders. A folder without shown
      // files has no row.
      const count = [...this.files.values()].filter((file) => file.folder === id && this.isShown(file)).length
      if (count) rows.push(`folder ${id} holds ${count}`)
    }
    return rows.sort()
  }
}

async function describeActualLists({ workspace }: StoreRepositories): Promise<string[]> {
  const listed = await workspace.listFolders()
  const folders = new FolderIndex(listed)
  const rows: string[] = []
  // Walks down from the top level, so a folder that can't be reached through its parents produces
  // no row and is reported as missing.
  const visit = (parent: string | null) => {
    for (const { id, name } of folders.children(parent)) {
      rows.push(`folder ${id} ${name} in ${parent}`)
      visit(id)
    }
  }
  visit(null)
  for (const { id, name } of folders.topLevelTrashedFolders()) rows.push(`folder ${id} ${name} in Trash`)
  // The rows must match the model's text exactly. Only places that start with "in " include the
  // file's name; "starred" and "found" rows have just the key.
  const list = async (place: Parameters<typeof workspace.listFiles>[0], where: string) => {
    for (const { fileKey, name } of await workspace.listFiles(place))
      rows.push(`file ${fileKey} ${where.startsWith('in ') ? `${name} ` : ''}${where}`)
  }
  await list({ in: 'drafts' }, 'in null')
  // Asks for folders in Trash as well. If the store still listed files there, their rows would
  // have no counterpart in the model.
  for (const { id } of listed) await list({ in: 'folder', folderId: id }, `in ${id}`)
  await list({ in: 'trash' }, 'in Trash')
  await list({ in: 'starred' }, 'starred')
  await list({ in: 'search', text: 'file' }, 'found')
  // The model has no counts for folders in Trash, so theirs are left out here.
  for (const [id, { count }] of Object.entries(await workspace.folderContents()))
    if (!folders.isTrashedOrMissing(id)) rows.push(`folder ${id} holds ${count}`)
  return rows.sort()
}

/**
 * Rebuilds the file's current state: first the snapshot, then the journal's messages in order on
 * top of it. The session stays open, and the caller must close it with the returned `sessionID`.
 */
async function openAndReadFrames({ files }: StoreRepositories, fileKey: string) {
  const { snapshot, journal, sessionID } = await files.open(fileKey, { mode: 'edit' })
  const table = NodeTable.fromMessage(decodeMessage(snapshot))
  for (const { message } of journal) table.apply(decodeMessage(message))
  const frames = [...table.nodes.values()].filter(
    ({ type, name }) => type === 'FRAME' && name !== 'Thumbnail',
  )
  return { sessionID, frames }
}

class HomeTester {
  /**
   * Actions must change this together with the store. It is not rebuilt when the workspace
   * restarts, which is how lost data is noticed.
   */
  expectedWorkspace = new ExpectedWorkspace()
  /** Keys of the files that changed since the last check. The next check compares the layers of only these files. */
  touched: string[] = []
  /**
   * One counter for files, folders, frames and versions, so a generated name is never used twice.
   * Erasing a frame by its name relies on that.
   */
  #made = 0

  constructor(public api: StoreRepositories) {}

  /**
   * `at` must be below 1. With three entries, 0.5 gives index 1 and 0.99 gives index 2. An empty
   * list gives undefined. It is an arrow function, like the helpers below, so that actions can
   * take it out of the object and still call it.
   */
  pick = <T>(list: Iterable<T>, at: number): T | undefined => {
    const all = [...list]
    return all[Math.floor(at * all.length)]
  }
  readonly visibleFiles = () =>
    [...this.expectedWorkspace.files]
      .filter(([, file]) => this.expectedWorkspace.isShown(file))
      .map(([key]) => key)
  readonly openFolders = () =>
    [...this.expectedWorkspace.folders.keys()].filter((id) => !this.expectedWorkspace.isFolderInTrash(id))
  /**
   * What a user can select in Trash: files with their own flag and the outermost folders, the same
   * choice as the model's "in Trash" rows.
   */
  readonly trash = (): HomeTargets => ({
    files: [...this.expectedWorkspace.files].filter(([, { isTrashed }]) => isTrashed).map(([key]) => key),
    folders: [...this.expectedWorkspace.folders]
      .filter(([, { isTrashed, parent }]) => isTrashed && !this.expectedWorkspace.isFolderInTrash(parent))
      .map(([id]) => id),
  })
  /** Picks a folder, or null for the top level in 3 of 10 cases. */
  readonly pickFolder = (where: number) =>
    where < 0.3 ? null : (this.pick(this.openFolders(), (where - 0.3) / 0.7) ?? null)
  /** Picks a few consecutive files and folders. */
  readonly pickItems = ({ files, folders }: HomeTargets, which: number, where: number): HomeTargets => {
    // `slice` stops at the end of the list, so fewer than `count` entries may come back. With 4
    // files, `from` 0.75 and `count` 3, only the last file is returned.
    const part = <T>(list: readonly T[], from: number, count: number) =>
      list.slice(Math.floor(from * list.length), Math.floor(from * list.length) + count)
    // Up to 0.4 `where` gives only files, from 0.8 only folders, and in between both. For `where`
    // 0.5 and `which` 0.75, it takes up to 3 files, starting at three quarters of the list, and up
    // to 2 folders, starting at the middle.
    return {
      files: where < 0.8 ? part(files, which, 1 + Math.floor(where * 4)) : [],
      folders: where > 0.4 ? part(folders, where, 1 + Math.floor(which * 2)) : [],
    }
  }
  readonly uniqueName = (what: string) => `${what} ${++this.#made}`
  readonly expectNewFile = (
    key: string,
    name: string,
    folder: string | null,
    layers: readonly string[] = [],
  ) => {
    // The layers are copied, because drawing appends to a file's array. A duplicate that shared
    // the array would gain the frames drawn in its original. Stars and versions aren't carried
    // over to a new file.
    const file = { name, folder, layers: [...layers], isTrashed: false, isStarred: false, versions: [] }
    this.expectedWorkspace.files.set(key, file)
    this.touched.push(key)
  }

  async editFile(key: string, change: (sessionID: number, frames: readonly NodeChange[]) => NodeChange[]) {
    // Each edit has its own session, which sends a single batch and is closed again. That is why
    // `batchSeq` can be fixed at 1.
    const { sessionID, frames } = await openAndReadFrames(this.api, key)
    const nodeChanges = change(sessionID, frames)
    const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
    await this.api.files.append(key, { sessionID, batchSeq: 1, kind: 'edit', message })
    await this.api.files.close(key, sessionID)
    this.touched.push(key)
  }

  /**
   * Moves files as Home's lists do. With `isUndone`, clicks "Undo" in the message that follows. Returns whether the
   * files stay moved.
   */
  async moveAndMaybeUndo(
    isUndone: boolean,
    move: (context: Parameters<typeof moveToFolder>[0]) => Promise<boolean>,
  ) {
    const { api, expectedWorkspace } = this
    // Calls to the workspace that haven't settled yet. The undo action gives no promise to wait
    // for, so its progress is followed through this set.
    const calls = new Set<Promise<unknown>>()
    const workspace = new Proxy(api.workspace, {
      get(all, name) {
        const call = all[name as 'trash'] as unknown
        if (typeof call !== 'function') return call
        return (...args: unknown[]) => {
          // Applies the method to the real workspace, not to the proxy, so `this` inside it is
          // unchanged.
          const answer = Promise.resolve(call.apply(all, args))
          calls.add(answer)
          // Swallows a rejection only on this side chain. The caller still gets `answer` itself
          // and sees the failure.
          void answer.catch(() => {}).then(() => calls.delete(answer))
          return answer
        }
      },
    })
    const folders = new FolderIndex(await workspace.listFolders())
    const files = await Promise.all([...expectedWorkspace.files.keys()].map((key) => workspace.getFile(key)))
    const isDone = await move({ workspace, files, folders })
    // Toasts are shared by the whole module. This one is dismissed at once, so that a toast found
    // after the undo can only be a new one.
    const told = currentToast()
    if (told) dismissToast(told.id)
    if (told?.kind === 'error') throw new Fault(`Home refuses: ${told.message}`)
    if (!isUndone || !isDone) return isDone
    told?.action?.onAction()
    // The undo may make several calls in a row. After the known calls settle, `setImmediate` gives
    // follow-up code time to start the next one, and the loop ends once no call is left.
    while (calls.size) {
      await Promise.allSettled(calls)
      await new Promise(setImmediate)
    }
    const failed = currentToast()
    if (failed) throw new Fault(`Undo refuses: ${failed.message}`)
    // After an undo the caller must leave the model as it was, just as when nothing was moved.
    return false
  }

  async expectCorrectListsAndFiles(lastAction: string) {
    const [rows, wanted] = [
      await describeActualLists(this.api),
      this.expectedWorkspace.describeExpectedLists(),
    ]
    // `shown` and `missing` ignore how often a row occurs, so a file listed twice would pass both.
    // `twice` catches that.
    const unlike = {
      shown: rows.filter((row) => !wanted.includes(row)),
      missing: wanted.filter((row) => !rows.includes(row)),
      twice: rows.filter((row, i) => rows.indexOf(row) !== i),
    }
    if (Object.values(unlike).some(({ length }) => length))
      throw new Fault(`Lists are wrong after ${lastAction} ${JSON.stringify(unlike)}`)
    // `splice(0)` empties the list while handing over its keys, so each change is compared once.
    // Files that are now deleted or in Trash are skipped.
    for (const key of this.touched.splice(0)) {
      const file = this.expectedWorkspace.files.get(key)
      if (!file || !this.expectedWorkspace.isShown(file)) continue
      const { sessionID, frames } = await openAndReadFrames(this.api, key)
      await this.api.files.close(key, sessionID)
      const has = frames.map(({ name }) => name).sort()
      // Both lists are sorted and joined as text, so the order of frames doesn't matter, but a
      // lost or doubled frame does.
      if (`${has}` !== `${file.layers.toSorted()}`)
        throw new Fault(`A file is wrong after ${lastAction} {${has} instead of ${file.layers}`)
    }
  }
}

const trashItems = (isUndone: boolean) => async (home: HomeTester, which: number, where: number) => {
  const targets = home.pickItems({ files: home.visibleFiles(), folders: home.openFolders() }, which, where)
  if (!(await home.moveAndMaybeUndo(isUndone, (context) => moveToTrash(context, targets)))) return
  // Only the chosen items are flagged. The contents of a folder become hidden through
  // `isFolderInTrash`, and reappear by themselves when the folder is restored.
  for (const key of targets.files) home.expectedWorkspace.files.get(key)!.isTrashed = true
  for (const id of targets.folders) home.expectedWorkspace.folders.get(id)!.isTrashed = true
}

const moveItems = (isUndone: boolean) => async (home: HomeTester, which: number, where: number) => {
  const to = home.pickFolder(which)
  // The two numbers swap roles here, because `which` has already chosen the destination.
  const some = home.pickItems({ files: home.visibleFiles(), folders: home.openFolders() }, where, which)
  let targets = some
  const isDone = await home.moveAndMaybeUndo(isUndone, (context) => {
    // Some of the picked items may not be allowed in the destination. The reduced selection is
    // kept outside the callback, so that the model moves exactly the items that the store was
    // asked to move.
    targets = filterDroppableItems(some, to, context.folders)
    return moveToFolder(context, targets, to)
  })
  if (!isDone) return
  for (const key of targets.files) home.expectedWorkspace.files.get(key)!.folder = to
  // A folder must never become its own parent: the recursive lookups of ancestors would then not
  // end.
  for (const id of targets.folders) if (id !== to) home.expectedWorkspace.folders.get(id)!.parent = to
}

const deleteItems = (isAll: boolean) => async (home: HomeTester, which: number, where: number) => {
  const { expectedWorkspace, api } = home
  const targets = isAll ? home.trash() : home.pickItems(home.trash(), which, where)
  if (!targets.files.length && !targets.folders.length) return
  await (isAll ? api.workspace.emptyTrash() : api.workspace.deleteForever(targets))
  // True for a deleted folder itself and for everything below it, at any depth.
  const isIn = (folder: string | null) =>
    targets.folders.some((top) => expectedWorkspace.isInsideFolder(folder, top))
  // Files go first, because `isIn` follows parents through the folder map, which must still be
  // complete.
  for (const [key, { folder }] of [...expectedWorkspace.files])
    if (targets.files.includes(key) || isIn(folder)) expectedWorkspace.files.delete(key)
  // `filter` finds all folders before the first is deleted. Deleting during the search would break
  // the parent chain of deeper folders.
  for (const id of [...expectedWorkspace.folders.keys()].filter(isIn)) expectedWorkspace.folders.delete(id)
}

/** Wraps an action that needs a file: picks a visible one, and does nothing if there is none. */
const withVisibleFile =
  (act: (home: HomeTester, key: string, file: File, where: number) => Promise<void>) =>
  async (home: HomeTester, which: number, where: number) => {
    // `which` is used up by the choice of the file, so the action gets only `where` for a second
    // choice, such as a version or a folder.
    const key = home.pick(home.visibleFiles(), which)
    if (key) await act(home, key, home.expectedWorkspace.files.get(key)!, where)
  }

const ACTIONS: Record<string, (home: HomeTester, itemChoice: number, folderChoice: number) => Promise<void>> =
  {
    async make(home, _, folderChoice) {
      const [name, folderId] = [home.uniqueName('File'), home.pickFolder(folderChoice)]
      const { fileKey } = await home.api.workspace.createFile({ name, folderId })
      home.expectNewFile(fileKey, name, folderId)
    },
    async makeFolder({ api, expectedWorkspace, uniqueName, pickFolder }, _, folderChoice) {
      const [name, parent] = [uniqueName('Folder'), pickFolder(folderChoice)]
      const { id } = await api.workspace.createFolder({ name, parentId: parent })
      expectedWorkspace.folders.set(id, { name, parent, isTrashed: false })
    },
    rename: withVisibleFile(async ({ api, uniqueName }, key, file) => {
      file.name = uniqueName('Other file')
      await api.workspace.renameFile(key, file.name)
    }),
    async renameFolder({ api, expectedWorkspace, uniqueName, pick, openFolders }, folderChoice) {
      const id = pick(openFolders(), folderChoice)
      if (!id) return
      const name = uniqueName('Other folder')
      expectedWorkspace.folders.get(id)!.name = name
      await api.workspace.updateFolder(id, { name })
    },
    duplicate: withVisibleFile(async (home, key, { name, folder, layers }) => {
      const { fileKey } = await home.api.workspace.duplicateFile(key)
      home.expectNewFile(fileKey, `${name} (Copy)`, folder, layers)
    }),
    star: withVisibleFile(async ({ api }, key, file) => {
      file.isStarred = !file.isStarred
      await api.workspace.setStarred({ fileKey: key }, file.isStarred)
    }),
    draw: withVisibleFile(async (home, key, file) => {
      const name = home.uniqueName('Frame')
      file.layers.push(name)
      // The session creates just one node, so a fixed `localID` is enough to tell it apart within
      // the session.
      await home.editFile(key, (sessionID) => [
        {
          guid: { sessionID, localID: 1 },
          phase: 'CREATED',
          type: 'FRAME',
          name,
          parentIndex: { guid: parseGuid('0:1'), position: name },
        },
      ])
    }),
    erase: withVisibleFile(async (home, key, file, where) => {
      const name = home.pick(file.layers, where)
      if (!name) return
      file.layers = file.layers.filter((each) => each !== name)
      // The model knows only names, so the frame's guid is looked up in the stored file.
      await home.editFile(key, (_, frames) =>
        frames.filter((frame) => frame.name === name).map(({ guid }) => ({ guid, phase: 'REMOVED' })),
      )
    }),
    keepVersion: withVisibleFile(async ({ api, uniqueName }, key, { layers, versions }) => {
      const { id } = await api.files.createVersion(key, { title: uniqueName('Version') })
      // Needs a copy: a later draw appends to the file's own array and would otherwise change the
      // kept version as well.
      versions.push({ id, layers: [...layers] })
    }),
    restoreVersion: withVisibleFile(async ({ api, pick, touched }, key, file, where) => {
      const version = pick(file.versions, where)
      if (!version) return
      const { sessionID } = await api.files.open(key, { mode: 'edit' })
      // The store supplies the change that leads back to the version, and it is appended like an
      // edit. The version stays in the list and can be restored again.
      const message = await api.files.restoreDiff(key, version.id)
      await api.files.append(key, { sessionID, batchSeq: 1, kind: 'restore', message })
      await api.files.close(key, sessionID)
      file.layers = [...version.layers]
      touched.push(key)
    }),
    duplicateVersion: withVisibleFile(async (home, key, { versions }, where) => {
      const version = home.pick(versions, where)
      if (!version) return
      const { fileKey, name } = await home.api.files.duplicateVersion(key, version.id)
      // The store chooses the name, and the copy is expected in Drafts, wherever the original is.
      home.expectNewFile(fileKey, name, null, version.layers)
    }),
    saveAndOpen: withVisibleFile(async (home, key, { name, layers }, where) => {
      const folder = home.pickFolder(where)
      // Sends the file through its exported bytes and back. The name is taken from the import's
      // answer, but the frames must be those of the original.
      const { bytes } = await home.api.files.exportFigBytes(key)
      const made = await home.api.files.importFigBytes(bytes, `${name}.fig`, folder)
      home.expectNewFile(made.fileKey, made.name, folder, layers)
    }),
    move: moveItems(false),
    moveAndUndo: moveItems(true),
    trash: trashItems(false),
    trashAndUndo: trashItems(true),
    async restore({ api, expectedWorkspace, pickItems, trash }, itemChoice, countChoice) {
      const targets = pickItems(trash(), itemChoice, countChoice)
      if (!targets.files.length && !targets.folders.length) return
      await api.workspace.restore(targets)
      // Folders come before files, because the check below depends on them. A file restored
      // together with its folder stays in that folder.
      for (const id of targets.folders) expectedWorkspace.folders.get(id)!.isTrashed = false
      for (const key of targets.files) {
        const file = expectedWorkspace.files.get(key)!
        file.isTrashed = false
        // Files are restored to Drafts if their folder is still in Trash.
        if (expectedWorkspace.isFolderInTrash(file.folder)) file.folder = null
      }
    },
    delete: deleteItems(false),
    emptyTrash: deleteItems(true),
  }

/**
 * These are added to the names of all actions, so "make" is in the pool twice and "rename" once.
 * "startAgain" is only here, because `checkCase` handles it itself.
 */
const FREQUENT_ACTIONS = [
  'make',
  'makeFolder',
  'draw',
  'move',
  'trash',
  'restore',
  'keepVersion',
  'startAgain',
]

/**
 * Runs random actions on files and folders in Home. Its lists and the content of the files must always be as expected:
 * nothing missing, nothing twice.
 */
export const homeLists: PropertyTest<Case> = {
  generateCase: (d: Dice) => ({
    isOnDisk: d.is(0.15),
    steps: Array.from({ length: d.int(8, 30) }, () => ({
      act: d.of([...Object.keys(ACTIONS), ...FREQUENT_ACTIONS]),
      which: d.next(),
      where: d.next(),
    })),
  }),
  async checkCase({ isOnDisk, steps }) {
    const place = await createTestWorkspace(isOnDisk)
    let workspace = await place.open()
    const played = new HomeTester(workspace.api)
    try {
      for (const { act, which, where } of steps) {
        if (act === 'startAgain') {
          await workspace.end()
          workspace = await place.open()
          played.api = workspace.api
          // Reads all visible files again after a restart, since their contents now come from the
          // reopened store.
          played.touched.push(...played.visibleFiles())
        } else await ACTIONS[act]!(played, which, where)
        await played.expectCorrectListsAndFiles(act)
      }
    } finally {
      // Closes whichever workspace is open now, and only then removes its storage.
      await workspace.end()
      await place.end()
    }
  },
}
