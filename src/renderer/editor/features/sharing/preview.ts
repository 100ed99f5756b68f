import { t } from '../../../../shared/i18n/index.ts'
import type { PreviewOptions, PreviewRecord } from '../../../../shared/preview/preview-package.ts'
import type { EditorController } from '../../controller/controller.ts'
import { warnUnlessExportAllowed } from '../../export/permission.ts'
import { fonts } from '../../fonts/index.ts'

/**
 * Maximum time in ms to wait for fonts. Texts whose fonts haven't been loaded by then are shown in a substitute font.
 */
const FONT_WAIT_MS = 5000

/** Encodes the document, including the outlines of its texts, because viewers of the preview don't have the fonts. */
async function encodePreviewDocument(
  { engine }: Pick<EditorController, 'engine'>,
  pageIdsToLayOut: PreviewOptions['pageIds'],
): Promise<Uint8Array> {
  const pages = pageIdsToLayOut === 'all' ? engine.pages().map(({ guid }) => guid) : pageIdsToLayOut
  for (const page of pages) engine.layerTree(page)
  await Promise.race([fonts.whenSettled(), new Promise((done) => setTimeout(done, FONT_WAIT_MS))])
  engine.pump()
  return engine.encodeDocumentKiwi({ derived: true })
}

/** Returns the functions with which the share dialog publishes and exports previews of the file. */
export function createPreviewSharingActions(ed: EditorController) {
  const { previews } = ed.source
  const reason = t('Sharing previews needs a file in the workspace')
  return {
    status: async () =>
      (await previews?.status()) ?? {
        publish: false,
        reason,
      },
    current: async () => (await previews?.list())?.[0] ?? null,
    async publish(options: PreviewOptions): Promise<PreviewRecord> {
      if (!previews) throw new Error(reason)
      const snapshot = await encodePreviewDocument(ed, options.pageIds)
      return previews.publish(snapshot, options)
    },
    stop: (previewId: string) => previews?.stop(previewId),
    /** Exports the preview as an HTML file. Undefined in browsers, where files can't be written to the disk. */
    exportHtml: desktopFiles() &&
      previews && {
        run: async (options: PreviewOptions) =>
          warnUnlessExportAllowed(ed) &&
          desktopFiles()!.exportPreview({
            fileKey: previews.fileKey,
            snapshot: await encodePreviewDocument(ed, options.pageIds),
            options,
          }),
      },
  }
}

function desktopFiles() {
  const bridge = window.quorix
  return bridge?.role === 'editor' ? bridge.files : undefined
}
