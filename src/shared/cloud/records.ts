import { type Static, type TSchema, Type } from 'typebox'
import { ACTIVITY_KINDS } from './activity.ts'
import { LONGEST_FILE_NAME, SIGNUP_MODES, TOKEN_DAYS, TOKEN_SCOPES } from './limits.ts'

/** Creates the schema of a string that must be one of the given values. */
export const OneOf = <T extends string[]>(...values: T) => Type.Enum<T>(values)
export const OrNull = <S extends TSchema>(shape: S) => Type.Union([shape, Type.Null()])
export const Time = Type.Integer({ description: 'ms since 1970' })
export const Count = Type.Integer({ minimum: 0 })
export const Text = (maxLength: number, minLength = 0) => Type.String({ minLength, maxLength })
export const Email = Type.String({ pattern: '^[^\\s@]+@[^\\s@]+$', maxLength: 254 })
export const Sha1 = Type.String({ pattern: '^[0-9a-f]{40}$' })
export const Nothing = Type.Object({})

export const User = Type.Object({
  id: Type.String(),
  email: Type.String(),
  name: Type.String(),
  /** The picture as a data URL, or an empty string. */
  picture: Type.String(),
})
export type User = Static<typeof User>

export const SessionActivity = Type.Object({ activeAt: Time, idleLimitMs: OrNull(Count) })

export const Session = Type.Object({ token: Type.String(), expiresAt: Time, user: User })

export const SessionRow = Type.Object({
  id: Type.String(),
  client: Type.String(),
  ip: Type.String(),
  createdAt: Time,
  activeAt: Time,
  current: Type.Boolean(),
})

export const Profile = Type.Object({
  id: Type.String(),
  provider: OneOf('google', 'saml', 'password', 'dev'),
  email: Type.String(),
  name: Type.String(),
  picture: Type.String(),
  /** The person's profession. */
  role: Type.String(),
  viewHistory: Type.Boolean(),
  prefs: Type.Record(Type.String(), Type.Unknown()),
})
export type Profile = Static<typeof Profile>

export const Scope = OneOf(...TOKEN_SCOPES)
export const TokenDays = Type.Enum([...TOKEN_DAYS])
export const TokenInfo = Type.Object({
  id: Type.String(),
  description: Type.String(),
  scopes: Type.Array(Scope),
  createdAt: Time,
  expiresAt: OrNull(Time),
  lastUsedAt: OrNull(Time),
})
export type TokenInfo = Static<typeof TokenInfo>

export const Account = Type.Object({
  id: Type.String(),
  email: Type.String(),
  name: OrNull(Type.String()),
  sharedFiles: Count,
  storageBytes: Count,
  previews: Count,
  orgsCreated: Count,
  overrides: Type.Record(Type.String(), Count),
  suspendedAt: OrNull(Time),
  suspendedReason: OrNull(Type.String()),
  operator: Type.Boolean(),
})
export type Account = Static<typeof Account>

export const SignupSettings = Type.Object({
  signupMode: OneOf(...SIGNUP_MODES),
  accounts: Count,
  /** Size of all data on the server, in bytes. */
  serverStorageBytes: Count,
  /** Email addresses that may sign up without an invitation. */
  allowlist: Type.Array(Type.String()),
})
export type SignupSettings = Static<typeof SignupSettings>

/** How much the server uses of each limited resource. */
export const SpendGuard = Type.Object({
  metrics: Type.Array(Type.Object({ metric: Type.String(), used: Count, limit: OrNull(Count) })),
  /** Whether a limit is exceeded. In this case, no user can upload anything. */
  stopped: Type.Boolean(),
})
export type SpendGuard = Static<typeof SpendGuard>

export const EditorType = OneOf('design', 'buzz')
export const FileName = Text(LONGEST_FILE_NAME, 1)
export const FileRole = OneOf('owner', 'editor', 'viewer')
export const MemberRole = OneOf('editor', 'viewer')
export const LinkAccess = OneOf('none', 'viewer', 'editor')
export const ProtoAccess = OneOf('none', 'viewer')

