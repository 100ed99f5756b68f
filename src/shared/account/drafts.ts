/** The key-value storage that all pages on this device share. */
export interface PageStorageItems {
  items(): Readonly<Record<string, string>>
  /** Sets an item. Null removes it. */
  write(key: string, value: string | null): void
}

/** Prefix of the storage keys of unsaved forms. */
export const FORM_DRAFT_PREFIX = 'quorix.draft.'
/** Prefixes of the storage keys of unsent texts: comments, messages to agents, and forms. */
const DRAFT_PREFIXES = ['quorix.comments.unsent.', 'quorix.agents.drafts.', FORM_DRAFT_PREFIX]
const DRAFT_OWNER_KEY = 'quorix.unsent.whose'
const hiddenDraftPrefix = (userId: string) => `quorix.unsent.of.${userId}.`

/**
 * Restores the unsent texts of a user who has logged in. Those of the previous user are hidden until that user logs in
 * again.
 */
export function switchDraftsToUser(pageStorage: PageStorageItems, userId: string): void {
  const items = pageStorage.items()
  const { [DRAFT_OWNER_KEY]: before } = items
  if (before === userId) return
  pageStorage.write(DRAFT_OWNER_KEY, userId)
  // texts from before the first log-in on this device belong to this user
  if (before === undefined) return
  const move = (from: string, to: string) => {
    pageStorage.write(to, items[from]!)
    pageStorage.write(from, null)
  }
  const own = hiddenDraftPrefix(userId)
  for (const key of Object.keys(items))
    if (DRAFT_PREFIXES.some((start) => key.startsWith(start))) move(key, hiddenDraftPrefix(before) + key)
  for (const key of Object.keys(items)) if (key.startsWith(own)) move(key, key.slice(own.length))
}
