// Checks and installs what the other scripts need. It uses nothing but Node.js, because it runs before any package is
// installed.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Shows an error message and ends the program. */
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

/** Installs a folder's packages if some are missing or have another version than in the lock file. */
export function installPackages(folder = root) {
  const wanted = JSON.parse(readFileSync(join(folder, 'package-lock.json'), 'utf8')).packages
  if (isInstalled(folder, wanted) && canOpenDatabase(folder, wanted)) return
  console.error('Installing packages ...')
  let run = runNpmInstall(folder)
  // on Windows, compiling needs other tools, which npm's error message names
  if (run.status !== 0 && process.platform !== 'win32' && run.stderr?.includes('node-gyp')) {
    const compilers = missingTools('python3', 'make', 'g++')
    installTools(compilers)
    const lacking = missingTools(...compilers)
    if (lacking.length > 0)
      fail(`A package must be compiled for this system. Install what that needs: ${installCommand(lacking)}`)
    if (compilers.length > 0) run = runNpmInstall(folder)
  }
  if (run.status === 0) return
  if (run.stderr) console.error(run.stderr)
  fail("The packages couldn't be installed. Check the connection and try again.")
}

const runNpmInstall = (folder) =>
  spawnSync(
    process.platform === 'win32' ? 'npm.cmd' : 'npm',
    ['ci', '--no-audit', '--no-fund', '--loglevel=error'],
    {
      cwd: folder,
      encoding: 'utf8',
      stdio: ['ignore', 'ignore', 'pipe'],
      maxBuffer: Number.POSITIVE_INFINITY,
      shell: process.platform === 'win32',
    },
  )

function isInstalled(folder, wanted) {
  // in this file, npm lists the packages that it has installed
  const list = join(folder, 'node_modules/.package-lock.json')
  if (!existsSync(list)) return false
  const have = JSON.parse(readFileSync(list, 'utf8')).packages
  return Object.entries(wanted).every(
    ([path, entry]) => path === '' || entry.optional || have[path]?.version === entry.version,
  )
}

/**
 * Whether this version of Node.js can load the service's database, which is compiled for one version. Also returns true
 * for a folder without that package.
 */
function canOpenDatabase(folder, wanted) {
  const name = 'better-sqlite3'
  if (!wanted[`node_modules/${name}`]) return true
  try {
    const Database = createRequire(join(folder, 'package.json'))(name)
    new Database(':memory:').close()
    return true
  } catch {
    return false
  }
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

/** Returns the path of an installed Chromium-family browser, or null. `MIRELO_BROWSER` takes precedence. */
export function findBrowser() {
  const set = process.env.MIRELO_BROWSER
  if (set) return runnable(set) ? set : fail(`MIRELO_BROWSER names ${set}, which can't be run.`)
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const onPath = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
  return [...onPath, ...(USUAL_PLACES[process.platform] ?? [])].find(runnable) ?? null
}

const isOnPath = (name) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => folder && runnable(join(folder, name)))

/** Returns the folder of the newest PostgreSQL server's programs, which Debian doesn't put on the path, or null. */
export function findPostgres() {
  const versions = '/usr/lib/postgresql'
  if (!existsSync(versions)) return null
  const folders = readdirSync(versions)
    .sort((a, b) => Number(b) - Number(a))
    .map((version) => join(versions, version, 'bin'))
  return folders.find((folder) => existsSync(join(folder, 'initdb'))) ?? null
}

const FONTS = '/usr/share/fonts'
const hasFont = (file) =>
  existsSync(FONTS) && readdirSync(FONTS, { recursive: true }).some((path) => file.test(path))
/** Matches the font files with Hebrew characters that the engine looks for on Linux. */
const HEBREW = /(NotoSansHebrew|DejaVuSans)[^/]*$/
const isDebian = existsSync('/etc/debian_version')

/**
 * Programs that the application or its tests need, with their Debian packages. `isHere` checks whether a program is
 * installed if it isn't on the PATH. `isServer` marks servers, which are only installed in CI, because Debian starts
 * them in the background. `isCompiler` marks those that are only installed if an npm package must be compiled.
 */
export const TOOLS = {
  // the browser that shows the application. Its package comes without fonts and fast graphics
  Chromium: {
    packages: ['chromium', 'chromium-sandbox', 'fonts-liberation', 'libgl1-mesa-dri'],
    isHere: () => findBrowser() !== null,
  },
  // without any font, the browser's texts are empty. Other systems may have their fonts in other folders
  'a font': { packages: ['fonts-liberation'], isHere: () => !isDebian || hasFont(/\.(ttf|otf|ttc)$/i) },
  // tests compare the layout of Hebrew texts with the browser's
  'a Hebrew font': { packages: ['fonts-noto-core'], isHere: () => hasFont(HEBREW) },
  // a virtual screen with a window manager, and programs that control the mouse, keys, clipboard and windows
  Xvfb: { packages: ['xvfb'] },
  openbox: { packages: ['openbox'] },
  xdotool: { packages: ['xdotool'] },
  xclip: { packages: ['xclip'] },
  xmessage: { packages: ['x11-utils'] },
  xprop: { packages: ['x11-utils'] },
  // programs with which tests check exported PDF files, videos and archives
  pdfinfo: { packages: ['poppler-utils'] },
  pdftocairo: { packages: ['poppler-utils'] },
  pdftoppm: { packages: ['poppler-utils'] },
  pdftotext: { packages: ['poppler-utils'] },
  ffmpeg: { packages: ['ffmpeg'] },
  ffprobe: { packages: ['ffmpeg'] },
  unzip: { packages: ['unzip'] },
  python3: { packages: ['python3'] },
  make: { packages: ['make'], isCompiler: true },
  'g++': { packages: ['g++'], isCompiler: true },
  // lists running processes, so that tests can check those of agents
  ps: { packages: ['procps'] },
  // programs that open links and files with the application
  'xdg-mime': { packages: ['xdg-utils'] },
  gio: { packages: ['libglib2.0-bin'] },
  'update-mime-database': { packages: ['shared-mime-info'] },
  // servers for testing the cloud service: a database, an object store with its cache, and single sign-on
  PostgreSQL: { packages: ['postgresql'], isServer: true, isHere: () => findPostgres() !== null },
  Swift: {
    packages: ['swift-account', 'swift-container', 'swift-object', 'swift-proxy'],
    isServer: true,
    isHere: () =>
      ['account', 'container', 'object', 'proxy'].every((kind) => isOnPath(`swift-${kind}-server`)),
  },
  memcached: { packages: ['memcached'], isServer: true },
  SimpleSAMLphp: {
    packages: ['simplesamlphp', 'php-cgi', 'php-cli', 'php-xml'],
    isServer: true,
    isHere: () => existsSync('/usr/share/simplesamlphp') && isOnPath('php'),
  },
}

