/*
 * Shows the two overlays that belong to a component in the panel: a popover with its picture,
 * description and a button to insert it, and a context menu. Both get the component and their
 * callbacks from the caller, which also decides when they are open. The menu reads and writes the
 * publishing fields through the editor itself. Components of a library get a shorter menu, because
 * their main component isn't in this file.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { markdownToPlainText } from '../../../../shared/dev/markdown.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { isHiddenName } from '../../../../shared/variables/records.ts'
import {
  Button,
  ContextMenu,
  type MenuEntry,
  Popover,
  showToast,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { lastNamePart } from '../../components/search.ts'
import { useEditor } from '../../controller/hooks.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { selectAndZoomToLayer } from '../../links/follow-link.ts'
import { AssetPreview } from './AssetTile.tsx'
import type { PanelAsset } from './panel-assets.ts'

interface AssetDetailsProps {
  asset: PanelAsset
  anchor: Element
  onInsert: () => void
  onClose: () => void
}

export function AssetDetails({ asset, anchor, onInsert, onClose }: AssetDetailsProps) {
  const t = useT()
  const { name, description, variantCount = 0 } = asset
  const text = useRef<HTMLParagraphElement>(null)
  const [open, setOpen] = useState(false)
  const [overflows, setOverflows] = useState(false)
  useLayoutEffect(() => {
    const element = text.current
    // Measured only while the text is collapsed, so the result still stands once it is expanded
    // and the button to collapse it again doesn't vanish. The extra pixel tolerates rounding,
    // since both heights are whole numbers.
    if (element && !open) setOverflows(element.scrollHeight > element.clientHeight + 1)
  }, [open])
  return (
    <Popover anchor={anchor} placement="right-start" width={240} label={name} onClose={onClose}>
      <div className="asset-details">
        <span className="asset-picture">
          <AssetPreview asset={asset} size={144} />
        </span>
        <h2 {...tooltipProps(name)}>{lastNamePart(name)}</h2>
        {variantCount > 1 && <small>{tp(variantCount, '{n} variant', '{n} variants')}</small>}
        {description && (
          <p ref={text} data-open={open ? '' : undefined}>
            {markdownToPlainText(description)}
          </p>
        )}
        {overflows && (
          <Button variant="link" onClick={() => setOpen(!open)}>
            {open ? t('Show less') : t('Show more')}
          </Button>
        )}
        <Button variant="primary" fullWidth data-autofocus onClick={onInsert}>
          {t('Insert instance')}
        </Button>
      </div>
    </Popover>
  )
}

interface AssetMenuProps {
  asset: PanelAsset
  point: { x: number; y: number }
  detailsOpen: boolean
  onDetails: () => void
  onClose: () => void
}

export function AssetMenu({ asset, point, detailsOpen, onDetails, onClose }: AssetMenuProps) {
  const t = useT()
  const ed = useEditor()
  const details: MenuEntry = { id: 'details', label: t('View details'), disabled: detailsOpen }
  const node = asset.remote
    ? null
    : ed.engine.readNode(asset.id, { fields: ['isPublishable', 'isSymbolPublishable'] })
  // Only an explicit false counts. A missing node, null or an absent field leaves the entry
  // unchecked.
  const marked = node?.isPublishable === false || node?.isSymbolPublishable === false
  // A name can hide the component by itself. The entry is then checked but disabled, because
  // changing the fields wouldn't change the name.
  const byName = isHiddenName(asset.name)
  const entries: MenuEntry[] = asset.remote
    ? [details]
    : [
        { id: 'main', label: t('Go to main component') },
        '-',
        {
          id: 'hide',
          label: t('Hide when publishing'),
          checked: marked || byName,
          disabled: byName || !librariesOf(ed).get().on,
          ...(byName && { hint: t('Name starts with _ or .') }),
        },
        '-',
        details,
      ]
  const onSelect = (id: string) => {
    if (id === 'details') onDetails()
    else if (id === 'main') {
      ed.ui.set({ railTab: 'file', find: null })
      selectAndZoomToLayer(ed, asset.id)
    } else if (id === 'hide') {
      // Unmarking writes null, not true. The second field becomes null both ways: if it stayed
      // false, the entry would remain checked after unmarking.
      const fields = { isPublishable: marked ? null : false, isSymbolPublishable: null }
      try {
        ed.setProps([asset.id], fields, 'Hide when publishing')
      } catch (error) {
        // The message of the error is used as the key for the translation.
        showToast({ kind: 'error', message: t((error as Error).message) })
      }
    }
  }
  return (
    <ContextMenu
      context
      label={asset.name}
      at={point}
      entries={entries}
      onSelect={onSelect}
      onClose={onClose}
    />
  )
}
