import {
  flushInPageStore,
  getStoreClient,
  keepFilesOf,
  type PageLogin,
  type UserStore,
} from '../../store/page/index.ts'
import { registerDataToKeep, takeKeptData } from './data-during-log-in.ts'
import { completeWebSignIn, syncSessionToStore } from './web-account.ts'
import {
  currentWebSession,
  endWebSession,
  ensureGuestSession,
  onWebSession,
  webGuest,
} from './web-session.ts'

const currentUserId = () => currentWebSession()?.user.id ?? null
let pageUserId: string | null = null
/** How often to check whether the user has finished a drag, in ms. */
const DRAG_POLL_MS = 50

/**
 * Reloads the page if the user has logged out or a different user has logged in, because each user's files are stored
 * separately. If the page can't save its unsaved work, it isn't reloaded.
 */
async function reloadIfUserChanged(): Promise<void> {
  if (currentUserId() === pageUserId) return
  const editor = window.__quorixEditor
  const { body } = document
  try {
    do {
      while (editor?.isUserDragging) await new Promise((done) => setTimeout(done, DRAG_POLL_MS))
      await editor?.flush()
    } while (editor?.isUserDragging)
    // block further edits, because they wouldn't be saved any more
    body.inert = true
    await editor?.source.flush()
    await flushInPageStore()
  } catch (error) {
    body.inert = false
    return console.warn('[account] this page stays: its work isn’t saved', error)
  }
  // the browser may ask whether to leave the page; if the user decides to stay, allow edits again
  addEventListener('beforeunload', ({ defaultPrevented }) => (body.inert = !defaultPrevented), { once: true })
  location.reload()
}

const LINK_PASSWORDS_KEY = 'mirelo-passes'

interface LinkPasswords {
  person: string | null
  passes: Record<string, string>
}

/**
 * Shares the passwords of file links between this browser's pages, so that the user enters each password only once.
 * They survive a reload.
 */
function syncLinkPasswords(store: UserStore): void {
  const own = (): LinkPasswords => ({
    person: (currentWebSession() ?? webGuest())?.user.id ?? null,
    passes: store.passes(),
  })
  const keep = () => sessionStorage.setItem(LINK_PASSWORDS_KEY, JSON.stringify(own()))
  const take = ({ person, passes }: LinkPasswords) => {
    if (person !== own().person) return
    store.takePasses(passes)
    keep()
  }
  const pages = new BroadcastChannel(LINK_PASSWORDS_KEY)
  const tell = () => pages.postMessage(own())
  pages.onmessage = ({ data }: MessageEvent<LinkPasswords | 'asked'>) => {
    if (data !== 'asked') take(data)
    else if (Object.keys(store.passes()).length > 0) tell()
  }
  const kept = sessionStorage.getItem(LINK_PASSWORDS_KEY)
  if (kept) take(JSON.parse(kept))
  store.onPass(() => {
    keep()
    tell()
  })
  pages.postMessage('asked')
}

/**
 * Tells the store which user's files this page uses. A user without an account gets a guest session, which can view
 * files with an open link.
 */
const pageLogin: PageLogin = {
  async person() {
    await completeWebSignIn()
    pageUserId = currentUserId()
    if (pageUserId === null && new URLSearchParams(location.search).get('file')) await ensureGuestSession()
    return pageUserId
  },
  connect(store, fileKey) {
    syncLinkPasswords(store)
    const guest = webGuest()
    const passes = takeKeptData<Record<string, string>>('passes')
    if (guest && passes) store.goOnFromGuest({ token: guest.token, passes })
    registerDataToKeep('passes', () => (currentWebSession() ? null : store.passes()))
    // when the service ends the session, log out in this browser too. Otherwise the user could keep editing without
    // noticing that the changes no longer reach anybody
    getStoreClient().multiplayer.watchSession(({ reason }) => endWebSession(reason === 'idle_timeout'))
    syncSessionToStore(store, fileKey)
    onWebSession(() => void reloadIfUserChanged())
    // the session may have ended while the store was opening
    void reloadIfUserChanged()
  },
}

/** Keeps the files of each signed-in user separately. Call this before the page opens its store. */
export const separateFilesByUser = () => keepFilesOf(pageLogin)
