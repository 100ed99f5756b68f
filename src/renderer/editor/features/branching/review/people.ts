import { getStoreClient } from '../../../../../store/page/index.ts'

export interface ReviewerCandidate {
  userId: string
  name: string
  email: string
  picture: string | null
}

/** Returns all other users who can edit the main file. They can therefore review its branches. */
export async function listReviewerCandidates(
  mainFileKey: string,
  currentUserId?: string,
): Promise<ReviewerCandidate[]> {
  const { multiplayer } = getStoreClient()
  const members = await multiplayer.people(mainFileKey).catch(() => [])
  return members.flatMap(({ userId, name, email, picture = null, role, pending }) =>
    userId && !pending && userId !== currentUserId && (role === 'owner' || role === 'editor')
      ? [{ userId, name, email, picture }]
      : [],
  )
}

/** Returns a member's name, or null if they no longer have access to the main file. */
export async function loadMemberName(mainFileKey: string, userId: string): Promise<string | null> {
  const members = await getStoreClient()
    .multiplayer.people(mainFileKey)
    .catch(() => [])
  return members.find((member) => member.userId === userId)?.name ?? null
}

/**
 * Whether the user may edit the main file. Returns true if that can't be determined, because the store checks the
 * permission again when merging.
 */
export async function canEditMainFile(mainFileKey: string): Promise<boolean> {
  const { multiplayer } = getStoreClient()
  const state = await multiplayer.fileState(mainFileKey).catch(() => null)
  return !(state?.shared && state.role === 'viewer')
}
