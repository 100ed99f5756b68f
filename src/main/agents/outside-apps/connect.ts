import type { ConnectResult } from '../../../shared/agents/calls.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { BoxOptions } from '../../platform/types.ts'
import { createProgramEnvironment, spawnProgram } from '../programs/spawn.ts'
import type { Device } from './apps.ts'
import { OUR_NAME } from './config.ts'
import { findApp, mainSettingsFile, removeServerFromSettings } from './settings-files.ts'

/** Adds our server to another program's settings, after the user has seen which file will change and has agreed. */
export async function confirmAndConnect(
  appId: string,
  device: Device,
  askUser: (options: BoxOptions) => Promise<string>,
  writeSettings: () => Promise<ConnectResult>,
): Promise<ConnectResult> {
  const app = findApp(appId)
  const path = mainSettingsFile(app, device)
  const shown = path.startsWith(device.home) ? `~${path.slice(device.home.length)}` : path
  const answer = await askUser({
    type: 'info',
    message: t("Connect {client} to this app's MCP server?", { client: app.label }),
    detail: t(
      'This adds a “{server}” server to {path}: a command that leads to this app while it runs. Nothing else in the file changes, and a copy of it is kept next to it. {client} can then read and edit the file you have open here.',
      { client: app.label, server: OUR_NAME, path: shown },
    ),
    buttons: ['Connect', 'Cancel'],
    defaultId: 0,
    cancelId: 1,
  })
  return answer === 'Connect' ? writeSettings() : { ok: false, path }
}

const REMOVING_MS = 10_000

/**
 * Removes our server from another program's settings. If the program constantly rewrites its settings file, the
 * program's command for removing a server is run first. Any entries that this command leaves are removed too, so that
 * the program can't keep its access.
 */
export async function removeServerFromApp(
  appId: string,
  device: Device,
  workFolder: string,
): Promise<ConnectResult> {
  const program = appId === 'claude-code' ? await device.which('claude') : null
  if (program) await runToEnd(program, ['mcp', 'remove', '--scope', 'user', OUR_NAME], workFolder)
  return removeServerFromSettings(appId, device)
}

const runToEnd = (program: string, args: string[], cwd: string) =>
  new Promise<unknown>((done) => {
    const child = spawnProgram(program, args, {
      cwd,
      env: createProgramEnvironment(),
      stdio: 'ignore',
      timeout: REMOVING_MS,
    })
    child.on('error', done)
    child.on('exit', done)
  })
