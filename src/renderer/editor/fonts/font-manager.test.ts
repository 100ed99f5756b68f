/*
 * Tests `FontManager` between a fake font source and a fake engine. The source records the files
 * and scopes it is asked for, and the engine writes each call to `said` as text, which the tests
 * compare. Requests are handled asynchronously, so the tests await `whenSettled` before they look.
 * They cover binding and reuse of files, changes of the font list, errors and late answers, and
 * fallback fonts for single characters.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { FileFontScope, FontFaceEntry } from '../../../shared/fonts/face.ts'
import { fallbackFamilyFor } from '../../../shared/fonts/fallback-family.ts'
import { parseStyleName } from '../../../shared/fonts/match.ts'
import { type EngineFonts, FontManager } from './font-manager.ts'

const face = (id: string, family: string, style: string): FontFaceEntry => ({
  id,
  family,
  style,
  ...parseStyleName(style),
  source: 'system',
  collectionIndex: 0,
})

let faces: FontFaceEntry[]
let reads: string[]
let scopes: (FileFontScope | null)[]
let changed: () => void
let said: string[]
let fonts: FontManager
const sink: EngineFonts = {
  setFallbackFonts: () => said.push('fallbacks'),
  // Uses the first byte of a file as its handle. Since the fake source puts the id there, `Var
  // Bold = 2` shows that the file with id 2 was bound.
  fontAdd: (bytes) => bytes[0] as number,
  fontBind: (family, style, handle) => said.push(`${family} ${style} = ${handle}`),
  fontMissing: (family, style) => said.push(`${family} ${style} missing`),
}

beforeEach(() => {
  // Both `Var` styles share id 2, as two faces in one file do. The id -1 leads to a negative
  // handle, which stands for a file that the engine can't use.
  faces = [
    face('1', 'Inter', 'Regular'),
    face('2', 'Var', 'Regular'),
    face('2', 'Var', 'Bold'),
    face('-1', 'Broken', 'Regular'),
  ]
  reads = []
  scopes = []
  said = []
  fonts = new FontManager({
    list: async (scope) => {
      scopes.push(scope)
      return faces
    },
    async read({ id }) {
      reads.push(id)
      // A signed array keeps -1 negative. In a `Uint8Array` it would become 255 and look like a
      // valid handle.
      return new Int8Array([Number(id)]) as unknown as Uint8Array
    },
    onChanged: (listener) => {
      changed = listener
      return () => {}
    },
  })
})

test('binds each font once, reads each file once, and lists missing fonts', async () => {
  // A request made before an engine is attached is remembered, and is bound after `attach`.
  fonts.request('Var', 'Bold')
  expect(said).toEqual([])
  fonts.attach(sink)
  fonts.attach(sink)
  // `Bold` and `bold` must give a single binding. `Semi Bold` isn't in the list, and is bound to
  // the file of the same family instead of being reported as missing.
  for (const style of ['Bold', 'bold', 'Regular', 'Semi Bold']) fonts.request('Var', style)
  fonts.request('Broken', 'Regular')
  fonts.request('Gone', 'Regular')
  await fonts.whenSettled()
  // The `Inter` bindings appear although the test requests none. Both sides are sorted, because
  // the order of the calls doesn't matter here.
  expect(said.sort()).toEqual(
    [
      'fallbacks',
      'Inter Regular = 1',
      'Inter Medium = 1',
      'Var Bold = 2',
      'Var Regular = 2',
      'Var Semi Bold = 2',
      'Broken Regular missing',
      'Gone Regular missing',
    ].sort(),
  )
  // File 2 is read once, although three styles are bound to it.
  expect(reads.sort()).toEqual(['-1', '1', '2'])
  expect(
    fonts
      .missing()
      .map((font) => font.family)
      .sort(),
  ).toEqual(['Broken', 'Gone'])

  // The user installs the missing font.
  faces = [...faces, face('3', 'Gone', 'Regular')]
  said = []
  // Calls the listener that the manager registered with the source, as if the installed fonts had
  // changed.
  changed()
  await fonts.whenSettled()
  expect(said).toContain('Gone Regular = 3')
  expect(fonts.missing().map((font) => font.family)).toEqual(['Broken'])
})

test('uses a font’s new version, and keeps the old one while the file is missing', async () => {
  fonts.attach(sink)
  const [inter, regular, bold] = faces as [FontFaceEntry, FontFaceEntry, FontFaceEntry]
  const thin = face('3', 'Var', 'Thin')
  faces = [inter, regular, bold, thin]
  for (const style of ['Regular', 'Bold', 'Thin']) fonts.request('Var', style)
  await fonts.whenSettled()
  // Replaces the font list, reports the change and returns only the engine calls that follow from
  // it.
  const after = async (list: FontFaceEntry[]) => {
    faces = list
    said = []
    changed()
    await fonts.list()
    await fonts.whenSettled()
    return said
  }
  // `Regular` and `Bold` have left the list, yet the engine hears nothing and so keeps its old
  // fonts.
  expect(await after([inter, thin])).toEqual([])
  // A different `written` value marks a new version of the file. Both styles are bound again,
  // while the unchanged `Thin` is not.
  expect(await after([inter, { ...regular, written: 2 }, { ...bold, written: 2 }, thin])).toEqual([
    'Var Regular = 2',
    'Var Bold = 2',
  ])
  // One read for the first version and one for the second, each shared by the two styles.
  expect(reads.filter((id) => id === '2')).toHaveLength(2)
  // The font is installed again and has another id.
  expect(await after([inter, face('4', 'Var', 'Regular'), thin])).toEqual(['Var Regular = 4'])
})

test('requests the font list again after an error, and ignores the list of another file', async () => {
  vi.useFakeTimers()
  // Only the first call fails. Later calls fall through to the implementation set below.
  const fails = vi.fn().mockRejectedValueOnce(new Error('busy'))
  fonts.setSource({
    list: fails.mockImplementation(async () => faces),
    read: async () => new Uint8Array([7]),
  })
  fonts.attach(sink)
  fonts.request('Var', 'Bold')
  await fonts.whenSettled()
  // While there is no list, the requested font counts as missing.
  expect(fonts.missing()).toEqual([{ family: 'Var', style: 'Bold' }])
  // Moves the fake clock far enough for the manager to request the list again by itself.
  await vi.advanceTimersByTimeAsync(5000)
  expect(said).toContain('Var Bold = 7')
  expect(fonts.missing()).toEqual([])
  vi.useRealTimers()

  const listed = vi.fn()
  fonts.onListChange(listed)
  fonts.setSource({
    list: vi
      .fn()
      .mockRejectedValueOnce(new Error('busy'))
      .mockImplementation(async () => faces),
    read: async () => new Uint8Array(1),
  })
  expect((await fonts.list())[0]?.family).toBe('Inter')
  expect(await fonts.list()).toBe(faces)
  listed.mockClear()
  fonts.setScope({ orgId: 'o', teamId: null })
  // Only the name differs from the previous scope, but listeners are told again.
  fonts.setScope({ orgId: 'o', teamId: null, orgName: 'House' })
  expect(listed).toHaveBeenCalledTimes(2)

  // Holds back the list of the `slow` team until the test calls `answer`, by which time the scope
  // has changed.
  let answer = (_: FontFaceEntry[]) => {}
  const list = vi.fn((scope: FileFontScope | null) =>
    scope?.teamId === 'slow'
      ? new Promise<FontFaceEntry[]>((resolve) => (answer = resolve))
      : Promise.resolve(faces),
  )
  fonts.setSource({ list, read: async () => new Uint8Array(1) })
  fonts.setScope({ orgId: 'o', teamId: 'slow' })
  const asked = fonts.list()
  fonts.setScope(null)
  answer([face('9', 'Theirs', 'Regular')])
  // The promise was requested for the old scope, but resolves to the list of the current one and
  // never to `Theirs`.
  expect(await asked).toBe(faces)
})

test('finds any installed font for a character, and doesn’t report a missing font if there is none', async () => {
  // Only the first character has a font. It is found in `Var`, but must be bound under the
  // fallback family name that was requested.
  const withSign = vi.fn(async (codePoint: number) => (codePoint === 0x13000 ? faces[1]! : null))
  fonts.setSource({ list: async () => faces, read: async () => new Uint8Array([5]), withSign })
  fonts.attach(sink)
  const [found, lacking] = [fallbackFamilyFor(0x13000), fallbackFamilyFor(0x13001)]
  fonts.request(found, 'Regular')
  fonts.request(lacking, 'Regular')
  await fonts.whenSettled()
  expect(said).toContain(`${found} Regular = 5`)
  expect(said).toContain(`${lacking} Regular missing`)
  // The engine is told that the second font is missing, but the user's list of missing fonts stays
  // empty, because a fallback family isn't a font that the text itself names.
  expect(fonts.missing()).toEqual([])
})
