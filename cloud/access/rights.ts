import type { FileAccess } from '../../src/shared/cloud/records.ts'

/** Everything that determines what one user may do with one file. */
export interface AccessFacts {
  owner: boolean
  member: 'editor' | 'viewer' | null
  /** The user's role through the file's team or folder */
  place: { role: 'editor' | 'viewer'; manages: boolean } | null
  /** Whether the user was invited only to play the prototype */
  plays: boolean
  link: 'none' | 'viewer' | 'editor'
  protoLink: 'none' | 'viewer'
  linkExpired: boolean
  /** Whether the link has a password that the user hasn't entered */
  passMissing: boolean
  guest: boolean
  viewersCanCopy: boolean
}

export type Rights =
  | {
      role: FileAccess['role']
      prototypeOnly: boolean
      via: string[]
      /** Whether the link gives access only after its password is entered */
      locked: boolean
    }
  | 'expired'
  | null

const ROLE_RANK = { none: 0, viewer: 1, editor: 2, owner: 3 }

/**
 * Combines everything that gives a user access to a file. The role with the most rights applies. Returns null if the
 * user has no access; the response must then be the same as for a file that doesn't exist.
 */
export function combineRights(facts: AccessFacts): Rights {
  const given = facts.member ?? 'none'
  const placed = facts.place?.role ?? 'none'
  const byPlace = ROLE_RANK[placed] > ROLE_RANK[given]
  const own = facts.guest ? 'none' : facts.owner ? 'owner' : byPlace ? placed : given
  const link = facts.linkExpired || facts.passMissing ? 'none' : facts.link
  if (ROLE_RANK[own] > 0 && ROLE_RANK[own] >= ROLE_RANK[link])
    return {
      role: own as FileAccess['role'],
      prototypeOnly: false,
      via: [facts.owner ? 'owner' : byPlace ? 'team' : 'member'],
      locked: false,
    }
  const byLink = (access: 'viewer' | 'editor', prototypeOnly: boolean) => ({
    role: facts.guest ? ('viewer' as const) : access,
    prototypeOnly,
    via: ['link'],
    locked: facts.passMissing,
  })
  if (link !== 'none') return byLink(link, false)
  if (facts.plays && !facts.guest)
    return { role: 'viewer', prototypeOnly: true, via: ['member'], locked: false }
  if (facts.link === 'none' && facts.protoLink === 'none') return null
  if (facts.linkExpired) return 'expired'
  return facts.link === 'none' ? byLink('viewer', true) : byLink(facts.link, false)
}

/** Converts a user's rights to the form in which the application receives them. */
export function toFileAccess(rights: Exclude<Rights, null | 'expired'>, facts: AccessFacts): FileAccess {
  const { role, prototypeOnly, via, locked } = rights
  const edits = role !== 'viewer' && !locked
  return {
    role,
    canEdit: edits,
    canComment: !facts.guest && !locked,
    canExport: (edits || facts.viewersCanCopy) && !prototypeOnly && !locked,
    canDevMode: !prototypeOnly && !locked,
    canShare: edits,
    canManage: role === 'owner' || (facts.place?.manages === true && !facts.guest),
    capped: null,
    prototypeOnly,
    via,
  }
}