/** Returns the tools that aren't installed. */
export const missingTools = (...names) => names.filter((name) => !(TOOLS[name].isHere?.() ?? isOnPath(name)))

/**
 * Returns the Debian packages of the tools. Packages that this version of Debian doesn't have are left out, because apt
 * would otherwise install none of them. If apt knows no packages at all, all are returned.
 */
function packagesOf(names) {
  const packages = [...new Set(names.flatMap((name) => TOOLS[name].packages))]
  const { stdout } = spawnSync('apt-cache', ['madison', ...packages], { encoding: 'utf8' })
  const offered = new Set(stdout?.split('\n').map((line) => line.split('|')[0].trim()))
  const known = packages.filter((name) => offered.has(name))
  return known.length > 0 ? known : packages
}

/** Installs tools. This only works for root on Debian, and does nothing otherwise. */
function installTools(names) {
  if (names.length === 0 || !isDebian || process.getuid() !== 0 || !isOnPath('apt-get')) return
  // Don't update apt each time if this release lacks the packages, as Ubuntu lacks Chromium
  const trial = spawnSync('apt-get', ['-s', 'install', '--no-install-recommends', ...packagesOf(names)], {
    encoding: 'utf8',
  })
  if (trial.status === 0 && !/^Inst /m.test(trial.stdout)) return
  console.error(`Installing ${names.join(', ')} ...`)
  const apt = (...args) => {
    const { status, stderr } = spawnSync('apt-get', ['-q', '-o', 'DPkg::Lock::Timeout=600', ...args], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      maxBuffer: Number.POSITIVE_INFINITY,
    })
    if (status !== 0) process.stderr.write(stderr)
  }
  // apt otherwise reports success without a connection
  apt('update', '-o', 'APT::Update::Error-Mode=any')
  apt('install', '-y', '--no-install-recommends', ...packagesOf(names))
}

/** Returns the command that installs packages with the rights that the current user can get. */
function aptCommand(packages) {
  const sudo = process.getuid() !== 0 && isOnPath('sudo') ? 'sudo ' : ''
  const command = `${sudo}apt-get update && ${sudo}apt-get install ${packages.join(' ')}`
  return process.getuid() === 0 || sudo ? command : `su - -c '${command}'`
}

/** Returns the command with which the user can install the tools. */
export function installCommand(names) {
  if (isDebian) {
    const packages = packagesOf(names)
    if (!names.includes('Chromium') || packages.includes('chromium')) return aptCommand(packages)
    // Ubuntu offers Chromium only as a snap, which may not use the application's hidden folder
    const chrome = 'google-chrome-stable_current_amd64.deb'
    const download = `wget -P /tmp https://dl.google.com/linux/direct/${chrome}`
    return `${download} && ${aptCommand([...packages, `/tmp/${chrome}`])}`
  }
  const browser = { darwin: 'brew install --cask chromium', win32: 'winget install Google.Chrome' }
  return (
    (names.join() === 'Chromium' && browser[process.platform]) ||
    `your package manager: install ${names.join(' ')}`
  )
}

/**
 * Returns the path of the browser, and installs it first if that is possible without a password. Otherwise, ends the
 * program and shows the command that installs it.
 */
export function needBrowser() {
  installTools(missingTools('Chromium'))
  return (
    findBrowser() ??
    fail(
      `Mirelo shows its window with an installed Chromium-family browser, and none was found.\nInstall one: ${installCommand(['Chromium'])}`,
    )
  )
}

/**
 * Starts the browser without a window, and returns whether that succeeds. In a container, it often can't isolate its
 * pages for an ordinary user, and then refuses to start.
 */
export function canStartBrowser() {
  const profile = mkdtempSync(join(tmpdir(), 'mirelo-browser-'))
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const { status, stderr } = spawnSync(
    findBrowser(),
    ['--headless=new', `--user-data-dir=${profile}`, ...asRoot, '--dump-dom', 'about:blank'],
    { encoding: 'utf8', timeout: 60_000, killSignal: 'SIGKILL' },
  )
  rmSync(profile, { recursive: true, force: true, maxRetries: 10 })
  if (status !== 0) console.error(stderr)
  return status === 0
}

/** Installs the tools that tests need, if that is possible without a password. Returns those that are still missing. */
export function provideTools({ withServers }) {
  const wanted = Object.keys(TOOLS).filter(
    (name) => !TOOLS[name].isCompiler && (withServers || !TOOLS[name].isServer),
  )
  installTools(missingTools(...wanted))
  return missingTools(...wanted)
}
