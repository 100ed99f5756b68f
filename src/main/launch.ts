/**
 * Runs before the rest of the main process is even loaded, and is built apart from it: keep what it imports
 * small, and inside `platform/`, where the start looks for its changes.
 */
import { readFileSync } from 'node:fs'
import { extname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { applicationData, type Launch, launchPlatform } from './platform/launch.ts'

/** The folder's name stays what it was when people's files first went there. */
const FOLDER = 'QuorixV2'

const userData = resolve(process.env.QUORIX_USER_DATA || join(applicationData(), FOLDER))

const test = process.env.QUORIX_TEST === '1'

export function settingOf(name: string): unknown {
  try {
    return JSON.parse(readFileSync(join(userData, 'settings.json'), 'utf8'))[name]
  } catch {
    return undefined
  }
}

/** The address of a service that somebody runs in another's place. */
export function serverOf(name: string): string | undefined {
  const given = settingOf(name)
  return typeof given === 'string' && /^https?:/.test(given) ? given.replace(/\/+$/, '') : undefined
}

export const isFigFile = (arg: string) => extname(arg).toLowerCase() === '.fig' && !arg.startsWith('quorix:')

/** 1, or the size of the screen that windows are to believe in. */
const headless = process.env.MIRELO_HEADLESS

/** Some desktops name files by their address. One that no path stands for is told as a file that can't be read. */
function pathOf(file: string): string {
  try {
    return file.startsWith('file:') ? fileURLToPath(file) : resolve(file)
  } catch {
    return resolve(file)
  }
}

export const launch: Launch =
  (await launchPlatform({
    userData,
    // a second start may have another working folder
    args: process.argv.slice(2).map((arg) => (isFigFile(arg) ? pathOf(arg) : arg)),
    headless: headless === '1' ? '2560x1440' : headless || null,
    test,
    pageLogs: test && process.env.MIRELO_PAGE_LOGS !== '0',
    hardwareAcceleration: settingOf('disableHardwareAcceleration') !== true,
  }).catch((error: Error) => {
    console.error(error.message)
    process.exit(1)
  })) ?? process.exit(0)
