/** Fonts that an organisation shares, and what the console can do with them. */

export interface SharedFace {
  id: string
  family: string
  style: string
  postscriptName: string
  weight: number
  italic: boolean
  stretch: number
  variable: boolean
  sha1: string
  format: string
  /** In bytes. */
  size: number
  fileName: string
  orgId: string
  teamId: string | null
  uploadedAt: number
  uploadedBy: { id: string; name: string | null } | null
}

export type FontScope = { type: 'org'; orgId: string } | { type: 'team'; orgId: string; teamId: string }

export interface PickedFonts {
  candidates: { token: string; fileName: string; faces: { family: string; style: string }[] }[]
  /** Families that are there already. */
  conflicts: { family: string; existing: number }[]
  failed: { fileName: string; reason: string }[]
}

export interface FontUpload {
  scope: FontScope
  tokens: string[]
  licenceConfirmed: true
  choices: Record<string, 'skip' | 'replace'>
}

export interface SharedFonts {
  sharedList(scope: FontScope): Promise<{ faces: SharedFace[] }>
  sharedPick(scope: FontScope): Promise<{ cancelled: true } | PickedFonts>
  sharedUpload(upload: FontUpload): Promise<{
    uploaded: number
    skipped: number
    replaced: number
    failed: PickedFonts['failed']
  }>
  sharedRemove(what: { scope: FontScope; ids: string[] }): Promise<{ faces: SharedFace[] }>
}

export interface FontFamily {
  name: string
  /** Lightest first, upright before italic. */
  faces: SharedFace[]
}

export function familiesOf(faces: readonly SharedFace[]): FontFamily[] {
  const families = new Map<string, FontFamily>()
  for (const face of faces) {
    const key = face.family.toLowerCase()
    const family = families.get(key) ?? { name: face.family, faces: [] }
    families.set(key, family)
    family.faces.push(face)
  }
  for (const { faces: own } of families.values())
    own.sort((a, b) => a.weight - b.weight || Number(a.italic) - Number(b.italic))
  return [...families.values()]
}
