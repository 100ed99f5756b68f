import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { root, TOOLS } from './setup.mjs'

/** Programs that every Debian has. */
const ALWAYS_THERE = ['grep', 'ln', 'mount', 'npm', 'sh', 'sleep', 'umount']
const TEST_CODE = /^(e2e|scripts\/laws)\/.*\.ts$|\.test\.tsx?$/
const START = /\b(?:spawn|spawnSync|execFile|execFileSync)\(\s*'([^'/]+)'/g

test('each program that a test starts is listed with its package', () => {
  const started = ['e2e', 'engine', 'scripts', 'src']
    .flatMap((folder) =>
      readdirSync(join(root, folder), { recursive: true }).map((path) => join(folder, String(path))),
    )
    .filter((path) => TEST_CODE.test(path))
    .flatMap((path) => [...readFileSync(join(root, path), 'utf8').matchAll(START)])
    .map(([, program]) => program!)
  expect(started).toContain('xclip')
  const listed = [...Object.keys(TOOLS), ...ALWAYS_THERE]
  expect(started.filter((program) => !listed.includes(program))).toEqual([])
})
