/*
 * Answers the HTTP calls that read, publish and configure libraries, and leaves the storage and
 * the rules to the imported functions. Publishing takes several calls: `missing` tells the client
 * which parts to send, the bundle route or the routes for single parts receive them, and
 * `versions` turns them into a new version. Routes that read one library's contents load it with
 * `requireReadableLibrary`, and those that publish or change one wait for
 * `requirePublishPermission` first. Where other users must hear of a change, it is saved before
 * they are notified.
 */
import { Readable } from 'node:stream'
import type { LibraryQuery } from '../../src/shared/cloud/orgs/library-plugin-records.ts'
import type { Query } from '../../src/shared/cloud/routes.ts'
import { accessOf } from '../access/access.ts'
import {
  enabledLibraryKeys,
  librariesForFile,
  runLibraryRules,
  runReadOnlyLibraryRules,
  setLibraryEnabled,
} from '../libraries/file-libraries.ts'
import { findLibrary, requireReadableLibrary, toLibraryRecord } from '../libraries/library-access.ts'
import { notifyFileLibrariesChanged, notifyLibraryChanged } from '../libraries/library-notices.ts'
import {
  compareWithLatestVersion,
  filterStoredParts,
  findLibraryPart,
  readLibraryPart,
  requireLibraryVersion,
  streamAssetContents,
} from '../libraries/library-versions.ts'
import {
  findMissingParts,
  publishLibraryVersion,
  receiveLibraryBundle,
  receiveLibraryPart,
  requirePublishPermission,
} from '../libraries/publish.ts'
import { readStatePart as settingsIn } from '../orgs/org-state.ts'
import type { LoggedInActor } from '../orgs/orgs.ts'
import { notifyOrgAndRecheckRights, requireOrg } from '../orgs/orgs.ts'
import { requireTeam } from '../orgs/teams.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import { notifyOrgAdmins } from './admin-requests.ts'
import type { RouteGroup } from './checked-routes.ts'

/**
 * Registers the routes for an organisation's libraries. A library is a file whose components, styles and variables are
 * published for use in other files.
 */
