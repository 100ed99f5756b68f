/*
 * Draws one component of the panel as a button with a preview and a name, for the grid as well as
 * the list. The tile holds no state: pointer, keyboard and context menu events go to the actions
 * it is given, together with the component. The preview is also used on its own by other parts of
 * the panel, and it chooses between a library's component and one of this file.
 */
import { type KeyboardEvent, type MouseEvent, memo, type PointerEvent } from 'react'
import { markdownToPlainText } from '../../../../shared/dev/markdown.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { IS_MAC, tooltipProps, useT } from '../../../design/index.ts'
import { ComponentPreview, LibraryAssetPreview } from '../../components/asset-previews.tsx'
import { lastNamePart } from '../../components/search.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { PanelAsset } from './panel-assets.ts'

const LIST_PREVIEW_PX = 24
/** The space that a tile leaves around its preview, in px. This is the sum of two opposite sides. */
const TILE_PADDING_PX = 16

export interface TileActions {
  press(asset: PanelAsset, event: PointerEvent): void
  menu(asset: PanelAsset, event: MouseEvent): void
  details(asset: PanelAsset, anchor: Element): void
  insert(asset: PanelAsset): void
}

interface AssetTileProps {
  asset: PanelAsset
  /** The size of the preview in a grid, or null in a list. */
  cell: { width: number; height: number } | null
  actions: TileActions
}

/**
 * The memo only helps while the caller passes the same asset, cell and actions objects, so these
 * have to be kept between renders.
 */
export const AssetTile = memo(function AssetTile({ asset, cell, actions }: AssetTileProps) {
  const t = useT()
  const { name, description, variantCount = 0 } = asset
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    // Without this the browser would turn the key into a click whose detail is 0, and the click
    // handler below would insert a second instance.
    event.preventDefault()
    event.stopPropagation()
    const more = event.key === 'Enter' && (IS_MAC ? event.metaKey : event.ctrlKey)
    // A key that is held down repeats, so repeats are ignored for inserting. Otherwise one long
    // press would insert many instances.
    if (more) actions.details(asset, event.currentTarget)
    else if (!event.repeat) actions.insert(asset)
  }
  const keys = IS_MAC
    ? t('Press Enter or Space to insert. Press Command+Enter to view details.')
    : t('Press Enter or Space to insert. Press Ctrl+Enter to view details.')
  const hint = variantCount > 0 ? `${variantsText(variantCount)}. ${keys}` : keys
  // The shorter side counts, so the preview fits both ways: a cell of 100 × 80 gives 80 - 16 = 64.
  const size = cell ? Math.min(cell.width, cell.height) - TILE_PADDING_PX : LIST_PREVIEW_PX
  return (
    <button
      type="button"
      className="asset"
      data-view={cell ? 'grid' : 'list'}
      data-asset={asset.id}
      aria-label={name}
      style={cell ? { width: cell.width } : undefined}
      onPointerDown={(event) => actions.press(asset, event)}
      onContextMenu={(event) => actions.menu(asset, event)}
      onKeyDown={onKeyDown}
      aria-description={hint}
      // the pointer is handled elsewhere; a click without a pointer comes from a screen reader
      onClick={(event) => event.detail === 0 && actions.insert(asset)}
      {...tooltipProps(description ? `${name}\n${markdownToPlainText(description)}` : name)}
    >
      <span className="asset-picture" style={cell ? { height: cell.height } : undefined}>
        <AssetPreview asset={asset} size={size} />
      </span>
      <span className="asset-name">{lastNamePart(name)}</span>
    </button>
  )
})

const variantsText = (n: number) => tp(n, 'Includes {n} variant', 'Includes {n} variants')

/** The preview of a component. It is never shown larger than the component itself. */
export function AssetPreview({ asset, size }: { asset: PanelAsset; size: number }) {
  const { engine } = useEditor()
  if (asset.remote) return <LibraryAssetPreview asset={asset.remote} size={size} />
  // A destroyed engine isn't read any more. The size is then unknown, and the requested one is
  // used.
  const own = engine.destroyed ? null : engine.readNode(asset.target, { fields: ['size'] })?.size
  const longer = own ? Math.max(own.x, own.y) : size
  // With a requested size of 64, a component of 40 × 24 gets 40 and one of 300 × 200 gets 64. One
  // of 6 × 6 gets 16, the lower limit.
  return <ComponentPreview asset={asset} size={Math.max(16, Math.min(size, Math.ceil(longer)))} />
}
