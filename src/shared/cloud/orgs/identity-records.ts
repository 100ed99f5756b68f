/** How people get in: identity providers, domains, networks, policies. Times are ms since 1970. */
import type { DataRegion, IdpProvider, PolicyAudience, PolicyCadence } from '../governance.ts'
import type { PersonRef } from './records.ts'

/** A token's public side; its secret is said once, when it is made. */
export interface ScimTokenInfo {
  id: string
  createdAt: number
  createdBy: PersonRef | null
  lastUsedAt: number | null
}
export interface GeneratedScimToken {
  token: string
  info: ScimTokenInfo
}
export interface Scim {
  baseUrl: string
  token: ScimTokenInfo | null
}

export type IdpSigning = 'assertion' | 'assertion_or_response'

export interface IdpCertificate {
  sha256: string
  subject: string
  notAfter: number
  /** The certificate itself, where answers are held against it. */
  pem?: string
}

/** What an identity provider says of itself. */
export interface IdpConnection {
  idpEntityId: string
  /** Where people log in. */
  ssoUrl: string
  certificates: IdpCertificate[]
  metadataUrl: string | null
}

export interface IdpConfig extends IdpConnection {
  tenantId: string
  provider: IdpProvider
  name?: string
  signing: IdpSigning
  spEntityId: string
  spAcsUrl: string
  startUrl: string
  /** When somebody last signed in through it as a test. */
  testedAt: number | null
  updatedAt: number
  domains?: string[]
  scim?: Scim
}

/** One connection: an address, or the metadata itself, or the three fields. */
export interface IdpInput {
  provider: IdpProvider
  name?: string
  signing?: IdpSigning
  metadataUrl?: string
  metadataXml?: string
  idpEntityId?: string
  ssoUrl?: string
  certificate?: string
}

export interface OrgDomain {
  domain: string
  verified: boolean
  verifiedAt: number | null
  txtRecord: string
  createdAt: number
  tenantId?: string | null
}

export interface IdentityOverview {
  authMethod: 'any' | 'google' | 'saml'
  idp: IdpConfig | null
  scim: Scim | null
  domains: OrgDomain[]
  domainCapture: boolean
  /** Whether the service offers to log in with Google; missing where that isn't known. */
  google?: boolean
}

export interface RegionStatus {
  region: DataRegion
  files: { total: number; moved: number }
  libraries: { total: number; moved: number }
  /** What the last step moved. */
  moving: string | null
  /** Files and libraries that the last step left out, and didn't count, because bytes of them are lost. */
  lost?: number
  available: boolean
}

export interface AllowlistRange {
  id: string
  cidr: string
  createdAt: number
  createdBy: PersonRef
}
export interface IpAllowlist {
  enabled: boolean
  ranges: AllowlistRange[]
}
export type NetworkState = 'testing' | 'enforced' | 'disabled'
export interface NetworkRange extends AllowlistRange {
  state: NetworkState
  /** People whom it would have kept out in the last seven days. */
  wouldBlock7d: number
  /** When its present test began. */
  testingSince?: number | null
}

export interface OrgPolicy {
  id: string
  title: string
  text: string
  audience: PolicyAudience
  cadence: PolicyCadence
  enabledAt: number | null
  disabledAt: number | null
  createdBy: PersonRef | null
  createdAt: number
  acknowledgedCount: number
}
export type PolicyInput = Pick<OrgPolicy, 'title' | 'text' | 'audience' | 'cadence'>

export interface GovernanceOverview {
  governancePlus: boolean
  /** Where the service sees the caller. */
  callerIp: string
  ipAllowlist: IpAllowlist
  networkRanges: NetworkRange[]
  policies: OrgPolicy[]
}

export interface EkmState {
  enabled: boolean
  state: 'ok' | null
  checkedAt: number | null
  files?: number
  encrypted?: number
  /** What the last step encrypted. */
  file?: string | null
  /** Files that the last step left out, and didn't count, because bytes of them are lost. */
  lost?: number
}

export interface DeveloperLogEntry {
  uuid: string
  timestamp: string
  action: { event_name: string; event_source: string }
  actor: {
    user_id: string | null
    user_name: string | null
    user_email: string | null
    token_name: string | null
    token_type: string
  }
  resource: { id_or_key: string; name: string; type: string; org_id: string }
  context: { ip_address: string; city: string; country_region: string; country: string }
}
export interface DeveloperLogQuery {
  token_name?: string
  user_email?: string
  ip_address?: string
  token_type?: string
  event_source?: string
  date_range?: string
  cursor?: string
  limit?: number
}
export interface DeveloperLogPage {
  items: DeveloperLogEntry[]
  cursor: string | null
  has_more: boolean
}
