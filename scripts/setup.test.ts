import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { installCommand, root, TOOLS } from './setup.mjs'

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

test.runIf(existsSync('/etc/debian_version'))(
  'the install command downloads a browser if apt has none',
  () => {
    const folder = mkdtempSync(join(tmpdir(), 'mirelo-apt-'))
    const offer = (name: string) =>
      writeFileSync(join(folder, 'apt-cache'), `#!/bin/sh\necho '${name} | 1.0 | main'\n`, { mode: 0o755 })
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    try {
      offer('fonts-liberation')
      expect(installCommand(['Chromium'])).toMatch(
        /^wget .* install fonts-liberation \.\/google-chrome.*\.deb$/,
      )
      offer('chromium')
      expect(installCommand(['Chromium'])).toMatch(/^sudo .* install chromium$/)
    } finally {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    }
  },
)
