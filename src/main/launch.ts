/**
 * First code of the main process: it starts the browser before the rest is loaded. It is a separate bundle, so keep its
 * imports few. Import only from `platform/`, because the build looks for changes only there.
 */
import { readFileSync } from 'node:fs'
import { extname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { applicationDataFolder, type Launch, launchPlatform } from './platform/launch.ts'

/** Name of the user-data folder. It must not change, because users' files are already there. */
const FOLDER = 'QuorixV2'

const userData = resolve(process.env.QUORIX_USER_DATA || join(applicationDataFolder(), FOLDER))

const test = process.env.QUORIX_TEST === '1'

export function readSetting(name: string): unknown {
  try {
    return JSON.parse(readFileSync(join(userData, 'settings.json'), 'utf8'))[name]
  } catch {
    return undefined
  }
}

/**
 * Returns the URL of the server that replaces an external service, if the settings file contains one under this name.
 */
export function readServerUrl(name: string): string | undefined {
  const given = readSetting(name)
  return typeof given === 'string' && /^https?:/.test(given) ? given.replace(/\/+$/, '') : undefined
}

export const isFigFile = (arg: string) => extname(arg).toLowerCase() === '.fig' && !arg.startsWith('quorix:')

/** Runs the browser without visible windows if set: to 1, or to the size of the simulated screen, such as 1920x1080. */
const headless = process.env.MIRELO_HEADLESS

/**
 * Converts a file argument to an absolute path. Some desktops pass file URLs. An invalid file URL is treated as a path,
 * so that the user sees an error about an unreadable file.
 */
function toFilePath(pathOrUrl: string): string {
  try {
    return pathOrUrl.startsWith('file:') ? fileURLToPath(pathOrUrl) : resolve(pathOrUrl)
  } catch {
    return resolve(pathOrUrl)
  }
}

export const launch: Launch =
  (await launchPlatform({
    userData,
    // make paths absolute: if the application is already running, that process receives them, and it may have another
    // working directory
    args: process.argv.slice(2).map((arg) => (isFigFile(arg) ? toFilePath(arg) : arg)),
    headless: headless === '1' ? '2560x1440' : headless || null,
    test,
    pageLogs: test && process.env.MIRELO_PAGE_LOGS !== '0',
    hardwareAcceleration: readSetting('disableHardwareAcceleration') !== true,
  }).catch((error: Error) => {
    console.error(error.message)
    process.exit(1)
  })) ?? process.exit(0)
