/*
 * Tests the helpers for finding, naming, starting and ending programs. Most of the process and
 * file tests use real temporary folders, shells and signals instead of mocks, so they need a
 * Unix-like system. Tests that end processes first check that the process is alive, then poll
 * until it is gone, because ending happens asynchronously.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmod, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { expect, test, vi } from 'vitest'
import { needs } from '../../../../scripts/needs.ts'
import { displayNameOfClient } from './client-names.ts'
import { findProgram, programFolders } from './find-program.ts'
import { endWithDetachedProcesses, spawnInOwnGroup } from './process-groups.ts'
import { createProgramEnvironment, quoteForWindows } from './spawn.ts'
import { runInTerminalWindow } from './terminal.ts'

test('finds programs in the folders where they are usually installed', async () => {
  // The empty entry between the colons must vanish, and `/usr/local/bin` must keep its place from
  // PATH although it is also a common folder. With QUORIX_TEST set to 1, `/opt/homebrew/bin` would
  // be missing, as it lies outside the home folder.
  const folders = programFolders('/home/a', '/usr/bin::/usr/local/bin')
  expect(folders.slice(0, 4)).toEqual([
    '/usr/bin',
    '/usr/local/bin',
    '/home/a/.local/bin',
    '/opt/homebrew/bin',
  ])
  expect(new Set(folders).size).toBe(folders.length)
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-programs-'))
  // The file is created without execute permission, so it must be passed over until `chmod` adds
  // it.
  await writeFile(join(folder, 'tool'), '')
  expect(await findProgram('tool', ['/nowhere', folder])).toBeNull()
  await chmod(join(folder, 'tool'), 0o755)
  expect(await findProgram('tool', ['/nowhere', folder])).toBe(join(folder, 'tool'))
  await rm(folder, { recursive: true })
})

test('doesn’t pass on the environment variables of an agent that runs this application', () => {
  const from = {
    CLAUDE_CODE_ENTRYPOINT: 'cli',
    ANTHROPIC_BASE_URL: 'x',
    CLAUDE_CONFIG: 'kept',
    NODE_OPTIONS: '-x',
  }
  const env = createProgramEnvironment({ MORE: '1' }, from)
  expect(Object.keys(env).sort()).toEqual(['CLAUDE_CONFIG', 'MORE', 'PATH'])
  // requests to our own server must not go through a company's proxy
  expect(createProgramEnvironment({}, { https_proxy: 'p', NO_PROXY: 'a.test' }).NO_PROXY).toBe(
    'a.test,127.0.0.1,localhost,::1',
  )
  // The variable that was dropped above stays when it comes without those of a running agent.
  expect(createProgramEnvironment({}, { ANTHROPIC_BASE_URL: 'x' })).toHaveProperty('ANTHROPIC_BASE_URL')
})

// Backslashes are doubled only before a quote, including the closing one: in `C:\a\` the first
// stays single and the last becomes two.
test.each([
  ['a b', '"a b"'],
  ['say "hi"', '"say \\"hi\\""'],
  ['C:\\a\\', '"C:\\a\\\\"'],
  ['\\"', '"\\\\\\""'],
])('%s is one argument on Windows', (part, line) => expect(quoteForWindows(part)).toBe(line))

// `claude-ai` must miss the more specific Claude Code pattern and reach the next one. Unknown
// names are shown as given.
test.each([
  ['claude-code', 'Claude Code'],
  ['claude', 'Claude Code'],
  ['claude-ai', 'Claude'],
  ['Visual Studio Code', 'VS Code'],
  ['code', 'VS Code'],
  ['my-tool', 'my-tool'],
  ['  ', 'MCP client'],
  [undefined, 'MCP client'],
])('%s is shown as %s', (name, label) => expect(displayNameOfClient(name)).toBe(label))

test('ends all process groups when the application is killed', async () => {
  // Both shells ignore the gentler signals, so only SIGKILL ends them. `over` ends first, so the
  // guard must drop one group and still keep the other.
  const script = `
    import { spawnInOwnGroup } from './process-groups.ts'
    const sleep = () => spawnInOwnGroup('/bin/sh', ['-c', 'trap "" INT TERM HUP; sleep 60 & wait'], { stdio: 'ignore' })
    const [over, left] = [sleep(), sleep()]
    over.once('exit', () => console.log(left.pid))
    over.kill('SIGKILL')`
  // `node -e` takes the script as text, so its import and the TypeScript are bundled into it
  // first.
  const { outputFiles } = await build({
    stdin: { contents: script, resolveDir: import.meta.dirname },
    write: false,
    bundle: true,
    platform: 'node',
    format: 'esm',
  })
  const application = spawn(process.execPath, ['--input-type=module', '-e', outputFiles[0]!.text], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [text] = await once(application.stdout, 'data')
  const isAlive = () => {
    try {
      // Signal 0 only checks for existence, and the negative number asks about the whole group. It
      // throws once no process is left.
      return process.kill(-Number(text), 0)
    } catch {
      return false
    }
  }
  expect(isAlive()).toBe(true)
  // SIGKILL skips the application's own exit handler, which leaves the work to the guard.
  application.kill('SIGKILL')
  await expect.poll(isAlive, { timeout: 5000 }).toBe(false)
})

test('ending a program also ends a server that its shell has detached', async () => {
  needs('ps')
  const server = "require('child_process').spawn('sleep', ['300'], { detached: true, stdio: 'ignore' })"
  // The inner Node process prints the server's pid and exits. The last `sleep` keeps the shell
  // running, since detached groups are only searched for while the program still runs.
  const shell = `"${process.execPath}" -e "const { pid } = ${server}; console.log(pid); process.exit()"; sleep 300`
  const program = spawnInOwnGroup('/bin/sh', ['-c', shell], { stdio: ['ignore', 'pipe', 'inherit'] })
  const pid = Number(await once(program.stdout!, 'data'))
  const isAlive = () => {
    try {
      return process.kill(pid, 0)
    } catch {
      return false
    }
  }
  // its parent process has ended, so the server can't be found as a descendant of the program
  expect(isAlive()).toBe(true)
  endWithDetachedProcesses(program)
  await expect.poll(isAlive, { timeout: 5000 }).toBe(false)
})

test('runs commands in a terminal with unchanged arguments', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-terminal-'))
  const bin = join(folder, "it's a bin")
  await mkdir(bin)
  // This stands in for a terminal: it runs its second argument without opening a window.
  await writeFile(join(bin, 'x-terminal-emulator'), '#!/bin/sh\nexec "$2"\n', { mode: 0o755 })
  // Ends each argument with a bar, so that a wrongly split or expanded one shows up in `said`.
  await writeFile(join(bin, 'agent'), '#!/bin/sh\nprintf "%s|" "$@" > said\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${bin}:/usr/bin:/bin`)
  const words = [join(bin, 'agent'), 'sign in', "it's; $HOME"]
  expect(
    await runInTerminalWindow({ folder, work: folder }, 'agent-sign-in', [['echo', '`ls`'], words]),
  ).toBeNull()
  // The file is missing until the agent has run, so an empty text keeps the polling going.
  const said = () => readFile(join(folder, 'said'), 'utf8').catch(() => '')
  await expect.poll(said).toBe("sign in|it's; $HOME|")
  expect((await stat(join(folder, 'terminal/agent-sign-in.command'))).mode & 0o777).toBe(0o700)
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})
