import { getStoreClient } from '../../../../../store/page/index.ts'

export interface ReviewerCandidate {
  userId: string
  name: string
  email: string
  picture: string | null
}

/** Who else may edit the main file. */
export async function reviewerCandidates(mainFileKey: string, me?: string): Promise<ReviewerCandidate[]> {
  const { multiplayer } = getStoreClient()
  const members = await multiplayer.people(mainFileKey).catch(() => [])
  return members.flatMap(({ userId, name, email, picture = null, role, pending }) =>
    userId && !pending && userId !== me && (role === 'owner' || role === 'editor')
      ? [{ userId, name, email, picture }]
      : [],
  )
}

/** Null for somebody who isn't in the main file any more. */
export async function nameIn(mainFileKey: string, userId: string): Promise<string | null> {
  const members = await getStoreClient()
    .multiplayer.people(mainFileKey)
    .catch(() => [])
  return members.find((member) => member.userId === userId)?.name ?? null
}

/** The store decides in the end; a file whose state it can't tell counts as one's own. */
export async function canEditMain(mainFileKey: string): Promise<boolean> {
  const { multiplayer } = getStoreClient()
  const state = await multiplayer.fileState(mainFileKey).catch(() => null)
  return !(state?.shared && state.role === 'viewer')
}
