import type { FileInfo } from '../../shared/cloud/records.ts'

type ProtoAccess = Pick<FileInfo, 'protoLinkAccess' | 'protoOrgLinkAccess'>

/** Who may look at a prototype by its link. */
export type Audience = 'invited' | 'org' | 'anyone'

export function prototypeAudience(info: ProtoAccess): Audience {
  if (info.protoLinkAccess === 'viewer') return 'anyone'
  return info.protoOrgLinkAccess === 'viewer' ? 'org' : 'invited'
}

/** `inOrg`: the file belongs to an organisation. */
export const audiencePatch = (audience: Audience, inOrg: boolean): Partial<ProtoAccess> => ({
  protoLinkAccess: audience === 'anyone' ? 'viewer' : 'none',
  ...(inOrg && { protoOrgLinkAccess: audience === 'org' ? 'viewer' : 'none' }),
})
