/*
 * Runs one list of failures through `errorMessageForUsers`, first in English and then in Turkish.
 * The English pass covers the ways a message is chosen: by error code, by the "Couldn't read"
 * prefix, by the name of a system error, or unchanged.
 */
import { afterEach, expect, test } from 'vitest'
import { registerCatalogue, setLocale } from '../i18n/index.ts'
import { TR } from '../i18n/tr/index.ts'
import { fileTooLargeError } from '../interchange/index.ts'
import { errorMessageForUsers } from './error-messages.ts'
import { StoreError } from './errors.ts'

// The locale outlives a test, so without this reset later tests here would start in Turkish.
afterEach(() => setLocale('en'))

test('translates error messages about damaged files for users', () => {
  const failures = [
    new StoreError('corrupt', 'not a ZIP file (no end of central directory)'),
    new StoreError('corrupt', 'file F000000 has no snapshot'),
    new StoreError('unsupported-format', 'not a design file ("GIF89a..")'),
    new StoreError('io', 'EIO: i/o error, read'),
    new StoreError('conflict', 'The file changed meanwhile'),
    new StoreError('not-found', "Couldn't read /home/ada/a.fig: ENOENT: no such file or directory"),
    fileTooLargeError(),
  ]
  expect(failures.map(errorMessageForUsers)).toEqual([
    'This file is damaged',
    'This file is damaged',
    "This isn't a .fig file",
    'The disk has a fault',
    'The file changed meanwhile',
    "This file couldn't be read",
    'This file is too large to import',
  ])
  registerCatalogue('tr', TR)
  setLocale('tr')
  expect(failures.map(errorMessageForUsers)).not.toContain(undefined)
  expect(errorMessageForUsers(failures[0])).toBe('Bu dosya hasarlı')
  expect(errorMessageForUsers(failures.at(-1))).toBe('Bu dosya içe aktarılamayacak kadar büyük')
  // Null is replaced by an empty object before its fields are read, and an empty message counts as
  // none.
  expect([errorMessageForUsers(null), errorMessageForUsers({ message: '' })]).toEqual([undefined, undefined])
})
