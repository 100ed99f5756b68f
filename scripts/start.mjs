// `npm start`: sets up, builds what changed and opens the application.
// With the name of a developer page (`playground`, `gallery`, `admin`) it serves that page instead.
import { spawn, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { canLaunch, isBuilt, out } from './build.mjs'
import { checkNode, installPackages, needBrowser, root } from './setup.mjs'

const [page, ...rest] = process.argv.slice(2)
const isDeveloperPage = ['playground', 'gallery', 'admin'].includes(page)
const isPage = isDeveloperPage || page === 'web'
const hasDisplay = process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
const opensWindow = !isPage && hasDisplay

/** In this very process: another one would cost a tenth of a second. */
const run = (program) => import(pathToFileURL(join(out, program)).href)

checkNode()
if (opensWindow) {
  process.env.MIRELO_BROWSER = needBrowser()
  // the browser starts while it is looked up whether a build is due
  if (canLaunch()) {
    const { launch } = await run('launch.js')
    if (!isBuilt()) {
      // its window would stand empty until the end of the build: another one starts then
      launch.firstBrowser.kill()
      launch.firstBrowser = null
    }
  }
}
installPackages()
if (!isBuilt()) {
  // in a process of its own: what builds would keep half a gigabyte until the application ends
  const { status } = spawnSync(process.execPath, [join(root, 'scripts/build.mjs')], { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}

if (opensWindow) {
  await run('main.js')
} else {
  const { serve } = await import('./serve.mjs')
  const { address } = await serve(join(out, 'pages'), Number(process.env.PORT ?? 0))
  const url = isDeveloperPage ? `${address}?${page}` : address
  if (!isPage && rest.length === 0)
    console.log('No display: serving the web build, which keeps its files in the browser.')
  console.log(`Mirelo is at ${url}`)
  if (hasDisplay && isPage)
    spawn(needBrowser(), [`--app=${url}`], { stdio: 'ignore', detached: true }).unref()
}
