// Builds the parts of the application whose sources have changed: first the programs for Node.js, then the pages.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { sortedDictionary } from './dictionaries.mjs'
import { inPage } from './in-page.mjs'
import { root } from './setup.mjs'

/** The folder for finished builds. Set `MIRELO_DIST` to build one source tree several times side by side. */
export const out = process.env.MIRELO_DIST || join(root, 'dist')

const PROGRAMS = {
  main: 'src/main/main.ts',
  store: 'src/store/main.ts',
  // loaded only if a proxy server is configured
  proxy: 'src/store/proxy.ts',
  artwork: 'src/main/clipboard/thread.ts',
  pictures: 'src/main/pictures/thread.ts',
}

/**
 * The names, sizes and modification times of the files in each folder. Kept, because several builds need the same
 * folders.
 */
const listed = new Map()
function listing(path) {
  let list = listed.get(path)
  if (list !== undefined) return list
  list = ''
  const visit = (folder, entries) => {
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      if (entry.name === 'node_modules' || /\.(test|e2e)\.tsx?$/.test(entry.name)) continue
      const inside = `${folder}/${entry.name}`
      if (entry.isDirectory()) visit(inside, readdirSync(join(root, inside), { withFileTypes: true }))
      else {
        const { size, mtimeMs } = statSync(join(root, inside))
        list += `${inside} ${size} ${mtimeMs}\n`
      }
    }
  }
  const stat = statSync(join(root, path), { throwIfNoEntry: false })
  if (stat?.isDirectory()) visit(path, readdirSync(join(root, path), { withFileTypes: true }))
  else if (stat) list = `${path} ${stat.size} ${stat.mtimeMs}\n`
  listed.set(path, list)
  return list
}

/**
 * Summarises the files that a build depends on. It compares sizes and times instead of contents, which is fast and
 * shows every change.
 */
const fingerprint = (inputs) =>
  [
    ...inputs,
    'package-lock.json',
    'scripts/build.mjs',
    'scripts/in-page.mjs',
    'scripts/package-patches.ts',
    'vite.config.ts',
  ]
    .map(listing)
    .join('')

function isFresh({ name, inputs }) {
  const stamp = join(out, `.${name}`)
  return existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint(inputs)
}

/**
 * Keeps `launch.ts` out of the main program's bundle. It has already run when the main program loads, and must not run
 * twice.
 */
const launchedApart = {
  name: 'launched-apart',
  setup: (build) =>
    build.onResolve({ filter: /^\.\/launch\.ts$/ }, ({ resolveDir }) =>
      resolveDir === join(root, 'src/main') ? { path: './launch.js', external: true } : undefined,
    ),
}

async function buildPrograms(entryPoints) {
  const { build } = await import('esbuild')
  await build({
    absWorkingDir: root,
    entryPoints,
    outdir: out,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    // packages are bundled too, because one file loads faster than many. Older packages need `require`, which ES
    // modules don't have
    banner: {
      js: `import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);`,
    },
    plugins: [launchedApart, inPage],
    // the package's default version loads its parts by computed names, which can't be bundled
    alias: { 'jsonc-parser': 'jsonc-parser/lib/esm/main.js' },
    sourcemap: 'linked',
    logLevel: 'warning',
  })
}

/**
 * Builds the scripts that a page needs before its own code: the first script of each page, the workers that it starts,
 * and the script of the window. They are small, so that they run immediately.
 */
async function buildShell() {
  const { build } = await import('esbuild')
  await build({
    absWorkingDir: root,
    entryPoints: {
      bridge: 'src/renderer/bridge/main.ts',
      host: 'src/renderer/host/main.ts',
      'engine-files': 'src/renderer/workers/engine-files.ts',
      'store-line': 'src/renderer/workers/store-line.ts',
      spelling: 'src/renderer/workers/spelling.ts',
    },
    outdir: join(out, 'shell'),
    bundle: true,
    platform: 'browser',
    format: 'iife',
    target: 'es2023',
    minify: true,
    loader: { '.woff2': 'file' },
    assetNames: '[name]',
    publicPath: '/_shell',
    logLevel: 'warning',
  })
  const dictionary = (name) => join(root, `node_modules/dictionary-${name}`)
  const shell = (name) => join(out, 'shell', name)
  for (const language of ['en', 'tr'])
    copyFileSync(dictionary(`${language}/index.aff`), shell(`${language}.aff`))
  copyFileSync(dictionary('en/index.dic'), shell('en.words'))
  const turkish = dictionary('tr/index.dic')
  const sorted = shell('tr.words')
  if (!existsSync(sorted) || statSync(sorted).mtimeMs < statSync(turkish).mtimeMs)
    writeFileSync(sorted, sortedDictionary(readFileSync(turkish, 'utf8')))
}

/** A file that lists the scripts of a build, without those that were kept from an earlier one. */
const OWN_PARTS = '.parts'

