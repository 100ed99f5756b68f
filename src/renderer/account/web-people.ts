import {
  flushWebStore,
  getStoreClient,
  keepFilesOf,
  type PagePeople,
  type PeopledStore,
} from '../../store/page/index.ts'
import { keepOverLogIn, takeAfterLogIn } from './over-log-in.ts'
import { completeWebSignIn, connectWebSession } from './web-account.ts'
import { currentWebSession, dropWebSession, ensureWebGuest, onWebSession, webGuest } from './web-session.ts'

const personNow = () => currentWebSession()?.user.id ?? null
let person: string | null = null
/** ms between two looks whether a stroke that is in hand has ended. */
const HAND_POLL_MS = 50

/** Somebody else's files come with a new page. Work that can't be kept keeps this one. */
async function leave(): Promise<void> {
  if (personNow() === person) return
  const editor = window.__quorixEditor
  const { body } = document
  try {
    do {
      while (editor?.handsBusy) await new Promise((done) => setTimeout(done, HAND_POLL_MS))
      await editor?.flush()
    } while (editor?.handsBusy)
    // whoever draws on sees no stroke that isn't kept
    body.inert = true
    await editor?.source.flush()
    await flushWebStore()
  } catch (error) {
    body.inert = false
    return console.warn('[account] this page stays: its work isn’t saved', error)
  }
  // somebody is asked, and may stay
  addEventListener('beforeunload', ({ defaultPrevented }) => (body.inert = !defaultPrevented), { once: true })
  location.reload()
}

const PASSES_KEY = 'mirelo-passes'

interface GivenPasses {
  person: string | null
  passes: Record<string, string>
}

/**
 * A link's password is asked for once in a visit: the tab keeps it over a reload and hands it to those that it opens, and
 * the browser's other pages hear of it.
 */
function sharePasses(store: PeopledStore): void {
  const own = (): GivenPasses => ({
    person: (currentWebSession() ?? webGuest())?.user.id ?? null,
    passes: store.passes(),
  })
  const keep = () => sessionStorage.setItem(PASSES_KEY, JSON.stringify(own()))
  const take = ({ person, passes }: GivenPasses) => {
    if (person !== own().person) return
    store.takePasses(passes)
    keep()
  }
  const pages = new BroadcastChannel(PASSES_KEY)
  const tell = () => pages.postMessage(own())
  pages.onmessage = ({ data }: MessageEvent<GivenPasses | 'asked'>) => {
    if (data !== 'asked') take(data)
    else if (Object.keys(store.passes()).length > 0) tell()
  }
  const kept = sessionStorage.getItem(PASSES_KEY)
  if (kept) take(JSON.parse(kept))
  store.onPass(() => {
    keep()
    tell()
  })
  pages.postMessage('asked')
}

/** Who this page keeps files for. Without an account people may look at a file whose link is open. */
const people: PagePeople = {
  async person() {
    await completeWebSignIn()
    person = personNow()
    if (person === null && new URLSearchParams(location.search).get('file')) await ensureWebGuest()
    return person
  },
  connect(store, fileKey) {
    sharePasses(store)
    const guest = webGuest()
    const passes = takeAfterLogIn<Record<string, string>>('passes')
    if (guest && passes) store.goOnFromGuest({ token: guest.token, passes })
    keepOverLogIn('passes', () => (currentWebSession() ? null : store.passes()))
    // whoever goes on working would never learn that nobody gets it any more
    getStoreClient().multiplayer.watchSession(({ reason }) => dropWebSession(reason === 'idle_timeout'))
    connectWebSession(store, fileKey)
    onWebSession(() => void leave())
    // their session may have ended while the store opened
    void leave()
  },
}

/** Before the page asks for its store. */
export const keepFilesOfPeople = () => keepFilesOf(people)
