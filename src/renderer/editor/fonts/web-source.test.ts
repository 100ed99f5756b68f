/*
 * Tests `WebFontSource` against a fake server, font repository and browser cache, all held in
 * memory. `start` builds this world and returns `make`, where each call stands for another page
 * that shares the same cache and session. The tests then replace entries of `answers` or call
 * `signIn` to change what the source meets next.
 */
import { expect, test, vi } from 'vitest'
import { sha1 } from '../source/image-store.ts'
import { type FontSession, WebFontSource } from './web-source.ts'

/**
 * Starts with the TrueType signature 00 01 00 00, so that the bytes pass as a font. The last byte
 * gives each file its own content and hash.
 */
const font = (last: number) => Uint8Array.from([0, 1, 0, 0, last])

/** A `CacheStorage` that keeps responses in memory. */
function memoryCaches() {
  const kept = new Map<string, Response>()
  const cache = {
    // A response body can be read only once, so each match hands out a clone and the kept response
    // stays readable.
    match: async (key: string) => kept.get(key)?.clone(),
    put: async (key: string, response: Response) => void kept.set(key, response),
    keys: async () => [...kept.keys()].map((url) => ({ url })),
    delete: async (key: string) => kept.delete(key),
  }
  return { kept, caches: { open: async () => cache } as unknown as CacheStorage }
}

async function start(withCache = true) {
  const house = await sha1(font(1))
  const face = {
    id: 'h',
    family: 'House',
    style: 'Regular',
    sha1: house,
    format: 'ttf',
    orgId: 'o',
    teamId: null,
  }
  const answers: Record<string, () => BodyInit | number> = {
    'https://server/google-fonts/catalog': () =>
      JSON.stringify({
        families: [
          {
            family: 'Open',
            category: '',
            popularity: 1,
            axes: [],
            styles: [{ style: 'Regular', weight: 400, italic: false, id: 'g:400:Open' }],
          },
        ],
      }),
    'https://server/me/fonts': () => JSON.stringify({ faces: [face] }),
    [`https://server/fonts/${house}`]: () => font(1),
    'https://repository/ofl/open/METADATA.pb': () =>
      'fonts {\n  style: "normal"\n  weight: 400\n  filename: "Open.ttf"\n}',
    'https://repository/ofl/open/Open.ttf': () => font(2),
  }
  // Looks the answer up at call time, so a test can replace it later. A number becomes an empty
  // response with that status, and an unknown URL gives 404.
  const fetched = vi.fn(async (url: string) => {
    const answer = answers[url]?.() ?? 404
    return typeof answer === 'number' ? new Response(null, { status: answer }) : new Response(answer)
  })
  let session: FontSession | null = { token: 't', userId: 'one' }
  let changed = () => {}
  const { caches, kept } = memoryCaches()
  const make = () =>
    new WebFontSource({
      server: () => 'https://server/',
      repository: 'https://repository',
      session: () => session,
      onSessionChange: (listener) => {
        changed = listener
        return () => {}
      },
      fetch: fetched as never,
      ...(withCache ? { caches } : {}),
    })
  return {
    make,
    fetched,
    answers,
    kept,
    // The session must change before the listener runs, because the source reads it at once. Only
    // the source made last is notified.
    signIn: (next: FontSession | null) => {
      session = next
      changed()
    },
  }
}
const SCOPE = { orgId: 'o', teamId: null }

test.each([true, false])(
  'lists and reads Google and shared fonts, only once for all pages if there is a cache (%s)',
  async (withCache) => {
    const { make, fetched } = await start(withCache)
    const fonts = make()
    const faces = await fonts.list(SCOPE)
    const read = async (source: typeof fonts, family: string) => {
      const face = faces.find((each) => each.family === family)
      return face && (await source.read(face))
    }
    expect([...new Set(faces.map((face) => face.family))]).toEqual(['House', 'Inter', 'Open'])
    expect(await read(fonts, 'House')).toEqual(font(1))
    expect(await read(fonts, 'Open')).toEqual(font(2))
    const second = make()
    await second.list(SCOPE)
    fetched.mockClear()
    expect(await read(second, 'House')).toEqual(font(1))
    expect(await read(second, 'Open')).toEqual(font(2))
    // Without a cache, the second page fetches three files: the shared font, the metadata of Open
    // and its font file. The list requests were cleared before.
    expect(fetched.mock.calls.length).toBe(withCache ? 0 : 3)
  },
)

test('hides the fonts of the previous account, and rejects a file with another hash than the listed one', async () => {
  const { make, answers, signIn, kept } = await start()
  const fonts = make()
  await fonts.list(SCOPE)
  const told = vi.fn()
  fonts.onChanged(told)
  // From here on the server can't deliver lists, so each account sees only what was cached under
  // its own user ID: nothing for `two`, House for `one`.
  answers['https://server/me/fonts'] = () => 500
  signIn({ token: 't', userId: 'two' })
  expect((await fonts.list(SCOPE)).some((face) => face.family === 'House')).toBe(false)
  signIn({ token: 't', userId: 'one' })
  const house = (await fonts.list(SCOPE)).find((face) => face.family === 'House')
  const [address] = Object.keys(answers).filter((url) => url.includes('/fonts/') && !url.includes('google'))
  answers[address as string] = () => font(9)
  await expect(fonts.read(house as never)).rejects.toThrow('not the listed file')
  expect([...kept.keys()].some((key) => key === address)).toBe(false)
})
