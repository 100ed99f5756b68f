// `npm start`: installs packages, builds what has changed and opens the application.
// With the name of a page for developers (`playground`, `gallery`, `admin`), it opens that page instead.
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

/** Runs a built program in this process, because starting another one takes a tenth of a second. */
const run = (program) => import(pathToFileURL(join(out, program)).href)

checkNode()
if (opensWindow) {
  process.env.MIRELO_BROWSER = needBrowser()
  // start the browser first, and check in the meantime whether a build is needed
  if (canLaunch()) {
    const { launch } = await run('launch.js')
    if (!isBuilt()) {
      // the window would stay empty during the build: close it, and open another one afterwards
      launch.firstBrowser.kill()
      launch.firstBrowser = null
    }
  }
}
installPackages()
if (!isBuilt()) {
  // build in a separate process, which frees its half a gigabyte of memory when it ends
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
