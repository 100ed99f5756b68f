import { type Static, Type } from 'typebox'
import { Key } from './file-routes.ts'
import type { OrgFile, OrgInfo, OrgTeam } from './orgs/records.ts'
import {
  Count,
  EditorType,
  Email,
  FileName,
  MemberRole,
  NoLetter,
  Nothing,
  OneOf,
  OrNull,
  Text,
  Time,
  User,
} from './records.ts'
import type { Route } from './route.ts'

/**
 * Creates a schema for a record of the TypeScript type `T`. At runtime, only the presence of the listed fields is
 * checked.
 */
const recordWithFields = <T>(...fields: (keyof T & string)[]) =>
  Type.Unsafe<T>(Type.Object(Object.fromEntries(fields.map((field) => [field, Type.Unknown()]))))

const Org = recordWithFields<OrgInfo>('id', 'name', 'iconUrl', 'role', 'seat', 'counts', 'settings')
const Team = recordWithFields<OrgTeam>(
  'id',
  'orgId',
  'name',
  'visibility',
  'orgAccess',
  'me',
  'memberCount',
  'ownerId',
)
const File = recordWithFields<OrgFile>(
  'key',
  'name',
  'editorType',
  'ownerId',
  'orgId',
  'teamId',
  'projectId',
  'access',
)
const Files = Type.Object({ files: Type.Array(File) })
const NewFile = Type.Object({ key: Key, name: FileName, editorType: Type.Optional(EditorType) })
const OrgRole = OneOf('admin', 'member', 'guest')

export const OrgSummary = Type.Object({
  id: Type.String(),
  name: Type.String(),
  role: OrgRole,
  iconUrl: OrNull(Type.String()),
})

/** A member of a team or folder: a person, an invited email address or a user group. */
export const OrgMember = Type.Object({
  /**
   * "u:" and a user id, "e:" and the email address of a person who hasn't joined yet, or "g:" and the id of a
   * user group.
   */
  principal: Type.String(),
  person: OrNull(User),
  group: OrNull(Type.Object({ name: Type.String(), memberCount: Count })),
  email: OrNull(Type.String()),
  pending: Type.Boolean(),
  role: MemberRole,
  admin: Type.Boolean(),
  owner: Type.Boolean(),
  /** Whether a folder's member has access through the team or a parent folder. */
  inherited: Type.Boolean(),
  noLetter: NoLetter,
})
export type OrgMember = Static<typeof OrgMember>

export const TeamRequest = Type.Object({
  userId: Type.String(),
  person: Type.Object({ name: Type.String(), email: Type.String(), picture: Type.String() }),
})
export type TeamRequest = Static<typeof TeamRequest>

/** A folder of a team. */
export const OrgProject = Type.Object({
  id: Type.String(),
  name: Type.String(),
  teamId: Type.String(),
  parentId: OrNull(Type.String()),
  access: OneOf('inherited', 'limited'),
  me: MemberRole,
  folderCount: Type.Integer(),
  trashedAt: OrNull(Time),
})
export type OrgProject = Static<typeof OrgProject>
const Trash = Type.Object({ projects: Type.Array(OrgProject), files: Type.Array(File) })

const Name = Type.String({ minLength: 1, maxLength: 100, pattern: '\\S' })
const Id = Text(64, 1)
const OneOrg = Type.Object({ org: Org })
const OneTeam = Type.Object({ team: Team })
const OneProject = Type.Object({ project: OrgProject })
const Members = Type.Object({
  members: Type.Array(OrgMember),
  /** Whether the invitation of a user outside the organisation has to be approved by an admin. */
  asked: Type.Optional(Type.Boolean()),
})
/** An invitation for a person, by email address, or for a user group. */
const Invited = { email: Type.Optional(Email), groupId: Type.Optional(Id), role: MemberRole }
const Requests = Type.Object({ requests: Type.Array(TeamRequest) })
const FolderAccess = OneOf('inherited', 'limited')

/**
 * Routes for organisations, their teams, and the teams' folders, which are called projects here. All people in the
 * organisation, including guests, may use a route unless its comment says otherwise. If the caller isn't allowed to see
 * something, the response is the same as if it didn't exist.
 */
