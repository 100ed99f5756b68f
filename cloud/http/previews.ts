import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import { t as text } from '../../src/shared/i18n/index.ts'
import { PREVIEW_ID_PATTERN, parsePreviewManifest } from '../../src/shared/preview/preview-package.ts'
import { accessOf, type FileAccessRow } from '../access/access.ts'
import { brokenPreviewRule } from '../access/forbidden-links.ts'
import { orgAccessPolicyFor } from '../access/org-limits.ts'
import { requireQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { deletePreviews } from '../files/previews.ts'
import {
  receiveUploadWithQuota,
  respondWithStoredData,
  storePermanently,
  wrongHashError,
} from '../files/stored-data.ts'
import { findTrashedContainer } from '../orgs/folders.ts'
import type { LoggedInActor } from '../orgs/orgs.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import type { BytesResponse, RouteGroup } from './checked-routes.ts'
import { html, renderMessagePage, renderPage } from './page-template.ts'

interface PreviewRow {
  id: string
  user_id: string
  file_key: string | null
  manifest: string | null
  expires_at: number | null
}

type ShownFile = Pick<FileAccessRow, 'org_id' | 'folder_id' | 'deleted_at' | 'owner_suspended_at'>

const expiredPreviewError = () => new Refusal('link_expired', 'This preview has expired')
/**
 * Browsers must check for a new version each time, because a published preview can change while its URL stays the same.
 */
const REVALIDATE_HEADERS = { 'cache-control': 'no-cache' }

/** Registers the routes for previews, which are read-only copies of files that anybody can open. */
export const registerPreviews: RouteGroup = (serve, service) => {
  const { db } = service
  const findPreview = (t: Db, id: string) =>
    firstRow(
      t.all<PreviewRow>('SELECT id, user_id, file_key, manifest, expires_at FROM previews WHERE id = $1', [
        id,
      ]),
    )

  /**
   * Returns a preview that anybody may open now. Throws if the preview isn't published or has expired, or if its file
   * is no longer accessible.
   */
  async function requireOpenPreview(id: string): Promise<PreviewRow & { manifest: string }> {
    const preview = await findPreview(db, id)
    if (!preview?.manifest) throw notFound()
    const [closed] = await db.all('SELECT id FROM users WHERE id = $1 AND suspended_at IS NOT NULL', [
      preview.user_id,
    ])
    const file = preview.file_key && (await findShownFile(preview.file_key))
    if (closed || (file && ((await isFileClosed(file)) || (await brokenRuleOf(file, preview.expires_at)))))
      throw notFound()
    if (preview.expires_at !== null && preview.expires_at <= service.now()) throw expiredPreviewError()
    return { ...preview, manifest: preview.manifest }
  }

  const findShownFile = (key: string) =>
    firstRow(
      db.all<ShownFile>(
        `SELECT f.org_id, f.folder_id, f.deleted_at, o.suspended_at AS owner_suspended_at
         FROM files f LEFT JOIN users o ON o.id = f.owner_id WHERE f.key = $1`,
        [key],
      ),
    )

  /**
   * Whether a file is closed to all users, for example because it was deleted or its folder is in the trash. The file's
   * preview is then closed too.
   */
  async function isFileClosed({ folder_id, deleted_at, owner_suspended_at }: ShownFile): Promise<boolean> {
    if (deleted_at !== null) return true
    return folder_id === null
      ? owner_suspended_at !== null
      : (await findTrashedContainer(db, folder_id)) !== null
  }

  /** Returns the reason why the file's organisation forbids this preview, or null. */
  async function brokenRuleOf(file: ShownFile, endsAt: number | null): Promise<string | null> {
    const bounds = await orgAccessPolicyFor(db, file, '')
    return bounds ? brokenPreviewRule(bounds.settings, endsAt, service.now()) : null
  }

  /** Throws if the preview belongs to another user. If the ID is new, creates a preview for the user. */
  async function requireOwnPreview(id: string, { user }: Caller): Promise<void> {
    if (!PREVIEW_ID_PATTERN.test(id)) throw new Refusal('invalid', 'Not a preview’s id', { field: 'id' })
    const known = await findPreview(db, id)
    if (!known) await requireQuota(service, db, user.id, 'previews', 1)
    // A preview that isn't published within a day is deleted.
    const until = service.now() + LIFETIMES.upload
    await db.all(
      `INSERT INTO previews (id, user_id, expires_at, updated_at) VALUES ($1, $2, $3, $4)
       ON CONFLICT (id) DO NOTHING`,
      [id, user.id, until, service.now()],
    )
    if ((await findPreview(db, id))?.user_id !== user.id) throw forbidden()
  }

  async function requirePublisher({ caller, ip }: LoggedInActor, key: string): Promise<void> {
    const { rights } = await accessOf(service, { id: caller.user.id, guest: false, ip }, key)
    if (rights.role === 'viewer' || !rights.canExport) throw forbidden()
  }

  /**
   * Throws if the user may not change this preview. Visitors see the preview as a publication of its file, so the user
   * must still have the right to publish that file.
   */
  async function requireRightToChange(by: LoggedInActor, id: string): Promise<void> {
    await requireOwnPreview(id, by.caller)
    const key = (await findPreview(db, id))?.file_key
    if (key && (await findShownFile(key))?.deleted_at === null) await requirePublisher(by, key)
  }

  /**
   * Returns the key of the file to which the preview already belongs, or null. The preview can't be assigned to another
   * file, because that would bypass the rules of the file's organisation.
   */
  async function fileKeyOfPreview(id: string): Promise<string | null> {
    const key = (await findPreview(db, id))?.file_key ?? null
    return key && (await findShownFile(key))?.deleted_at === null ? key : null
  }

  async function storePreviewPart(
    by: LoggedInActor,
    id: string,
    name: string,
    bytes: Parameters<typeof receiveUploadWithQuota>[1],
  ) {
    const { caller } = by
    await requireRightToChange(by, id)
    await receiveUploadWithQuota(
      service,
      bytes,
      { owner_id: caller.user.id, org_id: null },
      async (received) => {
        if (name !== 'doc' && received.sha1 !== name) throw wrongHashError()
        await storePermanently(service, received, (t, object) =>
          t.all(
            `INSERT INTO preview_files (preview_id, name, object, size) VALUES ($1, $2, $3, $4)
           ON CONFLICT (preview_id, name) DO UPDATE SET object = $3, size = $4`,
            [id, name, object, received.size],
          ),
        )
      },
    )
    return {}
  }

  async function readPreviewPart(
    id: string,
    name: string,
    headers: Record<string, string>,
  ): Promise<BytesResponse> {
    await requireOpenPreview(id)
    const file = await firstRow(
      db.all<{ object: string; size: number }>(
        'SELECT object, size FROM preview_files WHERE preview_id = $1 AND name = $2',
        [id, name],
      ),
    )
    if (!file) throw notFound()
    return respondWithStoredData(service, file, headers)
  }

  serve('POST /previews/:id/images/missing', async ({ params: { id }, body, caller }) => {
    await requireOwnPreview(id, caller)
    const rows = await db.all<{ name: string }>(
      `SELECT p.name FROM preview_files p JOIN objects o ON o.id = p.object
       WHERE o.lost_at IS NULL AND p.preview_id = $1`,
      [id],
    )
    const there = new Set(rows.map(({ name }) => name))
    return { missing: [...new Set(body.sha1s)].filter((sha1) => !there.has(sha1)) }
  })
  serve('PUT /previews/:id/images/:sha1', (call) =>
    storePreviewPart(call, call.params.id, call.params.sha1, call.bytes),
  )
  serve('GET /previews/:id/images/:sha1', ({ params }) => readPreviewPart(params.id, params.sha1, {}))
  serve('PUT /previews/:id/doc', (call) => storePreviewPart(call, call.params.id, 'doc', call.bytes))
  serve('GET /previews/:id/doc', ({ params }) => readPreviewPart(params.id, 'doc', REVALIDATE_HEADERS))
  serve('GET /previews/:id/manifest', async ({ params }) =>
    JSON.parse((await requireOpenPreview(params.id)).manifest),
  )

  serve('PUT /previews/:id/manifest', async (call) => {
    const { params, body } = call
    const { id } = params
    await requireRightToChange(call, id)
    const manifest = parsePreviewManifest(body.manifest)
    if (manifest?.previewId !== id)
      throw new Refusal('invalid', 'That isn’t a preview', { field: 'manifest' })
    const key = (await fileKeyOfPreview(id)) ?? body.fileKey
    const known = await findShownFile(key)
    if (known) {
      await requirePublisher(call, key)
      const fault = await brokenRuleOf(known, manifest.expiresAt)
      if (fault) throw new Refusal('forbidden', fault)
    }
    await db.tx(async (t) => {
      await t.all(
        'UPDATE previews SET manifest = $2, file_key = $3, expires_at = $4, updated_at = $5 WHERE id = $1',
        [id, JSON.stringify(manifest), known ? key : null, manifest.expiresAt, service.now()],
      )
      // Delete images that the preview no longer shows.
      const files = await t.all<{ name: string }>('SELECT name FROM preview_files WHERE preview_id = $1', [
        id,
      ])
      const shown = new Set(['doc', ...manifest.images])
      for (const { name } of files)
        if (!shown.has(name))
          await t.all('DELETE FROM preview_files WHERE preview_id = $1 AND name = $2', [id, name])
    })
    return { url: `${service.origin}/p/${id}` }
  })

  serve('DELETE /previews/:id', async ({ params: { id }, caller }) => {
    const preview = await findPreview(db, id)
    if (!preview) throw notFound()
    if (preview.user_id !== caller.user.id) throw forbidden()
    await db.tx((t) => deletePreviews(t, 'id', id))
    return {}
  })

  serve('GET /p/:id', async ({ params: { id }, languages }) => {
    if (service.settings.web) return { redirect: `/?preview&p=${id}` }
    const name = await requireOpenPreview(id).then(
      ({ manifest }) => String(JSON.parse(manifest).fileName),
      (error: Refusal) => error,
    )
    if (typeof name !== 'string')
      return {
        status: name.status,
        html: renderMessagePage(languages, 'There is nothing here', name.message),
      }
    return {
      html: renderPage(languages, () => ({
        title: name,
        body: html`<h1>${name}</h1><p>${text('Previews open where this service has Mirelo for browsers.')}</p>`,
      })),
    }
  })
}
