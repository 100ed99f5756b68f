import type { GoogleFamily } from '../../src/shared/fonts/face.ts'
import { GOOGLE_ADDRESSES, parseCatalog } from '../../src/shared/fonts/google.ts'
import { countToday } from '../accounts/quotas.ts'
import { one } from '../engines/db.ts'
import { keep, readStored, takeIn } from '../files/bytes.ts'
import {
  addFont,
  dropFonts,
  facesOf,
  fontPlace,
  fontsFor,
  fontsIn,
  ofFamily,
  readFont,
  styleCount,
  tellFonts,
} from '../orgs/fonts.ts'
import { gateBefore, passGates } from '../orgs/gates.ts'
import { notFound, Refusal } from '../refusal.ts'
import { fingerprint, random } from '../secrets.ts'
import type { Call, Group } from './serve.ts'

type Place = { org: string; team?: string }
type Upload = Pick<Call<'PUT /orgs/:org/fonts'>, 'caller' | 'query' | 'bytes' | 'header'> & { params: Place }
type Removal = Pick<Call<'DELETE /orgs/:org/fonts'>, 'caller' | 'query'> & { params: Place }

/** Registers the routes for fonts that organisations and teams share, and for the public catalogue of Google Fonts. */
export const registerFonts: Group = (serve, service) => {
  const { db } = service

  serve('GET /me/fonts', async ({ caller }) => {
    const fonts = await fontsFor(service, caller, null)
    return { version: fingerprint(fonts.map(({ id }) => id).join()), faces: facesOf(fonts) }
  })

  serve('GET /fonts/:sha1', async ({ caller, params, ip }) => {
    const person = { id: caller.user.id, ip }
    const fonts = await fontsFor(service, caller, params.sha1)
    // Several organisations may share this font. Prefer one whose access rules the user meets.
    const gates = await Promise.all(fonts.map((font) => gateBefore(service, font.org_id, person)))
    const font = fonts[gates.indexOf(null)] ?? fonts[0]
    if (!font) throw notFound()
    await passGates(service, db, font.org_id, person)
    return readStored(service, font, { 'cache-control': 'private, max-age=31536000, immutable' })
  })

  serve('POST /orgs/:org/fonts/check', async ({ caller, params, body }) => {
    const place = await fontPlace(db, caller, { ...params, team: body.teamId }, 'manage')
    const fonts = await fontsIn(db, place)
    const conflicts = body.families.map((family) => ({
      family,
      existing: styleCount(ofFamily(fonts, family)),
    }))
    return { conflicts: conflicts.filter(({ existing }) => existing > 0) }
  })

  const list = async ({ caller, params }: { caller: Upload['caller']; params: Place }) => ({
    faces: facesOf(await fontsIn(db, await fontPlace(db, caller, params, 'see'))),
  })
  serve('GET /orgs/:org/fonts', list)
  serve('GET /orgs/:org/teams/:team/fonts', list)

  async function upload({ caller, params, query, bytes, header }: Upload) {
    if (header('x-font-licence') !== 'confirmed')
      throw new Refusal('invalid', 'Confirm that you may share this font', { field: 'x-font-licence' })
    const { id: userId } = caller.user
    await fontPlace(db, caller, params, 'manage')
    // The upload counts for the daily limit of the user, not of the organisation.
    await countToday(service, userId, 'uploads_per_day')
    const id = random(20)
    let replaced: { id: string; family: string }[] = []
    const family = await takeIn(service, bytes, { owner_id: userId, org_id: null }, async (received) => {
      const font = await readFont(service, received)
      const { sha1, size } = received
      const own = { id, sha1, size, file_name: fileName(header('x-font-file-name')), uploaded_by: userId }
      await keep(service, received, async (t, object) => {
        // Check the rights again, because they may have changed during the upload.
        const place = await fontPlace(t, caller, params, 'manage')
        const row = { ...own, object, uploaded_at: service.now() }
        replaced = await addFont(t, place, font, row, query.onConflict === 'replace')
      })
      return font.family
    })
    await tellFonts(service, params.org)
    const named = ({ id, family }: { id: string; family: string }) => ({ id, family })
    return { uploaded: [{ id, family }], replaced: replaced.map(named) }
  }
  serve('PUT /orgs/:org/fonts', upload)
  serve('PUT /orgs/:org/teams/:team/fonts', upload)

  async function remove({ caller, params, query }: Removal) {
    const left = await db.tx(async (t) => {
      const place = await fontPlace(t, caller, params, 'manage')
      await dropFonts(t, ofFamily(await fontsIn(t, place), query.family))
      return fontsIn(t, place)
    })
    await tellFonts(service, params.org)
    return { faces: facesOf(left) }
  }
  serve('DELETE /orgs/:org/fonts', remove)
  serve('DELETE /orgs/:org/teams/:team/fonts', remove)

  serve('DELETE /orgs/:org/fonts/:font', async ({ caller, params }) => {
    const left = await db.tx(async (t) => {
      const font = await one(
        t.all<{ id: string; team: string | null }>(
          'SELECT id, team_id AS team FROM fonts WHERE id = $1 AND org_id = $2',
          [params.font, params.org],
        ),
      )
      const place = await fontPlace(t, caller, { org: params.org, team: font?.team }, 'manage')
      if (!font) throw notFound()
      await dropFonts(t, [font])
      return fontsIn(t, place)
    })
    await tellFonts(service, params.org)
    return { faces: facesOf(left) }
  })

  const catalog = googleCatalog(service.now)
  serve('GET /google-fonts/catalog', async () => ({ families: await catalog() }))
}

/**
 * Returns the uploaded file's name for display: without folders and control characters, and with at most 200
 * characters.
 */
function fileName(header: string): string {
  let name = header
  try {
    name = decodeURIComponent(header)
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

const DAY = 24 * 60 * 60 * 1000
/** How long Google Fonts may take to respond, in ms */
const PATIENCE = 30_000
/** How long a client's request waits for the first catalogue, in ms */
const CALLER_PATIENCE = 1000

/**
 * Returns a function that reads the catalogue of Google Fonts. The catalogue is requested again after a day. Until the
 * new one arrives, the old one is returned.
 */
function googleCatalog(now: () => number) {
  let kept: { families: GoogleFamily[]; at: number } | null = null
  let asking: Promise<void> | null = null
  const ask = async () => {
    const answer = await fetch(GOOGLE_ADDRESSES.catalog, { signal: AbortSignal.timeout(PATIENCE) })
    const families = answer.ok ? parseCatalog(await answer.text()) : []
    if (families.length > 0) kept = { families, at: now() }
  }
  return async () => {
    if (!kept || kept.at + DAY < now()) {
      asking ??= ask()
        .catch(() => {})
        .finally(() => {
          asking = null
        })
      // Pages can't draw anything until they know their fonts, so they don't wait longer than this. They try again
      // after a minute.
      if (!kept) await Promise.race([asking, new Promise((done) => setTimeout(done, CALLER_PATIENCE))])
    }
    if (kept) return kept.families
    throw new Refusal('busy', 'Google Fonts can’t be reached. Try again in a moment.')
  }
}
