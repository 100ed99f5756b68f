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
  /** Whether the invitation has to be approved by an admin of the organisation. */
  asked: Type.Optional(Type.Boolean()),
})
const Requests = Type.Object({ requests: Type.Array(EditRequest) })
const TeamPeople = Type.Object({ people: Type.Array(TeamPerson) })
/** A whole number in the query string, where all values are text. */
const Whole = Type.String({ pattern: '^\\d{1,15}$' })

/**
 * With `draft=1`, a request fails with `no_draft` unless the file is still a draft of the caller. A device that was
 * offline may not know yet that the file now belongs to other people, and must not delete it.
 */
const IfDraft = { draft: Type.Optional(OneOf('1')) }
const thrown = { who: 'editor', inRoom: true, rate: 'files', query: Type.Object(IfDraft) } as const

export const fileRoutes = {
  /**
   * Registers a file in the cloud. Repeating the request for one's own file changes nothing. A key that
   * belongs to another user's file is refused.
   */
  'POST /files': {
    who: 'account',
    rate: 'files',
    body: Type.Object({
      key: Key,
      name: FileName,
      editorType: Type.Optional(EditorType),
      /** Key of the file that was duplicated. The new file gets access to its images and other blobs. */
      duplicateOf: Type.Optional(Key),
      /**
       * Creates the file in this organisation. If the caller already has a file with this key, the file is moved to the
       * organisation.
       */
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

  /**
   * Returns information about a file. It also works without the password of the file's link, so that clients can find
   * out that a password is required.
   */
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
    /** `ago`: how many ms ago the user entered the new name. Devices that were offline send names later. */
    body: Type.Partial(Type.Object({ name: FileName, ago: Count, editorType: EditorType })),
    answer: FileInfo,
  },
  'DELETE /files/:key': {
    who: 'manager',
    rate: 'files',
    inRoom: true,
    /**
     * Deletes a file for good, which must be in the trash. With `empty`, the file needn't be in the trash, but must
     * have no content.
     */
    query: Type.Object({ empty: Type.Optional(OneOf('1')), ...IfDraft }),
    answer: Nothing,
  },
  /** Moves a file to another folder of its organisation or, with null, to its owner's drafts. */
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
    // Either the password of the file's link, or the token and pass of a guest session. With the latter, a guest who
    // has entered the password and then logs in needn't enter it again.
    body: Type.Union([
      Type.Object({ password: Text(200) }),
      Type.Object({ guestToken: Text(500), guestPass: Text(2000) }),
    ]),
    answer: Type.Object({ pass: Type.String() }),
  },
  /** Changes the settings of the file's link. Only people who manage the file may change `viewersCanCopy`. */
  'PATCH /files/:key/link': { who: 'editor', ofMain: true, inRoom: true, body: LinkPatch, answer: FileInfo },

  /** Lists all users who have access to the file, including access through its team. Used for mentions and avatars. */
  'GET /files/:key/people': { who: 'viewer', ofMain: true, account: true, answer: Members },
  /** Lists the file's members. Viewers who only have access through the file's link get no email addresses. */
  'GET /files/:key/members': { who: 'viewer', ofMain: true, account: true, answer: Members },
  'POST /files/:key/members': {
    who: 'editor',
    ofMain: true,
    inRoom: true,
    body: Type.Object({ email: Email, role: MemberRole }),
    answer: Members,
  },
  /** Removes a member. Editors may remove any member except the owner. Other users may only remove themselves. */
  'DELETE /files/:key/members/:email': {
    who: 'viewer',
    ofMain: true,
    account: true,
    inRoom: true,
    answer: Members,
  },
  'GET /files/:key/requests': { who: 'editor', ofMain: true, answer: Requests },
  /** Requests permission to edit the file. */
  'POST /files/:key/requests': { who: 'viewer', ofMain: true, account: true, answer: Nothing },
  'POST /files/:key/requests/:user': {
    who: 'editor',
    ofMain: true,
    inRoom: true,
    body: Type.Object({ approve: Type.Boolean() }),
    answer: Requests,
  },
  /**
   * Lists the people who have access to the file through its team. Those who were excluded from this file are listed
   * too, with `excluded` set.
   */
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
      /** Events per page, at most `COUNTS.page`. */
      limit: Type.Optional(Whole),
      kinds: Type.Optional(Text(200)),
    }),
    answer: Type.Object({
      events: Type.Array(FileEvent),
      next: OrNull(Count),
      /**
       * Current time of the service, to compare with the times of the events. Older services don't send it.
       */
      now: Type.Optional(Count),
    }),
  },
} satisfies Record<string, Route>
