import type { FileInfo } from '../../shared/cloud/records.ts'
import { reachOf } from '../sharing/people.ts'

type ProtoAccess = Pick<FileInfo, 'protoLinkAccess' | 'protoOrgLinkAccess'>

/** Who may look at a prototype by its link. */
export type Audience = 'invited' | 'org' | 'anyone'

/** From the fewest people to the most. */
export const AUDIENCES: readonly Audience[] = ['invited', 'org', 'anyone']

/** Whom the prototype's own access lets in, and whom the file's does anyway, where those are more. */
export function audiencesOf(info: FileInfo): { own: Audience; byFile: Audience | null } {
  const own = prototypeAudience(info)
  const { audience } = reachOf(info)
  return { own, byFile: AUDIENCES.indexOf(audience) > AUDIENCES.indexOf(own) ? audience : null }
}

function prototypeAudience(info: ProtoAccess): Audience {
  if (info.protoLinkAccess === 'viewer') return 'anyone'
  return info.protoOrgLinkAccess === 'viewer' ? 'org' : 'invited'
}

/** `inOrg`: the file belongs to an organisation. */
export const audiencePatch = (audience: Audience, inOrg: boolean): Partial<ProtoAccess> => ({
  protoLinkAccess: audience === 'anyone' ? 'viewer' : 'none',
  ...(inOrg && { protoOrgLinkAccess: audience === 'org' ? 'viewer' : 'none' }),
})
