const KB = 1024
const MB = 1024 * KB
const GB = 1024 * MB
const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/**
 * Longest name of a file, the same as on the user's device. With a lower limit here, files with longer names
 * could never be uploaded.
 */
export const LONGEST_FILE_NAME = 512

/** Maximum sizes of request bodies and messages, in bytes. */
export const SIZES = {
  json: MB,
  picture: 512 * KB,
  thumbnail: 2 * MB,
  /** A font that an organisation or team shares. */
  font: 50_000_000,
  schema: 256 * KB,
  blob: 512 * MB,
  /** Larger blobs can be uploaded in parts of this size. */
  blobPart: 8 * MB,
  snapshot: GB,
  /** One part of a response to an external program, which an open editor computes and uploads. */
  restPart: 256 * MB,
  /** One response with a list of a file's changes. It stays in memory until the client has read it. */
  frames: 4 * MB,
  /** One message with a change to a file. Larger changes are split into several messages. */
  change: MB,
  /**
   * The change that merges a branch into its main file. It is sent to the clients in one piece, and stays in memory
   * until all of them have received it.
   */
  envelope: 64 * MB,
  roomText: 16 * KB,
  /** A JSON request about a whole library, with the list of its assets. */
  manifest: 32 * MB,
  /** One request with many small assets of a library. It is held in memory. */
  bundle: 32 * MB,
} as const

export const COUNTS = {
  /** Rows per page of a list. */
  page: 100,
  /** Hashes in one request. */
  hashes: 1000,
  editors: 100,
  cursors: 50,
  sessions: 300,
  peerColors: 12,
  presencePerSecond: 20,
  signalsPerSecond: 50,
  recoveryCodes: 10,
  /** Number of ids for new layers that a device reserves at a time. */
  idBlock: 1024,
  previewImages: 10_000,
  /** Maximum number of layers whose images an external program can request at once. */
  renders: 100,
  libraryAssets: 50_000,
  /**
   * Maximum number of values in the JSON body of a request. Requests about all assets of a large library stay below it.
   */
  values: 300_000,
  /**
   * Maximum number of values in the JSON list of a library's assets, which is larger than other requests. Parsing this
   * many values blocks all other requests for a moment.
   */
  manifestValues: 2_000_000,
  /** Comments in one request, when the comments of a newly shared file are uploaded. */
  carriedComments: 100,
} as const

/** How long sessions, codes and stored data are kept, in ms. */
export const LIFETIMES = {
  /**
   * Time from login until the user must log in again, however active they are. A change applies to new logins. Members
   * of organisations are also logged out after some time without activity (`IDLE_DEFAULT_HOURS`).
   */
  session: 90 * DAY,
  /** The same for users without an account, who read a file with an open link. */
  guestSession: 7 * DAY,
  /** The one-time code that an application exchanges for a session after login. */
  loginCode: MINUTE,
  /** The links in emails that confirm an address or reset a password. */
  emailLink: DAY,
  /** How long a user can open a file after entering the password of its link. */
  linkPass: DAY,
  /** How long an upload may take. */
  upload: DAY,
  /** The URL of an image that an external program requested. */
  renderedImage: HOUR,
  /** The data of a file after it was deleted from the trash. */
  deletedFile: 7 * DAY,
  /** Notifications that the user has read. */
  readNotification: 180 * DAY,
  /** Events in an organisation's activity log. */
  orgLog: 400 * DAY,
  /** Changes and snapshots that newer snapshots contain. They are kept to recover damaged files. */
  oldChanges: 30 * DAY,
  /** How long only the device that shared a file can upload its first content. */
  uploadClaim: 30 * DAY,
  /**
   * Ids of received reports about the use of libraries. A report that a client sends again within this time isn't
   * counted twice.
   */
  usageReportIds: 40 * DAY,
  /** Statistics about the use of libraries. */
  usageFigures: 2 * 365 * DAY,
} as const

/**
 * Device numbers, which are part of layer ids. Every device has a number up to `lastDevice`. If another device already
 * uses this number in a file or its branches, the device gets a different number for them, up to `lastInFamily`.
 */
export const ORDINALS = { first: 2, lastDevice: 1295, lastInFamily: 4095 } as const

export const TOKEN_DAYS = [1, 7, 30, 90] as const
export const TOKEN_SCOPES = ['files:read', 'variables:read', 'variables:write', 'teams:read'] as const

/**
 * Allowed requests per minute. `page`, `password` and `token` are counted by IP address, the others by
 * session. A whole class or office may share an address: 30 people can sign up at once, each loading about
 * ten pages. `files` is for actions on hundreds of files at once, such as moving them to the trash, restoring
 * or registering them.
 */
export const RATES = {
  page: 300,
  password: 60,
  token: 120,
  api: 600,
  files: 6000,
  blobs: 6000,
  hello: 600,
} as const
export type RateKind = keyof typeof RATES

/**
 * Number of attempts within a time window in ms. After that, the user has to wait until the window ends. If `all` is
 * set, `each` limits the attempts from one IP address, and `all` the attempts from all addresses together. Otherwise,
 * `each` limits the attempts of one account or, for `emails`, the emails to one recipient.
 */
export const TRIES = {
  filePassword: { each: 5, all: 100, window: 15 * MINUTE },
  twoFactor: { each: 5, window: 10 * MINUTE },
  password: { each: 10, all: 100, window: 15 * MINUTE },
  emails: { each: 5, window: HOUR },
  /** Uploads of schemas. Each build of the application has at most one new schema. */
  schemas: { each: 20, window: DAY },
} as const

/** What an account may use, unless an operator sets another limit for it. */
export const QUOTAS = {
  shared_files: 5000,
  storage_bytes: 50 * GB,
  uploads_per_day: 20_000,
  previews: 50,
  orgs_created: 10,
  invitations_per_day: 200,
  comments_per_minute: 30,
  rest_calls_per_day: 10_000,
  /** Enough for the first day of a company or school, when all its users sign up from the same IP address. */
  signups_per_ip_per_day: 300,
  signups_per_day: 500,
} as const
export type QuotaKind = keyof typeof QUOTAS

/** Who may create an account: `open` allows all users, `invite` only invited users, and `closed` no users. */
export const SIGNUP_MODES = ['open', 'invite', 'closed'] as const
