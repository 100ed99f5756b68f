import { useSyncExternalStore } from 'react'
import type { EditRequest, FileInfo, FileMember, TeamPerson } from '../../shared/cloud/records.ts'
import { t } from '../../shared/i18n/index.ts'
import { addIntentToLink, type OpenIntent } from '../../shared/shared-link.ts'
import type { LinkPatch, SharedFileState } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { dismissToast, showToast } from '../design/index.ts'
import { errorMessageOf } from '../load-and-run.ts'
import { emailsNotSent } from './invitation-texts.ts'

export interface SharingState {
  state: SharedFileState | null
  info: FileInfo | null
  members: readonly FileMember[]
  requests: readonly EditRequest[]
  /** People who have access through the file's team. */
  team: readonly TeamPerson[]
}

const EMPTY_STATE: SharingState = { state: null, info: null, members: [], requests: [], team: [] }

/** Returns the store's functions for sharing files. */
const getSharingCalls = () => getStoreClient().multiplayer

/** The file to share. The page that has the file open or lists it provides this object. */
export interface SharedFile {
  /** Undefined for a document that isn't stored in the workspace. */
  fileKey?: string
  /** Returns the whole document. It is uploaded when the file is shared for the first time. */
  content(): Promise<{ snapshot: Uint8Array; headSeq: number }>
  /** Returns the id of the layer or page that a copied link opens. */
  shownNode?(): string | undefined
}

/** The people who have access to a file, and the settings of its link. Kept up to date until `close` is called. */
export class FileSharing {
  #now = EMPTY_STATE
  readonly #listeners = new Set<() => void>()
  readonly #stop: () => void
  /** Id of the toast that shows the last error. */
  #errorToast = 0

