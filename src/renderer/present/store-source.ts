import { t } from '../../shared/i18n/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { ensureLocalCopy } from './local-key.ts'
import type { PresentationSource } from './source.ts'

/**
 * Returns a source for a file in the store. The file is only read, and changes to it arrive as soon as they are stored.
 */
export function createStorePresentationSource(
  keyFromUrl: string,
  /** Called with the key of the local file, which can differ from the key in the URL. */
  onLocalKeyFound?: (fileKey: string) => void,
): PresentationSource {
  const store = getStoreClient()
  let headSeq = 0
  const source: PresentationSource = {
    fileName: t('Prototype'),
    stateKey: keyFromUrl,
    fileKey: keyFromUrl,
    async load() {
      const fileKey = (source.fileKey = await ensureLocalCopy(keyFromUrl))
      onLocalKeyFound?.(fileKey)
      const {
        meta,
        snapshot,
        journal,
        headSeq: head,
      } = await store.files.open(fileKey, {
        mode: 'view',
        subscribe: true,
      })
      headSeq = head
      source.fileName = document.title = meta.name
      if (window.quorix?.role === 'editor') window.quorix.tab.report({ title: meta.name, status: 'ready' })
      return { bytes: snapshot, frames: journal.map(({ message }) => message) }
    },
    subscribe: (apply) => store.files.subscribe(source.fileKey!, headSeq, ({ message }) => apply(message)),
    images: (hash) => store.blobs.get(hash).catch(() => null),
  }
  return source
}
