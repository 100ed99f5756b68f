/** Imports files from disk and exports files to it, with the system's file dialogs. */
import { existsSync } from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import type { ImportAnswer, PreviewParts, SavedCopy } from '../../shared/calls/files.ts'
import { planExportPaths, splitExt } from '../../shared/export/file-names.ts'
import { IMAGE_FORMAT_NAMES, IMAGE_FORMATS } from '../../shared/export/image-formats.ts'
import { missingContentMessage } from '../../shared/export/loss-messages.ts'
import type { MissingContent } from '../../shared/export/render-export.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { canExportFile } from '../../shared/store/export-access.ts'
import { errorMessageForUsers } from '../../shared/store/index.ts'
import type { FileDialogs } from '../file-dialogs.ts'
import type { AppWindow, View } from '../platform/types.ts'
import type { QuestionDialogs } from '../question-dialogs.ts'
import type { Settings } from '../settings/settings.ts'
import type { StoreHost } from '../store-host.ts'
import { requestFlush } from '../tabs/flush.ts'
import type { TabManager } from '../tabs/tab-manager.ts'
import { createFolderWithParents, writeFileAtomically } from './atomic-write.ts'

export interface TransferServices {
  store: StoreHost
  files: FileDialogs
  questions: QuestionDialogs
  settings: Settings
}

const figFilters = () => [{ name: t('Vuzir files'), extensions: ['fig'] }]
const MAX_IMPORTS = 200
/** Time limit in ms for an editor to save and convert its document before a local copy is written. */
const COPY_TIMEOUT_MS = 60_000

const messageOf = (error: unknown) => errorMessageForUsers(error) ?? String(error)

async function importFigFiles(
  services: TransferServices,
  window: AppWindow,
  folderId: string | null,
  paths?: string[],
) {
  const filters = figFilters()
  const picked = paths ?? (await services.files.open(window, { title: t('Import'), filters, many: true }))
  const usable = picked.filter((path) => typeof path === 'string' && isAbsolute(path))
  const answer: ImportAnswer = { files: [], failed: [] }
  for (const path of usable.slice(MAX_IMPORTS)) {
    answer.failed.push({ path, error: t('Only {n} files can be imported at once.', { n: MAX_IMPORTS }) })
  }
  for (const path of usable.slice(0, MAX_IMPORTS)) {
    if (!path.toLowerCase().endsWith('.fig')) {
      answer.failed.push({ path, error: t('Only .fig files can be imported.') })
      continue
    }
    try {
      const { files, workspace } = services.store.client
      const file = await files.importLocalCopy(path, folderId)
      // list the file in Recents, where the user is likely to look for it
      await workspace.recordViewed(file.fileKey).catch(() => {})
      const missing = await files.missingImages(file.fileKey).catch(() => 0)
      answer.files.push({ fileKey: file.fileKey, name: file.name, ...(missing > 0 && { missing }) })
    } catch (error) {
      answer.failed.push({ path, error: messageOf(error) })
    }
  }
  return answer
}

/**
 * Imports `.fig` files into a folder. Without `paths`, the user chooses the files. One dialog lists all files that
 * failed.
 */
export async function importFilesAndShowErrors(
  services: TransferServices,
  tabs: TabManager,
  folderId: string | null,
  paths?: string[],
) {
  const { ctl } = tabs
  const answer = await importFigFiles(services, ctl.win, folderId, paths).catch(
    (error): ImportAnswer => ({ files: [], failed: [{ path: '', error: messageOf(error) }] }),
  )
  if (answer.failed.length > 0) {
    const title = tp(
      answer.failed.length,
      'The file couldn’t be imported.',
      '{n} files couldn’t be imported.',
    )
    const lines = answer.failed.map(
      ({ path, error }) => `${path.split(/[/\\]/).pop() || t('The file')}: ${error}`,
    )
    void services.questions.showFileError(ctl.win, title, lines.join('\n'))
  }
  const torn = answer.files.flatMap(({ name, missing = 0 }) =>
    missing > 0 ? `${name}: ${missingContentMessage({ images: missing, texts: 0 })}` : [],
  )
  if (torn.length > 0)
    void services.questions.showFileError(ctl.win, t('Some images weren’t in the file.'), torn.join('\n'))
  return answer
}

const safeName = (name: string) => (name || t('Untitled')).replace(/[/\\:]/g, '-')

function partialCopyName(name: string): string {
  const [date, time] = new Date().toISOString().split('T') as [string, string]
  return `${name} (${t('partial')}) ${date} ${time.slice(0, 5).replace(':', '.')}`
}

