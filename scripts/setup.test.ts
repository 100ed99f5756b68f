/*
 * Checks the list of tools against the programs that test code starts, and the choice of install
 * commands on Debian. The Debian tests touch no real package manager: the PATH holds only a
 * temporary folder, in which each test writes small shell scripts that stand in for `apt-cache`,
 * `apt-get` and `sudo`, and the user ID is mocked.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { installCommand, provideTools, root, TOOLS } from './setup.mjs'

/** Programs that every Debian has. */
const ALWAYS_THERE = ['grep', 'ln', 'mount', 'npm', 'sh', 'sleep', 'umount']
const TEST_CODE = /^(e2e|scripts\/laws)\/.*\.ts$|\.test\.tsx?$/
/**
 * Finds only program names written as a literal in single quotes. Names with a slash, variables
 * and `process.execPath` don't match. `matchAll` throws without the `g` flag.
 */
const START = /\b(?:spawn|spawnSync|execFile|execFileSync)\(\s*'([^'/]+)'/g

test('each program that a test starts is listed with its package', () => {
  const started = ['e2e', 'engine', 'scripts', 'src']
    .flatMap((folder) =>
      readdirSync(join(root, folder), { recursive: true }).map((path) => join(folder, String(path))),
    )
    .filter((path) => TEST_CODE.test(path))
    .flatMap((path) => [...readFileSync(join(root, path), 'utf8').matchAll(START)])
    .map(([, program]) => program!)
  // Without this, the test would also pass if the patterns stopped matching anything.
  expect(started).toContain('xclip')
  const listed = [...Object.keys(TOOLS), ...ALWAYS_THERE]
  expect(started.filter((program) => !listed.includes(program))).toEqual([])
})

describe.runIf(existsSync('/etc/debian_version'))('on Debian', () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-apt-'))
  const addProgram = (name: string, script = '') =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // `packagesOf` reads the name before the first `|`. Each call overwrites the script, so only the
  // last package is on offer.
  const offer = (name: string) => addProgram('apt-cache', `echo '${name} | 1.0 | main'`)
  const logInAs = (userId: number) => vi.spyOn(process, 'getuid').mockReturnValue(userId)
  beforeEach(() => {
    vi.stubEnv('PATH', folder)
    logInAs(0)
  })
  afterEach(() => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    // A leftover `sudo` would change the command that a later test expects.
    for (const name of readdirSync(folder)) rmSync(join(folder, name))
  })
  afterAll(() => rmSync(folder, { recursive: true }))

  test('the install command downloads a browser if apt has none', () => {
    offer('fonts-liberation')
    expect(installCommand(['Chromium'])).toMatch(
      /^wget .* install fonts-liberation \/tmp\/google-chrome.*\.deb$/,
    )
    offer('chromium')
    expect(installCommand(['Chromium'])).toContain('apt-get install chromium')
  })

  test('the install command uses sudo only if the user needs it and has it', () => {
    offer('xclip')
    const command = 'apt-get update && apt-get install xclip'
    expect(installCommand(['xclip'])).toBe(command)
    logInAs(1000)
    expect(installCommand(['xclip'])).toBe(`su - -c '${command}'`)
    addProgram('sudo')
    expect(installCommand(['xclip'])).toBe('sudo apt-get update && sudo apt-get install xclip')
  })

  test('missing tools are installed, but apt isn’t updated again if it doesn’t have them', () => {
    vi.spyOn(console, 'error').mockReturnValue()
    offer('xclip')
    // The log grows over both calls. The first adds only the simulated install, so it has no
    // `update`. In the second, the `Inst` line lets the real update and install follow, and the
    // pattern checks that they come last and in this order.
    const log = join(folder, 'log')
    const installWith = (simulation: string) => {
      addProgram('apt-get', `echo "$*" >> ${log}; echo '${simulation}'`)
      provideTools({ withServers: false })
      return readFileSync(log, 'utf8')
    }
    expect(installWith('0 newly installed')).not.toContain('update')
    expect(installWith('Inst xclip (0.13)')).toMatch(/ update .*\n.* install .* xclip\n$/)
  })
})