export const FileAccess = Type.Object({
  role: FileRole,
  canEdit: Type.Boolean(),
  canComment: Type.Boolean(),
  canExport: Type.Boolean(),
  canDevMode: Type.Boolean(),
  /**
   * Whether the user's seat allows them to edit links and code for developers in a file that they can only
   * view.
   */
  develops: Type.Optional(Type.Boolean()),
  canShare: Type.Boolean(),
  canManage: Type.Boolean(),
  /**
   * Why the user can't edit the file although their role allows it: the organisation's rules for outsiders ("external")
   * or the user's type of seat ("seat").
   */
  capped: OrNull(OneOf('external', 'seat')),
  prototypeOnly: Type.Boolean(),
  /** Where the user's access comes from, such as "owner", "member" or "link". */
  via: Type.Array(Type.String()),
})
export type FileAccess = Static<typeof FileAccess>

/** Changes to the settings of a file's link. Settings in one request are validated together. */
export const LinkPatch = Type.Partial(
  Type.Object({
    linkAccess: LinkAccess,
    orgLinkAccess: LinkAccess,
    linkPassword: OrNull(Text(200, 1)),
    linkExpiresAt: OrNull(Time),
    viewersCanCopy: Type.Boolean(),
    protoLinkAccess: ProtoAccess,
    protoOrgLinkAccess: ProtoAccess,
  }),
)

/**
 * A file as one user sees it. Until the user enters the password of its link, people and settings are left
 * out.
 */
export const FileInfo = Type.Object({
  key: Type.String(),
  name: Type.String(),
  editorType: EditorType,
  role: FileRole,
  needsPassword: Type.Boolean(),
  link: Type.String(),
  linkAccess: LinkAccess,
  orgLinkAccess: LinkAccess,
  protoLinkAccess: ProtoAccess,
  protoOrgLinkAccess: ProtoAccess,
  linkExpiresAt: OrNull(Time),
  viewersCanCopy: Type.Boolean(),
  passwordProtected: Type.Boolean(),
  access: FileAccess,
  createdAt: Time,
  updatedAt: Time,
  trashedAt: OrNull(Time),
  branch: Type.Optional(Type.Object({ mainKey: Type.String() })),
  org: Type.Optional(
    Type.Object({
      id: Type.String(),
      name: Type.String(),
      teamId: OrNull(Type.String()),
      teamName: OrNull(Type.String()),
      /** Id of the file's folder. Null for drafts, and for users who aren't in the file's team. */
      projectId: OrNull(Type.String()),
      /** What all members of the organisation may do with the file because of its team's settings. */
      access: LinkAccess,
    }),
  ),
  /** Rules of the organisation, or of the team's workspace, for public links and for plugins in the file. */
  policy: Type.Optional(
    Type.Object({
      publicLinks: Type.Boolean(),
      passwordRequired: Type.Boolean(),
      linkExpiryMaxHours: OrNull(Type.Number()),
      passwordMode: OneOf('free', 'generated'),
      pluginApproval: OneOf('all', 'approved'),
      widgetApproval: OneOf('all', 'approved'),
    }),
  ),
})
export type FileInfo = Static<typeof FileInfo>

/** A file as it is returned in lists of files and when it is registered. */
export const CloudFile = Type.Object({
  key: Type.String(),
  name: Type.String(),
  editorType: EditorType,
  ownerId: Type.String(),
  ownerName: OrNull(Type.String()),
  createdAt: Time,
  updatedAt: Time,
  trashedAt: OrNull(Time),
  access: FileAccess,
})
export type CloudFile = Static<typeof CloudFile>

export const Draft = Type.Object({
  key: Type.String(),
  name: Type.String(),
  editorType: EditorType,
  createdAt: Time,
  updatedAt: Time,
  trashedAt: OrNull(Time),
})
export type Draft = Static<typeof Draft>

export const SharedFile = Type.Object({
  key: Type.String(),
  name: Type.String(),
  role: FileRole,
  owner: User,
  editorType: EditorType,
  updatedAt: Time,
})
export type SharedFile = Static<typeof SharedFile>

/** Set in the response to an invitation if no email was sent to the person. */
export const NoLetter = Type.Optional(Type.Boolean())

