/** What a file's history tells, coarse enough to filter by. */
export const ACTIVITY_KINDS = [
  'created',
  'edited',
  'named',
  'sharing',
  'link',
  'moved',
  'trashed',
  'restored',
  'merged',
  'published',
  'viewed',
] as const
export type ActivityKind = (typeof ACTIVITY_KINDS)[number]

/** What happened, each with its kind. The comment says what stands beside it as detail. */
export const FILE_ACTIONS = {
  created: 'created',
  /** The name of the file it was made from. */
  duplicated: 'created',
  edited: 'edited',
  /** The file's new name. */
  renamed: 'named',
  /** A version's title. */
  named: 'named',
  /** An address: joined, was asked to join, or has another role now. */
  invited: 'sharing',
  removed: 'sharing',
  left: 'sharing',
  /** The new owner. */
  transferred: 'sharing',
  /** Whom the link lets in: "none", "viewer" or "editor". */
  link: 'link',
  'link-password': 'link',
  'link-settings': 'link',
  trashed: 'trashed',
  untrashed: 'restored',
  /** The version it went back to. */
  restored: 'restored',
  /** The branch. */
  merged: 'merged',
  viewed: 'viewed',
} as const satisfies Record<string, ActivityKind>
export type FileAction = keyof typeof FILE_ACTIONS