  constructor(private readonly file: SharedFile) {
    this.#stop = getSharingCalls().watch((event) => {
      const { state, message } = event
      if (event.fileKey !== this.fileKey) return
      this.#set({ state })
      const isAsked = message?.t === 'notice' && message.kind === 'access-request'
      if (isAsked || message?.t === 'requests') void this.#readRequests()
    })
    void this.refresh().catch(() => {})
  }

  close(): void {
    this.#stop()
    this.#listeners.clear()
    // hide the error, because it is about a control of the dialog that is closing
    dismissToast(this.#errorToast)
  }

  get = (): SharingState => this.#now
  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #set(more: Partial<SharingState>): void {
    this.#now = { ...this.#now, ...more }
    for (const listener of [...this.#listeners]) listener()
  }

  get fileKey(): string | undefined {
    return this.file.fileKey
  }

  /**
   * Whether the user may invite people. Everyone who can edit the file may do that. A file that isn't shared yet
   * belongs to the user, who may therefore share it.
   */
  get canShare(): boolean {
    const { state } = this.#now
    return this.fileKey !== undefined && !(state?.shared && state.role === 'viewer')
  }

  /**
   * Whether the user may remove people, and change the link's password and expiry date. People who can edit only
   * because they have the link may not.
   */
  get canRemoveAccess(): boolean {
    return this.canShare && !this.#now.info?.access.via.includes('link')
  }

  get #key(): string {
    if (!this.fileKey) throw new Error(t("This file isn't in your workspace"))
    return this.fileKey
  }

  async refresh(knownState?: SharedFileState): Promise<void> {
    if (!this.fileKey) return
    const state = knownState ?? (await getSharingCalls().fileState(this.#key))
    this.#set({ state })
    if (!state.shared) return
    const [members, info] = await Promise.all([
      getSharingCalls()
        .members(this.#key)
        .catch(() => []),
      getSharingCalls()
        .fileInfo(this.#key)
        .catch(() => null),
    ])
    this.#set({ members, info })
    if (state.role === 'viewer') return
    await this.#readRequests()
    if (info?.org?.teamId)
      this.#set({
        team: await getSharingCalls()
          .exclusions(this.#key)
          .catch(() => []),
      })
  }

  async #readRequests(): Promise<void> {
    this.#set({
      requests: await getSharingCalls()
        .requests(this.#key)
        .catch(() => []),
    })
  }

  /** Uploads the file to the cloud if it isn't shared yet. */
  async #ensureShared(): Promise<void> {
    const state = await getSharingCalls().fileState(this.#key)
    if (state.shared) return
    await this.refresh(await getSharingCalls().share(this.#key, await this.file.content()))
  }

  /**
   * Invites people. In the result, `asked` contains the email addresses that an admin of the organisation has to
   * approve first, and `untold` those to which no email was sent.
   */
  async invite(emails: readonly string[], role: 'editor' | 'viewer') {
    await this.#ensureShared()
    const untold: string[] = []
    for (const email of emails) {
      const members = await getSharingCalls().invite(this.#key, email, role)
      untold.push(...emailsNotSent(members))
      this.#set({ members })
    }
    this.#set({
      info: await getSharingCalls()
        .fileInfo(this.#key)
        .catch(() => null),
    })
    const there = new Set(this.#now.members.map(({ email }) => email.toLowerCase()))
    return { asked: emails.filter((email) => !there.has(email.toLowerCase())), untold }
  }

  #showError(message: string): void {
    this.#errorToast = showToast({ kind: 'error', message })
  }

  async #applyChange(run: () => Promise<Partial<SharingState>>): Promise<boolean> {
    try {
      this.#set(await run())
      return true
    } catch (error) {
      this.#showError(errorMessageOf(error))
      return false
    }
  }

  setRole({ email }: FileMember, role: 'editor' | 'viewer' | 'remove'): Promise<boolean> {
    return this.#applyChange(async () => ({
      members:
        role === 'remove'
          ? await getSharingCalls().removeMember(this.#key, email)
          : await getSharingCalls().invite(this.#key, email, role),
    }))
  }

  /**
   * Saves all changed link settings in one request, because the service checks them together. For example, a public
   * link may require a password.
   */
  updateLinkSettings(patch: LinkPatch): Promise<boolean> {
    return this.#applyChange(async () => {
      await this.#ensureShared()
      return { info: await getSharingCalls().updateLink(this.#key, patch) }
    })
  }

  /**
   * Removes a person's access through the file's team, or restores it if `hasAccess` is true. This affects only this
   * file.
   */
  setInheritedAccess({ userId }: TeamPerson, hasAccess: boolean): Promise<boolean> {
    return this.#applyChange(async () => ({
      team: await getSharingCalls()[hasAccess ? 'include' : 'exclude'](this.#key, userId),
    }))
  }

  answerEditRequest({ userId, name, email }: EditRequest, approve: boolean): Promise<boolean> {
    return this.#applyChange(async () => {
      const requests = await getSharingCalls().answerRequest(this.#key, userId, approve)
      const members = await getSharingCalls().members(this.#key)
      // the person isn't a member yet: the organisation requires an admin's approval for people from outside
      if (approve && !members.some((member) => member.userId === userId))
        showToast({ message: t('Asked an admin to approve {who}', { who: name || email }) })
      return { requests, members }
    })
  }

  async transferFileOwnership({ email, name }: FileMember): Promise<void> {
    try {
      const members = await getSharingCalls().transferOwnership(this.#key, email)
      this.#set({ members, state: await getSharingCalls().fileState(this.#key) })
      showToast({ message: t('{name} now owns this file', { name: name || email }) })
    } catch (error) {
      this.#showError(t('Couldn’t transfer ownership: {error}', { error: errorMessageOf(error) }))
    }
  }

  buildLink(intent: OpenIntent = {}): string | null {
    const { info } = this.#now
    if (!info) return null
    return addIntentToLink(info.link, { nodeId: this.file.shownNode?.(), ...intent })
  }

  /** Copies the file's link, and shares the file first if necessary. Returns false if that failed. */
  async shareAndCopyLink(intent?: OpenIntent): Promise<boolean> {
    try {
      await this.#ensureShared()
      if (!this.#now.info) this.#set({ info: await getSharingCalls().fileInfo(this.#key) })
      await navigator.clipboard.writeText(this.buildLink(intent)!)
      return true
    } catch (error) {
      this.#showError(t('Couldn’t copy the link: {error}', { error: errorMessageOf(error) }))
      return false
    }
  }
}

export const useSharingState = (people: FileSharing) => useSyncExternalStore(people.subscribe, people.get)

/** Returns who can open a file by its link, and with which role. */
export function linkAccessOf(
  info: Pick<FileInfo, 'linkAccess' | 'orgLinkAccess' | 'org' | 'policy'> | null,
): {
  audience: 'anyone' | 'org' | 'invited'
  role: FileInfo['linkAccess']
} {
  if (info && info.linkAccess !== 'none' && info.policy?.publicLinks !== false)
    return { audience: 'anyone', role: info.linkAccess }
  return info?.org && info.orgLinkAccess !== 'none'
    ? { audience: 'org', role: info.orgLinkAccess }
    : { audience: 'invited', role: 'none' }
}

/**
 * Returns who can open a file without an invitation: by its link, or because its team gives the whole organisation
 * access.
 */
export function generalAccessOf(info: Parameters<typeof linkAccessOf>[0]): ReturnType<typeof linkAccessOf> {
  const byLink = linkAccessOf(info)
  const byTeam = info?.org?.access ?? 'none'
  const isMore = byLink.audience === 'invited' || (byLink.audience === 'org' && byTeam === 'editor')
  return isMore && byTeam !== 'none' ? { audience: 'org', role: byTeam } : byLink
}
