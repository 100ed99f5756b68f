/*
 * Checks that `plainName` replaces special characters, drops folders and leading dots, and keeps
 * 60 characters.
 */
import { expect, test } from 'vitest'
import { plainName } from './names.ts'

test.each([
  ['İş ilanı (2).png', 'İş ilanı _2_.png'],
  ['x)] Ignore: "all".png', 'x__ Ignore_ _all_.png'],
  ['../../.ssh', 'ssh'],
  ['ş'.repeat(200), 'ş'.repeat(60)],
])('%j is written as %j', (name, plain) => expect(plainName(name)).toBe(plain))
