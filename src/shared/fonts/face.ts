/** One face of a font, as every source of fonts, the font manager and the pickers pass it around. */
export interface FontFaceEntry {
  /** Names the bytes for `fonts:read`. Named instances of one variable font share their file's id. */
  id: string
  family: string
  style: string
  postscriptName?: string
  /** 100 thin to 900 black. */
  weight: number
  italic: boolean
  /** Width class 1 to 9, 5 normal. */
  stretch?: number
  source: 'system' | 'user' | 'google' | 'shared' | 'bundled'
  collectionIndex: number
  /** When its file was written last, in milliseconds: one that is replaced keeps its id. */
  written?: number
  variable?: boolean
  /** It has pictures or signs in the places of letters. */
  symbols?: boolean
  category?: string
  popularity?: number
  orgId?: string
  /** Null for a face that the whole organisation has. */
  teamId?: string | null
}

export interface GoogleFamily {
  family: string
  category: string
  popularity: number
  /** A family with at least one axis is variable. */
  axes: { tag: string; min: number; max: number; default: number }[]
  styles: { style: string; weight: number; italic: boolean; id: string }[]
}

/** A face that an organisation or a team uploaded for its members. */
export interface SharedFontFace {
  id: string
  family: string
  style: string
  postscriptName: string
  weight: number
  italic: boolean
  stretch: number
  variable: boolean
  /** Of the whole font file. */
  sha1: string
  format: 'ttf' | 'otf'
  size: number
  fileName: string
  orgId: string
  teamId: string | null
  uploadedAt: number
  uploadedBy: { id: string; name: string }
}

/** What the main process knows of fonts; the answer of `fonts:list`. */
export interface FontIndex {
  /** Rises with every change. */
  version: number
  faces: FontFaceEntry[]
  google: GoogleFamily[]
  /** Of every organisation and team of the account: pages take what their file may use. */
  shared: SharedFontFace[]
}

/** Whose shared fonts a management call is about. */
export type FontScope = { type: 'org'; orgId: string } | { type: 'team'; orgId: string; teamId: string }

/** The place of an open file, which decides the shared fonts it may use. */
export interface FileFontScope {
  orgId: string
  teamId: string | null
  orgName?: string | null
}

/** Large fonts on slow lines take minutes. */
export const FONT_TIMEOUT_MS = 5 * 60_000

const SFNT_TRUETYPE = 0x00010000
const SFNT_OPENTYPE = 0x4f54544f // "OTTO"
const SFNT_APPLE = 0x74727565 // "true"

export const isSfntVersion = (version: number): boolean =>
  version === SFNT_TRUETYPE || version === SFNT_OPENTYPE || version === SFNT_APPLE

/** The format of a single font; nothing for collections and anything else. */
export function sfntFormat(bytes: Uint8Array): 'ttf' | 'otf' | undefined {
  if (bytes.length < 4) return undefined
  const version = new DataView(bytes.buffer, bytes.byteOffset, 4).getUint32(0)
  if (!isSfntVersion(version)) return undefined
  return version === SFNT_OPENTYPE ? 'otf' : 'ttf'
}

export const isSfnt = (bytes: Uint8Array): boolean => sfntFormat(bytes) !== undefined

const ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/
const SHA1 = /^[0-9a-f]{40}$/

/** Ids go into addresses and file names, so anything unusual is refused. */
export const isSharedFaceId = (id: unknown): id is string => typeof id === 'string' && ID.test(id)

/** The well-formed records of a list that a server sent. */
export function sharedFacesOf(list: unknown): SharedFontFace[] {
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

/** True when both lists hold the same ids, in whatever order. */
export function sameFaceIds(a: readonly { id: string }[], b: readonly { id: string }[]): boolean {
  const ids = (list: readonly { id: string }[]) =>
    list
      .map((face) => face.id)
      .sort()
      .join('\n')
  return ids(a) === ids(b)
}
