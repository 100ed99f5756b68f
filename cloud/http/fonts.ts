import type { GoogleFamily } from '../../src/shared/fonts/face.ts'
import { GOOGLE_FONTS_URLS, parseCatalog } from '../../src/shared/fonts/google.ts'
import { consumeDailyQuota } from '../accounts/quotas.ts'
import { firstRow } from '../engines/db.ts'
import { receiveUploadWithQuota, respondWithStoredData, storePermanently } from '../files/stored-data.ts'
import { findUnmetCondition, requireAccessConditions } from '../orgs/access-conditions.ts'
import {
  countFontStyles,
  deleteFonts,
  filterByFamily,
  fontsSharedWithUser,
  notifyFontsChanged,
  parseStoredFont,
  readFontsOfOwner,
  requireFontOwnerAccess,
  storeFont,
  toSharedFontFaces,
} from '../orgs/shared-fonts.ts'
import { notFound, Refusal } from '../refusal.ts'
import { hashSecret, randomCharacters } from '../secrets.ts'
import type { CheckedRequest, RouteGroup } from './checked-routes.ts'

type FontLocation = { org: string; team?: string }
type FontUpload = Pick<CheckedRequest<'PUT /orgs/:org/fonts'>, 'caller' | 'query' | 'bytes' | 'header'> & {
  params: FontLocation
}
type FontRemoval = Pick<CheckedRequest<'DELETE /orgs/:org/fonts'>, 'caller' | 'query'> & {
  params: FontLocation
}

/** Registers the routes for fonts that organisations and teams share, and for the public catalogue of Google Fonts. */
export const registerFonts: RouteGroup = (serve, service) => {
  const { db } = service

  serve('GET /me/fonts', async ({ caller }) => {
    const fonts = await fontsSharedWithUser(service, caller, null)
    return { version: hashSecret(fonts.map(({ id }) => id).join()), faces: toSharedFontFaces(fonts) }
  })

  serve('GET /fonts/:sha1', async ({ caller, params, ip }) => {
    const person = { id: caller.user.id, ip }
    const fonts = await fontsSharedWithUser(service, caller, params.sha1)
    // Several organisations may share this font. Prefer one whose access rules the user meets.
    const gates = await Promise.all(fonts.map((font) => findUnmetCondition(service, font.org_id, person)))
    const font = fonts[gates.indexOf(null)] ?? fonts[0]
    if (!font) throw notFound()
    await requireAccessConditions(service, db, font.org_id, person)
    return respondWithStoredData(service, font, { 'cache-control': 'private, max-age=31536000, immutable' })
  })

  serve('POST /orgs/:org/fonts/check', async ({ caller, params, body }) => {
    const place = await requireFontOwnerAccess(db, caller, { ...params, team: body.teamId }, 'manage')
    const fonts = await readFontsOfOwner(db, place)
    const conflicts = body.families.map((family) => ({
      family,
      existing: countFontStyles(filterByFamily(fonts, family)),
    }))
    return { conflicts: conflicts.filter(({ existing }) => existing > 0) }
  })

  const listFonts = async ({ caller, params }: { caller: FontUpload['caller']; params: FontLocation }) => ({
    faces: toSharedFontFaces(
      await readFontsOfOwner(db, await requireFontOwnerAccess(db, caller, params, 'see')),
    ),
  })
  serve('GET /orgs/:org/fonts', listFonts)
  serve('GET /orgs/:org/teams/:team/fonts', listFonts)

  async function uploadFont({ caller, params, query, bytes, header }: FontUpload) {
    if (header('x-font-licence') !== 'confirmed')
      throw new Refusal('invalid', 'Confirm that you may share this font', { field: 'x-font-licence' })
    const { id: userId } = caller.user
    await requireFontOwnerAccess(db, caller, params, 'manage')
    // The upload counts for the daily limit of the user, not of the organisation.
    await consumeDailyQuota(service, userId, 'uploads_per_day')
    const id = randomCharacters(20)
    let replaced: { id: string; family: string }[] = []
    const family = await receiveUploadWithQuota(
      service,
      bytes,
      { owner_id: userId, org_id: null },
      async (received) => {
        const font = await parseStoredFont(service, received)
        const { sha1, size } = received
        const own = {
          id,
          sha1,
          size,
          file_name: sanitizeFileName(header('x-font-file-name')),
          uploaded_by: userId,
        }
        await storePermanently(service, received, async (t, object) => {
          // Check the rights again, because they may have changed during the upload.
          const place = await requireFontOwnerAccess(t, caller, params, 'manage')
          const row = { ...own, object, uploaded_at: service.now() }
          replaced = await storeFont(t, place, font, row, query.onConflict === 'replace')
        })
        return font.family
      },
    )
    await notifyFontsChanged(service, params.org)
    const named = ({ id, family }: { id: string; family: string }) => ({ id, family })
    return { uploaded: [{ id, family }], replaced: replaced.map(named) }
  }
  serve('PUT /orgs/:org/fonts', uploadFont)
  serve('PUT /orgs/:org/teams/:team/fonts', uploadFont)

  async function removeFontFamily({ caller, params, query }: FontRemoval) {
    const left = await db.tx(async (t) => {
      const place = await requireFontOwnerAccess(t, caller, params, 'manage')
      await deleteFonts(t, filterByFamily(await readFontsOfOwner(t, place), query.family))
      return readFontsOfOwner(t, place)
    })
    await notifyFontsChanged(service, params.org)
    return { faces: toSharedFontFaces(left) }
  }
  serve('DELETE /orgs/:org/fonts', removeFontFamily)
  serve('DELETE /orgs/:org/teams/:team/fonts', removeFontFamily)

  serve('DELETE /orgs/:org/fonts/:font', async ({ caller, params }) => {
    const left = await db.tx(async (t) => {
      const font = await firstRow(
        t.all<{ id: string; team: string | null }>(
          'SELECT id, team_id AS team FROM fonts WHERE id = $1 AND org_id = $2',
          [params.font, params.org],
        ),
      )
      const place = await requireFontOwnerAccess(t, caller, { org: params.org, team: font?.team }, 'manage')
      if (!font) throw notFound()
      await deleteFonts(t, [font])
      return readFontsOfOwner(t, place)
    })
    await notifyFontsChanged(service, params.org)
    return { faces: toSharedFontFaces(left) }
  })

  const catalog = createGoogleFontsReader(service.now)
  serve('GET /google-fonts/catalog', async () => ({ families: await catalog() }))
}

