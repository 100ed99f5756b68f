/** Writes a workspace with many files into a user-data folder, in the store's format on disk. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FileMeta, FolderRecord, WorkspacePrefs } from '../src/shared/store/index.ts'
import { encodeRgbPng } from './png.ts'

/** Returns a key or id with this number, padded with zeros to a fixed length. */
const paddedId = (prefix: string, n: number, length: number) =>
  prefix + String(n).padStart(length - prefix.length, '0')
export const fileKeyOf = (n: number): string => paddedId('F', n, 22)
const folderIdOf = (n: number): string => paddedId('D', n, 16)

const SUBJECTS = ['Website', 'Mobile app', 'Icons', 'Poster', 'Brand', 'Checkout', 'Onboarding', 'Dashboard']
const KINDS = ['sketches', 'flows', 'components', 'review', 'final', 'ideas', 'v2']
const FOLDERS = ['Acme', 'Marketing', 'Research', 'Product', 'Çizimler', 'Design system', 'Archive', 'Events']
const COLORS = ['none', 'blue', 'green', 'purple', 'orange', 'pink', 'teal', 'yellow', 'red', 'gray']

const HOUR = 3_600_000

export interface WorkspaceShape {
  files: number
  folders: number
  /** One of so many files gets a thumbnail. With 1, every file has one. */
  pictures?: number
  now?: number
}

export function writeWorkspace(
  userData: string,
  { files, folders, pictures = 1, now = Date.now() }: WorkspaceShape,
): { files: FileMeta[]; folders: FolderRecord[] } {
  const root = join(userData, 'workspace')
  const write = (path: string, value: unknown) => writeFileSync(join(root, path), JSON.stringify(value))
  mkdirSync(join(root, 'folders'), { recursive: true })
  mkdirSync(join(root, 'files'), { recursive: true })

  const folderRecords = Array.from({ length: folders }, (_, n): FolderRecord => {
    const top = Math.ceil(folders / 4)
    const at = now - (n + 1) * 5 * HOUR
    return {
      id: folderIdOf(n),
      name: `${FOLDERS[n % FOLDERS.length]}${n < FOLDERS.length ? '' : ` ${Math.floor(n / FOLDERS.length) + 1}`}`,
      parentId: n < top ? null : folderIdOf(n % top),
      color: COLORS[n % COLORS.length]!,
      createdAt: at,
      updatedAt: at,
      trashedAt: null,
      _clk: {},
    }
  })
  const paintings = Array.from({ length: 12 }, (_, n) => createThumbnail(n))
  const fileRecords = Array.from({ length: files }, (_, n): FileMeta => {
    const at = now - 60_000 * (n * n * 0.7 + n * 11 + 3)
    return {
      fileKey: fileKeyOf(n),
      name: `${SUBJECTS[n % SUBJECTS.length]} ${KINDS[n % KINDS.length]}${n < 56 ? '' : ` ${n}`}`,
      editorType: 'design',
      folderId: folders === 0 || n % 8 === 0 ? null : folderIdOf(n % folders),
      createdAt: at - HOUR,
      updatedAt: at,
      trashedAt: null,
      thumbnail: n % pictures === 0 ? { version: 1, width: 400, height: 250 } : null,
      enabledLibraries: [],
      library: { status: 'none', latestVersion: null },
      importedFrom: null,
      _clk: {},
    }
  })
  for (const folder of folderRecords) write(`folders/${folder.id}.json`, folder)
  for (const [n, file] of fileRecords.entries()) {
    mkdirSync(join(root, 'files', file.fileKey))
    write(`files/${file.fileKey}/meta.json`, file)
    if (file.thumbnail)
      writeFileSync(join(root, 'files', file.fileKey, 'thumbnail.png'), paintings[n % paintings.length]!)
  }
  const viewed = fileRecords.slice(0, 200).map(({ fileKey, updatedAt }) => ({ fileKey, viewedAt: updatedAt }))
  const prefs: WorkspacePrefs = {
    recents: viewed,
    viewedAt: Object.fromEntries(viewed.map(({ fileKey, viewedAt }) => [fileKey, viewedAt])),
    starred: {
      files: fileRecords.slice(2, 5).map(({ fileKey }) => fileKey),
      folders: folderRecords.slice(0, 1).map(({ id }) => id),
    },
    browse: { layout: 'grid', sort: 'last-viewed', space: 'local', sorts: {} },
  }
  write('prefs.json', prefs)
  return { files: fileRecords, folders: folderRecords }
}

/**
 * Returns an image for a thumbnail that looks like a small page: a title, columns and a button, in a colour that
 * depends on `n`.
 */
function createThumbnail(n: number, width = 400, height = 250): Buffer {
  const rows = Buffer.alloc(height * (1 + width * 3))
  const fill = (x: number, y: number, w: number, h: number, color: readonly number[]) => {
    for (let row = y; row < y + h; row++)
      for (let column = x; column < x + w; column++) rows.set(color, row * (1 + width * 3) + 1 + column * 3)
  }
  const hue = (k: number) => 150 + Math.round(80 * Math.sin(n * 1.7 + k * 2.1))
  const strong = [hue(0), hue(1), hue(2)]
  const pale = strong.map((part) => Math.round(255 - (255 - part) * 0.18))
  fill(0, 0, width, height, n % 3 === 0 ? pale : [255, 255, 255])
  fill(28, 24, 90, 12, [40, 40, 48])
  fill(28, 52, 200 - (n % 4) * 20, 22, strong)
  for (let column = 0; column < 3; column++)
    fill(28 + column * 118, 96, 104, 92, column % 2 === n % 2 ? strong : pale)
  for (let line = 0; line < 3; line++) fill(28 + line * 118, 200, 80 - line * 10, 8, [190, 190, 200])
  return encodeRgbPng(width, height, rows)
}
