/** What the pages of this computer keep by key. */
export interface PageItems {
  items(): Readonly<Record<string, string>>
  /** Null drops it. */
  write(key: string, value: string | null): void
}

/** How the keys of what is written in long forms begin. */
export const DRAFTS = 'quorix.draft.'
/** What people began to write: comments, messages to agents, long forms. */
const UNSENT = ['quorix.comments.unsent.', 'quorix.agents.drafts.', DRAFTS]
const WHOSE = 'quorix.unsent.whose'
const putAsideFor = (userId: string) => `quorix.unsent.of.${userId}.`

/** Somebody logged in: they find what they began to write themselves, and nothing of who was there before. */
export function giveBackUnsent(pages: PageItems, userId: string): void {
  const items = pages.items()
  const { [WHOSE]: before } = items
  if (before === userId) return
  pages.write(WHOSE, userId)
  // written before anybody had logged in here: by the same person
  if (before === undefined) return
  const move = (from: string, to: string) => {
    pages.write(to, items[from]!)
    pages.write(from, null)
  }
  const own = putAsideFor(userId)
  for (const key of Object.keys(items))
    if (UNSENT.some((start) => key.startsWith(start))) move(key, putAsideFor(before) + key)
  for (const key of Object.keys(items)) if (key.startsWith(own)) move(key, key.slice(own.length))
}
