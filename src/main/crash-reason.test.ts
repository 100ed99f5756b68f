/*
 * Checks that the reason is the error's own line when the output ends with the Node.js version,
 * and otherwise the last line, with empty output giving an empty reason.
 */
import { expect, test } from 'vitest'
import { findCrashReason } from './crash-reason.ts'

const NODE = `node:internal/modules/cjs/loader:1215
  throw err;
  ^

Error: Cannot find module '/x.mjs'
    at Module._load (node:internal/modules/cjs/loader:1043:27) {
  code: 'MODULE_NOT_FOUND'
}

Node.js v20.20.2
`
test.each([
  [NODE, "Error: Cannot find module '/x.mjs'"],
  [
    'Traceback\n  File "a.py"\nModuleNotFoundError: No module named x',
    'ModuleNotFoundError: No module named x',
  ],
  ['one\ntwo\n', 'two'],
  ['', ''],
])('output %j gives the reason %j', (stderr, reason) => expect(findCrashReason(stderr)).toBe(reason))
