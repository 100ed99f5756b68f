import { flushWebStore, keepFilesOf, type PagePeople, type PeopledStore } from '../../store/page/index.ts'
import { keepOverLogIn, takeAfterLogIn } from './over-log-in.ts'
import { completeWebSignIn, connectWebSession } from './web-account.ts'
import { currentWebSession, ensureWebGuest, onWebSession, webGuest } from './web-session.ts'

const personNow = () => currentWebSession()?.user.id ?? null
let person: string | null = null

/** Somebody else's files come with a new page. Work that can't be kept keeps this one. */
async function leave(): Promise<void> {
  if (personNow() === person) return
  try {
    await window.__quorixEditor?.flush()
    await flushWebStore()
  } catch (error) {
    return console.warn('[account] this page stays: its work isn’t saved', error)
  }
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
    connectWebSession(store, fileKey)
    onWebSession(() => void leave())
    // their session may have ended while the store opened
    void leave()
  },
}

/** Before the page asks for its store. */
export const keepFilesOfPeople = () => keepFilesOf(people)