export const FileMember = Type.Object({
  email: Type.String(),
  userId: OrNull(Type.String()),
  name: Type.String(),
  picture: Type.Optional(Type.String()),
  role: FileRole,
  /** Whether the person was invited but hasn't joined yet. */
  pending: Type.Boolean(),
  noLetter: NoLetter,
})
export type FileMember = Static<typeof FileMember>

export const EditRequest = Type.Object({
  userId: Type.String(),
  email: Type.String(),
  name: Type.String(),
  picture: Type.String(),
})
export type EditRequest = Static<typeof EditRequest>

/** A person who has access to a file through its team. */
export const TeamPerson = Type.Object({
  userId: Type.String(),
  email: Type.String(),
  name: Type.String(),
  picture: Type.String(),
  role: OneOf('editor', 'viewer'),
  /** Whether the person is an owner, whose access can't be taken away. */
  owner: Type.Boolean(),
  excluded: Type.Boolean(),
})
export type TeamPerson = Static<typeof TeamPerson>

export const FileReport = Type.Object({
  key: Type.String(),
  role: FileRole,
  owner: OrNull(Type.Object({ name: Type.String(), email: Type.String(), picture: Type.String() })),
  /**
   * Where the file is in its organisation, for users who can see it there. `projectName` is null for drafts.
   */
  place: Type.Optional(
    Type.Object({
      kind: OneOf('org'),
      orgName: Type.String(),
      teamName: OrNull(Type.String()),
      projectName: OrNull(Type.String()),
    }),
  ),
  createdAt: Time,
  updatedAt: Time,
  lastEditedBy: OrNull(Type.String()),
  totalBytes: Count,
  storage: Type.Array(Type.Object({ kind: Type.String(), bytes: Count, count: Type.Optional(Count) })),
  versions: Count,
  branches: Count,
  comments: Type.Object({ threads: Count, open: Count }),
  /** Usage and limits of the owner's account. Returned only to the owner. */
  quota: Type.Optional(
    Type.Object({
      storageBytes: Count,
      storageLimit: Count,
      files: Count,
      filesLimit: Count,
      previews: Count,
      previewsLimit: Count,
    }),
  ),
})
export type FileReport = Static<typeof FileReport>

export const FileEvent = Type.Object({
  id: Type.String(),
  at: Time,
  kind: OneOf(...ACTIVITY_KINDS),
  /** What exactly happened: a key of `FILE_ACTIONS`. */
  action: Type.String(),
  actor: OrNull(Type.String()),
  detail: OrNull(Type.String()),
})

export const Version = Type.Object({
  id: Type.String(),
  kind: Type.String(),
  title: OrNull(Type.String()),
  description: OrNull(Type.String()),
  createdAt: Time,
  seq: Count,
  sizeBytes: Count,
  restoredFrom: OrNull(Type.String()),
  libraryVersion: OrNull(Count),
  editors: Type.Array(Type.Object({ id: Type.String(), name: Type.String() })),
})
export type Version = Static<typeof Version>

export const BranchReview = Type.Object({
  id: Type.String(),
  state: OneOf('in-review', 'approved', 'changes-suggested', 'closed'),
  requestedBy: OrNull(Type.String()),
  description: Type.String(),
  createdAt: Time,
  reviewers: Type.Array(
    Type.Object({
      userId: Type.String(),
      name: OrNull(Type.String()),
      verdict: OneOf('pending', 'approved', 'changes-suggested'),
      comment: Type.String(),
      at: OrNull(Time),
    }),
  ),
})

export const Branch = Type.Object({
  mainKey: Type.String(),
  branchKey: Type.String(),
  name: Type.String(),
  createdBy: Type.Object({ id: Type.String(), name: OrNull(Type.String()) }),
  createdAt: Time,
  status: OneOf('active', 'archived', 'merged'),
  /** Number of the last change in the main file that the branch contains. */
  baseSeq: Count,
  mainSeenSeq: Count,
  archivedAt: OrNull(Time),
  mergedAt: OrNull(Time),
  mergedBy: OrNull(Type.String()),
  mergeVersionId: OrNull(Type.String()),
  review: OrNull(BranchReview),
})
export type Branch = Static<typeof Branch>
