/*
 * Shows two percentage fields for the `pathTrim` value of the nodes, whose x is the start and y
 * the end, stored as fractions. One helper builds both fields, so they differ only in axis and
 * label. Reading multiplies by 100 and writing divides by 100, with clamping in both directions:
 * 25 in the start field is stored as x = 0.25.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { NumericInput, PanelSection, PropertyGrid, PropertyRow, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { createNumberFieldHandlers } from '../../../panel/handlers.ts'
import { commonNumber, idsOf } from '../../../panel/mixed.ts'
import { AnimatableField } from '../../../panel/motion/MotionField.tsx'

const clampPercent = (percent: number) => Math.min(100, Math.max(0, percent))
/**
 * A node without a stored trim counts as drawn in full, so its fields show 0% and 100%.
 */
const pathTrimOf = ({ pathTrim }: NodeRecord) => pathTrim?.value ?? { x: 0, y: 1 }

/**
 * Settings for drawing only a part of a stroke. Start and end are percentages of the path's length, and can be
 * animated.
 */
export function PathTrimSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  // One node without stroke paints is enough to hide the section for the whole selection.
  if (!nodes.every(({ strokePaints }) => strokePaints?.length)) return null
  const refs = idsOf(nodes)
  // The other axis is spread in first because the value is written as a whole: setting the start
  // of { x: 0, y: 0.8 } to 25 gives { x: 0.25, y: 0.8 }.
  const field = (axis: 'x' | 'y', label: string) => (
    <AnimatableField field={axis === 'x' ? 'PATH_TRIM_START' : 'PATH_TRIM_END'}>
      <NumericInput
        label={label}
        unit="%"
        min={0}
        max={100}
        precision={2}
        value={commonNumber(nodes, (node) => clampPercent(pathTrimOf(node)[axis] * 100))}
        {...createNumberFieldHandlers(
          ed,
          'Path trim',
          refs,
          (node) => clampPercent(pathTrimOf(node)[axis] * 100),
          (node, value) => ({
            pathTrim: { value: { ...pathTrimOf(node), [axis]: clampPercent(value) / 100 } },
          }),
          clampPercent,
        )}
      />
    </AnimatableField>
  )
  return (
    <PanelSection title={t('Path trim')}>
      <PropertyGrid labels>
        <PropertyRow labels={[t('Start'), t('End')]}>
          {field('x', t('Path trim start'))}
          {field('y', t('Path trim end'))}
        </PropertyRow>
      </PropertyGrid>
      {!nodes.every(({ strokeAlign }) => strokeAlign === 'CENTER') && (
        <p className="motion-hint">{t('Path trim only applies to center strokes.')}</p>
      )}
    </PanelSection>
  )
}
