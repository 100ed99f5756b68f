/*
 * Draws the alignment matrix and gap fields for the selected auto layout frames and writes their
 * edits back. Whether a gap is automatic isn't stored separately: it is derived from the primary
 * alignment, so switching it means writing that alignment. Choosing a cell in the matrix therefore
 * changes the primary alignment only of frames with a fixed gap, while the counter alignment
 * changes for all of them. An automatic gap ends in two ways: the toggle restores the alignment
 * remembered for each frame, whereas a typed number sets MIN.
 */
import { useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { valueOrDefault } from '../../../../shared/document/default-values.ts'
import { SPACING_HIGHLIGHT } from '../../../../shared/geometry/spacing.ts'
import {
  type Alignment,
  AlignmentMatrix,
  IconButton,
  isMixed,
  MIXED,
  NumericInput,
  PropertyRow,
  useT,
} from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { createNumberFieldHandlers, editLayers, finalChange, writeLayerFields } from '../handlers.ts'
import { commonNumber, commonValue, idsOf } from '../mixed.ts'
import { AnimatableField } from '../motion/MotionField.tsx'
import { createDisplayedNumberReader, type ShownFields } from '../shown-fields.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import { bindFieldsToVariable } from '../variables/field-bindings.ts'
import { AutoLayoutSettingsPopover } from './AutoLayoutSettingsPopover.tsx'
import type { Highlight } from './spacing-highlight.ts'

/**
 * The record may leave the alignment out, so NonNullable drops the undefined that
 * primaryAlignmentOf replaces with MIN.
 */
type Justify = NonNullable<NodeRecord['stackPrimaryAlignItems']>
type FixedAlignment = Exclude<Alignment['primary'], 'SPACE_BETWEEN'>
/**
 * An alignment outside this list counts as an automatic gap, not just SPACE_BETWEEN. The wide
 * string type lets includes() take any alignment, while satisfies still checks the entries.
 */
const FIXED_ALIGNMENTS: readonly string[] = ['MIN', 'CENTER', 'MAX'] satisfies FixedAlignment[]

const primaryAlignmentOf = (node: NodeRecord): Justify => node.stackPrimaryAlignItems ?? 'MIN'
const hasAutoGap = (node: NodeRecord): boolean => !FIXED_ALIGNMENTS.includes(primaryAlignmentOf(node))
/**
 * BASELINE has no value of its own in the matrix's type, so it is shown as MIN. This affects only
 * what is displayed; the layer keeps BASELINE until an edit writes the field.
 */
const counterAlignmentOf = (node: NodeRecord): Alignment['counter'] => {
  const counter = node.stackCounterAlignItems ?? 'MIN'
  return counter === 'BASELINE' ? 'MIN' : counter
}

/**
 * Returns the alignment that a frame gets when its gap becomes automatic. If the gap already is automatic, the frame
 * keeps its alignment. Otherwise the children are spread with equal gaps.
 */
const alignmentWithAutoGap = (node: NodeRecord): Justify =>
  hasAutoGap(node) ? primaryAlignmentOf(node) : 'SPACE_BETWEEN'

const UNDO_LABEL = 'Alignment'

/**
 * Switches between an automatic gap, which spreads the children over the frame, and a fixed gap. When the gap is fixed
 * again, each frame gets its former alignment back.
 */
function useAutoGap(ed: EditorController, nodes: readonly NodeRecord[]) {
  // Former alignments by layer id. They last only as long as this component stays mounted; after
  // that, a frame without an entry falls back to MIN.
  const packed = useRef(new Map<string, Justify>())
  // One frame with a fixed gap is enough to make this false, so the first toggle of a mixed
  // selection makes every gap automatic. An empty selection counts as off.
  const on = nodes.length > 0 && nodes.every(hasAutoGap)
  const set = (next: boolean) => {
    // Remember the alignments before the batch below overwrites them. A frame at CENTER is stored
    // as CENTER, becomes SPACE_BETWEEN, and returns to CENTER when toggled back. Frames that are
    // already automatic are skipped, otherwise their automatic value would replace the fixed one
    // remembered earlier.
    if (next)
      for (const node of nodes) if (!hasAutoGap(node)) packed.current.set(node.guid, primaryAlignmentOf(node))
    const refs = idsOf(nodes)
    ed.batch(UNDO_LABEL, () => {
      // detach a variable from the gap, because it would make the gap fixed again
      if (next) bindFieldsToVariable(ed, refs, ['STACK_SPACING'], null)
      // The fields are worked out for each frame, since frames in one selection can have different
      // alignments to keep or restore.
      writeLayerFields(ed, refs, (node) => ({
        stackPrimaryAlignItems: next ? alignmentWithAutoGap(node) : (packed.current.get(node.guid) ?? 'MIN'),
      }))
    })
  }
  return { on, set }
}

/** Fields for the alignment of an auto layout's children and for the gap between them. */
export function AlignmentAndGapRow({
  nodes,
  highlight,
}: {
  nodes: readonly NodeRecord[]
  highlight: Highlight
}) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const autoGap = useAutoGap(ed, nodes)
  // Comparing with true makes a selection of mixed directions count as horizontal.
  const vertical = commonValue(nodes, (node) => node.stackMode === 'VERTICAL') === true
  // Automatic alignments are all reported as SPACE_BETWEEN, so frames that differ only in the kind
  // of automatic gap don't appear as mixed.
  const primary = commonValue(nodes, (node) =>
    hasAutoGap(node) ? 'SPACE_BETWEEN' : primaryAlignmentOf(node),
  )
  const counter = commonValue(nodes, counterAlignmentOf)
  // The cast hides that either part can be the mixed marker instead of an alignment. The
  // data-mixed attribute below is set for that case.
  const value = { primary, counter } as Alignment
  // The gap between rows is offered only if all selected frames wrap; a single one that doesn't
  // hides the field.
  const wraps = nodes.every((node) => node.stackWrap === 'WRAP')

  // Each layer is switched by its own value, so the layers of a mixed selection swap rather than
  // become equal. The former alignment isn't remembered here: CENTER becomes BASELINE, and a
  // second toggle gives MIN.
  const toggleBaseline = () =>
    editLayers(ed, UNDO_LABEL, finalChange('pick'), refs, (node) => ({
      stackCounterAlignItems: node.stackCounterAlignItems === 'BASELINE' ? 'MIN' : 'BASELINE',
    }))
  const gap = highlight(SPACING_HIGHLIGHT.gap)
  const lineGap = highlight(SPACING_HIGHLIGHT.lineGap)
  return (
    <PropertyRow
      labels={[t('Alignment'), t('Gap')]}
      className="auto-layout-row"
      action={<AutoLayoutSettingsButton nodes={nodes} />}
    >
      <AlignmentMatrix
        direction={vertical ? 'vertical' : 'horizontal'}
        value={value}
        data-mixed={isMixed(primary) || isMixed(counter) ? '' : undefined}
        onChange={(next) =>
          editLayers(ed, UNDO_LABEL, finalChange('pick'), refs, (node) => ({
            stackCounterAlignItems: next.counter,
            ...(!hasAutoGap(node) && { stackPrimaryAlignItems: next.primary }),
          }))
        }
        onToggleAutoGap={() => autoGap.set(!autoGap.on)}
        onToggleBaseline={toggleBaseline}
      />
      <div className="design-stack">
        <AnimatableField field="STACK_SPACING">
          <VariableBindableField
            nodes={nodes}
            fields={['STACK_SPACING']}
            prefix={vertical ? '24.al.spacing-vertical' : '24.al.spacing-horizontal'}
          >
            <NumericInput
              label={t('Gap between items')}
              prefix={vertical ? '24.al.spacing-vertical' : '24.al.spacing-horizontal'}
              // Show no number while the gap is automatic. Any typed number, even the former gap, then counts as a
              // change and makes the gap fixed.
              value={autoGap.on ? MIXED : commonNumber(nodes, (node) => valueOrDefault(node, 'stackSpacing'))}
              valueLabel={autoGap.on ? t('Auto') : undefined}
              keywords={[t('Auto')]}
              onKeyword={() => autoGap.set(true)}
              onPointerEnter={gap.onPointerEnter}
              onPointerLeave={gap.onPointerLeave}
              onFocus={() => gap.onFocusChange(true)}
              onBlur={() => gap.onFocusChange(false)}
              onFocusChange={gap.onFocusChange}
              {...createNumberFieldHandlers(
                ed,
                'Gap',
                refs,
                (node) => valueOrDefault(node, 'stackSpacing'),
                (node, spacing) => ({
                  stackSpacing: spacing,
                  // typing a number makes an automatic gap fixed
                  ...(hasAutoGap(node) && { stackPrimaryAlignItems: 'MIN' }),
                }),
              )}
            />
          </VariableBindableField>
        </AnimatableField>
        {wraps && (
          <AnimatableField field="STACK_COUNTER_SPACING">
            <VariableBindableField
              nodes={nodes}
              fields={['STACK_COUNTER_SPACING']}
              prefix="24.al.spacing-vertical"
            >
              <NumericInput
                label={t('Gap between rows')}
                prefix="24.al.spacing-vertical"
                value={commonNumber(nodes, gapBetweenLines)}
                onPointerEnter={lineGap.onPointerEnter}
                onPointerLeave={lineGap.onPointerLeave}
                onFocus={() => lineGap.onFocusChange(true)}
                onBlur={() => lineGap.onFocusChange(false)}
                onFocusChange={lineGap.onFocusChange}
                {...createNumberFieldHandlers(ed, 'Gap', refs, gapBetweenLines, (_, spacing) => ({
                  stackCounterSpacing: spacing,
                }))}
              />
            </VariableBindableField>
          </AnimatableField>
        )}
      </div>
    </PropertyRow>
  )
}
/**
 * The arrow function is needed because gapBetweenLines is a const declared further down. Passing
 * it directly would read it while the module is still loading and throw a ReferenceError.
 */
const lineGapShown = createDisplayedNumberReader((node) => gapBetweenLines(node))
AlignmentAndGapRow.shows = {
  stackSpacing: [createDisplayedNumberReader((node) => valueOrDefault(node, 'stackSpacing')), lineGapShown],
  stackCounterSpacing: [lineGapShown],
} satisfies ShownFields

/**
 * The field's displayed number, its edit handlers and the reader above all use this function, so
 * they agree on the value of a frame that has no line gap set.
 */
export const gapBetweenLines = (node: NodeRecord) => valueOrDefault(node, 'stackCounterSpacing')

export function AutoLayoutSettingsButton({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  // The clicked button is both the popover's anchor and its open state: null means closed. A
  // second click sets it back to null, which unmounts the popover.
  const [anchor, setAnchor] = useState<Element | null>(null)
  return (
    <>
      <IconButton
        icon="24.adjust.small"
        tone="secondary"
        label={t('Auto layout settings')}
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && <AutoLayoutSettingsPopover nodes={nodes} anchor={anchor} onClose={() => setAnchor(null)} />}
    </>
  )
}