export const orgRoutes = {
  'GET /orgs': { who: 'account', answer: Type.Object({ orgs: Type.Array(OrgSummary) }) },
  'POST /orgs': {
    who: 'account',
    /**
     * `importSharedFiles` moves the files that the user has shared to a team of the new organisation, and
     * adds the people with whom they were shared.
     */
    body: Type.Object({ name: Name, importSharedFiles: Type.Optional(Type.Boolean()) }),
    answer: OneOrg,
  },
  /**
   * Returns the organisation. `gate` names a rule that the user must meet before they can access its content.
   */
  'GET /orgs/:org': { who: 'account', beforeGates: true, answer: OneOrg },
  /** Renames the organisation. Only for admins. */
  'PATCH /orgs/:org': {
    who: 'account',
    beforeGates: true,
    body: Type.Object({ name: Name }),
    answer: OneOrg,
  },
  /** Deletes the organisation. Only for admins, who must confirm its name. */
  'DELETE /orgs/:org': {
    who: 'account',
    beforeGates: true,
    body: Type.Object({ confirmName: Text(100) }),
    answer: Nothing,
  },
  /** Leaves the organisation. Its last admin can't leave. */
  'DELETE /orgs/:org/me': { who: 'account', beforeGates: true, answer: Nothing },
  /** Searches the organisation's people and user groups. Only for members, not for guests. */
  'GET /orgs/:org/people': {
    who: 'account',
    query: Type.Object({
      text: Type.Optional(Text(200)),
      limit: Type.Optional(Type.String({ pattern: '^[1-9]\\d{0,4}$' })),
    }),
    answer: Type.Object({ people: Type.Array(User), groups: Type.Array(Type.Unknown()) }),
  },

  'GET /orgs/:org/teams': {
    who: 'account',
    /** "mine" lists the teams that the user is in, "browse" all teams that the user may see. */
    query: Type.Object({ filter: Type.Optional(OneOf('mine', 'browse')) }),
    answer: Type.Object({ teams: Type.Array(Team) }),
  },
  /** Creates a team. Only for members or, if the organisation requires it, for admins. */
  'POST /orgs/:org/teams': {
    who: 'account',
    body: Type.Object({
      name: Name,
      workspaceId: Type.Optional(OrNull(Id)),
      orgAccess: Type.Optional(OneOf('none', 'viewer', 'editor')),
      visibility: Type.Optional(OneOf('visible', 'hidden')),
    }),
    answer: OneTeam,
  },
  'GET /teams/:team': { who: 'account', answer: OneTeam },
  /**
   * Returns the data for a team's page. `members` is empty for users outside the team. `requests` is empty for all
   * users except team admins.
   */
  'GET /teams/:team/page': {
    who: 'account',
    answer: Type.Object({
      team: Team,
      folders: Type.Array(OrgProject),
      members: Type.Array(OrgMember),
      requests: Type.Array(TeamRequest),
    }),
  },
  /**
   * Changes a team. Only for team admins. The same applies to the team's other routes below, unless their comments say
   * otherwise.
   */
  'PATCH /teams/:team': {
    who: 'account',
    body: Type.Partial(
      Type.Object({
        name: Name,
        description: Text(1000),
        orgAccess: OneOf('none', 'viewer', 'editor'),
        visibility: OneOf('visible', 'hidden'),
      }),
    ),
    answer: OneTeam,
  },
  'DELETE /teams/:team': { who: 'account', answer: Nothing },
  'POST /teams/:team/restore': { who: 'account', answer: OneTeam },
  /** Makes another member of the team its owner. */
  'POST /teams/:team/transfer': { who: 'account', body: Type.Object({ userId: Id }), answer: OneTeam },
  /**
   * Joins a team, or requests to join if the team isn't open to all members of the organisation. For members of the
   * organisation who can see the team.
   */
  'POST /teams/:team/join': {
    who: 'account',
    answer: Type.Object({ status: OneOf('joined', 'requested') }),
  },
  /** Lists the members of a team. For all members of the team. */
  'GET /teams/:team/members': { who: 'account', answer: Members },
  /**
   * Adds a person or user group to a team. For the team's editors, but only team admins can appoint admins.
   */
  'PUT /teams/:team/members': {
    who: 'account',
    body: Type.Object({ ...Invited, admin: Type.Optional(Type.Boolean()) }),
    answer: Members,
  },
  'PATCH /teams/:team/members/:principal': {
    who: 'account',
    body: Type.Partial(Type.Object({ role: MemberRole, admin: Type.Boolean() })),
    answer: Members,
  },
  /** Removes a person or user group from a team. All members may remove themselves. */
  'DELETE /teams/:team/members/:principal': { who: 'account', answer: Members },
  'GET /teams/:team/requests': { who: 'account', answer: Requests },
  'POST /teams/:team/requests/:user': {
    who: 'account',
    body: Type.Object({ approve: Type.Boolean() }),
    answer: Requests,
  },

  /**
   * Lists a team's folders. For all users who can see the folders. Creating and changing folders requires an editor of
   * the team.
   */
  'GET /teams/:team/projects': {
    who: 'account',
    query: Type.Object({ parent: Type.Optional(Id) }),
    answer: Type.Object({ projects: Type.Array(OrgProject) }),
  },
  'POST /teams/:team/projects': {
    who: 'account',
    body: Type.Object({
      name: Name,
      parentId: Type.Optional(OrNull(Id)),
      access: Type.Optional(FolderAccess),
    }),
    answer: OneProject,
  },
  'GET /projects/:project': { who: 'account', answer: OneProject },
  'PATCH /projects/:project': {
    who: 'account',
    body: Type.Partial(Type.Object({ name: Name, access: FolderAccess })),
    answer: OneProject,
  },
  /** Deletes a folder that is in the trash, and all folders in it, for good. */
  'DELETE /projects/:project': { who: 'account', answer: Nothing },
  /** Moves a folder within the organisation. The caller must be an editor in both the old and the new location. */
  'POST /projects/:project/move': {
    who: 'account',
    body: Type.Object({ teamId: Id, parentId: Type.Optional(OrNull(Id)) }),
    answer: OneProject,
  },
  /** Returns the data for a folder's page. For all users who can see the folder. */
  'GET /projects/:project/page': {
    who: 'account',
    answer: Type.Object({
      project: OrgProject,
      team: Team,
      folders: Type.Array(OrgProject),
      files: Type.Array(File),
      members: Type.Array(OrgMember),
    }),
  },
  'GET /projects/:project/files': { who: 'account', answer: Files },
  'POST /projects/:project/files': {
    who: 'account',
    body: NewFile,
    answer: Type.Object({ file: File }),
  },
  /**
   * Lists the caller's drafts and all files in folders that the caller can see, last changed first. `limit`
   * restricts the number of files.
   */
  'GET /orgs/:org/files': {
    who: 'account',
    query: Type.Object({ limit: Type.Optional(Text(5)) }),
    answer: Files,
  },
  'GET /orgs/:org/search': {
    who: 'account',
    query: Type.Object({ text: Type.Optional(Text(200)) }),
    answer: Type.Object({
      teams: Type.Array(Team),
      projects: Type.Array(OrgProject),
      files: Type.Array(File),
    }),
  },
  /**
   * Lists a team's deleted folders and files that the caller may restore. The next route lists those of the whole
   * organisation.
   */
  'GET /teams/:team/trash': { who: 'account', answer: Trash },
  'GET /orgs/:org/trash': { who: 'account', answer: Trash },
  /** Lists the caller's drafts, which are in no folder. Only for members, not for guests. */
  'GET /orgs/:org/drafts': {
    who: 'account',
    query: Type.Object({ trashed: Type.Optional(OneOf('1')) }),
    answer: Files,
  },
  'POST /orgs/:org/drafts': { who: 'account', body: NewFile, answer: Type.Object({ file: File }) },
  'POST /projects/:project/trash': { who: 'account', answer: Nothing },
  'POST /projects/:project/restore': { who: 'account', answer: OneProject },
  'GET /projects/:project/members': { who: 'account', answer: Members },
  'PUT /projects/:project/members': {
    who: 'account',
    body: Type.Object(Invited),
    answer: Members,
  },
  'PATCH /projects/:project/members/:principal': {
    who: 'account',
    body: Type.Object({ role: MemberRole }),
    answer: Members,
  },
  'DELETE /projects/:project/members/:principal': { who: 'account', answer: Members },
} satisfies Record<string, Route>
