import { groupBy } from '../group-by.ts'

/** The largest number of files that can be exported to a folder at once. */
export const MAX_EXPORTED_FILES = 5000

/** Names that Windows reserves for devices. They can't be used for files, with any extension. */
const RESERVED_NAMES = /^(con|prn|aux|nul|com\d|lpt\d)$/i

/**
 * The maximum length of a name in UTF-8 bytes. File systems accept 255. The rest is reserved for a number that
 * distinguishes equal names.
 */
const MAX_NAME_BYTES = 240

/** Shortens a name that is too long. Its extension is kept. */
function shortenName(part: string): string {
  const size = (text: string) => new TextEncoder().encode(text).length
  if (size(part) <= MAX_NAME_BYTES) return part
  const [base, extension] = splitExt(part)
  const end = size(extension) <= 16 ? extension : ''
  let left = MAX_NAME_BYTES - size(end)
  let kept = ''
  for (const character of end ? base : part) {
    left -= size(character)
    if (left < 0) break
    kept += character
  }
  return kept.trimEnd() + end
}

/**
 * Splits a name into folders and a file name. The resulting path is valid on every system and can't lead out of the
 * export's folder.
 */
export function safePathParts(name: string): string[] {
  const parts = name
    .split(/[/\\]/)
    .map((part) =>
      part
        .replace(/[<>:"|?*\u0000-\u001f]/g, '-')
        .replace(/[. ]+$/, '')
        .trim(),
    )
    .filter((part) => part !== '' && part !== '.' && part !== '..')
    // a leading dot would hide the file, and reserved names can't be used, so both get a prefix
    .map((part) =>
      shortenName(/^\./.test(part) || RESERVED_NAMES.test(part.split('.')[0]!) ? `_${part}` : part),
    )
  return parts.length > 0 ? parts : ['Untitled']
}

export function splitExt(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** Matches the names of slides, such as "01 Cover.jpg". */
const SLIDE_NAME = /^\d{2,3}[ .]/

const SLIDE_KINDS = ['.png', '.jpg', '.mp4', '.webm']

/**
 * Moves all slides of an export to a new folder, such as "Deck 2", if the intended folder already contains slides. If
 * only single files were renamed, the new slides would be mixed with the old ones.
 */
function moveSlidesToUnusedFolder(
  paths: readonly string[][],
  pathExists: (path: string) => boolean,
): string[][] {
  const folderOf = (parts: readonly string[]) => parts.slice(0, -1).join('/')
  const folders = groupBy(paths, folderOf)
  const used = new Set([...folders.keys()].map((folder) => folder.toLowerCase()))
  const places = new Map<string, string>()
  for (const [folder, files] of folders) {
    const names = files.map((parts) => parts.at(-1)!)
    const kinds = new Set([...SLIDE_KINDS, ...names.map((name) => splitExt(name)[1])])
    // checks all formats, because slides in another format have the same numbers
    const isTaken = (place: string) =>
      names.some((name) => [...kinds].some((kind) => pathExists(`${place}/${splitExt(name)[0]}${kind}`)))
    if (!folder || names.length < 2 || !names.every((name) => SLIDE_NAME.test(name)) || !isTaken(folder))
      continue
    let place = folder
    for (let number = 2; used.has(place.toLowerCase()) || isTaken(place); number++)
      place = `${folder} ${number}`
    used.add(place.toLowerCase())
    places.set(folder, place)
  }
  return paths.map((parts) => {
    const place = places.get(folderOf(parts))
    return place ? [...place.split('/'), parts.at(-1)!] : parts
  })
}

/**
 * Adds a number to a name that exists already. If the name ends with a digit, the number is put in parentheses, since
 * "icon1" with a 1 added would look like "icon11".
 */
const addNumber = (base: string, number: number) =>
  number === 0 ? base : /\d$/.test(base) ? `${base} (${number})` : `${base}${number}`

/**
 * Returns a unique relative path for each name: `logo.png`, then `logo1.png`. Upper and lower case aren't
 * distinguished, as on many systems.
 */
export function planExportPaths(
  names: string[],
  pathExists: (path: string) => boolean = () => false,
): string[] {
  const planned = new Set<string>()
  /** Folders that the export creates. A file can't have the same path as one of them. */
  const folders = new Set<string>()
  const all = moveSlidesToUnusedFolder(names.map(safePathParts), pathExists)
  for (const parts of all) {
    for (let i = 1; i < parts.length; i++) folders.add(parts.slice(0, i).join('/').toLowerCase())
  }
  return all.map((parts) => {
    const folder = parts
      .slice(0, -1)
      .map((part) => `${part}/`)
      .join('')
    const [base, extension] = splitExt(parts.at(-1)!)
    for (let number = 0; ; number++) {
      const path = `${folder}${addNumber(base, number)}${extension}`
      const key = path.toLowerCase()
      if (planned.has(key) || folders.has(key) || pathExists(path)) continue
      planned.add(key)
      return path
    }
  })
}
