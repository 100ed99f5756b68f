/**
 * Records that control access to an organisation: identity providers, domains, networks and policies. Times
 * are in ms since 1970.
 */
import type { DataRegion, IdpProvider, PolicyAudience, PolicyCadence } from '../governance.ts'
import type { PersonRef } from './records.ts'

/** Information about a SCIM token. The secret itself is returned only once, when the token is generated. */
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
  /** The certificate itself, in PEM format. The service verifies login responses with it. */
  pem?: string
}

/** Connection data that an identity provider publishes about itself. */
export interface IdpConnection {
  idpEntityId: string
  /** URL at which users log in. */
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
  /** When a user last completed a test login through this provider. */
  testedAt: number | null
  updatedAt: number
  domains?: string[]
  scim?: Scim
}

/**
 * What an admin enters to connect an identity provider: the URL of its metadata, the metadata itself, or the fields
 * `idpEntityId`, `ssoUrl` and `certificate`.
 */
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
  /** Whether the service offers login with Google. Missing if this isn't known. */
  google?: boolean
}

export interface RegionStatus {
  region: DataRegion
  files: { total: number; moved: number }
  libraries: { total: number; moved: number }
  /** Key of the file or library that was moved to the region last. */
  moving: string | null
  /**
   * Number of files and libraries that couldn't be moved, because some of their data is lost. They aren't
   * included in the totals.
   */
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
  /** Number of people whom the range would have blocked in the last seven days. */
  wouldBlock7d: number
  /** When the range's current test period began. */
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
  /** The caller's IP address as seen by the service. */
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
  /** Key of the file that was encrypted last. */
  file?: string | null
  /**
   * Number of files that couldn't be encrypted, because some of their data is lost. They aren't included in
   * the totals.
   */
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
