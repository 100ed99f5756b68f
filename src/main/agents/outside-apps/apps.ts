import { homedir } from 'node:os'
import { join } from 'node:path'
import { fileExists } from '../../fonts/file-access.ts'
import { findProgram } from '../programs/find-program.ts'
import type { ConfigFormat } from './config.ts'
import { createJsonFormat } from './json.ts'
import { TOML_FORMAT } from './toml.ts'

/** The command with which a program connects to our server. All programs use this form in their settings. */
export interface ConnectCommand {
  command: string
  args: string[]
}

/** The facts about this device that are needed to find installed programs. Tests replace them. */
export interface Device {
  home: string
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  which(name: string): Promise<string | null>
  exists(path: string): Promise<boolean>
}
export const thisDevice = (): Device => ({
  home: homedir(),
  platform: process.platform,
  env: process.env,
  which: (name) => findProgram(name),
  exists: fileExists,
})

export interface OutsideProgram {
  id: string
  label: string
  format: ConfigFormat
  /**
   * Returns the paths of the program's settings files. The first one is always written, the others only if they exist.
   */
  files(here: Device): string[]
  /** The program counts as installed if any of these is found. */
  signs: {
    programs: string[]
    /** Names of the program's applications on macOS. */
    bundles?: string[]
    folders?(here: Device): string[]
  }
}

const SERVERS = createJsonFormat('mcpServers')

function vsCodeSettingsFolder({ home, platform, env }: Device): string {
  if (platform === 'darwin') return join(home, 'Library/Application Support/Code/User')
  if (platform === 'win32') return join(env.APPDATA ?? join(home, 'AppData/Roaming'), 'Code/User')
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'Code/User')
}

export const APPS: readonly OutsideProgram[] = [
  {
    id: 'claude-code',
    label: 'Claude Code',
    format: SERVERS,
    files: ({ home }) => [join(home, '.claude.json')],
    signs: { programs: ['claude'] },
  },
  {
    id: 'cursor',
    label: 'Cursor',
    format: SERVERS,
    files: ({ home }) => [join(home, '.cursor/mcp.json')],
    signs: { programs: ['cursor'], bundles: ['Cursor'], folders: ({ home }) => [join(home, '.cursor')] },
  },
  {
    id: 'vscode',
    label: 'VS Code',
    format: createJsonFormat('servers'),
    files: (it) => [join(vsCodeSettingsFolder(it), 'mcp.json')],
    signs: {
      programs: ['code'],
      bundles: ['Visual Studio Code'],
      folders: (it) => [vsCodeSettingsFolder(it)],
    },
  },
  {
    id: 'antigravity',
    label: 'Antigravity',
    format: SERVERS,
    files: ({ home }) =>
      ['config', 'antigravity', 'antigravity-ide'].map((part) =>
        join(home, '.gemini', part, 'mcp_config.json'),
      ),
    signs: {
      programs: ['antigravity'],
      bundles: ['Antigravity', 'Antigravity IDE'],
      folders: ({ home }) => [join(home, '.gemini/antigravity')],
    },
  },
  {
    id: 'codex',
    label: 'Codex',
    format: TOML_FORMAT,
    files: ({ home }) => [join(home, '.codex/config.toml')],
    signs: { programs: ['codex'], folders: ({ home }) => [join(home, '.codex')] },
  },
]

export async function isInstalled({ signs }: OutsideProgram, device: Device): Promise<boolean> {
  const bundles = device.platform === 'darwin' ? (signs.bundles ?? []) : []
  const places = [
    ...(signs.folders?.(device) ?? []),
    ...bundles.flatMap((name) =>
      ['/Applications', join(device.home, 'Applications')].map((in_) => join(in_, `${name}.app`)),
    ),
  ]
  const found = await Promise.all([
    ...signs.programs.map((name) => device.which(name).then((path) => path !== null)),
    ...places.map((path) => device.exists(path)),
  ])
  return found.includes(true)
}
