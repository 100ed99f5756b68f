/** The platform over Node.js and an installed browser. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { openDebug } from './debug.ts'
import { Events } from './events.ts'
import { Layer } from './layer.ts'
import { becomeOnly } from './single.ts'
import { ForkedStore } from './store.ts'
import type { App, AppEvents, Platform } from './types.ts'
import { BrowserView } from './views.ts'
import type { BrowserWindow } from './windows.ts'

export { Events } from './events.ts'

export interface StartOptions {
  userData: string
  resources: string
  workspace: string
  version: string
  packaged: boolean
  headless: boolean
  test: boolean
  hardwareAcceleration: boolean
  args: string[]
}

export function applicationData(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support')
  if (process.platform === 'win32') return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming')
  return process.env.XDG_CONFIG_HOME ?? join(homedir(), '.config')
}

/** Null when the application already runs on this folder: it has taken the arguments. */
export async function startPlatform(options: StartOptions): Promise<Platform | null> {
  const events = new Events<AppEvents>()
  const early: string[][] = []
  let listening = false
  const instance = await becomeOnly(options.userData, options.args, (args) => {
    if (listening) events.emit('secondStart', args)
    else early.push(args)
  })
  if (!instance) return null

  const layer = new Layer(options)
  layer.onActive = (active) => events.emit('active', active)
  layer.onBrowserGone = () => events.emit('browserGone')
  await layer.start()

  let relaunch = false
  const app: App = {
    on(name, listener) {
      const off = events.on(name, listener)
      if (name === 'secondStart' && !listening) {
        listening = true
        queueMicrotask(() => {
          for (const args of early.splice(0)) events.emit('secondStart', args)
        })
      }
      return off
    },
    paths: layer.paths,
    packaged: options.packaged,
    version: options.version,
    language: Intl.DateTimeFormat().resolvedOptions().locale,
    toFront: () => layer.anyWindow()?.focus(),
    relaunchOnExit(on) {
      relaunch = on
    },
    async exit(code) {
      await layer.end()
      instance.end()
      if (relaunch) await startAgain()
      process.exit(code)
    },
  }
  // ended by a signal or a failure, it leaves no door behind
  process.on('exit', () => instance.end())

  return {
    app,
    channels: layer.channels,
    dialogs: layer.dialogs,
    menus: layer.menus,
    system: layer.system,
    debug: openDebug(layer),
    openWindow: (window) => layer.openWindow(window),
    makeView: (view) => new BrowserView(layer, view),
    views: () => [...layer.views.values()],
    pathOfFile: (view, number) => (view as BrowserView).pathOf(number),
    whenShown: (window) => (window as BrowserWindow).whenShown(),
    startStore({ script, env }) {
      const store = new ForkedStore(script, env)
      layer.storeProcess = store
      return store
    },
  }
}

async function startAgain() {
  const { spawn } = await import('node:child_process')
  spawn(process.execPath, process.argv.slice(1), { stdio: 'inherit', detached: true }).unref()
}
