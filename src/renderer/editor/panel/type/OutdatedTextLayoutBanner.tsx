/*
 * Tells the user that selected texts have outdated layout parts and lets them switch all of these
 * texts to the latest versions. A click on Update writes first and then remembers the nodes it
 * started from; Revert reads the old versions from them and forgets them. The button's role
 * follows from whether anything is still outdated.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { Button, useT } from '../../../design/index.ts'
import { idsKey, useEditor } from '../../controller/hooks.ts'
import { writeLayerFields } from '../handlers.ts'
import { idsOf } from '../mixed.ts'
import { latestLayoutVersions, layoutVersionsOf, outdatedLayoutParts } from './text-metrics.ts'

/**
 * Banner for texts from older files, which still use an earlier text layout. It offers to update them, and afterwards
 * to revert the update.
 */
export function OutdatedTextLayoutBanner({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const key = idsKey(refs)
  const [update, setUpdate] = useState<{ key: string; before: readonly NodeRecord[] } | null>(null)
  // With another selection the key differs and this is null, which hides the offer to revert.
  const before = update?.key === key ? update.before : null
  const each = nodes.map(outdatedLayoutParts)
  const kinds = new Set(each.flat())
  // After an update nothing is outdated, but the banner must stay so that Revert can be reached.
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
    ed.batch('Update text rendering', () => writeLayerFields(ed, refs, latestLayoutVersions))
    // The list still comes from the render before the write, so it is what Revert needs.
    setUpdate({ key, before: nodes })
  }
  const onRevert = () => {
    const old = new Map(before?.map((node) => [node.guid, layoutVersionsOf(node)]))
    // Both writes run in a named batch, one per click, whatever the number of texts.
    ed.batch('Revert text rendering', () => writeLayerFields(ed, refs, ({ guid }) => old.get(guid)))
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
