import { createHash } from 'node:crypto'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { UploadedFace } from '../../shared/fonts/calls.ts'
import type { FontFaceEntry } from '../../shared/fonts/face.ts'
import { writeFileAtomically } from './file-access.ts'
import { parseFontFile } from './font-file.ts'
import { FONT_FILE, sortFaces } from './installed-fonts.ts'

const MAX_FILE_BYTES = 100_000_000

/**
 * Fonts that the user has added to the application without installing them in the system. Their files are in one
 * folder.
 */
export class UploadedFonts {
  constructor(
    readonly folder: string,
    private readonly index: {
      /** Makes the fonts of a new file available by their ID before the next scan */
      register(path: string, faces: FontFaceEntry[]): void
      /** Called when font files have been added or removed */
      changed(): void
    },
  ) {}

  async list(): Promise<UploadedFace[]> {
    const names = await readdir(this.folder).catch(() => [])
    const rows: UploadedFace[] = []
    for (const fileName of names.filter((name) => FONT_FILE.test(name))) {
      const path = join(this.folder, fileName)
      const faces = await parseFontFile(path, 'user').catch(() => [])
      this.index.register(path, faces)
      rows.push(...faces.map((face) => ({ ...face, fileName })))
    }
    return sortFaces(rows) as UploadedFace[]
  }

  /** Copies font files into the folder. `failed` lists the names of files that aren't fonts or are too large. */
  async add(paths: readonly string[]): Promise<{ added: number; failed: string[] }> {
    const failed: string[] = []
    for (const path of paths) {
      try {
        if (!FONT_FILE.test(path) || (await stat(path)).size > MAX_FILE_BYTES)
          throw new Error('not a font file')
        const [face] = await parseFontFile(path, 'user')
        if (!face) throw new Error('no font in it')
        const bytes = await readFile(path)
        await writeFileAtomically(join(this.folder, storedFileName(path, face.family, bytes)), bytes)
      } catch {
        failed.push(basename(path))
      }
    }
    const added = paths.length - failed.length
    if (added > 0) this.index.changed()
    return { added, failed }
  }

  /** Deletes the file that contains this font, and thereby all fonts in it. Returns the remaining fonts. */
  async remove(id: string): Promise<UploadedFace[]> {
    const face = (await this.list()).find((row) => row.id === id)
    if (face) {
      await rm(join(this.folder, face.fileName), { force: true })
      this.index.changed()
    }
    return this.list()
  }
}

/** Returns a file name that includes a hash of the content, so that uploading a file again replaces its first copy. */
function storedFileName(path: string, family: string, bytes: Uint8Array): string {
  const name =
    family
      .replace(/[^A-Za-z0-9 _-]/g, '')
      .trim()
      .replace(/\s+/g, '-') || 'font'
  const digest = createHash('sha1').update(bytes).digest('hex')
  return `${name}-${digest.slice(0, 8)}${extname(path).toLowerCase()}`
}
