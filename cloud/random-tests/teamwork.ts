import { expect } from 'vitest'
import { createTestUser } from '../testing/newcomer.ts'
import { sayYes } from '../testing/organisation.ts'
import type { TestCloud } from '../testing/service.ts'
import { TestComputer } from './fixture.ts'

/** The expected state of a file, which is compared with what the computers show. */
interface File {
  /** The file's key at the service */
  key: string
  owner: TestComputer['account']
  name: string
  layers: Set<string>
  isInTeam: boolean
  isTrashed: boolean
  isGone: boolean
  /** Ben's role, if the file belongs to Ada and she has shared it with him */
  shared: 'editor' | 'viewer' | null
  branches: { name: string; key: string; home: TestComputer; layers: string[]; all: string[] }[]
}

/**
 * The computer for a random action, and two numbers from 0 to 1 that choose among the files or folders that exist then.
 */
interface ActionContext {
  home: TestComputer
  which: number
  other: number
}

/** Error codes that users expect when they have no connection. */
const OFFLINE = /^(offline|unavailable)$/

/**
 * A random test in which one user, Ada, works on two computers and another one, Ben, on a third. It keeps track of what
 * the computers' lists of files must show in the end.
 */
export class TeamworkTest {
  readonly files: File[] = []
  /** A log of all actions in plain words, to investigate failures */
  readonly told: string[] = []
  /** The current action */
  doing = 'it begins'
  homes: TestComputer[] = []
  project = ''
  #names = 0

  constructor(private readonly cloud: TestCloud) {}

  async setUpTeamAndComputers() {
    const { cloud } = this
    const [ada, ben] = [await createTestUser(cloud), await createTestUser(cloud)]
    const headers = { authorization: `Bearer ${await ada.login()}` }
    const { json } = await cloud.call(null, 'POST /orgs', { body: { name: 'Studio' }, headers })
    const params = { org: json.org.id }
    const body = { emails: [ben.email], role: 'member' as const }
    await cloud.call(null, 'POST /orgs/:org/admin/people', { params, body, headers })
    await sayYes(cloud, params.org)
    const made = await cloud.call(null, 'POST /orgs/:org/teams', {
      params,
      body: { name: 'Design' },
      headers,
    })
    const team = { team: made.json.team.id }
    const member = { email: ben.email, role: 'editor' as const }
    await cloud.call(null, 'PUT /teams/:team/members', { params: team, body: member, headers })
    const folder = await cloud.call(null, 'POST /teams/:team/projects', {
      params: team,
      body: { name: 'Website' },
      headers,
    })
    this.project = folder.json.project.id
    const { origin } = cloud.service
    this.homes = [
      new TestComputer('A1', ada, origin),
      new TestComputer('A2', ada, origin),
      new TestComputer('B1', ben, origin),
    ]
    for (const home of this.homes) await home.start()
  }

  name = (word: string) => `${word} ${++this.#names}`

  fileOf(home: TestComputer, fileKey: string): File | undefined {
    const key = home.cloudKeyOf(fileKey)
    return this.files.find((file) => file.key === key)
  }

  /**
   * Returns the files in one of a computer's lists, together with their expected state. Files that the test doesn't
   * track are left out.
   */
  async listTrackedFiles({ home }: Pick<ActionContext, 'home'>, where: 'drafts' | 'trash') {
    const rows = await home.at.api.workspace.listFiles({ in: where })
    return rows.flatMap(({ fileKey, name }) => {
      const file = this.fileOf(home, fileKey)
      return file ? [{ fileKey, name, file, isOwn: file.owner === home.account }] : []
    })
  }

  /**
   * Runs an action and logs it. Returns false if it failed for a valid reason: no connection, or another user was
   * faster.
   */
  async does(
    { home }: ActionContext,
    what: string,
    run: () => Promise<unknown>,
    file?: File,
  ): Promise<boolean> {
    const line = `${home.name}${home.isOffline ? ' (offline)' : ''} ${what}${file ? ` “${file.name}”` : ''}`
    try {
      await run()
      this.told.push(line)
      return true
    } catch (error) {
      const { code = '', message } = error as { code?: string; message: string }
      this.told.push(`${line}: ${code} ${message}`)
      const isElsewhere = file && (file.isGone || file.isTrashed || file.isInTeam)
      const isMeanwhile = isElsewhere || (file && file.owner !== home.account)
      // the file can't be changed yet, because another computer of the same user is still uploading it
      const isComing = message.includes('still being uploaded')
      if (!(home.isOffline && OFFLINE.test(code)) && !isMeanwhile && !isComing)
        throw new Error(`refused: ${code} ${message}`)
      return false
    }
  }
}

