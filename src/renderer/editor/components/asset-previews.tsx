import { type ReactNode, useEffect, useState } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { rgbToHex } from '../../../shared/design/color.ts'
import type { LibraryAsset } from '../../../shared/store/index.ts'
import { formatSizeAndLineHeight } from '../../../shared/styles/styles.ts'
import { formatVariableValue } from '../../../shared/variables/format.ts'
import { toCollectionRecord, toVariableRecord } from '../../../shared/variables/records.ts'
import { isVarType, type Literal } from '../../../shared/variables/values.ts'
import { Icon, Swatch } from '../../design/index.ts'
import { useEditor, useNodes } from '../controller/hooks.ts'
import { isColor } from '../panel/variables/asset-icons.tsx'
import { type AssetIconFields, assetIcon } from './asset-icon.ts'
import type { ComponentAsset } from './component-index.ts'
import { imageTone, thumbnailsOf, useAssetThumbnail } from './thumbnails.ts'
import './asset-previews.css'

/** Square previews of assets. `size` is the length of a side in px. */

export const PreviewBox = ({ size, children }: { size: number; children: ReactNode }) => (
  <span className="asset-thumb" style={{ width: size, height: size }}>
    {children}
  </span>
)

function AssetIcon(look: AssetIconFields) {
  const icon = assetIcon(look)
  return icon && <Icon name={icon} />
}

/** The thumbnail of a component in this file. Until the engine has drawn it, the component's icon is shown. */
function ComponentThumbnail({ node, set, size }: { node: string; set: boolean; size: number }) {
  const ed = useEditor()
  const [canvas, setCanvas] = useState<HTMLCanvasElement | null>(null)
  useAssetThumbnail(ed, canvas, node, size * Math.max(1, Math.round(devicePixelRatio)))
  return (
    <PreviewBox size={size}>
      <AssetIcon kind={set ? 'COMPONENT_SET' : 'COMPONENT'} />
      {thumbnailsOf(ed).available && <canvas key={node} ref={setCanvas} />}
    </PreviewBox>
  )
}

export const ComponentPreview = ({
  asset,
  size,
}: {
  asset: Pick<ComponentAsset, 'kind' | 'target'>
  size: number
}) => <ComponentThumbnail node={asset.target} set={asset.kind === 'set'} size={size} />

/** The preview of a component, style or variable of this file. */
export function LocalAssetPreview({ node, kind, size = 40 }: { node: string; kind: string; size?: number }) {
  return kind === 'COMPONENT' || kind === 'COMPONENT_SET' ? (
    <ComponentThumbnail node={node} set={kind === 'COMPONENT_SET'} size={size} />
  ) : (
    <PreviewBox size={size}>
      <LocalStyleOrVariablePreview id={node} kind={kind} size={size} />
    </PreviewBox>
  )
}

function LocalStyleOrVariablePreview({ id, kind, size }: { id: string; kind: string; size: number }) {
  const { engine } = useEditor()
  const [node] = useNodes([id])
  return (
    <StyleOrVariablePreview
      kind={kind}
      node={node ?? null}
      size={size}
      find={(named) => engine.readNode(named, { fields: [...VARIABLE_FIELDS] })}
    />
  )
}

type PreviewFields = Pick<
  NodeRecord,
  | 'styleType'
  | 'variableResolvedType'
  | 'fillPaints'
  | (typeof VARIABLE_FIELDS)[number]
  | 'fontName'
  | 'fontSize'
  | 'lineHeight'
>

const VARIABLE_FIELDS = ['variableDataValues', 'variableSetID', 'variableSetModes'] as const
type VariableRecord = Pick<NodeRecord, (typeof VARIABLE_FIELDS)[number]> | null | undefined
const MAX_ALIASES = 20

/** Returns the value of a variable in the default mode of its collection. Follows aliases to other variables. */
export function defaultModeValue(
  variable: VariableRecord,
  find: (id: string) => VariableRecord,
): Literal | null {
  for (let i = 0; variable && i < MAX_ALIASES; i++) {
    const { collection, values } = toVariableRecord(variable)
    const { defaultMode } = toCollectionRecord(find(collection) ?? {})
    const value = values.get(defaultMode) ?? values.values().next().value
    if (value?.kind !== 'alias') return value?.value ?? null
    variable = find(value.id)
  }
  return null
}

