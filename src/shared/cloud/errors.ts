/** Error codes of the service, each with its HTTP status. */
export const REFUSALS = {
  invalid: 400,
  hash_mismatch: 400,
  two_factor_invalid: 400,
  /** The codes up to `account_deleted` end the session. */
  session_ended: 401,
  /** The user logged out, here or from another device. The device must no longer show the account's data. */
  logged_out: 401,
  idle_timeout: 401,
  account_deleted: 401,
  /** A guest requested something that requires an account. The guest session stays valid. */
  login_required: 401,
  forbidden: 403,
  password_wrong: 403,
  account_suspended: 403,
  /** The organisation's settings allow only admins to do this. */
  admins_only: 403,
  /** The organisation doesn't admit guests. */
  guest_blocked: 403,
  quota_exceeded: 403,
  /** The user's seat in the organisation doesn't include this feature. */
  seat_required: 403,
  /** Only main files in folders can be published as libraries, not drafts or branches. */
  draft_cannot_publish: 403,
  branch_cannot_publish: 403,
  /**
   * The user must meet a rule of the organisation before they can access its content. `gate` in the response
   * describes the rule.
   */
  two_factor_required: 403,
  ip_restricted: 403,
  policy_required: 403,
  guest_expired: 403,
  /**
   * The file's team was deleted or its folder is in the trash. Restoring the team or folder makes the file
   * accessible again.
   */
  place_closed: 403,
  /** The request comes from the network of an organisation that blocks other accounts there. */
  network_restricted: 403,
  /** The organisation's settings or plan exclude this action. Other requests still work. */
  export_restricted: 403,
  governance_plus_required: 403,
  /**
   * Also returned for things that exist but that the user may not see, so that nobody can find out what
   * exists.
   */
  not_found: 404,
  /** The file is registered, but its document hasn't been uploaded yet. */
  no_snapshot: 404,
  no_route: 404,
  multipart_unavailable: 404,
  taken: 409,
  /**
   * The TXT record of a domain wasn't found or, below, another organisation has already verified the domain.
   */
  domain_unverified: 409,
  domain_taken: 409,
  /** The change had already been made. Clients treat this as success. */
  already: 409,
  /** The font family already has styles, and the request doesn't say that they should be replaced. */
  family_exists: 409,
  /** Setting up two-factor authentication took too long: the authenticator's key has expired. */
  setup_expired: 409,
  head_moved: 409,
  uploading_elsewhere: 409,
  not_empty: 409,
  /** The file isn't in the trash any more, because a user restored it. It wasn't deleted. */
  not_trashed: 409,
  /** The file isn't a draft of this user any more: it has another owner or belongs to an organisation. */
  no_draft: 409,
  /** The file was deleted. Clients may discard their copy of a draft only after this code. */
  gone: 410,
  link_expired: 410,
  too_large: 413,
  rate_limited: 429,
  /** The server is overloaded. The client should send the request again later. */
  busy: 503,
  /** The encryption key of the organisation's files can't be read. */
  key_unavailable: 503,
  /** The server's disk is full, or the file has no layer ids left for another device. */
  capacity_reached: 503,
} as const

export type RefusalCode = keyof typeof REFUSALS

/** The JSON body of every error response. */
export interface RefusalBody {
  /** Message to show to the user. */
  error: string
  /** Missing if the HTTP status says enough. */
  code?: RefusalCode
  /** For `invalid`: name of the field with the invalid value. */
  field?: string
  /**
   * For `not_found`: the service has never known this file, not even as a deleted one. This happens after the
   * service was restored from a backup.
   */
  unknown?: true
  /** For `quota_exceeded`: the exceeded quota and its limit. */
  kind?: string
  limit?: number
  /** For a daily quota: how much is left today. */
  left?: number
  /** Whether the limit is that of the file's owner, not the caller's. */
  ofOwner?: true
  /**
   * The rule that the user must meet before they can access the organisation's content, with the
   * organisation's id.
   */
  gate?: { kind: string; orgId: string; [field: string]: unknown }
  /** For `domain_unverified`: the TXT records that were found. */
  found?: string[]
  /** When a network range can be enforced, because its test period ends. Null if no test is running. */
  enforceableAt?: number | null
  /** For `rate_limited`: seconds to wait before the next request. */
  retryAfter?: number
}

/** Error codes with which a login returns to the application, in the parameter `error`. */
export const SIGN_IN_ERRORS = [
  'access_denied',
  'signup_closed',
  'account_suspended',
  'sso_required',
  'saml_invalid',
  'email_unconfirmed',
  'network_restricted',
] as const
export type SignInErrorCode = (typeof SIGN_IN_ERRORS)[number]
