import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { createManifest, drawDeviceImages, toSvg } from './scripts/device-frames/draw.ts'
import { packagePatches } from './scripts/package-patches.ts'
import { findDesignSystemUsage } from './scripts/usage-index.ts'
import { DEVICE_IMAGES_FOLDER } from './src/shared/prototype/device-ui/device-images.ts'

const USAGE_INDEX = 'virtual:usage-index'

/** Provides the developer gallery with a list of where the source code uses the design system. */
const usages: Plugin = {
  name: 'usage-index',
  resolveId: (id) => (id === USAGE_INDEX ? `\0${USAGE_INDEX}` : undefined),
  load: (id) =>
    id === `\0${USAGE_INDEX}`
      ? `export default ${JSON.stringify(findDesignSystemUsage(import.meta.dirname))}`
      : undefined,
}

/** Adds the images of the devices around prototypes to the build. */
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

/** Replaces the Node.js modules that CanvasKit imports, but doesn't use in browsers. */
const noNodeModules: Plugin = {
  name: 'no-node-modules',
  enforce: 'pre',
  resolveId: (id, importer) =>
    (id === 'fs' || id === 'path') && importer?.includes('canvaskit') ? '\0no-node-module' : undefined,
  load: (id) => (id === '\0no-node-module' ? 'export default {}' : undefined),
}

/**
 * Moves style sheets from the head to the end of the body. In the head, they would delay the first frame. At the end,
 * the window immediately shows the colour that the boot script has set, and scripts still wait for the style sheets.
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

/**
 * Modules that the file browser and the editor both use. They get a file of their own, because otherwise one of these
 * pages would also load the code of the other.
 */
const USED_BY_HOME_AND_EDITOR = [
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
const COMMON_FILES = [
  { name: 'boot', tags: ['$initial' as const] },
  {
    name: 'design',
    test: new RegExp(
      `src.(renderer.(${USED_BY_HOME_AND_EDITOR.join('|')})|store.page.index\\.ts|shared.json\\.ts)`,
    ),
  },
  { name: 'home', test: /src.renderer.home.FileBrowser/ },
  {
    name: 'document',
    test: /src.shared.(schema|document|container).index|src.shared.*(look.network|xml)\.ts|fflate/,
  },
  { name: 'engine', test: /engine.(index|module.assets-page)\.ts/ },
]

/** Groups of pages and dialogs that use some of the editor's modules, from the lightest to the heaviest. */
const PAGE_GROUPS = {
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

/** For each group in `PAGE_GROUPS`, its modules and all modules that these import, directly or indirectly. */
const modulesByGroup = new Map<string, Set<string>>()

/**
 * The code that encodes and decodes documents: a third of a megabyte. A single import in a control could make every
 * page load it.
 */
const DOCUMENT_CODEC = join(import.meta.dirname, 'src/shared/schema/codec.generated.ts')

/** Finds the modules of each group, and stops the build if light pages would load the code for documents. */
const moduleGroups: Plugin = {
  name: 'module-groups',
  apply: 'build',
  buildEnd(error) {
    if (error) return
    for (const [group, roots] of Object.entries(PAGE_GROUPS)) {
      const found = new Set(roots.map((root) => join(import.meta.dirname, 'src/renderer', root)))
      for (const id of found) {
        const info = this.getModuleInfo(id)
        if (!info) throw new Error(`${id} is no part of the pages`)
        for (const next of info.importedIds) found.add(next)
      }
      modulesByGroup.set(group, found)
    }
    if (modulesByGroup.get('light')!.has(DOCUMENT_CODEC))
      throw new Error("Light pages would load the document's code")
  },
}

/**
 * Splits the editor's modules into one file for each group that uses them, too. Requesting a hundred small files would
 * take longer than loading some code that isn't needed.
 */
const EDITOR_FILES = Object.keys(PAGE_GROUPS).map((group) => ({
  name: `for-${group}`,
  test: (id: string) => modulesByGroup.get('editor')!.has(id) && modulesByGroup.get(group)!.has(id),
}))

/** Hides the bundler's timings, which matter only for work on the build, not for starting the application. */
const checks = { bundlerTimings: false }

export default defineConfig({
  root: 'src/renderer',
  base: './',
  plugins: [noNodeModules, packagePatches, react(), usages, moduleGroups, deviceFrames, stylesLast],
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
    // with the manifest, the application can request a page's files before the page itself does
    manifest: true,
    chunkSizeWarningLimit: 4000,
    reportCompressedSize: false,
    // a single character outside ASCII would make the browser store the whole script with two bytes per character
    rolldownOptions: {
      checks,
      output: { charset: 'ascii', codeSplitting: { groups: [...COMMON_FILES, ...EDITOR_FILES] } },
    },
  },
})
