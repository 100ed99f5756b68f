import { type MouseEvent, useEffect, useState, useSyncExternalStore } from 'react'
import { t } from '../../shared/i18n/index.ts'
import type { BranchRecord, ListedFile, StoreClient } from '../../shared/store/index.ts'
import { hasViewerRole } from '../../shared/store/multiplayer.ts'
import { ContextMenu, type MenuEntry, showToast } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { BranchesDialog } from '../files/branches/BranchesDialog.tsx'
import { ensureBranchFile } from '../files/branches/branch-file.ts'
import { openFile } from '../files/open-file.ts'
import { branchSwitchMenu } from './branch-menu.ts'
import { NameDialog } from './dialogs.tsx'
import { errorText } from './messages.ts'

type Branches = StoreClient['branches']

export interface MainFile {
  fileKey: string
  name: string
  /** Whether the user may create, rename and archive branches of this file. Users with view access may not. */
  canManage: boolean
}

/** Number of files whose branches are requested at the same time. */
const REQUESTS_AT_ONCE = 6

/** Counts the active branches of each file that is currently shown. */
class BranchCounts {
  #counts: ReadonlyMap<string, number> = new Map()
  readonly #shown = new Map<string, number>()
  readonly #listeners = new Set<() => void>()
  #latestRead = 0
  #readTimer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly branches: Pick<Branches, 'list' | 'watch'>) {
    branches.watch(({ type }) => type !== 'branch.main-changed' && this.#scheduleRead())
  }