export const pickAt = <T>(list: readonly T[], fraction: number): T | undefined =>
  list[Math.floor(fraction * list.length)]

export const ACTIONS: Record<string, (test: TeamworkTest, context: ActionContext) => Promise<unknown>> = {
  async 'makes a file'(day, { home }) {
    const [name, layer] = [day.name('Plan'), day.name('Layer')]
    const { fileKey } = await home.at.api.workspace.createFile({ name })
    await home.at.draw(fileKey, layer)
    day.files.push(newFile(home, fileKey, name, [layer]))
    day.told.push(`${home.name} makes “${name}” with ${layer}`)
  },
  async draws(test, context) {
    const row = pickAt(await test.listTrackedFiles(context, 'drafts'), context.which)
    if (!row || (!row.isOwn && row.file.shared !== 'editor')) return
    const layer = test.name('Layer')
    if (
      await test.does(context, `draws ${layer} in`, () => context.home.at.draw(row.fileKey, layer), row.file)
    )
      row.file.layers.add(layer)
  },
  async renames(test, context) {
    const row = pickAt(await ownDrafts(test, context), context.which)
    const name = test.name('Name')
    const rename = () => context.home.at.api.workspace.renameFile(row!.fileKey, name)
    if (row && (await test.does(context, `calls it ${name}:`, rename, row.file))) row.file.name = name
  },
  async duplicates(test, context) {
    const row = pickAt(await ownDrafts(test, context), context.which)
    if (!row) return
    const name = test.name('Copy')
    const { home } = context
    let fileKey = ''
    const copy = async () => {
      ;({ fileKey } = await home.at.api.workspace.duplicateFile(row.fileKey, { name }))
    }
    if (await test.does(context, `duplicates as ${name}`, copy, row.file))
      test.files.push(newFile(home, fileKey, name, await home.layers(fileKey)))
  },
  async 'throws away'(day, moment) {
    const row = pickAt(await ownDrafts(day, moment), moment.which)
    const trash = () => moment.home.at.api.workspace.trash({ files: [row!.fileKey] })
    if (row && (await day.does(moment, 'throws away', trash, row.file))) row.file.isTrashed = true
  },
  async restores(test, context) {
    const row = pickAt(await test.listTrackedFiles(context, 'trash'), context.which)
    const restore = () => context.home.at.api.workspace.restore({ files: [row!.fileKey] })
    if (row?.isOwn && (await test.does(context, 'restores', restore, row.file))) row.file.isTrashed = false
  },
  async 'deletes for good'(day, moment) {
    const row = pickAt(await day.listTrackedFiles(moment, 'trash'), moment.which)
    // While another computer is offline, the result can't be predicted, because it may change the file at the same
    // time.
    if (!row?.isOwn || day.homes.some(({ isOffline }) => isOffline)) return
    const remove = () => moment.home.at.api.workspace.deleteForever({ files: [row.fileKey] })
    if (await day.does(moment, 'deletes for good', remove, row.file)) row.file.isGone = true
  },
  async 'puts into a folder'(day, moment) {
    const row = pickAt(await ownDrafts(day, moment), moment.which)
    if (!row) return
    const { workspace } = moment.home.at.api
    const folders = (await workspace.listFolders()).filter(({ trashedAt }) => trashedAt === null)
    const folder =
      pickAt(folders, moment.other) ?? (await workspace.createFolder({ name: day.name('Folder') }))
    const move = () => workspace.moveFiles([row.fileKey], folder.id)
    await day.does(moment, `puts into ${folder.name}:`, move, row.file)
  },
  'throws away a folder': (day, moment) => trashOrRestoreFolder(day, moment, true),
  'restores a folder': (day, moment) => trashOrRestoreFolder(day, moment, false),
  async 'loses the connection'(day, { home }) {
    home.disconnect()
    day.told.push(`${home.name} loses the connection`)
  },
  async connects(test, { home }) {
    if (home.isOffline) await home.reconnect()
    test.told.push(`${home.name} is online`)
  },
  async 'starts again'(day, { home }) {
    await home.restart()
    day.told.push(`${home.name} starts again`)
  },
  async 'is backed up'(day, { home }) {
    await home.backUp()
    day.told.push(`${home.name} is backed up`)
  },
  async 'comes back from a backup'(day, { home, which, other }) {
    const backup = pickAt(home.backups, which)
    // Restoring a backup while offline would lose changes that exist only on this computer.
    if (!backup || home.isOffline) return
    const isEmptied = other < 0.5
    day.told.push(`${home.name} gets a backup ${isEmptied ? 'in place of' : 'over'} its folder`)
    await home.restore(backup, isEmptied)
  },
  async 'shares with Ben'(day, moment) {
    const row = pickAt(await ownDrafts(day, moment), moment.which)
    const { home } = moment
    if (!row || home.isOffline || home.account === day.homes[2]!.account || row.file.shared) return
    const role = moment.other < 0.7 ? 'editor' : 'viewer'
    const share = async () => {
      await home.at.api.files.open(row.fileKey, { mode: 'view' })
      await expect.poll(() => home.at.links.record(row.fileKey)).toBeTruthy()
      await home.at.api.multiplayer.invite(row.fileKey, day.homes[2]!.account.email, role)
    }
    if (await day.does(moment, `lets Ben in as ${role}:`, share, row.file)) row.file.shared = role
  },
  async 'opens what was shared'(day, { which }) {
    const ben = day.homes[2]!
    const file = pickAt(
      day.files.filter(({ owner, isGone }) => owner !== ben.account && !isGone),
      which,
    )
    if (!file || file.isInTeam || ben.isOffline) return
    const opened = await ben.at.api.multiplayer.openShared(file.key).then(
      () => true,
      () => false,
    )
    day.told.push(`B1 ${opened ? 'opens' : 'can’t open'} “${file.name}”`)
    if (opened && !file.shared) throw new Error('Ben opens what isn’t his')
  },
  async 'moves into the team'(day, moment) {
    const { home } = moment
    const row = pickAt(
      (await ownDrafts(day, moment)).filter(({ file }) => !file.shared && file.branches.length === 0),
      moment.which,
    )
    // While a computer is offline, the result can't be predicted: its unsent changes may follow the file or become a
    // draft.
    if (!row || day.homes.some(({ isOffline }) => isOffline)) return
    const move = async () => {
      const { headSeq } = await home.at.api.files.open(row.fileKey, { mode: 'view' })
      const snapshot = await home.at.store.hosts.createPersonalDraftsHost().headSnapshot(row.fileKey)
      await home.at.api.projects.moveLocalFile(row.fileKey, day.project, { snapshot, headSeq })
    }
    if (await day.does(moment, 'moves into the team', move, row.file)) row.file.isInTeam = true
  },
  async branches(test, context) {
    const { home } = context
    const row = pickAt(await ownDrafts(test, context), context.which)
    if (!row || home.isOffline) return
    const [name, layer] = [test.name('Branch'), test.name('Layer')]
    let key = ''
    const branch = async () => {
      await home.at.api.files.open(row.fileKey, { mode: 'view' })
      await expect.poll(() => home.at.links.record(row.fileKey)).toBeTruthy()
      ;({ branchFileKey: key } = await home.at.api.branches.create(row.fileKey, name))
      await home.at.draw(key, layer)
    }
    if (await test.does(context, `makes ${name} of`, branch, row.file))
      row.file.branches.push({ name, key, home, layers: [layer], all: await home.layers(key) })
  },
  async merges(test, context) {
    const { home } = context
    const file = pickAt(
      test.files.filter(
        ({ isGone, isTrashed, branches }) =>
          !isGone && !isTrashed && branches.some((each) => each.home === home),
      ),
      context.which,
    )
    const branch = file?.branches.find((each) => each.home === home)
    if (!branch || home.isOffline) return
    const merge = async () => {
      const { previewId } = await home.at.api.branches.preview(branch.key, 'merge')
      await home.at.api.branches.merge(branch.key, { previewId })
    }
    if (!(await test.does(context, `merges ${branch.name} into`, merge, file))) return
    file!.branches = file!.branches.filter((each) => each !== branch)
    for (const layer of branch.layers) file!.layers.add(layer)
  },
}

