/*
 * Builds a popover from one row per setting. Each value shown is reduced from all `nodes`, and
 * each change goes through `write`, which sets the same fields on all of them under one edit
 * label. No state is kept here, so what the controls show follows from the nodes passed in.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { Checkbox, type Mixed, Popover, Select, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { FormRow, FormRows } from '../Form.tsx'
import type { Fields } from '../handlers.ts'
import { commonValue, idsOf } from '../mixed.ts'

interface Props {
  nodes: readonly NodeRecord[]
  anchor: Element
  onClose: () => void
}

/** Popover with the auto layout settings that are rarely changed. */
export function AutoLayoutSettingsPopover({ nodes, anchor, onClose }: Props) {
  const t = useT()
  const ed = useEditor()
  const write = (fields: Fields) => ed.setProps(idsOf(nodes), fields, 'Auto layout settings')
  const row = (
    label: string,
    value: string | Mixed | null,
    options: { value: string; label: string }[],
    onChange: (value: string) => void,
  ) => (
    <FormRow label={label}>
      <Select label={label} value={value} options={options} onChange={onChange} />
    </FormRow>
  )
  // Turns a boolean test into the string values that `Select` works with. A field that was never
  // set fails the `=== true` tests below and so counts as 'no'.
  const commonYesNo = (test: (node: NodeRecord) => boolean) =>
    commonValue(nodes, (node) => (test(node) ? 'yes' : 'no'))
  // The fallback replaces a missing result only. A mixed result passes through to the checkbox, so
  // layers that disagree aren't shown as unchecked.
  const baseline = commonValue(nodes, (node) => node.stackCounterAlignItems === 'BASELINE') ?? false
  // One vertical or grid layer in the selection is enough to hide the baseline checkbox.
  // Unchecking it writes 'MIN', so an alignment such as centered that was set before 'BASELINE'
  // doesn't come back.
  const flows = nodes.every(({ stackMode }) => stackMode === 'HORIZONTAL')
  return (
    <Popover
      title={t('Auto layout settings')}
      anchor={anchor}
      placement="left-of-panel"
      width={240}
      onClose={onClose}
    >
      <FormRows data-labels="long">
        {row(
          t('Strokes'),
          commonYesNo((node) => node.bordersTakeSpace === true),
          [
            { value: 'no', label: t('Excluded') },
            { value: 'yes', label: t('Included') },
          ],
          (value) => write({ bordersTakeSpace: value === 'yes' }),
        )}
        {row(
          t('Canvas stacking'),
          commonYesNo((node) => node.stackReverseZIndex === true),
          [
            { value: 'no', label: t('Last on top') },
            { value: 'yes', label: t('First on top') },
          ],
          (value) => write({ stackReverseZIndex: value === 'yes' }),
        )}
        {nodes.every(({ stackWrap }) => stackWrap === 'WRAP') &&
          row(
            t('Rows'),
            commonValue(nodes, (node) => node.stackCounterAlignContent ?? 'AUTO'),
            [
              { value: 'AUTO', label: t('Packed') },
              { value: 'SPACE_BETWEEN', label: t('Spread') },
            ],
            (value) => write({ stackCounterAlignContent: value === 'AUTO' ? value : 'SPACE_BETWEEN' }),
          )}
        {flows && (
          <Checkbox
            label={t('Align text baseline')}
            checked={baseline}
            onChange={(on) => write({ stackCounterAlignItems: on ? 'BASELINE' : 'MIN' })}
          />
        )}
      </FormRows>
    </Popover>
  )
}
