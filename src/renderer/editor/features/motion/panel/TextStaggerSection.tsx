/*
 * Shows the stagger settings of a single text layer that already has tracks in the timeline. The
 * values come straight from the node's `textElementDelayBehaviour`, with defaults for missing
 * fields, and no copy is kept in component state. Every change goes through one helper that runs
 * the same command on the motion host with only the fields that change.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import type { TextElementDelayOrder, TextElementGrouping } from '../../../../../shared/schema/index.ts'
import {
  IconButton,
  NumericInput,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  Select,
  useT,
} from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'
import { useTimelineModel } from './motion-hooks.ts'

const GROUPINGS: readonly (readonly [TextElementGrouping, string])[] = [
  ['CHARACTER', 'Characters'],
  ['WORD', 'Words'],
  ['LINE', 'Lines'],
]
const ORDERS: readonly (readonly [TextElementDelayOrder, string])[] = [
  ['LEFT_RIGHT', 'First to last'],
  ['RIGHT_LEFT', 'Last to first'],
  ['CENTER_OUT', 'Center out'],
  ['EDGES_IN', 'Edges in'],
  ['RANDOM', 'Random'],
]
/**
 * Only used when stagger is added to a text that has no stored delay. A stored delay, even 0, is
 * kept.
 */
const DEFAULT_DELAY_MS = 50

/** Settings for animating the characters, words or lines of a text one after the other. */
export function TextStaggerSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const model = useTimelineModel()
  const [node] = nodes
  const layer = model?.layers.find((one) => one.node === node?.guid)
  // This return has to stay below the hooks, which React needs to run in the same order on each
  // render. `node` is undefined for an empty selection, hence the optional access here and in the
  // search above.
  if (nodes.length !== 1 || node?.type !== 'TEXT' || !layer?.tracks.length) return null
  const {
    enabled = false,
    grouping = 'CHARACTER',
    order = 'LEFT_RIGHT',
    delayMs,
  } = node.textElementDelayBehaviour ?? {}
  // `enabled: true` stands before the spread, so changing any setting keeps the stagger on, while
  // the remove button can still override it with `enabled: false`.
  const set = (fields: Record<string, unknown>) =>
    motionHostOf(ed).run('MOTION_SET_TEXT_STAGGER', { node: node.guid, enabled: true, ...fields })
  // Adding sends the grouping and order read above, so settings still stored on the node after a
  // removal come back. The delay field sends nothing until a change is final, so the values in
  // between run no command, and it raises negative delays to 0.
  return (
    <PanelSection
      title={t('Text stagger')}
      empty={!enabled}
      actions={
        enabled ? (
          <IconButton
            icon="24.minus.small"
            label={t('Remove text stagger')}
            onClick={() => set({ enabled: false })}
          />
        ) : (
          <IconButton
            icon="24.plus.small"
            label={t('Add text stagger')}
            onClick={() => set({ grouping, order, delayMs: delayMs ?? DEFAULT_DELAY_MS })}
          />
        )
      }
    >
      {enabled && (
        <PropertyGrid labels>
          <PropertyRow labels={[t('Grouping'), t('Direction')]}>
            <Select
              label={t('Grouping')}
              value={grouping}
              options={GROUPINGS.map(([value, label]) => ({ value, label: t(label) }))}
              onChange={(value) => set({ grouping: value })}
            />
            <Select
              label={t('Direction')}
              value={order}
              options={ORDERS.map(([value, label]) => ({ value, label: t(label) }))}
              onChange={(value) => set({ order: value })}
            />
          </PropertyRow>
          <PropertyRow label={t('Stagger')}>
            <NumericInput
              label={t('Stagger')}
              unit="ms"
              precision={0}
              min={0}
              value={Math.round(delayMs ?? 0)}
              onChange={(value, { final }) => final && set({ delayMs: Math.max(0, value) })}
            />
          </PropertyRow>
        </PropertyGrid>
      )}
    </PanelSection>
  )
}