/**
 * Moves a folder to the trash or restores it. Folders exist only on one computer, but their files are trashed or
 * restored on all of them.
 */
async function trashOrRestoreFolder(test: TeamworkTest, context: ActionContext, isTrashing: boolean) {
  const { at } = context.home
  const folders = await at.api.workspace.listFolders()
  const folder = pickAt(
    folders.filter(({ trashedAt }) => (trashedAt === null) === isTrashing),
    context.which,
  )
  if (!folder) return
  const inside = [...at.store.ws.files.values()].flatMap(({ fileKey, folderId, trashedAt }) =>
    folderId === folder.id && trashedAt === null ? (test.fileOf(context.home, fileKey) ?? []) : [],
  )
  const does = isTrashing ? 'trash' : 'restore'
  const move = () => at.api.workspace[does]({ folders: [folder.id] })
  const words = `${isTrashing ? 'throws away' : 'restores'} ${folder.name} with ${inside.map(({ name }) => name)}`
  if (await test.does(context, words, move)) for (const file of inside) file.isTrashed = isTrashing
}

const newFile = (home: TestComputer, fileKey: string, name: string, layers: readonly string[]): File => ({
  key: home.cloudKeyOf(fileKey)!,
  owner: home.account,
  name,
  layers: new Set(layers),
  isInTeam: false,
  isTrashed: false,
  isGone: false,
  shared: null,
  branches: [],
})

