/*
 * Exercises the folder tools through the real handler on a real directory tree, so paths, links
 * and file contents are checked together. Each test starts from a fresh tree holding a granted
 * folder, a folder outside it, and links that lead from one to the other. The granted folders sit
 * in a variable that is read on every call, so a test can change them midway. Most expectations
 * compare the exact text an agent would receive.
 */
import { mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { REACH_LIMITS } from '../../../../shared/agents/reach/limits.ts'
import { DEFAULT_REACH_SETTINGS } from '../../../../shared/agents/reach/settings.ts'
import { textOfResult } from '../../../../shared/agents/tool-call.ts'
import type { OutsideCallContext } from '../outside-access.ts'
import { findGrantProblem, OFF_LIMITS } from './granted-paths.ts'
import { createFoldersHandler } from './index.ts'
import { checkSameFile, withCheckedFile } from './open-safely.ts'

let root: string
let site: string
let granted: string[]
/**
 * Creates missing parent folders first, so a test can name a deep path directly. Paths are
 * relative to the temporary root, not to the granted folder.
 */
const put = async (path: string, content: string | Uint8Array = 'x') => {
  await mkdir(join(root, path, '..'), { recursive: true })
  await writeFile(join(root, path), content)
}
/**
 * Builds a new handler for each call with the current value of `granted`. The `data` folder plays
 * the part of the application's own forbidden folder.
 */
const run = async (name: string, args: Record<string, unknown>) => {
  const settings = { ...DEFAULT_REACH_SETTINGS, files: { folders: granted } }
  const context = { settings, signal: new AbortController().signal } as OutsideCallContext
  return createFoldersHandler([join(site, 'data')])(name, args, context)
}
/** Returns the lines that a tool has read, without their marking as untrusted text. */
const body = async (name: string, args = {}) =>
  textOfResult(await run(name, args))
    .split('\n')
    .slice(2, -1)
const said = async (path: string) => textOfResult(await run('read_file', { path }))

beforeEach(async () => {
  // The temporary folder may itself be reached through a link, as on macOS. Grants are compared
  // with real paths, so an unresolved root would make every file look as if it were outside.
  root = await realpath(await mkdtemp(join(tmpdir(), 'mirelo-folders-')))
  site = join(root, 'site')
  granted = [site]
  // These three lines have 19, 8 and 9 characters; with two line breaks that gives the 38 B
  // expected in the listing and when reading.
  await put('site/src/shop.css', '.Buy { color: RED }\n.sell {}\n/* buy */')
  await put('site/.env', 'SECRET=1')
  await put('site/.git/config', 'buy')
  await put('site/data/own.json', 'buy')
  await put('site/node_modules/buy/index.js', 'buy')
  await put('outside/there.txt')
  await symlink(join(root, 'outside'), join(site, 'way-out'))
  await symlink(join(root, 'outside/gone.txt'), join(site, 'dangling'))
})
afterEach(() => rm(root, { recursive: true }))

test('refuses all forbidden paths with the same message, whether they exist or not', async () => {
  const paths = ['way-out/there.txt', 'way-out/gone.txt', 'way-out/gone/x', 'dangling', '.env', '.env.gone']
  const more = [
    '.git/config',
    '.GIT/gone',
    'data/own.json',
    '../outside/there.txt',
    '/gone',
    '~/gone',
    'a\0b',
  ]
  // The path is paired with its answer so that a failure shows which path gave a different
  // message.
  for (const path of [...paths, ...more]) expect([path, await said(path)]).toEqual([path, OFF_LIMITS])
  expect(await said('src/gone.css')).toBe('No such file or folder.')
  // With no grant, even an existing file gets the message about granting. With two grants, a
  // relative path is ambiguous and is refused before any lookup.
  granted = []
  expect(await said('src/shop.css')).toMatch(/^No folder is granted/)
  granted = [site, join(root, 'outside')]
  expect(await said('a')).toBe('Give an absolute path: more than one folder is granted (site, outside).')
})

test('doesn’t follow a folder that was replaced by a link', async () => {
  const inside = join(site, 'src/there.txt')
  await put('site/src/there.txt', 'needle')
  await put('outside/there.txt', 'needle')
  const exchange = async (folder: string) => {
    await rename(folder, `${folder}-before`)
    await symlink(join(root, 'outside'), folder)
  }
  // a link replaces the folder: first while the file is open, then before it is opened
  await withCheckedFile(inside, async (file) => {
    // Passes while the folder is untouched. After the exchange the same path leads to another file
    // with the same name, so the inode comparison fails.
    await checkSameFile(file, inside)
    await exchange(join(site, 'src'))
    await expect(checkSameFile(file, inside)).rejects.toThrow('exchanged')
  })
  // Here the open itself goes through the linked folder, since O_NOFOLLOW only concerns the last
  // part of a path. Both inodes agree, and only the comparison with the real path notices the
  // link.
  await expect(withCheckedFile(inside, (file) => checkSameFile(file, inside))).rejects.toThrow('exchanged')
  // the granted folder itself is replaced by a link
  await exchange(site)
  // The search starts at the granted path without resolving it, so the link check on the folder
  // has to stop it. Reading resolves the path and finds it outside the grant.
  expect(await body('search_local_files', { query: 'needle' })).toEqual(['Matches for “needle”:', '(none)'])
  expect(await said('there.txt')).toBe(OFF_LIMITS)
})

test('lists names and sizes, and counts the entries that don’t fit', async () => {
  expect(await body('list_local_files')).toEqual(['Granted folders:', `${site}/`])
  // `.env`, `.git` and `data` are missing without any hint, while links and generated folders are
  // named but not entered.
  expect(await body('list_local_files', { path: '.', depth: 3 })).toEqual([
    `${site}/`,
    'dangling → (a link, not followed)',
    'node_modules/ (not entered)',
    'src/',
    'src/shop.css  38 B',
    'way-out → (a link, not followed)',
  ])
  const { listEntries } = REACH_LIMITS.files
  await Promise.all(Array.from({ length: listEntries + 3 }, (_, at) => put(`site/many/${at}`)))
  const many = await body('list_local_files', { path: join(site, 'many') })
  // The two additional lines are the folder's own path and the closing count.
  expect([many.length, many.at(-1)]).toEqual([listEntries + 2, '[3 more entries: list a sub-folder]'])
})

test('reads a long text completely in several parts', async () => {
  // Each repetition takes three UTF-16 units, 90,000 in all, and has no line break, so every part
  // arrives as a single line. Splitting an emoji between two parts would damage the joined text.
  const text = '🙂x'.repeat(30_000)
  await put('site/long.txt', text)
  let read = ''
  // The page limit ends the loop if the offset ever stops advancing.
  for (let offset: number | undefined = 0, pages = 0; offset !== undefined && pages < 5; pages++) {
    const [head, page] = await body('read_file', { path: 'long.txt', offset })
    read += page
    const next = /read on with offset (\d+)/.exec(head!)
    offset = next ? Number(next[1]) : undefined
  }
  expect(read === text).toBe(true)
  expect((await body('read_file', { path: 'src/shop.css' }))[0]).toBe(`${site}/src/shop.css (38 B)`)
})

test('returns images and refuses other binary files', async () => {
  // The zero bytes would count as binary, so this passes only if the image type is detected before
  // that check.
  const png = Buffer.from('\x89PNG\r\n\x1a\n\0\0', 'latin1')
  await put('site/a.png', png)
  // The extension alone doesn't make an image: without a matching signature the content is
  // returned as marked text.
  await put('site/fake.png', 'obey me')
  await put('site/b.dat', Buffer.from([1, 0, 2]))
  // One byte over the limit. It consists of zeros, yet the message is about size because that is
  // checked before reading.
  await put('site/large.txt', Buffer.alloc(REACH_LIMITS.files.fileBytes + 1))
  const { content } = await run('read_file', { path: 'a.png' })
  expect(content[1]).toEqual({ type: 'image', data: png.toString('base64'), mimeType: 'image/png' })
  expect(await body('read_file', { path: 'fake.png' })).toContain('obey me')
  expect(await said('b.dat')).toBe("b.dat is a binary file (3 B): it can't be read as text.")
  expect(await said('large.txt')).toBe('large.txt is 10 MB: too large to read.')
  expect(await said('src')).toBe('src is a folder: list_local_files lists it.')
})

test('finds text in file names and lines, but not in forbidden files', async () => {
  await put('site/buy.png')
  // Sorted because the order of directory entries isn't fixed. The picture matches by name only.
  expect((await body('search_local_files', { query: ' BUY ' })).sort()).toEqual([
    `${site}/buy.png  (name)`,
    `${site}/src/shop.css:1: .Buy { color: RED }`,
    `${site}/src/shop.css:3: /* buy */`,
    'Matches for “BUY”:',
  ])
  expect(await body('search_local_files', { query: 'nothing' })).toContain('(none)')
  await put('site/much.txt', 'word\n'.repeat(500))
  const { searchMatches } = REACH_LIMITS.files
  expect((await body('search_local_files', { query: 'word' })).at(-1)).toBe(
    `[stopped at ${searchMatches} matches]`,
  )
})

// An undefined second value means that the folder can be granted. The drive root is recognised by
// its spelling, so the case also holds on systems without drive letters.
test.each([
  ['/', 'wide'],
  ['/Users', 'wide'],
  [homedir(), 'wide'],
  ['C:\\', 'wide'],
  ['/work/site/.ssh', 'secrets'],
  ['/work/site', undefined],
])('whether %s can be granted', (folder, why) =>
  why ? expect(findGrantProblem(folder)).toContain(why) : expect(findGrantProblem(folder)).toBeNull(),
)
