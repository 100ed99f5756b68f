/**
 * First steps of the application's start. The browser takes longer to show a window than the rest of the main process
 * takes to load, so it is started first, with as little code as possible.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Browser, findBrowser, startBrowser } from './browser.ts'
import { type LoopbackPort, openPort, urlOfHost } from './port.ts'
import { clearCachesIfDiskFull } from './profile.ts'
import { becomeOnlyInstance, type Instance } from './single-instance.ts'

export interface LaunchOptions {
  userData: string
  /** Files and links to open. If the application is already running with this data folder, they are sent to it. */
  args: string[]
  /** Size of the simulated screen to run without visible windows, or null */
  headless: string | null
  test: boolean
  /**
   * Whether warnings and errors of the pages are recorded. Pages then load more slowly, because they parse their
   * scripts again.
   */
  pageLogs: boolean
  hardwareAcceleration: boolean
}

export interface Launch {
  readonly options: LaunchOptions
  readonly instance: Instance
  readonly port: LoopbackPort
  readonly downloads: string
  /** The browser that was started in advance and is loading the first window's page */
  firstBrowser: Browser | null
  /** Starts another browser after the last one has ended. `window` is the number of the window that it opens. */
  startBrowser(window: string): Browser
  /**
   * Called if the browser couldn't start. Returns true if the disk was full and the browser's caches have been deleted.
   */
  freeDiskSpace(): boolean
}

export function applicationDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming')
  return process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config')
}

/**
 * Claims the data folder, opens the port and starts the browser. Returns null if the application is already running
 * with this folder and has received the arguments.
 */
export async function launchPlatform(options: LaunchOptions): Promise<Launch | null> {
  const { userData, args, headless, test, hardwareAcceleration } = options
  const instance = await becomeOnlyInstance(userData, args)
  if (!instance) return null
  // Remove the files with which this instance claims the folder, also after an error.
  process.on('exit', () => instance.end())
  const port = await openPort(userData)
  const downloads = join(homedir(), 'Downloads')
  const profile = join(userData, 'browser')
  const start = (window: string) =>
    startBrowser({
      path: findBrowser(),
      profile,
      address: `${urlOfHost('app', port.number)}?w=${window}`,
      headless,
      debuggingPort: test,
      hardwareAcceleration,
      preferences: {
        // Disable predictions, for which the browser would contact hosts that a page's policy forbids.
        net: { network_prediction_options: 2 },
        // Show a save dialog for each download. The browser then reports the chosen path to the main process.
        download: { prompt_for_download: true },
        // Hide the browser's list of downloads, which would cover the page and grow with each export.
        download_bubble: { partial_view_enabled: false },
        savefile: { default_directory: downloads },
        // Allow several downloads after one click, because an export can consist of several files.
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
    freeDiskSpace: () => clearCachesIfDiskFull(profile, applicationDataFolder()),
  }
}
