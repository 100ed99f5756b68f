import { useEffect, useState } from 'react'
import {
  exportFileName,
  exportFormatOf,
  hasSelectableSize,
  mimeOfExport,
} from '../../../../shared/export/setting-labels.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import { useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../controller/hooks.ts'
import { renderExport } from '../../export/render.ts'

const DEBOUNCE_MS = 150
/** Length of the preview's longer side, in pixels. The panel can't show a larger image. */
const LARGEST_SIDE = 960

/**
 * Returns the export settings for the preview: a PDF is shown as a PNG image, and large images are scaled down to
 * `LARGEST_SIDE`.
 */
function previewSettingOf(ed: EditorController, layerIds: readonly string[], setting: Setting): Setting {
  const shown: Setting =
    exportFormatOf(setting) === 'PDF'
      ? { ...setting, imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value: 1 } }
      : setting
  if (!hasSelectableSize(shown)) return shown
  const size = ed.engine.exportInfo(layerIds, shown)?.targets[0]
  if (!size || Math.max(size.width, size.height) <= LARGEST_SIDE) return shown
  const type = size.width > size.height ? 'CONTENT_WIDTH' : 'CONTENT_HEIGHT'
  return { ...shown, constraint: { type, value: LARGEST_SIDE } }
}

/** Previews the file that an export would create now. If `refs` is empty, this is an image of the whole page. */
export function ExportPreview({ refs, setting }: { refs: readonly string[]; setting: Setting }) {
  const t = useT()
  const ed = useEditor()
  const version = useDocumentVersion()
  const [address, setAddress] = useState<string | null>(null)
  useEffect(() => {
    let current = version >= 0
    const timer = setTimeout(async () => {
      if (ed.engine.destroyed) return
      const shown = previewSettingOf(ed, refs, setting)
      const { bytes } = await renderExport(ed, refs, shown)
      if (!current || !bytes) return
      const type = mimeOfExport(exportFileName('preview', shown))
      setAddress(URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type })))
    }, DEBOUNCE_MS)
    return () => {
      current = false
      clearTimeout(timer)
    }
  }, [ed, refs, setting, version])
  useEffect(() => () => (address ? URL.revokeObjectURL(address) : undefined), [address])
  return address && <img src={address} alt={t('Export preview')} draggable={false} />
}
