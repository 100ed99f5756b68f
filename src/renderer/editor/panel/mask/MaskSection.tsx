/*
 * Draws the panel section that sets the mask type of the selected layers. The type they share, or
 * a disabled "Mixed" entry, becomes the value of a select. The select previews an option on the
 * layers, and a choice cancels that preview before it applies the field, both under one undo
 * label.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isMixed, PanelSection, PropertyGrid, PropertyRow, Select, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { commonValue, idsOf } from '../mixed.ts'
import { cancelPreviewAndApplyFields, previewFields } from '../preview.ts'
import type { ShownFields } from '../shown-fields.ts'

export type MaskType = NonNullable<NodeRecord['maskType']>

const MASK_TYPES: readonly { value: MaskType; label: string }[] = [
  { value: 'ALPHA', label: 'Alpha' },
  { value: 'OUTLINE', label: 'Vector' },
  { value: 'LUMINANCE', label: 'Luminance' },
]
const maskTypeFields = (maskType: MaskType) => ({ maskType })
const UNDO_LABEL = 'Mask type'

export function MaskSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  // A single layer that isn't a mask hides the section for the whole selection. The length test is
  // needed because `some` is false for an empty list.
  if (nodes.length === 0 || nodes.some(({ mask }) => mask !== true)) return null
  // A layer without a type counts as ALPHA, so together with a layer set to ALPHA it gives ALPHA,
  // not MIXED.
  const value = commonValue(nodes, ({ maskType }) => maskType ?? 'ALPHA')
  const refs = idsOf(nodes)
  const options = MASK_TYPES.map((type) => ({ ...type, label: t(type.label) }))
  return (
    <PanelSection title={t('Mask')}>
      <PropertyGrid>
        <PropertyRow span={2}>
          <Select<string>
            className="design-fill"
            label={t('Mask')}
            value={value}
            options={
              isMixed(value) ? [{ value: '', label: t('Mixed'), disabled: true }, ...options] : options
            }
            onPreview={previewFields(ed, refs, UNDO_LABEL, (type) => maskTypeFields(type as MaskType))}
            onChange={(type) =>
              cancelPreviewAndApplyFields(ed, refs, UNDO_LABEL, maskTypeFields(type as MaskType))
            }
          />
        </PropertyRow>
      </PropertyGrid>
    </PanelSection>
  )
}
MaskSection.shows = {} satisfies ShownFields
