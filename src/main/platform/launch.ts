/**
 * The first moments of a start. The browser takes longer to show a window than all the rest of the main
 * process takes to load, so it is started first, by as little code as possible.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Browser, findBrowser, startBrowser } from './browser.ts'
import { addressOf, type LoopbackPort, takePort } from './port.ts'
import { makeRoom } from './profile.ts'
import { becomeOnly, type Instance } from './single.ts'

export interface LaunchOptions {
  userData: string
  /** For the application that already runs on the folder, when there is one. */
  args: string[]
  /** The size of a screen that nobody sees, or null. */
  headless: string | null
  test: boolean
  /** The pages' warnings and errors are followed, which has each page parse its scripts once more. */
  pageLogs: boolean
  hardwareAcceleration: boolean
}

export interface Launch {
  readonly options: LaunchOptions
  readonly instance: Instance
  readonly port: LoopbackPort
  readonly downloads: string
  /** On its way to the page of the window numbered 1; null when there was nothing to show yet. */
  firstBrowser: Browser | null
  /** Another browser, when the last one has ended. */
  startBrowser(window: string): Browser
  /** For a browser that didn't begin: whether the disk was full. */
  makeRoom(): boolean
}

export function applicationData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming')
  return process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config')
}

/** Null when the application already runs on this folder: it has taken the arguments. */
export async function launchPlatform(options: LaunchOptions): Promise<Launch | null> {
  const { userData, args, headless, test, hardwareAcceleration } = options
  const instance = await becomeOnly(userData, args)
  if (!instance) return null
  // ended by a signal or a failure, it leaves no door behind
  process.on('exit', () => instance.end())
  const port = await takePort(userData)
  const downloads = join(homedir(), 'Downloads')
  const profile = join(userData, 'browser')
  const start = (window: string) =>
    startBrowser({
      path: findBrowser(),
      profile,
      address: `${addressOf('app', port.number)}?w=${window}`,
      headless,
      debuggingPort: test,
      hardwareAcceleration,
      preferences: {
        // it would look up and connect to hosts that a page's policy refuses
        net: { network_prediction_options: 2 },
        // a save dialog for each download: it tells main the path
        download: { prompt_for_download: true },
        // its list of downloads would lie over the page, taller with each export
        download_bubble: { partial_view_enabled: false },
        savefile: { default_directory: downloads },
        // one press may save several files
        profile: { default_content_setting_values: { automatic_downloads: 1 } },
      },
    })
  return {
    options,
    instance,
    port,
    downloads,
    firstBrowser: start('1'),
    startBrowser: start,
    makeRoom: () => makeRoom(profile, applicationData()),
  }
}
