import { homedir } from 'node:os'
import { join } from 'node:path'
import { exists } from '../../fonts/disk.ts'
import { which } from '../programs/search.ts'
import type { ConfigFormat } from './config.ts'
import { jsonConfig } from './json.ts'
import { TOML_CONFIG } from './toml.ts'

/** The command with which a program connects to our server. All programs use this form in their settings. */
export interface Command {
  command: string
  args: string[]
}

/** The properties of this device on which the list of installed programs depends. Tests replace them. */
export interface Surroundings {
  home: string
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  which(name: string): Promise<string | null>
  exists(path: string): Promise<boolean>
}
export const here = (): Surroundings => ({
  home: homedir(),
  platform: process.platform,
  env: process.env,
  which: (name) => which(name),
  exists,
})

export interface App {
  id: string
  label: string
  format: ConfigFormat
  /**
   * Returns the paths of the program's settings files. The first one is always written, the others only if they exist.
   */
  files(here: Surroundings): string[]
  /** The program counts as installed if any of these is found. */
  signs: {
    programs: string[]
    /** Names of the program's applications on macOS. */
    bundles?: string[]
    folders?(here: Surroundings): string[]
  }
}

const SERVERS = jsonConfig('mcpServers')

function vsCodeFolder({ home, platform, env }: Surroundings): string {
  if (platform === 'darwin') return join(home, 'Library/Application Support/Code/User')
  if (platform === 'win32') return join(env.APPDATA ?? join(home, 'AppData/Roaming'), 'Code/User')
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'Code/User')
}

export const APPS: readonly App[] = [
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
    format: jsonConfig('servers'),
    files: (it) => [join(vsCodeFolder(it), 'mcp.json')],
    signs: { programs: ['code'], bundles: ['Visual Studio Code'], folders: (it) => [vsCodeFolder(it)] },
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
    format: TOML_CONFIG,
    files: ({ home }) => [join(home, '.codex/config.toml')],
    signs: { programs: ['codex'], folders: ({ home }) => [join(home, '.codex')] },
  },
]

export async function isInstalled({ signs }: App, device: Surroundings): Promise<boolean> {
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
