import { flushWebStore, keepFilesOf, type PagePeople } from '../../store/page/index.ts'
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
let passesNow = (): Record<string, string> => ({})

/** A page that this one opens doesn't ask again for passwords. Only that page has them, and only until it reads them. */
export function handPassesTo({ sessionStorage }: Window): void {
  sessionStorage.setItem(PASSES_KEY, JSON.stringify(passesNow()))
}

function handedPasses(): Record<string, string> {
  const handed = sessionStorage.getItem(PASSES_KEY)
  sessionStorage.removeItem(PASSES_KEY)
  return handed ? JSON.parse(handed) : {}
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
    passesNow = () => store.passes()
    store.takePasses(handedPasses())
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
