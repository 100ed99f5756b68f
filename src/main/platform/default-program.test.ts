/*
 * Registers a small shell script as the default program, then opens a link and a file through the
 * real desktop tools and checks which arguments the script receives. The script reports them in a
 * file that the test waits for.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { needs } from '../../../scripts/needs.ts'
import { registerAsDefaultProgram } from './default-program.ts'

const folder = mkdtempSync(join(tmpdir(), 'handler-'))
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

test.skipIf(process.platform !== 'linux')(
  'the desktop opens links and files with the program, even if its path contains special characters',
  async () => {
    needs('xdg-mime', 'gio', 'update-mime-database')
    // Set these before registering, so that the user's own default programs stay unchanged. The
    // tools started below inherit them.
    for (const [name, inside] of [
      ['XDG_DATA_HOME', 'data'],
      ['XDG_CONFIG_HOME', 'config'],
    ])
      vi.stubEnv(name!, join(folder, inside!))
    mkdirSync(join(folder, 'config'), { recursive: true })
    const heard = join(folder, 'heard')
    const script = join(folder, 'a "b" $c 100%.sh')
    // Writes one argument per line. The rename at the end keeps the test from reading a
    // half-written file.
    writeFileSync(script, `printf '%s\\n' "$@" > '${heard}.new' && mv '${heard}.new' '${heard}'\n`)
    await registerAsDefaultProgram(['/bin/sh', script])

    const opened = async (what: string) => {
      // Remove the previous result, or the wait below would end at once with old arguments.
      rmSync(heard, { force: true })
      execFileSync('gio', ['open', what], { stdio: 'ignore' })
      await vi.waitFor(() => expect(existsSync(heard)).toBe(true), 5000)
      return readFileSync(heard, 'utf8').trim().split('\n')
    }
    const link = 'quorixv2://file/F000000000000000000001'
    expect(await opened(link)).toEqual([link])
    const file = join(folder, 'My design.fig')
    writeFileSync(file, 'fig-kiwi')
    // The space may arrive as "%20" if the desktop passes a URL, so compare only the part after
    // it.
    expect(await opened(file)).toEqual([expect.stringContaining('design.fig')])
  },
)
