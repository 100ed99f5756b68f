const KB = 1024
const MB = 1024 * KB
const GB = 1024 * MB
const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** As long as on a computer: a file whose name the service refused would never leave that computer. */
export const LONGEST_FILE_NAME = 512

/** Largest bodies and messages, in bytes. */
export const SIZES = {
  json: MB,
  picture: 512 * KB,
  thumbnail: 2 * MB,
  /** Of a font that people share. */
  font: 50_000_000,
  schema: 256 * KB,
  blob: 512 * MB,
  /** Larger blobs may be sent in parts of `blobPart`. */
  blobPart: 8 * MB,
  snapshot: GB,
  /** One part of an editor's answer to an outside program. */
  restPart: 256 * MB,
  /** One answer with a list of frames: it waits in memory for its reader. */
  frames: 4 * MB,
  /** A change's message in one frame; larger changes are split. */
  change: MB,
  /** A merge's change goes into its room whole, and waits in memory for everybody there. */
  envelope: 64 * MB,
  roomText: 16 * KB,
  /** What a call says of a whole library: its list of assets. */
  manifest: 32 * MB,
  /** Many small pieces of a library in one call: they wait in memory. */
  bundle: 32 * MB,
} as const

export const COUNTS = {
  /** Rows of one page of a list. */
  page: 100,
  /** Hashes in one question. */
  hashes: 1000,
  editors: 100,
  cursors: 50,
  sessions: 300,
  peerColors: 12,
  presencePerSecond: 20,
  signalsPerSecond: 50,
  recoveryCodes: 10,
  /** Counters of layer ids handed out at a time. */
  idBlock: 1024,
  previewImages: 10_000,
  /** Layers that one call may ask pictures of. */
  renders: 100,
  libraryAssets: 50_000,
  /** In one call's JSON: each of a library's assets with its state, and its pictures. */
  values: 300_000,
  /** In the list of a library's assets. Reading so many takes a moment, and nobody else is answered then. */
  manifestValues: 2_000_000,
  /** Of a file that was shared just now, in one call. */
  carriedComments: 100,
} as const

/** How long things live, in ms. */
export const LIFETIMES = {
  session: 90 * DAY,
  guest: 7 * DAY,
  /** The code that a sign-in brings back, traded for the session. */
  code: MINUTE,
  letterCode: DAY,
  pass: DAY,
  upload: DAY,
  /** The address of a picture that an outside program asked for. */
  render: HOUR,
  deletedFile: 7 * DAY,
  /** Of the bell's entries that were read. */
  readNotice: 180 * DAY,
  /** Of an organisation's log. */
  orgLog: 400 * DAY,
  frames: 30 * DAY,
  uploadClaim: 30 * DAY,
  /** In which an application may tell again what was done with libraries. */
  usage: 40 * DAY,
  /** Of how libraries were used. */
  figures: 2 * 365 * DAY,
} as const

/** An installation's number in the account's devices, and in a family of files. */
export const ORDINALS = { first: 2, lastDevice: 1295, lastInFamily: 4095 } as const

export const TOKEN_DAYS = [1, 7, 30, 90] as const
export const TOKEN_SCOPES = ['files:read', 'variables:read', 'variables:write', 'teams:read'] as const

/**
 * Calls a minute; `page`, `password` and `token` by address, the others by session. A whole class, office or conference may
 * share an address: 30 people at once make their accounts, each over some ten pages. `files` are what people do with
 * hundreds of files at once, each a call or a few: throw them away, have them back, log in with them.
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

/** Tries before the next one has to wait for the window's end, in ms. */
export const TRIES = {
  filePassword: { each: 5, all: 100, window: 15 * MINUTE },
  twoFactor: { each: 5, window: 10 * MINUTE },
  password: { each: 10, all: 100, window: 15 * MINUTE },
  letters: { each: 5, window: HOUR },
  /** A new one comes with a new build of the application. */
  schemas: { each: 20, window: DAY },
} as const

/** What an account may use, unless an operator sets it otherwise. */
export const QUOTAS = {
  shared_files: 5000,
  storage_bytes: 50 * GB,
  uploads_per_day: 20_000,
  previews: 50,
  orgs_created: 10,
  invitations_per_day: 200,
  comments_per_minute: 30,
  rest_calls_per_day: 10_000,
  /** A company's or a school's first day: everybody signs up behind one address. */
  signups_per_ip_per_day: 300,
  signups_per_day: 500,
} as const
export type QuotaKind = keyof typeof QUOTAS

/** Who may make an account: everybody, the invited, nobody. */
export const SIGNUP_MODES = ['open', 'invite', 'closed'] as const