export const registerLibraries: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /libraries', async ({ caller, query, ip }) => {
    const { id } = caller.user
    // The file's key comes from the query, so the handler works out the access to it here. A file
    // that still needs its password is refused, and so are users who may open nothing but its
    // prototype.
    const access = await accessOf(service, { id, guest: false, ip }, query.file)
    if (access.locked) throw new Refusal('forbidden', 'This file is password protected')
    if (access.rights.prototypeOnly) throw forbidden()
    return { libraries: await librariesForFile(service, access, id) }
  })

  serve('GET /libraries/:library', async (call) => ({
    library: toLibraryRecord(await requireReadableLibrary(service, call, call.params.library)),
  }))

  // The version is passed on as text because it can also be the word "latest".
  serve('GET /libraries/:library/versions/:version', async (call) =>
    requireLibraryVersion(
      service,
      await requireReadableLibrary(service, call, call.params.library),
      call.params.version,
    ),
  )

  serve('POST /libraries/:library/diff', async (call) =>
    compareWithLatestVersion(
      service,
      await requireReadableLibrary(service, call, call.params.library),
      call.body.have,
    ),
  )

  serve('POST /libraries/:library/payloads', async (call) => {
    const library = await requireReadableLibrary(service, call, call.params.library)
    const { wants, withDependencies = false } = call.body
    const { bytes, size } = await streamAssetContents(service, library, wants, withDependencies)
    // The stream is made from pieces of bytes. `Readable.from` would otherwise treat each piece as
    // an object and count pieces instead of bytes when it limits its buffer.
    return { bytes: Readable.from(bytes, { objectMode: false }), size }
  })

  serve('GET /libraries/:library/blobs/:sha1', async (call) => {
    const { key } = await requireReadableLibrary(service, call, call.params.library)
    // The third argument must equal the `asset` that the upload route for blobs passes on, or
    // uploaded blobs would not be found.
    const found = await findLibraryPart(service, key, '', call.params.sha1)
    // A part can be listed in the database while its stored object is lost. Such a part is
    // filtered out here, so the caller gets 404 before an answer with its size and bytes is begun.
    const [part] = found ? await filterStoredParts(service, [found]) : []
    if (!part) throw notFound()
    return { bytes: Readable.from(await readLibraryPart(service, part)), size: part.size }
  })

  // The client sends the keys and hashes that it wants to publish and gets back those that it
  // still has to upload. Parts that were lost from storage are among them.
  serve('POST /libraries/:key/missing', async ({ access, caller, body }) => {
    await requirePublishPermission(service, access, caller)
    return findMissingParts(service, access.file.key, body)
  })

  serve('POST /libraries/:key/bundle', async ({ access, caller, bytes }) => {
    // The check must finish before the bundle is received, so that a refused caller can't store
    // parts.
    await requirePublishPermission(service, access, caller)
    await receiveLibraryBundle(service, access.file, bytes)
    return {}
  })

  serve('PUT /libraries/:key/payloads/:asset/:hash', async ({ access, caller, params, bytes }) => {
    await requirePublishPermission(service, access, caller)
    await receiveLibraryPart(service, access.file, params, bytes)
    return {}
  })

  serve('PUT /libraries/:key/blobs/:sha1', async ({ access, caller, params, bytes }) => {
    await requirePublishPermission(service, access, caller)
    // Blobs and payloads share one function. The hash from the path takes the place of `hash`, and
    // the asset is the one that the blob route above searches for.
    await receiveLibraryPart(service, access.file, { asset: '', hash: params.sha1 }, bytes)
    return {}
  })

  serve('POST /libraries/:key/versions', async ({ access, caller, body }) => {
    await requirePublishPermission(service, access, caller)
    const known = await findLibrary(db, access.file.key)
    // A library that was never published counts as "team". A first commit with "team" therefore
    // passes without the right to share, while one with "org" needs it. Later commits need it when
    // their scope differs from the saved one.
    if (body.scope !== (known?.scope ?? 'team') && !access.rights.canShare) throw forbidden()
    const { version, library } = await publishLibraryVersion(service, access.file, caller, body)
    await notifyLibraryChanged(service, library, 'version')
    return { version, library: toLibraryRecord(library) }
  })

  serve('POST /libraries/:key/unpublish', async ({ access, caller, params }) => {
    await requirePublishPermission(service, access, caller)
    // The condition on the status makes the statement return a row just when this call ended the
    // publication. If the library was unpublished already, the request still succeeds but nobody
    // is notified again.
    const changed = await db.all(
      "UPDATE libraries SET status = 'unpublished' WHERE key = $1 AND status = 'published' RETURNING key",
      [params.key],
    )
    // Read after the update, so the notification carries the new status. A file without a library
    // gives 404 here.
    const library = await findLibrary(db, params.key)
    if (!library) throw notFound()
    if (changed.length > 0) await notifyLibraryChanged(service, library, 'status')
    return {}
  })

  serve('PATCH /libraries/:key', async (call) => {
    const { access, caller, params, body } = call
    await requirePublishPermission(service, access, caller)
    // The scope determines who can see the library, so changing it requires the right to share the file.
    if (!access.rights.canShare) throw forbidden()
    const library = await findLibrary(db, params.key)
    if (!library) throw notFound()
    await db.all('UPDATE libraries SET scope = $2 WHERE key = $1', [params.key, body.scope])
    // The notification goes out with the scope "org" even if the new scope is "team", because
    // users who lose the library through the change have to hear of it too.
    await notifyLibraryChanged(service, { ...library, scope: 'org' }, 'status')
    const org = await requireOrg(db, caller, library.org_id)
    return {
      library: await runReadOnlyLibraryRules(
        service,
        org,
        call,
        (rules) => rules.setScope(params.key, body.scope),
        params.key,
      ),
    }
  })

  serve('GET /files/:key/libraries', async ({ params }) => ({
    enabled: await enabledLibraryKeys(db, params.key),
  }))

  serve('PUT /files/:key/libraries/:library', async ({ access: { file }, caller, params, body }) => {
    // The user's id is passed because turning a library on depends on what that user may use:
    // someone who edits the file just by its link gets 404. The result is the file's list of
    // enabled libraries.
    const enabled = await setLibraryEnabled(service, file, params.library, body.enabled, caller.user.id)
    await notifyFileLibrariesChanged(service, file.key, params.library)
    return { enabled }
  })

  serve('GET /orgs/:org/libraries', async (call) => {
    const org = await requireOrg(db, call.caller, call.params.org, 'member')
    const query = parseLibraryQuery(call.query)
    return {
      libraries: await runReadOnlyLibraryRules(service, org, call, (rules) => rules.list(org.id, query)),
    }
  })

  const libraryInfoOf = async (call: LoggedInActor, orgId: string, key: string) => {
    const org = await requireOrg(db, call.caller, orgId, 'member')
    return runReadOnlyLibraryRules(service, org, call, (rules) => rules.get(org.id, key))
  }
  serve('GET /orgs/:org/libraries/:library', async (call) => ({
    library: await libraryInfoOf(call, call.params.org, call.params.library),
  }))

  serve('PUT /orgs/:org/libraries/:library/settings', async (call) => {
    const { params, body } = call
    const org = await requireOrg(db, call.caller, params.org, 'member')
    // Returns the name of the place where this request's scope turns off a library that the
    // organisation approved, or null if it doesn't. Settings are stored under library, type and
    // id, joined by "|". With the library approved for the organisation, a workspace "Lab" with
    // the defaults `{ design: false }` gives "Lab". A row without a name still gives a text, which
    // is why callers must compare with null.
    const turnedOffIn = async () => {
      const settings = await settingsIn(db, org.id, 'librarySettings')
      const row = settings[`${params.library}|${body.scope.type}|${body.scope.id}`]
      const isApproved = settings[`${params.library}|org|${org.id}`]?.approved
      return isApproved && body.scope.type !== 'org' && Object.values(row?.defaults ?? {}).includes(false)
        ? (row?.scopeName ?? '')
        : null
    }
    // Must be read before the rules save the new settings, as the old state can't be recovered
    // afterwards.
    const before = await turnedOffIn()
    const library = await runLibraryRules(service, org, call, (rules) =>
      rules.updateSettings(org.id, params.library, body),
    )
    const place = await turnedOffIn()
    // The admins are notified when the library goes from not turned off to turned off. Saving the
    // same settings again finds it turned off before and after, and sends nothing.
    if (place !== null && before === null)
      await notifyOrgAdmins(service, org.id, {
        kind: 'library_default_override',
        actorId: call.caller.user.id,
        text: place,
      })
    // Approving a library can widen its scope, so the rights of connected users may have changed
    // with the settings.
    await notifyOrgAndRecheckRights(service, org.id, { what: 'org' })
    return { library }
  })

  serve('GET /teams/:team/libraries', async (call) => {
    const team = await requireTeam(db, call.caller, call.params.team, 'see')
    // The path names just the team, which leads to its organisation. The caller has to be able to
    // see the team and be a member of the organisation.
    const org = await requireOrg(db, call.caller, team.org_id, 'member')
    return {
      libraries: await runReadOnlyLibraryRules(service, org, call, (rules) => rules.teamLibraries(team.id)),
    }
  })
}

/**
 * Filters that are absent or empty are left out of the result instead of being passed on as empty
 * values. The two flags are true for "1" and false for anything else, including "true". For
 * example, `team=a&default=1` gives `{ teamId: 'a', approved: false, enabledByDefault: true }`.
 */
const parseLibraryQuery = (query: Query<'GET /orgs/:org/libraries'>): LibraryQuery => ({
  ...(query.text && { text: query.text }),
  ...(query.workspace && { workspaceId: query.workspace }),
  ...(query.team && { teamId: query.team }),
  approved: query.approved === '1',
  enabledByDefault: query.default === '1',
})