  countOf = (fileKey: string): number => this.#counts.get(fileKey) ?? 0

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Registers a card that shows the file's number of branches. Returns a function to call when the card disappears. */
  registerCard(fileKey: string): () => void {
    const cards = this.#shown.get(fileKey) ?? 0
    this.#shown.set(fileKey, cards + 1)
    if (cards === 0 && !this.#counts.has(fileKey)) this.#scheduleRead()
    return () => {
      const left = this.#shown.get(fileKey)! - 1
      if (left > 0) this.#shown.set(fileKey, left)
      else this.#shown.delete(fileKey)
    }
  }

  /** Schedules one update for all cards that appear at the same time. */
  #scheduleRead() {
    clearTimeout(this.#readTimer)
    this.#readTimer = setTimeout(() => void this.#read())
  }

  async #read() {
    const reading = ++this.#latestRead
    const keys = [...this.#shown.keys()]
    const counts = new Map<string, number>()
    for (let at = 0; at < keys.length; at += REQUESTS_AT_ONCE) {
      const found = keys.slice(at, at + REQUESTS_AT_ONCE).map(async (key) => {
        const list = await this.branches.list(key, 'active').catch(() => [])
        counts.set(key, list.length)
      })
      await Promise.all(found)
      if (reading !== this.#latestRead) return
    }
    this.#counts = counts
    for (const listener of [...this.#listeners]) listener()
  }
}

interface OpenBranchDialog {
  main: MainFile
  show: { at: { x: number; y: number }; entries: MenuEntry[]; rows: BranchRecord[] } | 'create' | 'all'
}

/** The names of main files, by file key. The card of a branch shows the name of its main file. */
class MainFileNames {
  readonly #names = new Map<string, string>()
  readonly #listeners = new Set<() => void>()

  constructor(private readonly workspace: Pick<StoreClient['workspace'], 'getFile' | 'watch'>) {
    workspace.watch((event) => {
      if (event.type === 'file.updated' && this.#names.has(event.file.fileKey))
        this.#set(event.file.fileKey, event.file.name)
    })
  }

  nameOf = (fileKey: string): string | undefined => this.#names.get(fileKey)

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  loadName(fileKey: string) {
    if (this.#names.has(fileKey)) return
    this.#names.set(fileKey, '')
    this.workspace.getFile(fileKey).then(
      ({ name }) => this.#set(fileKey, name),
      () => {},
    )
  }

  #set(fileKey: string, name: string) {
    this.#names.set(fileKey, name)
    for (const listener of [...this.#listeners]) listener()
  }
}

/**
 * Connects the cards of files with their branches. Returns hooks for the cards, and a component that shows the branch
 * menu and its dialogs.
 */
export function createBranchSwitcher({ branches, workspace, fileSettings }: FilesBackend) {
  const counts = new BranchCounts(branches)
  const names = new MainFileNames(workspace)
  let ask: (asked: OpenBranchDialog | null) => void = () => {}
  const failed = (text: string, error: unknown) =>
    showToast({ kind: 'error', message: t(text, { error: errorText(error) }) })

  async function open(event: MouseEvent<HTMLElement>, { fileKey, name }: ListedFile) {
    event.preventDefault()
    event.stopPropagation()
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    // if the request fails, there is no cloud service, and all files belong to the user
    const canManage = await fileSettings.shareState(fileKey).then(
      (state) => !hasViewerRole(state),
      () => true,
    )
    await openMenu({ fileKey, name, canManage }, { x: left, y: bottom + 4 })
  }

  async function openMenu(main: MainFile, at: { x: number; y: number }) {
    try {
      const rows = await branches.list(main.fileKey, 'active')
      const entries = branchSwitchMenu(
        rows.map((row) => ({ ...row, branchKey: row.branchKey ?? '' })),
        main,
      )
      ask({ main, show: { at, entries, rows } })
    } catch (error) {
      failed('Couldn’t list the branches: {error}', error)
    }
  }

  function useBranches(file: ListedFile | null) {
    const fileKey = file?.fileKey
    useEffect(() => (fileKey ? counts.registerCard(fileKey) : undefined), [fileKey])
    const count = useSyncExternalStore(counts.subscribe, () => (fileKey ? counts.countOf(fileKey) : 0))
    if (!file || count === 0) return undefined
    return { count, onMenu: (event: MouseEvent<HTMLElement>) => void open(event, file) }
  }

  function useMainName(file: ListedFile | null): string | undefined {
    const main = file?.branch?.mainFileKey
    useEffect(() => {
      if (main) names.loadName(main)
    }, [main])
    const name = useSyncExternalStore(names.subscribe, () => (main ? names.nameOf(main) : undefined))
    return name || undefined
  }

  function Switcher() {
    const [asked, setAsked] = useState<OpenBranchDialog | null>(null)
    useEffect(() => {
      ask = setAsked
      return () => {
        ask = () => {}
      }
    }, [])
    if (!asked) return null
    const { main, show } = asked
    const close = () => setAsked(null)
    const go = (title: string, find: () => Promise<string | null>) => {
      close()
      const opening = find().then((fileKey) => (fileKey ? openFile(fileKey, { title }) : undefined))
      opening.catch((error) =>
        showToast({
          kind: 'error',
          message: t('Couldn’t open “{name}”: {error}', { name: title, error: errorText(error) }),
        }),
      )
    }
    const goTo = (branch: BranchRecord | null) =>
      branch
        ? go(branch.name, () => ensureBranchFile(branches, branch))
        : go(main.name, async () => main.fileKey)
    if (show === 'create')
      return (
        <NameDialog
          title={t('Create branch')}
          label={t('Branch name')}
          action={t('Create')}
          onName={(name) => {
            close()
            branches
              .create(main.fileKey, name)
              .then(goTo, (error) => failed('Couldn’t create the branch: {error}', error))
          }}
          onClose={close}
        />
      )
    if (show === 'all')
      return (
        <BranchesDialog
          branches={branches}
          mainFileKey={main.fileKey}
          onOpen={goTo}
          canManage={main.canManage}
          onCreate={() => setAsked({ main, show: 'create' })}
          onClose={close}
        />
      )
    const choose = (id: string) => {
      if (id === 'create') return setAsked({ main, show: 'create' })
      if (id === 'see-all') return setAsked({ main, show: 'all' })
      if (id === 'main') return goTo(null)
      const key = id.slice('branch:'.length)
      goTo(show.rows.find((row) => key === (row.branchFileKey || row.branchKey)) ?? null)
    }
    // only close the menu: the chosen command may already have replaced it with a dialog, which must stay open
    const closeMenu = () => setAsked((now) => (now === asked ? null : now))
    return <ContextMenu at={show.at} entries={show.entries} onSelect={choose} onClose={closeMenu} />
  }
  return { useBranches, useMainName, openBranches: openMenu, Switcher }
}
