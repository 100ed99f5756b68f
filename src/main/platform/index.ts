/** Implements the platform with Node.js and an installed browser. */

import { BrowserView } from './browser-view.ts'
import type { BrowserWindow } from './browser-window.ts'
import { openClipboard } from './clipboard.ts'
import { createDebugTools } from './debug.ts'
import { Events } from './events.ts'
import { createInMemoryKeyStore, openKeyStore } from './key-store.ts'
import type { Launch } from './launch.ts'
import { openOtherWindows } from './other-windows.ts'
import { PlatformCore, type PlatformOptions } from './platform-core.ts'
import { FRAME_SUFFIX } from './server.ts'
import { ForkedStore } from './store-process.ts'
import type { App, AppEvents, Platform } from './types.ts'
import { HeadlessBrowser } from './unseen/browser.ts'

export { Events } from './events.ts'

export interface StartOptions extends PlatformOptions {
  version: string
  packaged: boolean
  test?: boolean
}

export function startPlatform(launch: Launch, options: StartOptions): Platform {
  const events = new Events<AppEvents>()
  const { instance } = launch
  const layer = new PlatformCore(launch, options)
  layer.onActive = (active) => events.emit('active', active)
  layer.onBrowserGone = () => events.emit('browserGone')

  const debug = createDebugTools(layer)
  const unseen = new HeadlessBrowser()
  let relaunch = false
  let leaving: Promise<boolean> | null = null
  const app: App = {
    on(name, listener) {
      const off = events.on(name, listener)
      if (name === 'secondStart') queueMicrotask(() => instance.listen(takeStart))
      return off
    },
    paths: layer.paths,
    packaged: options.packaged,
    version: options.version,
    // Determined only when it is needed, because loading the system's language data would delay the start.
    get language() {
      return Intl.DateTimeFormat().resolvedOptions().locale
    },
    toFront: () => layer.anyWindow()?.focus(),
    leaving(ends) {
      const own = ends.finally(() => {
        if (leaving === own) leaving = null
      })
      leaving = own
    },
    relaunchOnExit(on) {
      relaunch = on
    },
    async exit(code) {
      await Promise.all([layer.end(), unseen.stop()])
      instance.end()
      if (relaunch) await restartApplication()
      process.exit(code)
    },
  }

  async function takeStart(args: string[]) {
    // If the application is about to quit, it may still be asking the user a question. Bring that question to the
    // front.
    if (leaving) app.toFront()
    if (!(await leaving)) events.emit('secondStart', args)
  }

  return {
    app,
    channels: layer.channels,
    dialogs: layer.dialogs,
    menus: layer.menus,
    system: layer.system,
    debug,
    unseen,
    otherWindows: openOtherWindows(async () => new Set((await debug.processes()).map(({ pid }) => pid))),
    ports: [launch.port.number],
    // Tests don't use the user's own key store.
    keys: options.test ? createInMemoryKeyStore(process.env.QUORIX_TEST_KEY) : openKeyStore(),
    clipboard: openClipboard(),
    pageItems: layer,
    openWindow: (window) => layer.openWindow(window),
    makeView: (view) => new BrowserView(layer, view),
    views: () => [...layer.views.values()],
    frames: {
      serve(find) {
        layer.framePage = find
      },
      address: (id) => layer.address(`${id}${FRAME_SUFFIX}`),
    },
    models: {
      serve(find) {
        layer.modelFile = find
      },
    },
    pathOfFile: (view, number) => (view as BrowserView).getPageFilePath(number),
    notify: (notice, pressed) => layer.notify(notice, pressed),
    whenShown: (window) => (window as BrowserWindow).whenShown(),
    startStore({ script, env }) {
      const store = new ForkedStore(script, env)
      layer.storeProcess = store
      return store
    },
  }
}

/** Starts the application again, without its original arguments: their files and links have already been opened. */
async function restartApplication() {
  const { spawn } = await import('node:child_process')
  spawn(process.execPath, process.argv.slice(1, 2), { stdio: 'inherit', detached: true }).unref()
}
