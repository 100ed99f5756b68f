/*
 * Checks how accounts are written to a real temporary folder and read back, with a simulated key
 * store. `open` builds a new `AccountsFile` over the current `dir`, so calling it again acts like
 * a restart: no encrypted tokens are cached, and they must be decrypted from disk. Tests keep one
 * instance where its memory between `read` and `save` matters. The folder is new for each test,
 * but the lock flag is shared, so a test that locks the key store must unlock it again.
 */
import {
  copyFileSync,
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AccountSession } from '../../shared/account/session.ts'
import { DataFolder } from '../data-folder.ts'
import { AccountList, MAX_ACCOUNTS } from './account-list.ts'
import { AccountsFile } from './accounts-file.ts'

const SERVER = 'https://cloud.test'
/**
 * Expires a minute from now, because `read` drops expired entries.
 */
const session = (id: string, more: Partial<AccountSession> = {}): AccountSession => ({
  server: SERVER,
  token: `token of ${id}`,
  expiresAt: Date.now() + 60_000,
  user: { id, email: `${id}@example.com`, name: null, picture: null },
  ...more,
})
/**
 * The current account comes first, then the whole list, so a single account appears twice and an
 * empty list gives `[undefined]`.
 */
const ids = (list: AccountList) => [list.current?.user.id, ...list.all().map(({ user }) => user.id)]

let dir = ''
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'accounts-'))
})
afterEach(() => rmSync(dir, { recursive: true }))

/** A simulated key store that "encrypts" by reversing the text, and can't decrypt while it is locked. */
const keys = { isLocked: false }
const turned = (text: string) => [...text].reverse().join('')
/**
 * The default address ends with a slash but the sessions' `server` doesn't, so reading them back
 * relies on the comparison ignoring it.
 */
const open = (server = `${SERVER}/`) =>
  new AccountsFile(new DataFolder(dir), server, {
    keys: {
      available: async () => !keys.isLocked,
      encrypt: async (text) => Buffer.from(turned(text)),
      async decrypt(bytes) {
        if (keys.isLocked) throw new Error('locked')
        return turned(Buffer.from(bytes).toString())
      },
    },
  })
const saved = () => readFileSync(join(dir, 'accounts.json'), 'utf8')

test('stores accounts in order and with encrypted tokens', async () => {
  await open().save(new AccountList([session('ada'), session('bob')], 'bob'))
  expect(saved()).not.toContain('token of')
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(join(dir, 'accounts.json')).mode & 0o777).toBe(0o600)
  const list = await open().read()
  expect(ids(list)).toEqual(['bob', 'ada', 'bob'])
  expect(list.current?.token).toBe('token of bob')
  await open().save(new AccountList())
  expect(readdirSync(dir)).toEqual([])
})

test('keeps an account whose token can’t be decrypted while the key store is locked', async () => {
  // `old` has expired, so `read` drops it before decrypting, and only `ada` is held back as
  // undecrypted.
  await open().save(new AccountList([session('ada'), session('old', { expiresAt: Date.now() - 1 })]))
  keys.isLocked = true
  const file = open()
  const list = await file.read()
  expect(list.all()).toEqual([])
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  list.addOrReplace(session('bob'))
  await file.save(list)
  expect(warn).toHaveBeenCalledOnce()
  keys.isLocked = false
  await file.save(list)
  expect(ids(await open().read())).toEqual(['bob', 'bob', 'ada'])
  // logging out also removes accounts that couldn't be decrypted
  file.removeUndecryptedEntries()
  await file.save(list)
  expect(ids(await open().read())).toEqual(['bob', 'bob'])
})

test('removes an account at once, even if saving another one has to wait for the key store', async () => {
  const file = open()
  const list = new AccountList([session('ada'), session('bob')])
  await file.save(list)
  keys.isLocked = true
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  list.addOrReplace(session('cem'))
  list.remove('bob')
  const saving = file.save(list)
  // Checked before `saving` is awaited, because `save` first writes synchronously, using tokens
  // that it has already encrypted: `bob` is gone, and `cem` has to wait.
  expect(JSON.parse(saved()).accounts).toMatchObject([{ user: { id: 'ada' } }])
  await saving
  warn.mockRestore()
  keys.isLocked = false
  await file.save(list)
  expect(ids(await open().read())).toEqual(['ada', 'ada', 'cem'])
})