/** Copies the previous build's scripts to the new one. An application that is still running continues to load them. */
function keepParts(pages, fresh) {
  const part = (folder, name) => join(folder, 'assets', name)
  const own = readdirSync(join(fresh, 'assets'))
  writeFileSync(join(fresh, OWN_PARTS), own.join('\n'))
  const list = join(pages, OWN_PARTS)
  if (!existsSync(list)) return
  for (const name of readFileSync(list, 'utf8').split('\n'))
    if (!own.includes(name)) copyFileSync(part(pages, name), part(fresh, name))
}

async function buildPages() {
  const { build } = await import('vite')
  // build into a new folder and then replace the old one, so that a running application never sees an incomplete build
  const fresh = join(out, `pages.${process.pid}`)
  await build({
    configFile: join(root, 'vite.config.ts'),
    root: join(root, 'src/renderer'),
    logLevel: 'warn',
    build: { outDir: fresh },
  })
  const pages = join(out, 'pages')
  keepParts(pages, fresh)
  const old = join(out, `old.${process.pid}`)
  if (existsSync(pages)) renameSync(pages, old)
  renameSync(fresh, pages)
  rmSync(old, { recursive: true, force: true })
}

/**
 * Builds the viewer for previews as a single HTML file that can be opened from a disk. Its code, fonts and styles are
 * embedded.
 */
async function buildPreview() {
  const { build, loadConfigFromFile } = await import('vite')
  const config = join(root, 'vite.config.ts')
  const { config: pages } = await loadConfigFromFile({ command: 'build', mode: 'production' }, config)
  const written = await build({
    configFile: false,
    root: join(root, 'src/renderer/preview'),
    base: './',
    plugins: pages.plugins.filter(
      (plugin) => !['device-frames', 'module-groups', 'styles-last'].includes(plugin?.name),
    ),
    worker: pages.worker,
    logLevel: 'warn',
    build: {
      target: 'es2023',
      write: false,
      assetsInlineLimit: Number.POSITIVE_INFINITY,
      cssCodeSplit: false,
      modulePreload: false,
      reportCompressedSize: false,
      chunkSizeWarningLimit: 100_000,
      rolldownOptions: {
        checks: { bundlerTimings: false },
        output: { charset: 'ascii', codeSplitting: false },
      },
    },
  })
  const files = new Map(written.output.map((file) => [file.fileName, file]))
  const textOf = (name) => {
    const file = files.get(name.replace(/^\.\//, ''))
    return String(file.code ?? file.source)
  }
  const html = textOf('index.html')
    .replace(/<script type="module"[^>]*src="([^"]+)"[^>]*><\/script>/, '')
    .replace(/<link rel="stylesheet"[^>]*href="([^"]+)"[^>]*>/, (_, name) => `<style>${textOf(name)}</style>`)
  const script = written.output.find(({ isEntry }) => isEntry).code.replaceAll('</script', '<\\/script')
  mkdirSync(join(out, 'preview'), { recursive: true })
  // the script comes last, because it reads data that is inserted before it
  const page = html.replace('</body>', () => `<script type="module">${script}</script></body>`)
  writeFileSync(join(out, 'preview/index.html'), page)
}

/** All builds, in the order in which they run. A build runs again when one of its `inputs` has changed. */
const BUILDS = [
  {
    name: 'launch',
    inputs: ['src/main/launch.ts', 'src/main/platform', 'src/shared/json.ts'],
    build: () => buildPrograms({ launch: 'src/main/launch.ts' }),
  },
  {
    name: 'programs',
    inputs: ['src/main', 'src/store', 'src/shared', 'engine'],
    build: () => buildPrograms(PROGRAMS),
  },
  {
    name: 'shell',
    inputs: ['src/renderer', 'src/store/page', 'src/shared', 'engine'],
    build: buildShell,
  },
  {
    name: 'pages',
    inputs: ['src/renderer', 'src/shared', 'src/store', 'engine', 'scripts/device-frames'],
    build: buildPages,
  },
  { name: 'preview', inputs: ['src/renderer', 'src/shared', 'engine'], build: buildPreview },
]

const changed = () => BUILDS.filter((each) => !isFresh(each))

/** Whether all builds are up to date. */
export const isBuilt = () => changed().length === 0

/**
 * Whether the program that starts the browser is up to date. This is quick to check, because the program has few files.
 */
export const canLaunch = () => isFresh(BUILDS[0])

export async function buildAll() {
  const due = changed()
  if (due.length === 0) return
  // tell the user, because the first build takes minutes on a slow computer
  console.error('Building ...')
  mkdirSync(out, { recursive: true })
  for (const { name, inputs, build } of due) {
    await build()
    writeFileSync(join(out, `.${name}`), fingerprint(inputs))
  }
}

if (process.argv[1] && import.meta.url.endsWith('/build.mjs') && process.argv[1].endsWith('build.mjs'))
  await buildAll()
