/*
 * Lists the icons and images found in a layer and downloads them in the chosen format. Each row
 * holds its own format and thumbnail. An image can be saved as the bytes stored in the file, while
 * everything else goes through the editor's normal export.
 */
import { useMemo, useState } from 'react'
import { type ExportImageFormat, IMAGE_FORMAT_NAMES } from '../../../../../shared/export/image-formats.ts'
import { sniffMime } from '../../../../../shared/export/images.ts'
import { exportFormatLabel } from '../../../../../shared/export/setting-labels.ts'
import { nextExportSetting, withExportFormat } from '../../../../../shared/export/settings.ts'
import { Icon, IconButton, PanelSection, Select, showToast, useT } from '../../../../design/index.ts'
import '../../../components/asset-previews.css'
import { useAssetThumbnail } from '../../../components/thumbnails.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { exportItems, saveExportedFiles } from '../../../export/run.ts'
import { type Asset, findAssets } from '../../../inspect/assets.ts'
import { useViewerDoc } from '../viewer-doc.ts'

const THUMBNAIL_SIZE = 48
/**
 * SVG is put first because it is also the default for icons. The filter keeps it from appearing
 * twice.
 */
const ICON_FORMATS: readonly ExportImageFormat[] = [
  'SVG',
  ...IMAGE_FORMAT_NAMES.filter((format) => format !== 'SVG'),
]

/** Lists the icons and images in a layer, each with a button that downloads it. */
export function AssetsSection({ id }: { id: string }) {
  const t = useT()
  const doc = useViewerDoc()
  // The search runs again only when the document or the layer changes, not on each render.
  const assets = useMemo(() => findAssets(id, (ref) => doc.readAssetNode(ref)), [doc, id])
  if (!assets.length) return null
  return (
    <PanelSection title={t('Assets')}>
      {assets.map((asset) => (
        <AssetRow key={asset.id} asset={asset} />
      ))}
    </PanelSection>
  )
}

function AssetRow({ asset }: { asset: Asset }) {
  const t = useT()
  const ed = useEditor()
  const image = asset.kind === 'image'
  const [format, setFormat] = useState<string>(image ? 'SOURCE' : 'SVG')
  // Kept in state rather than in a ref, so that the row renders again once the canvas exists and
  // the thumbnail hook receives it.
  const [canvas, setCanvas] = useState<HTMLCanvasElement | null>(null)
  useAssetThumbnail(ed, canvas, asset.id, THUMBNAIL_SIZE)
  const name = asset.name || t('Image')
  const options = image
    ? [
        { value: 'SOURCE', label: t('Source image file') },
        { value: 'LAYER', label: t('Layer export') },
      ]
    : ICON_FORMATS.map((value) => ({ value: value as string, label: exportFormatLabel(value) }))

  const save = async () => {
    if (image && format === 'SOURCE') {
      const bytes = await ed.images.bytes(asset.imageHash)
      if (!bytes) return void showToast({ kind: 'error', message: t("This image isn't in the file") })
      // The file extension comes from the bytes themselves: "image/jpeg" gives "jpeg", which is
      // saved as "jpg", and "image/webp" gives "webp". If the type isn't recognised, "png" is
      // used.
      const kind = sniffMime(bytes)?.split('/')[1] ?? 'png'
      return void (await saveExportedFiles(ed, [
        { name: `${name}.${kind === 'jpeg' ? 'jpg' : kind}`, bytes },
      ]))
    }
    // 'LAYER' is a choice in this list and not an export format, so it is turned into PNG. For
    // icons the value is already a format name.
    const setting = withExportFormat(
      nextExportSetting([]),
      format === 'LAYER' ? 'PNG' : (format as ExportImageFormat),
    )
    await exportItems(ed, [{ ref: asset.id, name, settings: [setting] }])
  }
  return (
    <div className="dev-asset">
      <span className="dev-asset-thumb">
        <Icon name={image ? '16.image' : '16.vector'} />
        <canvas ref={setCanvas} />
      </span>
      <span className="dev-asset-name" title={name}>
        {name}
      </span>
      <Select label={t('Format')} value={format} options={options} width="hug" onChange={setFormat} />
      <IconButton icon="24.download" label={t('Download {name}', { name })} onClick={() => void save()} />
    </div>
  )
}
