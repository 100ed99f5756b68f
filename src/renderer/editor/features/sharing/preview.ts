import { t } from '../../../../shared/i18n/index.ts'
import type { PreviewOptions, PreviewRecord } from '../../../../shared/preview/package.ts'
import type { EditorController } from '../../controller/controller.ts'
import { mayExport } from '../../export/access.ts'
import { fonts } from '../../fonts/index.ts'

/** ms that a preview waits for fonts: texts without theirs keep the letters of a stand-in. */
const FONT_WAIT_MS = 5000

/** The document as it is now, with the outlines of its texts, which the viewer has no fonts for. */
async function previewSnapshot(
  { engine }: Pick<EditorController, 'engine'>,
  pageIds: PreviewOptions['pageIds'],
): Promise<Uint8Array> {
  const pages = pageIds === 'all' ? engine.pages().map(({ guid }) => guid) : pageIds
  for (const page of pages) engine.layerTree(page)
  await Promise.race([fonts.settled(), new Promise((done) => setTimeout(done, FONT_WAIT_MS))])
  engine.pump()
  return engine.encodeDocumentKiwi({ derived: true })
}

/** What the share dialog does with a file's preview. */
export function shareAccess(ed: EditorController) {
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
      const snapshot = await previewSnapshot(ed, options.pageIds)
      return previews.publish(snapshot, options)
    },
    stop: (previewId: string) => previews?.stop(previewId),
    /** Undefined where there is no disk to write to. */
    exportHtml: files() &&
      previews && {
        run: async (options: PreviewOptions) =>
          mayExport(ed) &&
          files()!.exportPreview({
            fileKey: previews.fileKey,
            snapshot: await previewSnapshot(ed, options.pageIds),
            options,
          }),
      },
  }
}

function files() {
  const bridge = window.quorix
  return bridge?.role === 'editor' ? bridge.files : undefined
}