const ownDrafts = async (test: TeamworkTest, context: ActionContext) =>
  (await test.listTrackedFiles(context, 'drafts')).filter(({ isOwn }) => isOwn)

/** Returns what a computer's lists must show. */
export function expectedFilesOn({ account }: TestComputer, { files }: TeamworkTest): string[] {
  return files.flatMap(({ owner, name, layers, isInTeam, isTrashed, isGone, branches }) => {
    if (owner !== account && !isInTeam) return []
    // Branches become separate files when their main file is deleted.
    if (isGone) return branches.map((branch) => `drafts: ${branch.name} with ${branch.all}`)
    const where = isTrashed ? 'trash' : isInTeam ? 'team' : 'drafts'
    const row = `${where}: ${name} with ${[...layers].sort()}`
    return [row, ...(isTrashed || isInTeam ? [] : branches.map((each) => `${name}: ${each.name}`))]
  })
}

export async function shownFilesOn(testComputer: TestComputer, test: TeamworkTest): Promise<string[]> {
  const { api, drafts } = testComputer.at
  await drafts.sync()
  const rows: string[] = []
  for (const where of ['drafts', 'trash'] as const)
    for (const { fileKey, name, cloud } of await api.workspace.listFiles({ in: where })) {
      // The file was deleted permanently on another computer, but can still be restored on this one.
      if ((cloud as { onlyHere?: true } | null)?.onlyHere) continue
      const file = test.fileOf(testComputer, fileKey)
      // Ben's list also contains the files of Ada that he has opened.
      if (file && file.owner !== testComputer.account && (file.shared || file.isInTeam)) continue
      rows.push(`${where}: ${name} with ${await testComputer.layers(fileKey)}`)
      if (where === 'trash' || !file?.branches.length) continue
      for (const branch of await api.branches.list(fileKey, 'active')) rows.push(`${name}: ${branch.name}`)
    }
  // Files in a trashed folder are in the trash as well.
  const { ws } = testComputer.at.store
  for (const { fileKey, name, folderId, trashedAt, branch } of ws.files.values())
    if (!branch && trashedAt === null && folderId && ws.isFolderTrashed(folderId))
      rows.push(`trash: ${name} with ${await testComputer.layers(fileKey)}`)
  for (const { key, name } of (await api.projects.page(test.project)).files) {
    const { fileKey } = await api.multiplayer.openShared(key!)
    rows.push(`team: ${name} with ${await testComputer.layers(fileKey)}`)
  }
  return rows
}

/** Returns the layers that were drawn in existing files, but that no computer shows any more. */
export async function findMissingLayers(test: TeamworkTest): Promise<string[]> {
  const rows: string[] = []
  for (const home of test.homes) rows.push(...(await shownFilesOn(home, test)))
  const found = new Set(rows.flatMap((row) => row.split(' with ')[1]?.split(',') ?? []))
  return test.files.flatMap(({ name, layers, isGone }) =>
    isGone ? [] : [...layers].filter((layer) => !found.has(layer)).map((layer) => `${layer} of ${name}`),
  )
}
