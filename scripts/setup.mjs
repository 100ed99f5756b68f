// What has to be there before anything else runs. Plain Node.js: it works before any install.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Ends the program with a sentence for the person who typed the command. */
function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

export function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    fail(`Mirelo needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  }
}

/** Installs the packages when they are missing or differ from the lock file. */
export function installPackages(folder = root) {
  const wanted = JSON.parse(readFileSync(join(folder, 'package-lock.json'), 'utf8')).packages
  if (isInstalled(folder, wanted)) return
  console.error('Installing packages ...')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const run = spawnSync(npm, ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: folder,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (run.status !== 0) fail("The packages couldn't be installed. Check the connection and try again.")
}

function isInstalled(folder, wanted) {
  // npm writes what it installed into this file, packages of other platforms left out
  const list = join(folder, 'node_modules/.package-lock.json')
  if (!existsSync(list)) return false
  const have = JSON.parse(readFileSync(list, 'utf8')).packages
  return Object.entries(wanted).every(
    ([path, entry]) => path === '' || entry.optional || have[path]?.version === entry.version,
  )
}

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
  'brave-browser',
]

const USUAL_PLACES = {
  darwin: ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
    (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
  ),
  win32: ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((base) =>
    [
      'Google\\Chrome\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
      'Chromium\\Application\\chrome.exe',
    ]
      .filter(() => process.env[base])
      .map((path) => join(process.env[base], path)),
  ),
  linux: ['/snap/bin/chromium', '/opt/google/chrome/chrome', '/usr/lib/chromium/chromium'],
}

function runnable(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** The path of an installed Chromium-family browser, or null. `MIRELO_BROWSER` wins. */
export function findBrowser() {
  const set = process.env.MIRELO_BROWSER
  if (set) return runnable(set) ? set : fail(`MIRELO_BROWSER names ${set}, which can't be run.`)
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const onPath = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
  return [...onPath, ...(USUAL_PLACES[process.platform] ?? [])].find(runnable) ?? null
}

/** Finds the browser, installs it where that needs no question, else says the one command that does. */
export function needBrowser() {
  const found = findBrowser()
  if (found) return found
  const debian = existsSync('/etc/debian_version')
  if (debian && process.getuid?.() === 0) {
    console.error('Installing Chromium ...')
    const quiet = {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }
    spawnSync('apt-get', ['update', '-q'], quiet)
    spawnSync('apt-get', ['install', '-y', '-q', 'chromium'], quiet)
    const installed = findBrowser()
    if (installed) return installed
  }
  const command = {
    darwin: 'brew install --cask chromium',
    win32: 'winget install Google.Chrome',
    linux: debian ? 'sudo apt-get install chromium' : 'your package manager: install chromium',
  }[process.platform]
  return fail(
    `Mirelo shows its window with an installed Chromium-family browser, and none was found.\nInstall one: ${command}`,
  )
}
