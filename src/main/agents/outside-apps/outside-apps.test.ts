/*
 * Runs the connecting, listing and removing of our server against real settings files in a
 * temporary home folder that is new for each test. Most tests write a file with `put`, change it
 * through `connect`, and then compare the text on disk or the state that `stateOf` derives from
 * it. The central rule is that removal gives back the original text exactly, or, if the file has
 * changed meanwhile, takes out our entry alone. Failed changes must leave the file as it was.
 */
import { chmod, lstat, mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { parse } from 'smol-toml'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { fileExists } from '../../fonts/file-access.ts'
import { ServerFile } from '../server-file.ts'
import { createConnectCommand } from './access.ts'
import { APPS, type Device } from './apps.ts'
import { removeServerFromApp } from './connect.ts'
import {
  addServerToSettings,
  findTokensInSettings,
  listOutsideApps,
  mainSettingsFile,
  removeServerFromSettings,
  settingsToPaste,
} from './settings-files.ts'

/**
 * The spaces are deliberate: each path, and `it 0`, must survive as one value in both JSON and
 * TOML. `stateOf` treats this command as the current one, so an entry with other arguments counts
 * as not connected.
 */
const COMMAND = { command: '/My data/quorix-mcp.mjs', args: ['/My data/server.json', 'it 0'] }
let home: string
let here: Device
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'mirelo-apps-'))
  // The empty `env` keeps the VS Code path inside the temporary home: a real `XDG_CONFIG_HOME`
  // would lead the tests to the settings of whoever runs them.
  here = { home, platform: 'linux', env: {}, which: async () => null, exists: fileExists }
})
afterEach(() => rm(home, { recursive: true }))

const fileOf = (id: string) => mainSettingsFile(APPS.find((app) => app.id === id)!, here)
async function put(id: string, text: string) {
  await mkdir(dirname(fileOf(id)), { recursive: true })
  await writeFile(fileOf(id), text)
}
const textOf = (id: string) => readFile(fileOf(id), 'utf8')
const connect = (id: string, command = COMMAND) => addServerToSettings(id, command, here)
const stateOf = async (id: string) =>
  (await listOutsideApps(here, () => ({ command: COMMAND, tokens: ['own', 'shared-secret'] }))).find(
    (app) => app.id === id,
  )!

/**
 * Comments, trailing commas and uneven line breaks would all be lost if the file were parsed and
 * written anew, so comparing the text reveals any reformatting.
 */
const JSON_FILE = `{
  // the ones I need
  "mcpServers": {
    "tickets": { "command": "tickets", "args": [
      "--all" ] }, /* old */
  },
  "constructor": 1,
}
`
/**
 * Two lines here only look like table headers: `[mcp_servers.quorix]` is part of a string, and `[
 * "a" ],` is an array element. The last line has no line break, so added text can't rely on one.
 */
const TOML_FILE = `model = "o"
notes = """
[mcp_servers.quorix]
"""
[mcp_servers.tickets]
command = "tickets"
args = [
  "--all",
[ "a" ],
]

# the end


[projects."/x"]
trusted = true`

// The short cases cover a Windows line ending, a byte order mark, a file of mere whitespace and
// trailing blank lines. Whitespace is replaced when the entry is added, so only the backup can
// bring it back.
describe.each([
  ['cursor', JSON_FILE],
  ['claude-code', '{"mcpServers":{"a":{}},"numStartups":4}'],
  ['claude-code', '{ "numStartups": 4 }\r\n'],
  ['vscode', '\uFEFF{\n\t"inputs": []\n}'],
  ['antigravity', '  \n'],
  ['codex', TOML_FILE],
  ['codex', 'model = "o"\n\n\n'],
])('%s with %j', (id, before) => {
  test('adds our entry, and restores the original text when it is removed', async () => {
    await put(id, before)
    expect(await connect(id)).toEqual({ ok: true, path: fileOf(id), backup: `${fileOf(id)}.quorix-backup` })
    expect(await stateOf(id)).toMatchObject({ connected: true })
    expect((await lstat(fileOf(id))).mode & 0o777).toBe(0o600)
    // connecting it again with a new command keeps the first backup
    await connect(id, { ...COMMAND, args: ['/My data/server.json', 'it 1'] })
    // The file now holds `it 1` while `stateOf` compares with `it 0`, so the `args` values differ.
    expect(await stateOf(id)).toMatchObject({ connected: false })
    expect(await readFile(`${fileOf(id)}.quorix-backup`, 'utf8')).toBe(before)
    expect(await removeServerFromSettings(id, here)).toEqual({ ok: true, path: fileOf(id) })
    expect(await textOf(id)).toBe(before)
    // The one file left is the settings file: the backup is deleted once the original text is
    // restored.
    expect(await readdir(dirname(fileOf(id)))).toHaveLength(1)
  })

  test('keeps what other programs have written meanwhile', async () => {
    await put(id, before)
    await connect(id)
    // With this addition the text no longer equals backup plus entry, so removal has to edit the
    // file instead of returning the backup. The line `[1]]` again resembles a header.
    const more = id === 'codex' ? '\n# my own\n[own]\na = [\n[1]]\n# later\n' : '\n// later\n'
    await writeFile(fileOf(id), (await textOf(id)) + more)
    expect(await removeServerFromSettings(id, here)).toMatchObject({ ok: true })
    const after = await textOf(id)
    expect(after).not.toContain('quorix-mcp')
    expect(after.endsWith(more)).toBe(true)
    if (id === 'codex') expect(parse(after)).toEqual(parse(before + more))
  })
})

