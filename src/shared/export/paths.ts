import { groupBy } from '../group-by.ts'

/** What a folder takes in one go. */
export const MOST_FILES = 5000

/** Names that Windows keeps for devices, whatever follows the first dot. */
const RESERVED = /^(con|prn|aux|nul|com\d|lpt\d)$/i

/** UTF-8 bytes: systems take 255 for one name, of which a number that tells two apart needs some. */
const LONGEST = 240

/** What is too long loses its end, but not its extension. */
function shortened(part: string): string {
  const size = (text: string) => new TextEncoder().encode(text).length
  if (size(part) <= LONGEST) return part
  const [base, extension] = splitExt(part)
  const end = size(extension) <= 16 ? extension : ''
  let left = LONGEST - size(end)
  let kept = ''
  for (const character of end ? base : part) {
    left -= size(character)
    if (left < 0) break
    kept += character
  }
  return kept.trimEnd() + end
}

/** The parts of a relative path that stay inside the chosen folder on every system. */
export function safeParts(name: string): string[] {
  const parts = name
    .split(/[/\\]/)
    .map((part) =>
      part
        .replace(/[<>:"|?*\u0000-\u001f]/g, '-')
        .replace(/[. ]+$/, '')
        .trim(),
    )
    .filter((part) => part !== '' && part !== '.' && part !== '..')
    // nor may a file hide itself by a dot at its front
    .map((part) => shortened(/^\./.test(part) || RESERVED.test(part.split('.')[0]!) ? `_${part}` : part))
  return parts.length > 0 ? parts : ['Untitled']
}

export function splitExt(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** A slide's, such as "01 Cover.jpg". */
const NUMBERED = /^\d{2,3}[ .]/

const SLIDE_KINDS = ['.png', '.jpg', '.mp4', '.webm']

/**
 * Slides that were exported before lie in a folder of that name. One by one the new ones would get other numbers there and
 * land among them: so all of them go to the next free folder.
 */
function slidesApart(all: readonly string[][], taken: (path: string) => boolean): string[][] {
  const folderOf = (parts: readonly string[]) => parts.slice(0, -1).join('/')
  const folders = groupBy(all, folderOf)
  const used = new Set([...folders.keys()].map((folder) => folder.toLowerCase()))
  const places = new Map<string, string>()
  for (const [folder, files] of folders) {
    const names = files.map((parts) => parts.at(-1)!)
    const kinds = new Set([...SLIDE_KINDS, ...names.map((name) => splitExt(name)[1])])
    // slides of another kind have the same numbers
    const isTaken = (place: string) =>
      names.some((name) => [...kinds].some((kind) => taken(`${place}/${splitExt(name)[0]}${kind}`)))
    if (!folder || names.length < 2 || !names.every((name) => NUMBERED.test(name)) || !isTaken(folder))
      continue
    let place = folder
    for (let number = 2; used.has(place.toLowerCase()) || isTaken(place); number++)
      place = `${folder} ${number}`
    used.add(place.toLowerCase())
    places.set(folder, place)
  }
  return all.map((parts) => {
    const place = places.get(folderOf(parts))
    return place ? [...place.split('/'), parts.at(-1)!] : parts
  })
}

/** Right behind the name, but never behind another number: that would be the name of another frame. */
const numbered = (base: string, number: number) =>
  number === 0 ? base : /\d$/.test(base) ? `${base} (${number})` : `${base}${number}`

/** One free relative path for each name: logo.png, then logo1.png. Systems may ignore case. */
export function planExportPaths(names: string[], taken: (path: string) => boolean = () => false): string[] {
  const planned = new Set<string>()
  /** A file can't have the name of a folder that another file needs. */
  const folders = new Set<string>()
  const all = slidesApart(names.map(safeParts), taken)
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
      const path = `${folder}${numbered(base, number)}${extension}`
      const key = path.toLowerCase()
      if (planned.has(key) || folders.has(key) || taken(path)) continue
      planned.add(key)
      return path
    }
  })
}
