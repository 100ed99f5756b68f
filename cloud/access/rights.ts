import type { FileAccess } from '../../src/shared/cloud/records.ts'

/** All that counts for what one person may do with one file. */
export interface Facts {
  owner: boolean
  member: 'editor' | 'viewer' | null
  /** By the team or the folder it lies in. */
  place: { role: 'editor' | 'viewer'; manages: boolean } | null
  /** Invited to the prototype alone. */
  plays: boolean
  link: 'none' | 'viewer' | 'editor'
  protoLink: 'none' | 'viewer'
  linkExpired: boolean
  /** The link has a password, and the person brought no valid pass. */
  passMissing: boolean
  guest: boolean
  viewersCanCopy: boolean
}

export type Rights =
  | {
      role: FileAccess['role']
      prototypeOnly: boolean
      via: string[]
      /** The link would let them in, with its password. */
      locked: boolean
    }
  | 'expired'
  | null

const RANK = { none: 0, viewer: 1, editor: 2, owner: 3 }

/** The highest grant counts. Null: the file looks as if it weren't there. */
export function rightsFrom(facts: Facts): Rights {
  const given = facts.member ?? 'none'
  const placed = facts.place?.role ?? 'none'
  const byPlace = RANK[placed] > RANK[given]
  const own = facts.guest ? 'none' : facts.owner ? 'owner' : byPlace ? placed : given
  const link = facts.linkExpired || facts.passMissing ? 'none' : facts.link
  if (RANK[own] > 0 && RANK[own] >= RANK[link])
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

/** The same as the pages read it. */
export function accessRecord(rights: Exclude<Rights, null | 'expired'>, facts: Facts): FileAccess {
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
