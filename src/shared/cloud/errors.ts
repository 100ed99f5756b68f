/** Error codes of the service, each with its HTTP status. */
export const REFUSALS = {
  invalid: 400,
  hash_mismatch: 400,
  two_factor_invalid: 400,
  /** The session has ended. This also applies to the next three codes. */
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
   * The user doesn't meet an access rule of the organisation. This code and the next three name the kind of rule, and
   * `gate` in the response contains the details.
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
  /** The request comes from an organisation's network, in which only accounts of this organisation may be used. */
  network_restricted: 403,
  /**
   * The organisation's settings (`export_restricted`) or its plan (`governance_plus_required`) don't allow this action.
   * The user still has access to everything else.
   */
  export_restricted: 403,
  governance_plus_required: 403,
  /**
   * The requested object doesn't exist, or the user may not see it. Both cases have the same code, so that users can't
   * find out which objects exist.
   */
  not_found: 404,
  /** The file is registered, but its document hasn't been uploaded yet. */
  no_snapshot: 404,
  no_route: 404,
  multipart_unavailable: 404,
  taken: 409,
  /**
   * The TXT record that proves who owns the domain wasn't found. The next code means that another organisation has
   * already verified the domain.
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
  /** The server's disk is full, or there are no ids left for new layers that this device adds to the file. */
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
   * For `not_found`: the service has no record of this file, not even of its deletion. This happens after the service
   * was restored from an older backup.
   */
  unknown?: true
  /** For `quota_exceeded`: the exceeded quota and its limit. */
  kind?: string
  limit?: number
  /** For a daily quota: how much is left today. */
  left?: number
  /** Whether the exceeded quota belongs to the file's owner, not to the caller. */
  ofOwner?: true
  /**
   * The rule that the user must meet before they can access the organisation's content, with the
   * organisation's id.
   */
  gate?: { kind: string; orgId: string; [field: string]: unknown }
  /** For `domain_unverified`: the TXT records that were found. */
  found?: string[]
  /**
   * Time from which a network range can be enforced, which is when its test period ends. Null if the range isn't being
   * tested.
   */
  enforceableAt?: number | null
  /** For `rate_limited`: seconds to wait before the next request. */
  retryAfter?: number
}

/**
 * Error codes of a failed login. The service redirects the user back to the application with the code in the URL
 * parameter `error`.
 */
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
