/** Categories of events in a file's activity history, by which users can filter it. */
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

/**
 * The actions in a file's activity history, each with its category. Some actions are stored with a `detail`, which the
 * comments below describe.
 */
export const FILE_ACTIONS = {
  created: 'created',
  /** Detail: name of the file that was duplicated. */
  duplicated: 'created',
  edited: 'edited',
  /** Detail: the file's new name. */
  renamed: 'named',
  /** Detail: title of the version that was named. */
  named: 'named',
  /** Detail: email address of a person who joined, was invited or got another role. */
  invited: 'sharing',
  removed: 'sharing',
  left: 'sharing',
  /** Detail: the new owner. */
  transferred: 'sharing',
  /** Detail: what the link allows: "none", "viewer" or "editor". */
  link: 'link',
  'link-password': 'link',
  'link-settings': 'link',
  trashed: 'trashed',
  untrashed: 'restored',
  /** Detail: the version that was restored. */
  restored: 'restored',
  /** Detail: the branch that was merged. */
  merged: 'merged',
  viewed: 'viewed',
} as const satisfies Record<string, ActivityKind>
export type FileAction = keyof typeof FILE_ACTIONS
