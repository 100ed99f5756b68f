import type { FileInfo } from '../../shared/cloud/records.ts'
import { generalAccessOf } from '../sharing/file-sharing.ts'

type ProtoAccess = Pick<FileInfo, 'protoLinkAccess' | 'protoOrgLinkAccess'>

/** Who can open a prototype with its link. */
export type Audience = 'invited' | 'org' | 'anyone'

/** All audiences, from the smallest to the largest. */
export const AUDIENCES: readonly Audience[] = ['invited', 'org', 'anyone']

/**
 * Returns who can open a prototype. `own` is the prototype's own setting. Everyone who can open the file can open its
 * prototype, too. `byFile` says who that is if it is a larger group, and is null otherwise.
 */
export function prototypeAudiencesOf(info: FileInfo): { own: Audience; byFile: Audience | null } {
  const own = prototypeAudience(info)
  const { audience } = generalAccessOf(info)
  return { own, byFile: AUDIENCES.indexOf(audience) > AUDIENCES.indexOf(own) ? audience : null }
}

function prototypeAudience(info: ProtoAccess): Audience {
  if (info.protoLinkAccess === 'viewer') return 'anyone'
  return info.protoOrgLinkAccess === 'viewer' ? 'org' : 'invited'
}

/**
 * Returns the changes to a file's settings that open its prototype to an audience. `inOrg` says whether the file
 * belongs to an organisation.
 */
export const audienceSettings = (audience: Audience, inOrg: boolean): Partial<ProtoAccess> => ({
  protoLinkAccess: audience === 'anyone' ? 'viewer' : 'none',
  ...(inOrg && { protoOrgLinkAccess: audience === 'org' ? 'viewer' : 'none' }),
})
