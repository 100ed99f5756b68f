/*
 * Checks that secrets can be read back only with the right key, and that the Vuzir connection
 * keeps its token encrypted that way. The first tests call the encryption directly, with an
 * in-memory key store, one that fails to open, or a small fake entry that can be locked or
 * damaged. The others go through `connection`, which gives a test its own local HTTP server and
 * temporary folder. Stores opened from one connection share that folder, so opening another stands
 * for a restart, and the recorded requests show where the token was sent.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { DataFolder } from './data-folder.ts'
import { createInMemoryKeyStore, openKeyStore } from './platform/key-store.ts'
import { decryptSecret, encryptSecret } from './secrets.ts'
import { VuzirConnectionStore } from './vuzir-connection.ts'

const TOKEN = 'vuz_0123456789abcdefghij'
const hashOf = (digit: string) => digit.repeat(40)
/**
 * The error doesn't surface here but on use: encrypting rejects with a message about the key
 * store, and decrypting returns null.
 */
const nowhere = openKeyStore(() => {
  throw new Error('no key store')
})

afterEach(() => vi.useRealTimers())

test('decrypts a secret only with the key that encrypted it', async () => {
  const keys = createInMemoryKeyStore()
  const [sealed, again] = await Promise.all([
    encryptSecret('gizli ✓', { keys }),
    encryptSecret('gizli ✓', { keys }),
  ])
  expect(sealed).toMatch(/^enc:[A-Za-z0-9+/]+=*$/)
  expect(again).not.toBe(sealed)
  const open = (value: unknown, by = keys) => decryptSecret(value, { keys: by })
  expect(await Promise.all([open(sealed), open(again)])).toEqual(['gizli ✓', 'gizli ✓'])
  // Swaps the last six characters for six others that are still valid base64, so it is the key
  // store that must notice the damage, not the decoder.
  const damaged = `${sealed.slice(0, -6)}AAAA==`
  const lost = [
    open(sealed, createInMemoryKeyStore()),
    open(damaged),
    open('enc:?'),
    open(7),
    open('gizli'),
    open(sealed, nowhere),
  ]
  expect(await Promise.all(lost)).toEqual([null, null, null, null, null, null])
  expect(await open('raw:old')).toBe('old')
  await expect(encryptSecret('gizli', { keys: nowhere })).rejects.toThrow('key store')
})

test('tries a locked key store again and never replaces an existing key', async () => {
  let kept: Uint8Array | null = null
  let locked = true
  const entry = {
    getSecret: async () => {
      if (locked) throw new Error('locked')
      return kept
    },
    setSecret: async (secret: Uint8Array) => {
      kept = secret
    },
  }
  const keys = openKeyStore(() => entry)
  // The same `keys` object must work once the entry is unlocked, so a failed attempt may not be
  // remembered.
  expect(await keys.available()).toBe(false)
  locked = false
  const sealed = await encryptSecret('a', { keys })
  // a later start finds the same key
  expect(await decryptSecret(sealed, { keys: openKeyStore(() => entry) })).toBe('a')
  // Three bytes are no usable key. The store must report itself unavailable instead of saving a
  // new key over them, because secrets encrypted with the old key would become unreadable.
  kept = new Uint8Array(3)
  expect(await openKeyStore(() => entry).available()).toBe(false)
  expect(kept).toHaveLength(3)
})

test('warns once that the key store may be waiting for the user', async () => {
  vi.useFakeTimers()
  const warn = vi.fn()
  const keys = {
    ...createInMemoryKeyStore(),
    // Takes 6000 ms, longer than the default limit of 5000 ms. The clock stops at 4900, before the
    // warning, and then at 6000, when the secret arrives.
    decrypt: () => new Promise<string>((done) => setTimeout(done, 6000, 'a')),
  }
  const opened = decryptSecret('enc:AAAA', { keys, warn })
  await vi.advanceTimersByTimeAsync(4900)
  expect(warn).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1100)
  expect(await opened).toBe('a')
  expect(warn.mock.calls).toEqual([
    [expect.stringContaining('still waiting for the keychain to read a secret')],
  ])
})