interface RecordGlyphProps {
  kind: string
  node: PreviewFields | null
  size: number
  /** Finds the variables and collections that `node` refers to, by their id. */
  find: (id: string) => VariableRecord
}

/** From this size on, in px, a preview has enough space for text. */
const MIN_SIZE_FOR_TEXT = 100

/**
 * The preview of a style or variable: its colour if it has one, its value as text if there is enough space, otherwise
 * an icon.
 */
export function StyleOrVariablePreview({ kind, node, size, find }: RecordGlyphProps) {
  const { styleType, variableResolvedType: resolvedType, fillPaints } = node ?? {}
  const { fontName, fontSize, lineHeight } = node ?? {}
  const large = size >= MIN_SIZE_FOR_TEXT
  const chip = large ? size / 2 : 16
  const [fill] = fillPaints ?? []
  if (styleType === 'FILL' && fill?.color)
    return (
      <Swatch shape="round" size={chip} color={rgbToHex(fill.color)} opacity={(fill.opacity ?? 1) * 100} />
    )
  if (resolvedType === 'COLOR' || (resolvedType && large)) {
    const value = defaultModeValue(node, find)
    if (isColor(value)) return <Swatch size={chip} color={rgbToHex(value)} opacity={(value.a ?? 1) * 100} />
    if (large && isVarType(resolvedType))
      return <span className="asset-thumb-value">{formatVariableValue(resolvedType, value)}</span>
  }
  if (styleType === 'TEXT')
    return (
      <span className={large ? 'asset-thumb-value' : 'asset-thumb-text'}>
        Ag
        {large && (
          <span>{`${fontName?.family ?? ''} ${fontName?.style ?? ''} ${formatSizeAndLineHeight({ fontSize, lineHeight })}`}</span>
        )}
      </span>
    )
  return <AssetIcon kind={kind} styleType={styleType} resolvedType={resolvedType} />
}

type PublishedAsset = Pick<LibraryAsset, 'kind' | 'styleType' | 'resolvedType'> & {
  thumbnail?: LibraryAsset['thumbnail']
}

/** The size to which an image is scaled down, in px, before its pixels are checked for being light or dark. */
const TONE_SAMPLE_PX = 64

function toneOfImage(image: HTMLImageElement) {
  const { naturalWidth: width, naturalHeight: height } = image
  const scale = Math.min(1, TONE_SAMPLE_PX / Math.max(width, height, 1))
  const canvas = new OffscreenCanvas(Math.max(1, width * scale), Math.max(1, height * scale))
  const context = canvas.getContext('2d')
  if (!context) return 'mixed'
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return imageTone({ pixels: context.getImageData(0, 0, canvas.width, canvas.height).data })
}

/**
 * The thumbnail that was published with a library asset. If it hasn't been downloaded yet, nothing is shown until it is
 * available.
 */
export function PublishedThumbnail({ src }: { src: string }) {
  const { images } = useEditor()
  // the URL that couldn't be loaded; another version of the asset has another URL, which may work
  const [lacking, setLacking] = useState<string | null>(null)
  const lacks = lacking === src
  useEffect(
    () =>
      lacks
        ? images.store?.watch?.((hashes) => hashes.some((hash) => src.includes(hash)) && setLacking(null))
        : undefined,
    [images, lacks, src],
  )
  if (lacks) return null
  return (
    <img
      src={src}
      alt=""
      draggable={false}
      loading="lazy"
      decoding="async"
      onError={() => setLacking(src)}
      onLoad={({ currentTarget }) => {
        currentTarget.dataset.tone = toneOfImage(currentTarget)
      }}
    />
  )
}

/** The preview of a library asset: the thumbnail that was published with it, or an icon if there is none. */
export function LibraryAssetPreview({ asset, size = 40 }: { asset: PublishedAsset; size?: number }) {
  const { libraries } = useEditor().source
  const src = asset.thumbnail && libraries?.blobUrl(asset.thumbnail.sha1)
  return (
    <PreviewBox size={size}>
      {src ? (
        <PublishedThumbnail src={src} />
      ) : (
        <AssetIcon kind={asset.kind} styleType={asset.styleType} resolvedType={asset.resolvedType} />
      )}
    </PreviewBox>
  )
}
