/*
 * Shows a status line while some selected text has a pending upgrade, and writes the upgrade on
 * click. The nodes from before the click stay in component state, so the same button can then
 * write their old versions back. With nothing pending and nothing to revert, it renders nothing.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { Button, useT } from '../../../design/index.ts'
import { keyOf, useEditor } from '../../controller/hooks.ts'
import { writeEach } from '../handlers.ts'
import { refsOf } from '../mixed.ts'
import { pendingUpgrades, upgraded, versionsOf } from './metrics.ts'

/**
 * Banner for texts from older files, which still use an earlier text layout. It offers to update them, and afterwards
 * to revert the update.
 */
export function LayoutVersionBanner({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const refs = refsOf(nodes)
  const key = keyOf(refs)
  const [update, setUpdate] = useState<{ key: string; before: readonly NodeRecord[] } | null>(null)
  // A remembered update counts only while the key of the selection matches, so Revert is never
  // offered for other texts.
  const before = update?.key === key ? update.before : null
  const each = nodes.map(pendingUpgrades)
  // Pending lists of ['bidi'] and [] give one kind, and the empty list then selects the message
  // about part of the selection.
  const kinds = new Set(each.flat())
  if (kinds.size === 0 && !before) return null
  const message =
    kinds.size === 0
      ? t('Text updated to the latest rendering method')
      : kinds.size > 1
        ? t('Older text rendering method used')
        : each.some((pending) => pending.length === 0)
          ? t('Older text rendering method used for part of the selection')
          : kinds.has('bidi')
            ? t('Older right-to-left text rendering used')
            : t('Older text layout method used')
  const onUpdate = () => {
    ed.batch('Update text rendering', () => writeEach(ed, refs, upgraded))
    setUpdate({ key, before: nodes })
  }
  const onRevert = () => {
    // Versions are looked up by guid, so each node gets its own back.
    const old = new Map(before?.map((node) => [node.guid, versionsOf(node)]))
    ed.batch('Revert text rendering', () => writeEach(ed, refs, ({ guid }) => old.get(guid)))
    setUpdate(null)
  }
  return (
    <div className="type-banner" role="status">
      <span>{message}</span>
      <Button variant="link" onClick={kinds.size > 0 ? onUpdate : onRevert}>
        {kinds.size > 0 ? t('Update') : t('Revert')}
      </Button>
    </div>
  )
}