// An empty reason matches any message, so that case checks only the ending. The last file is valid
// TOML that already has an entry under our name, but as an inline table.
test.each([
  ['cursor', '[]', 'not a JSON object'],
  ['cursor', '{ "mcpServers": [] }', 'mcpServers isn'],
  ['cursor', '{ "a": 1,, }', 'in line 1'],
  ['codex', 'a = [', ''],
  ['codex', 'mcp_servers = { quorix = { url = "x" } }', 'can’t be changed safely'],
])('doesn’t change the settings of %s if they are %s', async (id, before, reason) => {
  await put(id, before)
  const { ok, error } = await connect(id)
  expect(ok).toBe(false)
  expect(error).toContain(reason)
  expect(error).toMatch(/— use Copy config instead\.$/)
  expect(await textOf(id)).toBe(before)
})

test('deletes a file that it has created, and uses a program’s other files only if they exist', async () => {
  const second = join(home, '.gemini/antigravity-ide/mcp_config.json')
  await mkdir(dirname(second), { recursive: true })
  await writeFile(second, '{}')
  expect(await connect('antigravity')).toMatchObject({ ok: true, path: fileOf('antigravity') })
  expect(await readFile(second, 'utf8')).toContain(COMMAND.command)
  await removeServerFromSettings('antigravity', here)
  expect(await fileExists(fileOf('antigravity'))).toBe(false)
  expect(await readFile(second, 'utf8')).toBe('{}')
})

test('keeps a symbolic link and changes the file behind it', async () => {
  const real = join(home, 'dotfiles.json')
  await writeFile(real, '{}')
  await mkdir(dirname(fileOf('cursor')), { recursive: true })
  await symlink(real, fileOf('cursor'))
  await connect('cursor')
  expect((await lstat(fileOf('cursor'))).isSymbolicLink()).toBe(true)
  expect(JSON.parse(await readFile(real, 'utf8')).mcpServers.quorix).toEqual(COMMAND)
})

test('doesn’t change a read-only file', async () => {
  await put('cursor', '{}')
  await chmod(fileOf('cursor'), 0o444)
  expect((await connect('cursor')).error).toContain('read-only — use Copy config instead.')
  // The folder listing shows that the check comes before the backup is written.
  expect([await textOf('cursor'), await readdir(dirname(fileOf('cursor')))]).toEqual(['{}', ['mcp.json']])
})

test('removes the entry even if the program’s own command has left it', async () => {
  await put('claude-code', '{}')
  await connect('claude-code')
  // `/bin/true` succeeds without touching the settings, like a remove command that leaves our
  // entry behind.
  const it = { ...here, which: async () => '/bin/true' }
  expect(await removeServerFromApp('claude-code', it, home)).toEqual({
    ok: true,
    path: fileOf('claude-code'),
  })
  expect(await textOf('claude-code')).toBe('{}')
})

test('reports a token in a program’s settings as long as it gives access', async () => {
  const withToken = (token: string) => ({
    url: 'http://127.0.0.1:3999/mcp',
    headers: { Authorization: token },
  })
  const file = (entry: object) => JSON.stringify({ mcpServers: { quorix: entry } })
  await put('cursor', file(withToken('Bearer shared-secret')))
  expect(await stateOf('cursor')).toMatchObject({ connected: false, holdsToken: true })
  expect(await findTokensInSettings('cursor', here, ['own', 'shared-secret'])).toEqual(['shared-secret'])
  await put('cursor', file(withToken('Bearer old')))
  // The field is left out when no token is found, not set to false.
  expect(await stateOf('cursor')).not.toHaveProperty('holdsToken')
  // an older token in the second settings file of a program
  await put('antigravity', settingsToPaste('antigravity', COMMAND, here).text)
  const second = join(home, '.gemini/antigravity/mcp_config.json')
  await mkdir(dirname(second), { recursive: true })
  await writeFile(second, file(withToken('Bearer shared-secret')))
  // `connected` depends on the first file alone, `holdsToken` on any of them.
  expect(await stateOf('antigravity')).toMatchObject({ connected: true, holdsToken: true })
})

test('starts the bridge script with Node.js on Windows', () => {
  const stored = { revoked: { codex: 2 } }
  const on = { platform: 'win32', execPath: 'C:\\node.exe' } as NodeJS.Process
  const [script, file] = ['/data/quorix-mcp.mjs', '/data/server.json']
  expect(createConnectCommand(new ServerFile('/data'), 'codex', stored, on)).toEqual({
    command: 'C:\\node.exe',
    args: [script, file, 'codex 2'],
  })
})

test.each(APPS)('$label is connected by an entry that was pasted by hand', async ({ id }) => {
  const { text } = settingsToPaste(id, COMMAND, here)
  await put(id, text)
  expect(await stateOf(id)).toMatchObject({ connected: true })
  if (id === 'codex')
    expect(text).toBe(
      '[mcp_servers.quorix]\ncommand = "/My data/quorix-mcp.mjs"\nargs = ["/My data/server.json", "it 0"]\n',
    )
  else expect(JSON.parse(text)).toEqual({ [id === 'vscode' ? 'servers' : 'mcpServers']: { quorix: COMMAND } })
  // `constructor` is a name that plain objects inherit, so an unknown id must fail even if it
  // looks like a built-in property.
  expect(() => settingsToPaste('constructor', COMMAND, here)).toThrow('Unknown client constructor')
})
