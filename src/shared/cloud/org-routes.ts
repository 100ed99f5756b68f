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

/** A record that is described as a type already: what is sent must have these fields. */
const record = <T>(...fields: (keyof T & string)[]) =>
  Type.Unsafe<T>(Type.Object(Object.fromEntries(fields.map((field) => [field, Type.Unknown()]))))

const Org = record<OrgInfo>('id', 'name', 'iconUrl', 'role', 'seat', 'counts', 'settings')
const Team = record<OrgTeam>('id', 'orgId', 'name', 'visibility', 'orgAccess', 'me', 'memberCount', 'ownerId')
const File = record<OrgFile>('key', 'name', 'editorType', 'ownerId', 'orgId', 'teamId', 'projectId', 'access')
const Files = Type.Object({ files: Type.Array(File) })
const NewFile = Type.Object({ key: Key, name: FileName, editorType: Type.Optional(EditorType) })
const OrgRole = OneOf('admin', 'member', 'guest')

export const OrgSummary = Type.Object({
  id: Type.String(),
  name: Type.String(),
  role: OrgRole,
  iconUrl: OrNull(Type.String()),
})

/** Somebody who is in a team or a folder. */
export const OrgMember = Type.Object({
  /** "u:" and the person's id, "e:" and the address of who hasn't joined yet, or "g:" and a user group's id. */
  principal: Type.String(),
  person: OrNull(User),
  group: OrNull(Type.Object({ name: Type.String(), memberCount: Count })),
  email: OrNull(Type.String()),
  pending: Type.Boolean(),
  role: MemberRole,
  admin: Type.Boolean(),
  owner: Type.Boolean(),
  /** In a folder through its team, or a folder around it. */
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
  /** An invitation from outside waits for an admin. */
  asked: Type.Optional(Type.Boolean()),
})
/** Somebody by their address, or a user group. */
const Invited = { email: Type.Optional(Email), groupId: Type.Optional(Id), role: MemberRole }
const Requests = Type.Object({ requests: Type.Array(TeamRequest) })
const FolderAccess = OneOf('inherited', 'limited')

/**
 * Organisations, their teams and the teams' folders, which are called projects here. Below an organisation every call
 * is for its people; the comments say who may do more. What somebody can't see isn't found.
 */
export const orgRoutes = {
  'GET /orgs': { who: 'account', answer: Type.Object({ orgs: Type.Array(OrgSummary) }) },
  'POST /orgs': {
    who: 'account',
    /** Files that the person shared move into a team of it, and whoever they shared them with comes along. */
    body: Type.Object({ name: Name, importSharedFiles: Type.Optional(Type.Boolean()) }),
    answer: OneOrg,
  },
  /** Also tells what stands before the rest of it. */
  'GET /orgs/:org': { who: 'account', beforeGates: true, answer: OneOrg },
  /** Admins. */
  'PATCH /orgs/:org': {
    who: 'account',
    beforeGates: true,
    body: Type.Object({ name: Name }),
    answer: OneOrg,
  },
  /** Admins, who type the organisation's name. */
  'DELETE /orgs/:org': {
    who: 'account',
    beforeGates: true,
    body: Type.Object({ confirmName: Text(100) }),
    answer: Nothing,
  },
  /** Leaves it. The last admin stays. */
  'DELETE /orgs/:org/me': { who: 'account', beforeGates: true, answer: Nothing },
  /** Members. */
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
    /** Those the person is in, or all they may see. */
    query: Type.Object({ filter: Type.Optional(OneOf('mine', 'browse')) }),
    answer: Type.Object({ teams: Type.Array(Team) }),
  },
  /** Members, or admins alone where the organisation says so. */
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
  /** Who is in the team. `requests` are for those who manage it. */
  'GET /teams/:team/page': {
    who: 'account',
    answer: Type.Object({
      team: Team,
      folders: Type.Array(OrgProject),
      members: Type.Array(OrgMember),
      requests: Type.Array(TeamRequest),
    }),
  },
  /** Team admins: from here to the requests, where nothing else is said. */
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
  /** To somebody who is in the team. */
  'POST /teams/:team/transfer': { who: 'account', body: Type.Object({ userId: Id }), answer: OneTeam },
  /** Members who see the team. */
  'POST /teams/:team/join': {
    who: 'account',
    answer: Type.Object({ status: OneOf('joined', 'requested') }),
  },
  /** Who is in the team. */
  'GET /teams/:team/members': { who: 'account', answer: Members },
  /** Its editors; only team admins make others admins. */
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
  /** Everybody removes themselves. */
  'DELETE /teams/:team/members/:principal': { who: 'account', answer: Members },
  'GET /teams/:team/requests': { who: 'account', answer: Requests },
  'POST /teams/:team/requests/:user': {
    who: 'account',
    body: Type.Object({ approve: Type.Boolean() }),
    answer: Requests,
  },

  /** Who is in the team, and sees the folder: reading. Its editors: the rest. */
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
  /** Deletes what lies in the trash, with the folders in it. */
  'DELETE /projects/:project': { who: 'account', answer: Nothing },
  /** Editors of both places, within one organisation. */
  'POST /projects/:project/move': {
    who: 'account',
    body: Type.Object({ teamId: Id, parentId: Type.Optional(OrNull(Id)) }),
    answer: OneProject,
  },
  /** Who sees the folder. */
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
  /** All the caller sees in folders, and their own drafts; the last changed first, of which `limit` may ask for a few. */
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
  /** What the caller may restore of a team, or of all. */
  'GET /teams/:team/trash': { who: 'account', answer: Trash },
  'GET /orgs/:org/trash': { who: 'account', answer: Trash },
  /** The caller's own, which no folder holds. Members. */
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
