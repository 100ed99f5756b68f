/*
 * Shows the paints that the selected layers share and writes changes back to those layers. `row`
 * chooses a component for each paint according to its type and variable. Changes from a plain row,
 * the list or the add button each produce a whole new list, which `write` hands to `writePaints`.
 * If the layers have one applied style in common, that style takes the place of the list and the
 * add button.
 */
import type { ReactNode } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import { IconButton, isMixed, PanelSection, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Paint } from '../../images/paints.ts'
import { ItemList } from '../ItemList.tsx'
import { useEntryNames } from '../list-entries.ts'
import { idsOf } from '../mixed.ts'
import { AnimatableField } from '../motion/MotionField.tsx'
import type { SectionProps } from '../places.ts'
import { useSelectedTextStyles } from '../selected-text.ts'
import { ALWAYS_CHANGED, type ShownFields } from '../shown-fields.ts'
import { AppliedStyle } from '../styles/AppliedStyle.tsx'
import { StylesButton } from '../styles/StylesButton.tsx'
import { commonStyleId } from '../styles/style-slots.ts'
import { BoundPaintRow } from '../variables/bound-fields.tsx'
import type { PaintField } from '../variables/field-bindings.ts'
import { PaintRow } from './PaintRow.tsx'
import { commonPaints, createDefaultPaint, writePaints } from './paint-edits.ts'

/**
 * Declaration merging adds this kind of target to the shared interface. `row` passes it to
 * `onPick` along with the anchor rectangle.
 */
declare module '../places.ts' {
  interface PickTargets {
    /** One paint in the selected layers' fills or strokes. */
    paint: { field: PaintField; index: number }
  }
}

/**
 * A constant instead of a new `[]`, so that `paints` stays the same array between renders while
 * there is no common list.
 */
const NONE: readonly Paint[] = []

interface PaintsSectionProps extends Pick<SectionProps, 'onPick'> {
  /** In English. It is translated when shown. */
  title: 'Fill' | 'Stroke'
  field: PaintField
  nodes: readonly NodeRecord[]
  /** Whether the selected texts contain characters with different fills, so there is no common list to show. */
  differ?: boolean
  /** Additional buttons in the section's header. */
  actions?: ReactNode
  /** Content below the list, shown only if there is a paint. */
  children?: ReactNode
}

/** Section with the fills or strokes that the selected layers have in common, topmost first. */
export function PaintListSection({
  title,
  field,
  nodes,
  differ,
  onPick,
  actions,
  children,
}: PaintsSectionProps) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const slot = field === 'fillPaints' ? 'fill' : 'stroke'
  // null means that there is no common list, which isn't the same as an empty one. Both leave
  // `paints` empty, but only null makes the section count as filled without any paint or style.
  const shared = differ ? null : commonPaints(nodes, field)
  const paints = shared ?? NONE
  const names = useEntryNames(paints, refs)
  const style = commonStyleId(nodes, slot)
  // A mixed style isn't null, yet it must not count as applied, because there is no single style
  // to show. The list and the add button then remain.
  const styled = style !== null && !isMixed(style)
  const lower = title.toLowerCase()
  // The label defaults to the title. The add button and the list pass more specific ones, such as
  // 'Add fill'.
  const write = (next: readonly Paint[], info?: ChangeInfo, label: string = title) =>
    writePaints(ed, refs, field, next, label, info)
  const row = (paint: Paint, index: number) => {
    const pick = (anchor: DOMRect) => onPick({ kind: 'paint', field, index, anchor })
    // A solid paint whose colour comes from a variable gets a row that takes the nodes and the
    // index instead of a change handler. This has to be tested before the plain row is built.
    if (paint.type === 'SOLID' && colorVariableId(paint))
      return <BoundPaintRow nodes={nodes} field={field} index={index} paint={paint} onPick={pick} />
    // `paints.with` returns a copy with one entry replaced, so the shared array isn't mutated.
    // `index` must therefore refer to a position in `paints`.
    const shown = (
      <PaintRow
        paint={paint}
        label={title}
        onPick={pick}
        onChange={(next, info) => write(paints.with(index, next), info)}
        onCancel={() => ed.cancelEdit()}
      />
    )
    // Only solid paints are wrapped as animatable fields. The third stroke, for example, is
    // addressed as collection 'strokes' with index 2.
    if (paint.type !== 'SOLID') return shown
    const collection = slot === 'fill' ? 'fills' : 'strokes'
    return <AnimatableField field={{ type: 'INDEXED_ITEM', collection, index }}>{shown}</AnimatableField>
  }
  // Without a common list the section stays open, and `ItemList` receives null as its items. Only
  // an empty common list without an applied style makes the section empty, which also hides
  // `children`.
  const filled = paints.length > 0 || shared === null || styled
  return (
    <PanelSection
      title={tx('paint', title)}
      empty={!filled}
      actions={
        <>
          <StylesButton nodes={nodes} slot={slot} />
          {actions}
          {!styled && (
            <IconButton
              icon="24.plus.small"
              label={t(`Add ${lower}`)}
              disabled={refs.length === 0}
              onClick={() =>
                write([...paints, createDefaultPaint(field, nodes, paints.length)], undefined, `Add ${lower}`)
              }
            />
          )}
        </>
      }
    >
      {filled && (
        <>
          {styled ? (
            <AppliedStyle nodes={nodes} slot={slot} />
          ) : (
            <ItemList
              data-paints={field}
              section={slot}
              items={shared}
              names={names}
              main={row}
              noun={lower}
              onWrite={(next, label) => write(next, undefined, label)}
            />
          )}
          {children}
        </>
      )}
    </PanelSection>
  )
}

export function FillSection({ paintNodes, onPick }: SectionProps) {
  // The section works on the nodes that the hook returns, not on `paintNodes` itself. If `differ`
  // is set, the common list is null even if the nodes' own fills agree.
  const { nodes, differ } = useSelectedTextStyles(paintNodes)
  return <PaintListSection title="Fill" field="fillPaints" nodes={nodes} differ={differ} onPick={onPick} />
}
// Stored on the component function itself. `satisfies` checks the shape without widening the type.
FillSection.shows = { fillPaints: ALWAYS_CHANGED } satisfies ShownFields
