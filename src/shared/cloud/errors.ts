/** The codes a refusal carries beside its sentence, each with the status it comes with. */
export const REFUSALS = {
  invalid: 400,
  hash_mismatch: 400,
  two_factor_invalid: 400,
  /** These end the session. */
  session_ended: 401,
  /** Its person ended it, here or elsewhere: whoever has the computer now reads nothing of theirs. */
  logged_out: 401,
  idle_timeout: 401,
  account_deleted: 401,
  /** A guest tries what needs an account. The session lives on. */
  login_required: 401,
  forbidden: 403,
  password_wrong: 403,
  account_suspended: 403,
  /** The organisation leaves this to its admins. */
  admins_only: 403,
  /** The organisation lets nobody in from outside. */
  guest_blocked: 403,
  quota_exceeded: 403,
  /** The person's seat is too small for this. */
  seat_required: 403,
  /** Libraries are published from folders, and from main files. */
  draft_cannot_publish: 403,
  branch_cannot_publish: 403,
  /** An organisation's rules keep its content closed. `gate` says what opens it. */
  two_factor_required: 403,
  ip_restricted: 403,
  policy_required: 403,
  guest_expired: 403,
  /** The file's team was deleted, or its folder: it opens again when that is restored. */
  place_closed: 403,
  /** The network belongs to an organisation that lets nobody else in from there. */
  network_restricted: 403,
  /** These refuse one action alone. */
  export_restricted: 403,
  governance_plus_required: 403,
  /** Unknown and forbidden look alike. */
  not_found: 404,
  /** The file was registered, its first content hasn't arrived. */
  no_snapshot: 404,
  no_route: 404,
  multipart_unavailable: 404,
  taken: 409,
  /** A domain: its record wasn't found, or another organisation has it. */
  domain_unverified: 409,
  domain_taken: 409,
  /** The change had happened before: counts as done. */
  already: 409,
  /** Styles of the font's family are there, and nobody chose to replace them. */
  family_exists: 409,
  /** The authenticator's key waited too long for its first code. */
  setup_expired: 409,
  head_moved: 409,
  uploading_elsewhere: 409,
  not_empty: 409,
  /** Somebody took it out of the trash: it isn't deleted. */
  not_trashed: 409,
  /** The file was given away, or lies in an organisation now. */
  no_draft: 409,
  /** The file was deleted: only now may a client drop a draft. */
  gone: 410,
  link_expired: 410,
  too_large: 413,
  rate_limited: 429,
  /** To be sent again. */
  busy: 503,
  /** What an organisation's files are encrypted with can't be read. */
  key_unavailable: 503,
  /** The disk is full, or a family of files has no number left for another computer. */
  capacity_reached: 503,
} as const

export type RefusalCode = keyof typeof REFUSALS

/** The JSON body of every refusal. */
export interface RefusalBody {
  /** A sentence for the person. */
  error: string
  /** Missing where nothing but the status matters. */
  code?: RefusalCode
  /** invalid: the field at fault. */
  field?: string
  /** not_found: the service never heard of the file. It knows deleted ones, and those of others. */
  unknown?: true
  /** quota_exceeded. */
  kind?: string
  limit?: number
  /** Of a day's limit, what is left today. */
  left?: number
  /** The limit is that of a file's owner, who is somebody else than whoever called. */
  ofOwner?: true
  /** What stands before an organisation's content, with the organisation's id. */
  gate?: { kind: string; orgId: string; [field: string]: unknown }
  /** domain_unverified: the records that were found. */
  found?: string[]
  /** A network range whose test isn't over: when it is; null while none runs. */
  enforceableAt?: number | null
  /** rate_limited: seconds. */
  retryAfter?: number
}

/** What `/auth/login` brings back as `error` when no session came of it. */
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
