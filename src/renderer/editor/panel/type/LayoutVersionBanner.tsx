import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { Button, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { refsOf } from '../mixed.ts'
import { LATEST_TEXT_LAYOUT_VERSION, pendingUpgrades } from './metrics.ts'

/** Offers texts of older files the present way of laying out lines. */
export function LayoutVersionBanner({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const [updated, setUpdated] = useState(false)
  const each = nodes.map(pendingUpgrades)
  const kinds = new Set(each.flat())
  if (kinds.size === 0 && !updated) return null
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
  const write = (version: number, label: string) => {
    const layout = { textUserLayoutVersion: version, textExplicitLayoutVersion: version }
    ed.setProps(refsOf(nodes), version ? { ...layout, textBidiVersion: version } : layout, label)
    setUpdated(version !== 0)
  }
  return (
    <div className="type-banner" role="status">
      <span>{message}</span>
      <Button
        variant="link"
        onClick={() =>
          kinds.size > 0
            ? write(LATEST_TEXT_LAYOUT_VERSION, 'Update text rendering')
            : write(0, 'Revert text rendering')
        }
      >
        {kinds.size > 0 ? t('Update') : t('Revert')}
      </Button>
    </div>
  )
}
