import type { FontFaceEntry, SharedFontFace } from '../../src/shared/fonts/face.ts'
import { readFontFaces } from '../../src/shared/fonts/font-file.ts'
import { normalizeStyleName } from '../../src/shared/fonts/match.ts'
import type { Caller } from '../accounts/sessions.ts'
import { sendToInbox } from '../comments/inbox-messages.ts'
import type { Db } from '../engines/db.ts'
import type { ReceivedData } from '../files/stored-data.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { requireOrg } from './orgs.ts'
import { findTeams, hasAccessInTeam, isTeamManager, requireTeam, type Team } from './teams.ts'

/** Who shares a font: a team, or the whole organisation if `teamId` is null */
export interface FontOwner {
  orgId: string
  teamId: string | null
}

type FontStyle = Pick<
  SharedFontFace,
  'style' | 'postscriptName' | 'weight' | 'italic' | 'stretch' | 'variable'
>

interface FontRow {
  id: string
  org_id: string
  team_id: string | null
  family: string
  /** The font's styles as JSON: a list of `FontStyle` */
  faces: string
  sha1: string
  format: 'ttf' | 'otf'
  object: string
  size: number
  file_name: string
  uploaded_at: number
  uploaded_by: string
  uploader: string | null
}

const FONT_QUERY = 'SELECT f.*, u.name AS uploader FROM fonts f LEFT JOIN users u ON u.id = f.uploaded_by'

const fontFamilyKey = (family: string) => family.toLowerCase()
const fontStylesOf = (row: FontRow): FontStyle[] => JSON.parse(row.faces)

export const toSharedFontFaces = (rows: readonly FontRow[]): SharedFontFace[] =>
  rows.flatMap((row) =>
    fontStylesOf(row).map((style) => ({
      id: row.id,
      family: row.family,
      ...style,
      sha1: row.sha1,
      format: row.format,
      size: row.size,
      fileName: row.file_name,
      orgId: row.org_id,
      teamId: row.team_id,
      uploadedAt: row.uploaded_at,
      uploadedBy: { id: row.uploaded_by, name: row.uploader ?? '' },
    })),
  )

/**
 * Returns the organisation or team if the caller may see its shared fonts ("see") or change them ("manage"). Otherwise
 * throws.
 */
export async function requireFontOwnerAccess(
  db: Db,
  caller: Caller,
  { org, team }: { org: string; team?: string | null },
  requiredAccess: 'see' | 'manage',
): Promise<FontOwner> {
  if (!team) {
    await requireOrg(db, caller, org, requiredAccess === 'manage' ? 'admin' : 'member')
    return { orgId: org, teamId: null }
  }
  const found = await requireTeam(db, caller, team, 'read')
  if (found.org_id !== org) throw notFound()
  if (requiredAccess === 'manage' && !canShareFonts(found)) throw forbidden()
  return { orgId: org, teamId: team }
}

const canShareFonts = (team: Team) =>
  isTeamManager(team) || (team.member_role === 'editor' && team.org_role !== 'guest')

export const readFontsOfOwner = (db: Db, { orgId, teamId }: FontOwner): Promise<FontRow[]> =>
  teamId
    ? db.all<FontRow>(`${FONT_QUERY} WHERE f.team_id = $1 ORDER BY f.uploaded_at, f.id`, [teamId])
    : db.all<FontRow>(
        `${FONT_QUERY} WHERE f.org_id = $1 AND f.team_id IS NULL ORDER BY f.uploaded_at, f.id`,
        [orgId],
      )

/**
 * Returns the fonts that are shared with a user, or only those with the hash `sha1`. Guests get these fonts too,
 * because designs would otherwise look different for them.
 */
export async function fontsSharedWithUser(
  service: Service,
  { user }: Caller,
  sha1: string | null,
): Promise<FontRow[]> {
  const { db } = service
  const rows = await db.all<FontRow>(
    `${FONT_QUERY} JOIN orgs o ON o.id = f.org_id AND o.deleted_at IS NULL
     JOIN org_people p ON p.org_id = f.org_id AND p.user_id = $1
     WHERE (p.expires_at IS NULL OR p.expires_at > $2) AND ($3 = '' OR f.sha1 = $3)
     ORDER BY f.uploaded_at, f.id`,
    [user.id, service.now(), sha1 ?? ''],
  )
  if (rows.every(({ team_id }) => team_id === null)) return rows
  const teams = await findTeams(
    db,
    user.id,
    't.deleted_at IS NULL AND EXISTS (SELECT 1 FROM fonts x WHERE x.team_id = t.id)',
    [],
  )
  const open = new Set(teams.filter(hasAccessInTeam).map(({ id }) => id))
  return rows.filter(({ team_id }) => team_id === null || open.has(team_id))
}