/**
 * Returns the uploaded file's name for display: without folders and control characters, and with at most 200
 * characters.
 */
function sanitizeFileName(encodedName: string): string {
  let name = encodedName
  try {
    name = decodeURIComponent(encodedName)
  } catch {
    // The name isn't encoded, so it is used unchanged.
  }
  return (
    name
      .split(/[/\\]/)
      .at(-1)
      ?.replace(/\p{Cc}/gu, '')
      .slice(0, 200) ?? ''
  )
}

const DAY_MS = 24 * 60 * 60 * 1000
/** How long Google Fonts may take to respond, in ms */
const CATALOGUE_TIMEOUT_MS = 30_000
/** How long a client's request waits for the first catalogue, in ms */
const MAX_CLIENT_WAIT_MS = 1000

/**
 * Returns a function that reads the catalogue of Google Fonts. The catalogue is requested again after a day. Until the
 * new one arrives, the old one is returned.
 */
function createGoogleFontsReader(now: () => number) {
  let kept: { families: GoogleFamily[]; at: number } | null = null
  let asking: Promise<void> | null = null
  const requestCatalogue = async () => {
    const answer = await fetch(GOOGLE_FONTS_URLS.catalog, {
      signal: AbortSignal.timeout(CATALOGUE_TIMEOUT_MS),
    })
    const families = answer.ok ? parseCatalog(await answer.text()) : []
    if (families.length > 0) kept = { families, at: now() }
  }
  return async () => {
    if (!kept || kept.at + DAY_MS < now()) {
      asking ??= requestCatalogue()
        .catch(() => {})
        .finally(() => {
          asking = null
        })
      // Pages can't draw anything until they know their fonts, so they don't wait longer than this. They try again
      // after a minute.
      if (!kept) await Promise.race([asking, new Promise((done) => setTimeout(done, MAX_CLIENT_WAIT_MS))])
    }
    if (kept) return kept.families
    throw new Refusal('busy', 'Google Fonts can’t be reached. Try again in a moment.')
  }
}
