import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { createManifest, drawDeviceImages, toSvg } from './scripts/device-frames/draw.ts'
import { packagePatches } from './scripts/package-patches.ts'
import { findDesignSystemUsage } from './scripts/usage-index.ts'
import { DEVICE_IMAGES_FOLDER } from './src/shared/prototype/device-ui/device-images.ts'

const USAGE_INDEX = 'virtual:usage-index'

/** Gives the developer gallery what the sources say about their use of the design system. */
const usages: Plugin = {
  name: 'usage-index',
  resolveId: (id) => (id === USAGE_INDEX ? `\0${USAGE_INDEX}` : undefined),
  load: (id) =>
    id === `\0${USAGE_INDEX}`
      ? `export default ${JSON.stringify(findDesignSystemUsage(import.meta.dirname))}`
      : undefined,
}

/** The pictures of the devices that prototypes are shown on. */
const deviceFrames: Plugin = {
  name: 'device-frames',
  apply: 'build',
  generateBundle() {
    const pictures = drawDeviceImages()
    const put = (name: string, source: string) =>
      this.emitFile({ type: 'asset', fileName: `${DEVICE_IMAGES_FOLDER}/${name}`, source })
    for (const picture of pictures) put(picture.file, toSvg(picture))
    put('manifest.json', JSON.stringify(createManifest(pictures)))
  },
}

/** CanvasKit asks for Node.js modules that it uses only there. */
const noNodeModules: Plugin = {
  name: 'no-node-modules',
  enforce: 'pre',
  resolveId: (id, importer) =>
    (id === 'fs' || id === 'path') && importer?.includes('canvaskit') ? '\0no-node-module' : undefined,
  load: (id) => (id === '\0no-node-module' ? 'export default {}' : undefined),
}

/**
 * A style sheet in the head holds back the first frame. Behind the body's content it doesn't, and the window
 * shows the colour that the boot script has chosen from the start; scripts still wait for it.
 */
const stylesLast: Plugin = {
  name: 'styles-last',
  writeBundle({ dir = '' }) {
    const file = join(dir, 'index.html')
    const html = readFileSync(file, 'utf8')
    const sheets = html.match(/ *<link rel="stylesheet"[^>]*>\n/g) ?? []
    const rest = sheets.reduce((page, sheet) => page.replace(sheet, ''), html)
    writeFileSync(file, rest.replace('  </body>', `${sheets.join('')}  </body>`))
  },
}

/** What file browser and editor both show: wherever else it lay, one of them would load the other's code for it. */
const SHARED = [
  'design.',
  'files.',
  'account.(use-|IdleWarning)',
  'boot.(download|pick-files)',
  'brands.brands-repository',
  'home.organizations.dialogs.FormDialog',
  'settings.state',
  'transfers.Transfers',
]

/**
 * Bundles the code that nearly every page loads into a few files. Each view has a separate cache and has to request
 * every file, and a request takes longer than reading twenty kilobytes of unneeded code.
 */
const COMMON = [
  { name: 'boot', tags: ['$initial' as const] },
  {
    name: 'design',
    test: new RegExp(`src.(renderer.(${SHARED.join('|')})|store.page.index|shared.json\\.ts)`),
  },
  { name: 'home', test: /src.renderer.home.FileBrowser/ },
  {
    name: 'document',
    test: /src.shared.(schema|document|container).index|src.shared.*(network|xml)\.ts|fflate/,
  },
  { name: 'engine', test: /engine.(index|module.assets-page)\.ts/ },
]

/** What loads modules that the editor needs too, the lightest first. */
const READERS = {
  light: ['home/index.tsx', 'tabs/index.tsx', 'welcome/index.tsx', 'admin/index.tsx'],
  store: ['../store/page/dev-store.ts'],
  dialogs: [
    'settings/SettingsHost.tsx',
    'file-settings/FileSettingsDialog.tsx',
    'brands/BrandsView.tsx',
    'account/access-rule-dialogs.tsx',
    'home/organizations/OrgSpace.tsx',
    'home/organizations/AdminConsole.tsx',
  ],
  cloud: ['../store/page/cloud.ts'],
  player: ['present/index.tsx'],
  viewers: ['preview/index.tsx', 'gallery/index.tsx', 'playground/index.tsx'],
  editor: ['editor/index.tsx'],
}

/** For each group in `READERS`, its modules and all modules that these import, directly or indirectly. */
const needs = new Map<string, Set<string>>()

/** A third of a megabyte for those who read documents. One import in a control would bring it to every page. */
const CODEC = join(import.meta.dirname, 'src/shared/schema/codec.generated.ts')

/** Follows the imports once all are known. */
const readers: Plugin = {
  name: 'readers',
  apply: 'build',
  buildEnd(error) {
    if (error) return
    for (const [reader, roots] of Object.entries(READERS)) {
      const found = new Set(roots.map((root) => join(import.meta.dirname, 'src/renderer', root)))
      for (const id of found) {
        const info = this.getModuleInfo(id)
        if (!info) throw new Error(`${id} is no part of the pages`)
        for (const next of info.importedIds) found.add(next)
      }
      needs.set(reader, found)
    }
    if (needs.get('light')!.has(CODEC)) throw new Error("Light pages would load the document's code")
  },
}

/** The editor's modules in a file for each reader: asking for a hundred small ones takes longer than to read them. */
const EDITOR = Object.keys(READERS).map((reader) => ({
  name: `for-${reader}`,
  test: (id: string) => needs.get('editor')!.has(id) && needs.get(reader)!.has(id),
}))

/** Hides the bundler's timings, which matter only for work on the build, not for starting the application. */
const checks = { bundlerTimings: false }

export default defineConfig({
  root: 'src/renderer',
  base: './',
  plugins: [noNodeModules, packagePatches, react(), usages, readers, deviceFrames, stylesLast],
  worker: {
    format: 'es',
    plugins: () => [noNodeModules, packagePatches],
    rolldownOptions: { checks },
  },
  build: {
    target: 'es2023',
    // the output folder is outside the root, so it is emptied only on request
    emptyOutDir: true,
    assetsInlineLimit: 0,
    // lets the application name what a page loads before the page does
    manifest: true,
    chunkSizeWarningLimit: 4000,
    reportCompressedSize: false,
    // for one character beyond ASCII the browser holds a whole script at two bytes for each
    rolldownOptions: {
      checks,
      output: { charset: 'ascii', codeSplitting: { groups: [...COMMON, ...EDITOR] } },
    },
  },
})