export const filterByFamily = (rows: readonly FontRow[], family: string) =>
  rows.filter((row) => fontFamilyKey(row.family) === fontFamilyKey(family))
export const countFontStyles = (rows: readonly FontRow[]) =>
  rows.reduce((sum, row) => sum + fontStylesOf(row).length, 0)

/** Maximum length of a font's names. Only broken or malicious files exceed it. */
const MAX_NAME_LENGTH = 300
/** Maximum number of styles in one font file */
const MAX_STYLES = 1000

export interface ParsedFont {
  family: string
  format: 'ttf' | 'otf'
  styles: FontStyle[]
}

/** Reads the family and styles from the font file itself, because information from the client could be wrong. */
export async function parseStoredFont({ objects }: Service, { id, size }: ReceivedData): Promise<ParsedFont> {
  const font = {
    async read(position: number, length: number) {
      const end = Math.min(size, position + length)
      if (end <= position) return new DataView(new ArrayBuffer(0))
      const chunks: Uint8Array[] = []
      for await (const chunk of await objects.get(id, { start: position, end: end - 1 })) chunks.push(chunk)
      const bytes = Buffer.concat(chunks)
      return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    },
  }
  const head = await font.read(0, 4)
  const kind =
    head.byteLength === 4 ? String.fromCharCode(...new Uint8Array(head.buffer, head.byteOffset, 4)) : ''
  if (kind === 'ttcf') throw new Refusal('invalid', 'Font collections (.TTC) can’t be uploaded')
  const faces = await readFontFaces(font, 'shared', () => id).catch((error) => {
    // The font file is broken: one of its tables ends too early.
    if (error instanceof RangeError) return [] as FontFaceEntry[]
    throw error
  })
  const [first] = faces
  const isValidFace = ({ family, style, postscriptName = '' }: FontFaceEntry) =>
    [family, style, postscriptName].every((name) => name.length <= MAX_NAME_LENGTH)
  if (!first || faces.length > MAX_STYLES || !faces.every(isValidFace))
    throw new Refusal('invalid', 'Not a font file')
  return {
    family: first.family,
    format: kind === 'OTTO' ? 'otf' : 'ttf',
    styles: faces.map(({ style, postscriptName = '', weight, italic, stretch = 5, variable = false }) => ({
      style,
      postscriptName,
      weight,
      italic,
      stretch,
      variable,
    })),
  }
}

/**
 * Stores a font file for an organisation or team. A font family may consist of several files with different styles. If
 * one of the styles already exists, this throws. With `replaceExisting`, it deletes the files that contain the style
 * instead, and returns them.
 */
export async function storeFont(
  t: Db,
  owner: FontOwner,
  { family, format, styles }: ParsedFont,
  row: Pick<FontRow, 'id' | 'sha1' | 'object' | 'size' | 'file_name' | 'uploaded_at' | 'uploaded_by'>,
  replaceExisting: boolean,
): Promise<FontRow[]> {
  const keys = new Set(styles.map(({ style }) => normalizeStyleName(style)))
  const inTheWay = filterByFamily(await readFontsOfOwner(t, owner), family).filter((font) =>
    fontStylesOf(font).some(({ style }) => keys.has(normalizeStyleName(style))),
  )
  if (inTheWay.length > 0 && !replaceExisting)
    throw new Refusal('family_exists', 'A font with this name is there already')
  await deleteFonts(t, inTheWay)
  await t.all(
    `INSERT INTO fonts (id, org_id, team_id, family, faces, sha1, format, object, size, file_name, uploaded_at,
       uploaded_by) VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12)`,
    [
      row.id,
      owner.orgId,
      owner.teamId,
      family,
      JSON.stringify(styles),
      row.sha1,
      format,
      row.object,
      row.size,
      row.file_name,
      row.uploaded_at,
      row.uploaded_by,
    ],
  )
  return inTheWay
}

export async function deleteFonts(t: Db, rows: readonly Pick<FontRow, 'id'>[]) {
  for (const { id } of rows) await t.all('DELETE FROM fonts WHERE id = $1', [id])
}

/** Notifies all users in an organisation that its fonts have changed. Call this after the commit. */
export async function notifyFontsChanged(service: Service, orgId: string) {
  const people = await service.db.all<{ user_id: string }>(
    'SELECT user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL',
    [orgId],
  )
  const message = { t: 'fonts', orgId, version: service.now() }
  for (const { user_id: userId } of people) sendToInbox(service, { userId, message })
}
