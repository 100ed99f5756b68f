import { existsSync } from 'node:fs'
import { link, mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname, join, resolve } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import type { FolderChooserData, MessageFromHost } from '../../shared/page-messages.ts'
import { explainSystemError } from '../../shared/store/error-messages.ts'
import type { BrowserWindow } from './browser-window.ts'
import { trackDownload } from './download.ts'
import type { PlatformCore } from './platform-core.ts'
import type { AppWindow, BoxOptions, Dialogs, Filter, FolderOptions, Saved, SaveOptions } from './types.ts'

const acceptedExtensions = (filters: Filter[]) =>
  filters.flatMap((filter) => filter.extensions.map((extension) => `.${extension}`)).join(',')

/**
 * Adds the missing extension to a saved file if the user has typed a name without one. Returns the file's path. If
 * another file already has the longer name, the saved file keeps the name that the user typed.
 */
async function renameWithMissingExtension(path: string, suggestedName: string): Promise<string> {
  const ending = extname(suggestedName)
  if (!ending || extname(path)) return path
  const whole = path + ending
  try {
    // Unlike `rename`, `link` never replaces an existing file.
    await link(path, whole)
  } catch {
    return path
  }
  await rm(path, { force: true })
  return whole
}

export class BrowserDialogs implements Dialogs {
  #layer: PlatformCore

  constructor(layer: PlatformCore) {
    this.#layer = layer
  }

  showMessageBox(window: AppWindow | null, options: BoxOptions): Promise<number> {
    const host = (window && !window.closed ? window : this.#layer.anyWindow()) as BrowserWindow | null
    if (!host || options.signal?.aborted) {
      if (!host) console.error(`[dialog] ${options.message} ${options.detail ?? ''}`)
      return Promise.resolve(options.cancelId)
    }
    const id = this.#layer.number()
    const { type, message, detail = '', buttons, defaultId, cancelId } = options
    const box = { type, message, detail, buttons, defaultId, cancelId }
    return new Promise((done) => {
      const finish = (button: number) => {
        end()
        options.signal?.removeEventListener('abort', withdraw)
        if (!host.closed) host.focusedView?.focus()
        done(button)
      }
      const end = host.ask({ t: 'box', id, box }, (answer: MessageFromHost) =>
        finish(answer.t === 'answered' ? answer.button : cancelId),
      )
      const withdraw = () => {
        host.sendToHostPage({ t: 'unbox', id })
        finish(cancelId)
      }
      options.signal?.addEventListener('abort', withdraw)
    })
  }

  /**
   * Shows the browser's file dialog, which is opened by a script in the window's page. Pages can't see the paths of
   * files, but the browser reports them to the main process.
   */
  async open(
    window: AppWindow,
    options: { title: string; filters: Filter[]; many?: boolean },
  ): Promise<string[]> {
    const { session } = window as BrowserWindow
    if (!session) return []
    const browser = this.#layer.browser!
    const expression = `new Promise((done) => {
      const input = document.createElement('input')
      Object.assign(input, { type: 'file', multiple: ${options.many === true}, accept: ${JSON.stringify(acceptedExtensions(options.filters))} })
      input.onchange = () => done([...input.files])
      input.oncancel = () => done([])
      input.click()
    })`
    const { result } = await browser.send(
      'Runtime.evaluate',
      { expression, awaitPromise: true, userGesture: true },
      session,
    )
    const { result: own } = await browser.send(
      'Runtime.getProperties',
      { objectId: result.objectId, ownProperties: true },
      session,
    )
    const files = own.filter((property: { name: string }) => /^\d+$/.test(property.name))
    return Promise.all(
      files.map(async (file: { value: { objectId: string } }) => {
        const { path } = await browser.send('DOM.getFileInfo', { objectId: file.value.objectId }, session)
        return path as string
      }),
    )
  }

  /**
   * Saves a file as a download of the browser. The browser asks where to save it, and replaces an existing file only
   * when the new one is complete.
   */
  async save<T>(
    window: AppWindow,
    options: SaveOptions,
    write: (path: string) => Promise<T>,
  ): Promise<Saved<T> | null> {
    const { session } = window as BrowserWindow
    if (!session) return null
    const browser = this.#layer.browser!
    const folder = await mkdtemp(join(this.#layer.paths.temp, 'mirelo-save-'))
    const id = this.#layer.number()
    const made = join(folder, 'file')
    const written = write(made)
    const address = `/_save?id=${id}`
    const { placed, path } = trackDownload(browser, address)
    const file = Promise.all([written, placed]).then(() => made)
    // Errors are reported by the `await` below. Without these handlers they would also count as unhandled.
    for (const each of [file, path]) each.catch(() => {})
    this.#layer.downloads.set(id, { name: options.name, file })
    try {
      const expression = `Object.assign(document.createElement('a'), { href: '${address}', download: '' }).click()`
      await browser.send('Runtime.evaluate', { expression, userGesture: true }, session)
      const chosen = await Promise.race([path, written.then(() => path)])
      return chosen === null
        ? null
        : { path: await renameWithMissingExtension(chosen, options.name), value: await written }
    } finally {
      this.#layer.downloads.delete(id)
      written.catch(() => {}).finally(() => rm(folder, { recursive: true, force: true }).catch(() => {}))
    }
  }

  async folder(window: AppWindow, { first, ...options }: FolderOptions): Promise<string | null> {
    const host = window as BrowserWindow
    const id = this.#layer.number()
    const places = [first, this.#layer.paths.downloads]
    const begin = places.find((place) => place && existsSync(place)) ?? homedir()
    const show = { t: 'folder', id, data: await this.#list(options, begin) } as const
    return new Promise((done) => {
      const end = host.ask(show, async (answer) => {
        const { path = null, open = false, make } = answer.t === 'folder' ? answer : {}
        if (path !== null && (open || make)) {
          const data = await this.#list(options, path, make)
          if (open || data.problem) return host.updateQuestion({ t: 'folder', id, data })
          host.sendToHostPage({ t: 'unbox', id })
          return finish(data.path)
        }
        finish(path)
      })
      const finish = (path: string | null) => {
        end()
        if (!host.closed) host.focusedView?.focus()
        done(path)
      }
    })
  }

  /**
   * Lists the subfolders of a folder for the folder dialog. If `make` is given, first creates a subfolder with this
   * name and lists its contents instead.
   */
  async #list(
    options: { title: string; button: string },
    wanted: string,
    make?: string,
  ): Promise<FolderChooserData> {
    let path = resolve(wanted)
    let problem = ''
    try {
      if (make) {
        const made = join(path, make)
        if (dirname(made) !== path) throw new Error(t("{name} can't be a name", { name: make }))
        const known = await stat(made).catch(() => null)
        // Create only one level. With the `recursive` option, Node.js reports a full disk as a missing folder.
        if (!known?.isDirectory()) await mkdir(made)
        path = made
      }
      await readdir(path)
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException
      problem =
        code === 'EEXIST' ? t('The name {name} is taken', { name: make }) : t(explainSystemError(message))
      while (!existsSync(path)) path = dirname(path)
    }
    const entries = await readdir(path, { withFileTypes: true }).catch(() => [])
    const folders = entries
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map((entry) => entry.name)
      .sort((a, b) => a.localeCompare(b))
    const parent = dirname(path)
    const words = { cancel: t('Cancel'), newFolder: t('New folder') }
    return { ...options, ...words, path, parent: parent === path ? null : parent, folders, problem }
  }
}
