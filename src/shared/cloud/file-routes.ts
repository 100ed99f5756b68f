import { Type } from 'typebox'
import {
  CloudFile,
  Count,
  Draft,
  EditorType,
  EditRequest,
  Email,
  FileEvent,
  FileInfo,
  FileMember,
  FileName,
  FileReport,
  LinkPatch,
  MemberRole,
  Nothing,
  OneOf,
  OrNull,
  SharedFile,
  TeamPerson,
  Text,
} from './records.ts'
import type { Route } from './route.ts'

export const Key = Type.String({ pattern: '^(?![0-9A-Za-z]{22}$)[\\w-]{6,64}$' })
const Members = Type.Object({
  members: Type.Array(FileMember),
  /** An invitation into an organisation's file waits for an admin. */
  asked: Type.Optional(Type.Boolean()),
})
const Requests = Type.Object({ requests: Type.Array(EditRequest) })
const TeamPeople = Type.Object({ people: Type.Array(TeamPerson) })
/** Numbers of a query come as text. */
const Whole = Type.String({ pattern: '^\\d{1,15}$' })

/**
 * Refuses with no_draft what isn't a draft of the caller's: a computer that didn't hear of it would throw away other
 * people's file.
 */
const IfDraft = { draft: Type.Optional(OneOf('1')) }
const thrown = { who: 'editor', inRoom: true, rate: 'files', query: Type.Object(IfDraft) } as const

export const fileRoutes = {
  /** The owner's own key again changes nothing; anybody else's is taken. */
  'POST /files': {
    who: 'account',
    rate: 'files',
    body: Type.Object({
      key: Key,
      name: FileName,
      editorType: Type.Optional(EditorType),
      /** Brings that file's blobs along. */
      duplicateOf: Type.Optional(Key),
      /** Puts it into an organisation, the caller's own file with this key too. */
      orgId: Type.Optional(Text(64, 1)),
      projectId: Type.Optional(OrNull(Text(64, 1))),
    }),
    answer: Type.Object({ file: CloudFile }),
  },
  'GET /me/drafts': {
    who: 'account',
    query: Type.Object({ trashed: Type.Optional(OneOf('1')) }),
    answer: Type.Object({ drafts: Type.Array(Draft) }),
  },
  'POST /me/drafts': {
    who: 'account',
    rate: 'files',
    body: Type.Object({ key: Key, name: FileName, editorType: Type.Optional(EditorType) }),
    answer: Type.Object({ file: CloudFile }),
  },
  'GET /me/shared': { who: 'account', answer: Type.Object({ files: Type.Array(SharedFile) }) },

  /** Answers without a pass too, so that a lock is noticed. */
  'GET /files/:key': {
    who: 'viewer',
    withoutPass: true,
    forPlayers: true,
    rate: 'files',
    answer: FileInfo,
  },
  'PATCH /files/:key': {
    who: 'editor',
    rate: 'files',
    inRoom: true,
    /** `ago`: so many ms have passed since the person gave that name. */
    body: Type.Partial(Type.Object({ name: FileName, ago: Count, editorType: EditorType })),
    answer: FileInfo,
  },
  'DELETE /files/:key': {
    who: 'manager',
    rate: 'files',
    inRoom: true,
    /** Out of the trash. `empty` deletes a file without content, wherever it is. */
    query: Type.Object({ empty: Type.Optional(OneOf('1')), ...IfDraft }),
    answer: Nothing,
  },
  /** Into another folder of its organisation, or among its owner's drafts there. */
  'POST /files/:key/move': {
    who: 'editor',
    rate: 'files',
    inRoom: true,
    body: Type.Object({ projectId: OrNull(Text(64, 1)) }),
    answer: Nothing,
  },
  'POST /files/:key/trash': { ...thrown, answer: Nothing },
  'POST /files/:key/restore': { ...thrown, answer: Nothing },
  'POST /files/:key/unlock': {
    who: 'viewer',
    withoutPass: true,
    forPlayers: true,
    // whoever gave the password as a guest and then logged in shows what that guest got for it
    body: Type.Union([
      Type.Object({ password: Text(200) }),
      Type.Object({ guestToken: Text(500), guestPass: Text(2000) }),
    ]),
    answer: Type.Object({ pass: Type.String() }),
  },
  /** `viewersCanCopy` is for who manages the file. */
  'PATCH /files/:key/link': { who: 'editor', ofMain: true, inRoom: true, body: LinkPatch, answer: FileInfo },

  /** All who have the file, by its team too: for "@" and pictures. */
  'GET /files/:key/people': { who: 'viewer', ofMain: true, account: true, answer: Members },
  /** Addresses are for people who have the file: who came by its link gets names. */
  'GET /files/:key/members': { who: 'viewer', ofMain: true, account: true, answer: Members },
  'POST /files/:key/members': {
    who: 'editor',
    ofMain: true,
    inRoom: true,
    body: Type.Object({ email: Email, role: MemberRole }),
    answer: Members,
  },
  /** An editor removes anybody but the owner, everybody themselves. */
  'DELETE /files/:key/members/:email': {
    who: 'viewer',
    ofMain: true,
    account: true,
    inRoom: true,
    answer: Members,
  },
  'GET /files/:key/requests': { who: 'editor', ofMain: true, answer: Requests },
  /** Asks to edit. */
  'POST /files/:key/requests': { who: 'viewer', ofMain: true, account: true, answer: Nothing },
  'POST /files/:key/requests/:user': {
    who: 'editor',
    ofMain: true,
    inRoom: true,
    body: Type.Object({ approve: Type.Boolean() }),
    answer: Requests,
  },
  /** People who have the file by its team, and whether they may open it. */
  'GET /files/:key/exclusions': { who: 'editor', ofMain: true, answer: TeamPeople },
  'PUT /files/:key/exclusions/:user': { who: 'editor', ofMain: true, inRoom: true, answer: TeamPeople },
  'DELETE /files/:key/exclusions/:user': { who: 'editor', ofMain: true, inRoom: true, answer: TeamPeople },
  'POST /files/:key/transfer': {
    who: 'owner',
    ofMain: true,
    inRoom: true,
    body: Type.Object({ email: Email }),
    answer: Nothing,
  },

  'GET /files/:key/report': { who: 'viewer', account: true, answer: FileReport },
  'GET /files/:key/activity': {
    who: 'viewer',
    account: true,
    query: Type.Object({
      cursor: Type.Optional(Whole),
      /** At most `COUNTS.page`. */
      limit: Type.Optional(Whole),
      kinds: Type.Optional(Text(200)),
    }),
    answer: Type.Object({
      events: Type.Array(FileEvent),
      next: OrNull(Count),
      /** By the clock that the events go by. Services of earlier builds don't say it. */
      now: Type.Optional(Count),
    }),
  },
} satisfies Record<string, Route>
