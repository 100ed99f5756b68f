/*
 * Renders the name and icon of a shared style with a button to detach it. The style id comes from
 * the selected layers through `commonStyleId`, and the style itself is then looked up in the local
 * assets. Clicking the name stores the clicked button as the anchor, which opens the edit popover;
 * a second click or closing the popover clears it again.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  formatSizeAndLineHeight,
  STYLE_KIND_SINGULAR,
  STYLE_SLOT,
  type StyleSlot,
} from '../../../../shared/styles/styles.ts'
import { splitName } from '../../../../shared/variables/names.ts'
import { IconButton, isMixed, tooltipProps, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { applyStyle } from '../../variables/styles.ts'
import { idsOf } from '../mixed.ts'
import { StyleIcon } from '../variables/asset-icons.tsx'
import { useLocalAssets } from '../variables/pills.tsx'
import { EditStylePopover } from './StylePopovers.tsx'
import './styles.css'
import { commonStyleId } from './style-slots.ts'

interface AppliedStyleProps {
  nodes: readonly NodeRecord[]
  slot: StyleSlot
}

/** Shows the style that all selected layers use, instead of fields for the values that the style determines. */
export function AppliedStyle({ nodes, slot }: AppliedStyleProps) {
  const t = useT()
  const ed = useEditor()
  const assets = useLocalAssets()
  const [anchor, setAnchor] = useState<Element | null>(null)
  const id = commonStyleId(nodes, slot)
  // Without a common style there is nothing to show. Layers with different styles give a mixed
  // value instead of an id, which must not reach the lookup below.
  if (!id || isMixed(id)) return null
  const style = assets.style(id)
  const kind = STYLE_SLOT[slot].kind
  // The first layer is enough for the preview, because the layers share the style at this point.
  const paints = nodes[0]?.[slot === 'stroke' ? 'strokePaints' : 'fillPaints']
  // An id can refer to a style that the lookup doesn't find. The row still appears then, so that
  // the style can be detached, but a click on the name opens nothing.
  const name = style ? splitName(style.name).leaf : t('Missing style')
  return (
    <div className="applied-style" data-applied-style={style?.name ?? ''}>
      <button
        type="button"
        aria-label={`${t(STYLE_KIND_SINGULAR[kind])}: ${style?.name ?? name}`}
        aria-expanded={anchor !== null}
        onClick={(event) => style && setAnchor(anchor ? null : event.currentTarget)}
        {...tooltipProps(style?.name ?? name)}
      >
        {style && <StyleIcon style={style} shown={paints?.[0]} />}
        <span>{name}</span>
        {style?.kind === 'TEXT' && <small>{formatSizeAndLineHeight(style.node as never)}</small>}
      </button>
      <IconButton
        icon="24.detach.small"
        label={t('Detach style')}
        onClick={() => applyStyle(ed, idsOf(nodes), slot, null)}
      />
      {anchor && <EditStylePopover id={id} anchor={anchor} onClose={() => setAnchor(null)} />}
    </div>
  )
}