test('remembers that a session couldn’t be stored, until the next log-out', async () => {
  keys.isLocked = true
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const list = new AccountList([session('ada')])
  await open().save(list)
  warn.mockRestore()
  keys.isLocked = false
  expect(saved()).not.toContain('token of')
  const next = open()
  expect(ids(await next.read())).toEqual([undefined])
  expect(next.notKept).toBe(true)
  // With no token left to encrypt, `save` clears the flag, and without accounts it deletes the
  // file.
  await next.save(new AccountList())
  expect(next.notKept).toBe(false)
  expect(readdirSync(dir)).toEqual([])
})

test('keeps the accounts of other servers', async () => {
  await open().save(new AccountList([session('ada')]))
  const other = open('https://other.test')
  // Must precede `save`: reading collects the entries of other servers, which saving then writes
  // back.
  const list = await other.read()
  expect(list.all()).toEqual([])
  list.addOrReplace(session('bob', { server: 'https://other.test' }))
  await other.save(list)
  expect(ids(await open().read())).toEqual(['ada', 'ada'])
  expect(ids(await open('https://other.test').read())).toEqual(['bob', 'bob'])
})

test('doesn’t use sessions of a copied folder, and keeps both sessions if two folders are synchronised', async () => {
  const first = open()
  const ada = new AccountList([session('ada')])
  await first.save(ada)
  const home = dir
  // `first` stays bound to the original folder, while `open` now uses the copy.
  dir = `${home}-copy`
  cpSync(home, dir, { recursive: true })
  const sync = (from: string, to: string) =>
    copyFileSync(join(from, 'accounts.json'), join(to, 'accounts.json'))
  const copy = open()
  expect((await copy.read()).all()).toEqual([])
  await copy.save(new AccountList([session('ada', { token: 'another' })]))
  sync(dir, home)
  // Writes this folder's entry again and keeps the unexpired one from the copy, so the file holds
  // two sessions for `ada`.
  await first.save(ada)
  sync(home, dir)
  expect((await open().read()).current?.token).toBe('another')
  rmSync(dir, { recursive: true })
  dir = home
  expect((await open().read()).current?.token).toBe('token of ada')
})

test('writes only the newest state, and reads the older file for a single account', async () => {
  writeFileSync(join(dir, 'account.json'), JSON.stringify(session('ada', { token: 'raw:abc' })))
  const file = open()
  const list = await file.read()
  expect(list.current?.token).toBe('abc')
  const first = file.save(list)
  // The second call raises the save count before the first one's queued work runs, so that work
  // stops without encrypting `abc`. The old file is removed once all sessions in the list have
  // encrypted tokens.
  await Promise.all([first, file.save(new AccountList([session('bob')]))])
  expect(readdirSync(dir)).toEqual(['accounts.json'])
  expect(ids(await open().read())).toEqual(['bob', 'bob'])
})

test('selects the next account after a removal, and refuses new ones when the list is full', () => {
  const list = new AccountList(
    ['a', 'b', 'c', 'a'].map((id) => session(id)),
    'b',
  )
  expect(ids(list)).toEqual(['b', 'a', 'b', 'c'])
  list.remove('b')
  expect(list.current?.user.id).toBe('c')
  list.remove('c')
  expect(list.current?.user.id).toBe('a')
  // One account is left, so `MAX_ACCOUNTS - 1` more fill the list. Replacing `a` still works then,
  // as it needs no new place.
  for (let i = 1; i < MAX_ACCOUNTS; i++) list.addOrReplace(session(`${i}`))
  expect([
    list.addOrReplace(session('one more')),
    list.addOrReplace(session('a', { token: 'new' })),
    list.current?.token,
  ]).toEqual([false, true, 'new'])
})