/** Starts a server that behaves like the Vuzir service. `answer` may respond to any request first. */
async function connection(answer: http.RequestListener = () => {}) {
  const heard: string[] = []
  const server = http.createServer((request, response) => {
    heard.push(`${request.url} ${request.headers['x-vuzir-token'] ?? '-'}`)
    answer(request, response)
    // `answer` has already ended the response, so the default replies below must not write to it
    // again.
    if (response.writableEnded) return
    if (request.url === '/v1/me') return response.end('{"handle":"ada","email":"ada@example.org"}')
    if (request.url!.endsWith('/images')) {
      // Each hash covers one case: `a` is listed in upper case and can be downloaded, `b` leads to
      // a 404, and `c` has a URL on another host.
      const [a, b, c] = ['a', 'b', 'c'].map(hashOf)
      const at = (name: string) => `http://${request.headers.host}/${name}`
      return response.end(
        JSON.stringify({
          meta: { images: { [a!.toUpperCase()]: at('a'), [b!]: at('gone'), [c!]: 'http://elsewhere/c' } },
        }),
      )
    }
    response.statusCode = request.url === '/gone' ? 404 : 200
    response.end('picture')
  })
  // Port 0 lets the system pick a free port, which `api` below reads from the server's address.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const path = mkdtempSync(join(tmpdir(), 'vuzir-'))
  onTestFinished(() => {
    server.close()
    rmSync(path, { recursive: true })
  })
  const api = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // By default, each store gets a new key and can't read a token saved by another. Pass the same
  // `keys` to imitate a restart.
  const open = (keys = createInMemoryKeyStore()) =>
    new VuzirConnectionStore(new DataFolder(path), { api, fetch }, { keys })
  return { open, heard, file: join(path, 'vuzir.json'), server }
}

test('stores an accepted Vuzir token encrypted and downloads images with it', async () => {
  const { open, heard, file } = await connection()
  const keys = createInMemoryKeyStore()
  const store = open(keys)
  expect(await store.images('abc', [hashOf('a')])).toEqual({ ok: false, error: 'no-token' })
  const user = { handle: 'ada', email: 'ada@example.org' }
  expect(await store.connect(`  ${TOKEN}\n`)).toEqual({ ok: true, value: { connected: true, user } })
  expect(readFileSync(file, 'utf8')).not.toContain(TOKEN)
  expect(statSync(file).mode & 0o777).toBe(0o600)

  // after a restart
  const later = open(keys)
  expect(await later.status()).toEqual({ connected: true, user })
  // Empties the array in place, because the server keeps adding to this same one.
  heard.length = 0
  // `A` and `a` are the same hash and give one image. `x` is not a hash and appears in neither
  // list of the result.
  const wanted = [hashOf('A'), hashOf('a'), hashOf('b'), hashOf('c'), 'x']
  const bytes = new Uint8Array(Buffer.from('picture'))
  expect(await later.images('abc', wanted)).toEqual({
    ok: true,
    value: { images: [{ hash: hashOf('a'), bytes }], missing: [hashOf('c'), hashOf('b')] },
  })
  // requests to the images' own URLs don't contain the token
  expect(heard.sort()).toEqual(['/a -', '/gone -', `/v1/files/abc/images ${TOKEN}`])

  // a token that another key has encrypted can't be read, and counts as not connected
  expect(await open().status()).toEqual({ connected: false, user: null })
  expect(await later.disconnect()).toEqual({ connected: false, user: null })
  expect(readFileSync(file, 'utf8')).toBe('{}')
  writeFileSync(file, 'nonsense')
  expect(await open(keys).status()).toEqual({ connected: false, user: null })
})

test('writes no token to disk without a key store', async () => {
  const { open, file } = await connection()
  await expect(open(nowhere).connect(TOKEN)).rejects.toThrow('key store')
  expect(() => readFileSync(file)).toThrow()
})

test.each([
  [429, '', { 'Retry-After': '30' }, { error: 'rate-limited', retryAfter: 30 }],
  [429, '', { 'Retry-After': 'soon' }, { error: 'rate-limited' }],
  [401, '{"err":"Token expired"}', {}, { error: 'expired' }],
  [401, 'who?', {}, { error: 'invalid-token' }],
  [403, '{"message":"This token was revoked"}', {}, { error: 'invalid-token' }],
  [404, '', {}, { error: 'not-found' }],
  [500, '', {}, { error: 'failed' }],
  [200, '[]', {}, { error: 'failed' }],
])('converts Vuzir’s response %i %s to an error code', async (status, body, headers, failure) => {
  // Ends the response to each request, so the server's default replies are never used.
  const { open, file } = await connection((_, response) => response.writeHead(status, headers).end(body))
  expect(await open().connect(TOKEN)).toEqual({ ok: false, ...failure })
  expect(() => readFileSync(file)).toThrow()
})

test('accepts a token that can’t read the profile, and reports an unreachable service as offline', async () => {
  // The same status with a message about a revoked token is refused in the table above. Here the
  // body gives no such reason, so the token is accepted without a user.
  const limited = await connection((_, response) => response.writeHead(403).end('{}'))
  expect(await limited.open().connect(TOKEN)).toEqual({ ok: true, value: { connected: true, user: null } })
  limited.server.close()
  // `close` only stops new connections. Open ones are cut too, so that the next request can't
  // reuse one.
  limited.server.closeAllConnections()
  expect(await limited.open().connect(TOKEN)).toEqual({ ok: false, error: 'offline' })
})
