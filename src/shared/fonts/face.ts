/** One face of a font family, for example its bold style. */
export interface FontFaceEntry {
  /** Identifies the face's file in `fonts:read`. All named instances of a variable font have the same id. */
  id: string
  family: string
  style: string
  postscriptName?: string
  /** From 100 (thin) to 900 (black). */
  weight: number
  italic: boolean
  /** The width class from 1 to 9, where 5 is normal. */
  stretch?: number
  source: 'system' | 'user' | 'google' | 'shared' | 'bundled'
  collectionIndex: number
  /**
   * When the font's file was last changed, in milliseconds. It reveals that a file was replaced, since the id stays the
   * same.
   */
  written?: number
  variable?: boolean
  /** Whether the font contains symbols or pictures instead of letters. */
  symbols?: boolean
  category?: string
  popularity?: number
  orgId?: string
  /** The team that can use the face. Null if the whole organisation can. */
  teamId?: string | null
}

export interface GoogleFamily {
  family: string
  category: string
  popularity: number
  /** The axes of a variable font. Empty for other fonts. */
  axes: { tag: string; min: number; max: number; default: number }[]
  styles: { style: string; weight: number; italic: boolean; id: string }[]
}

/** A face of a font that was uploaded for the members of an organisation or a team. */
export interface SharedFontFace {
  id: string
  family: string
  style: string
  postscriptName: string
  weight: number
  italic: boolean
  stretch: number
  variable: boolean
  /** The hash of the whole font file. */
  sha1: string
  format: 'ttf' | 'otf'
  size: number
  fileName: string
  orgId: string
  teamId: string | null
  uploadedAt: number
  uploadedBy: { id: string; name: string }
}

/** All fonts that the main process knows, as returned by `fonts:list`. */
export interface FontIndex {
  /** Increases with every change. */
  version: number
  faces: FontFaceEntry[]
  google: GoogleFamily[]
  /**
   * The fonts of all organisations and teams to which the account belongs. Each page selects the fonts that its file
   * may use.
   */
  shared: SharedFontFace[]
}

/** The organisation or the team whose fonts are managed. */
export type FontScope = { type: 'org'; orgId: string } | { type: 'team'; orgId: string; teamId: string }

/** The organisation and the team of an open file. They determine which shared fonts it can use. */
export interface FileFontScope {
  orgId: string
  teamId: string | null
  orgName?: string | null
}

/** How long loading a font may take, in milliseconds. Large fonts take minutes over slow connections. */
export const FONT_TIMEOUT_MS = 5 * 60_000

const SFNT_TRUETYPE = 0x00010000
const SFNT_OPENTYPE = 0x4f54544f // "OTTO"
const SFNT_APPLE = 0x74727565 // "true"

export const isSfntVersion = (version: number): boolean =>
  version === SFNT_TRUETYPE || version === SFNT_OPENTYPE || version === SFNT_APPLE

/** Returns the format of a font file with a single font. Undefined for collections and other files. */
export function sfntFormat(bytes: Uint8Array): 'ttf' | 'otf' | undefined {
  if (bytes.length < 4) return undefined
  const version = new DataView(bytes.buffer, bytes.byteOffset, 4).getUint32(0)
  if (!isSfntVersion(version)) return undefined
  return version === SFNT_OPENTYPE ? 'otf' : 'ttf'
}

export const isSfnt = (bytes: Uint8Array): boolean => sfntFormat(bytes) !== undefined

const ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/
const SHA1 = /^[0-9a-f]{40}$/

/** Whether an id of a shared face is valid. Ids are used in URLs and file names, so others are rejected. */
export const isSharedFaceId = (id: unknown): id is string => typeof id === 'string' && ID.test(id)

/** Returns the valid entries of a list of faces that a server sent. */
export function parseSharedFaces(list: unknown): SharedFontFace[] {
  if (!Array.isArray(list)) return []
  const faces: SharedFontFace[] = []
  for (const raw of list as Partial<SharedFontFace>[]) {
    if (!raw || typeof raw !== 'object') continue
    const { id, family, style, sha1, format } = raw
    if (!isSharedFaceId(id) || typeof family !== 'string' || !family) continue
    if (typeof style !== 'string' || !style || typeof sha1 !== 'string' || !SHA1.test(sha1)) continue
    if (format !== 'ttf' && format !== 'otf') continue
    faces.push({
      id,
      family,
      style,
      sha1,
      format,
      postscriptName: typeof raw.postscriptName === 'string' ? raw.postscriptName : '',
      weight: Number(raw.weight) || 400,
      italic: raw.italic === true,
      stretch: Number(raw.stretch) || 5,
      variable: raw.variable === true,
      size: Number(raw.size) || 0,
      fileName: typeof raw.fileName === 'string' ? raw.fileName : '',
      orgId: String(raw.orgId ?? ''),
      teamId: typeof raw.teamId === 'string' ? raw.teamId : null,
      uploadedAt: Number(raw.uploadedAt) || 0,
      uploadedBy: { id: String(raw.uploadedBy?.id ?? ''), name: String(raw.uploadedBy?.name ?? '') },
    })
  }
  return faces
}

/** Whether both lists contain the same ids, in any order. */
export function haveSameFaceIds(a: readonly { id: string }[], b: readonly { id: string }[]): boolean {
  const ids = (list: readonly { id: string }[]) =>
    list
      .map((face) => face.id)
      .sort()
      .join('\n')
  return ids(a) === ids(b)
}