export async function saveLocalCopy(
  services: TransferServices,
  tabs: TabManager,
  fileKey: string,
  { partial = false } = {},
): Promise<SavedCopy | { cancelled: true }> {
  const { ctl } = tabs
  const open = tabs.state.tabs.find((tab) => tab.kind === 'file' && tab.fileKey === fileKey)
  const view = open && tabs.loadedTabs.get(open.id)?.view
  const { client } = services.store
  // an open editor first saves its latest changes, and converts what other programs can't read
  const flushed = view ? await requestFlush(view, 'copy', COPY_TIMEOUT_MS) : null
  let unseen: View | null = null
  try {
    if (!(await canExportFile(client, fileKey))) {
      throw new Error(t('The owner of this file doesn’t allow viewers to copy or export it.'))
    }
    const name = safeName((await client.workspace.getFile(fileKey)).name)
    const fileName = `${partial ? partialCopyName(name) : name}.fig`
    const asks = { title: t('Save local copy'), name: fileName, filters: figFilters() }
    const saved = await services.files.save(ctl.win, asks, async (path) => {
      if (!view && (await client.files.needsPlainDocument(fileKey)))
        unseen = tabs.needs.views.create(
          'editor',
          ctl,
          null,
          `editor&file=${encodeURIComponent(fileKey)}&localCopy`,
          fileKey,
        )
      const options = { ...(partial && { partial }), ...(unseen && { awaits: true }) }
      return client.files.exportLocalCopy(fileKey, path, options)
    })
    if (!saved) return { cancelled: true }
    const { missing, turned, seenAt } = saved.value
    const copy = { path: saved.path, missing, turned, seenAt }
    if (!flushed || flushed.ok) return copy
    const unsaved = flushed.timeout ? t('The file took too long to answer.') : flushed.error
    return { ...copy, unsaved }
  } catch (error) {
    void services.questions.showFileError(ctl.win, t('The local copy couldn’t be saved.'), messageOf(error))
    throw error
  } finally {
    ;(unseen as View | null)?.destroy()
    client.files.givePlainDocument(fileKey, null).catch(() => {})
  }
}

export async function exportPreviewHtml(
  services: TransferServices,
  tabs: TabManager,
  fileKey: string,
  snapshot: Uint8Array,
  options: PreviewParts,
): Promise<{ path: string; bytes: number; lacking?: MissingContent } | { cancelled: true }> {
  const { client } = services.store
  const name = safeName((await client.workspace.getFile(fileKey)).name)
  const filters = [{ name: t('Web page'), extensions: ['html'] }]
  const asks = { title: t('Export preview as HTML'), name: `${name}.html`, filters }
  const request = { snapshot, options: { ...options, expiresInDays: null } }
  const saved = await services.files.save(tabs.ctl.win, asks, (path) =>
    client.previews.exportHtml(fileKey, request, path),
  )
  if (!saved) return { cancelled: true }
  const { bytes, lacking } = saved.value
  return { path: saved.path, bytes, ...(lacking && { lacking }) }
}

const FORMAT_BY_EXTENSION: Record<string, string> = {
  ...Object.fromEntries(IMAGE_FORMAT_NAMES.map((format) => [IMAGE_FORMATS[format].extension, format])),
  '.jpeg': 'JPEG',
  '.webp': 'WebP',
  '.gif': 'GIF',
  '.mp4': 'MP4',
  '.webm': 'WebM',
  '.zip': 'ZIP',
}

export async function exportSingleFile(
  services: TransferServices,
  window: AppWindow,
  file: { name: string; bytes: Uint8Array },
): Promise<{ paths: string[] } | { cancelled: true }> {
  const [planned] = planExportPaths([file.name])
  const name = planned!.split('/').pop()!
  const [, extension] = splitExt(name)
  const format = FORMAT_BY_EXTENSION[extension.toLowerCase()]
  const filters = format ? [{ name: format, extensions: [extension.slice(1)] }] : []
  const saved = await services.files.save(window, { title: t('Export'), name, filters }, (path) =>
    writeFileAtomically(path, file.bytes, { replaces: true }),
  )
  if (!saved) return { cancelled: true }
  services.settings.update({ exportFolder: dirname(saved.path) })
  return { paths: [saved.path] }
}

/**
 * For each page, the exported files that it may still send: their paths, with the sizes that the page has announced.
 */
const announcedFiles = new WeakMap<View, Map<string, number>>()

/**
 * Lets the user choose a folder, and returns an unused path in it for each file. The page then sends the files one at a
 * time to `writePlannedExport`, because all of them together could take gigabytes of memory.
 */
export async function chooseExportPaths(
  services: TransferServices,
  view: View,
  files: { name: string; size: number }[],
): Promise<{ paths: string[] } | { cancelled: true }> {
  const first = services.settings.read().exportFolder
  const folder = await services.files.folder(view.window, { title: t('Export'), button: t('Export'), first })
  if (!folder) return { cancelled: true }
  services.settings.update({ exportFolder: folder })
  const names = files.map((file) => file.name)
  const paths = planExportPaths(names, (path) => existsSync(join(folder, path))).map((path) =>
    join(folder, path),
  )
  const sizes = paths.map((path, index) => [path, files[index]!.size] as const)
  announcedFiles.set(view, new Map([...(announcedFiles.get(view) ?? []), ...sizes]))
  return { paths }
}

/**
 * Writes a file of an export. Returns false if the page hasn't announced a file with this path and size, or has already
 * sent it.
 */
export async function writePlannedExport(view: View, path: string, bytes: Uint8Array): Promise<boolean> {
  const places = announcedFiles.get(view)
  if (places?.get(path) !== bytes.byteLength) return false
  places.delete(path)
  await createFolderWithParents(dirname(path))
  // the path was unused when the user chose the folder; this fails if a file has been created there since
  await writeFileAtomically(path, bytes)
  return true
}
